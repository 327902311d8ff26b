/** Finds out what the player’s worlds could lose in the next game, and tells it in words for the player. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { LaunchRequest } from '../../../../shared/records/launch.js'
import { gameOf } from '../../../../shared/version-name.js'
import { bornAt } from '../../../util/file-times.js'
import * as accounts from '../../accounts/index.js'
import { foreignVersion, knowsGame, missedWorlds, wasPlayedIn } from '../../instance-recovery.js'
import { worldsIn } from '../../instance-removal.js'
import * as instances from '../../instances.js'
import * as modBisect from '../../mod-bisect.js'
import * as mods from '../../mods/index.js'
import { compareVersions } from '../../mods/version-ranges.js'
import { paths } from '../../paths.js'
import {
  ASKING_SINCE,
  isCopyOf,
  isForged,
  isHardlyPlayed,
  isNewerThan,
  isPlain,
  lastPlayerOf,
  markOf,
  mostWanted,
  nameOfWorld,
  savedAt,
  ticksOf,
  versionOfWorld,
  wasPlayedAfter,
} from '../../world-data.js'
import * as fabric from '../install/fabric.js'
import type { LaunchSpec } from '../types.js'
import { AFTER_LOOK, partOf, type Risk, type RiskKind } from './agreed-risks.js'
import { contentOf, type GameMods } from './game-mods.js'
import { hasThingsOfMods, type Lack, mayHaveMods, missingIn, needsOf } from './needed-mods.js'
import { stillNeedsNewer } from './played-worlds.js'
import { hasOtherThings, hasThings } from './player-items.js'
import { modsOf } from './world-mods.js'

const NAMED = 3
/** Whoever doesn't find a world among the names takes it for safe. */
const WORLDS_NAMED = 6
const ABANDONED_MS = 60 * 24 * 60 * 60 * 1000
const TWO_WEEKS_MS = 14 * 24 * 60 * 60 * 1000
const TICKS_PER_HOUR = 60 * 60 * 20
/**
 * Players on a server go on without these for weeks: a mod isn't ready for a new version yet, or was only in an old world. They
 * are reminded, and told once they open the world.
 */
const LONG_MISSED: readonly Lack[] = ['removed', 'off', 'strange']
const LEFT_BY_GAMES = ['logs', 'options.txt']

/** Since these versions, the game saves items, or their enchantments, in another way. */
const NEW_ITEMS = ['1.20.5', '1.21.5']

/** Why mods aren't in the game, and what the player can do. */
const LACKS: Record<
  Lack,
  (names: string, instanceId: string, inGame: GameMods, canGoBack: boolean) => string
> = {
  gone: (names, instanceId) =>
    `You don’t have these: ${names}. Install them first, or connect their drive. A virus scanner may have removed them from ${instances.modsPath(instanceId)}.`,
  never: names => `You’ve chosen these, but they were never installed: ${names}. Install them first.`,
  misplaced: (names, instanceId) =>
    `These lie in a folder or an archive, where the game doesn’t look: ${names}. Put the mods themselves into ${instances.modsPath(instanceId)} first.`,
  removed: (names, instanceId) =>
    `You’ve removed these: ${names}. If you want them back, drop their files onto the Mods page. Each is still in a folder of its own in ${mods.trashFolder(instanceId)}.`,
  // Nobody has read the whole of these worlds.
  strange: names =>
    `You don’t have these: ${names}. Install them first, and all others with which these worlds were played.`,
  forged: names => `The mods of ${names} can’t be in this game.`,
  off: (names, _, { gameVersion }, canGoBack) =>
    `These are off: ${names}. Switch them on first. ${canGoBack ? `If they can’t run in ${gameVersion}, choose the version that you played before.` : 'If they don’t work, install other releases.'}`,
  older: names => `You have older versions now than these: ${names}.`,
  unfit: (names, _, { gameVersion }, canGoBack) =>
    `These can’t run in ${gameVersion}, so the game takes the older versions that you have, too: ${names}. Install newer ones first${canGoBack ? ', or choose the version that you played before' : ''}.`,
  outdated: (names, _, { passedOver }) =>
    `These are too new for other mods, so the game takes the older versions that you have, too: ${names}. Switch off ${someOf([...new Set([...passedOver.values()].flat())])} first.`,
  banned: names =>
    `The launcher keeps these off, because they aren’t allowed on the servers: ${names}. Remove them if none of your worlds needs them.`,
  ignored: names =>
    `These aren’t made for Fabric, so the game leaves them out: ${names}. Install their releases for Fabric, or switch them off if none of your worlds needs them.`,
}

const LOSSES = {
  brought: 'everything that some mods may have added',
  older: 'what only newer versions of your mods have added',
  mods: 'everything that some mods have added',
}

/**
 * Whatever is missing in a folder, the launcher creates again. But if an instance that was played there has none of its
 * files, they are on a drive that isn't connected, or still on the way from a backup or another computer.
 */
export function folderRisk(instanceId: string): Risk | false {
  const { name, gameDir, gameDirOverride, lastPlayed, sharesWith } = instances.requireInstance(instanceId)
  const stake = stakeOf('folder', [gameDir], [])
  const isOwn = isInOwnFolder(instanceId)
  // The note about the last game is in the instance's folder, so it may have gone with its own game folder.
  const wasPlayed = isOwn
    ? lastPlayed > 0 && !knowsGame(instanceId)
    : wasPlayedIn(gameDir, [instanceId, ...sharesWith])
  if (worldsIn(gameDir).length > 0) return false
  if (wasPlayed && !LEFT_BY_GAMES.some(left => existsSync(join(gameDir, left)))) {
    return {
      reason: `You’ve played ${name} before, but its folder is empty now: ${isOwn ? paths.instance(instanceId) : gameDir}. Your worlds and mods aren’t there. If they’re on another drive, connect it, then start the launcher again.`,
      stake,
    }
  }
  const missed = missedWorlds(instanceId, gameDir)
  if (missed === undefined) return false
  const saves = paths.real(join(missed, 'saves'))
  const isBySetting = !gameDirOverride && [paths.sharedGame, paths.instanceGame(instanceId)].includes(missed)
  const advice = isBySetting
    ? 'To play in them, change “A folder for each instance” back in the settings.'
    : `To play in them, copy them into ${join(gameDir, 'saves')}.`
  const reason =
    missed === gameDir
      ? `When you played ${name} last, there were worlds in ${saves}. Now there are none. If they’re on another drive, connect it first.`
      : `${name} runs in another folder now, without your worlds. They’re all still in ${saves}. ${advice}`
  return { reason, stake }
}

export function isInOwnFolder(instanceId: string): boolean {
  return instances.gamePath(instanceId) === paths.instanceGame(instanceId)
}

/** Worlds from which this version would take things without a word. */
export function newerWorlds({ instanceId, version }: Pick<LaunchSpec, 'instanceId' | 'version'>): string[] {
  const released = Date.parse(version.gameReleaseTime ?? '')
  const { version: here } = instances.requireInstance(instanceId)
  return worldsIn(instances.gamePath(instanceId)).filter(
    world => isNewerThan(released, world) || (released < ASKING_SINCE && stillNeedsNewer(here, world)),
  )
}

export function versionRisk(
  { versionId, version }: Pick<LaunchSpec, 'versionId' | 'version'>,
  newer: readonly string[],
): Risk {
  const game = gameOf(versionId)
  const [played, ...others] = new Set(newer.map(versionOfWorld))
  // In a newer one still, they couldn't go back.
  const theirs = played && others.length === 0 ? played : 'the version that you played before'
  return {
    reason: `Newer versions have saved worlds here: ${worldNames(newer)}. If you open one in ${game}, you can lose everything in it. Choose ${theirs} for them.`,
    stake: stakeOf('version', [version.chain[0] ?? versionId, ...newer.map(worthOf)], []),
    reminder: `If you open ${worldNames(newer)} in ${game}, you can lose everything in it.`,
  }
}

/** Changes after about 3, 15 and 63 hours: whoever has agreed to risk a new world may not want to risk that any more. */
function worthOf(world: string): string {
  const hours = (ticksOf(world) ?? 0) / TICKS_PER_HOUR
  return `${markOf(world)} ${Math.floor(Math.log2(hours + 1) / 2)}`
}

export function upgradeRisk(instanceId: string): Risk | false {
  const instance = instances.requireInstance(instanceId)
  const { name, version, gameDir } = instance
  const played = foreignVersion(instance)
  const worlds = played && played !== version ? worldsIn(gameDir) : []
  if (!played || worlds.length === 0) return false
  return {
    reason: `You’ve played in ${played} here, and ${name} has ${version} now. Choose ${played} for ${worldNames(worlds)}: a world that you open in a newer version can’t go back to an older one.`,
    stake: stakeOf('version', [version], worlds),
    // Nothing in them is lost.
    isMinor: true,
  }
}

/** Worlds lose what mods have added if these aren't in the game. */
export async function modRisks(
  instanceId: string,
  inGame: GameMods,
  { searchRound }: LaunchRequest,
): Promise<Risk[]> {
  // There's another question about a round of a search for a broken mod, and the search itself names the mods that are off.
  const isKnown = (lack: Lack) =>
    searchRound ? lack !== 'gone' : lack === 'off' && modBisect.searchAround(instanceId) !== null
  const worlds = await Promise.all(
    openableWorlds(instanceId, inGame).map(async world => {
      const missing = await missingIn(world, inGame)
      // Nobody knows whether it was ever open with the mods that lay beside it.
      const isBrought = !modsOf(world)?.savedAt
      return missing
        .filter(({ lack }) => !isKnown(lack))
        .map(mod => ({ ...mod, world, loss: lossOf(mod.lack, isBrought) }))
    }),
  )
  const risks = (['mods', 'older', 'brought'] as const).map(loss => {
    const lost = worlds.flat().filter(mod => mod.loss === loss)
    const canGoBack = lost.every(({ world }) => {
      const played = versionOfWorld(world)
      return played === undefined || compareVersions(played, inGame.gameVersion) < 0
    })
    const reasons = (Object.keys(LACKS) as Lack[]).flatMap(lack => {
      const names = lost.filter(mod => mod.lack === lack).map(({ name }) => name)
      return names.length > 0 ? LACKS[lack](someOf([...new Set(names)]), instanceId, inGame, canGoBack) : []
    })
    const atStake = [...new Set(lost.map(({ world }) => world))]
    const whatIsLost = `If you open ${theseOf(instanceId, atStake)} now, ${LOSSES[loss]} there is lost.`
    const isDecided = lost.every(({ lack, wasMissed }) => LONG_MISSED.includes(lack) || wasMissed)
    const isSmall = loss !== 'mods' || isDecided || atStake.every(isMinor)
    // Most worlds from other launchers have nothing of the mods that lay beside them.
    const isSure = (world: string) => loss !== 'brought' || modsOf(world)?.hasTraces !== false
    const wanted = atStake.filter(isWanted)
    // Players visit their old worlds again after months.
    const isLasting = wanted.length > 0 || atStake.some(world => isSure(world) && !isHardlyPlayed(world))
    const names = [...new Set(lost.map(({ name }) => name))]
    // Whoever has removed them themselves isn't surprised, and is asked on the next day.
    const wasOpen = lost.some(({ wasMissed, lack }) => wasMissed && lack !== 'removed')
    return {
      isMinor: isSmall,
      reason: `${whatIsLost} ${reasons.join(' ')}`,
      ...(loss !== 'older' && isLasting && { reminder: wanted.some(isSure) ? whatIsLost : '' }),
      stake: [
        ...stakeOf(loss === 'older' ? 'older' : 'mods', wasOpen ? [...names, AFTER_LOOK] : names, atStake),
        // In another version, the mods may be able to run.
        ...(atStake.every(isMinor) ? [] : stakeOf('game', [inGame.gameVersion], [])),
      ],
    }
  })
  return risks.filter(({ stake }) => stake.length > 0)
}

/**
 * The game itself warns before it opens much newer worlds. Nobody plays them in such an old version, unless they have only had
 * a look at them in the newer one.
 */
function openableWorlds(instanceId: string, { gameVersion }: GameMods): string[] {
  const isBack = (world: string) => modsOf(world)?.mods.some(({ missedSince }) => missedSince !== undefined)
  return worldsIn(instances.gamePath(instanceId)).filter(
    world => !wasPlayedAfter(gameVersion, world) || isBack(world),
  )
}

/** Whoever looks for a broken mod thinks first of the world in which the game has crashed. */
export async function searchRisk(instanceId: string, inGame: GameMods): Promise<Risk | false> {
  const search = modBisect.searchAround(instanceId)
  if (!search) return false
  const all = openableWorlds(instanceId, inGame)
  const own = all.filter(world => bornAt(world) < search.startedAt)
  // Players make others for the rounds, as they're told, and may like one of these.
  const others = all.filter(
    world => !own.includes(world) && !isHardlyPlayed(world) && !own.some(other => isCopyOf(other, world)),
  )
  const worlds: string[] = []
  for (const world of [...own, ...others]) {
    if ((await missingIn(world, inGame)).some(({ lack }) => lack === 'off')) worlds.push(world)
  }
  if (worlds.length === 0) return false
  const whatIsLost = `If you open ${theseOf(instanceId, worlds)} now, everything there from mods that are off is lost.`
  return {
    reason: whatIsLost,
    stake: stakeOf('search', [String(search.startedAt)], worlds),
    isMinor: worlds.every(isMinor),
    ...(worlds.some(isWanted) && { reminder: whatIsLost }),
  }
}

/** Whether nobody plays this world. Players copy all that they have from other launchers, and get worlds from friends. */
function isMinor(world: string): boolean {
  const openHere = modsOf(world)?.savedAt ?? 0
  const isAbandoned = openHere === 0 && savedAt(world) < Date.now() - ABANDONED_MS
  const isFromFriend = openHere > 0 && bornAt(world) > openHere
  return isHardlyPlayed(world) || isAbandoned || isFromFriend
}

/** Whether the player may still open this world. Most of those that they only bring along are never open again. */
function isWanted(world: string): boolean {
  const { savedAt: openHere = 0, broughtAt = Date.now() } = modsOf(world) ?? {}
  return !isHardlyPlayed(world) && (openHere > 0 || broughtAt > Date.now() - TWO_WEEKS_MS)
}

function lossOf(lack: Lack, isBrought: boolean): keyof typeof LOSSES {
  if (lack === 'older' || lack === 'unfit') return 'older'
  return isBrought && lack !== 'strange' ? 'brought' : 'mods'
}

/** The game gives whoever opens a world the place and the things of the player who did so last. */
export function playerRisk(all: readonly string[]): Risk | false {
  const player = activePlayer()
  const worlds = all.filter(world => {
    const last = lastPlayerOf(world)
    const noted = modsOf(world)
    // An earlier launcher hasn't noted who has opened it.
    const isKnown = !noted?.savedAt || noted.players !== undefined
    return player && last && last !== player && isKnown && hasThings(world, player, noted?.players?.[player])
  })
  if (worlds.length === 0) return false
  return {
    reason: `Another player had ${worldNames(worlds)} open last. If you open ${worlds.length > 1 ? 'one of them' : 'it'} now, you go on with their things, and lose what you had there yourself. As their guest, put that into a chest there first, also what is in your ender chest.`,
    // Whoever agrees on two days isn't asked any more, and may play on there as a guest.
    stake: stakeOf('player', worlds.map(worthOf), []),
    isMinor: true,
  }
}

/** Friends play a world of one of them on a server, and the owner takes it home again. */
export function returnRisk(all: readonly string[]): Risk | false {
  const player = activePlayer()
  const worlds = all.filter(
    world =>
      player &&
      lastPlayerOf(world) === player &&
      // Players also bring back an older `level.dat` if the last one is damaged.
      (modsOf(world)?.savedAt ?? 0) < savedAt(world) &&
      hasOtherThings(world, player),
  )
  if (worlds.length === 0) return false
  const [it, them] = worlds.length > 1 ? ['one of them', 'them'] : ['it', 'it']
  return {
    reason: `You’ve played ${worldNames(worlds)} on a server. If you open ${it} now, you go on with what you had with you before that, and lose what you had there. Put that into a chest on the server first, also what is in your ender chest. Then copy ${them} again.`,
    // Each time, there are new things.
    stake: stakeOf(
      'player',
      worlds.map(world => `${markOf(world)} from ${savedAt(world)}`),
      [],
    ),
    isMinor: true,
  }
}

function activePlayer(): string | undefined {
  return accounts.active()?.uuid.replaceAll('-', '')
}

/** The game converts items only where it knows of them, so stacks in places of mods shrink to one thing, without enchantments. */
export async function itemRisk(instanceId: string, inGame: GameMods): Promise<Risk | false> {
  const { gameVersion } = inGame
  const passed = NEW_ITEMS.filter(version => compareVersions(version, gameVersion) <= 0)
  const isOld = (world: string) => {
    const played = versionOfWorld(world)
    return played !== undefined && passed.some(version => compareVersions(played, version) < 0)
  }
  const all = worldsIn(instances.gamePath(instanceId))
  // Players copy their worlds before they open them, as they're told.
  const originalOf = (world: string) =>
    savedAt(world) < bornAt(world)
      ? all.find(other => bornAt(other) < bornAt(world) && isCopyOf(world, other))
      : undefined
  // They compare the two in the next days.
  const isBackup = (world: string) =>
    originalOf(world) !== undefined && bornAt(world) < Date.now() - TWO_WEEKS_MS
  const worlds: string[] = []
  const present = new Set<string>()
  for (const world of all.filter(isOld)) {
    const original = originalOf(world)
    // The question is about that one.
    if (original !== undefined && isOld(original)) continue
    if (isPlain(world) || !(await hasThingsOfMods(world))) continue
    worlds.push(world)
    const missing = await missingIn(world, inGame)
    for (const { id, name } of (await needsOf(world, inGame)).mods) {
      if (!missing.some(mod => mod.name === name)) present.add(id)
    }
  }
  if (worlds.length === 0) return false
  const whatIsLost = `If you open ${theseOf(instanceId, worlds)} in ${gameVersion}, chests and backpacks that come from mods can lose what is in them.`
  return {
    reason: `${whatIsLost} Copy these worlds first, or choose the version that you played before.`,
    // Players agree while they don't open these worlds, because some mods aren't ready for this version.
    stake: stakeOf('items', [...passed, ...present, ...worlds.map(worthOf)], []),
    isMinor: true,
    // Whoever doesn't open them, as they're told, may do so weeks later.
    ...(worlds.some(world => isWanted(world) && !isBackup(world)) && {
      reminder: `${whatIsLost} Copy these worlds first.`,
    }),
  }
}

/** Players bring their worlds from launchers with other loaders. */
export function forgeRisk(instanceId: string): Risk | false {
  const instance = instances.requireInstance(instanceId)
  if (fabric.plan(instance).foreign) return false
  const worlds = worldsIn(instance.gameDir).filter(isForged)
  if (worlds.length === 0) return false
  return {
    reason: `Forge has saved worlds here: ${worldNames(worlds)}. Its mods can’t be in this game, and these worlds lose everything that they have added.`,
    stake: stakeOf('forge', [], worlds),
    isMinor: true,
    ...(worlds.some(isWanted) && {
      reminder: `If you open ${worldNames(worlds)} now, everything that Forge’s mods have added there is lost.`,
    }),
  }
}

/** The launcher will never get these mods into the game, so the player decides. */
export function loaderRisk(
  instanceId: string,
  inGame: GameMods,
  reason: string,
  newer: readonly string[],
): Risk | false {
  const present = contentOf(inGame)
  const worlds = worldsIn(instances.gamePath(instanceId))
    .filter(world => !newer.includes(world))
    .filter(world => mayHaveMods(world, present))
  if (!fabric.hasOwnMods(instanceId) || worlds.length === 0) return false
  return {
    reason: `${reason} The game runs without your mods. If you open ${worldNames(worlds)}, everything that these have added there is lost.`,
    stake: stakeOf('loader', [instances.requireInstance(instanceId).version], worlds),
  }
}

function stakeOf(kind: RiskKind, things: readonly string[], worlds: readonly string[]): string[] {
  return [...things, ...worlds.map(markOf)].map(thing => partOf(kind, thing))
}

/** Many worlds have the same name, and whoever reads too many of them reads none. */
function theseOf(instanceId: string, worlds: readonly string[]): string {
  const isAll = worlds.length > NAMED && worlds.length === worldsIn(instances.gamePath(instanceId)).length
  return isAll ? 'any of your worlds' : worldNames(worlds)
}

export function worldNames(worlds: readonly string[]): string {
  return someOf(mostWanted(worlds).map(nameOfWorld), WORLDS_NAMED)
}

export function someOf(names: readonly string[], most = NAMED): string {
  const more = names.length - most
  return names.slice(0, most).join(', ') + (more > 0 ? ` and ${more} more` : '')
}
