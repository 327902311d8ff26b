/** Finds mods in the Modrinth catalogue that fit an instance, and installs them with the mods they need. */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { MODRINTH } from '../../shared/constants.js'
import { loaderName } from '../../shared/loader-name.js'
import type {
  HitView,
  ModrinthInstallRequest,
  ModrinthInstallResult,
  ModrinthTarget,
  ModSearchQuery,
  ModSearchResult,
} from '../../shared/records/catalogue.js'
import type { InstanceRecord } from '../../shared/records/instances.js'
import type { ListedMod, ModInstallResult } from '../../shared/records/mods.js'
import { messageOf } from '../util/errors.js'
import { diskTrouble } from '../util/files.js'
import { downloadFile, HttpError, requestJson } from '../util/http/index.js'
import { logger } from '../util/logger.js'
import { isPlainObject } from '../util/objects.js'
import * as instances from './instances.js'
import { JsonStore } from './json-store.js'
import * as mods from './mods/index.js'
import { paths } from './paths.js'
import * as settings from './settings.js'

/**
 * Parsed JSON whose fields are still unchecked. Values pass through `asText`, `listOf` or
 * `isPlainObject` before they are relied on as text, lists or objects.
 */
type Document = Record<string, unknown>

/** A version of a project with the file to install. Both have been checked. */
interface Choice {
  projectId: string
  id: string
  name: string
  number: string
  file: string
  url: URL
  /**
   * The fields are named as the options of `downloadFile`, because `fetchInto` spreads this object
   * straight into them.
   */
  digest: { expectedHash: string; algorithm: string }
  requires: Need[]
}

interface InstalledFiles {
  version: 1
  /**
   * The keys come from `placeOf`, the values are file names of installed mods.
   */
  files: Record<string, string>
}

/** Something that a mod needs: any version of a project, or exactly one. */
interface Need {
  /**
   * Either field may be an empty string if the catalogue left it out, but `choiceOf` drops a need
   * without a usable id. An empty `version` means that any fitting version will do.
   */
  project: string
  version: string
}

const FILE_HOST = 'cdn.modrinth.com'
const DOMAIN = 'modrinth.com'
const DEFAULT_LOADER = 'fabric'
/**
 * Ids become parts of request addresses, and a version's id also names a folder in the cache. So
 * there must be no dots or slashes, and 64 characters is the longest that passes.
 */
const CATALOGUE_ID = /^[A-Za-z0-9][A-Za-z0-9_-]{0,63}$/

const PAGE_SIZE = 20
const MAX_OFFSET = 5000
const QUERY_LENGTH = 120
const DESCRIPTION_LENGTH = 320
const MAX_CATEGORIES = 4
const FRESH_MS = 60_000
const MAX_CACHED = 120
/** Far more mods than any mod needs, even indirectly. */
const MAX_REQUIRED = 200
const REQUEST = { timeout: 20_000 }
const DOWNLOAD = { timeout: 120_000 }

/** Categories for what a mod runs on. The search has filtered by that already. */
const IGNORED_CATEGORIES = new Set([
  ...['fabric', 'forge', 'neoforge', 'quilt', 'liteloader', 'modloader', 'rift', 'babric'],
  ...['bukkit', 'spigot', 'paper', 'purpur', 'folia', 'sponge', 'bungeecord', 'waterfall', 'velocity'],
  ...['minecraft', 'datapack', 'iris', 'optifine', 'canvas', 'vanilla'],
])

const log = logger.scope('modrinth')
/** Search results by the address of the request. */
const searchCache = new Map<string, { at: number; value: ModSearchResult }>()
/** The file of each project that was installed, by instance, what it was for, and project. */
let filesOf: JsonStore<InstalledFiles> | undefined

export async function search(instanceId: string, query: ModSearchQuery = {}): Promise<ModSearchResult> {
  const target = targetOf(instances.requireInstance(instanceId))
  const text = String(query.query ?? '')
    .trim()
    .slice(0, QUERY_LENGTH)
  // A missing or unreadable offset gives NaN and then 0. The rest is cut to whole numbers within
  // bounds: 37.9 becomes 37, -5 becomes 0 and 9000 becomes 5000.
  const offset = Math.min(Math.max(Math.trunc(Number(query.offset)) || 0, 0), MAX_OFFSET)
  // The full address is also the cache key. It holds the text, target and offset but not the
  // instance, so instances with the same version and loader share results. Without a text there is
  // nothing to be relevant to, so the most downloaded mods come first.
  const address = `${MODRINTH.api}/search?${new URLSearchParams({
    query: text,
    facets: facetsFor(target),
    index: text === '' ? 'downloads' : 'relevance',
    limit: String(PAGE_SIZE),
    offset: String(offset),
  })}`
  const known = searchCache.get(address)
  // The copy leaves the stored value untouched, and `marked` runs again even for a cached result,
  // because mods may have been installed or removed since.
  if (known && Date.now() - known.at < FRESH_MS) return marked(instanceId, { ...known.value, cached: true })

  const answer = await ask(address)
  const document = isPlainObject(answer) ? answer : {}
  // The cached hits stay at `installed: false`. Whether a mod is there depends on the instance, so
  // only `marked` fills that in, on copies.
  const hits = listOf(document.hits).map(hit => ({ ...hitView(hit), installed: false }))
  const value: ModSearchResult = {
    hits,
    total: Number(document.total_hits) || hits.length,
    offset,
    pageSize: PAGE_SIZE,
    ...target,
    cached: false,
  }
  searchCache.set(address, { at: Date.now(), value })
  // Only entries older than `FRESH_MS` are dropped here, so the limit decides when to tidy up, not
  // how many fresh results may be kept.
  if (searchCache.size > MAX_CACHED) {
    for (const [key, { at }] of searchCache) if (Date.now() - at >= FRESH_MS) searchCache.delete(key)
  }
  return marked(instanceId, value)
}

/** Marks the hits that the instance has. */
function marked(instanceId: string, result: ModSearchResult): ModSearchResult {
  // If the list can't be read, no hit is marked as installed, but the search still works.
  const files = installedFiles()?.data.files ?? {}
  const isInstalled = ({ id }: HitView) => {
    const file = files[placeOf(instanceId, id, result)]
    // A remembered name isn't enough, since the file may have been deleted in the meantime. The
    // instance has to contain it in one of its forms.
    return file !== undefined && mods.hasAny(instanceId, mods.formsOf(file))
  }
  return { ...result, hits: result.hits.map(hit => ({ ...hit, installed: isInstalled(hit) })) }
}

export function install(instanceId: string, request: ModrinthInstallRequest): Promise<ModrinthInstallResult> {
  // The title is known only if the project was among the cached search results. Otherwise the
  // installation goes ahead with an empty list of titles.
  const hits = [...searchCache.values()].flatMap(({ value }) => value.hits)
  const title = hits.find(({ id }) => id === request.projectId)?.title
  return mods.whileArriving(instanceId, title === undefined ? [] : [title], () =>
    installNow(instanceId, request),
  )
}

async function installNow(
  instanceId: string,
  { projectId, versionId }: ModrinthInstallRequest,
): Promise<ModrinthInstallResult> {
  const instance = instances.requireInstance(instanceId)
  const project = assertCatalogueId(projectId, 'project')
  const wanted = versionId ? assertCatalogueId(versionId, 'version') : undefined
  const target = targetOf(instance)
  // Without a game version, `versionsFor` would leave out that filter and could offer a file for
  // any version of the game.
  if (!target.gameVersion) throw new Error('Choose a game version for this instance first.')

  const choice = await choose(project, wanted, target)
  const result = { ...(await fetchInto(instanceId, choice, target)), switchedOn: [], projects: [project] }
  // Only one file was fetched so far, so its failure is the failure of the whole request. Mods
  // that are merely needed are treated differently: `addRequired` lists their failures and carries
  // on.
  const [failed] = result.failed
  if (failed) throw new Error(failed.reason)
  // A duplicate counts as success, because the mod is there already.
  if (result.installed.length + result.duplicates.length === 0) throw new Error('Nothing was installed.')
  noteFile(placeOf(instanceId, project, target), result)
  log.info(
    `Installed ${choice.name || project} ${choice.number} for ${target.gameVersion} (${target.loader})`,
  )

  // These names must be taken before `addRequired`, which appends to `result.installed`.
  // `replaceOthers` gets both lists: everything that was installed, and what the player picked.
  const chosen = result.installed.map(({ name }) => name)
  await addRequired(instanceId, choice, target, result)
  const installed = result.installed.map(({ name }) => name)
  return {
    ...result,
    others: await mods.replaceOthers(instanceId, installed, chosen),
    project: { id: project, name: choice.name },
    version: { id: choice.id, number: choice.number, file: choice.file, url: choice.url.href },
  }
}

export function facetsFor({ gameVersion, loader }: Pick<ModrinthTarget, 'gameVersion' | 'loader'>): string {
  // All outer entries have to match, while those within an inner list are alternatives. For 1.20.1
  // and Fabric this gives `[["project_type:mod"],["categories:fabric"],["versions:1.20.1"]]`.
  const facets = [['project_type:mod'], [`categories:${loader}`]]
  if (gameVersion) facets.push([`versions:${gameVersion}`])
  return JSON.stringify(facets)
}

export function targetOf(instance: Pick<InstanceRecord, 'loader' | 'version'> | null): ModrinthTarget {
  const type = instance?.loader?.type
  // The loader's own game version goes before the instance's. Without an instance, the result is
  // no game version and Fabric as an assumed loader. The loader is in lower case because it is
  // compared and sent to the catalogue as it is.
  return {
    gameVersion: (instance?.loader?.gameVersion || instance?.version || '').trim() || null,
    loader: (type ?? '').trim().toLowerCase() || DEFAULT_LOADER,
    loaderIsAssumed: !type,
  }
}

export function hitView(value: unknown): HitView {
  const hit: Document = isPlainObject(value) ? value : {}
  // The categories meant for display are preferred, and the full list is used only if there are
  // none. Loaders and platforms are removed before the cut to four, so that they don't take up
  // places.
  const shown = listOf(hit.display_categories)
  const icon = asText(hit.icon_url)
  return {
    id: asText(hit.project_id) || asText(hit.id),
    slug: asText(hit.slug),
    title: asText(hit.title) || 'Mod without a name',
    description: asText(hit.description).slice(0, DESCRIPTION_LENGTH),
    author: asText(hit.author),
    icon: icon.startsWith('https://') ? icon : null,
    downloads: Number(hit.downloads) || 0,
    follows: Number(hit.follows) || 0,
    categories: (shown.length > 0 ? shown : listOf(hit.categories))
      .map(String)
      .filter(name => !IGNORED_CATEGORIES.has(name.toLowerCase()))
      .slice(0, MAX_CATEGORIES),
    updated: Date.parse(asText(hit.date_modified)) || 0,
  }
}

/** The jar file of a version that contains the mod itself. */
export function pickFile(version: unknown): Document | null {
  const files = listOf(isPlainObject(version) ? version.files : undefined)
    .filter(isPlainObject)
    .filter(({ url, filename }) => Boolean(url) && /\.jar$/i.test(asText(filename)))
  // The primary file wins only if it is a JAR, since others were filtered out above. Otherwise the
  // first JAR counts, and null means that there is none.
  return files.find(({ primary }) => primary === true) ?? files[0] ?? null
}

/** Returns the address if mods may be downloaded from there, and throws otherwise. */
export function assertTrustedFileUrl(value: unknown): URL {
  const address = asText(value)
  if (!URL.canParse(address)) throw new Error('The catalogue gave no valid address for this file.')
  const url = new URL(address)
  if (url.protocol !== 'https:') throw new Error('Mods are only downloaded over a secure connection.')
  const host = url.hostname.toLowerCase()
  // The dot before the domain matters: `cdn.modrinth.com` passes, but `notmodrinth.com`, which
  // merely ends in the same letters, doesn't.
  if (host !== FILE_HOST && !host.endsWith(`.${DOMAIN}`)) {
    throw new Error(`This file is stored at ${host}, and the launcher doesn’t download from there.`)
  }
  return url
}

async function choose(
  projectId: string,
  versionId: string | undefined,
  { gameVersion, loader }: ModrinthTarget,
): Promise<Choice> {
  const versions = await versionsFor(projectId, gameVersion, loader)
  if (versions.length === 0) {
    throw new Error(`There’s no version of this mod for ${loaderName(loader)} and Minecraft ${gameVersion}.`)
  }
  // The newest comes first. Tests of what isn't finished can damage worlds, so they only count if there's nothing else.
  const newest = versions.find(({ version_type }) => version_type === 'release') ?? versions[0]
  // A requested version is looked up among those that fit the target, so one for another loader or
  // game version is refused even if it exists.
  const version = versionId ? versions.find(({ id }) => id === versionId) : newest
  if (!version)
    throw new Error(
      `This version of the mod isn’t made for ${loaderName(loader)} and Minecraft ${gameVersion}.`,
    )
  return choiceOf(version)
}

/** The version that a mod's author has chosen counts, whatever game versions it is listed for. */
async function chooseNeeded({ project, version }: Need, target: ModrinthTarget): Promise<Choice> {
  if (version === '') return choose(project, undefined, target)
  const answer = await ask(`${MODRINTH.api}/version/${encodeURIComponent(version)}`)
  if (!isPlainObject(answer)) throw new Error('The catalogue’s reply can’t be read.')
  // An exact version isn't compared with the target here, unlike in `choose`.
  return choiceOf(answer)
}

function choiceOf(version: Document): Choice {
  const file = pickFile(version)
  // Missing files, checksums or ids throw here, before anything is downloaded.
  if (!file) throw new Error('This version of the mod has no JAR file.')
  const digest = digestOf(file)
  if (!digest) throw new Error('The catalogue gives no checksum for this file, so it can’t be checked.')
  return {
    projectId: asText(version.project_id),
    id: assertCatalogueId(version.id, 'version'),
    name: asText(version.name),
    number: asText(version.version_number),
    file: asText(file.filename).split(/[\\/]/).at(-1) ?? '',
    url: assertTrustedFileUrl(file.url),
    digest,
    requires: listOf(version.dependencies)
      .filter(isPlainObject)
      .filter(({ dependency_type }) => dependency_type === 'required')
      .map(({ project_id, version_id }) => ({ project: asText(project_id), version: asText(version_id) }))
      .filter(({ project, version }) => CATALOGUE_ID.test(version || project)),
  }
}

/** Downloads the file, checks it, and installs it unless `isWanted` refuses. */
async function fetchInto(
  instanceId: string,
  { id, file, url, digest }: Choice,
  target: ModrinthTarget,
  isWanted: (path: string) => boolean | Promise<boolean> = () => true,
): Promise<ModInstallResult> {
  const { keepInstallers: isKept, retries } = settings.all().downloads
  // Kept files lie in a folder per version, so equal file names of different versions don't
  // collide. Otherwise the staging folder is temporary and is removed below.
  const staging = isKept ? join(paths.cache, 'mod-files', id) : await mods.stagingFolder()
  try {
    const path = join(staging, mods.sanitizeInstallName(file))
    await downloadFile(url.href, path, { ...DOWNLOAD, retries, ...digest }).catch(error => {
      throw catalogueError(error, url.href)
    })
    // This has to come after the download, which can take long enough for the instance to change.
    refuseOtherTarget(instanceId, target)
    // `isWanted` needs the downloaded file to look at. If it refuses, an empty list is installed,
    // so the caller still gets a result of the usual shape. The `await` keeps the staging folder
    // in place until the installation has ended.
    return await mods.install(instanceId, (await isWanted(path)) ? [path] : [])
  } finally {
    if (!isKept) await rm(staging, { recursive: true, force: true }).catch(() => {})
  }
}

/** The player may remove the instance or change its version while a mod is being downloaded. */
function refuseOtherTarget(instanceId: string, { gameVersion, loader }: ModrinthTarget): void {
  const { name, ...instance } = instances.requireInstance(instanceId)
  const now = targetOf(instance)
  if (now.gameVersion === gameVersion && now.loader === loader) return
  throw new Error(
    `${name} has another version now, and this file was for ${loaderName(loader)} and ${gameVersion}.`,
  )
}

/**
 * Installs the mods that a mod needs, and the ones that those need. One that the instance has already is only
 * switched on. What can't be installed is listed in `failed`, with its name.
 */
async function addRequired(
  instanceId: string,
  first: Choice,
  target: ModrinthTarget,
  result: ModInstallResult & Pick<ModrinthInstallResult, 'switchedOn' | 'projects'>,
): Promise<void> {
  // The key is the exact version if there is one, else the project. Setting a key again neither
  // moves it nor makes the loop visit it twice, so mods that need each other don't cause an
  // endless loop.
  const needs = new Map<string, Need>()
  const add = ({ requires }: Choice) => {
    for (const need of requires)
      if (need.project !== first.projectId) needs.set(need.version || need.project, need)
  }
  // Ids of versions already dealt with. Two different needs can lead to the same one, for instance
  // when one mod names the project and another its exact version.
  const done = new Set([first.id])
  // Parts of the mods handled so far, which `findSame` gets to judge whether a mod in the instance
  // will do. `learn` therefore has to run for the first mod before the loop starts.
  const users: mods.ModPart[] = []
  const learn = async ({ dir, installed, duplicates }: ModInstallResult) => {
    for (const { name } of [...installed, ...duplicates])
      users.push(...(await mods.readParts(join(dir, name))))
  }
  let tries = 0
  add(first)
  await learn(result)
  // Those that are added meanwhile come at the end.
  for (const need of needs.values()) {
    try {
      refuseOtherTarget(instanceId, target)
      // Counted before the check, so 200 needs are tried. Each one after that throws and ends up
      // in `failed`.
      tries += 1
      if (tries > MAX_REQUIRED)
        throw new Error(`The launcher installs at most ${MAX_REQUIRED} mods at a time.`)
      const choice = await chooseNeeded(need, target)
      if (done.has(choice.id)) continue
      done.add(choice.id)
      let same: ListedMod | undefined
      const added = await fetchInto(instanceId, choice, target, async path => {
        const gameVersion = target.gameVersion ?? ''
        // `same` is set in this callback while `fetchInto` runs, and is read again below. A copy
        // that is switched off gets enabled, so no second one is installed.
        same = await mods.findSame(instanceId, path, { gameVersion, users, isExact: need.version !== '' })
        if (same && !same.enabled) {
          await mods.setEnabled(instanceId, same.fileName, true)
          result.switchedOn.push(same.displayName)
        }
        return !same
      })
      // If the instance had the mod, its existing file is noted. If `same` is undefined, the
      // default of `noteFile` applies: the first installed or duplicate file.
      noteFile(placeOf(instanceId, choice.projectId, target), added, same?.fileName)
      result.projects.push(choice.projectId)
      result.installed.push(...added.installed)
      result.flagged.push(...added.flagged)
      result.failed.push(...added.failed)
      result.blocked += added.blocked
      // This also happens when the mod was there already, because what it needs may still be
      // missing.
      add(choice)
      await learn(added)
    } catch (error) {
      // One mod that fails doesn't stop the loop, so the others are still installed.
      const reason = diskTrouble(error) ?? messageOf(error)
      log.warn(`A mod that ${first.name || first.projectId} requires could not be installed: ${reason}`)
      result.failed.push({ source: await titleOf(need), reason })
    }
  }
}

/** Remembers which file a project has, so that the catalogue's page shows that it's there. */
function noteFile(
  place: string,
  { installed, duplicates }: ModInstallResult,
  known = [...installed, ...duplicates][0]?.name,
): void {
  if (known !== undefined) installedFiles()?.patch({ files: { [place]: known } })
}

/** Once the game's version has changed, the mod is needed in another one, too. */
function placeOf(
  instanceId: string,
  project: string,
  target: Pick<ModrinthTarget, 'gameVersion' | 'loader'>,
): string {
  // An example is `my-instance/fabric/1.20.1/AbCd1234`. `marked` and `noteFile` must build the
  // same key, or an installed mod isn't recognised.
  return [instanceId, target.loader, target.gameVersion, project].join('/')
}

/** Undefined as long as another program holds the file: the catalogue can do without it. */
function installedFiles(): JsonStore<InstalledFiles> | undefined {
  if (filesOf) return filesOf
  const store = new JsonStore<InstalledFiles>({
    file: paths.files.catalogueMods,
    defaults: { version: 1, files: {} },
  })
  try {
    store.load()
    // The store is remembered only after it has loaded, so a failure is tried again at the next
    // call.
    filesOf = store
  } catch (error) {
    log.warn(`The list of mods from the catalogue could not be read: ${messageOf(error)}`)
  }
  return filesOf
}

/** What players call a project. If the catalogue doesn't tell, they can still search for its id. */
async function titleOf({ project, version }: Need): Promise<string> {
  if (project === '') return version
  // This runs while a failure is being reported, so an error of its own is swallowed and the id is
  // shown.
  const answer = await ask(`${MODRINTH.api}/project/${encodeURIComponent(project)}`).catch(() => undefined)
  return (isPlainObject(answer) && asText(answer.title)) || project
}

async function versionsFor(
  projectId: string,
  gameVersion: string | null,
  loader: string,
): Promise<Document[]> {
  // The catalogue expects lists as JSON text, such as `["fabric"]`.
  const query = new URLSearchParams({ loaders: JSON.stringify([loader]) })
  if (gameVersion) query.set('game_versions', JSON.stringify([gameVersion]))
  const answer = await ask(`${MODRINTH.api}/project/${encodeURIComponent(projectId)}/version?${query}`)
  if (!Array.isArray(answer)) throw new Error('The catalogue’s list of versions can’t be read.')
  return answer.filter(isPlainObject)
}

async function ask(address: string): Promise<unknown> {
  try {
    return await requestJson(address, REQUEST)
  } catch (error) {
    throw catalogueError(error, address)
  }
}

function catalogueError(error: unknown, address: string): unknown {
  const status = error instanceof HttpError ? error.status : undefined
  // A 404 means a missing mod only for addresses of a project, version or file. For the search it
  // says nothing about a mod, so that error is passed on unchanged. The new error is returned, not
  // thrown; callers throw it.
  if (status === 404 && !address.startsWith(`${MODRINTH.api}/search`))
    return new Error('This mod is no longer in the catalogue.', { cause: error })
  if (status === 410) {
    return new Error('The catalogue has changed. Update the launcher to use it again.', { cause: error })
  }
  return error
}

function assertCatalogueId(value: unknown, kind: 'project' | 'version'): string {
  const id = asText(value).trim()
  if (!CATALOGUE_ID.test(id)) throw new Error(`"${id.slice(0, 40)}" is not the id of a ${kind}.`)
  return id
}

function digestOf({ hashes }: Document): Choice['digest'] | null {
  const known: Document = isPlainObject(hashes) ? hashes : {}
  // The stronger SHA-512 is preferred and SHA-1 is the fallback. With neither, the null makes
  // `choiceOf` refuse the file.
  const algorithm = ['sha512', 'sha1'].find(name => asText(known[name]) !== '')
  return algorithm ? { expectedHash: asText(known[algorithm]).toLowerCase(), algorithm } : null
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

function asText(value: unknown): string {
  // Anything but text and numbers becomes an empty string, which lets callers add a fallback with
  // `||`.
  return typeof value === 'string' || typeof value === 'number' ? String(value) : ''
}
