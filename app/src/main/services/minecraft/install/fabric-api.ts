/** The Fabric API: the mod that most other Fabric mods need, and of which every game version has its own builds. */
import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { FABRIC, MODRINTH } from '../../../../shared/constants.js'
import type { InstanceRecord } from '../../../../shared/records/instances.js'
import type { FabricApiBuild, FabricApiResult, LoaderRecord } from '../../../../shared/records/loader.js'
import { messageOf } from '../../../util/errors.js'
import { copyWhole, diskTrouble, listFolder, makeFolder, moveFile, writeWhole } from '../../../util/files.js'
import { untilReleased } from '../../../util/held.js'
import { downloadFile, requestJson } from '../../../util/http/index.js'
import { fieldsOf, listOf, memberOf, readJson, textOf } from '../../../util/json.js'
import { Listeners } from '../../../util/listeners.js'
import { logger } from '../../../util/logger.js'
import { isArchive } from '../../../util/zip.js'
import * as instances from '../../instances.js'
import { list as countMods } from '../../mods/library.js'
import { mayBeMod } from '../../mods/metadata.js'
import { disabledForm, enabledForm, isDisabled } from '../../mods/names.js'
import { paths } from '../../paths.js'
import * as settings from '../../settings.js'
import { versionFolder } from './manifest.js'
import { backUp, backupOf } from './mod-backups.js'

const REQUEST = { timeout: 10_000, retries: 1 }
const HURRIED_REQUEST = { timeout: 5000, retries: 0 }
const JAR_DOWNLOAD = { timeout: 120_000 }
/** The folder for the catalogue's lists, one for each game version. */
const LISTS = 'fabric-api'
const API_JAR = /^fabric-api-.*\.jar$/i
/** Builds for older versions of the game call themselves by the second one. */
const API_IDS = ['fabric-api', 'fabric']

/** A jar that isn't in the catalogue had to make room. The player must have brought it along. */
export interface ApiReplaced {
  instanceId: string
  gameVersion: string
  /** File names. */
  old: string
  installed: string
}

const log = logger.scope('loader')
const replaced = new Listeners<ApiReplaced>('loader')
/** Whether the catalogue didn't answer the last time. Then each launch waits for it only briefly. */
let isAway = false

/** Subscribes to jars of the player's own that were moved to the backups. */
export const onApiReplaced = replaced.add

/** Whether a file in a mods folder is a Fabric API, enabled or not. */
export function isApi(file: string): boolean {
  return API_JAR.test(enabledForm(basename(file))) && mayBeMod(file, API_IDS)
}

/** The Fabric API jars that are enabled in this instance. */
export function apiJars(instanceId: string): string[] {
  const dir = instances.modsPath(instanceId)
  return listFolder(dir).filter(name => !isDisabled(name) && isApi(join(dir, name)))
}

/** The game version that the instance's mods are for. */
export function gameVersionOf({ loader, version }: InstanceRecord): string {
  return loader?.gameVersion || version
}

/** Whether the installed Fabric API is for this game version, and its file still exists and is whole. */
export function apiReady(instance: InstanceRecord, gameVersion: string | null = null): boolean {
  const { loader } = instance
  const wanted = gameVersion || gameVersionOf(instance)
  if (!loader?.apiFile || !wanted || loader.apiGameVersion !== wanted) return false
  return isArchive(join(instances.modsPath(instance.id), loader.apiFile))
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
  if (loader?.apiFile && loader.apiGameVersion === wanted) {
    await switchOn(instanceId, loader.apiFile)
    // Only then it can be checked.
    await untilReleased(join(instances.modsPath(instanceId), loader.apiFile)).catch(() => {})
  }
  if (loader?.apiFile && apiReady(instance, wanted)) {
    return { ok: true, file: loader.apiFile, version: loader.apiVersion ?? null, unchanged: true }
  }
  return ensureFabricApi(instanceId, wanted)
}

/**
 * Puts a Fabric API for this game version into the mods folder and moves other builds away. One that is there
 * already, or was when the instance last had this version, isn't replaced by a newer one, because the player may
 * have chosen it. Never rejects.
 */
export async function ensureFabricApi(instanceId: string, gameVersion: string): Promise<FabricApiResult> {
  try {
    const builds = await findBuilds(gameVersion)
    const mods = instances.modsPath(instanceId)
    makeFolder(mods)
    // While a virus scanner or a backup has the right one open, it would look damaged.
    for (const name of apiJars(instanceId)) await untilReleased(join(mods, name))
    const isThere = (name: string) => isArchive(join(mods, name))
    const earlier = fieldsOf(await readJson(memoryFile(instanceId))) ?? {}
    const build =
      builds.find(({ name }) => isThere(name) || isThere(disabledForm(name))) ??
      builds.find(({ name }) => name === earlier[gameVersion]) ??
      builds[0]
    if (build) await switchOn(instanceId, build.name)
    if (build && !isThere(build.name)) {
      await fetchJar(build, join(mods, build.name))
      log.info(`Fabric API ${build.version} for ${gameVersion} is installed`)
    }
    const removed: string[] = []
    for (const name of apiJars(instanceId)) {
      if (name !== build?.name && (await backUp(join(mods, name), 'fabric-api'))) removed.push(name)
    }
    // Lists can be gone, as after "Clear cache".
    const published = new Set([...(await publishedNames()), ...Object.values(earlier)])
    for (const old of removed) {
      if (build && !published.has(old)) replaced.emit({ instanceId, gameVersion, old, installed: build.name })
    }
    await recordApi(instanceId, gameVersion, build)
    await countMods(instanceId)
    if (!build)
      return { ok: false, reason: `There is no Fabric API for version ${gameVersion} yet.`, removed }
    return { ok: true, file: build.name, version: build.version, removed }
  } catch (error) {
    const reason = diskTrouble(error) ?? messageOf(error)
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

/** The names of all builds that the catalogue has ever listed here. */
async function publishedNames(): Promise<string[]> {
  const folder = join(paths.meta, LISTS)
  const files = await readdir(folder).catch(() => [])
  const lists = await Promise.all(
    files.map(async file => listOf(await readJson(join(folder, file)), readBuild)),
  )
  return lists.flatMap(builds => builds ?? []).map(({ name }) => name)
}

/** All builds for a game version, newest first. If the catalogue doesn't answer, those that it named last. */
async function findBuilds(gameVersion: string): Promise<FabricApiBuild[]> {
  const file = join(paths.meta, LISTS, `${versionFolder(gameVersion)}.json`)
  const query = new URLSearchParams({
    game_versions: JSON.stringify([gameVersion]),
    loaders: JSON.stringify(['fabric']),
  })
  const address = `${MODRINTH.api}/project/${MODRINTH.fabricApiProject}/version?${query}`
  const known = listOf(await readJson(file), readBuild) ?? []
  try {
    const reply = await requestJson(address, isAway || known.length > 0 ? HURRIED_REQUEST : REQUEST)
    isAway = false
    const builds = listOf(reply, readBuild)
    // An answer that can't be read doesn't mean that there is no build. That would remove the installed jars.
    if (!builds) throw new Error('The list of Fabric API builds can not be read.')
    await writeWhole(file, JSON.stringify(reply)).catch(() => {})
    return builds
  } catch (error) {
    isAway = true
    if (known.length === 0) throw error
    log.warn(`The last known builds of the Fabric API are used: ${messageOf(error)}`)
    return known
  }
}

/**
 * Takes the jar back from the backups if it is there: players often change to another game version and return.
 * Otherwise, the same jar is available from the catalogue and from Fabric itself. A setting decides which is
 * tried first.
 */
async function fetchJar({ url, version, sha1, name }: FabricApiBuild, file: string): Promise<void> {
  const backup = sha1 && (await backupOf(name, sha1, 'fabric-api'))
  if (backup) return copyWhole(backup, file)
  const build = encodeURIComponent(version)
  const makers = `${FABRIC.maven}net/fabricmc/fabric-api/fabric-api/${build}/fabric-api-${build}.jar`
  const { mirror, retries } = settings.all().downloads
  const [first = url, second] = { auto: [url, makers], official: [url], fabric: [makers, url] }[mirror] ?? [
    url,
  ]
  const options = { ...JAR_DOWNLOAD, retries, ...(sha1 && { expectedHash: sha1 }) }
  await downloadFile(first, file, { ...options, isPatient: second === undefined }).catch(async error => {
    if (!second) throw error
    log.warn(`The Fabric API is downloaded from the other source: ${messageOf(error)}`)
    await downloadFile(second, file, options)
  })
}

/** Holds the name of the last Fabric API for each game version that this instance had. */
function memoryFile(instanceId: string): string {
  return join(paths.instance(instanceId), 'fabric-api.json')
}

async function recordApi(
  instanceId: string,
  gameVersion: string,
  build: FabricApiBuild | undefined,
): Promise<void> {
  const file = memoryFile(instanceId)
  const known = fieldsOf(await readJson(file))
  if (build && known?.[gameVersion] !== build.name) {
    await writeWhole(file, JSON.stringify({ ...known, [gameVersion]: build.name }, null, 2))
  }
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

function readBuild(value: unknown): FabricApiBuild | undefined {
  const build = fieldsOf(value)
  const files = listOf(build?.files, fieldsOf) ?? []
  const file = files.find(({ primary }) => primary === true) ?? files[0]
  const url = textOf(file?.url)
  const name = textOf(file?.filename)?.split(/[\\/]/).at(-1) ?? ''
  if (!url || !/^[^:]+\.jar$/i.test(name)) return undefined
  const sha1 = textOf(memberOf(file, 'hashes', 'sha1')) ?? null
  return { version: textOf(build?.version_number) ?? '', url, sha1, name }
}
