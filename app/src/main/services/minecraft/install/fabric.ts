/** The Fabric mod loader of an instance, and the Fabric API mod that most other mods need. */

import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { FABRIC, MODRINTH } from '../../../../shared/constants.js'
import type { InstanceRecord } from '../../../../shared/records/instances.js'
import type {
  FabricApiBuild,
  FabricApiResult,
  FabricInstallResult,
  LoaderPlan,
  LoaderRecord,
  LoaderStatus,
} from '../../../../shared/records/loader.js'
import { messageOf } from '../../../util/errors.js'
import { makeFolder, moveFile, sizeOf, writeWhole } from '../../../util/files.js'
import { downloadFile, requestJson } from '../../../util/http/index.js'
import { fieldsOf, listOf, memberOf, parseJson, textOf } from '../../../util/json.js'
import { logger } from '../../../util/logger.js'
import * as instances from '../../instances.js'
import { searchAround } from '../../mod-bisect.js'
import { list as countMods } from '../../mods/library.js'
import { disabledForm, enabledForm, isDisabled, isModFile } from '../../mods/names.js'
import { paths } from '../../paths.js'
import { isManagedName } from '../../server-mod-names.js'
import * as settings from '../../settings.js'
import { loaderProfile } from './fabric-profiles.js'
import { documentPath } from './manifest.js'

const REQUEST = { timeout: 20_000 }
const JAR_DOWNLOAD = { timeout: 120_000, retries: 2 }
const API_JAR = /^fabric-api-.*\.jar$/i
export const OTHER_VERSION = 'You’ve chosen another game version. Press Play again to start it.'

export { loaderVersions, NoLoaderError } from './fabric-profiles.js'

const log = logger.scope('loader')

/** The newest build for a game version, or null. */
export async function apiVersion(gameVersion: string): Promise<FabricApiBuild | null> {
  const query = new URLSearchParams({
    game_versions: JSON.stringify([gameVersion]),
    loaders: JSON.stringify(['fabric']),
  })
  const reply = await requestJson(
    `${MODRINTH.api}/project/${MODRINTH.fabricApiProject}/version?${query}`,
    REQUEST,
  )
  // An answer that can't be read doesn't mean that there is no build. That would remove the installed jars.
  if (!Array.isArray(reply)) throw new Error('The list of Fabric API builds can not be read.')
  return readApiBuild(reply[0])
}

export function profilePath(instanceId: string, profileId: string): string {
  return documentPath(paths.instanceVersions(instanceId), profileId)
}

/** The Fabric API jars that are enabled in this instance. */
export function apiJars(instanceId: string): string[] {
  return filesIn(instanceId).filter(name => API_JAR.test(name))
}

/**
 * Whether the player's own mods in this instance include any that are on, or that only a search for a broken
 * mod has switched off.
 */
export function hasOwnMods(instanceId: string): boolean {
  const isSearching = searchAround(instanceId) !== null
  return filesIn(instanceId)
    .filter(name => isModFile(name) && (isSearching || !isDisabled(name)))
    .some(name => !API_JAR.test(enabledForm(name)) && !isManagedName(name))
}

function filesIn(instanceId: string): string[] {
  try {
    return readdirSync(instances.modsPath(instanceId))
  } catch {
    return []
  }
}

/** Whether the installed Fabric API is for this game version, and its file still exists. */
export function apiReady(instance: InstanceRecord, gameVersion: string | null = null): boolean {
  const { loader } = instance
  const wanted = gameVersion || gameVersionOf(instance)
  if (!loader?.apiFile || !wanted || loader.apiGameVersion !== wanted) return false
  return existsSync(join(instances.modsPath(instance.id), loader.apiFile))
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
  const { loaderVersion, document } = await loaderProfile(gameVersion, options)
  const file = profilePath(instanceId, document.id)
  makeFolder(dirname(file))
  await writeWhole(file, JSON.stringify(document, null, 2))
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

/** Like `ensureFabricApi`, but needs no connection if the stored build is installed. */
export async function reconcileApi(
  instanceId: string,
  gameVersion: string | null = null,
  { instance = instances.get(instanceId) }: { instance?: InstanceRecord | null } = {},
): Promise<FabricApiResult> {
  const wanted = gameVersion || (instance && gameVersionOf(instance))
  if (!instance || !wanted) return { ok: false, reason: 'This instance has no game version.' }
  const { loader } = instance
  if (loader?.apiFile && loader.apiGameVersion === wanted) await switchOn(instanceId, loader.apiFile)
  if (loader?.apiFile && apiReady(instance, wanted)) {
    return { ok: true, file: loader.apiFile, version: loader.apiVersion ?? null, unchanged: true }
  }
  return ensureFabricApi(instanceId, wanted)
}

/** Puts the newest Fabric API into the mods folder and moves other builds away. Never rejects. */
export async function ensureFabricApi(instanceId: string, gameVersion: string): Promise<FabricApiResult> {
  try {
    const build = await apiVersion(gameVersion)
    const mods = instances.modsPath(instanceId)
    makeFolder(mods)
    if (build) await switchOn(instanceId, build.name)
    if (build && !(await sizeOf(join(mods, build.name)))) {
      await downloadApi(build, join(mods, build.name))
      log.info(`Fabric API ${build.version} for ${gameVersion} is installed`)
    }
    const removed: string[] = []
    for (const name of apiJars(instanceId)) {
      if (name !== build?.name && (await moveAside(mods, name))) removed.push(name)
    }
    recordApi(instanceId, gameVersion, build)
    await countMods(instanceId)
    if (!build)
      return { ok: false, reason: `There is no Fabric API for version ${gameVersion} yet.`, removed }
    return { ok: true, file: build.name, version: build.version, removed }
  } catch (error) {
    const reason = messageOf(error)
    log.warn('The Fabric API could not be updated', { instanceId, gameVersion, reason })
    return { ok: false, reason }
  }
}

/**
 * Players often switch off all mods to find a problem. If a new copy were installed then, the Fabric API
 * would be there twice once they switch the mods back on.
 */
async function switchOn(instanceId: string, name: string): Promise<void> {
  const mods = instances.modsPath(instanceId)
  const off = join(mods, disabledForm(name))
  if (!existsSync(off) || existsSync(join(mods, name))) return
  try {
    await moveFile(off, join(mods, name))
    await countMods(instanceId)
  } catch (error) {
    log.warn(`${name} could not be switched on`, { reason: messageOf(error) })
  }
}

/**
 * The same jar is available from the catalogue and from Fabric itself. A setting decides which is tried
 * first.
 */
async function downloadApi({ url, version, sha1 }: FabricApiBuild, file: string): Promise<void> {
  const name = encodeURIComponent(version)
  const makers = `${FABRIC.maven}net/fabricmc/fabric-api/fabric-api/${name}/fabric-api-${name}.jar`
  const { mirror } = settings.all().downloads
  const [first = url, second] = { auto: [url, makers], official: [url], fabric: [makers, url] }[mirror] ?? [
    url,
  ]
  const options = { ...JAR_DOWNLOAD, ...(sha1 && { expectedHash: sha1 }) }
  await downloadFile(first, file, { ...options, isPatient: second === undefined }).catch(async error => {
    if (!second) throw error
    log.warn(`The Fabric API is downloaded from the other source: ${messageOf(error)}`)
    await downloadFile(second, file, options)
  })
}

/** The game version that the instance's mods are for. */
export function gameVersionOf({ loader, version }: InstanceRecord): string {
  return loader?.gameVersion || version
}

/** A profile that can't be read, for example after a power cut, counts as missing. */
function hasProfile({ id, loader }: InstanceRecord): boolean {
  if (!loader?.profile) return false
  try {
    return fieldsOf(parseJson(readFileSync(profilePath(id, loader.profile)))) !== undefined
  } catch {
    return false
  }
}

function recordApi(instanceId: string, gameVersion: string, build: FabricApiBuild | null): void {
  // Read again, because the player may have edited the instance during the download.
  const instance = instances.requireInstance(instanceId)
  // The player has chosen another version meanwhile, which has no loader yet.
  if (gameVersionOf(instance) !== gameVersion) return
  const loader: LoaderRecord = {
    ...(instance.loader ?? { version: '', gameVersion, profile: '', at: Date.now() }),
    type: 'fabric',
    apiFile: build?.name ?? null,
    apiVersion: build?.version ?? null,
    apiGameVersion: build ? gameVersion : null,
  }
  instances.update(instanceId, { loader })
}

/** Returns false if the jar couldn't be moved. */
async function moveAside(mods: string, name: string): Promise<boolean> {
  const folder = join(paths.backups, 'mods', 'fabric-api')
  try {
    await mkdir(folder, { recursive: true })
    await moveFile(join(mods, name), join(folder, `${name}.${Date.now()}.bak`))
    log.info(`Moved ${name} out of the mods folder`)
    return true
  } catch (error) {
    log.warn(`${name} could not be moved out of the mods folder`, { reason: messageOf(error) })
    return false
  }
}

function readApiBuild(value: unknown): FabricApiBuild | null {
  const build = fieldsOf(value)
  const files = listOf(build?.files, fieldsOf) ?? []
  const file = files.find(({ primary }) => primary === true) ?? files[0]
  const url = textOf(file?.url)
  const name = textOf(file?.filename)?.split(/[\\/]/).at(-1) ?? ''
  if (!url || !/^[^:]+\.jar$/i.test(name)) return null
  const sha1 = textOf(memberOf(file, 'hashes', 'sha1')) ?? null
  return { version: textOf(build?.version_number) ?? '', url, sha1, name }
}
