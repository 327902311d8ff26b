/** The player's instances: the list, the selected one, and their folders. */
import { existsSync } from 'node:fs'
import { basename, dirname, isAbsolute, join } from 'node:path'
import type {
  InstanceCreate,
  InstanceFiles,
  InstanceLeftover,
  InstanceList,
  InstancePatch,
  InstanceRecord,
  InstanceView,
} from '../../shared/records/instances.js'
import { messageOf } from '../util/errors.js'
import { diskTrouble, makeFolder, neverCreate, UnreachableFile } from '../util/files.js'
import { randomId, shortId } from '../util/hash.js'
import { Listeners } from '../util/listeners.js'
import { logger } from '../util/logger.js'
import { isPlainObject } from '../util/objects.js'
import { Semaphore } from '../util/pool.js'
import * as folders from './instance-folders.js'
import {
  findInstances,
  foldersIn,
  idsNoted,
  idsOfFolders,
  isNoted,
  lastVersion,
  nameOf,
  noteInstance,
} from './instance-recovery.js'
import * as removal from './instance-removal.js'
import { JsonStore } from './json-store.js'
import { paths } from './paths.js'
import * as settings from './settings.js'

export interface InstancesFile {
  list: InstanceRecord[]
  selected: string
  /**
   * The ids of folders that don't come back into the list, because the player has removed their instances. Empty if an
   * earlier launcher hasn't noted any.
   */
  folders: string[]
}

/** Converts a value from outside into one that can be stored; undefined if it isn't valid. */
type Reader = (value: unknown) => unknown

const DEFAULT_ID = 'pelto-smp'
const DEFAULT_NAME = 'Pelto SMP'
const DEFAULT_COLOR = '#8cbbee'
const DEFAULT_LETTERS = 'PL'
const FALLBACK_ID = 'instance'

/** The address under which the page finds the player's own pictures. */
const PICTURES = 'app://branding/'
const CONTENT_FOLDERS = ['mods', 'config', 'saves', 'resourcepacks', 'shaderpacks', 'screenshots']

const ID_LENGTH = 28
/** The id is the whole name then, so no other name leads to it. */
const PLAIN_NAME = /^[a-z0-9]+( [a-z0-9]+)*$/i
const NAME_LENGTH = 60
const ICON_LENGTH = 2048
/** A name needs more than spaces and control characters. */
const VISIBLE = /[^\s\p{Cc}\p{Cf}]/u
/** Windows reserves these names for devices, in every folder. */
const DEVICE_NAME = /^(con|prn|aux|nul|com\d|lpt\d)$/

const EDITABLE: Record<keyof InstancePatch, Reader> = {
  name: text,
  version: text,
  loader: value =>
    value === null || (isPlainObject(value) && typeof value.type === 'string') ? value : undefined,
  gameDirOverride: text,
  memory: value => (value === null || (typeof value === 'number' && value > 0) ? value : undefined),
  jvmPreset: value => (value === null ? null : text(value)),
  customJvmArgs: text,
  resolution: recordOrNull,
  autoConnect: text,
  color: text,
  icon: sanitizeIcon,
  iconText: text,
  note: text,
  iconColor: sanitizeColor,
}
const COUNTERS = ['created', 'lastPlayed', 'playtimeMs', 'launchCount'] as const

const log = logger.scope('instances')
const removals = new Semaphore(1)
/** Instances in which something is being installed or started, each as often as it has such jobs. */
const busyIds: string[] = []
/** The instance whose files are being deleted. */
let doomed: string | undefined
const listeners = new Listeners<void>('instances')
const moves = new Listeners<string>('instances')
let store: JsonStore<InstancesFile> | undefined
let isRunning: (id: string) => boolean = () => false
let playedFolder: () => string | undefined = () => undefined
/** The folder in which all games run that have no own choice; empty if each instance has its own. */
let sharedFolder = ''

/** Subscribes to every change of the list, the selection or an instance. */
export const on = listeners.add

/**
 * Emits the id of an instance whose game is about to get another folder. Until the listeners return, the old
 * one still counts.
 */
export const onMove = moves.add

/** Opens the list. It always has at least one instance, whose folders are created by `ensureDirectories`. */
export function init(): JsonStore<InstancesFile> {
  const opened = new JsonStore<InstancesFile>({
    file: paths.files.instances,
    defaults: { list: [], selected: DEFAULT_ID, folders: [] },
    clean: ({ list, selected, folders }) => ({ list: readList(list), selected, folders }),
    onCorrupt: (backup, error) =>
      log.warn('The list of instances could not be read and is restored from their folders.', {
        reason: error.message,
        backup,
      }),
  })
  const { list: known, folders: seen } = opened.load()
  store = opened
  opened.on('change', () => listeners.emit())
  if (known.length === 0) opened.patch({ list: firstInstances(), selected: DEFAULT_ID })
  // Earlier launchers didn't note which ones the player has removed.
  if (seen.length === 0) opened.patch({ folders: [...records().map(({ id }) => id), ...idsOfFolders()] })
  else opened.patch({ list: [...records(), ...arrivedInstances(seen)] })
  removal
    .finishDeletions(id => find(id) !== undefined)
    .catch(error => log.warn('The rests of removed instances are still there', { reason: messageOf(error) }))
  // Looks into the folders now, so that the first page gets the right numbers.
  list()
  return opened
}

export function flush(): void {
  store?.flush()
}

/** Tries to save all changes. Resolves to whether the next launcher will know them. */
export async function areSaved(): Promise<boolean> {
  const store = opened()
  await store.saved()
  // Something may have changed during the write.
  if (store.dirty) await store.saved()
  return !store.dirty
}

/**
 * Registers how to tell whether an instance's game is running, and in which folder a game runs. Neither can be
 * removed.
 */
export function protectRunning(
  test: (id: string) => boolean,
  folder: () => string | undefined = () => undefined,
): void {
  isRunning = test
  playedFolder = folder
}

/** Makes all instances run their games in one folder; an empty text gives each its own again. */
export function shareFolder(folder: string): void {
  if (folder === sharedFolder) return
  for (const { id, gameDirOverride } of records()) if (!isAbsolute(gameDirOverride)) moves.emit(id)
  sharedFolder = folder
  listeners.emit()
}

/** Whether the launcher runs this instance's game right now. */
export function isPlaying(id: string): boolean {
  return isRunning(id)
}

/** Whether the launcher is installing or starting something in an instance. */
export function isBusy(id: string): boolean {
  return busyIds.includes(id)
}

/** Runs some work in the folders of an instance. It can't be removed until that is done. */
export async function workIn<T>(id: string, work: () => Promise<T>): Promise<T> {
  requireGameFolder(id)
  busyIds.push(id)
  try {
    return await work()
  } finally {
    busyIds.splice(busyIds.indexOf(id), 1)
  }
}

export function list(): InstanceView[] {
  const { selected: chosen } = opened().data
  const players = playersByFolder()
  const views = records().map(record =>
    view(record, record.id === chosen ? folders.lookInto : folders.lastSeen, players),
  )
  folders.lookSoon(() => records().map(foldersOf), listeners.emit)
  return views
}

/** Takes no time, unlike the list itself. */
export function count(): number {
  return records().length
}

/** The list, with the ids of the selected and the last played instance. */
export function listing(): InstanceList {
  return { list: list(), selectedId: selected()?.id ?? null, lastPlayedId: lastPlayed()?.id ?? null }
}

export function get(id: string): InstanceView | null {
  const record = find(id)
  return record ? decorate(record) : null
}

export function requireInstance(id: string): InstanceView {
  return decorate(existing(id))
}

/** The selected instance, or the first one if that is gone. */
export function selected(): InstanceView | null {
  const record = find(opened().data.selected) ?? records()[0]
  return record ? decorate(record) : null
}

export function select(id: string): InstanceView | null {
  existing(id)
  opened().patch({ selected: id })
  settings.patch({ minecraft: { instanceId: id } })
  return selected()
}

/** Adds an instance with its folders and selects it. */
export function create(fields: InstanceCreate = {}): InstanceView {
  const { name: wanted, ...given } = readFields(fields)
  const color = given.color || DEFAULT_COLOR
  const name = wanted && VISIBLE.test(wanted) ? wanted.trim() : `Instance ${records().length + 1}`
  const record: InstanceRecord = {
    ...defaultInstance(),
    id: slugId(name),
    name,
    iconText: iconTextFor(name),
    version: given.version ?? '',
    loader: given.loader ?? null,
    memory: given.memory ?? null,
    note: given.note ?? '',
    color,
    icon: given.icon ?? '',
    iconColor: given.iconColor || color,
  }
  // Before anything is stored, so that a failure leaves no half-made instance in the list.
  ensureDirectories(record.id)
  opened().patch({ list: [...records(), record], selected: record.id })
  settings.patch({ minecraft: { instanceId: record.id } })
  log.info(`New instance: ${name} (${record.id})`)
  return decorate(record)
}

/** Changes what the player may change. Invalid values are ignored. */
export function update(id: string, patch: InstancePatch): InstanceView {
  const record = existing(id)
  const { name, gameDirOverride, ...fields } = readFields(patch)
  const next: InstanceRecord = { ...record, ...fields }
  // It was made for the old version, and would still start that. The next launch installs one for the new version.
  if (next.version !== record.version && fields.loader === undefined) next.loader = null
  // Cutting an emoji in two would leave half a character.
  if (name && VISIBLE.test(name)) next.name = name.slice(0, NAME_LENGTH).replace(/[\uD800-\uDBFF]$/, '')
  if (gameDirOverride !== undefined && isGameFolder(gameDirOverride)) next.gameDirOverride = gameDirOverride
  if (gameFolder(next) !== gameFolder(record)) moves.emit(id)
  replace(next)
  if (next.gameDirOverride !== record.gameDirOverride) noteInstance(next)
  return decorate(next)
}

/** What `remove` deletes with the files of an instance, and what it keeps. */
export function filesOf(id: string): InstanceFiles {
  const record = existing(id)
  requireWhole(id)
  const game = gameFolder(record)
  const isMissing = !existsSync(game) && !isOurs(game)
  const files = removal.filesOf(id, game)
  const returns = plainId(record.name) === id || (oldId(record.name) ?? id) === id
  return { ...files, unread: isMissing ? game : files.unread, returns }
}

/** What a new instance of this name would take over; null if nothing. */
export function leftoverOf(name: string): InstanceLeftover | null {
  const id = oldId(name.trim())
  if (!id || sharedFolder) return null
  const worlds = removal.worldsIn(paths.instanceGame(id)).length
  return { folder: paths.instance(id), worlds, version: worlds > 0 ? lastVersion(id) : '' }
}

/**
 * Removes an instance from the list and, if `deleteFiles` is set, deletes its folder. A game folder elsewhere
 * is never deleted. Resolves to the instance that is selected afterwards.
 */
export function remove(id: string, deleteFiles = false): Promise<InstanceView | null> {
  // One after the other, because two removals at the same time could leave no instance.
  return removals.run(async () => {
    const { name } = existing(id)
    if (records().length === 1) {
      throw new Error('This is your only instance, so it can’t be removed. Create another one first.')
    }
    if (isRunning(id)) throw new Error(`The game of "${name}" is running. Close it before you remove it.`)
    if (busyIds.includes(id)) {
      throw new Error(`"${name}" is being installed or started. Wait for that, or cancel it, then try again.`)
    }
    requireWhole(id)
    if (deleteFiles) await deleteFolder(id)
    else if (existsSync(paths.instance(id))) noteInstance(existing(id))
    // The list may have changed while the files were being deleted.
    const list = records().filter(record => record.id !== id)
    const { selected: chosen } = opened().data
    const next = chosen === id ? (list[0]?.id ?? chosen) : chosen
    const others = [...opened().data.folders, ...list.map(record => record.id)].filter(other => other !== id)
    const folders = [...new Set(existsSync(paths.instance(id)) ? [...others, id] : others)]
    opened().patch({ list, selected: next, folders })
    settings.patch({ minecraft: { instanceId: next } })
    log.info(`Instance removed: ${name} (${id})`, { deleteFiles })
    return selected()
  })
}

/** The folder in which the game runs: the player's choice, or the one inside the instance's folder. */
export function gamePath(id: string): string {
  return gameFolder(find(id) ?? { id, gameDirOverride: '' })
}

export function modsPath(id: string): string {
  return join(gamePath(id), 'mods')
}

/**
 * Call it before anything is done in the game folder of an instance. Throws if that is being removed, or if it is
 * the player's choice and missing.
 */
export function requireGameFolder(id: string): void {
  requireWhole(id)
  const game = gamePath(id)
  if (!existsSync(game) && !isOurs(game)) throw new UnreachableFile(missing(game))
}

/** If a deletion fails, what is left gets its place back before anything else happens there. */
function requireWhole(id: string): void {
  if (id === doomed) throw new Error('This instance is being removed.')
  removal.giveBack(id)
}

/** Whether the launcher itself creates this game folder. */
function isOurs(game: string): boolean {
  return paths.within(dirname(paths.instances), game) !== null
}

function missing(game: string): string {
  return `The game folder ${game} is missing. Connect its drive, or put the folder back if you’ve moved it.`
}

/** Creates the folders that the game, its loader and the launcher expect, and returns them. */
export function ensureDirectories(id: string): string[] {
  requireGameFolder(id)
  const game = gamePath(id)
  const folders = [game, ...CONTENT_FOLDERS.map(name => join(game, name)), paths.instanceVersions(id)]
  try {
    for (const folder of folders) makeFolder(folder)
  } catch (cause) {
    const advice = diskTrouble(cause) ?? `Check that its game folder can be reached. (${messageOf(cause)})`
    throw new Error(`The folders of this instance can’t be created. ${advice}`, { cause })
  }
  return folders
}

/** Counts one finished game. It may have ended while no launcher was running. */
export function recordLaunch(id: string, playedMs = 0, endedAt = Date.now()): InstanceView | null {
  const record = find(id)
  if (!record) return null
  const next = {
    ...record,
    lastPlayed: endedAt,
    launchCount: record.launchCount + 1,
    playtimeMs: record.playtimeMs + Math.max(0, playedMs || 0),
  }
  replace(next)
  return decorate(next)
}

/** The instance played most recently; null when none ever was. */
export function lastPlayed(): InstanceView | null {
  const [latest] = records().toSorted((a, b) => b.lastPlayed - a.lastPlayed)
  return latest && latest.lastPlayed > 0 ? decorate(latest) : null
}

export function defaultInstance(): InstanceRecord {
  return {
    id: DEFAULT_ID,
    name: DEFAULT_NAME,
    version: '',
    loader: null,
    gameDirOverride: '',
    memory: null,
    jvmPreset: null,
    customJvmArgs: '',
    resolution: null,
    autoConnect: '',
    color: DEFAULT_COLOR,
    icon: '',
    iconText: DEFAULT_LETTERS,
    note: '',
    created: Date.now(),
    lastPlayed: 0,
    playtimeMs: 0,
    launchCount: 0,
    iconColor: '',
  }
}

/** One or two letters for an instance without a picture. */
export function iconTextFor(name: string): string {
  const [first, second] = name.trim().split(/\s+/)
  if (!first) return DEFAULT_LETTERS
  // Splits the name into visible characters, so that no emoji is cut in half. The first segmenter takes 12 ms
  // to create.
  const letters = new Intl.Segmenter()
  const lettersOf = (word: string) =>
    Array.from(letters.segment(word.slice(0, NAME_LENGTH)), ({ segment }) => segment)
  const chosen = second ? [lettersOf(first)[0], lettersOf(second)[0]] : lettersOf(first).slice(0, 2)
  return chosen.join('').toUpperCase()
}

/**
 * Allows only the launcher's own pictures and those from a secure connection; otherwise returns an empty
 * text.
 */
export function sanitizeIcon(value: unknown): string {
  const address = (text(value) ?? '').trim().slice(0, ICON_LENGTH)
  if (address.startsWith(PICTURES)) {
    const name = basename(address.slice(PICTURES.length))
    return /^(?!\.+$)[\w.-]{1,80}$/.test(name) ? PICTURES + name : ''
  }
  return /^https:\/\//i.test(address) ? address : ''
}

/** Allows three or six hexadecimal digits after a hash sign; otherwise returns an empty text. */
export function sanitizeColor(value: unknown): string {
  const color = (text(value) ?? '').trim()
  return /^#[0-9a-f]{3}([0-9a-f]{3})?$/i.test(color) ? color.toLowerCase() : ''
}

/** The instances found in the folders of a lost list, or a first one to begin with. */
function firstInstances(): InstanceRecord[] {
  removal.giveBackAll()
  const first = { name: DEFAULT_NAME, iconText: DEFAULT_LETTERS }
  const found = readList(
    findInstances().map(facts => (facts.id === DEFAULT_ID ? { ...first, ...facts } : facts)),
  )
  if (found.length > 0) log.warn(`The list of instances was empty. Found by their folders: ${found.length}`)
  return found.length > 0 ? found : [defaultInstance()]
}

/** Players copy the folders of their instances from an old computer or a backup, when the launcher has long got a list. */
function arrivedInstances(seen: readonly string[]): InstanceRecord[] {
  const ids = idsOfFolders()
    .filter(id => !seen.includes(id) && !isListed(id))
    .filter(id => isNoted(id) && removal.worldsIn(paths.instanceGame(id)).length > 0)
  const found = ids.length > 0 ? readList(findInstances().filter(({ id }) => ids.includes(id))) : []
  if (found.length > 0) log.info(`Instances have come from elsewhere: ${found.length}`)
  return found
}

function opened(): JsonStore<InstancesFile> {
  if (!store) throw new Error('The list of instances is not open yet.')
  return store
}

function records(): readonly InstanceRecord[] {
  return opened().data.list
}

function find(id: string): InstanceRecord | undefined {
  return records().find(record => record.id === id)
}

function existing(id: string): InstanceRecord {
  const record = find(id)
  if (!record) throw new Error('This instance doesn’t exist any more.')
  return record
}

function replace(next: InstanceRecord): void {
  opened().patch({ list: records().map(record => (record.id === next.id ? next : record)) })
}

/** The instance's own choice comes before the shared folder. */
function gameFolder({ id, gameDirOverride }: Pick<InstanceRecord, 'id' | 'gameDirOverride'>): string {
  const chosen = gameDirOverride || sharedFolder
  if (!isAbsolute(chosen)) return paths.instanceGame(id)
  // Without it, the game would open without any world or mod.
  if (!isOurs(chosen)) neverCreate(chosen, missing(chosen))
  return chosen
}

function decorate(record: InstanceRecord): InstanceView {
  return view(record, folders.lookInto)
}

function view(
  record: InstanceRecord,
  look: (of: folders.Folders) => folders.Contents,
  players = playersByFolder(),
): InstanceView {
  const ids = players.get(folders.placeOf(gameFolder(record))) ?? []
  return {
    ...record,
    ...look(foldersOf(record)),
    gameDir: gameFolder(record),
    sharesWith: ids.filter(id => id !== record.id),
  }
}

/** The ids of the instances that run their games in each folder. */
function playersByFolder(): ReadonlyMap<string, string[]> {
  const players = new Map<string, string[]>()
  for (const record of records()) {
    const folder = folders.placeOf(gameFolder(record))
    players.set(folder, [...(players.get(folder) ?? []), record.id])
  }
  return players
}

function foldersOf(record: InstanceRecord): folders.Folders {
  return { home: paths.instance(record.id), mods: join(gameFolder(record), 'mods') }
}

/**
 * Turns the name into a folder name that no other instance has or has left. Only an instance whose name is the same
 * as before gets its old folder back, so a name that isn't whole in its id never gets the id of one that is.
 */
function slugId(name: string): string {
  const old = oldId(name) ?? plainId(name)
  // What is left of a removed instance must not come back in a new one.
  if (old && !isListed(old) && !removal.restOf(old)) return old
  const base = shortened(name) || FALLBACK_ID
  let id: string
  do id = `${base}-${shortId(randomId(4), 4)}`
  while (isListed(id) || existsSync(paths.instance(id)))
  return id
}

/** The id of a removed instance of this name, if its folder is still there. */
function oldId(name: string): string | undefined {
  const plain = plainId(name)
  const ids = [...(plain ? [plain] : []), ...idsNoted(name)]
  return ids.find(id => !isListed(id) && existsSync(paths.instance(id)))
}

/** The id that only this name leads to; undefined if others do, too. */
function plainId(name: string): string | undefined {
  const id = shortened(name)
  return PLAIN_NAME.test(name) && id.length === name.length && !DEVICE_NAME.test(id) ? id : undefined
}

function shortened(name: string): string {
  return name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, ID_LENGTH)
}

/** Most disks take capital and small letters for the same. */
function isListed(id: string): boolean {
  return records().some(record => record.id.toLowerCase() === id.toLowerCase())
}

function isGameFolder(folder: string): boolean {
  return folder === '' || isAbsolute(folder) || paths.within(paths.instances, folder) !== null
}

/** Where an instance has its files. Players link worlds, mods and parts of them from one game into others. */
function placesOf(record: InstanceRecord): string[] {
  const game = gameFolder(record)
  const content = CONTENT_FOLDERS.map(name => join(game, name))
  // The player can switch back to the instance's own folder.
  const games = [...new Set([game, paths.instanceGame(record.id)])]
  return [paths.instance(record.id), game, ...content, ...games.flatMap(folder => linksIn(folder, 3))]
}

/** As deep as the parts of a world, such as its regions. */
function linksIn(folder: string, levels: number): string[] {
  return foldersIn(folder).flatMap(entry => {
    const path = join(folder, entry.name)
    const inside = levels > 1 ? linksIn(path, levels - 1) : []
    return entry.isSymbolicLink() ? [path, ...inside] : inside
  })
}

async function deleteFolder(id: string): Promise<void> {
  const folder = paths.instance(id)
  const guest = records().find(
    other => other.id !== id && placesOf(other).some(place => paths.contains(folder, place)),
  )
  if (guest) {
    throw new Error(`The game of "${guest.name}" uses the folder ${folder}, so that can’t be deleted.`)
  }
  const played = playedFolder()
  if (played !== undefined && paths.contains(folder, played)) {
    throw new Error(`A game is still running in the folder ${folder}. Close it, then try again.`)
  }
  doomed = id
  try {
    await removal.deleteFolder(id)
  } finally {
    doomed = undefined
  }
}

/**
 * Reads the stored list and fills in what older versions didn't store. Leaves out entries without a valid id
 * of their own.
 */
function readList(entries: readonly unknown[]): InstanceRecord[] {
  const known = new Map<string, InstanceRecord>()
  for (const entry of entries) {
    const id = isPlainObject(entry) ? entry.id : undefined
    if (!isPlainObject(entry) || typeof id !== 'string' || !/^[\w.-]*\w[\w.-]*$/.test(id)) continue
    const { name = nameOf(id), ...fields } = readFields(entry)
    const letters = iconTextFor(name)
    const record: InstanceRecord = {
      ...defaultInstance(),
      iconText: letters,
      created: 0,
      ...fields,
      id,
      name,
    }
    for (const counter of COUNTERS) {
      const count = entry[counter]
      if (typeof count === 'number') record[counter] = count
    }
    if (!known.has(id)) known.set(id, record)
  }
  return [...known.values()]
}

function readFields(fields: InstancePatch | Record<string, unknown>): InstancePatch {
  const given = new Map<string, unknown>(Object.entries(fields))
  const read: Record<string, unknown> = {}
  for (const [name, reader] of Object.entries(EDITABLE)) {
    const value = given.get(name)
    const readable = value === undefined ? undefined : reader(value)
    if (readable !== undefined) read[name] = readable
  }
  return read
}

/** Null counts as an empty text. */
function text(value: unknown): string | undefined {
  if (value === null) return ''
  return typeof value === 'string' ? value : undefined
}

function recordOrNull(value: unknown): unknown {
  return value === null || isPlainObject(value) ? value : undefined
}
