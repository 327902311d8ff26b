/**
 * Turns what the services tell into messages for the pages. Each line of `wire` is one subscription; all of
 * them stand until the program ends.
 */
import * as game from './ipc/game.js'
import { forward } from './push.js'
import * as logs from './services/logs.js'
import * as network from './services/network.js'

/** Called once, before the window opens. */
export function wire(): void {
  network.on(forward('event:net'))
  logs.on(forward('event:gameLog'))
  game.wire()
}
