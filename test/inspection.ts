/**
 * `npm run inspect`: the launcher checks its start and then inspects itself, with stand-ins for the outside world.
 * On a busy computer a look can go wrong, so what it finds counts only when a second look finds it again.
 * `npm run inspect -- --shots=FOLDER` keeps a picture of every page.
 */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { judgeTiming } from '#app/main/inspect/feature-phase.js'
import { MARKER as INSPECTION } from '#app/main/inspect/outcome.js'
import { MARKER as CHECK } from '#app/main/smoke/index.js'
import { Launcher } from './launcher.js'
import { startWorld } from './world/file-server.js'
import { GAME_ORIGINS, playGame } from './world/game-services.js'
import { CATALOGUE, CATALOGUE_FILES, playCatalogue } from './world/mod-catalogue.js'

interface Result {
  ok: boolean
  failures: string[]
  pageTiming?: unknown
}

/** Longer than a run takes even on a busy computer. */
const LIMIT_MS = 240_000
const VERSION = '1.21.11'
const MODS = ['Lithium', 'Iris Shaders', 'Mod Menu', 'Sodium', 'Sodium Extra', 'Fabric API']

const shots = process.argv.find(argument => argument.startsWith('--shots='))?.slice('--shots='.length)
const folder = mkdtempSync(join(tmpdir(), 'pelto-inspection-'))
const world = await startWorld()
playGame(world)
playCatalogue(
  world,
  MODS.map((title, place) => ({ id: `project${place}`, title, game: VERSION })),
)
const origins = [...GAME_ORIGINS, CATALOGUE, CATALOGUE_FILES]
const routes = JSON.parse(readFileSync(await world.writeRoutes(folder, origins), 'utf8'))

try {
  const check = await run({ PELTO_SMOKE: '1', PELTO_SMOKE_MS: '6000' }, CHECK)
  tell('The launcher starts', check.failures)
  const first = await inspect()
  const again = first.length > 0 ? await inspect() : []
  const found = first.filter(failure => again.some(other => alike(other) === alike(failure)))
  if (first.length > found.length) {
    console.log(`Seen only once: ${first.filter(failure => !found.includes(failure)).join('; ')}`)
  }
  tell('The launcher inspects itself', found)
  process.exitCode = check.failures.length + found.length > 0 ? 1 : 0
} finally {
  await world.close()
  // The browser ends a moment after the launcher.
  await rm(folder, { recursive: true, force: true, maxRetries: 30, retryDelay: 200 })
}

/** What is wrong; how long something took depends on the computer and is left out. */
async function inspect(): Promise<string[]> {
  const env: Record<string, string> = { PELTO_INSPECT: '1', PELTO_INSPECT_SIZE: '1280x800' }
  if (shots) env.PELTO_INSPECT_SHOTS = resolve(shots)
  const result = await run(env, INSPECTION)
  const slow = judgeTiming(result.pageTiming)
  return result.failures.filter(failure => !slow.includes(failure))
}

async function run(env: Record<string, string>, marker: string): Promise<Result> {
  const data = mkdtempSync(join(folder, 'data-'))
  const instance = { id: 'evenings', name: 'Evenings', version: VERSION, loader: { type: 'fabric' } }
  writeFileSync(join(data, 'instances.json'), JSON.stringify({ list: [instance], selected: instance.id }))
  const launcher = new Launcher({
    routes,
    env: { PELTO_SMOKE_DIR: data, DBUS_SESSION_BUS_ADDRESS: 'disabled:', ...env },
  })
  const timer = setTimeout(() => launcher.kill(), LIMIT_MS)
  const { output } = await launcher.ended
  clearTimeout(timer)
  const start = output.indexOf(marker)
  if (start < 0) return { ok: false, failures: [`The launcher ended without a result:\n${output}`] }
  const report = output.slice(start + marker.length).trim()
  const end = report.startsWith('{\n') ? report.indexOf('\n}') + 2 : report.indexOf('\n')
  return JSON.parse(end > 1 ? report.slice(0, end) : report)
}

/** The same fault measured a second time may differ by some pixels. */
function alike(failure: string): string {
  return failure.replace(/[\d.]+/g, '0')
}

function tell(what: string, failures: string[]): void {
  console.log(
    failures.length === 0 ? `✔ ${what}` : `✖ ${what}:\n${failures.map(text => `  - ${text}`).join('\n')}`,
  )
}
