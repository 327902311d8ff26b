/** Refuses to start a game, mostly because its worlds would lose something. All messages are for the player. */
import { FAILURES } from '../../../../shared/failures.js'
import type { LaunchRequest } from '../../../../shared/records/launch.js'
import { CodedError } from '../../../util/errors.js'
import { worldsIn } from '../../instance-removal.js'
import * as instances from '../../instances.js'
import * as modBisect from '../../mod-bisect.js'
import * as mods from '../../mods/index.js'
import * as fabric from '../install/fabric.js'
import type { LaunchSpec, PreparedLaunch } from '../types.js'
import { type GameMods, modsInGame } from '../worlds/game-mods.js'
import { worldsNeeding } from '../worlds/needed-mods.js'
import { type KnownRisks, refuseUnknown } from '../worlds/risks/agreed.js'
import { folderRisk, isInOwnFolder } from '../worlds/risks/folder.js'
import { forgeRisk, loaderRisk, modRisks, searchRisk } from '../worlds/risks/mods.js'
import { playerRisk, returnRisk } from '../worlds/risks/player.js'
import { itemRisk, newerWorlds, upgradeRisk, versionRisk } from '../worlds/risks/version.js'

export const NEEDS_MODS =
  'Without your mods, your worlds would lose everything that these have added, so the game doesn’t start.'

/** When the search began that the last question was about. */
let askedSearch: number | undefined

/**
 * A search for a broken mod has switched off some mods. If worlds could need one of them, the player is asked at every
 * start, and otherwise only once.
 */
export function refuseHalfTheMods(instanceId: string, { searchRound }: LaunchRequest): void {
  const search = modBisect.searchAround(instanceId)
  if (!search) return
  const { startedAt, instanceName, risksWorlds, isKnown } = search
  if (searchRound) {
    if (askedSearch === startedAt && !isKnown) modBisect.noteKnown()
    return
  }
  if (isKnown && !risksWorlds) return
  askedSearch = startedAt
  const loss = risksWorlds
    ? 'Worlds that you open now lose what these mods have added.'
    : 'They don’t seem to add anything to worlds. You won’t be asked again during this search.'
  throw new CodedError(
    FAILURES.search,
    `You’re looking for a broken mod in ${instanceName}, so some of your mods are off. ${loss}`,
  )
}

/** Worlds that have just come from another launcher have no list of their mods yet, so nobody would miss late ones. */
export function refuseArrivingMods(instanceId: string): void {
  if (!mods.areArriving(instanceId) || worldsNeeding(instanceId, []).length === 0) return
  throw new Error(
    'Your mods are still being installed, and the game would start without them. Press Play again once they’re there.',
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

/**
 * Call it before anything is installed, because that belongs on the drive that is missing. A folder of the
 * player's choice gets only mods, so that is asked about with everything else.
 */
export function refuseEmptyFolder(instanceId: string, request: LaunchRequest): void {
  const risk = isInOwnFolder(instanceId) && folderRisk(instanceId)
  if (risk) refuseUnknown(instanceId, [risk], request)
}

/**
 * Asks about everything that the player's worlds could lose in this game at once, because one answer counts for all.
 * `withoutLoader` says why there is no mod loader.
 */
export async function refuseRisks(
  game: Pick<LaunchSpec, 'instanceId' | 'versionId' | 'version'>,
  inGame: GameMods,
  request: LaunchRequest,
  withoutLoader: string | null,
): Promise<KnownRisks> {
  const { instanceId } = game
  const newer = newerWorlds(game)
  const lostMods = await modRisks(instanceId, inGame, request)
  const worlds = worldsIn(instances.gamePath(instanceId))
  const risks = [
    // The question about lost mods says the same about another drive.
    lostMods.length === 0 && folderRisk(instanceId),
    newer.length > 0 ? versionRisk(game, newer) : upgradeRisk(instanceId),
    ...lostMods,
    // A search for a broken mod says that its games are for new worlds.
    request.searchRound ? await searchRisk(instanceId, inGame) : forgeRisk(instanceId, inGame),
    playerRisk(worlds),
    returnRisk(worlds),
    await itemRisk(instanceId, inGame),
    withoutLoader !== null && loaderRisk(instanceId, inGame, withoutLoader, newer),
  ]
  return refuseUnknown(
    instanceId,
    risks.filter(risk => risk !== false),
    request,
  )
}

/** Mods can disappear until the game reads them. */
export async function refuseMissingMods(instanceId: string, request: LaunchRequest): Promise<void> {
  refuseUnknown(instanceId, await modRisks(instanceId, await modsInGame(instanceId), request), request)
}

/** Java and the loader can take minutes to install, and the player may choose another version meanwhile. */
export function refuseOtherVersion({ instance: { id, version } }: Pick<PreparedLaunch, 'instance'>): void {
  if (instances.get(id)?.version !== version) throw new Error(fabric.OTHER_VERSION)
}
