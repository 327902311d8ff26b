/**
 * The back end's state as the pages see it. Each part has one entry: how to read it, and which events change it.
 * A new page gets every part; after that each change pushes its own part, so request handlers never have to. Some parts
 * also have an event of their own, which comes first.
 */
import { APP } from '../../shared/constants.js'
import { visibleSettingsSections } from '../../shared/defaults.js'
import type { ShellRoot, ShellState, StatePatch } from '../../shared/records/shell.js'
import * as accounts from '../services/accounts/index.js'
import * as discord from '../services/discord.js'
import * as entitlements from '../services/entitlements.js'
import * as instances from '../services/instances.js'
import * as launch from '../services/minecraft/launch/launch.js'
import * as mods from '../services/mods/index.js'
import * as presence from '../services/presence/index.js'
import * as servers from '../services/servers/index.js'
import * as settings from '../services/settings.js'
import * as stats from '../services/stats/index.js'
import * as telemetry from '../services/telemetry/index.js'
import * as uiState from '../services/ui-state.js'
import * as updater from '../services/updater/index.js'
import * as wallpaper from '../services/wallpaper.js'
import { messageOf } from '../util/errors.js'
import { logger } from '../util/logger.js'
import { INITIAL_STATE } from './initial-state.js'
import { forward, pushState, send } from './push.js'
import * as mainWindow from './window.js'

type Part = keyof ShellState

interface Entry<P extends Part> {
  read(): ShellState[P]
  /**
   * Subscribes to the service that changes this part. Missing if the part never changes, or only the page
   * changes it.
   */
  follow?(changed: () => void): unknown
}

const onSettings = (changed: () => void) => settings.get().on('change', changed)

const PARTS: { readonly [P in Part]: Entry<P> } = {
  app: {
    read: () => ({
      name: APP.name,
      version: APP.version,
      platform: process.platform,
      isDev: mainWindow.isDev(),
    }),
  },
  settings: {
    read: () => settings.all(),
    follow: changed =>
      settings.get().on('change', change => {
        send('event:settings', change.data)
        changedSettings.push(...change.changed)
        changed()
      }),
  },
  profile: { read: () => settings.performanceProfile(), follow: onSettings },
  shell: { read: shellRoot },
  instances: {
    read: () => instances.listing(),
    follow: changed => {
      instances.on(changed)
      // The list of instances shows how many mods each has.
      mods.onCounted(changed)
    },
  },
  accounts: {
    read: () => accounts.list(),
    follow: changed => accounts.on(({ type }) => type === 'accounts' && changed()),
  },
  play: {
    read: () => launch.status(),
    follow: changed => launch.on(({ type }) => type === 'status' && changed()),
  },
  stats: { read: () => stats.summary(), follow: changed => stats.on(changed) },
  mods: {
    read: modsRoot,
    follow: changed => {
      mods.onCounted(changed)
      instances.on(changed)
    },
  },
  servers: { read: () => servers.counts(), follow: changed => servers.onChange(changed) },
  updater: {
    read: () => updater.current(),
    follow: changed => {
      updater.on(forward('event:updater'))
      updater.on(changed)
    },
  },
  discord: {
    read: () => ({ ...discord.status(), presence: presence.status() }),
    follow: changed => {
      discord.on(changed)
      presence.on(changed)
    },
  },
  telemetry: {
    read: () => telemetry.context(),
    follow: changed => {
      telemetry.on(changed)
      onSettings(changed)
    },
  },
  badges: { read: () => stats.badgeList(), follow: changed => stats.on(changed) },
  sections: {
    read: () => visibleSettingsSections(entitlements.snapshot().admin),
    follow: changed => entitlements.on(changed),
  },
  entitlements: {
    read: () => entitlements.context(),
    follow: changed => {
      entitlements.on(forward('event:entitlements'))
      entitlements.on(changed)
    },
  },
  wallpaper: { read: () => wallpaper.state(), follow: changed => wallpaper.on(changed) },
  api: { read: () => ({ base: settings.apiBase() }), follow: onSettings },
}

const log = logger.scope('state')
const pending = new Set<Part>()
let changedSettings: string[] = []
/** Changes are sent only after the first page has asked for the state. */
let followed = false

/** Called once, after the services have started. */
export function follow(): void {
  for (const part of allParts()) PARTS[part].follow?.(() => push(part))
}

/**
 * The whole state, for a page that opens. A part that can't be read must not keep the window from opening.
 */
export function snapshot(): ShellState {
  followed = true
  const whole = { ...INITIAL_STATE }
  for (const part of allParts()) readInto(whole, part)
  return whole
}

/** One part of the state, or its initial value if it can't be read. */
export function read<P extends Part>(part: P): ShellState[P] {
  try {
    return PARTS[part].read()
  } catch (error) {
    log.error(`The state of "${part}" could not be read: ${messageOf(error)}`)
    return INITIAL_STATE[part]
  }
}

/** Sends the part once the current step is over, because one request often changes a part several times. */
function push(part: Part): void {
  if (!followed) return
  if (pending.size === 0) queueMicrotask(pushPending)
  pending.add(part)
}

function pushPending(): void {
  const patch: Partial<ShellState> = {}
  for (const part of pending) readInto(patch, part)
  const more: StatePatch = pending.has('settings') ? { settingsChanged: changedSettings } : {}
  pending.clear()
  changedSettings = []
  pushState({ ...patch, ...more })
}

function readInto<P extends Part>(target: Partial<Pick<ShellState, P>>, part: P): void {
  target[part] = read(part)
}

function allParts(): Part[] {
  return Object.keys(PARTS).filter((name): name is Part => Object.hasOwn(INITIAL_STATE, name))
}

/** The mods of the selected instance. Until they have been listed, only the files are counted. */
function modsRoot(): ShellState['mods'] {
  const instanceId = instances.selected()?.id
  if (instanceId === undefined) return INITIAL_STATE.mods
  const stats = mods.overview(instanceId) ?? mods.capacity(instanceId)
  return { instanceId, ...stats, stats }
}

function shellRoot(): ShellRoot {
  const { lastPage, sidebarCollapsed, sidebarSections } = uiState.get()
  const { appearance, general } = settings.all()
  return {
    page: lastPage || uiState.DEFAULTS.lastPage,
    collapsed: appearance.sidebarCompact === true || sidebarCollapsed === true,
    sections: sidebarSections,
    firstRun: general.wizardCompleted !== true,
    maximized: mainWindow.get()?.isMaximised() ?? false,
  }
}
