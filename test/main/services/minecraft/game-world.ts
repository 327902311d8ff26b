import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after } from 'node:test'
import * as instances from '#app/main/services/instances.js'
import { paths } from '#app/main/services/paths.js'
import * as settings from '#app/main/services/settings.js'
import { startWorld, type World } from '../../../world/file-server.js'
import type { GameOptions } from '../../../world/game-files.js'
import { type GameServices, playGame } from '../../../world/game-services.js'

/** A launcher with fresh folders and one instance, in a world that offers the game. Ends with the test file. */
export async function startGameWorld(): Promise<{
  world: World
  /** Empties everything on the launcher's side and offers the game anew; returns the id of the instance. */
  restart: (options?: GameOptions) => { id: string; game: GameServices }
}> {
  const root = mkdtempSync(join(tmpdir(), 'pelto-game-'))
  const world = await startWorld()
  settings.init(root)
  after(async () => {
    await world.close()
    instances.flush()
    settings.get().flush()
    // Windows keeps the folder while something in it is on its way to the disk.
    rmSync(root, { recursive: true, maxRetries: 20, retryDelay: 50 })
  })
  return {
    world,
    restart(options) {
      paths.init(mkdtempSync(join(root, 'data-')))
      instances.init()
      const game = playGame(world, options)
      world.requests.length = 0
      return { id: instances.create({ name: 'Test' }).id, game }
    },
  }
}

/** What this system calls a native library. */
export function nativeFile(name: string): string {
  return process.platform === 'win32' ? `${name}.dll` : `lib${name}.so`
}
