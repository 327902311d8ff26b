/**
 * Knows what worlds need that isn't among the mods of the next game: it may be on a drive that isn't connected, a virus
 * scanner may have taken it for malware, or the player has brought a world from another folder. The game would open these
 * worlds all the same, and they would lose what the mods have added.
 */
import type { ListedMod } from '../../../../shared/records/mods.js'
import * as mods from '../../mods/index.js'
import { compareVersions } from '../../mods/version-ranges.js'
import { isForged, isPlain } from '../../world-data.js'
import { type GameMods, idsOf } from './game-mods.js'
import { FORGE, GAME, isOnlyNamed, isSameId, LOOK_TICKS, type NeededMod, type NotedMods } from './mod-list.js'
import { isNewHere, needsOf } from './needed-mods.js'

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
  id: string
  /** For the player. */
  name: string
  lack: Lack
  /** The player has already opened the world without it. */
  wasMissed?: boolean
  /** Something of it was seen there. */
  isUsed?: boolean
}

/** The mods that this world would miss in this game. */
export async function missingIn(world: string, game: GameMods): Promise<MissingMod[]> {
  const noted = await needsOf(world, game)
  // As long as the world itself tells of Forge, there's a question about all such worlds.
  const isForgeKnown = game.isForeign || isForged(world)
  const missing: MissingMod[] = []
  for (const mod of noted.mods) {
    if (mod.id === GAME || (mod.id === FORGE && isForgeKnown)) continue
    missing.push(...(await missingOf(mod, noted, game)))
  }
  const ignored = noted.savedAt === 0 && !isPlain(world) ? neverLoaded(game) : []
  return [...missing, ...ignored, ...(isNewHere(world) ? neverFound(game) : [])]
}

/** Empty if the game has this mod, and not only in an older version, which doesn't know everything. */
async function missingOf(
  mod: NeededMod,
  { gameVersion, savedAt, ticks = 0 }: NotedMods,
  game: GameMods,
): Promise<MissingMod[]> {
  const comparable = await comparableIn(gameVersion, game)
  const isEnough = (release: ListedMod) => !(comparable.includes(release) && isOlderThan(mod, release))
  const releases = game.listed.filter(release => isReleaseOf(mod, release))
  const loaded = releases.filter(release => game.loaded.includes(release))
  if (mod.triedFor !== undefined || loaded.some(isEnough)) return []
  const hasOlder = loaded.length > 0
  if (!hasOlder && (await isInside(mod, game))) return []

  const wasMissed = mod.missedSince !== undefined
  const isRemoved = wasRemovedSince(wasMissed ? 0 : savedAt, mod, game)
  // The player has decided that, and has gone on.
  if (isRemoved && ticks - (mod.missedSince ?? ticks) >= LOOK_TICKS) return []

  const lack = (): Lack => {
    // Whoever goes back from an update removes it, and forgets that the release from before is off.
    const unused = releases.find(isEnough) ?? (isRemoved && !hasOlder ? releases[0] : undefined)
    if (unused) return whyUnused(unused, game)
    if (game.forOthers.some(release => isReleaseOf(mod, release) && isEnough(release))) return 'unfit'
    if (isOnlyNamed(mod)) return mod.id === FORGE ? 'forged' : 'strange'
    if (!isRemoved) return 'gone'
    // They have gone back to it, and don't want the newer one.
    return hasOlder ? 'older' : 'removed'
  }
  const name = (isOnlyNamed(mod) && releases[0]?.displayName) || mod.name
  return [
    {
      id: mod.id,
      name: hasOlder ? `${name} ${mod.version}` : name,
      lack: lack(),
      wasMissed,
      ...(mod.isUsed && { isUsed: true }),
    },
  ]
}

/** Releases for other versions of the game than that in which a world was played are often numbered anew. */
async function comparableIn(played: string, game: GameMods): Promise<readonly ListedMod[]> {
  if (played === game.gameVersion) return game.listed
  // On the way back, the game itself warns of newer worlds.
  return compareVersions(played, game.gameVersion) < 0 ? game.releasesFor(played) : []
}

function isOlderThan(needed: NeededMod, { modId, version }: ListedMod): boolean {
  if (modId !== needed.id || !version || !needed.version) return false
  return compareVersions(version, needed.version) < 0
}

function isReleaseOf({ id, file }: NeededMod, release: ListedMod): boolean {
  // Another program may be busy with the jar.
  if (release.modId === undefined) return release.baseName === file
  return idsOf(release).some(other => isSameId(other, id))
}

/** Whether it's a part of another mod now. */
async function isInside(mod: NeededMod, game: GameMods): Promise<boolean> {
  // Of some mods, only the name of their blocks is known.
  const names = [...(await game.idsInside()), ...(isOnlyNamed(mod) ? await game.blockOwners() : [])]
  return names.some(name => isSameId(name, mod.id))
}

/** Whether the player has removed this mod since that time. They may have installed it again before. */
function wasRemovedSince(time: number, { file }: NeededMod, game: GameMods): boolean {
  const names = mods.formsOf(file)
  return game.removedFiles().some(({ name, removedAt }) => removedAt > time && names.includes(name))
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
    .map(mod => ({ id: mod.modId ?? mod.baseName, name: mod.displayName, lack: whyUnused(mod, game) }))
}

/** What the player wanted to have for the worlds that they bring. */
function neverFound(game: GameMods): MissingMod[] {
  return [
    ...game.neverArrived.map(name => ({ id: name, name, lack: 'never' as const })),
    ...game.misplaced().map(name => ({ id: name, name, lack: 'misplaced' as const })),
  ]
}
