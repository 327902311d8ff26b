/** The mods' own pictures, taken out of their jars for the page. */
import { existsSync, mkdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { messageOf } from '../../util/errors.js'
import { writeWhole } from '../../util/files.js'
import { shortId } from '../../util/hash.js'
import { logger } from '../../util/logger.js'
import { ZipArchive } from '../../util/zip.js'
import { paths } from '../paths.js'

/** The folder below the cache folder, and the same part of the pictures' addresses. */
export const ICON_DIR = 'mod-icons'

const ADDRESS = `app://cache/${ICON_DIR}/`
const ID_LENGTH = 16
const MAX_ICON_BYTES = 4 * 1024 * 1024
const MAX_ENTRY_NAME = 160

const log = logger.scope('mods')

/** The entry that looks most like the mod's logo. */
export function findLogoEntry(entryNames: readonly string[], modId: string | null): string | null {
  const candidates = entryNames.filter(
    name => name.length < MAX_ENTRY_NAME && /\.png$/i.test(name) && /icon|logo/i.test(name),
  )
  const id = modId?.toLowerCase().replaceAll('-', '')
  const own = id ? candidates.find(name => name.toLowerCase().includes(id)) : undefined
  const depth = (name: string) => name.split('/').length
  const byPlace = (one: string, other: string) => depth(one) - depth(other) || one.length - other.length
  return own ?? candidates.toSorted(byPlace)[0] ?? null
}

/** The address of the logo's copy in the cache; null when there is none to show. Never fails. */
export async function cacheModIcon(jarPath: string, logoPath: string | null): Promise<string | null> {
  if (!logoPath) return null
  try {
    const archive = ZipArchive.open(jarPath)
    try {
      const entry = archive.get(logoPath)
      if (!entry || entry.uncompressedSize === 0 || entry.uncompressedSize > MAX_ICON_BYTES) return null
      // By content, so that a renamed jar keeps its picture and a newer one brings its own.
      const id = shortId(`${entry.name}:${entry.crc32}:${entry.uncompressedSize}`, ID_LENGTH)
      const folder = join(paths.cache, ICON_DIR)
      const file = join(folder, `${id}.png`)
      if (!existsSync(file)) {
        mkdirSync(folder, { recursive: true })
        await writeWhole(file, await archive.readAsync(entry, MAX_ICON_BYTES))
      }
      return `${ADDRESS}${id}.png`
    } finally {
      archive.close()
    }
  } catch (error) {
    log.warn(`The picture of ${basename(jarPath)} can't be shown: ${messageOf(error)}`)
    return null
  }
}

/** False after the cache was cleared. */
export function hasIcon(address: string): boolean {
  return existsSync(join(paths.cache, ICON_DIR, basename(address)))
}
