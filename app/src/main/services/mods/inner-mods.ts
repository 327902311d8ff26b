/** Reads what a mod needs, and the mods inside its jar. The loader loads them, too, so other mods may need them. */
import { whenReleased } from '../../util/held.js'
import { ZipArchive } from '../../util/zip.js'
import { readModMetadata } from './metadata.js'

/** One mod, in a file of its own or inside another one. */
export interface ModPart {
  /** The mod's own id, and any others that it provides. */
  ids: readonly string[]
  version: string
  needs: readonly Need[]
  /** The names under which its blocks and items are in worlds. Mostly its id, but not for all mods. */
  blockOwners: readonly string[]
}

export interface Need {
  id: string
  /** Versions that fit; empty if all do. */
  ranges: readonly string[]
}

const BLOCK_OWNER = /^assets\/([^/]+)\/(?:blockstates|items|models\/item)\//
const INNER_JAR = /^META-INF\/(jars|jarjar)\/[^/]+\.jar$/i
const MAX_JARS = 300
const MAX_JAR_BYTES = 64 * 1024 * 1024
/** Jars inside jars inside jars are common. */
const MAX_DEPTH = 5

/** The mod in a jar, followed by those inside it. Skips jars that can't be read. */
export async function readParts(jarPath: string): Promise<ModPart[]> {
  const found: ModPart[] = []
  try {
    for await (const archive of archivesIn(jarPath)) found.push(...partIn(archive))
  } catch {
    // The list of mods shows what is wrong with it.
  }
  return found
}

/** Whether this is true for one of the jars inside a mod's jar. */
export async function someInside(
  jarPath: string,
  ownFiles: readonly string[],
  isWanted: (archive: ZipArchive) => boolean,
): Promise<boolean> {
  // Most mods are alone in their jar, and this one was just read.
  if (!ownFiles.some(name => INNER_JAR.test(name))) return false
  for await (const archive of archivesIn(jarPath)) if (isWanted(archive)) return true
  return false
}

/** A jar, followed by those inside it. Slower than reading anything else about a mod, because each is unpacked. */
export async function* archivesIn(jarPath: string): AsyncGenerator<ZipArchive> {
  let jarsLeft = MAX_JARS
  async function* unpack(archive: ZipArchive, depth: number): AsyncGenerator<ZipArchive> {
    yield archive
    if (depth > MAX_DEPTH) return
    for (const name of archive.fileNames().filter(name => INNER_JAR.test(name))) {
      if (jarsLeft === 0) return
      jarsLeft -= 1
      const inner = await archive
        .readAsync(name, MAX_JAR_BYTES)
        .then(ZipArchive.inside)
        .catch(() => undefined)
      if (inner) yield* unpack(inner, depth + 1)
    }
  }
  const archive = await whenReleased(() => ZipArchive.open(jarPath))
  try {
    yield* unpack(archive, 1)
  } finally {
    archive.close()
  }
}

function partIn(archive: ZipArchive): ModPart[] {
  try {
    const { id, version, provides, requires, accepts, entryNames } = readModMetadata(archive)
    const needs = requires.map(id => ({ id, ranges: accepts.get(id) ?? [] }))
    const blockOwners = [...new Set(entryNames.flatMap(name => BLOCK_OWNER.exec(name)?.[1] ?? []))]
    return [{ ids: id ? [id, ...provides] : provides, version: version ?? '', needs, blockOwners }]
  } catch {
    return []
  }
}
