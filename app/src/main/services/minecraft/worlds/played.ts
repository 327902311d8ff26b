/** Notes which mods worlds need, because a game has opened them with these, or has left something of them there. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { changedAt } from '../../../util/file-times.js'
import { memberOf, numberOf } from '../../../util/json.js'
import { worldsIn } from '../../instance-removal.js'
import * as instances from '../../instances.js'
import * as mods from '../../mods/index.js'
import { compareVersions } from '../../mods/version-ranges.js'
import { paths } from '../../paths.js'
import {
  isLaterRelease,
  markOf,
  savedAt,
  ticksOf,
  versionOfWorld,
  wasOpenSince,
  wasSavedHere,
} from '../../world-data.js'
import { blocksIn, ownersOf, ownersSeenIn } from './blocks.js'
import type { GameMods } from './game-mods.js'
import {
  GAME,
  LOOK_TICKS,
  modsOf,
  type NeededMod,
  type NotedMods,
  noteMods,
  onlyNamed,
  plain,
  readWorldMods,
} from './mod-list.js'
import { needsOf } from './needed-mods.js'
import {
  changedForPlayers,
  ownersForPlayers,
  ownersOfGoals,
  ownersWithPlayers,
  playersIn,
} from './player-items.js'
import { EVENING_MS } from './risks/agreed.js'

/** What is needed to tell later which worlds a game has opened, and with which mods. */
export interface GameWorlds {
  /** What these worlds will need, for `readWorldMods`. */
  mods?: unknown
  /** Those that may have added something all the same. */
  otherMods?: unknown
  /** It's a round of a search for a broken mod, so worlds go on needing what they had. */
  isRound?: boolean
  /** The id of its player, without hyphens. */
  player?: string
  /** When those were saved last that were there at its start, by their marks. */
  savedBefore?: unknown
}

/** A game that runs or has run. */
export interface PlayedGame extends GameWorlds {
  instanceId: string
  versionId: string
  /** Milliseconds since the epoch. */
  startedAt: number
  /** Where it has its worlds and logs. The instance may have another folder by now. */
  folder?: string
  /** When its version was released. */
  releaseTime?: string
}

/** Ten seconds. */
const OPENED_TICKS = 10 * 20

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
export function noteOpenWorlds(game: GameWorlds & Pick<PlayedGame, 'folder' | 'startedAt'>): void {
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
    // After a short look with an older release, the world still has what only the newer one knows.
    const isThere = (mod: NeededMod) =>
      present.some(
        ({ id, version }) =>
          id === mod.id &&
          (noted?.gameVersion !== played.gameVersion || compareVersions(version, mod.version) >= 0),
      )
    const others = kept.filter(mod => !isThere(mod))
    const there = present.filter(({ id }) => !others.some(mod => mod.id === id))
    const ticks = ticksOf(world)
    // The game also saves a world that it only begins to open before a mod crashes it.
    const moved = ticks === undefined || noted?.ticks === undefined ? OPENED_TICKS : ticks - noted.ticks
    const playedFor = noted?.ticks === undefined ? (ticks ?? LOOK_TICKS) : moved
    const players = game.player ? { players: { ...noted?.players, [game.player]: saved } } : {}
    const content = {
      ...played,
      mods: [...there.map(mod => withTrial(mod, noted, playedFor)), ...others],
      ...(ticks !== undefined && { ticks }),
    }
    // A backup goes back in time.
    const isOpened = moved < 0 || moved >= OPENED_TICKS
    // In a round, the others are only off for a while.
    const opened = noted && isRound ? { ...noted, mods: withMore(noted.mods, played.mods) } : content
    const next = noted && !isOpened ? noted : opened
    // Until the time is that of the world, each start also looks for mods that only the world itself names.
    noteMods(world, { ...next, ...players, savedAt: isReplaced ? (noted?.savedAt ?? 0) : saved })
  }
}

/**
 * Players add a mod, have a look, and remove it again because the game crashes. That must not sound as if their world needed
 * it.
 */
function withTrial(mod: NeededMod, noted: NotedMods | undefined, playedFor: number): NeededMod {
  const known = noted?.mods.find(({ id }) => id === mod.id)
  // Nobody knows what a world from another launcher has.
  const isNew = !noted || (noted.ticks !== undefined && noted.savedAt > 0)
  const isTrial = known ? known.triedFor !== undefined : isNew
  const triedFor = (known?.triedFor ?? 0) + Math.max(playedFor, 0)
  return isTrial && triedFor < LOOK_TICKS ? { ...mod, triedFor } : mod
}

/**
 * Call it after a game. Its worlds also need the mods that have left something there, even if nothing in their jars tells that
 * they could.
 */
export async function noteSeenMods(
  game: GameWorlds & Pick<PlayedGame, 'folder' | 'startedAt' | 'versionId'>,
): Promise<void> {
  const { folder, startedAt, versionId } = game
  const own = readWorldMods(game.mods)?.mods ?? []
  const others = readWorldMods(game.otherMods)?.mods ?? []
  if (folder === undefined) return
  const ids = [GAME, ...own.map(({ id }) => id), ...others.map(({ id }) => id)].map(plain)
  for (const world of worldsIn(folder)) {
    if (changedAt(join(world, 'level.dat')) < startedAt) continue
    const blocks = [...(await blocksIn(world, startedAt))]
    const players = playersIn(world, startedAt)
    const owners = [...ownersOf(blocks), ...ownersForPlayers(players), ...ownersOfGoals(world, startedAt)]
    const isOwner = ({ id }: NeededMod) => owners.some(owner => plain(owner) === plain(id))
    const traces = {
      owners: owners.filter(owner => !ids.includes(plain(owner))),
      blocks: newerBlocks(versionId, blocks),
      classes: changedForPlayers(players),
    }
    const hasLeft = (mod: NeededMod) => isOwner(mod) || mods.mayHaveLeft(jarOf(folder, mod.file), traces)
    // Others may have done the same as those that aren't named there, so only this world seems to need these.
    for (const { id } of others.filter(isOwner)) mods.noteSeenInWorlds(id)
    const noted = modsOf(world)
    if (!noted) continue
    const tried = noted.mods.filter(mod => mod.triedFor !== undefined && own.some(({ id }) => id === mod.id))
    const seen = await triedAndSeen(tried, world, game)
    const known = noted.mods.map(({ triedFor, ...mod }) =>
      triedFor === undefined || seen.includes(mod.id) ? mod : { ...mod, triedFor },
    )
    noteMods(world, { ...noted, mods: withMore(known, others.filter(hasLeft)) })
  }
}

/** Nobody misses mods that were only tried, unless something of them is in the world. These are the ids of those that are. */
async function triedAndSeen(
  tried: readonly NeededMod[],
  world: string,
  { folder = '', startedAt }: Pick<PlayedGame, 'folder' | 'startedAt'>,
): Promise<string[]> {
  if (tried.length === 0) return []
  const owners = new Map<string, readonly string[]>()
  for (const { id, file } of tried) {
    const parts = await mods.readParts(jarOf(folder, file))
    const inJar = parts.flatMap(({ ids, blockOwners }) => [...ids, ...blockOwners])
    // Some change the look of the game's own blocks.
    const names = [id, ...inJar].filter(name => name !== GAME)
    // Worlds name mods in another spelling.
    owners.set(id, [...new Set(names.flatMap(name => [name, name.replaceAll('-', '_'), plain(name)]))])
  }
  const inWorld = await ownersSeenIn(world, startedAt, [...owners.values()].flat())
  const seen = new Set([...inWorld, ...ownersWithPlayers(playersIn(world, startedAt))])
  return [...owners].flatMap(([id, names]) => (names.some(name => seen.has(name)) ? id : []))
}

/** The player may have switched it off during the game. */
function jarOf(folder: string, file: string): string {
  const paths = mods.formsOf(file).map(name => join(folder, 'mods', name))
  return paths.find(path => existsSync(path)) ?? join(folder, 'mods', file)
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
