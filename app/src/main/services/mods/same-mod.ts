/** Finds out whether an instance already has a mod, so that it isn't installed twice. */
import type { ListedMod } from '../../../shared/records/mods.js'
import { whenReleased } from '../../util/held.js'
import * as instances from '../instances.js'
import type { ModPart } from './inner-mods.js'
import { cleanVersion, list } from './library.js'
import { lookInto, readModMetadata } from './metadata.js'
import { compareVersions, fits } from './version-ranges.js'

/** What a mod has to fit that others need. */
export interface Wanted {
  gameVersion: string
  /** The mods that need it. */
  users: readonly ModPart[]
  /** Only this version will do. */
  isExact: boolean
}

/**
 * Finds the mod in a jar among those of an instance, if it's one that will do. An enabled one comes first. If there
 * are several versions, the loader takes the newest one that fits; only Forge can refuse to start with two. Throws if
 * the instance's worlds need a newer version than the one in the jar.
 */
export async function findSame(
  instanceId: string,
  jarPath: string,
  wanted: Wanted,
): Promise<ListedMod | undefined> {
  const { id, version, loader } = await whenReleased(() => lookInto(jarPath, readModMetadata))
  if (!id) return undefined
  const apiFile = instances.get(instanceId)?.loader?.apiFile
  const ranges = wanted.users.flatMap(({ needs }) =>
    needs.flatMap(need => (need.id === id ? [need.ranges] : [])),
  )
  const isNamed = ranges.some(range => range.some(text => text !== '*'))

  function willDo(mod: ListedMod): boolean {
    const own = mod.version ?? ''
    const order = compareVersions(own, cleanVersion(version) ?? '')
    if (!fits(wanted.gameVersion, mod.mcVersions ?? []) || !ranges.every(range => fits(own, range)))
      return false
    if (wanted.isExact) return order === 0
    // Many mods accept any version although they need a recent one. The launcher looks after the Fabric API.
    return order >= 0 || isNamed || mod.fileName === apiFile
  }

  const { mods } = await list(instanceId)
  const same = mods.filter(mod => {
    if (mod.loader !== loader) return false
    return mod.modId === id ? loader === 'forge' || willDo(mod) : mod.provides?.includes(id)
  })
  const found = same.find(({ enabled }) => enabled) ?? same[0]
  const newer = mods.find(
    mod =>
      mod.enabled &&
      mod.addsContent &&
      mod.modId === id &&
      mod.loader === loader &&
      compareVersions(mod.version ?? '', cleanVersion(version) ?? '') > 0,
  )
  // The loader would take the older one, for the sake of the mod that insists on it.
  if (!found && newer && version) {
    throw new Error(
      `It needs version ${version}, and you have ${newer.version}. With the older one, your worlds lose what the newer one has added.`,
    )
  }
  return found
}
