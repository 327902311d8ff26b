/** Reads the description in a mod's jar, for any mod loader. */
import type { ModLoaderId } from '../../../shared/records/mods.js'
import { isPlainObject } from '../../util/objects.js'
import { ZipArchive } from '../../util/zip.js'
import { findLogoEntry } from './icons.js'
import { manifestValue, parseLenientJson, parseToml } from './lenient-parsers.js'

export interface JarMetadata {
  loader: ModLoaderId
  id: string | null
  name: string | null
  version: string | null
  authors: string[]
  description: string
  /** The archive entry with the logo. */
  logoPath: string | null
  mcVersions: string[]
  requires: string[]
  /** The versions that it accepts of other mods, by their ids. Only Fabric's descriptions are read for them. */
  accepts: ReadonlyMap<string, string[]>
  provides: string[]
  entryNames: string[]
  mixinCount: number
}

type Fields = Omit<JarMetadata, 'loader' | 'entryNames' | 'mixinCount'>
type Document = Record<string, unknown>

const FABRIC = 'fabric.mod.json'
const QUILT = /^quilt\.mod\.json5?$/
const FORGE = /^META-INF\/(neoforge\.mods|neoforge|mods)\.toml$/i
const LEGACY = 'mcmod.info'
const MANIFEST = 'META-INF/MANIFEST.MF'
const MIXIN_CONFIG = '.mixins.json'
const MAX_DOCUMENT_BYTES = 1024 * 1024

const MAX_PEOPLE = 8
const MAX_GAME_VERSIONS = 6
const MAX_IDS = 200
const PREFERRED_ICON = '128'
/** The game, its loaders and Java. Mods require them, but they aren't mods. */
const NOT_MODS = new Set(
  'minecraft java fabricloader quilt_loader forge neoforge minecraftforge fml mcp javafml'.split(' '),
)
/** Old mods name their loader in various ways, such as `mod_MinecraftForge` or `Forge1.8-11.14`. */
const OLD_FORGE = /^(mod_)?(minecraft ?)?forge(\d|$)/i
/** Placeholder for the version in the jar's manifest. */
const BUILT_VERSION = /^\$\{file\.jarVersion\}$/
/** Placeholders that the mod's build tool should have replaced. */
const UNFILLED = /\$\{|@[A-Za-z_.]{1,60}@|^extension '/

const NOTHING: Fields = {
  id: null,
  name: null,
  version: null,
  authors: [],
  description: '',
  logoPath: null,
  mcVersions: [],
  requires: [],
  accepts: new Map(),
  provides: [],
}

export function isMixinConfig(entryName: string): boolean {
  return entryName.endsWith(MIXIN_CONFIG)
}

/** If the description can't be read, the mod has no name. */
export function readModMetadata(archive: ZipArchive): JarMetadata {
  const entryNames = archive.fileNames()
  const { loader, ...fields } = describeFrom(archive, entryNames)
  const logo = fields.logoPath?.replace(/^\/+/, '')
  return {
    loader,
    ...fields,
    // Some mods name a picture that isn't in the jar.
    logoPath: logo && archive.has(logo) ? logo : findLogoEntry(entryNames, fields.id),
    entryNames,
    mixinCount: entryNames.filter(isMixinConfig).length,
  }
}

/** Opens a jar, calls `look` and closes it again. Throws if the file isn't an archive. */
export function lookInto<T>(jarPath: string, look: (archive: ZipArchive) => T): T {
  const archive = ZipArchive.open(jarPath)
  try {
    return look(archive)
  } finally {
    archive.close()
  }
}

/**
 * Whether a jar has one of these mods. A name like theirs isn't enough, because players bring mods with any name.
 * Without a description that can be read, nothing but the name says what a file is, so this is true.
 */
export function mayBeMod(jarPath: string, ids: readonly string[]): boolean {
  try {
    const { id } = lookInto(jarPath, readModMetadata)
    return id === null || ids.includes(id)
  } catch {
    return true
  }
}

/**
 * Uses the first description that can be read. If there is none, the name of the first one still shows the
 * loader.
 */
function describeFrom(archive: ZipArchive, entryNames: string[]): Fields & { loader: ModLoaderId } {
  const read = (name: string) => archive.read(name, MAX_DOCUMENT_BYTES)
  const readJson = (name: string): unknown => {
    try {
      return parseLenientJson(read(name))
    } catch {
      return undefined
    }
  }
  let loader: ModLoaderId = 'unknown'

  if (archive.has(FABRIC)) {
    const document = readJson(FABRIC)
    if (isPlainObject(document)) return { loader: 'fabric', ...fromFabric(document) }
    loader = 'fabric'
  }
  const quilt = entryNames.find(name => QUILT.test(name))
  if (quilt !== undefined) {
    const document = readJson(quilt)
    if (isPlainObject(document)) return { loader: 'quilt', ...fromQuilt(document) }
    if (loader === 'unknown') loader = 'quilt'
  }
  const forge = entryNames.find(name => FORGE.test(name))
  if (forge !== undefined) {
    const isNeo = /neoforge/i.test(forge)
    const document = parseToml(read(forge))
    const builtVersion = () =>
      archive.has(MANIFEST) ? manifestValue(read(MANIFEST), 'Implementation-Version') : null
    if (document) return fromForge(document, isNeo, builtVersion)
    if (loader === 'unknown') loader = isNeo ? 'neoforge' : 'forge'
  }
  if (archive.has(LEGACY)) {
    const fields = fromLegacy(readJson(LEGACY))
    if (fields) return { loader: 'forge', ...fields }
    if (loader === 'unknown') loader = 'forge'
  }
  return { loader, ...NOTHING }
}

function fromFabric(document: Document): Fields {
  const depends = recordOf(document.depends ?? document.requires)
  return {
    id: trimmed(document.id),
    name: filled(document.name) ?? trimmed(document.id),
    version: filled(document.version),
    description: proseOf(document.description),
    authors: peopleOf(document.authors ?? document.contributors),
    logoPath: iconOf(document.icon),
    mcVersions: gameVersionsOf(depends.minecraft),
    requires: modIds(Object.keys(depends)),
    accepts: new Map(
      Object.entries(depends).map(([id, ranges]) => [
        id,
        listOf(ranges).filter(range => typeof range === 'string'),
      ]),
    ),
    provides: modIds(listOf(document.provides).map(trimmed)),
  }
}

function fromQuilt(document: Document): Fields {
  const quilt = recordOf(document.quilt_loader)
  const metadata = recordOf(quilt.metadata)
  const depends = listOf(quilt.depends).map(entry => (isPlainObject(entry) ? entry : { id: entry }))
  const { contributors } = metadata
  return {
    id: trimmed(quilt.id),
    name: filled(metadata.name) ?? trimmed(quilt.id),
    version: filled(quilt.version),
    description: proseOf(metadata.description),
    // The members are the contributors' names, each with their role.
    authors: peopleOf(isPlainObject(contributors) ? Object.keys(contributors) : contributors),
    logoPath: iconOf(metadata.icon),
    mcVersions: gameVersionsOf(depends.find(({ id }) => id === 'minecraft')?.versions),
    requires: modIds(depends.filter(({ optional }) => optional !== true).map(({ id }) => trimmed(id))),
    accepts: new Map(),
    provides: modIds(listOf(quilt.provides).map(entry => trimmed(isPlainObject(entry) ? entry.id : entry))),
  }
}

function fromForge(
  document: Document,
  isNeo: boolean,
  builtVersion: () => string | null | undefined,
): Fields & { loader: ModLoaderId } {
  const mods = listOf(document.mods).filter(isPlainObject).map(foldNames)
  // Some mods have authors and logo outside the list of mods.
  const mod = { ...foldNames(document), ...mods[0] }
  const id = trimmed(mod.modid)
  const needs = needsOf(document.dependencies, id)
  const version = trimmed(mod.version)
  const madeForNeo =
    isNeo || /neoforge/i.test(trimmed(mod.loaderversion) ?? '') || needs.some(need => need.id === 'neoforge')
  return {
    loader: madeForNeo ? 'neoforge' : 'forge',
    id,
    name: filled(mod.displayname) ?? id,
    version: filled(BUILT_VERSION.test(version ?? '') ? builtVersion() : version),
    description: proseOf(mod.description),
    authors: Array.isArray(mod.authors) ? peopleOf(mod.authors) : namesIn(trimmed(mod.authors)),
    logoPath: trimmed(mod.logofile ?? mod.logo ?? mod.icon),
    mcVersions: gameVersionsOf(needs.find(need => need.id === 'minecraft')?.range),
    requires: modIds(needs.filter(need => need.isRequired).map(need => need.id)),
    accepts: new Map(),
    provides: modIds(mods.slice(1).map(other => trimmed(other.modid))),
  }
}

/**
 * The dependencies are listed under the mod's own id, or in one plain list. Entries under another id are left
 * over from a template.
 */
function needsOf(
  dependencies: unknown,
  id: string | null,
): { id: string | null; range: unknown; isRequired: boolean }[] {
  const own = isPlainObject(dependencies)
    ? Object.entries(dependencies).find(([name]) => name.toLowerCase() === id?.toLowerCase())?.[1]
    : dependencies
  return listOf(own)
    .filter(isPlainObject)
    .map(foldNames)
    .map(({ modid, versionrange, mandatory, required, type }) => ({
      id: trimmed(modid)?.toLowerCase() ?? null,
      range: versionrange,
      isRequired:
        (mandatory ?? required) === undefined
          ? (trimmed(type) ?? 'required').toLowerCase() === 'required'
          : (mandatory ?? required) === true,
    }))
}

function fromLegacy(document: unknown): Fields | undefined {
  const list = Array.isArray(document) ? document : listOf(recordOf(document).modList)
  const [mod, ...others] = list.filter(isPlainObject)
  if (!mod) return undefined
  const needs = [...listOf(mod.requiredMods), ...listOf(mod.dependencies)].flatMap(idsIn)
  return {
    id: trimmed(mod.modid),
    name: filled(mod.name) ?? trimmed(mod.modid),
    version: filled(mod.version),
    description: proseOf(mod.description),
    authors: peopleOf(mod.authorList ?? mod.authors ?? mod.author),
    logoPath: trimmed(mod.logoFile),
    mcVersions: gameVersionsOf(mod.mcversion ?? mod.acceptedMinecraftVersions),
    requires: modIds(needs),
    accepts: new Map(),
    provides: modIds(others.map(other => trimmed(other.modid))),
  }
}

/** Reads ids from a text such as `required-after:Forge@[10,),CoFHCore`. */
function idsIn(value: unknown): string[] {
  const text = (trimmed(value) ?? '').slice(0, 1000)
  return text
    .replace(/@[[(][^\])]*[\])]?/g, '')
    .split(/[,;]/)
    .map(part => part.replace(/^.*:/, '').trim())
    .filter(id => !OLD_FORGE.test(id))
}

function trimmed(value: unknown): string | null {
  if (typeof value === 'string') return value.trim() === '' ? null : value.trim()
  return typeof value === 'number' ? String(value) : null
}

function filled(value: unknown): string | null {
  const text = trimmed(value)
  return text !== null && UNFILLED.test(text.slice(0, 200)) ? null : text
}

/** A list contains the lines of the text. */
function proseOf(value: unknown): string {
  return Array.isArray(value) ? value.map(trimmed).join(' ') : (trimmed(value) ?? '')
}

function recordOf(value: unknown): Document {
  return isPlainObject(value) ? value : {}
}

function listOf(value: unknown): unknown[] {
  if (value === undefined || value === null) return []
  return Array.isArray(value) ? value : [value]
}

function foldNames(table: Document): Document {
  return Object.fromEntries(Object.entries(table).map(([name, value]) => [name.toLowerCase(), value]))
}

function peopleOf(value: unknown): string[] {
  return listOf(value)
    .map(person => trimmed(isPlainObject(person) ? (person.name ?? person.id) : person))
    .filter(name => name !== null)
    .slice(0, MAX_PEOPLE)
}

function namesIn(text: string | null): string[] {
  return (text ?? '')
    .split(',')
    .map(name => name.trim())
    .filter(name => name !== '')
    .slice(0, MAX_PEOPLE)
}

/** One picture, or one for each size. */
function iconOf(value: unknown): string | null {
  if (typeof value !== 'object' || value === null) return trimmed(value)
  const sizes = new Map<string, unknown>(Object.entries(value))
  return trimmed(sizes.get(PREFERRED_ICON)) ?? [...sizes.values()].map(trimmed).find(Boolean) ?? null
}

/** Mods for any version name none. */
function gameVersionsOf(value: unknown): string[] {
  return listOf(isPlainObject(value) ? (value.version ?? value.any ?? value.all) : value)
    .map(filled)
    .filter(version => version !== null && version !== '*')
    .filter(version => version !== null)
    .slice(0, MAX_GAME_VERSIONS)
}

function modIds(ids: readonly (string | null)[]): string[] {
  const known = new Set<string>()
  for (const id of ids) if (id && !NOT_MODS.has(id.toLowerCase())) known.add(id)
  return [...known].slice(0, MAX_IDS)
}
