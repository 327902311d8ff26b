/**
 * `npm run benchmark`: how long the launcher takes for what players wait for, and often how long the same work takes
 * without it. `npm run benchmark -- start mods` measures only these parts. The numbers in brackets are the goals.
 * Compare only runs on the same quiet computer; no test depends on them.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { TIME_PAGES } from '#app/main/inspect/scripts/walk.js'
import * as instances from '#app/main/services/instances.js'
import * as mods from '#app/main/services/mods/index.js'
import * as scanner from '#app/main/services/scanner/index.js'
import * as settings from '#app/main/services/settings.js'
import { ZipArchive } from '#app/main/util/zip.js'
import { launchBrowser } from '#app/platform/engine.js'
import { Launcher, type LauncherOptions, startLauncher } from './launcher.js'
import { until } from './until.js'
import { startWorld } from './world/file-server.js'
import { playGame } from './world/game-services.js'
import { ModMaker } from './world/many-mods.js'
import { playWholeGame } from './world/whole-game.js'

/**
 * Three values give a real median, so one disturbed round doesn't decide the figure. Some parts
 * multiply this because their rounds are short.
 */
const ROUNDS = 3
const VERSION = '26.2'
/** About what a version of the game consists of: thousands of small files and a few large ones. */
const GAME = { assets: 3600, assetBytes: 30_000, clientBytes: 30_000_000 } as const
/**
 * The delay counts for one direction: 20 ms there and 20 ms back make the 40 ms in the name.
 */
const LINES: [name: string, delayMs: number][] = [
  ['on this computer', 0],
  ['40 ms away and back', 20],
]
const PLAYER: LauncherOptions = {
  moves: true,
  settings: { general: { wizardCompleted: true, startPage: 'home' } },
}
const INSTANCE = 'pelto-smp'
const WATCHED_MS = 3000

/** The time of the second frame with the home page: then the first one is on the screen. */
const HOME_DRAWN = `document.getElementById('shell') && new Promise(done => {
  const look = () => {
    const isThere = document.querySelector('.page[data-page="home"]') && !document.querySelector('.boot:not([data-done])')
    requestAnimationFrame(isThere ? () => done(Date.now()) : look)
  }
  look()
})`

/** Clicks whatever is in the place of a button of the sidebar. Gives the time at which that opens its page. */
const IMPATIENT_CLICK = `(() => {
  const { x, y } = document.querySelector('#sidebar .nav[aria-label^="Mods"]').getBoundingClientRect()
  document.elementFromPoint(x + 9, y + 9).click()
  return document.querySelector('.page[data-page="mods"]') && Date.now()
})()`

/**
 * The parts share this folder and take subfolders of their own. `mods` and `scanner` both give
 * their maker the same `classes` folder.
 */
const folder = mkdtempSync(join(tmpdir(), 'pelto-benchmark-'))
// An exit handler can't wait for promises, so the deletion is synchronous. The retries help while
// a browser that is just ending still holds files.
process.once('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 }))
// A signal alone would end Node.js without its exit handlers, and the folder would stay.
for (const signal of ['SIGINT', 'SIGTERM']) process.once(signal, () => process.exit(1))
/**
 * Keyed by the printed text: values noted under the same words form one figure. The map keeps the
 * order of the first notes, which is also the order of the output.
 */
const figures = new Map<string, { values: number[]; unit: string }>()

/**
 * The keys are the words that the command line accepts. Parts run in this order, whatever the
 * order of the words.
 */
const PARTS: Record<string, () => Promise<void>> = {
  // The first launcher isn't measured. It fills the data folder that the later ones start with,
  // and supplies the finished page for the comparison with a bare browser.
  async start() {
    const dataDir = join(folder, 'start')
    const first = await startLauncher({ ...PLAYER, dataDir })
    await first.waitFor('!document.getElementById("boot")')
    const page = savePage(String(await first.evaluate('document.documentElement.outerHTML')))
    await first.stop()
    for (let round = 0; round < ROUNDS; round += 1) {
      // Wall-clock time, because the expressions in the page return `Date.now()` from another
      // process. The origin of `performance.now()` differs between processes, so the two couldn't
      // be subtracted.
      const began = Date.now()
      const launcher = new Launcher({ moves: true, dataDir })
      const drawn = Number(await launcher.waitFor(HOME_DRAWN)) - began
      const opened = await launcher.waitFor(IMPATIENT_CLICK)
      await launcher.stop()
      const bare = await drawInBrowser(page)
      note('From the start to the first click that counts (1700)', Number(opened) - began)
      note('From the start to the drawn home page', drawn)
      note('The same page in a browser without a launcher', bare)
      note('The home page against the bare browser (1.3)', drawn / bare, 'times')
    }
  },

  async pages() {
    const launcher = await startLauncher(PLAYER)
    for (let round = 0; round < ROUNDS; round += 1) {
      note('Every page opened once', Number(Object(await launcher.evaluate(TIME_PAGES)).duration))
    }
    await launcher.stop()
  },

  async mods() {
    const dataDir = join(folder, 'mods')
    const game = join(dataDir, 'instances', INSTANCE, 'game')
    const own = join(game, 'mods')
    new ModMaker(join(folder, 'classes')).fill(own, 300)
    await timePage('mods', '.mod-card', 'The page of 300 mods, opened again (50)', dataDir)

    startServices()
    for (let round = 0; round < ROUNDS; round += 1) {
      // Each round lists the mods under a new instance, which has not been listed before, though
      // its game folder is the same.
      const { id } = instances.create()
      instances.update(id, { gameDirOverride: game })
      const listed = await time('300 new mods listed', () => mods.list(id))
      const read = await time('300 mods only read', () => {
        for (const name of readdirSync(own)) readFileSync(join(own, name))
      })
      // A ratio depends less on the computer than the times do: 90 ms for listing and 60 ms for
      // reading give 1.50.
      note('Listing new mods against reading them (2)', listed / read, 'times')
    }
  },

  async instances() {
    // The times lie 7,000,000 ms apart, almost two hours, so that 1,000 instances spread over
    // about 81 days and no two are equal.
    const list = Array.from({ length: 1000 }, (_, index) => ({
      id: `world-${index}`,
      name: `World ${index}`,
      version: VERSION,
      lastPlayed: 1_700_000_000_000 + index * 7_000_000,
    }))
    const dataDir = mkdtempSync(join(folder, 'instances-'))
    writeFileSync(join(dataDir, 'instances.json'), JSON.stringify({ list, selected: 'world-0' }))
    await timePage('instances', '.inst-card', 'The page of 1,000 instances (50)', dataDir)
  },

  async scanner() {
    const own = join(folder, 'scanned')
    const maker = new ModMaker(join(folder, 'classes'))
    maker.fill(own, 122)
    const large = join(folder, 'large.jar')
    writeFileSync(large, maker.mod('large', 16_500))
    startServices()
    const scan = (file: string) => scanner.scan(file, { force: true })
    // All scans begin together, so this is the time until the last one ends and not the sum of
    // them. It is measured once.
    await time('122 mods scanned (5000)', () =>
      Promise.all(readdirSync(own).map(name => scan(join(own, name)))),
    )
    for (let round = 0; round < ROUNDS; round += 1) {
      const scanned = await time('A mod of 50 MB scanned', () => scan(large))
      const inflated = await time('A mod of 50 MB only inflated', () => {
        // Reads every entry and discards the result: the part of the work that no scan can avoid.
        const archive = ZipArchive.open(large)
        for (const entry of archive.entryList) archive.read(entry)
        archive.close()
      })
      note('Scanning a mod against inflating it (4)', scanned / inflated, 'times')
    }
    await scanner.shutdown()
  },

  async play() {
    const world = await startWorld()
    playWholeGame(world, [VERSION], GAME)
    const launcher = await startLauncher(PLAYER)
    await launcher.ask('instances:update', INSTANCE, { version: VERSION })
    // Seven starts for six values: round 0 is left out.
    for (let round = 0; round <= 2 * ROUNDS; round += 1) {
      const pressed = Date.now()
      await launcher.ask('play:launch', { demo: true })
      const { startedAt } = Object(await launcher.ask('play:status'))
      // The first start installs everything.
      if (round > 0) note('From Play to the start of Java (120)', startedAt - pressed)
      await launcher.ask('play:kill')
      // The next round may only press Play once the launcher no longer reports a running game.
      await until(async () => !(await launcher.ask('play:status')).running)
    }
    await launcher.stop()
    await world.close()
  },

  /** Needs Linux. Without a graphics card, the processor draws everything. */
  async effects() {
    const launcher = await startLauncher(PLAYER)
    await launcher.waitFor('!document.getElementById("boot") && document.documentElement.dataset.graphics')
    // Switching the background and waiting until the page reports the new state happen before the
    // measurement, so that their cost isn't part of the share.
    const share = async (animatedBackground: boolean, doing: (ms: number) => Promise<unknown>) => {
      await launcher.ask('settings:patch', { appearance: { animatedBackground } })
      await movePointer(launcher, 500)
      await launcher.waitFor(`document.getElementById('ambient').dataset.moving === '${animatedBackground}'`)
      return shareOfCore(launcher, () => doing(WATCHED_MS))
    }
    for (let round = 0; round < ROUNDS; round += 1) {
      // `sleep` receives the watched time as its argument. This value is also the base for the
      // next figure: 4% at rest and 16% with weather are noted as 12%.
      const still = await share(false, sleep)
      note('A core while nothing moves', still, '%')
      note('More of it for moving weather (15)', (await share(true, sleep)) - still, '%')
      note('A core while the pointer moves (25)', await share(false, ms => movePointer(launcher, ms)), '%')
    }
    await launcher.stop()
  },

  async install() {
    const world = await startWorld()
    playGame(world, { versions: [VERSION], ...GAME })
    const line = await world.addLine()
    for (let round = 0; round < ROUNDS; round += 1) {
      // Both lines take turns within a round, so a computer that slows down over time affects both
      // figures alike.
      for (const [name, delayMs] of LINES) {
        line.delayMs = delayMs
        // Each time with nothing there: the files of another launcher are no help.
        const launcher = await startLauncher(PLAYER)
        // Only the installation is timed, not the start of the launcher before it.
        await time(`A game of 3,600 files installed, servers ${name}`, () =>
          launcher.ask('versions:install', { version: VERSION }),
        )
        await launcher.stop()
      }
    }
    await world.close()
  },
}

const wanted = process.argv.slice(2)
/**
 * Checked before any part runs, so that a typing error in the last word doesn't show up after
 * minutes. `hasOwn` also refuses inherited names such as `toString`.
 */
const unknown = wanted.filter(name => !Object.hasOwn(PARTS, name))
if (unknown.length > 0) {
  console.error(
    `There is no part called ${unknown.join(' or ')}. Choose from: ${Object.keys(PARTS).join(', ')}`,
  )
  process.exit(1)
}
for (const [name, measure] of Object.entries(PARTS)) {
  if (wanted.length > 0 && !wanted.includes(name)) continue
  // One part at a time, because parts that ran together would slow each other down.
  await measure()
  for (const [what, { values, unit }] of figures) {
    // Sorts as numbers, since the default order is that of text and puts 1000 before 90. Of three
    // values it takes the second; of six the fourth, the upper one of the middle pair.
    const [median = 0] = values.sort((one, other) => one - other).slice(Math.floor(values.length / 2))
    console.log(`${median.toFixed(unit === 'times' ? 2 : 0).padStart(7)} ${unit.padEnd(5)}  ${what}`)
  }
  figures.clear()
}
// Ends the process even if something still keeps it waiting, and lets the exit handler delete the
// folder.
process.exit()

function note(what: string, value: number, unit = 'ms'): void {
  const { values } = figures.get(what) ?? { values: [] }
  figures.set(what, { values: [...values, value], unit })
}

/**
 * Takes work with or without a promise, and returns the time so that callers can form ratios. If
 * the work fails, nothing is noted and the error ends the benchmark.
 */
async function time(what: string, work: () => unknown): Promise<number> {
  const began = performance.now()
  await work()
  const ms = performance.now() - began
  note(what, ms)
  return ms
}

/** Makes the services work in this process, with their own data folder. */
function startServices(): void {
  // The settings come first: only they are given the data folder, while the other two take no
  // path.
  settings.init(join(folder, 'services'))
  instances.init()
  mods.init()
}

// ---------------------------------------------------------------- in the page

/** How long a page takes that the player has opened before. */
async function timePage(page: string, content: string, what: string, dataDir: string): Promise<void> {
  const launcher = await startLauncher({ ...PLAYER, dataDir })
  await launcher.waitFor('!document.getElementById("boot")')
  // Ten openings, of which nine count: in round 0 the page has not been opened before.
  for (let round = 0; round <= 3 * ROUNDS; round += 1) {
    // The half second on the home page lets its own work finish before the clock starts. A timer
    // set within an animation frame usually runs after that frame is drawn, so the result includes
    // drawing, and at least one frame even if the content is there at once.
    const ms = await launcher.evaluate(`(async () => {
      const { router } = await import('/page.js')
      await router.go('home')
      await new Promise(done => setTimeout(done, 500))
      const began = performance.now()
      await router.go('${page}')
      do await new Promise(done => requestAnimationFrame(() => setTimeout(done)))
      while (!document.querySelector('.page[data-page="${page}"] ${content}'))
      return performance.now() - began
    })()`)
    if (round > 0) note(what, Number(ms))
  }
  await launcher.stop()
}

/** Saves a finished page so that a browser can draw it without any script. */
function savePage(html: string): string {
  // The compiled benchmark runs in `test/dist`, so two steps up lead to the root of the project.
  const assets = pathToFileURL(join(import.meta.dirname, '../../app/assets/')).href
  const styles = join(import.meta.dirname, '../../app/dist/renderer')
  const page = html
    .replace(/<meta\s+http-equiv[^>]+>|<link rel="(modulepreload|preload)"[^>]+>|<script.*?<\/script>/gs, '')
    .replace(
      /<link rel="stylesheet" href="([^"]+)">/g,
      (_, sheet) => `<style>${readFileSync(join(styles, sheet), 'utf8')}</style>`,
    )
    .replaceAll('app://assets/', assets)
  const file = join(folder, 'page.html')
  writeFileSync(file, page)
  return pathToFileURL(file).href
}

async function drawInBrowser(url: string): Promise<number> {
  // Begins before the browser does, as the launcher's time includes starting its browser as well.
  // Closing it is not counted.
  const began = Date.now()
  const browser = launchBrowser({
    profileFolder: join(folder, 'profile'),
    className: 'pelto-benchmark',
    title: 'Benchmark',
    backgroundColour: '#000',
    width: 1220,
    height: 780,
    switches: ['--allow-file-access-from-files', '--disable-dev-shm-usage', '--num-raster-threads=4'],
  })
  const { sessionId } = await browser.page
  await browser.send('Page.navigate', { url }, sessionId)
  const look = { expression: HOME_DRAWN, awaitPromise: true }
  // While the page has no `shell` element yet, the expression gives null, which becomes 0, and
  // `until` asks again.
  const drawn = await until(async () => {
    const { result } = await browser.send('Runtime.evaluate', look, sessionId)
    return Number(result.value)
  })
  await browser.close()
  return drawn - began
}

async function movePointer(launcher: Launcher, ms: number): Promise<void> {
  // The function runs in the launcher's process, so it can't see variables from here: the duration
  // is passed along as `lasting`.
  await launcher.run(async ({ windows }, lasting) => {
    const inspector = windows.all()[0]?.page.inspect()
    await inspector?.attach()
    for (const began = Date.now(); Date.now() < began + lasting; ) {
      // The angle in radians. The pointer follows an ellipse from x 300 to 900 and y 200 to 600,
      // with one lap in 2π × 400 ms, about 2.5 s.
      const turn = (Date.now() - began) / 400
      const place = { x: 600 + 300 * Math.cos(turn), y: 400 + 200 * Math.sin(turn) }
      await inspector?.send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...place })
      await new Promise(done => setTimeout(done, 15))
    }
    await inspector?.detach()
  }, ms)
}

/** The computing time of the launcher's browser during some work, in percent of one core. */
async function shareOfCore(launcher: Launcher, work: () => Promise<unknown>): Promise<number> {
  const main = await launcher.run(() => process.pid)
  // The difference in ticks times 10 ms, divided by the elapsed time and times 100, gives percent:
  // 45 ticks in 3,000 ms are 450 ms, or 15%. Several busy cores can exceed 100.
  const [before, began] = [ticksBelow(main), performance.now()]
  await work()
  // A tick has 10 ms.
  return ((ticksBelow(main) - before) * 1000) / (performance.now() - began)
}

/**
 * Adds up the ticks of all descendants of a process, but not its own. A process that ends between
 * two calls takes its ticks out of the later sum.
 */
function ticksBelow(parent: number): number {
  const processes = readdirSync('/proc').flatMap(name => {
    try {
      // Splits at the last closing bracket followed by a space, because the name before it may
      // contain both: `77 (a) b) S 12 …` leaves `S 12 …`. In that rest, index 1 is the parent, and
      // 11 and 12 are the ticks in user and system mode.
      const [, end = ''] = readFileSync(`/proc/${name}/stat`, 'utf8').split(/\) (?!.*\) )/s)
      const values = end.split(' ').map(Number)
      return [{ id: Number(name), parent: values[1], ticks: (values[11] ?? 0) + (values[12] ?? 0) }]
    } catch {
      // Not a process, or one that has just ended.
      return []
    }
  })
  // Goes down through children of children: if 10 started 11 with 5 ticks, and 11 started 12 with
  // 3, the result for 10 is 8.
  const ticksOf = (id: number): number =>
    processes.reduce((sum, one) => (one.parent === id ? sum + one.ticks + ticksOf(one.id) : sum), 0)
  return ticksOf(parent)
}
