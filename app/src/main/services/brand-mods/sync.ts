/** Brings the server mods of an instance up to date before each launch. */
import { existsSync, readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { InstanceRecord } from '../../../shared/records/instances.js'
import type { ResolvedRelease } from '../../../shared/records/server-mods.js'
import { messageOf } from '../../util/errors.js'
import { copyWhole, makeFolder, sizeOf } from '../../util/files.js'
import { hashFile } from '../../util/hash.js'
import { logger } from '../../util/logger.js'
import { isArchive } from '../../util/zip.js'
import * as serverModReleases from '../brand-payloads.js'
import * as instances from '../instances.js'
import { apiReady, gameVersionOf } from '../minecraft/install/fabric.js'
import { backUp, backupOf } from '../minecraft/install/mod-backups.js'
import { list as countMods } from '../mods/library.js'
import { isManaged, isManagedName, MOD_IDS, servesVersion } from '../server-mod-names.js'
import { packagedVersions, payload, type ServerModJar } from './packaged.js'
import { emit, isDisabled } from './switch.js'

export interface BrandSyncResult {
  /** Why the server mods weren't installed. */
  skipped?: string
  /** In lower case; empty if the instance has no loader. */
  loader?: string
  /** The reason for the player, with the game version. */
  reason?: string
  /** File names. */
  installed?: string[]
  refreshed?: string[]
  /** Number of jars moved out of the mods folder. */
  removed?: number
  /** The game versions for which there are server mods. */
  have?: string[]
  dir?: string
}

const log = logger.scope('server mods')

export async function sync(instanceId: string): Promise<BrandSyncResult> {
  const result = await bringUpToDate(instanceId)
  // Counted right away: otherwise, it would look as if the player had changed the mods folder. This also
  // switches off banned clients, even those that were copied in while the folder wasn't watched.
  if (instances.get(instanceId)) await countMods(instanceId)
  return result
}

async function bringUpToDate(instanceId: string): Promise<BrandSyncResult> {
  const instance = instances.get(instanceId)
  if (!instance) return { skipped: 'This instance no longer exists.' }
  const loader = instance.loader?.type.toLowerCase() ?? ''
  const gameVersion = gameVersionOf(instance) || 'an unknown version'
  const dir = instances.modsPath(instanceId)
  // Nobody has to wait for releases that won't be used.
  if (isDisabled()) return { skipped: 'Switched off', loader, removed: await clearManaged(dir) }
  const { jars, unavailable } = await payloadFor(instance)

  if (jars.length === 0) {
    if (unavailable.length === 0) return { skipped: 'There are no server mods.', loader }
    const reason = `There are no server mods for Minecraft ${gameVersion}.`
    const have = packagedVersions()
    const removed = await clearManaged(dir)
    log.info(`${reason} Versions with server mods: ${have.join(', ') || 'none'}`)
    emit({ type: 'unserved-version', instanceId, reason, removed, have, at: Date.now() })
    return { skipped: 'Not made for this version', loader, reason, removed, have }
  }
  if (loader && loader !== 'fabric') {
    return { skipped: `Another mod loader: ${loader}`, loader, removed: await clearManaged(dir) }
  }
  if (loader && !apiReady(instance)) {
    const reason = `The server mods wait for the Fabric API for Minecraft ${gameVersion}.`
    const removed = await clearManaged(dir)
    log.warn(reason)
    emit({ type: 'api-missing', instanceId, reason, removed, at: Date.now() })
    return { skipped: 'The Fabric API is missing', loader, reason, removed }
  }

  const installed: string[] = []
  const refreshed: string[] = []
  try {
    makeFolder(dir)
    for (const { name, file } of jars) {
      const target = join(dir, name)
      const isThere = existsSync(target)
      if (isThere && (await isSameJar(file, target))) continue
      // It may be the player's own build.
      if (isThere && !(await backUp(target, 'server-mods'))) continue
      await copyWhole(file, target)
      const list = isThere ? refreshed : installed
      list.push(name)
    }
  } catch (error) {
    log.warn(`The server mods could not be copied: ${messageOf(error)}`)
    return { skipped: messageOf(error), loader, installed, refreshed }
  }
  const removed = await sweepManaged(dir, new Set(jars.map(({ name }) => name)))
  if (installed.length + refreshed.length + removed > 0) {
    log.info(`Server mods: ${installed.length} new, ${refreshed.length} replaced, ${removed} moved out`)
    emit({ type: 'synced', instanceId, installed, refreshed, removed, at: Date.now() })
  }
  return { loader, installed, refreshed, removed, dir }
}

/** The jars for an instance. A published release replaces the packaged jar of the same mod. */
export async function payloadFor(
  instance: InstanceRecord,
): Promise<{ jars: ServerModJar[]; unavailable: ServerModJar[] }> {
  const mc = gameVersionOf(instance)
  const packaged = payload()
  const serving = packaged.filter(jar => servesVersion(jar.mc, mc))
  const unavailable = packaged.filter(jar => !serving.includes(jar))
  const released = await releasesFor(instance.id, mc, instance.loader?.type.toLowerCase() || null)
  const others = serving.filter(({ name }) => {
    const id = MOD_IDS.find(id => name.toLowerCase().startsWith(`${id}-`))
    return !released.some(jar => id !== undefined && jar.name.toLowerCase().startsWith(`${id}-`))
  })
  return { jars: [...released, ...others], unavailable }
}

async function releasesFor(instanceId: string, mc: string, loader: string | null): Promise<ServerModJar[]> {
  try {
    const { releases, absent } = await serverModReleases.resolve({ mc, loader })
    const jars = releases.map(release => ({ name: nameOf(release), file: release.file, mc: ['*'] }))
    // The packaged jar is older than a release that the instance already has, or had before it changed its version.
    for (const release of absent) {
      if (jars.some(jar => jar.name.toLowerCase().startsWith(`${release.modId}-`))) continue
      const name = nameOf(release)
      const own = join(instances.modsPath(instanceId), name)
      const { sha256 = '' } = release
      const file = isArchive(own) ? own : await backupOf(name, sha256, 'server-mods', 'sha256')
      if (file) jars.push({ name, file, mc: ['*'] })
    }
    return jars
  } catch (error) {
    log.warn(`The releases of the server mods could not be used: ${messageOf(error)}`)
    return []
  }
}

/** Chooses a file name that the next sync recognises, whatever the release is called. */
function nameOf({ modId, releaseId, fileName = '' }: Omit<ResolvedRelease, 'file' | 'fetched'>): string {
  const own = basename(fileName.replaceAll('\\', '/'))
  const isUsable = isManagedName(own) && /\.jar$/i.test(own) && own.toLowerCase().startsWith(`${modId}-`)
  return isUsable ? own : `${modId}-${releaseId.replace(/[^\w.-]/g, '_')}.jar`
}

async function isSameJar(one: string, other: string): Promise<boolean> {
  try {
    if ((await sizeOf(one)) !== (await sizeOf(other))) return false
    const [first, second] = await Promise.all([hashFile(one), hashFile(other)])
    return first === second
  } catch {
    return false
  }
}

async function clearManaged(dir: string): Promise<number> {
  try {
    makeFolder(dir)
    return await sweepManaged(dir)
  } catch (error) {
    log.warn(`The server mods could not be moved to the backups: ${messageOf(error)}`)
    return 0
  }
}

/** Moves server mods to the backups, except those in `keep`. The player's own mods stay. */
async function sweepManaged(dir: string, keep: ReadonlySet<string> = new Set()): Promise<number> {
  let moved = 0
  for (const name of readdirSync(dir)) {
    const file = join(dir, name)
    if (!keep.has(name) && isManaged(file) && (await backUp(file, 'server-mods'))) moved += 1
  }
  return moved
}
