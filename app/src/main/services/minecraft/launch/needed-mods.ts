/**
 * Knows which mods the next game will have, and what worlds need that isn't among them: it may be on a drive that isn't
 * connected, a virus scanner may have taken it for malware, or the player has brought a world from another folder. The
 * game would open these worlds all the same, and they would lose what the mods have added.
 */
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ListedMod, ModLoaderId } from '../../../../shared/records/mods.js'
import { memberOf, numberOf } from '../../../util/json.js'
import { areWorldsNoted } from '../../instance-recovery.js'
import { worldsIn } from '../../instance-removal.js'
import * as instances from '../../instances.js'
import * as mods from '../../mods/index.js'
import type { PassedOver } from '../../mods/passed-over.js'
import { compareVersions } from '../../mods/version-ranges.js'
import { paths } from '../../paths.js'
import {
  isForged,
  isLaterRelease,
  isPlain,
  markOf,
  modsNamedBy,
  savedAt,
  ticksOf,
  versionOfWorld,
  wasOpenSince,
  wasSavedHere,
  writtenAt,
} from '../../world-data.js'
import * as fabric from '../install/fabric.js'
import { EVENING_MS } from './agreed-risks.js'
import type { GameWorlds, NotedGame } from './launch-notes.js'
import { changedForPlayers } from './player-items.js'
import { blocksIn } from './world-blocks.js'
import {
  modsOf,
  type NeededMod,
  type NotedMods,
  noteMods,
  readWorldMods,
  type WorldMods,
} from './world-mods.js'

export interface GameMods {
  gameVersion: string
  /** The loader isn't Fabric. */
  isForeign: boolean
  /** Those that the loader could read. */
  listed: readonly ListedMod[]
  loaded: readonly ListedMod[]
  /** The loader leaves them out without a word, because they're made for another one. */
  ignored: readonly ListedMod[]
  passedOver: PassedOver
  /** Releases for other versions of the game, where there's one for this version. */
  forOthers: readonly ListedMod[]
  /** Of the mods that are there in several releases, those that could run in another version of the game. */
  releasesFor(gameVersion: string): Promise<readonly ListedMod[]>
  /** What worlds without a list may have been played with elsewhere; empty if earlier launchers have played them here. */
  off: readonly ListedMod[]
  /** See `misplacedFiles`. */
  misplaced(): readonly string[]
  /** The names of mods that the player has chosen, and that were never installed. */
  neverArrived: readonly string[]
  /** The ids of all mods inside the jars of those that are loaded. */
  idsInside(): Promise<readonly string[]>
  removedFiles(): ReturnType<typeof mods.removedFiles>
}

/** Why a mod isn't in the game. The worlds of other launchers only give the ids of some of their mods. */
export type Lack =
  | 'gone'
  | 'never'
  | 'misplaced'
  | 'removed'
  | 'off'
  | 'older'
  | 'unfit'
  | 'outdated'
  | 'banned'
  | 'ignored'
  | 'strange'
  | 'forged'

export interface MissingMod {
  /** For the player. */
  name: string
  lack: Lack
  /** The player has already opened the world without it. */
  wasMissed?: boolean
}

/** For how long players bring the mods of their old worlds one by one. */
const BROUGHT_MS = 7 * 24 * 60 * 60 * 1000
/** And how long it can take them to begin with that. */
const UNTIL_FIRST_MS = 30 * 24 * 60 * 60 * 1000
/** Ten seconds. */
const OPENED_TICKS = 10 * 20
/** Half an hour. */
const LOOK_TICKS = 30 * 60 * 20
/** In place of its mods. */
const FORGE = 'Forge'
/** In a list, this stands for the version of the game. */
const GAME = 'minecraft'
const OTHER_LOADERS: ReadonlySet<ModLoaderId> = new Set(['forge', 'neoforge', 'quilt'])

export async function modsInGame(instanceId: string): Promise<GameMods> {
  const instance = instances.requireInstance(instanceId)
  const all = (await mods.list(instanceId)).mods
  // The loader reads no other spelling of the ending.
  const readable = all.filter(({ enabled, fileName }) => !enabled || fileName.endsWith('.jar'))
  const forOthers = await mods.releasesForOthers(instance.version, readable)
  const listed = readable.filter(mod => !forOthers.has(mod))
  const passedOver = await mods.passedOver(listed)
  const isForeign = fabric.plan(instance).foreign === true
  const ignored = listed.filter(({ enabled, loader }) => enabled && !isForeign && OTHER_LOADERS.has(loader))
  const loaded = listed.filter(mod => mod.enabled && !ignored.includes(mod) && !passedOver.has(mod))
  const players = [instanceId, ...instance.sharesWith]
  const releases = new Map<string, Promise<readonly ListedMod[]>>()
  const isHere = (name: string) =>
    listed.some(({ displayName, baseName }) => displayName === name || baseName === name)
  return {
    gameVersion: instance.version,
    isForeign,
    listed,
    loaded,
    ignored,
    passedOver,
    forOthers: [...forOthers],
    releasesFor: gameVersion => {
      const found = releases.get(gameVersion) ?? mods.releasesFor(gameVersion, readable)
      releases.set(gameVersion, found)
      return found
    },
    off: areWorldsNoted(instance.gameDir, players)
      ? listed.filter(({ enabled, blocked }) => !enabled && !blocked)
      : [],
    neverArrived: mods.neverArrived(instanceId).filter(name => !isHere(name)),
    // These take time, and mostly nobody needs them.
    misplaced: once(() => mods.misplacedFiles(instanceId, instance.version, listed)),
    idsInside: once(() => idsIn(loaded)),
    removedFiles: once(() => players.flatMap(mods.removedFiles)),
  }
}

function once<T>(find: () => T): () => T {
  let found: { value: T } | undefined
  return () => {
    found ??= { value: find() }
    return found.value
  }
}

async function idsIn(loaded: readonly ListedMod[]): Promise<string[]> {
  const parts = await Promise.all(loaded.map(({ file }) => (file ? mods.readParts(file) : [])))
  return parts.flat().flatMap(({ ids }) => ids)
}

/** What worlds that are opened in this game will need. */
export function contentOf({ gameVersion, loaded }: GameMods): WorldMods {
  return {
    gameVersion,
    mods: loaded.filter(({ addsContent }) => addsContent).flatMap(needOf),
  }
}

function needOf({ modId, displayName, version, baseName }: ListedMod): NeededMod[] {
  return modId ? [{ id: modId, name: displayName, version: version ?? '', file: baseName }] : []
}

/**
 * What a world may need that was never open here. Whoever has just brought it with its mods may have switched some off
 * already.
 */
function broughtWith(game: GameMods, isNew: boolean): NotedMods {
  const ids = game.loaded.map(({ modId }) => modId)
  const off = isNew ? game.off.filter(({ modId }) => !ids.includes(modId)) : []
  return { ...contentOf({ ...game, loaded: [...game.loaded, ...off] }), savedAt: 0, broughtAt: Date.now() }
}

/** Whether a world may have something of mods. Without a list, those that are here now may have been in it. */
export function mayHaveMods(world: string, present: WorldMods): boolean {
  return (modsOf(world) ?? present).mods.some(({ id }) => id !== GAME)
}

/** The worlds that need one of these mods, and those that may need any, because they have just come. */
export function worldsNeeding(instanceId: string, late: readonly NeededMod[]): string[] {
  const needsAny = (world: string) => modsOf(world)?.mods.some(({ id }) => late.some(mod => mod.id === id))
  return worldsIn(instances.gamePath(instanceId)).filter(world => isNewHere(world) || needsAny(world))
}

/** Whether a world has come lately from another launcher, and not without mods. */
function isNewHere(world: string): boolean {
  if (isPlain(world)) return false
  const noted = modsOf(world)
  if (!noted) return true
  if (noted.savedAt > 0 && noted.savedAt === savedAt(world)) return false
  // Another launcher has played there, or the player has copied an old world over one of the same name.
  const since = noted.savedAt > 0 ? writtenAt(world) : (noted.broughtAt ?? 0)
  return since > Date.now() - (noted.mods.every(isOnlyNamed) ? UNTIL_FIRST_MS : BROUGHT_MS)
}

/** What a world needs, or may need if it has just come. */
async function needsOf(world: string, game: GameMods): Promise<NotedMods> {
  const noted = modsOf(world)
  // Otherwise, another launcher may have had the world since, and leaves the list as it is.
  if (noted && noted.savedAt > 0 && noted.savedAt === savedAt(world)) return noted
  const isNew = isNewHere(world)
  const brought = broughtWith(game, isNew)
  const late = (noted && !isNew) || isPlain(world) ? [] : brought.mods
  const all = [...(noted?.mods ?? []), ...late, ...(await strangeMods(world, game))]
  const mods = [...all.filter(mod => !isOnlyNamed(mod)), ...all.filter(isOnlyNamed)]
  const ids = mods.map(({ id }) => plain(id))
  return {
    ...(noted && !isNew ? noted : { ...brought, ...noted }),
    mods: mods.filter(({ id }, index) => ids.indexOf(plain(id)) === index),
  }
}

/** The mods that this world would miss in this game. */
export async function missingIn(world: string, game: GameMods): Promise<MissingMod[]> {
  const isNew = isNewHere(world)
  const noted = await needsOf(world, game)
  // As long as the world itself tells of Forge, there's a question about all such worlds.
  const isForgeKnown = game.isForeign || isForged(world)
  const needed = noted.mods.filter(({ id }) => id !== GAME && !(id === FORGE && isForgeKnown))
  const missing = await missingOf({ ...noted, mods: needed }, game)
  const ignored = noted.savedAt === 0 && !isPlain(world) ? neverLoaded(game) : []
  const elsewhere = isNew
    ? [
        ...game.neverArrived.map(name => ({ name, lack: 'never' as const })),
        ...game.misplaced().map(name => ({ name, lack: 'misplaced' as const })),
      ]
    : []
  return [...missing, ...ignored, ...elsewhere]
}

/** The mods of this list that the game doesn't have, or only in an older version, which doesn't know everything. */
async function missingOf(
  { gameVersion, mods: needed, savedAt, ticks = 0 }: NotedMods,
  game: GameMods,
): Promise<MissingMod[]> {
  const comparable = await comparableIn(gameVersion, game)
  const missing = needed.flatMap(mod => {
    const isEnough = (other: ListedMod) =>
      !(comparable.includes(other) && other.modId === mod.id && mod.version && other.version) ||
      compareVersions(other.version, mod.version) >= 0
    const same = game.listed.filter(other => isSame(other, mod))
    const loaded = same.filter(other => game.loaded.includes(other))
    if (loaded.some(isEnough)) return []
    const isOlder = loaded.length > 0
    const name = isOlder ? `${mod.name} ${mod.version}` : mod.name
    const other = same.find(isEnough)
    const isForOthers = game.forOthers.some(other => isSame(other, mod) && isEnough(other))
    const wasMissed = mod.missedSince !== undefined
    const since = wasMissed ? 0 : savedAt
    const own = isRemoved(mod, since, game) ? 'removed' : 'gone'
    // The player has decided that, and has gone on.
    if (own === 'removed' && ticks - (mod.missedSince ?? ticks) >= LOOK_TICKS) return []
    const reason = isForOthers ? 'unfit' : isOnlyNamed(mod) ? strangeness(mod) : own
    const unused = other ? whyUnused(other, game) : reason
    // Otherwise, the player may get the newer one back.
    const lack: Lack = isOlder && unused === 'removed' ? 'older' : unused
    return { id: mod.id, isOlder, name, lack, wasMissed }
  })
  const inside = missing.some(({ isOlder }) => !isOlder) ? await game.idsInside() : []
  return missing.filter(({ id, isOlder }) => isOlder || !inside.some(other => isLike(other, id)))
}

/** Releases for other versions of the game than that in which a world was played are often numbered anew. */
async function comparableIn(played: string, game: GameMods): Promise<readonly ListedMod[]> {
  if (played === game.gameVersion) return game.listed
  // On the way back, the game itself warns of newer worlds.
  return compareVersions(played, game.gameVersion) < 0 ? game.releasesFor(played) : []
}

function isSame({ modId, provides, baseName }: ListedMod, { id, file }: NeededMod): boolean {
  // Another program may be busy with the jar.
  if (modId === undefined) return baseName === file
  return [modId, ...(provides ?? [])].some(other => isLike(other ?? '', id))
}

/** Whether the player has removed this mod since that time. They may have installed it again before. */
function isRemoved({ file }: NeededMod, since: number, game: GameMods): boolean {
  const names = mods.formsOf(file)
  return game.removedFiles().some(({ name, removedAt }) => removedAt > since && names.includes(name))
}

function whyUnused(mod: ListedMod, { ignored, passedOver }: GameMods): Lack {
  if (mod.blocked) return 'banned'
  if (ignored.includes(mod)) return 'ignored'
  return passedOver.has(mod) ? 'outdated' : 'off'
}

/**
 * Players bring their worlds and mods from other launchers. This one switches banned mods off, and Fabric opens worlds
 * without a word if it can't load their mods.
 */
function neverLoaded(game: GameMods): MissingMod[] {
  const loaded = game.loaded.map(({ modId }) => modId)
  return game.listed
    .filter(mod => mod.addsContent && (mod.blocked || game.ignored.includes(mod)))
    .filter(({ modId }) => !modId || !loaded.includes(modId))
    .map(mod => ({ name: mod.displayName, lack: whyUnused(mod, game) }))
}

/** What a world from another launcher names and that isn't here. The game forgets these names as soon as it opens it. */
async function strangeMods(world: string, game: GameMods): Promise<NeededMod[]> {
  if (isForged(world)) return [onlyNamed(FORGE)]
  const named = new Set(modsNamedBy(world))
  if (named.size === 0) return []
  const ids = game.loaded.flatMap(({ modId, provides = [] }) => [modId ?? '', ...provides])
  const present = new Set([...ids, ...(await game.idsInside())].map(plain))
  return [...named].filter(name => !present.has(plain(name))).map(onlyNamed)
}

function onlyNamed(name: string): NeededMod {
  return { id: name, name, version: '', file: '' }
}

/** Nobody has ever seen this mod here. */
function isOnlyNamed({ file }: NeededMod): boolean {
  return file === ''
}

function strangeness({ id }: NeededMod): Lack {
  return id === FORGE ? 'forged' : 'strange'
}

/** Worlds name mods in another spelling. */
function isLike(id: string, other: string): boolean {
  return plain(id) === plain(other)
}

function plain(id: string): string {
  return id.toLowerCase().replaceAll(/[_-]/g, '')
}

/**
 * Call it when a game starts. Worlds that were never open here get a list, because some of their mods may be gone before
 * that.
 */
export async function noteBroughtWorlds(instanceId: string, inGame: GameMods): Promise<void> {
  for (const world of worldsIn(instances.gamePath(instanceId))) {
    noteMods(world, await needsOf(world, inGame))
    // There can be hundreds.
    await nextTurn()
  }
}

/**
 * The worlds that this game has opened so far need its mods from now on. If the player goes on in them without others, they
 * want that. Nobody has asked about worlds that have arrived since it started.
 */
export function noteOpenWorlds(game: GameWorlds & Pick<NotedGame, 'folder' | 'startedAt'>): void {
  const { folder, startedAt, isRound } = game
  const played = readWorldMods(game.mods)
  if (folder === undefined || !played) return
  for (const world of worldsIn(folder)) {
    const before = savedBefore(game, world)
    const saved = savedAt(world)
    // The game is just replacing the file that tells.
    if (saved === 0) continue
    if (before === undefined ? !wasOpenSince(startedAt, world) : saved === before) continue
    const noted = modsOf(world)
    // A friend's list may have come with the world.
    if (noted?.savedAt === saved) continue
    const isReplaced = wasReplaced(game, world)
    const needed = [...(noted?.mods ?? []), ...gameOf(noted)].filter(
      ({ id, version }) => id !== GAME || isLaterRelease(version, played.gameVersion),
    )
    const kept = before === undefined || isRound || isReplaced ? needed : stillThere(world, needed, startedAt)
    // Some mods are only known by their blocks in worlds, and the launcher may have been closed before it saw these.
    const isNoted = ({ id }: NeededMod) => noted?.mods.some(mod => mod.id === id)
    const present = [...played.mods, ...(readWorldMods(game.otherMods)?.mods ?? []).filter(isNoted)]
    const others = kept.filter(({ id }) => !present.some(mod => mod.id === id))
    const ticks = ticksOf(world)
    // The game also saves a world that it only begins to open before a mod crashes it.
    const moved = ticks === undefined || noted?.ticks === undefined ? OPENED_TICKS : ticks - noted.ticks
    const content = { ...played, mods: [...present, ...others], ...(ticks !== undefined && { ticks }) }
    // A backup goes back in time.
    const isOpened = moved < 0 || moved >= OPENED_TICKS
    // In a round, the others are only off for a while.
    const opened = noted && isRound ? { ...noted, mods: withMore(noted.mods, played.mods) } : content
    const next = noted && !isOpened ? noted : opened
    // Until the time is that of the world, each start also looks for mods that only the world itself names.
    noteMods(world, { ...next, savedAt: isReplaced ? (noted?.savedAt ?? 0) : saved })
  }
}

/** The mods whose jars don't tell that they add anything to worlds, for `noteSeenMods`. */
export function otherMods({ gameVersion, loaded }: GameMods): WorldMods {
  return { gameVersion, mods: loaded.filter(({ addsContent }) => !addsContent).flatMap(needOf) }
}

/**
 * Call it after a game. Its worlds also need the mods that have left something there, even if nothing in their jars tells that
 * they could.
 */
export async function noteSeenMods({
  folder,
  startedAt,
  versionId,
  otherMods,
}: GameWorlds & Pick<NotedGame, 'folder' | 'startedAt' | 'versionId'>): Promise<void> {
  const others = readWorldMods(otherMods)?.mods ?? []
  if (folder === undefined || others.length === 0) return
  for (const world of worldsIn(folder)) {
    const blocks = [...(await blocksIn(world, startedAt))]
    const owners = new Set(blocks.map(name => plain(name.split(':')[0] ?? '')))
    const traces = {
      blocks: newerBlocks(versionId, blocks),
      classes: changedForPlayers(world, startedAt),
    }
    const found = others.filter(
      ({ id, file }) => owners.has(plain(id)) || mods.mayHaveLeft(join(folder, 'mods', file), traces),
    )
    for (const { id } of found) mods.noteSeenInWorlds(id)
    const noted = modsOf(world)
    if (noted && found.length > 0) noteMods(world, { ...noted, mods: withMore(noted.mods, found) })
  }
}

/** Some mods bring blocks of newer versions under the game's own name. */
function newerBlocks(versionId: string, blocks: readonly string[]): string[] {
  const own = blocks.flatMap(name => (name.startsWith(`${GAME}:`) ? name.slice(GAME.length + 1) : []))
  try {
    return mods.newerBlocks(join(paths.versions, versionId, `${versionId}.jar`), own)
  } catch {
    return []
  }
}

function withMore(mods: readonly NeededMod[], others: readonly NeededMod[]): NeededMod[] {
  return [...mods, ...others.filter(({ id }) => !mods.some(mod => mod.id === id))]
}

/** As an entry of the list. */
function gameOf(noted: NotedMods | undefined): NeededMod[] {
  if (!noted?.savedAt || noted.mods.some(({ id }) => id === GAME)) return []
  return [{ ...onlyNamed(GAME), version: noted.gameVersion }]
}

/**
 * Whether an older version has only had a short look at this world. It takes it for its own from then on, though most of it is
 * still whole.
 */
export function stillNeedsNewer(gameVersion: string, world: string): boolean {
  const game = modsOf(world)?.mods.find(({ id }) => id === GAME)
  return game !== undefined && isLaterRelease(game.version, gameVersion)
}

/**
 * The game only takes a mod's things out of the places that the player visits without it, so after a short look nearly all of
 * them are still there. Whoever has noticed nothing is asked on another day before they go on.
 */
function stillThere(world: string, needed: readonly NeededMod[], startedAt: number): NeededMod[] {
  const ticks = ticksOf(world)
  if (ticks === undefined && versionOfWorld(world) === undefined) return []
  // Without the ticks, only the evenings count.
  const now = ticks ?? LOOK_TICKS
  return needed
    .map(mod => ({
      ...mod,
      missedSince: mod.missedSince ?? ticks ?? 0,
      missedAt: mod.missedAt ?? startedAt,
    }))
    .filter(
      ({ missedSince, missedAt }) => now - missedSince < LOOK_TICKS || startedAt - missedAt < EVENING_MS,
    )
}

/**
 * Whether the player seems to have copied a friend's state of this world over their own during this game. It may also have
 * been saved here, on a disk with another clock, or a program has changed the file since.
 */
export function wasReplaced(game: GameWorlds, world: string): boolean {
  const before = savedBefore(game, world)
  return before !== undefined && savedAt(world) !== before && !wasSavedHere(world)
}

function savedBefore(game: GameWorlds, world: string): number | undefined {
  return numberOf(memberOf(game.savedBefore, markOf(world)))
}
