/**
 * What the pages are told about services that this version doesn't have yet: nothing is there, nothing runs.
 * A service that arrives takes its function's place where it is called, and the function goes.
 */
import { API, APP } from '../../shared/constants.js'
import type { EntitlementContext } from '../../shared/records/accounts.js'
import type { DiscordStatusReply } from '../../shared/records/discord.js'
import type { ModsRoot, ShellState } from '../../shared/records/shell.js'
import type { StatsSummary } from '../../shared/records/stats.js'
import type { TelemetryContext } from '../../shared/records/telemetry.js'
import type { UpdaterSnapshot } from '../../shared/records/updater.js'
import type { WallpaperState } from '../../shared/records/wallpaper.js'
import * as settings from '../services/settings.js'
import * as mainWindow from '../window.js'

/** Base address of the launcher's own service. */
export function apiBase(): string {
  // An empty address in the settings counts as none, too, and leads to the default.
  return settings.all().advanced.apiBaseUrl || API.defaultBase
}

export function mods(): ModsRoot {
  // The count appears twice, at the top and in the stats, and both have to agree.
  return { count: 0, bytes: 0, stats: { count: 0 } }
}

export function servers(): ShellState['servers'] {
  return { count: 0, favourites: 0 }
}

export function stats(): StatsSummary {
  // Zeros mean that nothing has happened yet. The lists are empty rather than absent, so a reader
  // can loop over them without a check. Each call builds a new object, so a caller that changes
  // its copy doesn't alter the next one.
  return {
    firstSeen: 0,
    daysSinceInstall: 0,
    launches: 0,
    lastLaunchAt: 0,
    totalPlaytimeMs: 0,
    todayMs: 0,
    weekMs: 0,
    streak: { current: 0, best: 0, lastDay: null },
    recentDays: [],
    sessions: [],
    instances: [],
    session: null,
    badges: [],
    version: 1,
    instanceId: null,
  }
}

export function updater(): UpdaterSnapshot {
  // The version and the packaged flag are real values, the latter being the opposite of a
  // development run. The nulls fit a state in which no check has taken place.
  return {
    status: 'idle',
    policy: null,
    update: null,
    progress: null,
    error: null,
    lastCheckedAt: null,
    launcherVersion: APP.version,
    packaged: !mainWindow.isDev(),
    channel: 'stable',
  }
}

export function discord(): DiscordStatusReply {
  // Both configured flags are false, the outer one and the one for the presence, and no state in
  // between, such as pending or connecting, is claimed.
  return {
    configured: false,
    linked: null,
    pending: null,
    roleSync: false,
    presence: {
      enabled: false,
      configured: false,
      connected: false,
      connecting: false,
      hasDiscord: false,
      showing: null,
      wanted: null,
    },
  }
}

export function telemetry(): TelemetryContext {
  // The address is the one field that follows the settings. The launcher id is passed on by
  // entitlements, so a change to it here shows there, too.
  return {
    installCount: null,
    country: null,
    lastHealth: null,
    launcherId: '',
    baseUrl: apiBase(),
    enabled: false,
    pending: 0,
  }
}

/** Nobody is an admin before the service has said so. */
export function entitlements(): EntitlementContext {
  // The id and the address come from the functions above, so this reply and the telemetry one name
  // the same values. The time of 0 goes with the reason: no check has been made.
  return {
    admin: false,
    source: 'none',
    reason: 'Not checked yet.',
    checkedAt: 0,
    api: '',
    dev: mainWindow.isDev(),
    launcherId: telemetry().launcherId,
    baseUrl: apiBase(),
  }
}

export function wallpaper(): WallpaperState {
  // With no images the index is -1, because 0 would mean a first picture. The minutes are the
  // player's own setting, even though no next change is planned.
  return {
    enabled: false,
    folder: 'wallpapers',
    count: 0,
    index: -1,
    current: null,
    upcoming: [],
    images: [],
    minutes: settings.all().appearance.rotateMinutes,
    nextAt: null,
    source: 'packaged',
  }
}
