/** Looks after the other versions of mods that have just been installed, because the game can use only one of each. */
import type { ListedMod, OtherVersions } from '../../../shared/records/mods.js'
import { messageOf } from '../../util/errors.js'
import { logger } from '../../util/logger.js'
import * as instances from '../instances.js'
import { sharersOf } from './folder.js'
import { list } from './library.js'
import { acceptedBy } from './passed-over.js'
import { setEnabled } from './switching.js'
import { fits } from './version-ranges.js'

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
  const keyOf = ({ loader, modId }: ListedMod) => `${loader}/${modId}`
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
    if (others.some(other => fits(other, theirs) && !fits(other, ours))) continue
    if (fits(game, theirs) || !fits(game, ours)) {
      if (chosen.includes(own.fileName)) result.stillOn.push(mod)
      continue
    }
    try {
      await setEnabled(instanceId, mod.fileName, false)
      result.switchedOff.push({ displayName: mod.displayName, version: mod.version })
    } catch (error) {
      log.warn(`${mod.fileName} could not be switched off: ${messageOf(error)}`)
      result.stillOn.push(mod)
    }
  }
  return result
}

function gameOf(instanceId: string): string {
  const { loader, version } = instances.requireInstance(instanceId)
  return loader?.gameVersion || version
}
