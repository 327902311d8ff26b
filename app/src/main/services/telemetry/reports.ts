/** The content of each kind of report. Players can read all of it before it is sent. */
import { hostname, release, type, userInfo } from 'node:os'
import { application } from '../../../platform/index.js'
import { APP } from '../../../shared/constants.js'
import type { CrashTelemetryData } from '../../../shared/records/crash.js'
import type { ReportKind, ReportPayload } from '../../../shared/records/telemetry.js'
import { fingerprint } from '../../util/hash.js'
import { fieldsOf } from '../../util/json.js'
import { logger } from '../../util/logger.js'
import * as accounts from '../accounts/index.js'
import { withoutPersonalData } from '../personal-data.js'
import * as settings from '../settings.js'
import * as stats from '../stats/index.js'
import { launcherId } from './installation.js'

/** What the service has said about this installation. */
export interface KnownByService {
  /**
   * Null until the service has answered a report. Builders copy the value when the payload is
   * built, so a report that was queued earlier keeps the old one.
   */
  installCount: number | null
  country: string | null
}

/**
 * Values come from the caller unchecked, so builders that use them pass them through `text`,
 * `number` or an array check first.
 */
type Data = Readonly<Record<string, unknown>>
type Builder = (data: Data, known: KnownByService) => Record<string, unknown>

/** Matches web tokens, keys of chat services and authorisation headers, which must never be in a report. */
const CREDENTIAL = /eyJ[\w-]{10,}\.[\w-]{10,}|\bsk-[\w-]{8,}|Bearer\s/
const SUSPECTS = 8
const SUSPECT_LENGTH = 120
const MOD_FILES = 500
const LOG_LINES = 100
const LOG_LINE_LENGTH = 400

/**
 * Builders run when a report is queued, not when it is sent. A field that depends on a privacy
 * setting therefore also needs handling in `asAllowedNow`.
 */
const BUILDERS: Readonly<Record<ReportKind, Builder>> = {
  install: (_, { country, installCount }) => ({
    installKind: application.isPackaged() ? 'packaged' : 'source',
    installedBy: null,
    country,
    installCount,
    ...system(),
  }),
  session: (_, { country, installCount }) => ({
    ...system(),
    country,
    installCount,
    signedIn: accounts.active() !== null,
    accountCount: accounts.list().accounts.length,
    installedBy: null,
    ...identityFields(),
  }),
  login: (_, { country }) => ({
    country,
    accounts: accounts.list().accounts.length,
    ...identityFields(),
  }),
  // A missing or invalid `verificationCount` becomes 1, but a count of 0 stays 0, because `??`
  // replaces only null and undefined.
  discord: ({ discordId, discordUsername, verificationCount }, { country }) => ({
    discordId: text(discordId, 32),
    discordUsername: text(discordUsername, 64),
    verificationCount: number(verificationCount) ?? 1,
    country,
  }),
  badge: ({ badge }) => ({
    badge: text(badge, 64),
    streak: stats.summary().streak.current,
    totalPlaytimeMs: stats.summary().totalPlaytimeMs,
    ...identityFields(),
  }),
  crash: (data, { country }) => ({
    ...crashFields(data),
    country,
    os: system().os,
    ...identityFields(),
  }),
}

export function buildPayload(kind: ReportKind, data: Data, known: KnownByService): ReportPayload {
  // A plain lookup would also find inherited members, such as `toString`, and call them as
  // builders.
  if (!Object.hasOwn(BUILDERS, kind)) throw new Error(`There is no report of the kind "${kind}".`)
  // The builder's fields come last, so one with the name of a common field would replace it. The
  // timestamp is the time of building, however long the report then waits.
  return {
    type: kind,
    launcherId: launcherId(),
    version: APP.version,
    timestamp: new Date().toISOString(),
    hostName: hostName(),
    ...BUILDERS[kind](data, known),
  }
}

/** The player's game account, but only if they have agreed to that. */
export function identityFields(): Record<string, unknown> {
  if (!settings.all().privacy.identifyAccount) return { identity: 'withheld' }
  const account = accounts.active()
  return account
    ? { identity: 'identified', uuid: account.uuid, mcUsername: account.name }
    : { identity: 'no-account' }
}

/** A report that has waited, without what the player has switched off since. */
export function asAllowedNow(payload: ReportPayload): ReportPayload {
  // The settings are read again here, and the result can only hold less than the payload did. If a
  // report was built with its identity withheld, it has no `uuid`, so allowing identification
  // later adds nothing to it.
  const { anonymiseHostName, identifyAccount, shareModList, shareLauncherLogs } = settings.all().privacy
  // These are taken out first, so that `others` can't carry them past the conditions below.
  // `identity` stays in `others` and is overwritten with "withheld" if identification is now off.
  const { uuid, mcUsername, launcherLog, ...others } = payload
  const { modFiles, ...game } = fieldsOf(payload.game) ?? {}
  return {
    ...others,
    ...(anonymiseHostName && { hostName: hostName() }),
    ...(identifyAccount
      ? uuid !== undefined && { uuid, mcUsername }
      : 'identity' in payload && identityFields()),
    ...(shareLauncherLogs && launcherLog !== undefined && { launcherLog }),
    ...(payload.game !== undefined && {
      game: { ...game, ...(shareModList && modFiles !== undefined && { modFiles }) },
    }),
  }
}

/** The names of computers and mods can look like keys, too. */
export function looksLikeCredential({ hostName: _, game: __, ...others }: ReportPayload): boolean {
  // Searching the JSON text covers nested values as well. The pattern must stay without the `g`
  // flag, which would make `test` continue from its previous match.
  return CREDENTIAL.test(JSON.stringify(others))
}

function crashFields(data: Partial<Record<keyof CrashTelemetryData, unknown>>): Record<string, unknown> {
  const listed = Array.isArray(data.suspects) ? data.suspects : []
  const modFiles = (Array.isArray(data.modFiles) ? data.modFiles : [])
    .map(name => text(name, SUSPECT_LENGTH))
    .filter(name => name !== null)
  // A suspect may be an object with a name or the name itself. Unusable entries are removed before
  // the cut, so they don't take up any of the 8 places.
  const suspects = listed
    .map(suspect => text(fieldsOf(suspect)?.name ?? suspect, SUSPECT_LENGTH))
    .filter(name => name !== null)
    .slice(0, SUSPECTS)
  // The cause is cleaned before it is shortened to 600 characters, because a folder cut in half
  // might not be recognised.
  return {
    exitCode: number(data.exitCode),
    durationMs: number(data.durationMs, Math.round),
    signature: text(data.signature, 120),
    title: text(data.title, 160),
    // Java's own message may contain the player's folders.
    cause: text(typeof data.cause === 'string' && withoutPersonalData(data.cause), 600),
    confidence: text(data.confidence, 24),
    suspect: suspects[0] ?? null,
    suspects,
    blamedLauncherMod: text(data.blamedLauncherMod, 64),
    game: {
      version: text(data.mcVersion, 32),
      loader: text(data.loader, 24),
      mods: number(data.modCount),
      ...(settings.all().privacy.shareModList && { modFiles: modFiles.slice(0, MOD_FILES) }),
    },
    ...(settings.all().privacy.shareLauncherLogs && { launcherLog: lastLines() }),
  }
}

/** The last log lines, without anything that shows who the player is. */
function lastLines(): string[] {
  // Lines are cut to 1600 characters before cleaning, which limits the work, and to 400 only
  // afterwards. Dropping single lines that look like credentials keeps `looksLikeCredential` from
  // refusing the whole report because of them.
  const lines = logger.recent(LOG_LINES).map(({ line }) => line.slice(0, 4 * LOG_LINE_LENGTH))
  return withoutPersonalData(lines.join('\n'))
    .split('\n')
    .map(line => line.slice(0, LOG_LINE_LENGTH))
    .filter(line => !CREDENTIAL.test(line))
}

/**
 * `os` holds the system's own name and release, so Windows appears as `Windows_NT`.
 */
function system(): { os: string; launcherVersionFull: string } {
  const { engine, runtime } = application.versions()
  return {
    os: `${type()} ${release()}`,
    launcherVersionFull: `${APP.version} (engine ${engine}, runtime ${runtime})`,
  }
}

function hostName(): string {
  // "study.local" and "study" count as the same computer.
  const name = hostname().replace(/\.local$/, '')
  if (!settings.all().privacy.anonymiseHostName) return name
  // The user's name is included so that computers with the same name can be told apart.
  return `host-${fingerprint([name, userName()]).slice(0, 12)}`
}

/** Empty if the system doesn't know the user's name. */
function userName(): string {
  try {
    return userInfo().username
  } catch {
    return ''
  }
}

function text(value: unknown, length: number): string | null {
  return typeof value === 'string' && value !== '' ? value.slice(0, length) : null
}

/**
 * `shape` only sees finite numbers: with `Math.round`, 1234.6 becomes 1235, while NaN and infinity
 * become null.
 */
function number(value: unknown, shape = (finite: number) => finite): number | null {
  return typeof value === 'number' && Number.isFinite(value) ? shape(value) : null
}
