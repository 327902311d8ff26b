/** Refuses to start a game, mostly because its worlds would lose something. All messages are for the player. */
import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { FAILURES } from '../../../../shared/failures.js'
import type { LaunchRequest } from '../../../../shared/records/launch.js'
import type { ListedMod } from '../../../../shared/records/mods.js'
import { CodedError } from '../../../util/errors.js'
import { bornAt, isForged, isNewerThan, knowsGame } from '../../instance-recovery.js'
import { worldsIn } from '../../instance-removal.js'
import * as instances from '../../instances.js'
import * as modBisect from '../../mod-bisect.js'
import * as mods from '../../mods/index.js'
import { paths } from '../../paths.js'
import * as fabric from '../install/fabric.js'
import type { LaunchSpec, PreparedLaunch } from '../types.js'
import { partOf, type Risk, type RiskKind, refuseUnknown } from './agreed-risks.js'
import {
  broughtMods,
  idsInside,
  ignoredMods,
  isAmong,
  lastGameOf,
  mayHaveWorlds,
  missingAmong,
  missingMods,
  removedMods,
  strangeMods,
} from './last-mods.js'

export const NEEDS_MODS =
  'Without your mods, your worlds would lose everything that these have added, so the game doesn’t start.'
const NAMED = 3
const LEFT_BY_GAMES = ['logs', 'options.txt']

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
 * `withoutLoader` says why there is no mod loader. Returns what is at stake.
 */
export async function refuseRisks(
  game: Pick<LaunchSpec, 'instanceId' | 'versionId' | 'version'>,
  request: LaunchRequest,
  withoutLoader: string | null,
): Promise<string[]> {
  const { instanceId } = game
  const newer = newerWorlds(game)
  const lostMods = await modRisk(instanceId, request)
  const risks = [
    // The question about lost mods says the same about another drive.
    !lostMods && folderRisk(instanceId),
    newer.length > 0 && versionRisk(game, newer),
    lostMods,
    // A search for a broken mod has already said that its games are for new worlds.
    !request.searchRound && forgeRisk(instanceId),
    !request.searchRound && (await strangeModsRisk(instanceId)),
    withoutLoader !== null && loaderRisk(instanceId, withoutLoader, newer),
  ]
  return refuseUnknown(
    instanceId,
    risks.filter(risk => risk !== false),
    request,
  )
}

/** Mods can disappear until the game reads them. */
export async function refuseMissingMods(instanceId: string, request: LaunchRequest): Promise<void> {
  const risk = await modRisk(instanceId, request)
  if (risk) refuseUnknown(instanceId, [risk], request)
}

/**
 * Whatever is missing in a folder, the launcher creates again. But if an instance that was played there has none of its
 * files, they are on a drive that isn't connected, or still on the way from a backup or another computer.
 */
function folderRisk(instanceId: string): Risk | false {
  const { name, gameDir, lastPlayed } = instances.requireInstance(instanceId)
  const isOwn = isInOwnFolder(instanceId)
  // The note about the last game is in the instance's folder, so it may have gone with its own game folder.
  const wasPlayed = isOwn
    ? lastPlayed > 0 && !knowsGame(instanceId)
    : lastGameOf(instanceId).startedAt < Number.POSITIVE_INFINITY
  if (!wasPlayed || LEFT_BY_GAMES.some(left => existsSync(join(gameDir, left)))) return false
  if (worldsIn(gameDir).length > 0) return false
  return {
    reason: `You’ve played ${name} before, but its folder is empty now: ${isOwn ? paths.instance(instanceId) : gameDir}. Your worlds and mods aren’t there. If they’re on another drive, connect it, then start the launcher again.`,
    ...stakeOf('folder', instanceId, [gameDir]),
  }
}

function isInOwnFolder(instanceId: string): boolean {
  return instances.gamePath(instanceId) === paths.instanceGame(instanceId)
}

/** Worlds from which this version would take things without a word. */
function newerWorlds({ instanceId, version }: Pick<LaunchSpec, 'instanceId' | 'version'>): string[] {
  const released = Date.parse(version.gameReleaseTime ?? '')
  return worldsIn(instances.gamePath(instanceId)).filter(world => isNewerThan(released, world))
}

function versionRisk(
  { instanceId, versionId, version }: Pick<LaunchSpec, 'instanceId' | 'versionId' | 'version'>,
  newer: readonly string[],
): Risk {
  return {
    reason: `Newer versions have saved worlds here: ${worldNames(newer)}. If you open one in ${versionId}, you can lose everything in it. Choose a newer version for them.`,
    ...stakeOf('version', instanceId, [version.chain[0] ?? versionId], newer),
  }
}

/** Worlds lose what mods have added if these are gone, switched off by the launcher, or ignored by the game's loader. */
async function modRisk(instanceId: string, { searchRound }: LaunchRequest): Promise<Risk | false> {
  if (!mayHaveWorlds(instanceId)) return false
  const { mods: listed } = await mods.list(instanceId)
  const missing = missingMods(instanceId, listed)
  const namesOf = (areOff: boolean) => [
    ...new Set(missing.filter(({ isOff }) => isOff === areOff).map(({ name }) => name)),
  ]
  const gone = namesOf(false)
  const removed = removedMods(instanceId, listed).filter(name => !gone.includes(name))
  const passedOver = await mods.passedOver(listed)
  const loaded = listed.filter(mod => !passedOver.has(mod))
  // A search for a broken mod has already said that its games are for new worlds.
  const outdated = (searchRound ? [] : missingMods(instanceId, loaded))
    .map(({ name }) => name)
    .filter(name => !missing.some(mod => mod.name === name))
  const users = someOf([...new Set([...passedOver.values()].flat())])
  const unused = searchRound ? [] : unusedMods(instanceId, listed)
  const banned = unused.filter(({ blocked }) => blocked).map(({ displayName }) => displayName)
  const ignored = unused.filter(({ blocked }) => !blocked).map(({ displayName }) => displayName)
  // A search has asked about those that it has switched off.
  const off = modBisect.searchAround(instanceId) ? [] : namesOf(true).filter(name => !banned.includes(name))
  if (gone.length + removed.length + off.length + outdated.length + unused.length === 0) return false
  const reasons = [
    gone.length > 0 &&
      `Mods that your worlds were played with are gone or were never in ${instances.modsPath(instanceId)}: ${someOf(gone)}. Install them first. If they’re on another drive, connect it. A virus scanner may also have removed them.`,
    removed.length > 0 &&
      `You’ve played with these mods, and then removed them: ${someOf(removed)}. Install them again if one of your worlds needs them.`,
    off.length > 0 &&
      `You’ve played with these mods, and now they’re off: ${someOf(off)}. Switch them on again if one of your worlds needs them.`,
    outdated.length > 0 &&
      `These mods are too new for others, so the game takes the older versions that you have, too: ${someOf(outdated)}. Switch off ${users} if one of your worlds needs the newer versions.`,
    banned.length > 0 &&
      `The launcher keeps these mods off, because they aren’t allowed on the servers: ${someOf(banned)}. Remove them if none of your worlds needs them.`,
    ignored.length > 0 &&
      `These mods aren’t made for Fabric, so they won’t be in the game: ${someOf(ignored)}. Switch them off if none of your worlds needs them.`,
    'Without these mods, your worlds lose everything that they have added.',
  ]
  return {
    reason: reasons.filter(reason => reason !== false).join(' '),
    ...stakeOf(
      'mods',
      instanceId,
      [
        ...gone,
        ...removed,
        ...off,
        ...outdated,
        ...unused.map(({ fileName, size }) => `${fileName} ${size}`),
      ],
      worldsIn(instances.gamePath(instanceId)),
      loaded,
    ),
  }
}

/** Players bring their worlds from launchers with other loaders. */
function forgeRisk(instanceId: string): Risk | false {
  const instance = instances.requireInstance(instanceId)
  if (fabric.plan(instance).foreign) return false
  const worlds = worldsIn(instance.gameDir).filter(isForged)
  if (worlds.length === 0) return false
  return {
    reason: `Forge has saved worlds here: ${worldNames(worlds)}. Its mods can’t be in this game, and these worlds lose everything that they have added.`,
    ...stakeOf('forge', instanceId, [], worlds),
  }
}

/** Many players bring only their worlds from another launcher. */
async function strangeModsRisk(instanceId: string): Promise<Risk | false> {
  const { mods: listed } = await mods.list(instanceId)
  const candidates = worldsIn(instances.gamePath(instanceId))
    .map(world => ({ world, named: strangeMods(world, listed) }))
    .filter(({ named }) => named.length > 0)
  const inside = candidates.length > 0 ? await idsInside(listed) : []
  const strange = candidates.filter(({ named }) => !isAmong(inside, named))
  if (strange.length === 0) return false
  const worlds = strange.map(({ world }) => world)
  const names = [...new Set(strange.flatMap(({ named }) => named))]
  return {
    reason: `Another launcher has played these worlds with mods that you don’t have here: ${worldNames(worlds)}. Install the mods first, such as ${someOf(names)}. Otherwise, these worlds lose everything that the mods have added.`,
    ...stakeOf('forge', instanceId, [], worlds),
  }
}

/** The launcher will never get these mods into the game, so the player decides. */
function loaderRisk(instanceId: string, reason: string, newer: readonly string[]): Risk | false {
  const worlds = worldsIn(instances.gamePath(instanceId)).filter(world => !newer.includes(world))
  if (!fabric.hasOwnMods(instanceId) || worlds.length === 0) return false
  return {
    reason: `${reason} The game runs without your mods, and your worlds lose everything that these have added.`,
    ...stakeOf('loader', instanceId, [instances.requireInstance(instanceId).version], worlds),
  }
}

/**
 * Another world can have the name of one that is gone, but not its age. The game makes new worlds, too, but none that
 * needs a mod that isn't there.
 */
function stakeOf(
  kind: RiskKind,
  instanceId: string,
  things: readonly string[],
  worlds: readonly string[] = worldsIn(instances.gamePath(instanceId)),
  present: readonly ListedMod[] = [],
): Pick<Risk, 'stake' | 'made'> {
  const { startedAt, endedAt, version } = lastGameOf(instanceId)
  // No game makes a world from which it takes everything. What another version has made can have mods.
  const isKnown =
    kind === 'mods' || (kind === 'loader' && version === instances.requireInstance(instanceId).version)
  const brought = broughtMods(instanceId)
    .filter(({ mods }) => missingAmong(mods, present).length > 0)
    .map(({ world }) => world)
  const ages = worlds.map(world => {
    const at = bornAt(world)
    const part = partOf(kind, `${basename(world)} ${at}`)
    return { part, isMade: isKnown && at > startedAt && at < endedAt && !brought.includes(world) }
  })
  return {
    stake: [...things.map(thing => partOf(kind, thing)), ...ages.map(({ part }) => part)],
    made: ages.filter(({ isMade }) => isMade).map(({ part }) => part),
  }
}

/**
 * Players bring their worlds and mods from other launchers. This one switches banned mods off, and Fabric opens worlds
 * without a word if it can't load their mods.
 */
function unusedMods(instanceId: string, listed: readonly ListedMod[]): ListedMod[] {
  const ignored = ignoredMods(instanceId, listed)
  const loaded = listed.filter(mod => mod.enabled && !ignored.includes(mod)).map(({ modId }) => modId)
  return listed
    .filter(mod => mod.addsContent && (mod.blocked || ignored.includes(mod)))
    .filter(({ modId }) => !modId || !loaded.includes(modId))
}

/** Java and the loader can take minutes to install, and the player may choose another version meanwhile. */
export function refuseOtherVersion({ instance: { id, version } }: Pick<PreparedLaunch, 'instance'>): void {
  if (instances.get(id)?.version !== version) throw new Error(fabric.OTHER_VERSION)
}

function worldNames(worlds: readonly string[]): string {
  return someOf(worlds.map(world => `“${basename(world)}”`))
}

export function someOf(names: readonly string[]): string {
  const more = names.length - NAMED
  return names.slice(0, NAMED).join(', ') + (more > 0 ? ` and ${more} more` : '')
}
