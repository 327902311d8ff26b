/** Plans which files a version needs on this computer, where they come from, and where they are stored. */

import { join } from 'node:path'
import { MOJANG } from '../../../../shared/constants.js'
import { logger } from '../../../util/logger.js'
import { compareVersions } from '../../java/required.js'
import { paths } from '../../paths.js'
import type {
  ExtractRule,
  FileDownload,
  InstallPlan,
  PlannedFile,
  PlannedNative,
  ResolvedVersion,
  VersionArgument,
  VersionLibrary,
  VersionRuleContext,
} from '../types.js'
import { type DocumentOptions, resolveVersion } from './manifest.js'
import {
  buildContext,
  classifierOf,
  evaluateRules,
  isNativeLibrary,
  nativeArch,
  nativeClassifier,
  wantedNativeArch,
} from './rules.js'

export interface PlanOptions extends Omit<DocumentOptions, 'localDirs'> {
  /** Launch features that differ from the defaults. */
  features?: Record<string, boolean>
}

const LOGGING_LIBRARY = 'org.apache.logging.log4j:log4j-core:'
const SAFE_LOGGING = '2.16'

const log = logger.scope('install')

/** Reads and writes nothing but the cached version documents. */
export async function buildPlan(
  instanceId: string,
  versionId: string,
  { features, ...options }: PlanOptions = {},
): Promise<InstallPlan> {
  const version = await resolveVersion(versionId, { ...options, localDirs: versionSearchDirs(instanceId) })
  const context = contextFor(version, features)
  const libraries = version.libraries.filter(library => evaluateRules(library.rules, context))
  const { candidates, skipped } = findNatives(libraries, context)
  for (const entry of skipped) log.info(`No native library for this computer: ${entry}`)
  const jarId = version.jar ?? version.id
  return {
    version,
    jarId,
    context,
    libraries: withoutRepeats(libraries.map(planLibrary)),
    nativeLibraries: chooseNatives(withoutRepeats(candidates), context),
    skippedNatives: skipped,
    clientJar: planClientJar(version, jarId),
    loggingConfig: planLoggingConfig(version),
    javaVersion: version.javaVersion,
  }
}

/**
 * ARM computers with macOS or Windows can also run programs for x64. Versions without native libraries for
 * ARM are planned for x64, and then need a Java for x64, too.
 */
function contextFor({ libraries }: ResolvedVersion, features?: Record<string, boolean>): VersionRuleContext {
  const context = buildContext(features)
  const { os } = context
  if (os.arch !== 'arm64' || os.name === 'linux') return context
  const { candidates } = findNatives(
    libraries.filter(library => evaluateRules(library.rules, context)),
    context,
  )
  const processors = candidates.map(native => native?.arch)
  if (processors.length === 0 || processors.includes('arm64')) return context
  return { ...context, os: { ...os, arch: 'x64' } }
}

/** Folders in which version documents are searched before the network, in this order. */
export function versionSearchDirs(instanceId: string): string[] {
  return [paths.instanceVersions(instanceId), paths.versions, join(paths.cache, 'versions')]
}

/** Path of a jar in a Maven repository; null if the name isn't a valid coordinate. */
export function artifactPath(name: string, classifier?: string | null): string | null {
  const [group, artifact, version, ...rest] = name.split(':')
  if (!group || !artifact || !version) return null
  const ending = classifier || rest.join('-')
  const file = [artifact, version, ...(ending ? [ending] : [])].join('-')
  return `${group.replaceAll('.', '/')}/${artifact}/${version}/${file}.jar`
}

/** The subfolder in which a version looks for its native libraries; empty for none. */
export function nativesSubdir(jvmArguments: readonly VersionArgument[]): string {
  for (const argument of jvmArguments) {
    const text = typeof argument === 'string' ? argument : argument.value
    if (typeof text !== 'string') continue
    const tail = /^-Djava\.library\.path=\$\{natives_directory\}((?:\/[^/\\]*)*)$/.exec(text)?.[1]
    if (tail === undefined) continue
    const name = tail.replace(/^\/+|\/+$/g, '')
    return /^[A-Za-z0-9][A-Za-z0-9._-]*$/.test(name) ? name : ''
  }
  return ''
}

/** A library for the class path, from the game or a loader. */
function planLibrary(library: VersionLibrary): PlannedFile | null {
  if (isNativeLibrary(library)) return null
  const { name, downloads, natives, sha1, size } = library
  const artifact = downloads?.artifact
  if (artifact?.url) {
    return planFile(paths.libraries, artifact.path ?? artifactPath(name), artifact, {
      name,
      group: 'libraries',
    })
  }
  if (natives || artifact) return null
  // Loader profiles only name the coordinate and the repository.
  const relative = artifactPath(name)
  const base = library.url ?? MOJANG.librariesBase
  const url = `${base}${base.endsWith('/') ? '' : '/'}${relative}`
  const file = planFile(paths.libraries, relative, { url, sha1, size }, { name, group: 'libraries' })
  return file && { ...file, optional: !library.url }
}

/**
 * Finds all native libraries that the rules allow, for any processor. `skipped` lists those without a
 * download.
 */
function findNatives(
  libraries: VersionLibrary[],
  context: VersionRuleContext,
): { candidates: (PlannedNative | null)[]; skipped: string[] } {
  const candidates: (PlannedNative | null)[] = []
  const skipped: string[] = []
  for (const library of libraries) {
    const { name, downloads, natives, extract } = library
    const ownClassifier = classifierOf(library)
    if (ownClassifier && isNativeLibrary(library)) {
      // Some snapshots have the file in the usual place for libraries without a classifier.
      const download = downloads?.artifact ?? downloads?.classifiers?.[ownClassifier]
      candidates.push(planNative(name, ownClassifier, download, extract))
    } else if (natives) {
      const classifier = nativeClassifier(library, context)
      const download = classifier ? downloads?.classifiers?.[classifier] : undefined
      if (classifier && download?.url) candidates.push(planNative(name, classifier, download, extract))
      else skipped.push(`${name} (${classifier ?? `none for ${context.os.name}`})`)
    }
  }
  return { candidates, skipped }
}

function planNative(
  name: string,
  classifier: string,
  download: FileDownload | undefined,
  extract: ExtractRule | undefined,
): PlannedNative | null {
  const relative = download?.path ?? artifactPath(name, classifier)
  const file = planFile(paths.libraries, relative, download, { name, group: 'natives' })
  if (!file || !relative) return null
  return {
    ...file,
    relative,
    key: name.split(':', 2).join(':'),
    classifier,
    arch: nativeArch(classifier),
    extract: extract ?? null,
  }
}

/**
 * Newer versions list a library's natives for every processor. Keeps those for this computer, or else those
 * that name no processor, which are for x64.
 */
function chooseNatives(candidates: PlannedNative[], context: VersionRuleContext): PlannedNative[] {
  const variants = new Map<string, PlannedNative[]>()
  for (const native of candidates) variants.set(native.key, [...(variants.get(native.key) ?? []), native])
  const wanted = wantedNativeArch(context)
  return [...variants].flatMap(([key, group]) => {
    const matching = group.filter(native => native.arch === wanted)
    if (matching.length > 0) return matching
    const neutral = group.filter(native => native.arch === null)
    const choice = neutral.length > 0 ? neutral : group.slice(0, 1)
    if (neutral.length < group.length) {
      const machine = `${context.os.name}/${context.os.arch}`
      log.warn(`${key} has no native library for ${machine}, using ${choice[0]?.classifier}`)
    }
    return choice
  })
}

function planClientJar(version: ResolvedVersion, jarId: string): PlannedFile | null {
  return planFile(paths.versions, `${jarId}/${jarId}.jar`, version.downloads.client, {
    name: `${jarId}.jar`,
    group: 'client',
  })
}

/**
 * The version of the game's logging library, if that runs code which any other player can send in the chat. The game
 * maker's configuration prevents that.
 */
export function unsafeLogging({ libraries }: ResolvedVersion): string | undefined {
  const version = libraries.find(({ name }) => name.startsWith(LOGGING_LIBRARY))?.name.split(':')[2]
  return version !== undefined && compareVersions(version, SAFE_LOGGING) < 0 ? version : undefined
}

function planLoggingConfig(version: ResolvedVersion): PlannedFile | null {
  const file = version.logging?.client?.file
  const config = planFile(join(paths.assets, 'log_configs'), file?.id ?? 'client.xml', file, {
    name: 'logging configuration',
    group: 'logging',
  })
  return config && { ...config, optional: unsafeLogging(version) === undefined }
}

/** Null if there is no address, or if the path leads out of the folder. */
function planFile(
  folder: string,
  relative: string | null,
  download: FileDownload | undefined,
  { name, group }: Pick<PlannedFile, 'name' | 'group'>,
): PlannedFile | null {
  const dest = paths.within(folder, relative)
  if (!download?.url || !relative || !dest || dest === folder) return null
  const { url, sha1, size } = download
  const inLibraries = group === 'libraries' || group === 'natives'
  return {
    name,
    group,
    url,
    dest,
    ...(sha1 && { sha1 }),
    ...(size && { size }),
    ...(inLibraries && { relative }),
  }
}

/** Versions before 1.19 list a library a second time for its natives, but each file is needed only once. */
function withoutRepeats<T extends PlannedFile>(files: (T | null)[]): T[] {
  const byPlace = new Map<string, T>()
  for (const file of files) if (file && !byPlace.has(file.dest)) byPlace.set(file.dest, file)
  return [...byPlace.values()]
}
