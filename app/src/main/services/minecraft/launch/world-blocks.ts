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

/** Their names, such as “minecraft:stone”. Regions that can't be read are left out. */
export async function blocksIn(world: string, since: number, longestMs = LONGEST_MS): Promise<Set<string>> {
  const entries = await readdir(world, { recursive: true, withFileTypes: true }).catch(() => [])
  const regions = entries
    .filter(({ name, parentPath }) => name.endsWith('.mca') && basename(parentPath) === 'region')
    .map(({ name, parentPath }) => join(parentPath, name))
  const times = await Promise.all(
    regions.map(async file => ({ file, time: (await stat(file).catch(() => undefined))?.mtimeMs ?? 0 })),
  )
  const saved = times.filter(({ time }) => time >= since).sort((one, other) => other.time - one.time)
  const names = new Set<string>()
  // In a copied world, all files are new.
  const used = new Set<string>()
  for (const { file } of saved) {
    if (used.size === MOST_REGIONS) break
    try {
      for await (const chunk of chunksOf(file, since, longestMs / MOST_REGIONS)) {
        used.add(file)
        addNames(chunk, names)
      }
    } catch {
      // The game can play with damaged ones.
    }
  }
  return names
}

/** The mods that have these blocks or other things, by the names in front of the colons. Other texts have none. */
export function ownersOf(names: Iterable<string>): string[] {
  return [...new Set([...names].flatMap(name => (ID.test(name) ? name.slice(0, name.indexOf(':')) : [])))]
}

async function* chunksOf(file: string, since: number, longestMs: number): AsyncGenerator<Buffer> {
  const region = await open(file).catch(() => undefined)
  if (!region) return
  try {
    const tables = await read(region, 0, 2 * TABLE_BYTES)
    if (tables.length < 2 * TABLE_BYTES) return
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
    for (let at = 0; at < saved.length && performance.now() < end; at += AT_ONCE) {
      const some = saved.slice(at, at + AT_ONCE).map(({ sector }) => readChunk(region, sector * SECTOR_BYTES))
      yield* (await Promise.all(some)).filter(chunk => chunk !== undefined)
    }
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
