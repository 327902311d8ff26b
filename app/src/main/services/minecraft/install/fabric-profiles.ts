/** Fabric's loader profiles: version documents that start the game with the loader. */
import { readdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { FABRIC } from '../../../../shared/constants.js'
import type { LoaderVersion } from '../../../../shared/records/loader.js'
import { gameOf } from '../../../../shared/version-name.js'
import { messageOf } from '../../../util/errors.js'
import { sizeOf } from '../../../util/files.js'
import { HttpError, type RequestOptions, requestJson } from '../../../util/http/index.js'
import { fieldsOf, readJson, textOf } from '../../../util/json.js'
import { logger } from '../../../util/logger.js'
import { paths } from '../../paths.js'
import type { VersionDocument } from '../types.js'
import { isWhole } from './downloads.js'
import { getManifest, metaDir, versionFolder } from './manifest.js'
import { artifactPath } from './plan.js'
import { readVersionDocument } from './version-document.js'

export interface LoaderProfile {
  loaderVersion: string
  document: VersionDocument
  /** The document as it came. */
  source: Record<string, unknown>
}

const REQUEST = { timeout: 20_000 }
const HURRIED_REQUEST = { timeout: 5000, retries: 0 }
const LIST_FRESH_MS = 6 * 60 * 60 * 1000
/** The first game version with a Fabric loader was released on this day. */
const FIRST_GAME = Date.parse('2018-10-24')
const LOADER = 'net.fabricmc:fabric-loader:'
/** The game's own main class would start it without its mods. Early loaders have several others. */
const WITHOUT_LOADER = /^net\.minecraft\.client\./

const log = logger.scope('loader')
let lastList: { gameVersion: string; at: number; versions: LoaderVersion[] } | undefined

/**
 * Fabric has no loader for a game version. Any other error means that it couldn't be asked, or that its files didn't
 * arrive.
 */
export class NoLoaderError extends Error {
  override readonly name = 'NoLoaderError'
  /** The game version is older than Fabric, so there will never be a loader or a mod for it. */
  readonly isFinal: boolean

  constructor(gameVersion: string, isFinal: boolean) {
    super(`There is no Fabric loader for version ${gameVersion}${isFinal ? '' : ' yet'}.`)
    this.isFinal = isFinal
  }
}

/**
 * Loader versions for a game version, newest first. With `hurry`, a server that doesn't answer is only asked
 * once.
 */
export async function loaderVersions(
  gameVersion: string,
  { force = false, hurry = false }: { force?: boolean; hurry?: boolean } = {},
): Promise<LoaderVersion[]> {
  const known = lastList
  if (!force && known?.gameVersion === gameVersion && Math.abs(Date.now() - known.at) < LIST_FRESH_MS) {
    return known.versions
  }
  const address = FABRIC.loaderVersions + encodeURIComponent(gameVersion)
  const reply = await requestJson(address, hurry ? HURRIED_REQUEST : REQUEST).catch(async error => {
    const isRefused = error instanceof HttpError && (error.status === 400 || error.status === 404)
    if (isRefused || (await isOlderThanFabric(gameVersion))) return []
    throw error
  })
  if (!Array.isArray(reply)) throw new Error('The list of Fabric loaders can’t be read.')
  const versions = reply.map(readLoaderVersion).filter(entry => entry !== null)
  if (versions.length === 0) throw new NoLoaderError(gameVersion, await isOlderThanFabric(gameVersion))
  lastList = { gameVersion, at: Date.now(), versions }
  return versions
}

/**
 * The profile for a game version: with the chosen loader, or else the newest stable one. If that can't be
 * fetched, one that any instance has used before serves, as long as its files are still there.
 */
export async function loaderProfile(
  gameVersion: string,
  { loaderVersion, hurry = false }: { loaderVersion?: string; hurry?: boolean } = {},
): Promise<LoaderProfile> {
  if (loaderVersion) return fetchProfile(gameVersion, loaderVersion)
  const stored = await storedProfile(gameVersion)
  const isHurried = hurry || stored !== undefined
  try {
    const versions = await loaderVersions(gameVersion, { hurry: isHurried })
    const newest = versions.find(entry => entry.stable) ?? versions[0]
    if (!newest) throw new NoLoaderError(gameVersion, false)
    return await fetchProfile(gameVersion, newest.version, isHurried ? HURRIED_REQUEST : undefined)
  } catch (error) {
    if (!stored) throw error
    log.warn(`Fabric ${stored.loaderVersion} from this computer is used: ${messageOf(error)}`)
    return stored
  }
}

async function fetchProfile(
  gameVersion: string,
  loaderVersion: string,
  request: RequestOptions = { ...REQUEST, isPatient: true },
): Promise<LoaderProfile> {
  const path = `${encodeURIComponent(gameVersion)}/${encodeURIComponent(loaderVersion)}/profile/json`
  const source = fieldsOf(await requestJson(FABRIC.loaderVersions + path, request))
  const document = readVersionDocument(source)
  if (
    !source ||
    !document?.mainClass ||
    WITHOUT_LOADER.test(document.mainClass) ||
    /[\\/]/.test(document.id)
  ) {
    throw new Error(`Fabric ${loaderVersion} sent no usable profile for version ${gameVersion}.`)
  }
  if (document.inheritsFrom !== gameVersion) {
    throw new Error(`The profile of Fabric ${loaderVersion} is not made for version ${gameVersion}.`)
  }
  // Some early loader versions contain characters that can't be in a folder name.
  const id = versionFolder(document.id)
  return { loaderVersion, document: { ...document, id }, source: { ...source, id } }
}

/** The newest profile for a game version on this computer whose loader is still complete. */
async function storedProfile(gameVersion: string): Promise<LoaderProfile | undefined> {
  const cached = join(metaDir(), 'versions')
  const cachedNames = (await readdir(cached).catch(() => [])).map(name => basename(name, '.json'))
  const files = cachedNames.map(name => ({ name, file: join(cached, `${name}.json`) }))
  for (const instanceId of await readdir(paths.instances).catch(() => [])) {
    const folder = join(paths.instances, instanceId, 'versions')
    const names = await readdir(folder).catch(() => [])
    files.push(...names.map(name => ({ name, file: join(folder, name, `${name}.json`) })))
  }
  const suitable = files.filter(({ name }) => gameOf(name) === gameVersion && name !== gameVersion)
  suitable.sort((a, b) => b.name.localeCompare(a.name, 'en', { numeric: true }))
  for (const { file } of suitable) {
    const profile = await readProfile(file)
    if (profile) return profile
  }
  return undefined
}

/** Undefined if the profile can't be read, or if a file of the loader is missing or damaged. */
async function readProfile(file: string): Promise<LoaderProfile | undefined> {
  const source = fieldsOf(await readJson(file))
  const document = readVersionDocument(source)
  // The game's own libraries have a full address for each file. The installer looks after those.
  const libraries = document?.libraries?.filter(({ url, downloads }) => url && !downloads) ?? []
  const loaderVersion = libraries.find(({ name }) => name.startsWith(LOADER))?.name.slice(LOADER.length)
  if (!source || !document?.mainClass || !loaderVersion) return undefined
  for (const { name, size } of libraries) {
    const jar = paths.within(paths.libraries, artifactPath(name))
    const present = jar && (await sizeOf(jar))
    if (!present || (size && present !== size) || !isWhole(jar)) return undefined
  }
  return { loaderVersion, document, source }
}

async function isOlderThanFabric(gameVersion: string): Promise<boolean> {
  const { versions } = await getManifest().catch(() => ({ versions: [] }))
  const released = versions.find(({ id }) => id === gameVersion)?.releaseTime
  return Date.parse(released ?? '') < FIRST_GAME
}

function readLoaderVersion(value: unknown): LoaderVersion | null {
  const loader = fieldsOf(fieldsOf(value)?.loader)
  const version = textOf(loader?.version)
  if (!loader || !version) return null
  return { version, stable: loader.stable !== false, maven: textOf(loader.maven) ?? null }
}
