/** Refuses to start a game, mostly because its worlds would lose something. All messages are for the player. */
import { basename } from 'node:path'
import { FAILURES } from '../../../../shared/failures.js'
import type { LaunchRequest } from '../../../../shared/records/launch.js'
import type { ListedMod, ModLoaderId } from '../../../../shared/records/mods.js'
import { CodedError } from '../../../util/errors.js'
import { versionOfWorld } from '../../instance-recovery.js'
import { worldsIn } from '../../instance-removal.js'
import * as instances from '../../instances.js'
import * as modBisect from '../../mod-bisect.js'
import * as mods from '../../mods/index.js'
import * as fabric from '../install/fabric.js'
import type { PreparedLaunch } from '../types.js'
import { mayHaveWorlds, missingMods } from './last-mods.js'

export const NEEDS_MODS =
  'Without your mods, your worlds would lose everything that these have added, so the game doesn’t start.'
/** The release of 1.9, the first version that notes in each world who has saved it, and reads these notes. */
const FIRST_CAREFUL_GAME = Date.parse('2016-02-29')
const NAMED = 3
const OTHER_LOADERS: ReadonlySet<ModLoaderId> = new Set(['forge', 'neoforge', 'quilt'])

/** A search for a broken mod has switched off mods that the player's worlds need. */
export function refuseHalfTheMods(instanceId: string, { searchRound }: LaunchRequest): void {
  const search = searchRound ? null : modBisect.searchAround(instanceId)
  if (!search) return
  throw new CodedError(
    FAILURES.search,
    `You’re looking for a broken mod in ${search.instanceName}, so some of your mods are off. Worlds that you open now lose what these mods have added.`,
  )
}

/** Another program can keep the mods of a search that has ended from getting their names back. */
export function refuseLostMods(instanceId: string): void {
  const names = modBisect.switchLostOn(instanceId)
  const lost = fabric.lostMods(instanceId)
  if (lost.length > 0) {
    throw new Error(
      `These mods are links to files that aren’t there: ${lost.join(', ')}. ${NEEDS_MODS} Connect their drive, or remove them.`,
    )
  }
  if (names.length === 0) return
  throw new Error(
    `A search for a broken mod has switched these off, and they can’t be switched on again: ${names.join(', ')}. ${NEEDS_MODS} Close programs that use your mods folder, then try again.`,
  )
}

/** Everything that the player's worlds could lose in this game, in one question, because one answer counts for all. */
export async function refuseRisks(prepared: PreparedLaunch, request: LaunchRequest): Promise<void> {
  if (request.risksWorlds) return
  refuse([...versionRisks(prepared), ...(await modRisks(prepared.instanceId, request))])
}

/** Mods can disappear until the game reads them. */
export async function refuseMissingMods(instanceId: string, request: LaunchRequest): Promise<void> {
  if (!request.risksWorlds) refuse(await modRisks(instanceId, request))
}

function refuse(risks: readonly string[]): void {
  if (risks.length > 0) throw new CodedError(FAILURES.worlds, risks.join(' '))
}

/** Later versions ask the player themselves before they open a newer world. */
function versionRisks({ instanceId, versionId, plan }: PreparedLaunch): string[] {
  if (!(Date.parse(plan.version.gameReleaseTime ?? '') < FIRST_CAREFUL_GAME)) return []
  const newer = worldsIn(instances.gamePath(instanceId)).filter(world => versionOfWorld(world))
  if (newer.length === 0) return []
  const names = someOf(newer.map(world => `“${basename(world)}”`))
  return [
    `Newer versions have saved worlds here: ${names}. If you open one in ${versionId}, everything in it is lost. Choose a newer version for them.`,
  ]
}

/** Worlds lose what mods have added if these are gone, switched off by the launcher, or ignored by the game's loader. */
async function modRisks(instanceId: string, { searchRound }: LaunchRequest): Promise<string[]> {
  if (!mayHaveWorlds(instanceId)) return []
  const gone = await missingMods(instanceId)
  // A search for a broken mod has already said that its games are for new worlds.
  const unused = searchRound ? [] : await unusedMods(instanceId)
  const banned = unused.filter(({ blocked }) => blocked).map(({ displayName }) => displayName)
  const ignored = unused.filter(({ blocked }) => !blocked).map(({ displayName }) => displayName)
  if (gone.length + unused.length === 0) return []
  const reasons = [
    gone.length > 0 &&
      `Mods of your last game are gone from ${instances.modsPath(instanceId)}: ${someOf(gone)}. If they’re on another drive, connect it first. A virus scanner may also have removed them. If you play without them, you won’t be asked again.`,
    banned.length > 0 &&
      `The launcher keeps these mods off, because they aren’t allowed on the servers: ${someOf(banned)}. Remove them if none of your worlds needs them.`,
    ignored.length > 0 &&
      `These mods aren’t made for Fabric, so they won’t be in the game: ${someOf(ignored)}. Switch them off if none of your worlds needs them.`,
    'Without these mods, your worlds lose everything that they have added.',
  ]
  return reasons.filter(reason => reason !== false)
}

/**
 * Players bring their worlds and mods from other launchers. This one switches banned mods off, and Fabric opens worlds
 * without a word if it can't load their mods.
 */
async function unusedMods(instanceId: string): Promise<ListedMod[]> {
  const { mods: listed } = await mods.list(instanceId)
  const isFabric = !fabric.plan(instances.requireInstance(instanceId)).foreign
  const isIgnored = ({ enabled, loader }: ListedMod) => enabled && isFabric && OTHER_LOADERS.has(loader)
  const loaded = listed.filter(mod => mod.enabled && !isIgnored(mod)).map(({ modId }) => modId)
  return listed
    .filter(mod => mod.addsContent && (mod.blocked || isIgnored(mod)))
    .filter(({ modId }) => !modId || !loaded.includes(modId))
}

/** Java and the loader can take minutes to install, and the player may choose another version meanwhile. */
export function refuseOtherVersion({ instance: { id, version } }: Pick<PreparedLaunch, 'instance'>): void {
  if (instances.get(id)?.version !== version) throw new Error(fabric.OTHER_VERSION)
}

function someOf(names: readonly string[]): string {
  const more = names.length - NAMED
  return names.slice(0, NAMED).join(', ') + (more > 0 ? ` and ${more} more` : '')
}
