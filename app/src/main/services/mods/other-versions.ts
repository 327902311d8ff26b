/** Looks after mods that are there in several versions, because the game can use only one of each. */
import type { ListedMod, OtherVersions } from '../../../shared/records/mods.js'
import { messageOf } from '../../util/errors.js'
import { logger } from '../../util/logger.js'
import * as instances from '../instances.js'
import { sharersOf } from './folder.js'
import { list } from './library.js'
import { ownNameOf } from './names.js'
import { acceptedBy, lastUsed, newestFirst, wereSwapped } from './passed-over.js'
import { setEnabled } from './switching.js'
import { compareVersions, fits } from './version-ranges.js'

const log = logger.scope('mods')

/**
 * Switches off what can't run in this instance's game, unless another instance with the same mods needs it.
 * `chosen` are the files that the player has asked for. Those that these need may have to stay in several versions.
 */
export async function replaceOthers(
  instanceId: string,
  installed: readonly string[],
  chosen = installed,
): Promise<OtherVersions> {
  const result: OtherVersions = { switchedOff: [], stillOn: [] }
  const { mods } = await list(instanceId)
  const enabled = mods.filter(({ enabled, modId }) => enabled && modId)
  const present = new Map(
    enabled.filter(({ fileName }) => installed.includes(fileName)).map(mod => [keyOf(mod), mod]),
  )
  const [game = '', ...others] = sharersOf(instanceId).map(gameOf)
  for (const mod of enabled) {
    const own = present.get(keyOf(mod))
    if (!own || own === mod) continue
    const theirs = await acceptedBy(mod, 'minecraft')
    const ours = await acceptedBy(own, 'minecraft')
    // Each game gets the version that it can use.
    if (others.some(game => fits(game, theirs) && !fits(game, ours))) continue
    const { id, displayName, version, addsContent } = mod
    const other = { id, displayName, version, isMissed: addsContent === true && newestFirst(mod, own) < 0 }
    if (other.isMissed || fits(game, theirs) || !fits(game, ours)) {
      if (chosen.includes(own.fileName)) result.stillOn.push(other)
      continue
    }
    try {
      await setEnabled(instanceId, mod.fileName, false)
      result.switchedOff.push(other)
    } catch (error) {
      log.warn(`${mod.fileName} could not be switched off: ${messageOf(error)}`)
      result.stillOn.push(other)
    }
  }
  return result
}

/**
 * Call it when an instance has got another version of the game. Players try a new one and return, so mods that can't
 * run in it give way to their other versions that can. `before` is the version of the game that it had: only on the way
 * back to an earlier one do worlds get older mods, which don't know everything that the newer ones have added.
 */
export async function fitToGame(instanceId: string, before: string): Promise<void> {
  const { mods } = await list(instanceId)
  // A search for a broken mod has switched some off.
  if (mods.some(({ fileName }) => ownNameOf(fileName))) return
  const [game = '', ...others] = sharersOf(instanceId).map(gameOf)
  const isReturn = compareVersions(game, before) < 0
  const used = new Set<ListedMod>()
  for (const mod of mods.filter(({ enabled, modId }) => enabled && modId)) {
    const spares = mods
      .filter(other => !other.enabled && !other.blocked && keyOf(other) === keyOf(mod))
      .filter(other => isReturn || !mod.addsContent || newestFirst(other, mod) <= 0)
    if (spares.length === 0) continue
    const accepted = await acceptedBy(mod, 'minecraft')
    const canStay = [game, ...others].some(version => fits(version, accepted))
    const ranges = await Promise.all(spares.map(spare => acceptedBy(spare, 'minecraft')))
    const fitting = spares.filter((spare, index) => !used.has(spare) && fits(game, ranges[index] ?? []))
    // It has only taken the place of a newer one, which can run again.
    const replaced = fitting.find(spare => newestFirst(spare, mod) < 0 && wereSwapped(spare, mod))
    const spare = canStay ? replaced : lastUsed(fitting)
    if (!spare || (canStay && others.length > 0)) continue
    used.add(spare)
    await setEnabled(instanceId, spare.fileName, true)
    await setEnabled(instanceId, mod.fileName, false)
    log.info(`In ${game}, ${spare.fileName} takes the place of ${mod.fileName}`)
  }
  // Counts the launcher's own changes, so that they aren't reported as somebody else's.
  await list(instanceId)
}

function keyOf({ loader, modId }: ListedMod): string {
  return `${loader}/${modId}`
}

function gameOf(instanceId: string): string {
  const { loader, version } = instances.requireInstance(instanceId)
  return loader?.gameVersion || version
}
