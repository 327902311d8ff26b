/**
 * Remembers what was read from each jar, so that a jar is opened only when it is new or has changed. Losing this
 * file costs nothing but one slower listing.
 */
import { mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { FLAGGED_CLIENTS, TRUSTED_PACKAGES } from '../../../shared/defaults.js'
import type { ModRecord } from '../../../shared/records/mods.js'
import { codeOf, messageOf } from '../../util/errors.js'
import { writeWhole, writeWholeSync } from '../../util/files.js'
import { shortId } from '../../util/hash.js'
import { logger } from '../../util/logger.js'
import { isPlainObject } from '../../util/objects.js'
import * as instances from '../instances.js'
import { paths } from '../paths.js'
import { StoreFile, saveAtTheEnd } from '../store-file.js'
import { disabledForm, enabledForm, isDisabled } from './names.js'

/** What a file's status says about its content. */
export interface Stamp {
  size: number
  mtimeMs: number
}

type StoredRecord = Omit<ModRecord, 'file'>

interface Entry extends Stamp {
  record: StoredRecord
}

const VERSION = 3
/** Raise it when the same tables lead to another judgement. */
const JUDGEMENT = 2
const WRITE_DELAY_MS = 800

const log = logger.scope('mods')
/** By instance, then by file name. */
let entries = new Map<string, Map<string, Entry>>()
let timer: NodeJS.Timeout | undefined

export function load(): void {
  saveAtTheEnd(atTheEnd)
  clearTimeout(timer)
  timer = undefined
  entries = new Map()
  const file = new StoreFile(paths.files.modIndex)
  try {
    const document = file.read()
    if (!isPlainObject(document)) throw new Error('It holds no JSON object.')
    if (document.version !== VERSION || document.tables !== tablesId()) return
    const known = new Set(instances.list().map(({ id }) => id))
    for (const [key, entry] of Object.entries(isPlainObject(document.entries) ? document.entries : {})) {
      const slash = key.indexOf('/')
      const instanceId = key.slice(0, slash)
      if (known.has(instanceId) && isEntry(entry)) entriesOf(instanceId).set(key.slice(slash + 1), entry)
    }
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return
    log.warn(`The index of mods could not be read and is made again: ${messageOf(error)}`, {
      backup: file.moveAside(),
    })
  }
}

/** What is known of a jar; also when it was only switched on or off since. */
export function find(
  instanceId: string,
  fileName: string,
  { size, mtimeMs }: Stamp,
): StoredRecord | undefined {
  const known = entriesOf(instanceId)
  const otherForm = isDisabled(fileName) ? enabledForm(fileName) : disabledForm(fileName)
  for (const name of [fileName, otherForm]) {
    const entry = known.get(name)
    if (entry?.size === size && entry.mtimeMs === Math.floor(mtimeMs)) return entry.record
  }
  return undefined
}

export function remember(instanceId: string, { size, mtimeMs }: Stamp, record: ModRecord): void {
  // Where the file lies may change with the instance's folder.
  const { file: _, ...stored } = record
  entriesOf(instanceId).set(record.fileName, { size, mtimeMs: Math.floor(mtimeMs), record: stored })
  writeSoon()
}

/** Forgets the jars of an instance that are gone. */
export function keepOnly(instanceId: string, fileNames: ReadonlySet<string>): void {
  const known = entriesOf(instanceId)
  for (const name of known.keys()) {
    if (fileNames.has(name)) continue
    known.delete(name)
    writeSoon()
  }
}

const atTheEnd = {
  /** Writes what still waits for its delay. */
  flush(): void {
    if (!timer) return
    clearTimeout(timer)
    timer = undefined
    writeWholeSync(paths.files.modIndex, serialise())
  },
}

function entriesOf(instanceId: string): Map<string, Entry> {
  let known = entries.get(instanceId)
  if (!known) {
    known = new Map()
    entries.set(instanceId, known)
  }
  return known
}

function writeSoon(): void {
  timer ??= setTimeout(() => {
    timer = undefined
    write().catch(error => log.warn(`The index of mods could not be written: ${messageOf(error)}`))
  }, WRITE_DELAY_MS).unref()
}

async function write(): Promise<void> {
  const file = paths.files.modIndex
  await mkdir(dirname(file), { recursive: true })
  await writeWhole(file, serialise())
}

function serialise(): string {
  const all = [...entries].flatMap(([instanceId, known]) =>
    [...known].map(([name, entry]): [string, Entry] => [`${instanceId}/${name}`, entry]),
  )
  return JSON.stringify({ version: VERSION, tables: tablesId(), entries: Object.fromEntries(all) })
}

/** Another one after every change of the tables, since each record holds their judgement. */
function tablesId(): string {
  return shortId(JSON.stringify([JUDGEMENT, FLAGGED_CLIENTS, TRUSTED_PACKAGES]))
}

function isEntry(value: unknown): value is Entry {
  return (
    isPlainObject(value) &&
    typeof value.size === 'number' &&
    typeof value.mtimeMs === 'number' &&
    isPlainObject(value.record) &&
    typeof value.record.displayName === 'string' &&
    Array.isArray(value.record.requires)
  )
}
