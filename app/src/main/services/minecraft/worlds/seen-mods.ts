/** Finds out after a game which mods have left something in its worlds, even if nothing in their jars tells that they could. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { GameStart } from '../../../../shared/records/launch.js'
import { changedAt } from '../../../util/file-times.js'
import { worldsIn } from '../../instance-removal.js'
import * as mods from '../../mods/index.js'
import { paths } from '../../paths.js'
import { blocksIn, ownersOf, ownersSeenIn } from './blocks.js'
import {
  GAME,
  isSameId,
  modsOf,
  type NeededMod,
  noteMods,
  plain,
  readWorldMods,
  withMore,
} from './mod-list.js'
import type { PlayedGame } from './played.js'
import {
  changedForPlayers,
  ownersForPlayers,
  ownersOfGoals,
  ownersWithPlayers,
  playersIn,
} from './player-items.js'

/** Call it after a game. Its worlds need these mods from now on. */
export async function noteSeenMods(game: PlayedGame & Pick<GameStart, 'versionId'>): Promise<void> {
  const { folder, startedAt } = game
  if (folder === undefined) return
  const own = readWorldMods(game.mods)?.mods ?? []
  for (const world of worldsIn(folder)) {
    if (changedAt(join(world, 'level.dat')) < startedAt) continue
    const others = await othersSeenIn(world, { ...game, folder }, own)
    const noted = modsOf(world)
    if (!noted) continue
    const tried = noted.mods.filter(mod => mod.triedFor !== undefined && own.some(({ id }) => id === mod.id))
    const seen = await triedAndSeen(tried, world, { folder, startedAt })
    const known = noted.mods.map(({ triedFor, ...mod }) =>
      triedFor === undefined || seen.includes(mod.id) ? mod : { ...mod, triedFor },
    )
    noteMods(world, { ...noted, mods: withMore(known, others) })
  }
}

/** Of the mods whose jars don't tell that they add anything to worlds, those that have left something in this one. */
async function othersSeenIn(
  world: string,
  game: PlayedGame & { folder: string; versionId: string },
  own: readonly NeededMod[],
): Promise<NeededMod[]> {
  const { folder, startedAt, versionId } = game
  const others = readWorldMods(game.otherMods)?.mods ?? []
  const blocks = [...(await blocksIn(world, startedAt))]
  const players = playersIn(world, startedAt)
  const owners = [...ownersOf(blocks), ...ownersForPlayers(players), ...ownersOfGoals(world, startedAt)]
  const isOwner = ({ id }: NeededMod) => owners.some(owner => isSameId(owner, id))
  // Others may have done the same as those that aren't named there, so only this world seems to need these.
  for (const { id } of others.filter(isOwner)) mods.noteSeenInWorlds(id)
  const ids = [GAME, ...own.map(({ id }) => id), ...others.map(({ id }) => id)]
  const traces = {
    owners: owners.filter(owner => !ids.some(id => isSameId(id, owner))),
    blocks: newerBlocks(versionId, blocks),
    classes: changedForPlayers(players),
  }
  return others.filter(mod => isOwner(mod) || mods.mayHaveLeft(jarOf(folder, mod.file), traces))
}

/** Nobody misses mods that were only tried, unless something of them is in the world. These are the ids of those that are. */
async function triedAndSeen(
  tried: readonly NeededMod[],
  world: string,
  { folder, startedAt }: { folder: string; startedAt: number },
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
