/** Reads version documents and the list of versions. Leaves out anything malformed. */

import type { ManifestEntry } from '../../../../shared/records/versions.js'
import { fieldsOf, listOf, mapOf, numberOf, textOf, withoutGaps } from '../../../util/json.js'
import type {
  AssetIndexReference,
  FileDownload,
  OsRule,
  VersionArgument,
  VersionDocument,
  VersionLibrary,
  VersionManifest,
  VersionRule,
} from '../types.js'

/** Null if there is no id. */
export function readVersionDocument(value: unknown): VersionDocument | null {
  // Only the id is indispensable. Each other field is read on its own, so one that is malformed
  // doesn't cost the rest of the document. A parent named by `inheritsFrom` is only noted here,
  // not merged.
  const fields = fieldsOf(value)
  const id = textOf(fields?.id)
  if (!fields || !id) return null
  const argumentLists = fieldsOf(fields.arguments)
  // Stays undefined if the document has no such object, so that callers can tell this from a Java
  // requirement and choose a default.
  const java = fieldsOf(fields.javaVersion)
  return withoutGaps({
    id,
    inheritsFrom: textOf(fields.inheritsFrom),
    type: textOf(fields.type),
    time: textOf(fields.time),
    releaseTime: textOf(fields.releaseTime),
    mainClass: textOf(fields.mainClass),
    jar: textOf(fields.jar),
    assets: textOf(fields.assets),
    assetIndex: readAssetIndex(fields.assetIndex),
    downloads: mapOf(fields.downloads, readDownload),
    logging: readLogging(fields.logging),
    javaVersion:
      java && withoutGaps({ component: textOf(java.component), majorVersion: numberOf(java.majorVersion) }),
    complianceLevel: numberOf(fields.complianceLevel),
    libraries: listOf(fields.libraries, readLibrary),
    arguments:
      argumentLists &&
      withoutGaps({
        game: listOf(argumentLists.game, readArgument),
        jvm: listOf(argumentLists.jvm, readArgument),
      }),
    minecraftArguments: textOf(fields.minecraftArguments),
    legacyArguments: textOf(fields.legacyArguments),
    sourceUrl: textOf(fields.sourceUrl),
    sourceSha1: textOf(fields.sourceSha1),
  })
}

/** Null if there is no list of versions. */
export function readManifest(value: unknown): Pick<VersionManifest, 'latest' | 'versions'> | null {
  const fields = fieldsOf(value)
  const versions = listOf(fields?.versions, readManifestEntry)
  // A list in which no entry is usable is treated like no list at all. A missing `latest` is
  // tolerated.
  if (!versions?.length) return null
  const latest = fieldsOf(fields?.latest)
  return {
    latest: withoutGaps({ release: textOf(latest?.release), snapshot: textOf(latest?.snapshot) }),
    versions,
  }
}

/**
 * An entry needs an id and an address to be of use. The other fields become empty text if they are
 * absent, so callers must expect that in `type`, `releaseTime` and `sha1`.
 */
function readManifestEntry(value: unknown): ManifestEntry | undefined {
  const fields = fieldsOf(value)
  const id = textOf(fields?.id)
  const url = textOf(fields?.url)
  if (!id || !url) return undefined
  return {
    id,
    type: textOf(fields?.type) ?? '',
    releaseTime: textOf(fields?.releaseTime) ?? '',
    url,
    sha1: textOf(fields?.sha1) ?? '',
  }
}

/**
 * The name is required because the classifier is cut from it: `a:b:1:natives-linux` gives
 * `natives-linux` in `classifierOf`.
 */
function readLibrary(value: unknown): VersionLibrary | undefined {
  const fields = fieldsOf(value)
  const name = textOf(fields?.name)
  if (!fields || !name) return undefined
  const rules = readRules(fields.rules)
  // The whole library is dropped, because keeping it without its rules would make it apply to
  // every computer.
  if (rules === 'unreadable') return undefined
  const downloads = fieldsOf(fields.downloads)
  const extract = fieldsOf(fields.extract)
  // `natives` and `downloads.classifiers` must stay undefined if they are absent: `isNativeOnly`
  // compares both with undefined to recognise libraries with separate natives.
  return withoutGaps({
    name,
    url: textOf(fields.url),
    sha1: textOf(fields.sha1),
    size: numberOf(fields.size),
    rules,
    natives: mapOf(fields.natives, textOf),
    downloads:
      downloads &&
      withoutGaps({
        artifact: readDownload(downloads.artifact),
        classifiers: mapOf(downloads.classifiers, readDownload),
      }),
    extract: extract && withoutGaps({ exclude: listOf(extract.exclude, textOf) }),
  })
}

/**
 * An argument is either plain text, which always applies, or an object with rules whose value is
 * one text or a list of them.
 */
function readArgument(value: unknown): VersionArgument | undefined {
  if (typeof value === 'string') return value
  const fields = fieldsOf(value)
  const argument = typeof fields?.value === 'string' ? fields.value : listOf(fields?.value, textOf)
  const rules = readRules(fields?.rules)
  // Drops an object without a usable value, and one whose rules would be lost.
  if (argument === undefined || rules === 'unreadable') return undefined
  return withoutGaps({ rules, value: argument })
}

/** If none of an entry's rules can be read, the entry never applies. */
function readRules(value: unknown): VersionRule[] | undefined | 'unreadable' {
  const rules = listOf(value, readRule)
  // `evaluateRules` takes an empty list to mean that the entry always applies, so a list that
  // became empty only through reading needs its own mark. `[]` is returned as it is, but a list
  // with a single malformed rule gives `unreadable`. If at least one rule of several can be read,
  // the readable ones are kept.
  return Array.isArray(value) && value.length > 0 && rules?.length === 0 ? 'unreadable' : rules
}

/**
 * A rule without an action still counts. `evaluateRules` accepts only `allow`, so if such a rule
 * is the last to match, the entry doesn't apply.
 */
function readRule(value: unknown): VersionRule | undefined {
  const fields = fieldsOf(value)
  return (
    fields &&
    withoutGaps({
      action: textOf(fields.action) ?? '',
      os: readOsRule(fields.os),
      features: mapOf(fields.features, Boolean),
    })
  )
}

/**
 * `version` is the text of a regular expression, while `versionRange` holds plain releases.
 * `matchesOs` includes `min` and excludes `max`: from `10.0` to `10.0.22000`, the release
 * `10.0.19045` matches, but `10.0.22000` doesn't.
 */
function readOsRule(value: unknown): OsRule | undefined {
  const fields = fieldsOf(value)
  const range = fieldsOf(fields?.versionRange)
  return (
    fields &&
    withoutGaps({
      name: textOf(fields.name),
      arch: textOf(fields.arch),
      version: textOf(fields.version),
      versionRange: range && withoutGaps({ min: textOf(range.min), max: textOf(range.max) }),
    })
  )
}

/**
 * Serves client downloads, library files, the asset index and the logging file alike. None of its
 * fields is required, so callers must be ready for a download without an address or a hash.
 */
function readDownload(value: unknown): FileDownload | undefined {
  const fields = fieldsOf(value)
  return (
    fields &&
    withoutGaps({
      url: textOf(fields.url),
      sha1: textOf(fields.sha1),
      size: numberOf(fields.size),
      path: textOf(fields.path),
    })
  )
}

function readAssetIndex(value: unknown): AssetIndexReference | undefined {
  const fields = fieldsOf(value)
  const id = textOf(fields?.id)
  if (!fields || !id) return undefined
  // The object is a download with an id, so `readDownload` reads the shared fields from the same
  // object; `totalSize` isn't among them and is added here.
  return withoutGaps({ id, ...readDownload(fields), totalSize: numberOf(fields.totalSize) })
}

/**
 * If the result isn't undefined, `client` is always present, though its fields may not be. Unlike
 * an asset index, a logging file without an id is kept.
 */
function readLogging(value: unknown): VersionDocument['logging'] {
  const client = fieldsOf(fieldsOf(value)?.client)
  if (!client) return undefined
  const file = fieldsOf(client.file)
  return {
    client: withoutGaps({
      argument: textOf(client.argument),
      type: textOf(client.type),
      file: file && withoutGaps({ id: textOf(file.id), ...readDownload(file) }),
    }),
  }
}
