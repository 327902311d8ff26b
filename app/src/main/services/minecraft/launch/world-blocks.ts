/** Reads which blocks are in the places of a world that a game has saved last. */
import { type FileHandle, open, readdir, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { promisify } from 'node:util'
import { gunzip, inflate } from 'node:zlib'

/** The file of a region begins with two tables: where each of its chunks is, and when it was saved. */
const TABLE_BYTES = 4096
const SECTOR_BYTES = 4096
const MAX_CHUNK_BYTES = 16 * 1024 * 1024
/** Players spend most of an evening in a few places. */
const MOST_REGIONS = 6
/** How many chunks are unpacked at once. */
const AT_ONCE = 8
/** At the end of a game, up to a thousand chunks are saved in each. What is missed now is seen after another game. */
const LONGEST_MS = 1800
const UNPACK: Partial<Record<number, (data: Buffer) => Promise<Buffer>>> = {
  1: data => promisify(gunzip)(data, { maxOutputLength: MAX_CHUNK_BYTES }),
  2: data => promisify(inflate)(data, { maxOutputLength: MAX_CHUNK_BYTES }),
  3: async data => data,
}
/** In a chunk, the name of a block is a text (8) called “Name”. */
const NAME = Buffer.from('\x08\x00\x04Name', 'latin1')
/** As the game names blocks and all other things. */
const ID = /^[\w.-]{1,64}:[\w./-]{1,200}$/

export interface FoundBlocks {
  /** Such as “minecraft:stone”. */
  names: ReadonlySet<string>
  /** Nothing was left out, neither for lack of time nor because it's damaged. */
  isWhole: boolean
}

export async function blocksIn(world: string, since: number, longestMs = LONGEST_MS): Promise<FoundBlocks> {
  const entries = await readdir(world, { recursive: true, withFileTypes: true }).catch(() => [])
  const regions = entries
    .filter(({ name, parentPath }) => name.endsWith('.mca') && basename(parentPath) === 'region')
    .map(({ name, parentPath }) => join(parentPath, name))
  const times = await Promise.all(
    regions.map(async file => ({ file, time: (await stat(file).catch(() => undefined))?.mtimeMs ?? 0 })),
  )
  const saved = times.filter(({ time }) => time >= since).sort((one, other) => other.time - one.time)
  const names = new Set<string>()
  let isWhole = true
  // In a copied world, all files are new, and only few have something of the last hours.
  let left = MOST_REGIONS
  for (const { file } of saved) {
    if (left === 0) return { names, isWhole: false }
    // The game can play with damaged ones.
    const read = await readRegion(file, since, longestMs / MOST_REGIONS, names).catch(() => undefined)
    isWhole &&= read?.isWhole === true
    if (read?.count !== 0) left -= 1
  }
  return { names, isWhole }
}

/** The mods that have these blocks or other things, by the names in front of the colons. Other texts have none. */
export function ownersOf(names: Iterable<string>): string[] {
  return [...new Set([...names].flatMap(name => (ID.test(name) ? name.slice(0, name.indexOf(':')) : [])))]
}

/** Adds the names of the blocks in a region, and tells how many chunks of it were read. */
async function readRegion(
  file: string,
  since: number,
  longestMs: number,
  names: Set<string>,
): Promise<{ count: number; isWhole: boolean }> {
  const region = await open(file)
  try {
    const tables = await read(region, 0, 2 * TABLE_BYTES)
    if (tables.length < 2 * TABLE_BYTES) return { count: 0, isWhole: true }
    const chunks = Array.from({ length: TABLE_BYTES / 4 }, (_, index) => ({
      sector: tables.readUIntBE(index * 4, 3),
      savedAt: tables.readUInt32BE(TABLE_BYTES + index * 4) * 1000,
    }))
    const saved = chunks
      // These times are whole seconds.
      .filter(({ sector, savedAt }) => sector > 0 && savedAt >= since - 1000)
      .map(chunk => ({ ...chunk, place: Math.random() }))
      .sort((one, other) => one.place - other.place)
    const end = performance.now() + longestMs
    let count = 0
    while (count < saved.length && performance.now() < end) {
      const some = saved.slice(count, count + AT_ONCE)
      count += some.length
      const found = await Promise.all(some.map(({ sector }) => readChunk(region, sector * SECTOR_BYTES)))
      for (const chunk of found) if (chunk) addNames(chunk, names)
    }
    return { count, isWhole: count === saved.length }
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

function addNames(chunk: Buffer, names: Set<string>): void {
  for (let at = chunk.indexOf(NAME); at >= 0; at = chunk.indexOf(NAME, at + NAME.length)) {
    const start = at + NAME.length + 2
    if (start > chunk.length) return
    const name = chunk.toString('latin1', start, start + chunk.readUInt16BE(start - 2))
    if (ID.test(name)) names.add(name)
  }
}
