/**
 * `npm run inspect`: the launcher checks that it starts, then inspects itself, with stand-ins for all outside
 * services. A busy computer can cause false alarms, so a fault counts only if a second look finds it too.
 * `npm run inspect -- --shots=FOLDER` saves a picture of every page.
 */
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { judgeTiming } from '#app/main/inspect/feature-phase.js'
import { MARKER as INSPECTION } from '#app/main/inspect/outcome.js'
import { MARKER as CHECK } from '#app/main/smoke/index.js'
import { confirmed, type Findings, NO_RESULT } from './findings.js'
import { Launcher } from './launcher.js'
import { startWorld } from './world/file-server.js'
import { playGame } from './world/game-services.js'
import { playCatalogue } from './world/mod-catalogue.js'

interface Result {
  failures: string[]
  [reading: string]: unknown
}

/** Even on a busy computer, only a launcher that hangs takes longer. */
const LIMIT_MS = 30 * 60_000
/**
 * How long the launcher may take to start before it is checked. The second time, it gets as much time as it
 * may need.
 */
const START_MS = [6000, 40_000]
const MOST_SHOWN = 3
const VERSION = '1.21.11'
const HOUR = 3_600_000
const DAY = 24 * HOUR
const MODS = ['Lithium', 'Iris Shaders', 'Mod Menu', 'Sodium', 'Sodium Extra', 'Fabric API']

const shots = process.argv.find(argument => argument.startsWith('--shots='))?.slice('--shots='.length)
const began = performance.now()
const world = await startWorld()
playGame(world)
playCatalogue(
  world,
  MODS.map((title, place) => ({ id: `project${place}`, title, game: VERSION })),
)

const findings = new Map([...(await lookTwice(checkStart)), ...(await lookTwice(inspect))])
await world.close()
const failed = tell(findings)
process.exit(failed > 0 ? 1 : 0)

async function lookTwice(look: (attempt: number) => Promise<Findings>): Promise<Findings> {
  const first = await look(0)
  if ([...first.values()].every(failures => failures.length === 0)) return first
  const { lasting, once } = confirmed(first, await look(1))
  if (once.length > 0) console.log(`Seen only once, so it doesn't count:\n${inLines(once)}`)
  return lasting
}

async function checkStart(attempt: number): Promise<Findings> {
  const result = await run({ PELTO_SMOKE: '1', PELTO_SMOKE_MS: String(START_MS[attempt]) }, CHECK)
  return typeof result === 'string' ? new Map([[NO_RESULT, [result]]]) : new Map([['start', result.failures]])
}

async function inspect(): Promise<Findings> {
  const env: Record<string, string> = { PELTO_INSPECT: '1', PELTO_INSPECT_SIZE: '1280x800' }
  if (shots) env.PELTO_INSPECT_SHOTS = resolve(shots)
  const result = await run(env, INSPECTION)
  if (typeof result === 'string') return new Map([[NO_RESULT, [result]]])
  const { failures, ...report } = result
  // Times depend on the computer, so they are no faults.
  const slow = judgeTiming(report.pageTiming)
  const open = new Set(failures.filter(failure => !slow.includes(failure)))
  const found: Findings = new Map()
  const take = (area: string, belongs: (failure: string) => boolean): void => {
    const own = [...open].filter(belongs)
    found.set(area, own)
    for (const failure of own) open.delete(failure)
  }
  for (const page of Object.keys(Object(report.pages))) {
    take(`page ${page}`, text => text.startsWith(`${page}: `))
  }
  for (const [name, record] of Object.entries(report)) {
    const { problems } = Object(record)
    if (Array.isArray(problems)) take(name, text => problems.includes(text))
  }
  take('everything else', () => true)
  return found
}

/** The launcher's report, or its output if it ended without one. */
async function run(env: Record<string, string>, marker: string): Promise<Result | string> {
  const data = mkdtempSync(join(tmpdir(), 'data-'))
  for (const [name, content] of Object.entries(belongings())) {
    writeFileSync(join(data, name), JSON.stringify(content))
  }
  const launcher = new Launcher({
    moves: true,
    env: { PELTO_SMOKE_DIR: data, ...env },
  })
  let isLate = false
  const timer = setTimeout(() => {
    isLate = true
    launcher.kill()
  }, LIMIT_MS)
  const { output } = await launcher.ended
  clearTimeout(timer)
  const start = output.indexOf(marker)
  const report = output.slice(start + marker.length).trim()
  const end = report.startsWith('{\n') ? report.indexOf('\n}') + 2 : report.indexOf('\n')
  try {
    if (start >= 0) return JSON.parse(end > 1 ? report.slice(0, end) : report)
  } catch {
    // The launcher ended in the middle of its report.
  }
  const why = isLate ? `did not end within ${LIMIT_MS / 1000} s` : 'ended without a result'
  return `The launcher ${why}:\n${output}`
}

/**
 * The settings and files of somebody who has played for a while, with long names, which often break pages.
 */
function belongings(): Record<string, unknown> {
  const name = 'Grandfather’s old survival world with everything in it'
  const instance = { id: 'old-world', name, version: VERSION, loader: { type: 'fabric' } }
  const others = ['Creative', 'Donaudampfschifffahrtsgesellschaft'].map((name, place) => ({
    id: `other-${place}`,
    name,
    version: '1.8.9',
    loader: { type: 'vanilla' },
  }))
  const server = {
    id: 'friends',
    name: 'The server of my little brother and his friends',
    host: 'a-very-long-subdomain.of-some-hosting-company.example',
    port: 25565,
    tags: ['friends-and-family', 'cosy-evenings'],
    note: 'Ask Tom for the whitelist, he is there on Sundays only',
    addedAt: 1,
  }
  const sessions = Array.from({ length: 9 }, (_, place) => {
    const startedAt = Date.now() - (9 - place) * DAY
    return { instanceId: instance.id, startedAt, endedAt: startedAt + HOUR, ms: HOUR, reason: 'exited' }
  })
  return {
    'instances.json': { list: [instance, ...others], selected: instance.id },
    'servers.json': { list: [server], recent: [], version: 1 },
    'stats.json': {
      firstSeen: Date.now() - 400 * DAY,
      totalPlaytimeMs: 1234 * HOUR,
      launches: 1240,
      sessions,
    },
  }
}

/** Prints the findings, and returns how many checks have failed. */
function tell(findings: Findings): number {
  const areas = [...findings].map(([name, failures]) => ({
    name: name.replace(/[A-Z]/g, letter => ` ${letter.toLowerCase()}`),
    failures,
  }))
  const sound = areas.filter(({ failures }) => failures.length === 0)
  const faulty = areas.filter(({ failures }) => failures.length > 0)
  console.log(`✔ Nothing is wrong with: ${sound.map(({ name }) => name).join(', ')}`)
  for (const { name, failures } of faulty) console.log(`✖ ${name}:\n${inLines(failures)}`)
  console.log(`The launcher was looked at for ${Math.round((performance.now() - began) / 1000)} s.`)
  console.log(`${sound.length} passed, ${faulty.length} failed`)
  return faulty.length
}

/**
 * Lists the failures. Of those that begin alike, only the first few are shown, because one cause may affect
 * fifty places.
 */
function inLines(failures: readonly string[]): string {
  const kinds = new Map<string, string[]>()
  for (const failure of failures) {
    const kind = failure.split(' ', 4).join(' ')
    kinds.set(kind, [...(kinds.get(kind) ?? []), failure])
  }
  return [...kinds.values()]
    .flatMap(texts => {
      const others = texts.length - MOST_SHOWN
      const shown = texts.slice(0, MOST_SHOWN)
      return others > 0 ? [...shown, `… and ${others} more like these`] : shown
    })
    .map(text => `  - ${text}`)
    .join('\n')
}
