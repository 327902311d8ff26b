/** Finds well-known libraries in a jar, and their versions in Maven's files. */
import type { LibraryRecord } from '../../../../shared/records/scan.js'
import { KNOWN_LIBRARIES } from '../rules/tables.js'

export interface MavenCoordinate {
  group: string
  artifact: string
  version: string | null
}

const PROPERTIES_NAME = /(?:^|!\/)meta-inf\/maven\/([^/]+)\/([^/]+)\/pom\.properties$/i

/** Undefined if the entry isn't a description of a library. */
export function mavenCoordinate(entryName: string, text: string): MavenCoordinate | undefined {
  const [, folder, name] = PROPERTIES_NAME.exec(entryName) ?? []
  if (!folder || !name) return undefined
  const properties = new Map<string, string>()
  for (const line of text.split(/\r?\n/)) {
    const equals = line.indexOf('=')
    if (equals > 0) properties.set(line.slice(0, equals).trim().toLowerCase(), line.slice(equals + 1).trim())
  }
  return {
    group: properties.get('groupid') ?? folder.replaceAll('-', '.'),
    artifact: properties.get('artifactid') ?? name,
    version: properties.get('version') ?? null,
  }
}

export function findLibraries(
  names: readonly string[],
  coordinates: readonly MavenCoordinate[],
): LibraryRecord[] {
  const byKey = new Map(coordinates.map(found => [`${found.group}:${found.artifact}`, found]))
  return KNOWN_LIBRARIES.flatMap(({ id, label, pattern, maven, riskyBelow }) => {
    const path = names.find(name => pattern.test(name))
    if (path === undefined) return []
    const declared = byKey.get(maven)
    const version = declared?.version ?? null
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
  const [, first, second] = /(\d+)\.(\d+)/.exec(version ?? '') ?? []
  if (first === undefined || second === undefined) return false
  return Number(first) < major || (Number(first) === major && Number(second) < minor)
}
