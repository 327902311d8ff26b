/** Reads what a mod needs, and the mods inside its jar. The loader loads them, too, so other mods may need them. */
import { whenReleased } from '../../util/held.js'
import { ZipArchive } from '../../util/zip.js'
import { type JarMetadata, readModMetadata } from './metadata.js'

/** One mod, in a file of its own or inside another one. */
export interface ModPart {
  /** The mod's own id, and any others that it provides. */
  ids: readonly string[]
  version: string
  needs: readonly Need[]
}

export interface Need {
  id: string
  /** Versions that fit; empty if all do. */
  ranges: readonly string[]
}

const INNER_JAR = /^META-INF\/(jars|jarjar)\/[^/]+\.jar$/i
const MAX_JARS = 300
const MAX_JAR_BYTES = 64 * 1024 * 1024
/** Jars inside jars inside jars are common. */
const MAX_DEPTH = 5

/**
 * The mod in a jar, followed by those inside it. Slower than reading anything else about a mod, because every inner
 * jar is unpacked. Skips jars that can't be read.
 */
export async function readParts(jarPath: string): Promise<ModPart[]> {
  const found: ModPart[] = []
  let jarsLeft = MAX_JARS
  async function look(archive: ZipArchive, depth: number): Promise<void> {
    found.push(partOf(readModMetadata(archive)))
    if (depth > MAX_DEPTH) return
    for (const name of archive.fileNames().filter(name => INNER_JAR.test(name))) {
      if (jarsLeft === 0) return
      jarsLeft -= 1
      try {
        await look(ZipArchive.inside(await archive.readAsync(name, MAX_JAR_BYTES)), depth + 1)
      } catch {
        // The loader skips it, too.
      }
    }
  }
  try {
    const archive = await whenReleased(() => ZipArchive.open(jarPath))
    await look(archive, 1).finally(() => archive.close())
  } catch {
    // The list of mods shows what is wrong with it.
  }
  return found
}

function partOf({ id, version, provides, requires, accepts }: JarMetadata): ModPart {
  return {
    ids: id ? [id, ...provides] : provides,
    version: version ?? '',
    needs: requires.map(id => ({ id, ranges: accepts.get(id) ?? [] })),
  }
}
