/**
 * Knows which mods the next game will have, and what worlds need that isn't among them: it may be on a drive that isn't
 * connected, a virus scanner may have taken it for malware, or the player has brought a world from another folder. The
 * game would open these worlds all the same, and they would lose what the mods have added.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ListedMod, ModLoaderId } from '../../../../shared/records/mods.js'
import { memberOf, numberOf } from '../../../util/json.js'
import { modFilesPlayedIn } from '../../instance-recovery.js'
import { worldsIn } from '../../instance-removal.js'
import * as instances from '../../instances.js'
import * as mods from '../../mods/index.js'
import type { PassedOver } from '../../mods/passed-over.js'
import { compareVersions } from '../../mods/version-ranges.js'
import {
  isForged,
  isPlain,
  markOf,
  modsNamedBy,
  savedAt,
  wasOpenSince,
  wasSavedHere,
} from '../../world-data.js'
import * as fabric from '../install/fabric.js'
import type { GameWorlds, NotedGame } from './launch-notes.js'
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
  /** Those that the loader could read. */
  listed: readonly ListedMod[]
  loaded: readonly ListedMod[]
  /** The loader leaves them out without a word, because they're made for another one. */
  ignored: readonly ListedMod[]
  passedOver: PassedOver
  /** Releases for other versions of the game, where there's one for this version. */
  forOthers: readonly ListedMod[]
  /** Those that are off and have come since the last game. */
  untried: readonly ListedMod[]
  /** The names of mods that the player has chosen, and that were never installed. */
  neverArrived: readonly string[]
  /** The ids of all mods inside the jars of those that are loaded. */
  idsInside(): Promise<readonly string[]>
  removedFiles(): ReturnType<typeof mods.removedFiles>
}

/** Why a mod isn't in the game. The worlds of other launchers only give the ids of some of their mods. */
export type Lack =
  'gone' | 'never' | 'removed' | 'off' | 'older' | 'unfit' | 'outdated' | 'banned' | 'ignored' | 'strange'

export interface MissingMod {
  /** For the player. */
  name: string
  lack: Lack
}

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
  const before = modFilesPlayedIn(instance.gameDir, players)
  const isHere = (name: string) =>
    listed.some(({ displayName, baseName }) => displayName === name || baseName === name)
  return {
    gameVersion: instance.version,
    listed,
    loaded,
    ignored,
    passedOver,
    forOthers: [...forOthers],
    untried: listed.filter(
      ({ enabled, blocked, baseName }) => !enabled && !blocked && before?.includes(baseName) === false,
    ),
    neverArrived: mods.neverArrived(instanceId).filter(name => !isHere(name)),
    // Both take time, and mostly nobody needs them.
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
    mods: loaded.flatMap(({ modId, displayName, version, baseName, addsContent }) =>
      modId && addsContent ? [{ id: modId, name: displayName, version: version ?? '', file: baseName }] : [],
    ),
  }
}

/**
 * What worlds may need that have come since the last game. Whoever has brought them with their mods may have switched some
 * off already.
 */
function broughtWith(game: GameMods): NotedMods {
  const ids = game.loaded.map(({ modId }) => modId)
  const off = game.untried.filter(({ modId }) => !ids.includes(modId))
  return { ...contentOf({ ...game, loaded: [...game.loaded, ...off] }), savedAt: 0 }
}

/** The mods that this world would miss in this game. */
export async function missingIn(world: string, game: GameMods): Promise<MissingMod[]> {
  const noted = modsOf(world) ?? broughtWith(game)
  if (noted.savedAt === 0 && isPlain(world)) return []
  const missing = await missingOf(noted, game)
  const ignored = noted.savedAt === 0 ? neverLoaded(game) : []
  const ids = noted.mods.map(({ id }) => plain(id))
  // Another launcher may have had the world since, and leaves the list as it is.
  const isOurs = noted.savedAt > 0 && noted.savedAt === savedAt(world)
  const strange = isOurs ? [] : await strangeMods(world, game)
  return [...missing, ...ignored, ...strange.filter(({ name }) => !ids.includes(plain(name)))]
}

/** The mods of this list that the game doesn't have, or only in an older version, which doesn't know everything. */
async function missingOf({ gameVersion, mods, savedAt }: NotedMods, game: GameMods): Promise<MissingMod[]> {
  const all = [...game.listed, ...game.forOthers]
  const missing = mods.flatMap(mod => {
    // Releases for other versions of the game are often numbered anew.
    const isComparable =
      gameVersion === game.gameVersion ||
      all.some(({ modId, version }) => modId === mod.id && version === mod.version)
    const isEnough = ({ modId, version }: ListedMod) =>
      !(isComparable && modId === mod.id && mod.version && version) ||
      compareVersions(version, mod.version) >= 0
    const same = game.listed.filter(other => isSame(other, mod))
    const loaded = same.filter(other => game.loaded.includes(other))
    if (loaded.some(isEnough)) return []
    const isOlder = loaded.length > 0
    const name = isOlder ? `${mod.name} ${mod.version}` : mod.name
    const other = same.find(isEnough)
    const isForOthers = game.forOthers.some(other => isSame(other, mod) && isEnough(other))
    const reason = isForOthers ? 'unfit' : isRemoved(mod, savedAt, game) ? 'removed' : 'gone'
    const unused = other ? whyUnused(other, game) : reason
    // Otherwise, the player may get the newer one back.
    const lack: Lack = isOlder && unused === 'removed' ? 'older' : unused
    return { id: mod.id, isOlder, name, lack }
  })
  const inside = missing.some(({ isOlder }) => !isOlder) ? await game.idsInside() : []
  return missing.filter(({ id, isOlder }) => isOlder || !inside.includes(id))
}

function isSame({ modId, provides, baseName }: ListedMod, { id, file }: NeededMod): boolean {
  // Another program may be busy with the jar.
  if (modId === undefined) return baseName === file
  return modId === id || provides?.includes(id) === true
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
 * without a word if it can't load their mods. Others have never arrived.
 */
function neverLoaded(game: GameMods): MissingMod[] {
  const loaded = game.loaded.map(({ modId }) => modId)
  const unloaded = game.listed
    .filter(mod => mod.addsContent && (mod.blocked || game.ignored.includes(mod)))
    .filter(({ modId }) => !modId || !loaded.includes(modId))
    .map(mod => ({ name: mod.displayName, lack: whyUnused(mod, game) }))
  return [...unloaded, ...game.neverArrived.map(name => ({ name, lack: 'never' as const }))]
}

/** The mods that a world from another launcher names and that aren't here. */
export async function strangeMods(world: string, game: GameMods): Promise<MissingMod[]> {
  const named = new Set(isForged(world) ? [] : modsNamedBy(world))
  if (named.size === 0) return []
  const ids = game.loaded.flatMap(({ modId, provides = [] }) => [modId ?? '', ...provides])
  const present = new Set([...ids, ...(await game.idsInside())].map(plain))
  return [...named].filter(name => !present.has(plain(name))).map(name => ({ name, lack: 'strange' }))
}

function plain(id: string): string {
  return id.toLowerCase().replaceAll(/[_-]/g, '')
}

/**
 * Call it when a game starts. Worlds without a list get one, because some of their mods may be gone before the player
 * opens them here for the first time.
 */
export async function noteBroughtWorlds(instanceId: string, inGame: GameMods): Promise<void> {
  const brought = broughtWith(inGame)
  for (const world of worldsIn(instances.gamePath(instanceId))) {
    if (!modsOf(world)) noteMods(world, brought)
    // There can be hundreds.
    await nextTurn()
  }
}

/**
 * The worlds that this game has opened so far need its mods from now on, and no others: it has only opened them without
 * those because the player wanted that. Nobody has asked about worlds that have arrived since it started.
 */
export function noteOpenWorlds(game: GameWorlds & Pick<NotedGame, 'folder' | 'startedAt'>): void {
  const { folder, startedAt, isRound } = game
  const played = readWorldMods(game.mods)
  if (folder === undefined || !played) return
  for (const world of worldsIn(folder)) {
    const before = savedBefore(game, world)
    const saved = savedAt(world)
    if (before === undefined ? !wasOpenSince(startedAt, world) : saved === before) continue
    const noted = modsOf(world)
    // A friend's list may have come with the world.
    if (noted?.savedAt === saved) continue
    const isReplaced = wasReplaced(game, world)
    const kept = before === undefined || isRound || isReplaced ? (noted?.mods ?? []) : []
    const others = kept.filter(({ id }) => !played.mods.some(mod => mod.id === id))
    const next = isRound && noted ? noted : { ...played, mods: [...played.mods, ...others] }
    // Until the time is that of the world, each start also looks for mods that only the world itself names.
    noteMods(world, { ...next, savedAt: isReplaced ? (noted?.savedAt ?? 0) : saved })
  }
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
