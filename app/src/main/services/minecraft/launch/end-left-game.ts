/**
 * A program of its own, because the launcher exits before anybody can tell whether a stopped game hangs or still saves its
 * world. It gives the game that time, then ends it.
 */
import { parseJson } from '../../../util/json.js'
import { forceEnd } from './forced-end.js'
import { hasEnded, isNotedGame } from './launch-notes.js'
import { untilSaved } from './world-saving.js'

const game = parseJson(process.argv[2] ?? '')
// No wait below keeps a process alive.
const timer = setInterval(() => {}, 60_000)
if (isNotedGame(game)) {
  await untilSaved(game.folder ?? '', game.startedAt)
  if (!(await hasEnded(game))) await forceEnd(game.pid)
}
clearInterval(timer)
