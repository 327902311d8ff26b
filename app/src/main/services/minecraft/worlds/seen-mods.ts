/** Finds out which mods have left something in worlds: some do though nothing in their jars tells, and others never do. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { GameStart } from '../../../../shared/records/launch.js'
import { bornAt, changedAt } from '../../../util/file-times.js'
import { worldsIn } from '../../instance-removal.js'
import * as mods from '../../mods/index.js'
import { paths } from '../../paths.js'
import { LONGEST_COPY_MS, mostWanted, savedAt, writtenAt } from '../../world-data.js'
import { blocksIn, modsSeenIn, ownersOf, sizeOfPlaces } from './blocks.js'
import {
  GAME,
  isSameId,
  modsOf,
  type NeededMod,
  noteMods,
  plain,
  readWorldMods,
  wasOpenHereLast,
  withMore,
} from './mod-list.js'
import type { PlayedGame } from './played.js'
import { changedForPlayers, hasThingsOf, ownersForPlayers, ownersOfGoals, playersIn } from './player-items.js'

interface SearchLimits {
  longestMs: number
  isLast?: boolean
  mayGoOn?: () => boolean
}

/** Worlds that couldn't be read to the end, with the state in which they were. */
const tooLong = new Set<string>()
/** Half of what a usual computer reads, so that a slower one needs no more than twice the time. */
const BYTES_PER_MS = 25_000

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
    // Nobody misses those that were only tried, unless something of them is in the world.
    const tried = noted.mods.filter(mod => mod.triedFor !== undefined && own.some(({ id }) => id === mod.id))
    const jars = new Map(tried.map(({ id, file }) => [id, jarOf(folder, file)]))
    const used = jars.size > 0 ? ((await usedIn(world, jars, { since: startedAt })) ?? [...jars.keys()]) : []
    const known = noted.mods.map(({ triedFor, ...mod }) =>
      triedFor === undefined || used.includes(mod.id) ? mod : { ...mod, triedFor },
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

/**
 * Players add mods, never build with them, and remove them again: nobody has to be warned of that. Looks once through each of
 * these worlds for those that are off or removed, as long as `mayGoOn` agrees. With `isLast`, it gives up worlds that take too
 * long, and they go on needing these mods.
 */
export async function forgetUnusedMods(
  instanceId: string,
  worlds: readonly string[],
  { longestMs, isLast = false, mayGoOn = (): boolean => true }: SearchLimits,
): Promise<void> {
  const end = performance.now() + longestMs
  const unused = mods.unusedFiles(instanceId)
  for (const world of mostWanted(worlds)) {
    // A part of it may still be on its way.
    const cameAt = Math.max(bornAt(world), wasOpenHereLast(world) ? 0 : writtenAt(world))
    if (cameAt > Date.now() - LONGEST_COPY_MS) continue
    const jars = new Map<string, string>()
    for (const mod of modsOf(world)?.mods ?? []) {
      const isSettled = mod.isUsed !== undefined || mod.triedFor !== undefined
      const jar = isSettled ? undefined : unused.get(mod.file)
      if (jar !== undefined) jars.set(mod.id, jar)
    }
    if (jars.size === 0) continue
    const timeLeft = end - performance.now()
    const state = savedAt(world)
    const key = `${state} ${world}`
    if ((tooLong.has(key) && !isLast) || (await sizeOfPlaces(world)) / BYTES_PER_MS > timeLeft) continue
    const found = await usedIn(world, jars, { longestMs: 2 * timeLeft, mayGoOn })
    if (!mayGoOn()) return
    if (!found) tooLong.add(key)
    const noted = modsOf(world)
    if (!(found || isLast) || !noted || savedAt(world) !== state) continue
    const judged = noted.mods.map(mod => {
      if (!jars.has(mod.id)) return mod
      if (!found) return { ...mod, isUsed: false }
      return found.includes(mod.id) ? { ...mod, isUsed: true } : { ...mod, triedFor: 0 }
    })
    noteMods(world, { ...noted, mods: judged })
  }
}

/**
 * Which of these mods have left something in a world, or may have; undefined if it couldn't be read to the end. `jars` has
 * their files by their ids, and the result only ids.
 */
async function usedIn(
  world: string,
  jars: ReadonlyMap<string, string>,
  search: { since?: number; longestMs?: number; mayGoOn?: () => boolean },
): Promise<string[] | undefined> {
  const names = new Map<string, readonly string[]>()
  const nameless: string[] = []
  for (const [id, jar] of jars) {
    const owners = await ownersOfJar(jar)
    if (owners) names.set(id, owners)
    else nameless.push(id)
  }
  const players = playersIn(world, search.since ?? 0)
  const traces = { owners: [], blocks: [], classes: changedForPlayers(players) }
  const withPlayers = [...jars].flatMap(([id, jar]) =>
    hasThingsOf(players, names.get(id) ?? []) || mods.mayHaveLeft(jar, traces) ? id : [],
  )
  for (const id of withPlayers) names.delete(id)
  const seen = await modsSeenIn(world, names, search)
  return seen && [...nameless, ...withPlayers, ...seen]
}

/** By the jar and its time, because each mod may be in many worlds. */
const ownersOfJars = new Map<string, Promise<string[] | undefined>>()

/** See `ownersInWorlds`, in every spelling that worlds have. */
function ownersOfJar(jar: string): Promise<string[] | undefined> {
  const key = `${jar} ${changedAt(jar)}`
  const spelled = async () =>
    (await mods.ownersInWorlds(jar))?.flatMap(name => [name, name.replaceAll('-', '_'), plain(name)])
  const found = ownersOfJars.get(key) ?? spelled()
  ownersOfJars.set(key, found)
  return found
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
