/**
 * `npm run benchmark`: how long the launcher takes for what players wait for. Compare only runs on the same quiet
 * computer; no test depends on them.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { TIME_PAGES } from '#app/main/inspect/scripts/walk.js'
import { startLauncher } from './launcher.js'
import { startWorld } from './world/file-server.js'
import { playGame } from './world/game-services.js'

const ROUNDS = 3
const VERSION = '26.2'
/** About what a version of the game consists of: thousands of small files and a few large ones. */
const GAME = { versions: [VERSION], assets: 3600, assetBytes: 30_000, clientBytes: 30_000_000 } as const
const LINES: [name: string, delayMs: number][] = [
  ['on this computer', 0],
  ['40 ms away and back', 20],
]

const folder = mkdtempSync(join(tmpdir(), 'pelto-benchmark-'))
process.once('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 }))
const world = await startWorld()
playGame(world, GAME)
const line = await world.addLine()

const times = new Map<string, number[]>()
const note = (what: string, ms: number): void => {
  times.set(what, [...(times.get(what) ?? []), ms])
}
for (let round = 0; round < ROUNDS; round += 1) {
  const began = performance.now()
  const settings = { general: { wizardCompleted: true } }
  const launcher = await startLauncher({ moves: true, dataDir: join(folder, `round-${round}`), settings })
  note('From the start to the drawn page', performance.now() - began)
  note('Every page opened once', Number(Object(await launcher.evaluate(TIME_PAGES)).duration))
  for (const [name, delayMs] of LINES) {
    line.delayMs = delayMs
    // Each time with nothing there: the files of another launcher are no help.
    const other = await startLauncher({ dataDir: join(folder, `round-${round}-${delayMs}`), settings })
    const asked = performance.now()
    await other.ask('versions:install', { version: VERSION })
    note(`A game of 3,600 files installed, servers ${name}`, performance.now() - asked)
    await other.stop()
  }
  await launcher.stop()
}
for (const [what, all] of times) {
  const [median = 0] = all.sort((one, other) => one - other).slice(Math.floor(all.length / 2))
  console.log(`${(median / 1000).toFixed(2).padStart(7)} s  ${what}`)
}
await world.close()
process.exit()
