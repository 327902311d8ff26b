import { system } from '../../../platform/index.js'
import { APP } from '../../../shared/constants.js'
import { visibleSettingsSections } from '../../../shared/defaults.js'
import type { ShellCommand, ShellRoot, ShellState } from '../../../shared/records/shell.js'
import * as logs from '../../services/logs.js'
import * as launch from '../../services/minecraft/launch.js'
import { paths } from '../../services/paths.js'
import * as settings from '../../services/settings.js'
import * as state from '../../services/state.js'
import * as mainWindow from '../../window.js'
import * as accounts from '../accounts.js'
import { instanceList, requireSelectedInstance } from '../game/instance-list.js'
import * as roots from '../initial-roots.js'
import { define } from '../registry.js'
import { relaunchSoon } from './app.js'
import { clearCache } from './diagnostics.js'
import { isAdmin, resetAll } from './settings.js'

type Command = (payload: Record<string, unknown>) => unknown

/** Commands of services that don't exist yet join with them. */
const COMMANDS: Partial<Record<ShellCommand, Command>> = {
  'analyse-log': ({ file }) =>
    logs.analyse(requireSelectedInstance().id, typeof file === 'string' ? file : undefined),
  'open-folder': async () => {
    const folder = paths.root ?? ''
    await system.openFolder(folder)
    return { revealed: folder }
  },
  'clear-cache': clearCache,
  'reset-settings': () => ({ settings: resetAll() }),
  relaunch: () => {
    relaunchSoon()
    return { relaunching: true }
  },
}

define('shell:state', shellState)

define('shell:setPage', ({ page }) => {
  state.setLastPage(page)
  return { page }
})

define('shell:command', ({ id, payload = {} }) => {
  const command = new Map(Object.entries(COMMANDS)).get(id)
  if (!command) throw new Error(`The launcher knows no command "${id}".`)
  return command(payload)
})

function shellState(): ShellState {
  return {
    app: {
      name: APP.name,
      version: APP.version,
      platform: process.platform,
      isDev: mainWindow.isDev(),
    },
    settings: settings.all(),
    profile: settings.performanceProfile(),
    shell: shellRoot(),
    instances: instanceList(),
    accounts: accounts.snapshot(),
    play: launch.status(),
    stats: roots.stats(),
    mods: roots.mods(),
    servers: roots.servers(),
    updater: roots.updater(),
    discord: roots.discord(),
    telemetry: roots.telemetry(),
    badges: [],
    sections: visibleSettingsSections(isAdmin()),
    entitlements: roots.entitlements(),
    wallpaper: roots.wallpaper(),
    api: { base: roots.apiBase() },
  }
}

function shellRoot(): ShellRoot {
  const { lastPage, sidebarCollapsed, sidebarSections } = state.get()
  const { appearance, general } = settings.all()
  return {
    page: lastPage || state.DEFAULTS.lastPage,
    collapsed: appearance.sidebarCompact === true || sidebarCollapsed === true,
    sections: sidebarSections,
    firstRun: general.wizardCompleted !== true,
    maximized: mainWindow.get()?.isMaximised() ?? false,
  }
}
