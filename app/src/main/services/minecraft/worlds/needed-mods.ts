/**
 * Knows what worlds need that isn't among the mods of the next game: it may be on a drive that isn't connected, a virus
 * scanner may have taken it for malware, or the player has brought a world from another folder. The game would open these
 * worlds all the same, and they would lose what the mods have added.
 */
import { dirname, join } from 'node:path'
import type { ListedMod } from '../../../../shared/records/mods.js'
import { listFolder } from '../../../util/files.js'
import { Semaphore } from '../../../util/pool.js'
import { worldsIn } from '../../instance-removal.js'
import * as instances from '../../instances.js'
import * as mods from '../../mods/index.js'
import { compareVersions } from '../../mods/version-ranges.js'
import { isForged, isPlain, modsNamedBy, savedAt, writtenAt } from '../../world-data.js'
import { blocksIn, ownersOf } from './blocks.js'
import { contentOf, type GameMods } from './game-mods.js'
import {
  GAME,
  LOOK_TICKS,
  modsOf,
  type NeededMod,
  type NotedMods,
  onlyNamed,
  plain,
  type WorldMods,
} from './mod-list.js'
import { ownersOfItems, playersIn, SAVING_MS } from './player-items.js'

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
/** What a player has visited in this time before they left a world tells which mods were there. */
const LAST_HOURS_MS = 3 * 60 * 60 * 1000
const LONGEST_LOOK_MS = 6000
/** Where a world has its places and players, since 26.1 in others. */
const PARTS = [
  'region',
  'playerdata',
  join('dimensions', 'minecraft', 'overworld', 'region'),
  join('players', 'data'),
]
/** In place of its mods. */
const FORGE = 'Forge'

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

/** Whether a world may have something of mods. Without a list, those that are here now may have been in it. */
export function mayHaveMods(world: string, present: WorldMods): boolean {
  const { mods } = modsOf(world) ?? present
  return mods.some(({ id, triedFor }) => id !== GAME && id !== FORGE && triedFor === undefined)
}

/**
 * Whether a world may have something of mods. Only one that has just come is looked into, because that takes time: later, its
 * list tells.
 */
export async function hasThingsOfMods(world: string): Promise<boolean> {
  if (mayHaveMods(world, { gameVersion: '', mods: [] })) return true
  return !isListed(world) && (await ownersIn(world)).some(owner => owner !== GAME)
}

/** The worlds that need one of these mods, and those that may need any, because they have just come. */
export function worldsNeeding(instanceId: string, late: readonly NeededMod[]): string[] {
  const needsAny = (world: string) => modsOf(world)?.mods.some(({ id }) => late.some(mod => mod.id === id))
  return worldsIn(instances.gamePath(instanceId)).filter(world => isNewHere(world) || needsAny(world))
}

/** What a world needs, or may need if it has just come. */
export async function needsOf(world: string, game: GameMods): Promise<NotedMods> {
  const noted = modsOf(world)
  // Otherwise, another launcher may have had the world since, and leaves the list as it is.
  if (noted && noted.savedAt > 0 && noted.savedAt === savedAt(world)) return noted
  const searched = stateOf(world)
  const isNew = isNewHere(world)
  const brought = broughtWith(game, isNew)
  const late = (noted && !isNew) || isPlain(world) ? [] : brought.mods
  const owners = isListed(world) || isPlain(world) ? undefined : await ownersIn(world)
  const all = [...(noted?.mods ?? []), ...late, ...(await strangeMods(world, game, owners))]
  const mods = [...all.filter(mod => !isOnlyNamed(mod)), ...all.filter(isOnlyNamed)]
  const ids = mods.map(({ id }) => plain(id))
  return {
    ...(noted && !isNew ? noted : { ...brought, ...noted }),
    searched,
    ...(owners && { hasTraces: owners.some(owner => owner !== GAME) }),
    mods: mods.filter(({ id }, index) => ids.indexOf(plain(id)) === index),
  }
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

/**
 * What a world may need that was never open here. Whoever has just brought it with its mods may have switched some off
 * already.
 */
function broughtWith(game: GameMods, isNew: boolean): NotedMods {
  const ids = game.loaded.map(({ modId }) => modId)
  const off = isNew ? game.off.filter(({ modId }) => !ids.includes(modId)) : []
  return { ...contentOf({ ...game, loaded: [...game.loaded, ...off] }), savedAt: 0, broughtAt: Date.now() }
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
    if (loaded.some(isEnough) || mod.triedFor !== undefined) return []
    const isOlder = loaded.length > 0
    const called = (isOnlyNamed(mod) && same[0]?.displayName) || mod.name
    const name = isOlder ? `${called} ${mod.version}` : called
    const isForOthers = game.forOthers.some(other => isSame(other, mod) && isEnough(other))
    const wasMissed = mod.missedSince !== undefined
    const since = wasMissed ? 0 : savedAt
    const own = isRemoved(mod, since, game) ? 'removed' : 'gone'
    // The player has decided that, and has gone on.
    if (own === 'removed' && ticks - (mod.missedSince ?? ticks) >= LOOK_TICKS) return []
    // Whoever goes back from an update removes it, and forgets that the release from before is off.
    const other = same.find(isEnough) ?? (own === 'removed' && !isOlder ? same[0] : undefined)
    const reason = isForOthers ? 'unfit' : isOnlyNamed(mod) ? strangeness(mod) : own
    const unused = other ? whyUnused(other, game) : reason
    // Otherwise, the player may get the newer one back.
    const lack: Lack = isOlder && unused === 'removed' ? 'older' : unused
    return { id: mod.id, isOlder, isNamed: isOnlyNamed(mod), name, lack, wasMissed }
  })
  const inside = missing.some(({ isOlder }) => !isOlder) ? await game.idsInside() : []
  // Of some mods, only the name of their blocks is known.
  const owners = missing.some(({ isNamed }) => isNamed) ? await game.blockOwners() : []
  return missing.filter(
    ({ id, isOlder, isNamed }) =>
      isOlder || ![...inside, ...(isNamed ? owners : [])].some(other => isLike(other, id)),
  )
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
async function strangeMods(
  world: string,
  game: GameMods,
  owners: readonly string[] = [],
): Promise<NeededMod[]> {
  if (isForged(world)) return [onlyNamed(FORGE)]
  if (modsNamedBy(world).length === 0 && owners.length === 0) return []
  const ids = game.loaded.flatMap(({ modId, provides = [] }) => [modId ?? '', ...provides])
  const present = new Set([GAME, ...ids, ...(await game.idsInside())].map(plain))
  const isStrange = (name: string) => !present.has(plain(name))
  const named = modsNamedBy(world).filter(isStrange)
  const ofBlocks = owners.some(isStrange) ? await game.blockOwners() : []
  const unknown = owners.filter(name => isStrange(name) && !ofBlocks.includes(name))
  return [...new Set([...named, ...unknown])].map(onlyNamed)
}

/** Whether the list of a world tells of everything that is there now. */
function isListed(world: string): boolean {
  const noted = modsOf(world)
  if (!noted) return false
  return noted.searched === stateOf(world) || (noted.savedAt > 0 && noted.savedAt === savedAt(world))
}

/** A copy arrives file by file, mostly the one that names the world first. */
export function stateOf(world: string): string {
  const files = PARTS.map(folder => listFolder(join(world, folder)).length)
  return [savedAt(world), ...files].join(' ')
}

/** By the world and its state: each start of a game asks several times. */
const known = new Map<string, Promise<string[]>>()
/** Whoever has just moved here brings all worlds at once, and each gets its share of the time. */
const looking = new Semaphore(1)

/** The mods whose blocks are where the player was last, and those of what players have with them. */
function ownersIn(world: string): Promise<string[]> {
  const key = `${stateOf(world)} ${world}`
  const found = known.get(key) ?? looking.run(() => lookInto(world))
  known.set(key, found)
  return found
}

async function lookInto(world: string): Promise<string[]> {
  const others = worldsIn(dirname(dirname(world))).filter(other => !isListed(other) && !isPlain(other))
  const share = LONGEST_LOOK_MS / Math.max(others.length, 1)
  const { savedAt: openHere = 0 } = modsOf(world) ?? {}
  // Of what was there before, the list tells.
  if (openHere > 0) {
    const since = openHere + SAVING_MS
    const blocks = await blocksIn(world, since, share)
    return [...new Set([...ownersOf(blocks), ...ownersOfItems(playersIn(world, since))])]
  }
  const latest = ownersOf(await blocksIn(world, savedAt(world) - LAST_HOURS_MS, share / 2))
  // The player may only have been on a trip before they left it.
  const isEnough = latest.some(owner => owner !== GAME)
  const ofBlocks = isEnough ? latest : ownersOf(await blocksIn(world, 0, share / 2))
  return [...new Set([...ofBlocks, ...ownersOfItems(playersIn(world, 0))])]
}

/** Nobody has ever seen this mod here. */
function isOnlyNamed({ file }: NeededMod): boolean {
  return file === ''
}

function strangeness({ id }: NeededMod): Lack {
  return id === FORGE ? 'forged' : 'strange'
}

function isLike(id: string, other: string): boolean {
  return plain(id) === plain(other)
}
