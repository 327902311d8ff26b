/** The mods' own pictures, taken out of their jars for the page. */
import { existsSync, readdirSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { messageOf } from '../../util/errors.js'
import { clearLeftovers, makeFolder, replace } from '../../util/files.js'
import { randomId, shortId } from '../../util/hash.js'
import { logger } from '../../util/logger.js'
import type { ZipArchive } from '../../util/zip.js'
import { paths } from '../paths.js'

/** The folder below the cache folder, and the same part of the pictures' addresses. */
export const ICON_DIR = 'mod-icons'

const ADDRESS = `app://cache/${ICON_DIR}/`
const ID_LENGTH = 16
const MAX_ICON_BYTES = 4 * 1024 * 1024
const MAX_ENTRY_NAME = 160

const log = logger.scope('mods')

/** Removes pictures that a launcher had only half written when it was killed. */
export function clearHalfWritten(): void {
  const folder = join(paths.cache, ICON_DIR)
  if (existsSync(folder)) clearLeftovers(folder)
}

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

export interface ModIcon {
  /** Where the page finds it once it is kept. */
  address: string
  /** Puts it into the cache, unless it is there. False when that fails. */
  keep(): Promise<boolean>
}

/** Takes the logo out of an open jar; null when there is none to show. */
export function readModIcon(archive: ZipArchive, logoPath: string | null): ModIcon | null {
  const entry = logoPath ? archive.get(logoPath) : undefined
  if (!entry || entry.uncompressedSize === 0 || entry.uncompressedSize > MAX_ICON_BYTES) return null
  // By content, so that a renamed jar keeps its picture and a newer one brings its own.
  const id = shortId(`${entry.name}:${entry.crc32}:${entry.uncompressedSize}`, ID_LENGTH)
  const address = `${ADDRESS}${id}.png`
  if (hasIcon(address)) return { address, keep: async () => true }
  try {
    const picture = archive.read(entry, MAX_ICON_BYTES)
    return { address, keep: () => keep(address, picture) }
  } catch (error) {
    log.warn(`The picture ${entry.name} can't be read: ${messageOf(error)}`)
    return null
  }
}

/** The test whether a picture is still there, for many at once: "Clear cache" takes them away. */
export function keptIcons(): (address: string) => boolean {
  try {
    const names = new Set(readdirSync(join(paths.cache, ICON_DIR)))
    return address => names.has(address.slice(ADDRESS.length))
  } catch {
    return () => false
  }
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
    // So small a file is written sooner than another thread is asked to, and a first listing has hundreds.
    writeFileSync(temporary, picture)
    await replace(temporary, join(folder, name))
    return true
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    log.warn(`A mod's picture can't be kept: ${messageOf(error)}`)
    return false
  }
}
