/** Knows which mods the next game will have, and which of the instance's mods it won't. */
import type { ListedMod, ModLoaderId } from '../../../../shared/records/mods.js'
import { areWorldsNoted } from '../../instance-recovery.js'
import * as instances from '../../instances.js'
import * as mods from '../../mods/index.js'
import type { PassedOver } from '../../mods/passed-over.js'
import * as fabric from '../install/fabric.js'
import type { NeededMod, WorldMods } from './mod-list.js'

const OTHER_LOADERS: ReadonlySet<ModLoaderId> = new Set(['forge', 'neoforge', 'quilt'])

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
  /** Under which names their blocks are in worlds, as far as their jars tell. */
  blockOwners(): Promise<readonly string[]>
  removedFiles(): ReturnType<typeof mods.removedFiles>
}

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
  const parts = once(() => partsOf(loaded))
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
    idsInside: once(async () => (await parts()).flatMap(({ ids }) => ids)),
    blockOwners: once(async () => (await parts()).flatMap(({ blockOwners }) => blockOwners)),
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

async function partsOf(loaded: readonly ListedMod[]): Promise<mods.ModPart[]> {
  const parts = await Promise.all(loaded.map(({ file }) => (file ? mods.readParts(file) : [])))
  return parts.flat()
}

/** All ids under which other mods, and worlds, may know this one. */
export function idsOf({ modId, provides = [] }: ListedMod): string[] {
  return modId ? [modId, ...provides] : provides
}

/** What worlds that are opened in this game will need. */
export function contentOf({ gameVersion, loaded }: GameMods): WorldMods {
  return {
    gameVersion,
    mods: loaded.filter(({ addsContent }) => addsContent).flatMap(needOf),
  }
}

/** The mods whose jars don't tell that they add anything to worlds, for `noteSeenMods`. */
export function otherMods({ gameVersion, loaded }: GameMods): WorldMods {
  return { gameVersion, mods: loaded.filter(({ addsContent }) => !addsContent).flatMap(needOf) }
}

function needOf({ modId, displayName, version, baseName }: ListedMod): NeededMod[] {
  return modId ? [{ id: modId, name: displayName, version: version ?? '', file: baseName }] : []
}
