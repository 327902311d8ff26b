/** Remembers what logs don't tell: which games have crashed, and which mods were off at the time. */
import { messageOf } from '../../util/errors.js'
import { logger } from '../../util/logger.js'
import * as instances from '../instances.js'
import { JsonStore } from '../json-store.js'
import { paths } from '../paths.js'

interface CrashNotes {
  version: 1
  /** Logs of games that are known to have crashed. Some of them simply break off. */
  crashes: string[]
  /** What the latest search has cleared in each instance. */
  innocent: Record<string, Cleared>
}

/** Mods without which the game also crashed. */
interface Cleared {
  /** Their file names. */
  files: string[]
  /** Since the game has run well again, another reason may have come. In ms since the epoch. */
  until: number | null
}

/** The launcher keeps fewer logs than this. */
const KEPT_CRASHES = 100

const log = logger.scope('logs')
let store: JsonStore<CrashNotes> | undefined

export function noteCrash(file: string): void {
  const crashes = notes()?.data.crashes ?? []
  if (!crashes.includes(file)) notes()?.patch({ crashes: [...crashes, file].slice(-KEPT_CRASHES) })
}

/** Call it when a game is about to write a new log to this file. */
export function forgetCrash(file: string): void {
  const crashes = notes()?.data.crashes ?? []
  if (crashes.includes(file)) notes()?.patch({ crashes: crashes.filter(other => other !== file) })
}

export function isOfCrash(file: string): boolean {
  return notes()?.data.crashes.includes(file) === true
}

export function noteInnocent(instanceId: string, files: readonly string[]): void {
  notes()?.patch({ innocent: { [instanceId]: { files: [...files], until: null } } })
}

/** Whatever crashes the game from now on, all its mods are suspicious again. */
export function noteGoodEnd(instanceId: string): void {
  const cleared = notes()?.data.innocent[instanceId]
  if (cleared?.until === null) notes()?.patch({ innocent: { [instanceId]: { until: Date.now() } } })
}

/** `at` is the time of the crash. */
export function isInnocent(instanceId: string, file: string, at: number): boolean {
  const { files = [], until = null } = notes()?.data.innocent[instanceId] ?? {}
  return files.includes(file) && (until === null || at < until)
}

/** Call it whenever an instance may have been removed, because a new one can get the same id. */
export function forgetRemoved(): void {
  const gone = Object.keys(notes()?.data.innocent ?? {}).filter(id => !instances.get(id))
  if (gone.length > 0) notes()?.patch({ innocent: Object.fromEntries(gone.map(id => [id, undefined])) })
}

/** Undefined as long as another program holds the file: a crash can be explained without it. */
function notes(): JsonStore<CrashNotes> | undefined {
  if (store) return store
  const opened = new JsonStore<CrashNotes>({
    file: paths.files.crashNotes,
    defaults: { version: 1, crashes: [], innocent: {} },
  })
  try {
    opened.load()
    store = opened
  } catch (error) {
    log.warn(`The notes about crashes could not be read: ${messageOf(error)}`)
  }
  return store
}
