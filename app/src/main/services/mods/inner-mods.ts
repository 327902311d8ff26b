/** Finds the mods inside a mod's jar. The loader loads them, too, so other mods may need them. */
import { ZipArchive } from '../../util/zip.js'
import { readModMetadata } from './metadata.js'

export interface InnerMod {
  /** The mod's own id, and any others that it provides. */
  ids: string[]
  version: string
  /** Ids of the mods that it needs. */
  requires: string[]
}

const INNER_JAR = /^META-INF\/(jars|jarjar)\/[^/]+\.jar$/i
const MAX_JARS = 300
const MAX_JAR_BYTES = 64 * 1024 * 1024
/** Jars inside jars inside jars are common. */
const MAX_DEPTH = 5

/**
 * Slower than reading anything else about a mod, because every inner jar is unpacked. Skips jars that can't
 * be read.
 */
export async function readInnerMods(jarPath: string): Promise<InnerMod[]> {
  const found: InnerMod[] = []
  let jarsLeft = MAX_JARS
  async function look(archive: ZipArchive, depth: number): Promise<void> {
    for (const name of archive.fileNames().filter(name => INNER_JAR.test(name))) {
      if (jarsLeft === 0) return
      jarsLeft -= 1
      try {
        const inner = ZipArchive.inside(await archive.readAsync(name, MAX_JAR_BYTES))
        const { id, version, provides, requires } = readModMetadata(inner)
        found.push({ ids: id ? [id, ...provides] : provides, version: version ?? '', requires })
        if (depth < MAX_DEPTH) await look(inner, depth + 1)
      } catch {
        // The loader skips it, too.
      }
    }
  }
  try {
    const archive = ZipArchive.open(jarPath)
    await look(archive, 1).finally(() => archive.close())
  } catch {
    // The list of mods shows what is wrong with it.
  }
  return found
}
