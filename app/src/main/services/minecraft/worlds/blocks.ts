/** Reads which blocks are in the places of a world that a game has saved last. */
import { type FileHandle, open, readdir, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { promisify } from 'node:util'
import { gunzip, inflate } from 'node:zlib'

/** The file of a region begins with two tables: where each of its chunks is, and when it was saved. */
const TABLE_BYTES = 4096
const SECTOR_BYTES = 4096
/** In each direction. */
const REGION_CHUNKS = 32
const NEAR_CHUNKS = 6
const EVERYTHING = ['region', 'entities']
/** Where its regions are, since 26.1 in another folder. */
const OVERWORLD = ['region', join('dimensions', 'minecraft', 'overworld', 'region')]
const MAX_CHUNK_BYTES = 16 * 1024 * 1024
/** Players spend most of an evening in a few places. */
const MOST_REGIONS = 6
/** How many chunks are unpacked at once. */
const AT_ONCE = 8
/** At the end of a game, up to a thousand chunks are saved in each. What is missed now is seen after another game. */
const LONGEST_MS = 1800
/** Only a search that was read to the end tells that nothing is there. */
const LONGEST_SEARCH_MS = 8000
const UNPACK: Partial<Record<number, (data: Buffer) => Promise<Buffer>>> = {
  1: data => promisify(gunzip)(data, { maxOutputLength: MAX_CHUNK_BYTES }),
  2: data => promisify(inflate)(data, { maxOutputLength: MAX_CHUNK_BYTES }),
  3: async data => data,
}
/** In a chunk, the name of a block is a text (8) called “Name”. */
const NAME = Buffer.from('\x08\x00\x04Name', 'latin1')
const COLON = 0x3a
const OWN = Buffer.from('minecraft')
/** By the number of a character. */
const IS_IN_NAMES = Array.from({ length: 256 }, (_, code) => /[\w.-]/.test(String.fromCharCode(code)))
/** As the game names blocks and all other things. */
const ID = /^[\w.-]{1,64}:[\w./-]{1,200}$/

/** By its place in a dimension. */
export interface Chunk {
  x: number
  z: number
}

interface RegionSearch {
  /** Chunks that were saved earlier are left out. */
  since: number
  end: number
  isWanted?: (place: Chunk) => boolean
  /** There may not be time for all of it. */
  isSample?: boolean
}

interface Search {
  folders: readonly string[]
  /** Chunks that were saved earlier are left out. */
  since: number
  longestMs: number
  mostRegions: number
  /** Ends the search as soon as it says no. */
  isOpen?: () => boolean
}

/** The names of blocks, such as “minecraft:stone”. */
export async function blocksIn(world: string, since: number, longestMs = LONGEST_MS): Promise<Set<string>> {
  const names = new Set<string>()
  const search = { folders: ['region'], since, longestMs, mostRegions: MOST_REGIONS }
  await readChunks(world, search, chunk => addNames(chunk, names))
  return names
}

/** The same for what is around these places of the overworld, in chunks. */
export async function blocksAround(
  world: string,
  places: readonly Chunk[],
  since: number,
): Promise<Set<string>> {
  const names = new Set<string>()
  for (const { x, z } of places) {
    const isNear = (chunk: Chunk) => Math.max(Math.abs(chunk.x - x), Math.abs(chunk.z - z)) <= NEAR_CHUNKS
    const corners = [-NEAR_CHUNKS, NEAR_CHUNKS]
    const files = corners.flatMap(byX =>
      corners.map(
        byZ => `r.${Math.floor((x + byX) / REGION_CHUNKS)}.${Math.floor((z + byZ) / REGION_CHUNKS)}.mca`,
      ),
    )
    for (const file of new Set(OVERWORLD.flatMap(folder => files.map(name => join(world, folder, name))))) {
      const end = performance.now() + LONGEST_MS
      // Most aren't there.
      await readRegion(file, { since, end, isWanted: isNear }, chunk => addNames(chunk, names)).catch(
        () => {},
      )
    }
  }
  return names
}

/** The chunk with this block. */
export function chunkAt(x: number, z: number): Chunk {
  return { x: x >> 4, z: z >> 4 }
}

/**
 * Which of these mods have left anything there: blocks, things in chests, creatures. Undefined if not everything could be
 * read, and nobody knows of them all. `names` has what is in front of the colon in the names of their things, by their ids.
 */
export async function modsSeenIn(
  world: string,
  names: ReadonlyMap<string, readonly string[]>,
  { since = 0, longestMs = LONGEST_SEARCH_MS, mayGoOn = (): boolean => true } = {},
): Promise<readonly string[] | undefined> {
  const seen = new Set<string>()
  const isOpen = () => seen.size < names.size && mayGoOn()
  const search = { folders: EVERYTHING, since, longestMs, mostRegions: Number.POSITIVE_INFINITY, isOpen }
  const isWhole = await readChunks(world, search, chunk => {
    const found = ownersNamedIn(chunk)
    for (const [id, owners] of names) if (owners.some(owner => found.has(owner))) seen.add(id)
  })
  return isWhole || seen.size === names.size ? [...seen] : undefined
}

/** How much `modsSeenIn` has to read, in bytes. */
export async function sizeOfPlaces(world: string): Promise<number> {
  return (await regionsIn(world, EVERYTHING)).reduce((sum, { bytes }) => sum + bytes, 0)
}

async function regionsIn(
  world: string,
  folders: readonly string[],
): Promise<{ file: string; time: number; bytes: number }[]> {
  const entries = await readdir(world, { recursive: true, withFileTypes: true }).catch(() => [])
  const files = entries
    .filter(({ name, parentPath }) => name.endsWith('.mca') && folders.includes(basename(parentPath)))
    .map(({ name, parentPath }) => join(parentPath, name))
  return Promise.all(
    files.map(async file => {
      const status = await stat(file).catch(() => undefined)
      return { file, time: status?.mtimeMs ?? 0, bytes: status?.size ?? 0 }
    }),
  )
}

/** Resolves to whether nothing was left out, neither for lack of time nor because it's damaged. */
async function readChunks(world: string, search: Search, look: (chunk: Buffer) => void): Promise<boolean> {
  const { folders, since, longestMs, mostRegions, isOpen = () => true } = search
  const regions = await regionsIn(world, folders)
  const saved = regions.filter(({ time }) => time >= since).sort((one, other) => other.time - one.time)
  const end = performance.now() + longestMs
  // A world without places is damaged, or somewhere else.
  let isWhole = regions.length > 0
  // In a copied world, all files are new, and only few have something of the last hours.
  let used = 0
  for (const { file } of saved) {
    if (used === mostRegions || performance.now() > end || !isOpen()) return false
    const shares = Number.isFinite(mostRegions) ? Math.min(mostRegions, saved.length) : 1
    const limit = Math.min(end, performance.now() + longestMs / shares)
    // The game can play with damaged ones.
    const region = { since, end: limit, isSample: Number.isFinite(mostRegions) }
    const read = await readRegion(file, region, look).catch(() => undefined)
    isWhole &&= read?.isWhole === true
    if (read?.count !== 0) used += 1
  }
  return isWhole
}

/** The mods that have these blocks or other things, by the names in front of the colons. Other texts have none. */
export function ownersOf(names: Iterable<string>): string[] {
  return [...new Set([...names].flatMap(name => (ID.test(name) ? name.slice(0, name.indexOf(':')) : [])))]
}

/** Tells how many chunks of a region were read until that time. */
async function readRegion(
  file: string,
  { since, end, isWanted = () => true, isSample = false }: RegionSearch,
  look: (chunk: Buffer) => void,
): Promise<{ count: number; isWhole: boolean }> {
  const region = await open(file)
  try {
    const tables = await read(region, 0, 2 * TABLE_BYTES)
    if (tables.length < 2 * TABLE_BYTES) return { count: 0, isWhole: true }
    const [regionX = 0, regionZ = 0] = basename(file).match(/-?\d+/g)?.map(Number) ?? []
    const chunks = Array.from({ length: TABLE_BYTES / 4 }, (_, index) => ({
      place: {
        x: regionX * REGION_CHUNKS + (index % REGION_CHUNKS),
        z: regionZ * REGION_CHUNKS + Math.floor(index / REGION_CHUNKS),
      },
      sector: tables.readUIntBE(index * 4, 3),
      savedAt: tables.readUInt32BE(TABLE_BYTES + index * 4) * 1000,
    }))
    const saved = chunks
      // These times are whole seconds.
      .filter(({ sector, savedAt, place }) => sector > 0 && savedAt >= since - 1000 && isWanted(place))
      // Old disks need long for each leap.
      .map(chunk => ({ ...chunk, turn: isSample ? Math.random() : chunk.sector }))
      .sort((one, other) => one.turn - other.turn)
    let count = 0
    let isWhole = true
    while (count < saved.length && performance.now() < end) {
      const some = saved.slice(count, count + AT_ONCE)
      count += some.length
      const found = await Promise.all(some.map(({ sector }) => readChunk(region, sector * SECTOR_BYTES)))
      for (const chunk of found) {
        if (chunk) look(chunk)
        else isWhole = false
      }
    }
    return { count, isWhole: isWhole && count === saved.length }
  } finally {
    await region.close()
  }
}

async function readChunk(region: FileHandle, place: number): Promise<Buffer | undefined> {
  const head = await read(region, place, 5)
  const length = head.length === 5 ? head.readUInt32BE() - 1 : 0
  const unpack = UNPACK[head[4] ?? 0]
  if (!unpack || length < 1 || length > MAX_CHUNK_BYTES) return undefined
  return unpack(await read(region, place + 5, length)).catch(() => undefined)
}

async function read(file: FileHandle, position: number, length: number): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, position)
  return buffer.subarray(0, bytesRead)
}

/** Whatever is in front of a colon there. To look for each mod by itself would take much longer. */
function ownersNamedIn(chunk: Buffer): ReadonlySet<string> {
  const found = new Set<string>()
  for (let colon = chunk.indexOf(COLON); colon >= 0; colon = chunk.indexOf(COLON, colon + 1)) {
    // Nearly all are the game's own.
    const own = colon - OWN.length
    if (own >= 0 && OWN.compare(chunk, own, colon) === 0) continue
    let start = colon
    while (start > 0 && IS_IN_NAMES[chunk[start - 1] ?? 0]) start -= 1
    if (colon - start < 2) continue
    const name = chunk.toString('latin1', start, colon)
    // The length of a text stands right before it, and may look like a letter.
    found.add(name).add(name.slice(1))
  }
  return found
}

function addNames(chunk: Buffer, names: Set<string>): void {
  for (let at = chunk.indexOf(NAME); at >= 0; at = chunk.indexOf(NAME, at + NAME.length)) {
    const start = at + NAME.length + 2
    if (start > chunk.length) return
    const name = chunk.toString('latin1', start, start + chunk.readUInt16BE(start - 2))
    if (ID.test(name)) names.add(name)
  }
}
