/*
 * Answers what the page asks about the running program, and opens folders, restarts or quits on
 * its behalf. The handlers are registered when the module is loaded. Restarting and quitting only
 * start a timer and reply at once, so that the page still hears the answer. A path from the page
 * is first made absolute, then compared with the launcher's folders and only then opened.
 * `relaunchSoon` is exported so that the shell's commands restart with the same delay.
 */
import { stat } from 'node:fs/promises'
import { arch, cpus, freemem, hostname, release, totalmem, type } from 'node:os'
import { resolve } from 'node:path'
import { application, system } from '../../../platform/index.js'
import { EVENTS, INVOKE } from '../../../shared/channels.js'
import { APP, LIMITS } from '../../../shared/constants.js'
import type { AppInfo, ChannelCatalog } from '../../../shared/records/shell.js'
import { restart } from '../../page/restart.js'
import { mappedRoots } from '../../page/scheme.js'
import * as pageState from '../../page/state.js'
import * as mainWindow from '../../page/window.js'
import { buildInfo } from '../../services/build-info.js'
import * as instances from '../../services/instances.js'
import { paths } from '../../services/paths.js'
import * as settings from '../../services/settings.js'
import { logger } from '../../util/logger.js'
import { define } from '../registry.js'

/** Leaves time for the reply to reach the page. */
const RELAUNCH_MS = 120
const QUIT_MS = 60
const MEGABYTE = 1024 * 1024

const log = logger.scope('app')
/**
 * Read once when the module is loaded; every later answer uses the same values.
 */
const build = buildInfo()

define('app:info', info)
define('app:channels', channels)
define('app:openExternal', ({ url }) => mainWindow.openExternal(url))
define('app:openPath', ({ target }) => openPath(target))
define('app:relaunch', () => {
  log.info('The launcher restarts, as requested')
  relaunchSoon()
  return { relaunching: true }
})
define('app:quit', () => {
  setTimeout(() => application.quit(), QUIT_MS)
  return { quitting: true }
})
define('app:completeWizard', () => {
  settings.patch({ general: { wizardCompleted: true } })
  return { completed: true }
})

export function relaunchSoon(): void {
  setTimeout(restart, RELAUNCH_MS)
}

/**
 * Most values are read anew for each request, so free memory is current. Memory is given in whole
 * megabytes: 8,589,934,592 bytes become 8192. If the system lists no processors, the model is
 * `unknown` and the count 0.
 */
function info(): AppInfo {
  const { shell, engine, runtime } = application.versions()
  const processors = cpus()
  return {
    name: APP.name,
    shortName: APP.shortName,
    version: APP.version,
    shellVersion: shell,
    engineVersion: engine,
    runtimeVersion: runtime,
    scriptEngineVersion: process.versions.v8,
    platform: process.platform,
    arch: arch(),
    os: `${type()} ${release()}`,
    hostname: hostname(),
    cpu: processors[0]?.model ?? 'unknown',
    cpuCount: processors.length,
    totalMemoryMb: Math.round(totalmem() / MEGABYTE),
    freeMemoryMb: Math.round(freemem() / MEGABYTE),
    isDev: mainWindow.isDev(),
    packaged: application.isPackaged(),
    dataDir: paths.root ?? '',
    instanceDir: paths.instances,
    apiBase: settings.apiBase(),
    launcherId: pageState.read('telemetry').launcherId,
    buildVersion: build.version,
    builtAt: build.builtAt,
    discordInvite: APP.discordInvite,
    limits: LIMITS,
  }
}

/**
 * Turns the channel table into plain data for the page. A parameter without an `optional` flag is
 * reported as `optional: false`, so the page needn't tell false from missing.
 */
function channels(): ChannelCatalog {
  const specs = Object.entries(INVOKE).map(([channel, parameters]) => [
    channel,
    parameters.map(({ name, type, optional }) => ({ name, type, optional: optional === true })),
  ])
  return { invoke: Object.keys(INVOKE), events: Object.keys(EVENTS), specs: Object.fromEntries(specs) }
}

/** Opens a folder, or shows a file in its folder. Only the launcher's own folders are allowed. */
async function openPath(target: string): Promise<{ opened: string } | { revealed: string }> {
  // Has to come before `resolve`, which turns an empty text into the current working folder.
  if (target === '') throw new Error('There is no folder to open.')
  const path = resolve(target)
  // The path is already resolved, so `..` parts can't lead out of a root after the comparison.
  // Roots that aren't set are skipped.
  if (!allowedRoots().some(root => root && paths.within(root, path))) {
    log.warn(`A page asked for a folder that isn't the launcher's: ${path}`)
    throw new Error('This folder doesn’t belong to the launcher.')
  }
  // Any failure to read the entry, not only a missing one, ends in the message below.
  const status = await stat(path).catch(() => undefined)
  if (!status) throw new Error('This folder or file is no longer there.')
  // On macOS a program is a folder, and opening it would start it.
  if (status.isDirectory() && !/\.app$/i.test(path)) {
    await system.openFolder(path)
    return { opened: path }
  }
  await system.showInFolder(path)
  return { revealed: path }
}

/** Worked out for each request: instances come and go, and each may have its game folder anywhere. */
function allowedRoots(): (string | null | undefined)[] {
  // Entries may be null or undefined, so a caller has to skip those before comparing.
  return [paths.root, mappedRoots().assets, ...instances.list().map(({ gameDir }) => gameDir)]
}
