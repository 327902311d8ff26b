/** What worlds can lose because the next game has another version than their last one. */
import { gameOf } from '../../../../../shared/version-name.js'
import { bornAt } from '../../../../util/file-times.js'
import { foreignVersion } from '../../../instance-recovery.js'
import { worldsIn } from '../../../instance-removal.js'
import * as instances from '../../../instances.js'
import { compareVersions } from '../../../mods/version-ranges.js'
import { ASKING_SINCE, isCopyOf, isNewerThan, isPlain, savedAt, versionOfWorld } from '../../../world-data.js'
import type { LaunchSpec } from '../../types.js'
import type { GameMods } from '../game-mods.js'
import { missingIn } from '../missing-mods.js'
import { hasThingsOfMods, needsOf } from '../needed-mods.js'
import { stillNeedsNewer } from '../played.js'
import type { Risk } from './agreed.js'
import { isWanted, stakeOf, TWO_WEEKS_MS, theseOf, worldNames, worthOf } from './wording.js'

/** Since these versions, the game saves items, or their enchantments, in another way. */
const NEW_ITEMS = ['1.20.5', '1.21.5']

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
    isGrave: true,
    reminder: `If you open ${worldNames(newer)} in ${game}, you can lose everything in it.`,
  }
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
  const isCopied = (world: string) =>
    all.some(other => originalOf(other) === world && savedAt(other) === savedAt(world))
  // They compare the two in the next days.
  const isBackup = (world: string) =>
    originalOf(world) !== undefined && bornAt(world) < Date.now() - TWO_WEEKS_MS
  const worlds: string[] = []
  const present = new Set<string>()
  for (const world of all.filter(isOld)) {
    const original = originalOf(world)
    // The question is about that one.
    if (original !== undefined && isOld(original)) continue
    if (isPlain(world) || isCopied(world) || !(await hasThingsOfMods(world))) continue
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
    // It offers a copy of each world that an older version has saved.
    isToldByGame: true,
    // Whoever doesn't open them, as they're told, may do so weeks later.
    ...(worlds.some(world => isWanted(world) && !isBackup(world)) && {
      reminder: `${whatIsLost} Copy these worlds first.`,
    }),
  }
}
