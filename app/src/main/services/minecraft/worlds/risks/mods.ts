/** What worlds lose because mods that they need aren’t in the next game. */
import type { LaunchRequest } from '../../../../../shared/records/launch.js'
import { bornAt } from '../../../../util/file-times.js'
import { worldsIn } from '../../../instance-removal.js'
import * as instances from '../../../instances.js'
import * as modBisect from '../../../mod-bisect.js'
import * as mods from '../../../mods/index.js'
import { compareVersions } from '../../../mods/version-ranges.js'
import {
  isCopyOf,
  isForged,
  isHardlyPlayed,
  markOf,
  savedAt,
  versionOfWorld,
  wasPlayedAfter,
} from '../../../world-data.js'
import * as fabric from '../../install/fabric.js'
import type { GameMods } from '../game-mods.js'
import { type Lack, type MissingMod, missingIn } from '../missing-mods.js'
import { modsOf, openHereAt, plain } from '../mod-list.js'
import { mayHaveMods, needsOf } from '../needed-mods.js'
import { AFTER_LOOK, type Risk } from './agreed.js'
import { isWanted, someOf, stakeOf, theseOf, worldNames } from './wording.js'

const ABANDONED_MS = 60 * 24 * 60 * 60 * 1000
/**
 * Players on a server go on without these for weeks: a mod isn't ready for a new version yet, or was only in an old world. They
 * are reminded, and told once they open the world.
 */
const LONG_MISSED: readonly Lack[] = ['removed', 'off', 'strange']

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
    `These are too new for other mods, so the game takes the older versions that you have, too: ${names}. Switch off ${someOf([...passedOver.values()].flat())} first.`,
  banned: names =>
    `The launcher keeps these off, because they aren’t allowed on the servers: ${names}. Remove them if none of your worlds needs them.`,
  ignored: names =>
    `These aren’t made for Fabric, so the game leaves them out: ${names}. Install their releases for Fabric, or switch them off if none of your worlds needs them.`,
}

const LOSSES = {
  mods: 'everything that some mods have added',
  older: 'what only newer versions of your mods have added',
  brought: 'everything that some mods may have added',
}
type Loss = keyof typeof LOSSES

interface LostMod extends MissingMod {
  world: string
  /** What else this world needs. */
  present: readonly string[]
  loss: Loss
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
  const missing = await Promise.all(
    openableWorlds(instanceId, inGame).map(async world => {
      const mods = await missingIn(world, inGame)
      if (mods.length === 0) return []
      const others = (await needsOf(world, inGame)).mods.filter(
        ({ id, triedFor }) => triedFor === undefined && !mods.some(mod => mod.id === id),
      )
      const present = others.map(({ id }) => plain(id)).sort()
      return mods.map(mod => ({ ...mod, world, present, loss: lossOf(mod.lack, world) }))
    }),
  )
  const lost = missing.flat().filter(({ lack }) => !isKnown(lack))
  return (['mods', 'older', 'brought'] as const).flatMap(loss => {
    const same = lost.filter(mod => mod.loss === loss)
    return same.length > 0 ? lossRisk(loss, same, instanceId, inGame) : []
  })
}

function lossRisk(loss: Loss, lost: readonly LostMod[], instanceId: string, inGame: GameMods): Risk {
  const worlds = [...new Set(lost.map(({ world }) => world))]
  const names = lost.map(({ name }) => name)
  const lacks = lost.map(({ id, world }) => `${markOf(world)} without ${plain(id)}`)
  const present = lost.flatMap(({ world, present }) =>
    present.length > 0 ? `${markOf(world)} with ${present.join(', ')}` : [],
  )
  const whatIsLost = `If you open ${theseOf(instanceId, worlds)} now, ${LOSSES[loss]} there is lost.`
  const isDecided = lost.every(({ lack, wasMissed }) => LONG_MISSED.includes(lack) || wasMissed)
  const areUnplayed = worlds.every(isUnplayed)
  // Most worlds from other launchers have nothing of the mods that lay beside them.
  const isSure = (world: string) => loss !== 'brought' || modsOf(world)?.hasTraces !== false
  const isUsed = ({ world, lack, isUsed }: LostMod) =>
    isUsed || (lack === 'strange' && modsOf(world)?.hasTraces === true)
  const wanted = worlds.filter(
    world =>
      isWanted(world) || lost.some(mod => mod.world === world && !isHardlyPlayed(world) && isUsed(mod)),
  )
  // Players visit their old worlds again after months.
  const isLasting = wanted.length > 0 || worlds.some(world => isSure(world) && !isHardlyPlayed(world))
  // Whoever has removed them themselves isn't surprised, and is asked on the next day.
  const wasOpen = lost.some(({ wasMissed, lack }) => wasMissed && lack !== 'removed')
  return {
    isMinor: loss !== 'mods' || isDecided || areUnplayed,
    reason: `${whatIsLost} ${reasonsFor(lost, instanceId, inGame)}`,
    ...(loss !== 'older' &&
      isLasting && {
        reminder: wanted.some(isSure) ? `${whatIsLost} Not in this game: ${someOf(names)}.` : '',
      }),
    stake: [
      ...stakeOf(
        loss === 'older' ? 'older' : 'mods',
        [...new Set(lacks), ...(wasOpen ? [AFTER_LOOK] : [])],
        [],
      ),
      ...stakeOf('present', [...new Set(present)], []),
      // In another version, the mods may be able to run.
      ...(areUnplayed ? [] : stakeOf('game', [inGame.gameVersion], [])),
    ],
  }
}

/** Why these mods aren't in the game, and what the player can do. */
function reasonsFor(lost: readonly LostMod[], instanceId: string, inGame: GameMods): string {
  const canGoBack = lost.every(({ world }) => {
    const played = versionOfWorld(world)
    return played === undefined || compareVersions(played, inGame.gameVersion) < 0
  })
  const reasons = (Object.keys(LACKS) as Lack[]).flatMap(lack => {
    const names = lost.filter(mod => mod.lack === lack).map(({ name }) => name)
    return names.length > 0 ? LACKS[lack](someOf(names), instanceId, inGame, canGoBack) : []
  })
  return reasons.join(' ')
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
    isMinor: worlds.every(isUnplayed),
    ...(worlds.some(isWanted) && { reminder: whatIsLost }),
  }
}

/** Players bring their worlds from launchers with other loaders. */
export function forgeRisk(instanceId: string, { isForeign }: GameMods): Risk | false {
  if (isForeign) return false
  const worlds = worldsIn(instances.gamePath(instanceId)).filter(isForged)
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
  const worlds = openableWorlds(instanceId, inGame).filter(
    world => !newer.includes(world) && mayHaveMods(world),
  )
  if (!fabric.hasOwnMods(instanceId) || worlds.length === 0) return false
  return {
    reason: `${reason} The game runs without your mods. If you open ${worldNames(worlds)}, everything that these have added there is lost.`,
    reminder: `If you open ${worldNames(worlds)} without your mods, everything that these have added there is lost.`,
    stake: stakeOf('loader', [instances.requireInstance(instanceId).version], worlds),
  }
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

/** Whether nobody plays this world. Players copy all that they have from other launchers, and get worlds from friends. */
function isUnplayed(world: string): boolean {
  const openedAt = openHereAt(world)
  const isAbandoned = openedAt === 0 && savedAt(world) < Date.now() - ABANDONED_MS
  const isFromFriend = openedAt > 0 && bornAt(world) > openedAt
  return isHardlyPlayed(world) || isAbandoned || isFromFriend
}

function lossOf(lack: Lack, world: string): Loss {
  if (lack === 'older' || lack === 'unfit') return 'older'
  // Nobody knows whether it was ever open with the mods that lay beside it.
  return openHereAt(world) === 0 && lack !== 'strange' ? 'brought' : 'mods'
}
