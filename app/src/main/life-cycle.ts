/**
 * Starts and stops the launcher's services. A new service needs a line in `STARTS`, and one in `SHUTDOWNS` if it
 * has something to stop; its stores save themselves. Every shutdown step is safe even if its service never started.
 */
import { join, resolve } from 'node:path'
import { application } from '../platform/index.js'
import { APP } from '../shared/constants.js'
import { restart } from './page/restart.js'
import * as accounts from './services/accounts/index.js'
import * as assistant from './services/assistant/index.js'
import * as autostart from './services/autostart.js'
import * as serverMods from './services/brand-mods/index.js'
import * as serverModReleases from './services/brand-payloads.js'
import * as discord from './services/discord.js'
import * as entitlements from './services/entitlements.js'
import * as instances from './services/instances.js'
import * as logs from './services/logs/index.js'
import * as launch from './services/minecraft/launch/launch.js'
import * as modBisect from './services/mod-bisect.js'
import * as mods from './services/mods/index.js'
import * as network from './services/network.js'
import { paths } from './services/paths.js'
import * as presence from './services/presence/index.js'
import * as scanner from './services/scanner/index.js'
import * as servers from './services/servers/index.js'
import * as settings from './services/settings.js'
import * as stats from './services/stats/index.js'
import * as telemetry from './services/telemetry/index.js'
import * as uiState from './services/ui-state.js'
import { createClient } from './services/updater/client.js'
import * as updater from './services/updater/index.js'
import * as wallpaper from './services/wallpaper.js'
import { messageOf } from './util/errors.js'
import { logger } from './util/logger.js'

interface Step {
  name: string
  run(): unknown
}

/**
 * Started in this order, after the settings and the interface state. Each service may use those above it.
 * Slow work is only begun here and continues in the background.
 */
const STARTS: readonly Step[] = [
  {
    name: 'instances',
    run: () => {
      instances.init()
      settings.get().on('change', chooseGameFolder)
      chooseGameFolder()
    },
  },
  { name: 'accounts', run: () => accounts.init() },
  { name: 'statistics', run: () => stats.init() },
  { name: 'Discord', run: () => discord.init() },
  {
    name: 'server mods',
    run: () => {
      serverMods.init()
      serverModReleases.init()
    },
  },
  {
    name: 'play',
    run: () => launch.init(),
  },
  { name: 'mods', run: () => mods.init() },
  { name: 'search for a broken mod', run: () => modBisect.init() },
  {
    name: 'logs',
    run: () => {
      logs.init()
      logs.findSuspectsIn(async id => (await mods.list(id)).mods)
    },
  },
  { name: 'network', run: () => network.init() },
  { name: 'autostart', run: () => autostart.init() },
  { name: 'assistant', run: () => assistant.init() },
  { name: 'servers', run: () => servers.init() },
  { name: 'selected instance', run: prepareSelectedInstance },
  { name: 'updates', run: () => updater.useClient(createClient(restart)) },
  { name: 'menu entry', run: () => void addToMenu() },
  {
    name: 'wallpaper',
    run: () =>
      wallpaper.init({
        assetsDir: join(application.applicationFolder(), 'assets'),
        settings: settings.get(),
      }),
  },
  {
    name: 'rich presence',
    run: () => {
      presence.setPage(uiState.get().lastPage)
      presence.init()
    },
  },
]

/** Stopped before everything is saved, so that what they record last is saved, too. */
const SHUTDOWNS: readonly Step[] = [
  { name: 'play', run: () => launch.shutdown() },
  { name: 'mods', run: () => mods.unwatchAll() },
  { name: 'accounts', run: () => accounts.shutdown() },
  { name: 'logs', run: () => logs.shutdown() },
  { name: 'network', run: () => network.shutdown() },
  { name: 'wallpaper', run: () => wallpaper.shutdown() },
  { name: 'Discord', run: () => discord.shutdown() },
  { name: 'rich presence', run: () => presence.shutdown() },
  { name: 'scanner', run: () => scanner.shutdown() },
]

const log = logger.scope('main')

/** The first failure ends the start of the launcher. */
export function startServices(): void {
  for (const { name, run } of STARTS) {
    const started = performance.now()
    run()
    log.debug(`Started: ${name}, ${(performance.now() - started).toFixed(1)} ms`)
  }
}

/**
 * Contacts the launcher's own service, without waiting for replies. Call it once the window is opening: the
 * first TLS connection alone blocks everything else for a moment.
 */
export function reportStart(): void {
  const { wizardCompleted, checkUpdatesOnStartup } = settings.all().general
  void entitlements.refresh()
  serverModReleases.refreshSoon()
  telemetry.report('session')
  if (!wizardCompleted) {
    telemetry.report('install')
    log.info(`First start. Data folder: ${paths.root}`)
  } else if (checkUpdatesOnStartup) void updater.check({ silent: true })
}

/** `works` tells whether the page has come up; undefined if the window was closed before that was known. */
export function afterPageStart(works: boolean | undefined): void {
  if (works) updater.pageOpened()
  else if (works === false) void updater.downloadSilently()
}

/** After sleep, the computer may be on another network, and sign-ins may have expired. */
export function wakeUp(): void {
  log.info('The computer has woken up')
  void network.reconnect()
  void accounts.refreshStale()
}

export async function stopServices(): Promise<void> {
  await Promise.all(SHUTDOWNS.map(attempt))
}

export function gameRuns(): boolean {
  return launch.status().running
}

function chooseGameFolder(): void {
  const { useInstanceGameDir, gameDir } = settings.all().minecraft
  instances.shareFolder(useInstanceGameDir ? '' : resolve(paths.sharedGame, gameDir))
}

/** Creates the folders of the selected instance, so that they can be opened before anything is installed. */
function prepareSelectedInstance(): void {
  const selected = instances.selected()
  if (!selected) return
  try {
    instances.ensureDirectories(selected.id)
    if (settings.performanceProfile().watchFilesystem) mods.watch(selected.id)
  } catch (error) {
    // They may be on a drive that isn't connected today.
    log.warn(`The folders of "${selected.name}" can't be reached: ${messageOf(error)}`)
  }
}

/** Adds an installed launcher to the system's applications menu. */
async function addToMenu(): Promise<void> {
  if (!application.installationFolder()) return
  const icon = join(application.applicationFolder(), 'assets', 'pelto_smp_icon.png')
  await application
    .addToMenu({ name: APP.name, comment: 'Play Minecraft on Pelto SMP', icon })
    .catch(error => log.warn(`The launcher could not be added to the applications menu: ${messageOf(error)}`))
}

/** Runs one step of the shutdown. If it fails, the others still run. */
async function attempt({ name, run }: Step): Promise<void> {
  try {
    await run()
  } catch (error) {
    log.error(`Could not be stopped cleanly: ${name}`, { reason: messageOf(error) })
  }
}
