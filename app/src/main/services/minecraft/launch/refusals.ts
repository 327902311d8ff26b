/** Refuses to start a game, mostly because its worlds would lose something. All messages are for the player. */
import { basename } from 'node:path'
import { FAILURES } from '../../../../shared/failures.js'
import type { LaunchRequest } from '../../../../shared/records/launch.js'
import { CodedError } from '../../../util/errors.js'
import { versionOfWorld } from '../../instance-recovery.js'
import { worldsIn } from '../../instance-removal.js'
import * as instances from '../../instances.js'
import * as modBisect from '../../mod-bisect.js'
import * as fabric from '../install/fabric.js'
import type { PreparedLaunch } from '../types.js'
import { missingMods } from './last-mods.js'

export const NEEDS_MODS =
  'Without your mods, your worlds would lose everything that these have added, so the game doesn’t start.'
/** The release of 1.9, the first version that notes in each world who has saved it, and reads these notes. */
const FIRST_CAREFUL_GAME = Date.parse('2016-02-29')
const NAMED = 3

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

/** Later versions ask the player themselves before they open a newer world. */
export function refuseNewerWorlds(
  { instanceId, versionId, plan }: PreparedLaunch,
  request: LaunchRequest,
): void {
  if (request.risksWorlds || !(Date.parse(plan.version.releaseTime ?? '') < FIRST_CAREFUL_GAME)) return
  const newer = worldsIn(instances.gamePath(instanceId)).filter(world => versionOfWorld(world))
  if (newer.length === 0) return
  const names = someOf(newer.map(world => `“${basename(world)}”`))
  throw new CodedError(
    FAILURES.worlds,
    `Newer versions have saved worlds here: ${names}. If you open one in ${versionId}, everything in it is lost. Choose a newer version for them.`,
  )
}

export async function refuseMissingMods(instanceId: string, { risksWorlds }: LaunchRequest): Promise<void> {
  if (risksWorlds || worldsIn(instances.gamePath(instanceId)).length === 0) return
  const names = await missingMods(instanceId)
  if (names.length === 0) return
  throw new CodedError(
    FAILURES.worlds,
    `Mods of your last game are gone from ${instances.modsPath(instanceId)}: ${someOf(names)}. If they’re on another drive, connect it first. A virus scanner may also have removed them. Without them, your worlds lose everything that they have added.`,
  )
}

/** Java and the loader can take minutes to install, and the player may choose another version meanwhile. */
export function refuseOtherVersion({ instance: { id, version } }: PreparedLaunch): void {
  if (instances.get(id)?.version !== version) throw new Error(fabric.OTHER_VERSION)
}

function someOf(names: readonly string[]): string {
  const more = names.length - NAMED
  return names.slice(0, NAMED).join(', ') + (more > 0 ? ` and ${more} more` : '')
}
