/**
 * The launcher's entry point: allows one instance at a time, starts the services, opens the window, and
 * shuts down cleanly whatever happens. `docs/architecture.md` explains the order.
 */
import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { application, dialogs, power, screens, windows } from '../platform/index.js'
import { APP } from '../shared/constants.js'
import { emptyCheckFolder, useCheckFolder } from './check-folder.js'
import { restart, saveAll } from './page/restart.js'
import * as scheme from './page/scheme.js'
import * as mainWindow from './page/window.js'
import { buildInfo } from './services/build-info.js'
import { paths } from './services/paths.js'
import * as settings from './services/settings.js'
import * as uiState from './services/ui-state.js'
import { isOnTrial, nothingToShow, noVersionIsToBlame, releaseStarter } from './services/updater/starter.js'
import { messageOf, stackOf } from './util/errors.js'
import { clearLeftovers, diskTrouble, isForeign } from './util/files.js'
import { logger } from './util/logger.js'
import { debounceTrailing } from './util/timing.js'

export const ASSETS_DIR = join(application.applicationFolder(), 'assets')
export const RENDERER_DIR = join(application.applicationFolder(), 'dist', 'renderer')
const BACK_END_DIR = join(application.applicationFolder(), 'dist', 'program')

const DISPLAY_CHANGE_MS = 800
/** Time for the last log lines and messages to leave the process. */
const CRASH_EXIT_MS = 500
/** For a second start that can't bring the first one to the front. */
const WHERE_IS_IT =
  'Its window can’t be brought to the front from here: it may hang, or run as administrator. If you don’t find it, restart your computer.'
const NOT_AS_ROOT =
  'Its folder belongs to another user of this computer, who couldn’t open or replace what it saves there. Start it again without sudo.'
const selfCheck = process.env.PELTO_SMOKE === '1'
const selfInspection = process.env.PELTO_INSPECT === '1'

const log = logger.scope('main')
/** The services are loaded while the browser starts, which takes longest. */
let services: typeof import('./life-cycle.js') | undefined
let quitting = false
/** The launcher ends as soon as the player has read why, and any update is there. */
let failed = false
/** Whether the page has come up. Then it offers updates by itself. */
let hasWorked = false

process.on('uncaughtException', onUncaughtException)
process.on('unhandledRejection', onUnhandledRejection)
start().catch(onStartFailed)

async function start(): Promise<void> {
  if (selfCheck || selfInspection) useCheckFolder()
  const folders = [application.dataFolder(), application.installationFolder()]
  if (folders.some(folder => folder && isForeign(folder))) {
    await nothingToShow()
    await dialogs.errorBox(`${APP.name} can’t start with sudo`, NOT_AS_ROOT)
    application.exit(1)
  }
  if (application.arguments().length > 0 && (await installsRuntimes())) return
  scheme.registerScheme()
  // Before any file is opened: a refused second start must not touch the running launcher's files.
  const lock = requestLock()
  if (lock !== 'ours') {
    await nothingToShow()
    if (lock === 'told') console.log(`${APP.name} is open already. Its window comes to the front.`)
    else await dialogs.errorBox(`${APP.name} is already open`, WHERE_IS_IT)
    application.quit()
    return
  }
  if (selfCheck || selfInspection) emptyCheckFolder()
  settings.init(application.dataFolder())
  logger.init(paths.files.log, selfCheck ? 'info' : settings.all().advanced.logLevel)
  clearSaves()
  chooseEngineSwitches()
  application.on('secondInstance', onSecondInstance)
  application.on('aboutToQuit', onQuit)
  application.on('allWindowsClosed', () => {
    if (!failed) mainWindow.stayOrQuit()
  })
  application.on('activate', () => {
    if (windows.all().length === 0) mainWindow.showOrReopen()
  })
  await application.whenReady()
  await onReady()
}

/**
 * Installs Java runtimes in place of a normal start, if the command line asks for that. It needs neither
 * window nor services, so the launcher may be open meanwhile.
 */
async function installsRuntimes(): Promise<boolean> {
  const provisioning = await import('./provisioning.js')
  const majors = provisioning.parse(application.arguments())
  if (!majors) return false
  await nothingToShow()
  try {
    settings.init(application.dataFolder())
    logger.init(paths.files.log, settings.all().advanced.logLevel)
    const { ok } = await provisioning.run(majors)
    application.exit(ok ? 0 : 1)
  } catch (error) {
    console.error(`The Java runtimes could not be installed: ${messageOf(error)}`)
    application.exit(1)
  }
}

function requestLock(): ReturnType<typeof application.requestLock> {
  try {
    return application.requestLock()
  } catch (error) {
    // If the lock failed because of the folder itself, this throws an error that says in plain words what is
    // wrong.
    paths.init(application.dataFolder())
    throw error
  }
}

function clearSaves(): void {
  try {
    for (const folder of [application.dataFolder(), dirname(paths.files.modIndex)]) {
      if (existsSync(folder)) clearLeftovers(folder)
    }
  } catch (error) {
    log.warn(`Leftover temporary files could not be deleted: ${messageOf(error)}`)
  }
}

function chooseEngineSwitches(): void {
  const { hardwareAcceleration, lowMemoryMode } = settings.performanceProfile()
  if (!hardwareAcceleration) {
    log.info('Hardware acceleration is off in the settings')
    application.disableHardwareAcceleration()
  }
  if (!lowMemoryMode) application.appendSwitch('num-raster-threads', '4')
  // Not 0: the browser takes that for its default size.
  if (!settings.all().performance.cacheAssets) application.appendSwitch('disk-cache-size', '1')
  // Notification sounds may play before the player has clicked anything.
  application.appendSwitch('autoplay-policy', 'no-user-gesture-required')
  application.appendSwitch('disable-notifications')
  application.appendSwitch('disable-speech-api')
  // Containers often have too little shared memory for a page's pictures.
  if (process.platform === 'linux') application.appendSwitch('disable-dev-shm-usage')
}

/** Slow work is only started here and continues in the background. */
async function onReady(): Promise<void> {
  const roots = {
    renderer: RENDERER_DIR,
    assets: ASSETS_DIR,
    cache: paths.cache,
    branding: paths.branding,
  }
  scheme.install(roots, () => mainWindow.theme().id)
  uiState.init()
  const { startPage } = settings.all().general
  if (startPage !== 'last') uiState.setLastPage(startPage)
  mainWindow.init({ gameRuns: () => services?.gameRuns() ?? false, leave, fail, restart })
  const window = mainWindow.createWindow()
  if (selfInspection) void import('./inspect/index.js').then(({ run }) => run({ window }))
  else if (selfCheck)
    void import('./smoke/index.js').then(({ run }) => run({ window, timeoutMs: waitOfCheck() }))
  const [lifeCycle, { register }, { wire }, connections] = await Promise.all([
    import('./life-cycle.js'),
    import('./ipc/index.js'),
    import('./wiring.js'),
    import('./util/http/client.js'),
  ])
  const loaded = performance.now()
  services = lifeCycle
  services.startServices()
  register()
  wire()
  // The page comes last, so that its first requests find their handlers. The first report needs the browser's
  // version.
  void mainWindow.loadPage().then(async isLoaded => {
    lifeCycle.reportStart()
    const works = isLoaded ? await mainWindow.pageWorks() : isLoaded
    hasWorked = works === true
    // The previous version starts in its place.
    if (works === false && isOnTrial()) leave()
    // The player closed the window before that was known. The launcher may keep running without one.
    if (works === undefined) void releaseStarter()
    lifeCycle.afterPageStart(works)
  })
  // The browser is still starting. Afterwards the page needs the back end's whole attention.
  void connections.prepare()
  screens.onChange(debounceTrailing(mainWindow.ensureOnScreen, DISPLAY_CHANGE_MS))
  power.onResume(services.wakeUp)
  if (mainWindow.isDev() && !selfCheck && !selfInspection && !process.env.PELTO_NO_RELOAD) watchSources()
  const now = performance.now()
  log.info(
    `Ready ${Math.round(now)} ms after the start, ${Math.round(now - loaded)} ms of them for the services`,
  )
}

function waitOfCheck(): number {
  const wait = process.env.PELTO_SMOKE_MS
  return wait === undefined ? 9000 : Number(wait) || 0
}

async function watchSources(): Promise<void> {
  const { watchForDevReload } = await import('./dev-reload.js')
  watchForDevReload(RENDERER_DIR, BACK_END_DIR)
}

function onSecondInstance(): void {
  // The player has closed it a moment ago and starts it again while it is still saving, or fetching an update.
  if (quitting || failed) application.relaunch()
  // Until the services are loaded, the first window is still about to open.
  else if (services) mainWindow.showOrReopen()
}

async function onQuit(): Promise<void> {
  quitting = true
  await services?.stopServices()
  saveAll()
  log.info('Goodbye')
  logger.close()
}

function leave(): void {
  saveAll()
  application.exit(1)
}

/**
 * Tells the player why the launcher ends, and ends it. A running game continues. If the page has never come up, the next
 * version may be the only help, so it is fetched first.
 */
async function fail(title: string, text: string, { exitMs = 0, updateMayHelp = true } = {}): Promise<void> {
  if (failed || quitting) return
  failed = true
  saveAll()
  // A new version on trial says nothing: the previous one starts in its place.
  if (!isOnTrial()) {
    const updates = updateMayHelp && !hasWorked && application.installationFolder() && buildInfo().updateKey
    const outlook = updates
      ? '\n\nOnce you close this message, the launcher looks for a newer version, which may work again. If there is one, the next start uses it.'
      : ''
    try {
      await dialogs.errorBox(title, text + outlook)
      mainWindow.close()
      if (updates) await fetchUpdate()
    } catch (error) {
      log.error(`The launcher ends without an update: ${messageOf(error)}`)
    }
  }
  await sleep(exitMs)
  leave()
}

/** Works without the other services, which may be what has failed. */
async function fetchUpdate(): Promise<void> {
  const [{ createClient }, updater] = await Promise.all([
    import('./services/updater/client.js'),
    import('./services/updater/index.js'),
  ])
  updater.useClient(createClient(restart))
  await updater.downloadSilently()
}

function onStartFailed(error: unknown): void {
  log.error(`The launcher could not start: ${messageOf(error)}`, { stack: stackOf(error) })
  mainWindow.close()
  const trouble = diskTrouble(error)
  if (trouble) noVersionIsToBlame()
  void fail(`${APP.name} couldn’t start`, `${trouble ?? messageOf(error)}${whereToLook()}`, {
    updateMayHelp: !trouble,
  })
}

/** Shows one message and ends the launcher once; any further failure is only logged. */
function onUncaughtException(error: unknown): void {
  log.error(messageOf(error), { stack: stackOf(error) })
  void fail(
    `${APP.name} has to close`,
    `Something went wrong that the launcher can’t fix by itself: ${messageOf(error)}${whereToLook()}`,
    { exitMs: CRASH_EXIT_MS },
  )
}

function onUnhandledRejection(reason: unknown): void {
  const stack = stackOf(reason)
  log.error(`Unhandled rejection: ${messageOf(reason)}`, stack === undefined ? undefined : { stack })
}

/** Empty if neither the log nor its folder exists yet. */
function whereToLook(): string {
  const place = paths.root === null ? application.dataFolder() : paths.files.log
  return existsSync(place) ? `\n\nYou’ll find the details in:\n${place}` : ''
}
