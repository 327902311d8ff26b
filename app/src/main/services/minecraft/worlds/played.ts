/** Notes which mods worlds need, because a game has opened them with these. */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { memberOf, numberOf } from '../../../util/json.js'
import { worldsIn } from '../../instance-removal.js'
import * as instances from '../../instances.js'
import { compareVersions } from '../../mods/version-ranges.js'
import {
  isLaterRelease,
  markOf,
  savedAt,
  ticksOf,
  versionOfWorld,
  wasOpenSince,
  wasSavedHere,
} from '../../world-data.js'
import type { GameMods } from './game-mods.js'
import {
  GAME,
  LOOK_TICKS,
  modsOf,
  type NeededMod,
  type NotedMods,
  noteMods,
  onlyNamed,
  readWorldMods,
  type WorldMods,
  withMore,
} from './mod-list.js'
import { needsOf } from './needed-mods.js'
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

/** The worlds that this game has opened so far need its mods from now on. */
export function noteOpenWorlds(game: PlayedGame): void {
  const { folder, player } = game
  const content = readWorldMods(game.mods)
  if (folder === undefined || !content) return
  for (const world of worldsIn(folder).filter(world => hasOpened(game, world))) {
    const noted = modsOf(world)
    const saved = savedAt(world)
    // A friend's list may have come with the world.
    if (noted?.savedAt === saved) continue
    noteMods(world, {
      ...needsAfter(game, content, world, noted),
      ...(player && { players: { ...noted?.players, [player]: saved } }),
      // Until the time is that of the world, each start also looks for mods that only the world itself names.
      savedAt: wasReplaced(game, world) ? (noted?.savedAt ?? 0) : saved,
    })
  }
}

function hasOpened(game: PlayedGame, world: string): boolean {
  const before = savedBefore(game, world)
  const saved = savedAt(world)
  // The game is just replacing the file that tells.
  if (saved === 0) return false
  return before === undefined ? wasOpenSince(game.startedAt, world) : saved !== before
}

/**
 * What a world needs once this game has opened it: the game's mods, and those that it lacked, until the player has gone on
 * without them.
 */
function needsAfter(
  game: PlayedGame,
  content: WorldMods,
  world: string,
  noted: NotedMods | undefined,
): Omit<NotedMods, 'savedAt'> {
  const ticks = ticksOf(world)
  const before = noted ? noted.ticks : 0
  const playedFor = ticks === undefined || before === undefined ? undefined : ticks - before
  // The game also saves a world that it only begins to open before a mod crashes it. A backup goes back in time.
  if (noted && playedFor !== undefined && playedFor >= 0 && playedFor < OPENED_TICKS) return noted
  // In a round, the others are only off for a while.
  if (noted && game.isRound) return { ...noted, mods: withMore(noted.mods, content.mods) }

  // Some mods are only known by their blocks in worlds, and the launcher may have been closed before it saw these.
  const isNoted = ({ id }: NeededMod) => noted?.mods.some(mod => mod.id === id)
  const present = [...content.mods, ...(readWorldMods(game.otherMods)?.mods ?? []).filter(isNoted)]
  // After a short look with an older release, the world still has what only the newer one knows.
  const isEnough = (release: NeededMod, mod: NeededMod) =>
    noted?.gameVersion !== content.gameVersion || compareVersions(release.version, mod.version) >= 0
  const lacked = neededBefore(noted, content.gameVersion).filter(
    mod => !present.some(release => release.id === mod.id && isEnough(release, mod)),
  )
  // Nobody has asked about worlds that have arrived since the game started.
  const wasAsked = savedBefore(game, world) !== undefined && !wasReplaced(game, world)
  const others = wasAsked ? stillThere(world, lacked, game.startedAt) : lacked
  const own = present.filter(({ id }) => !others.some(mod => mod.id === id))
  return {
    ...content,
    mods: [...own.map(mod => withTrial(mod, noted, playedFor)), ...others],
    ...(ticks !== undefined && { ticks }),
  }
}

/** Also the version of the game in which the world was played, if that was newer than this one. */
function neededBefore(noted: NotedMods | undefined, gameVersion: string): NeededMod[] {
  if (!noted) return []
  const played = noted.savedAt > 0 ? [{ ...onlyNamed(GAME), version: noted.gameVersion }] : []
  return withMore(noted.mods, played).filter(
    ({ id, version }) => id !== GAME || isLaterRelease(version, gameVersion),
  )
}

/**
 * Players add a mod, have a look, and remove it again because the game crashes. That must not sound as if their world needed
 * it.
 */
function withTrial(mod: NeededMod, noted: NotedMods | undefined, playedFor = LOOK_TICKS): NeededMod {
  const known = noted?.mods.find(({ id }) => id === mod.id)
  // Nobody knows what a world from another launcher has.
  const isNeeded = known ? known.triedFor === undefined : noted?.savedAt === 0
  if (isNeeded) return mod
  const triedFor = (known?.triedFor ?? 0) + Math.max(playedFor, 0)
  return triedFor < LOOK_TICKS ? { ...mod, triedFor } : mod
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
