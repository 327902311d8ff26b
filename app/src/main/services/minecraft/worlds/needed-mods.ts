/** Knows which mods worlds need: their lists tell, or, if they come from other launchers, whatever is in them. */
import { dirname, join } from 'node:path'
import { listFolder } from '../../../util/files.js'
import { Semaphore } from '../../../util/pool.js'
import { worldsIn } from '../../instance-removal.js'
import * as instances from '../../instances.js'
import { isForged, isPlain, modsNamedBy, savedAt, writtenAt } from '../../world-data.js'
import { blocksAround, blocksIn, ownersOf } from './blocks.js'
import { contentOf, type GameMods, idsOf } from './game-mods.js'
import {
  FORGE,
  GAME,
  isOnlyNamed,
  isSameId,
  modsOf,
  type NeededMod,
  type NotedMods,
  onlyNamed,
  openHereAt,
  plain,
  wasOpenHereLast,
} from './mod-list.js'
import { bedsOf, ownersOfItems, playersIn, SAVING_MS } from './player-items.js'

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

/** Whether a world may have something of mods, as far as its list tells. */
export function mayHaveMods(world: string): boolean {
  const mods = modsOf(world)?.mods ?? []
  return mods.some(({ id, triedFor }) => id !== GAME && id !== FORGE && triedFor === undefined)
}

/**
 * Whether a world may have something of mods. Only one that has just come is looked into, because that takes time: later, its
 * list tells.
 */
export async function hasThingsOfMods(world: string): Promise<boolean> {
  return mayHaveMods(world) || (!isListed(world) && (await ownersIn(world)).length > 0)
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
  if (noted && wasOpenHereLast(world)) return noted
  const searched = stateOf(world)
  const brought = broughtWith(game)
  const isNew = isNewHere(world)
  const owners = isListed(world) || isPlain(world) ? undefined : await ownersIn(world)
  const strange = await strangeMods(world, game, owners)
  // It may have been used elsewhere since.
  const known = (noted?.mods ?? []).map(({ triedFor, ...mod }) =>
    triedFor === undefined || strange.some(({ id }) => isSameId(id, mod.id)) ? mod : { ...mod, triedFor },
  )
  return {
    ...(noted && !isNew ? noted : { ...brought, ...noted }),
    searched,
    ...(owners && { hasTraces: owners.length > 0 }),
    mods: withoutRepeats([...known, ...(isNew ? brought.mods : []), ...strange]),
  }
}

/** Of a mod that was here itself, more is known than its name. */
function withoutRepeats(mods: readonly NeededMod[]): NeededMod[] {
  const all = [...mods.filter(mod => !isOnlyNamed(mod)), ...mods.filter(isOnlyNamed)]
  const ids = all.map(({ id }) => plain(id))
  return all.filter((_, index) => ids.indexOf(ids[index] ?? '') === index)
}

/** Whether a world has come lately from another launcher, and not without mods. */
export function isNewHere(world: string): boolean {
  if (isPlain(world)) return false
  const noted = modsOf(world)
  if (!noted) return true
  if (wasOpenHereLast(world)) return false
  // Another launcher has played there, or the player has copied an old world over one of the same name.
  const since = noted.savedAt > 0 ? writtenAt(world) : (noted.broughtAt ?? 0)
  return since > Date.now() - (noted.mods.every(isOnlyNamed) ? UNTIL_FIRST_MS : BROUGHT_MS)
}

/** Whoever has just brought a world with its mods may have switched some off already. */
function broughtWith(game: GameMods): NotedMods {
  const ids = game.loaded.map(({ modId }) => modId)
  const off = game.off.filter(({ modId }) => !ids.includes(modId))
  return { ...contentOf({ ...game, loaded: [...game.loaded, ...off] }), savedAt: 0, broughtAt: Date.now() }
}

/** What a world from another launcher names and that isn't here. The game forgets these names as soon as it opens it. */
async function strangeMods(
  world: string,
  game: GameMods,
  owners: readonly string[] = [],
): Promise<NeededMod[]> {
  if (isForged(world)) return [onlyNamed(FORGE)]
  const named = modsNamedBy(world)
  if (named.length === 0 && owners.length === 0) return []
  const ofBlocks = await game.blockOwners()
  const names = new Set([...named, ...owners.filter(owner => !ofBlocks.includes(owner))])
  const present = new Set([...game.loaded.flatMap(idsOf), ...(await game.idsInside())].map(plain))
  return [...names].filter(name => !present.has(plain(name))).map(onlyNamed)
}

/** Whether the list of a world tells of everything that is there now. */
function isListed(world: string): boolean {
  return wasOpenHereLast(world) || modsOf(world)?.searched === stateOf(world)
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
  const openedAt = openHereAt(world)
  // Of what was there before, the list tells.
  const since = openedAt > 0 ? openedAt + SAVING_MS : 0
  const players = playersIn(world, since)
  const atHome = await blocksAround(world, bedsOf(players), since)
  const elsewhere = await (since > 0 ? blocksIn(world, since, share) : latestBlocks(world, share))
  const owners = new Set([...ownersOf([...atHome, ...elsewhere]), ...ownersOfItems(players)])
  return [...owners].filter(owner => owner !== GAME)
}

/** Also those of other places, because the player may only have been on a trip before they left it. */
async function latestBlocks(world: string, longestMs: number): Promise<Set<string>> {
  const latest = await blocksIn(world, savedAt(world) - LAST_HOURS_MS, longestMs / 2)
  return new Set([...latest, ...(await blocksIn(world, 0, longestMs / 2))])
}
