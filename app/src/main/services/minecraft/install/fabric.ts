/** The Fabric mod loader of an instance, and the Fabric API mod that most other mods need. */

import { existsSync, lstatSync, readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { InstanceRecord } from '../../../../shared/records/instances.js'
import type {
  FabricInstallResult,
  LoaderPlan,
  LoaderRecord,
  LoaderStatus,
} from '../../../../shared/records/loader.js'
import { codeOf, messageOf } from '../../../util/errors.js'
import { makeFolder, writeWhole } from '../../../util/files.js'
import { isHeld } from '../../../util/held.js'
import { memberOf, parseJson, textOf } from '../../../util/json.js'
import { logger } from '../../../util/logger.js'
import * as instances from '../../instances.js'
import { searchAround } from '../../mod-bisect.js'
import { isDisabled, isModFile } from '../../mods/names.js'
import { paths } from '../../paths.js'
import { isManaged } from '../../server-mod-names.js'
import { apiReady, gameVersionOf, isApi, reconcileApi } from './fabric-api.js'
import { loaderProfile } from './fabric-profiles.js'
import { documentPath } from './manifest.js'

export const OTHER_VERSION = 'You’ve chosen another game version. Press Play again to start it.'

export { apiJars, apiReady, ensureFabricApi, gameVersionOf, reconcileApi } from './fabric-api.js'
export { loaderVersions, NoLoaderError } from './fabric-profiles.js'

const log = logger.scope('loader')

export function profilePath(instanceId: string, profileId: string): string {
  return documentPath(paths.instanceVersions(instanceId), profileId)
}

/**
 * Whether the player's own mods in this instance include any that are on, or that only a search for a broken
 * mod has switched off. Throws if nobody can tell, because their worlds may need them.
 */
export function hasOwnMods(instanceId: string): boolean {
  const isSearching = searchAround(instanceId) !== null
  const folder = instances.modsPath(instanceId)
  return namesIn(folder)
    .filter(name => isModFile(name) && (isSearching || !isDisabled(name)))
    .map(name => join(folder, name))
    .some(file => !isApi(file) && !isManaged(file))
}

/** Mods that are on, but only as links to files that aren't there: the loader ignores them without a word. */
export function lostMods(instanceId: string): string[] {
  const folder = instances.modsPath(instanceId)
  const isLink = (name: string) =>
    lstatSync(join(folder, name), { throwIfNoEntry: false })?.isSymbolicLink() === true
  // Other files that can't be found have just been renamed by the player or by a program.
  return namesIn(folder).filter(
    name => isModFile(name) && !isDisabled(name) && !existsSync(join(folder, name)) && isLink(name),
  )
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch (cause) {
    if (codeOf(cause) === 'ENOENT') return []
    throw new Error(
      `Your mods in ${folder} can’t be read. Check that the folder belongs to you and its disk works, then try again. (${messageOf(cause)})`,
      { cause },
    )
  }
}

export function status(instance: InstanceRecord): LoaderStatus {
  const { loader } = instance
  const installed = hasProfile(instance)
  return {
    type: loader?.type || null,
    version: loader?.version || null,
    gameVersion: gameVersionOf(instance) || null,
    profile: loader?.profile || null,
    installed,
    api: loader?.apiFile || null,
    apiReady: apiReady(instance),
    ready: loader?.type === 'fabric' && installed,
  }
}

/** Whether the loader has to be installed before the next launch. */
export function plan(instance: InstanceRecord): LoaderPlan {
  const type = instance.loader?.type
  if (!type) return { needed: true, reason: 'This instance has no mod loader yet.' }
  if (type !== 'fabric') {
    return { needed: false, foreign: true, reason: `This instance uses another mod loader: ${type}` }
  }
  return hasProfile(instance)
    ? { needed: false, reason: 'Fabric is installed.' }
    : { needed: true, reason: 'The files of Fabric are missing.' }
}

/** The version to install and start: the loader's profile, or else the game itself. */
export function effectiveVersion({ loader, version }: InstanceRecord): string | null {
  return loader?.profile || version || null
}

/**
 * Like `effectiveVersion`, but ignores a loader whose files are missing. The next launch installs it again.
 */
export function presentVersion(instance: InstanceRecord): string | null {
  return plan(instance).needed ? instance.version || null : effectiveVersion(instance)
}

/**
 * Installs the Fabric loader in an instance and tries to add the Fabric API. If the loader can't be fetched, one
 * that is on this computer already is used. Throws a `NoLoaderError` if there is none for the game version, and
 * other errors if nobody could tell. The instance keeps its old loader until the new one is ready. With `hurry`,
 * a server that doesn't answer is only asked once.
 */
export async function installFabric(
  instanceId: string,
  options: { gameVersion?: string; loaderVersion?: string; hurry?: boolean } = {},
): Promise<FabricInstallResult> {
  const instance = instances.requireInstance(instanceId)
  const gameVersion = options.gameVersion || gameVersionOf(instance)
  if (!gameVersion) throw new Error('Choose a game version for this instance first.')
  const { loaderVersion, document, source } = await loaderProfile(gameVersion, options)
  const file = profilePath(instanceId, document.id)
  makeFolder(dirname(file))
  await writeWhole(file, JSON.stringify(source, null, 2), { flush: true })
  // If the player has chosen another version meanwhile, this loader would still start the old one.
  if (instances.get(instanceId)?.version !== instance.version) throw new Error(OTHER_VERSION)
  log.info(`Fabric ${loaderVersion} is installed for ${gameVersion} as ${document.id}`)
  const loader: LoaderRecord = {
    type: 'fabric',
    version: loaderVersion,
    gameVersion,
    profile: document.id,
    at: Date.now(),
  }
  const updated = instances.update(instanceId, { loader })
  const api = await reconcileApi(instanceId, gameVersion, { instance: updated })
  return {
    ok: true,
    profile: document.id,
    loaderVersion,
    gameVersion,
    libraries: document.libraries?.length ?? 0,
    api: api.ok ? api.file : null,
    apiSkipped: api.ok ? null : api.reason,
  }
}

/** A profile that is damaged, for example after a power cut, counts as missing. Without its class, no mod would load. */
function hasProfile({ id, loader }: InstanceRecord): boolean {
  if (!loader?.profile) return false
  try {
    return (
      textOf(memberOf(parseJson(readFileSync(profilePath(id, loader.profile))), 'mainClass')) !== undefined
    )
  } catch (error) {
    return isHeld(error)
  }
}
