/** Extracts the mods' own pictures from their jars for the page. */
import { existsSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { messageOf } from '../../util/errors.js'
import { clearLeftovers, listFolder, makeFolder, replace } from '../../util/files.js'
import { randomId, shortId } from '../../util/hash.js'
import { imageSize } from '../../util/image-size.js'
import { logger } from '../../util/logger.js'
import type { ZipArchive } from '../../util/zip.js'
import { paths } from '../paths.js'

/** Folder inside the cache folder, and the same part of the pictures' addresses. */
export const ICON_DIR = 'mod-icons'

const ADDRESS = `app://cache/${ICON_DIR}/`
const ID_LENGTH = 16
const MAX_ICON_BYTES = 4 * 1024 * 1024
/** A picture of a few KB can ask for gigabytes of memory when it's drawn. */
const MAX_ICON_SIDE = 2048
const MAX_ENTRY_NAME = 160

const log = logger.scope('mods')

/** Deletes unfinished pictures of a launcher that was killed. */
export function clearHalfWritten(): void {
  const folder = join(paths.cache, ICON_DIR)
  if (existsSync(folder)) clearLeftovers(folder)
}

/** The picture that most looks like the mod's logo. */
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

export interface ModIcon {
  /** The picture's address for the page, once it has been saved. */
  address: string
  /** Saves the picture in the cache, if it isn't there yet. Resolves to false if that fails. */
  keep(): Promise<boolean>
}

/** Reads the logo from an open jar; null if there is none. */
export function readModIcon(archive: ZipArchive, logoPath: string | null): ModIcon | null {
  const entry = logoPath ? archive.get(logoPath) : undefined
  if (!entry || entry.uncompressedSize === 0 || entry.uncompressedSize > MAX_ICON_BYTES) return null
  // The id depends on the content: a renamed jar keeps its picture, and a new version gets its own.
  const id = shortId(`${entry.name}:${entry.crc32}:${entry.uncompressedSize}`, ID_LENGTH)
  const address = `${ADDRESS}${id}.png`
  if (hasIcon(address)) return { address, keep: async () => true }
  try {
    const picture = archive.read(entry, MAX_ICON_BYTES)
    const { width, height } = imageSize(picture) ?? { width: Infinity, height: Infinity }
    if (Math.max(width, height) > MAX_ICON_SIDE) return null
    return { address, keep: () => keep(address, picture) }
  } catch (error) {
    log.warn(`The picture ${entry.name} could not be read: ${messageOf(error)}`)
    return null
  }
}

/**
 * Returns a function that checks whether a picture still exists, because "Clear cache" deletes them. Meant
 * for checking many at once.
 */
export function keptIcons(): (address: string) => boolean {
  const names = new Set(listFolder(join(paths.cache, ICON_DIR)))
  return address => names.has(address.slice(ADDRESS.length))
}

function hasIcon(address: string): boolean {
  return existsSync(join(paths.cache, ICON_DIR, basename(address)))
}

async function keep(address: string, picture: Buffer): Promise<boolean> {
  const folder = join(paths.cache, ICON_DIR)
  const name = basename(address)
  const temporary = join(folder, `.${name}.${randomId(8)}.${process.pid}.tmp`)
  try {
    makeFolder(folder)
    // Written synchronously: for such a small file, that is faster than using another thread, and a first
    // listing has hundreds.
    writeFileSync(temporary, picture)
    await replace(temporary, join(folder, name))
    return true
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    log.warn(`A mod's picture could not be saved: ${messageOf(error)}`)
    return false
  }
}
