/** Finds well-known libraries in a jar, and their versions in Maven's files. */
import type { LibraryRecord } from '../../../../shared/records/scan.js'

/**
 * A row of the table below. `pattern` alone decides whether the library is reported; `maven` is
 * looked up afterwards and can only add a version, so a copied library without Maven files is
 * still found.
 */
interface KnownLibrary {
  id: string
  label: string
  /** Matches the names of the library's entries. */
  pattern: RegExp
  /** Maven group and artifact, which are used to find its version. */
  maven: string
  /** Versions below this one have a security hole, which the note describes. */
  riskyBelow?: readonly [version: readonly [major: number, minor: number], note: string]
}

/**
 * Joined as `group:artifact`, the first two fields must equal a library's `maven` text exactly,
 * including case. `version` is null if the properties have no such line.
 */
export interface MavenCoordinate {
  group: string
  artifact: string
  version: string | null
}

/** Libraries that many mods contain. */
const KNOWN_LIBRARIES: readonly KnownLibrary[] = [
  {
    id: 'log4j-core',
    label: 'Apache Log4j',
    pattern: /(^|\/)org\/apache\/logging\/log4j\//i,
    maven: 'org.apache.logging.log4j:log4j-core',
    riskyBelow: [[2, 17], 'A chat message can be enough to run foreign code through it (Log4Shell).'],
  },
  {
    id: 'log4j-api',
    label: 'Apache Log4j API',
    pattern: /(^|\/)org\/apache\/logging\/log4j\//i,
    maven: 'org.apache.logging.log4j:log4j-api',
    riskyBelow: [[2, 17], 'It belongs to a Log4j that a chat message can take over (Log4Shell).'],
  },
  {
    id: 'commons-text',
    label: 'Apache Commons Text',
    pattern: /(^|\/)org\/apache\/commons\/text\//i,
    maven: 'org.apache.commons:commons-text',
    riskyBelow: [[1, 10], 'Texts from outside can make it run code (CVE-2022-42889).'],
  },
  {
    id: 'commons-collections',
    label: 'Apache Commons Collections',
    pattern: /(^|\/)org\/apache\/commons\/collections\//i,
    maven: 'commons-collections:commons-collections',
    riskyBelow: [[4, 0], 'Data from outside can make old versions run code (CVE-2015-7501).'],
  },
  {
    id: 'snakeyaml',
    label: 'SnakeYAML',
    pattern: /(^|\/)org\/yaml\/snakeyaml\//i,
    maven: 'org.yaml:snakeyaml',
    riskyBelow: [[2, 0], 'A prepared settings file can make it run code (CVE-2022-1471).'],
  },
  {
    id: 'gson',
    label: 'Gson',
    pattern: /(^|\/)com\/google\/gson\//i,
    maven: 'com.google.code.gson:gson',
  },
  {
    id: 'guava',
    label: 'Guava',
    pattern: /(^|\/)com\/google\/common\//i,
    maven: 'com.google.guava:guava',
  },
  { id: 'okhttp', label: 'OkHttp', pattern: /(^|\/)okhttp3\//i, maven: 'com.squareup.okhttp3:okhttp' },
  { id: 'netty', label: 'Netty', pattern: /(^|\/)io\/netty\//i, maven: 'io.netty:netty-common' },
  { id: 'jna', label: 'JNA', pattern: /(^|\/)com\/sun\/jna\//i, maven: 'net.java.dev.jna:jna' },
  { id: 'lwjgl', label: 'LWJGL', pattern: /(^|\/)org\/lwjgl\//i, maven: 'org.lwjgl:lwjgl' },
  {
    id: 'fabric-loader',
    label: 'Fabric Loader',
    pattern: /(^|\/)net\/fabricmc\/loader\//i,
    maven: 'net.fabricmc:fabric-loader',
  },
  {
    id: 'fabric-api',
    label: 'Fabric API',
    pattern: /(^|\/)net\/fabricmc\/fabric-api\//i,
    maven: 'net.fabricmc.fabric-api:fabric-api',
  },
  {
    id: 'mixin',
    label: 'Mixin',
    pattern: /(^|\/)org\/spongepowered\/asm\/mixin\//i,
    maven: 'org.spongepowered:mixin',
  },
  { id: 'oshi', label: 'OSHI', pattern: /(^|\/)oshi\//i, maven: 'com.github.oshi:oshi-core' },
  {
    id: 'night-config',
    label: 'NightConfig',
    pattern: /(^|\/)com\/electronwill\/nightconfig\//i,
    maven: 'com.electronwill.night-config:core',
  },
  {
    id: 'authlib',
    label: 'authlib',
    pattern: /(^|\/)com\/mojang\/authlib\//i,
    maven: 'com.mojang:authlib',
  },
]

/**
 * Also matches inside nested archives, whose entries follow `!/`. For
 * `META-INF/maven/com.google.code.gson/gson/pom.properties` it captures `com.google.code.gson` and
 * `gson`.
 */
const PROPERTIES_NAME = /(?:^|!\/)meta-inf\/maven\/([^/]+)\/([^/]+)\/pom\.properties$/i

/** Undefined if the entry isn't a description of a library. */
export function mavenCoordinate(entryName: string, text: string): MavenCoordinate | undefined {
  // Without a match, `exec` gives null and the empty array leaves both names undefined, so the
  // text of other entries is never parsed.
  const [, folder, name] = PROPERTIES_NAME.exec(entryName) ?? []
  if (!folder || !name) return undefined
  const properties = new Map<string, string>()
  for (const line of text.split(/\r?\n/)) {
    // Only the first equals sign separates, so a value may contain more of them. Lines without
    // one, or with nothing before it, are skipped.
    const equals = line.indexOf('=')
    // Keys are stored in lower case, which is why `groupId` is looked up as `groupid` below. If a
    // key is repeated, its last value counts.
    if (equals > 0) properties.set(line.slice(0, equals).trim().toLowerCase(), line.slice(equals + 1).trim())
  }
  return {
    group: properties.get('groupid') ?? folder.replaceAll('-', '.'),
    artifact: properties.get('artifactid') ?? name,
    version: properties.get('version') ?? null,
  }
}

/**
 * Reports each known library at most once, in the order of the table, with the first entry that
 * matches as its path. Coordinates without a matching entry produce no record.
 */
export function findLibraries(
  names: readonly string[],
  coordinates: readonly MavenCoordinate[],
): LibraryRecord[] {
  // If two coordinates have the same group and artifact, the later one replaces the earlier.
  const byKey = new Map(coordinates.map(found => [`${found.group}:${found.artifact}`, found]))
  return KNOWN_LIBRARIES.flatMap(({ id, label, pattern, maven, riskyBelow }) => {
    const path = names.find(name => pattern.test(name))
    if (path === undefined) return []
    const declared = byKey.get(maven)
    const version = declared?.version ?? null
    // Libraries without `riskyBelow` leave `bound` undefined, and so are never marked as risky.
    const [bound, note] = riskyBelow ?? []
    const risky = bound !== undefined && isBelow(version, bound)
    return {
      id,
      label,
      version,
      path,
      declaredBy: declared ? maven : null,
      risky,
      note: risky ? (note ?? null) : null,
    }
  })
}

/** False if the version can't be read. */
function isBelow(version: string | null, [major, minor]: readonly [number, number]): boolean {
  // Takes the first two numbers joined by a dot, wherever they stand: `2.14.1` gives 2 and 14. A
  // null version or a lone `2` gives no match.
  const [, first, second] = /(\d+)\.(\d+)/.exec(version ?? '') ?? []
  if (first === undefined || second === undefined) return false
  // Compares numbers, not text: against the bound 2.17, version 2.9 is below because 9 < 17,
  // though as text it would sort after. 2.17 itself isn't below, and neither is 3.0, as the minor
  // number counts only when the major ones are equal.
  return Number(first) < major || (Number(first) === major && Number(second) < minor)
}
