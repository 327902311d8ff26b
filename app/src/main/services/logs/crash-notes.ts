/** Remembers what logs don't tell: which games have crashed, and which mods were off at the time. */
import { messageOf } from '../../util/errors.js'
import { logger } from '../../util/logger.js'
import { JsonStore } from '../json-store.js'
import { paths } from '../paths.js'

interface CrashNotes {
  version: 1
  /** Logs of games that are known to have crashed. Some of them simply break off. */
  crashes: string[]
  /** For each instance, the file names of the mods without which its game also crashed. */
  innocent: Record<string, string[]>
}

/** The launcher keeps fewer logs than this. */
const KEPT_CRASHES = 100

const log = logger.scope('logs')
let store: JsonStore<CrashNotes> | undefined

export function noteCrash(file: string): void {
  const crashes = notes()?.data.crashes ?? []
  if (!crashes.includes(file)) notes()?.patch({ crashes: [...crashes, file].slice(-KEPT_CRASHES) })
}

export function isOfCrash(file: string): boolean {
  return notes()?.data.crashes.includes(file) === true
}

/** Without any files, its mods are as suspicious as ever. */
export function noteInnocent(instanceId: string, files?: readonly string[]): void {
  notes()?.patch({ innocent: { [instanceId]: files ? [...files] : undefined } })
}

export function isInnocent(instanceId: string, file: string): boolean {
  return notes()?.data.innocent[instanceId]?.includes(file) === true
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
