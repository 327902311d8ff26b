/**
 * Stores what was read from each jar, so that only new and changed jars have to be opened. If this file is
 * lost, the next listing is slower, and mods that are only known by their blocks in worlds are known again after a game.
 */
import type { ModRecord } from '../../../shared/records/mods.js'
import { codeOf, messageOf } from '../../util/errors.js'
import { writeWhole, writeWholeSync } from '../../util/files.js'
import { shortId } from '../../util/hash.js'
import { listOf } from '../../util/json.js'
import { logger } from '../../util/logger.js'
import { isPlainObject } from '../../util/objects.js'
import * as instances from '../instances.js'
import { paths } from '../paths.js'
import { StoreFile, saveOnExit } from '../store-file.js'
import { FLAGGED_CLIENTS, TRUSTED_PACKAGES } from './flagged-clients.js'
import { formsOf } from './names.js'

/** Size and time of a file. If both are the same, so is its content. */
export interface Stamp {
  size: number
  mtimeMs: number
}

type StoredRecord = Omit<ModRecord, 'file'>

interface Entry extends Stamp {
  record: StoredRecord
}

const VERSION = 7
/** Increase this number if the same tables now lead to other results. */
const JUDGEMENT = 7
const WRITE_DELAY_MS = 800

const log = logger.scope('mods')
/**
 * The ids of mods whose blocks were seen in worlds, though their jars don't tell of any: some make them only while the game
 * starts.
 */
let seenInWorlds = new Set<string>()
/** Entries by instance, then by file name. */
let entries = new Map<string, Map<string, Entry>>()
let timer: NodeJS.Timeout | undefined

export function load(): void {
  saveOnExit(pendingChanges)
  clearTimeout(timer)
  timer = undefined
  entries = new Map()
  seenInWorlds = new Set()
  const file = new StoreFile(paths.files.modIndex)
  try {
    const document = file.read()
    if (!isPlainObject(document)) throw new Error('It isn’t a JSON object.')
    seenInWorlds = new Set(listOf(document.seenInWorlds, String))
    if (document.version !== VERSION || document.tables !== tablesId()) return
    const known = new Set(instances.list().map(({ id }) => id))
    for (const [key, entry] of Object.entries(isPlainObject(document.entries) ? document.entries : {})) {
      const slash = key.indexOf('/')
      const instanceId = key.slice(0, slash)
      if (known.has(instanceId) && isEntry(entry)) entriesOf(instanceId).set(key.slice(slash + 1), entry)
    }
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return
    log.warn(`The index of mods could not be read and is created again: ${messageOf(error)}`, {
      backup: file.moveAside(),
    })
  }
}

/** The stored details of a jar, even if it was switched on or off since. */
export function find(
  instanceId: string,
  fileName: string,
  { size, mtimeMs }: Stamp,
): StoredRecord | undefined {
  const known = entriesOf(instanceId)
  for (const name of formsOf(fileName)) {
    const entry = known.get(name)
    if (entry?.size === size && entry.mtimeMs === Math.floor(mtimeMs)) return entry.record
  }
  return undefined
}

export function noteSeenInWorlds(modId: string): void {
  if (seenInWorlds.has(modId)) return
  seenInWorlds.add(modId)
  writeSoon()
}

export function wasSeenInWorlds(modId: string | null | undefined): boolean {
  return seenInWorlds.has(modId ?? '')
}

export function remember(instanceId: string, { size, mtimeMs }: Stamp, record: ModRecord): void {
  // The path isn't stored, because the instance may get another folder.
  const { file: _, ...stored } = record
  entriesOf(instanceId).set(record.fileName, { size, mtimeMs: Math.floor(mtimeMs), record: stored })
  writeSoon()
}

/** The stored jars that aren't among these files. */
export function othersThan(instanceId: string, fileNames: readonly string[]): string[] {
  const names = new Set(fileNames)
  return [...entriesOf(instanceId).keys()].filter(name => !names.has(name))
}

export function forget(instanceId: string, fileNames: readonly string[]): void {
  const known = entriesOf(instanceId)
  for (const name of fileNames) if (known.delete(name)) writeSoon()
}

const pendingChanges = {
  /** Writes changes that are still waiting for their delay. */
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
  await writeWhole(paths.files.modIndex, serialise())
}

function serialise(): string {
  const all = [...entries].flatMap(([instanceId, known]) =>
    [...known].map(([name, entry]): [string, Entry] => [`${instanceId}/${name}`, entry]),
  )
  return JSON.stringify({
    version: VERSION,
    tables: tablesId(),
    seenInWorlds: [...seenInWorlds],
    entries: Object.fromEntries(all),
  })
}

/** Changes with the tables, because the stored results depend on them. */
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
