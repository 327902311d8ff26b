import { existsSync } from 'node:fs'
import { totalmem } from 'node:os'
import { basename, sep, win32 } from 'node:path'
import { API, APP } from '../../shared/constants.js'
import { SETTINGS_DEFAULTS, usualMemory } from '../../shared/defaults.js'
import type {
  JavaOptions,
  PerformanceProfile,
  SettingsDocument,
  SettingsExportFile,
  SettingsImport,
  SettingsPatch,
} from '../../shared/records/settings.js'
import { withoutStrayNumbers } from '../../shared/setting-ranges.js'
import { logger } from '../util/logger.js'
import { deepMerge, isHarmless, isPlainObject, keepMatchingTypes } from '../util/objects.js'
import { lastSharedFolder, noteSharedFolder } from './instance-recovery.js'
import { JsonStore, type StoreChange, type ValueAt } from './json-store.js'
import { paths } from './paths.js'

type SettingsChange = StoreChange<SettingsDocument>

/**
 * Earlier addresses of the launcher's own service. If one of them is stored, it is replaced by the current
 * one.
 */
const EARLIER_ADDRESSES = new Set([
  'https://pelto.invalid/api',
  'https://launcher.pelto.invalid',
  'https://launcher-api.pelto.invalid',
  // Placeholder from builds that were made before there was an address.
  'https://api.pelto.invalid',
])

/**
 * These fit only this computer, with its instances, worlds, servers, pictures and programs. A file from elsewhere
 * doesn't change them, and other people needn't read them.
 */
const OF_THIS_COMPUTER = new Set([
  'minecraft.instanceId',
  'minecraft.gameDir',
  'minecraft.useInstanceGameDir',
  'minecraft.autoConnect',
  'java.javaPath',
  'java.autoDetect',
  'appearance.staticWallpaper',
  // The service there also provides mods, which are programs.
  'advanced.apiBaseUrl',
])

/** The only values that a file can give these: it may be a stranger's, who can't agree for the player. */
const MOST_PRIVATE = new Map<string, unknown>([
  ['privacy.telemetry', 'off'],
  ['privacy.crashReports', false],
  ['privacy.shareModList', false],
  ['privacy.anonymiseHostName', true],
  ['privacy.shareLauncherLogs', false],
  ['privacy.identifyAccount', false],
  ['ai.sendScanReports', false],
])

const log = logger.scope('settings')
let store: JsonStore<SettingsDocument> | undefined

/** Creates the data folder and opens the settings. Later calls only return the store. */
export function init(dataFolder: string): JsonStore<SettingsDocument> {
  if (store) return store
  paths.init(dataFolder)
  // Players who have lost their settings would otherwise find none of their worlds.
  const gameDir = lastSharedFolder()
  const together = gameDir !== undefined && { useInstanceGameDir: false, gameDir }
  const defaults = defaultsHere()
  const opened = new JsonStore<SettingsDocument>({
    file: paths.files.settings,
    defaults: { ...defaults, minecraft: { ...defaults.minecraft, ...together } },
    clean: document => deepMerge(structuredClone(defaults), withoutStrayNumbers({ ...document })),
    onCorrupt: (backup, error) =>
      log.warn('The settings could not be read. The launcher starts with its defaults.', {
        reason: error.message,
        backup,
      }),
  })
  opened.load()
  store = opened
  logger.setLevel(opened.data.advanced.logLevel)
  opened.on('change', ({ changed, data }) => {
    if (changed.includes('advanced.logLevel')) logger.setLevel(data.advanced.logLevel)
    if (!changed.includes('minecraft.useInstanceGameDir')) return
    placeSharedFolder(opened)
    const { useInstanceGameDir, gameDir } = opened.data.minecraft
    noteSharedFolder(useInstanceGameDir ? null : gameDir)
  })
  updateServiceAddress(opened)
  placeSharedFolder(opened)
  return opened
}

/** Without a path, returns the store itself, for its events and its `flush`. */
export function get(): JsonStore<SettingsDocument>
export function get<Path extends string>(path: Path): ValueAt<SettingsDocument, Path>
export function get<Path extends string, F>(
  path: Path,
  fallback: F,
): Exclude<ValueAt<SettingsDocument, Path>, undefined> | F
export function get(path?: string, fallback?: unknown): unknown {
  return path === undefined ? opened() : opened().get(path, fallback)
}

export function getIn<Section extends keyof SettingsDocument, Key extends keyof SettingsDocument[Section]>(
  section: Section,
  key: Key,
): SettingsDocument[Section][Key]
export function getIn<Section extends keyof SettingsDocument, Key extends keyof SettingsDocument[Section], F>(
  section: Section,
  key: Key,
  fallback: F,
): Exclude<SettingsDocument[Section][Key], undefined> | F
export function getIn(section: string, key: string, fallback?: unknown): unknown {
  return opened().get(`${section}.${key}`, fallback)
}

/** The document itself, not a copy: don't change it. */
export function all(): SettingsDocument {
  return opened().data
}

/** Values of the wrong type and numbers out of range are ignored, so that no request can wipe a section by mistake. */
export function patch(partial: SettingsPatch): SettingsChange {
  return opened().patch(cleaned(partial))
}

/** Replaces the settings by the defaults merged with `next`. */
export function replace(next: SettingsPatch): SettingsChange {
  return opened().replace(cleaned(next))
}

/** Does nothing for sections that exist only on the settings page. */
export function resetSection(id: string): SettingsChange {
  return reset(name => name === id)
}

export function resetAll({ except = [] }: { except?: readonly string[] } = {}): SettingsChange {
  return reset(name => !except.includes(name))
}

/**
 * Keeps what isn't a matter of taste: without `wizardCompleted`, the next start would show the first steps again, and
 * with another game folder the player wouldn't find any world.
 */
function reset(isWanted: (section: string) => boolean): SettingsChange {
  const { general, minecraft } = all()
  const { instanceId, gameDir, useInstanceGameDir } = minecraft
  const defaults = Object.entries(defaultsHere()).filter(([name]) => isWanted(name))
  return opened().replace({
    ...deepMerge(
      { ...all(), ...Object.fromEntries(defaults) },
      {
        general: { wizardCompleted: general.wizardCompleted },
        minecraft: { instanceId, gameDir, useInstanceGameDir },
      },
    ),
  })
}

/** Players also give this to others, so it doesn't say where their files are and on which server they play. */
export function exportObject(): SettingsExportFile {
  const sections = Object.entries(all()).map(([name, section]) => [name, withoutOwn(name, section)])
  const { privacy, ...rest } = Object.fromEntries(sections)
  return { ...rest, privacy, _exportedAt: new Date().toISOString(), _launcherVersion: APP.version }
}

export function exportJson(): string {
  return JSON.stringify(exportObject(), null, 2)
}

/**
 * Imports an exported document. Settings that it doesn't contain don't change. Options for Java can start any program,
 * so they are only returned: the player has to agree first. `wantsMore` says that the file would have shared more than
 * the player does now.
 */
export function importObject(
  document: unknown,
): SettingsChange & Pick<SettingsImport, 'javaOptions' | 'wantsMore'> {
  const found = Object.entries(document ?? {}).filter(
    ([name, section]) => Object.hasOwn(SETTINGS_DEFAULTS, name) && isPlainObject(section),
  )
  if (typeof document !== 'object' || document === null || !found.every(entry => isHarmless(entry))) {
    throw new Error('This isn’t a settings file. Choose one the launcher saved.')
  }
  if (found.length === 0) {
    throw new Error('There are no launcher settings in this file. Nothing was changed.')
  }
  const javaOptions: JavaOptions = {}
  let wantsMore = false
  const taken = found.map(([name, section]) => {
    const members = Object.entries(withoutOwn(name, section)).filter(([member, value]) => {
      const path = `${name}.${member}`
      const isNew = value !== get(path)
      if (MOST_PRIVATE.has(path) && value !== MOST_PRIVATE.get(path)) {
        wantsMore ||= isNew
        return false
      }
      if (!isJavaOption(path) || typeof value !== 'string' || value.trim() === '') return true
      if (isNew) javaOptions[path] = value
      return false
    })
    return [name, Object.fromEntries(members)]
  })
  const imported = cleaned(Object.fromEntries(taken))
  const memory = imported.java?.maxMemoryMb
  // The file may come from a larger computer. If the memory runs out here, the game ends without saving.
  const most = Math.max(get('java.maxMemoryMb'), Math.round(totalmem() / 2 / 1024 / 1024))
  if (memory !== undefined && memory > most) imported.java = { ...imported.java, maxMemoryMb: most }
  return { ...opened().patch(imported), javaOptions, wantsMore }
}

function withoutOwn(name: string, section: object): Record<string, unknown> {
  const members = Object.entries(section).filter(([member]) => !OF_THIS_COMPUTER.has(`${name}.${member}`))
  return Object.fromEntries(members)
}

function isJavaOption(path: string): path is keyof JavaOptions {
  return path === 'minecraft.customJvmArgs' || path === 'java.customArgs'
}

/** The effective settings: low-memory mode overrides some of the player's choices. */
export function performanceProfile(): PerformanceProfile {
  const { performance, appearance } = all()
  const { lowMemoryMode, hardwareAcceleration, frameRateCap, watchFilesystem } = performance
  return {
    lowMemoryMode,
    hardwareAcceleration,
    frameRateCap,
    animationQuality: lowMemoryMode ? 'low' : performance.animationQuality,
    motion: lowMemoryMode && appearance.motion === 'full' ? 'reduced' : appearance.motion,
    blurEnabled: !lowMemoryMode && appearance.blur > 0,
    particles: !lowMemoryMode && appearance.animatedBackground,
    cursor: lowMemoryMode ? 'system' : appearance.cursor,
    watchFilesystem,
  }
}

/** Base address of the launcher's own service. */
export function apiBase(): string {
  return all().advanced.apiBaseUrl || API.defaultBase
}

/** Those that suit this computer. */
function defaultsHere(): SettingsDocument {
  const maxMemoryMb = usualMemory(totalmem() / 1024 / 1024)
  return { ...SETTINGS_DEFAULTS, java: { ...SETTINGS_DEFAULTS.java, maxMemoryMb } }
}

function opened(): JsonStore<SettingsDocument> {
  if (!store) throw new Error('The settings are not open yet.')
  return store
}

function cleaned(partial: SettingsPatch): SettingsPatch {
  return isPlainObject(partial) ? withoutStrayNumbers(keepMatchingTypes(SETTINGS_DEFAULTS, partial)) : partial
}

/**
 * All instances share the folder beside the data, wherever that moves. Its whole path is stored all the same, because
 * earlier launchers don't find the worlds without it if a new version fails. They have stored such paths themselves,
 * without the separator at the end, and may have played there since the data was copied.
 */
function placeSharedFolder(settings: JsonStore<SettingsDocument>): void {
  const { gameDir, useInstanceGameDir } = settings.data.minecraft
  // The data may come from Windows.
  const isShared = win32.basename(gameDir) === basename(paths.sharedGame)
  if (gameDir !== '' && !(isShared && (/[\\/]$/.test(gameDir) || !existsSync(gameDir)))) return
  settings.patch({ minecraft: { gameDir: useInstanceGameDir ? '' : paths.sharedGame + sep } })
}

function updateServiceAddress(settings: JsonStore<SettingsDocument>): void {
  const address = settings.data.advanced.apiBaseUrl
  if (address === API.defaultBase) return
  if (address === '') {
    settings.patch({ advanced: { apiBaseUrl: API.defaultBase } })
  } else if (EARLIER_ADDRESSES.has(address.replace(/\/+$/, ''))) {
    settings.patch({ advanced: { apiBaseUrl: API.defaultBase } })
    log.info('The address of the launcher service has moved', { from: address, to: API.defaultBase })
  }
}
