import { createHash, randomBytes } from 'node:crypto'
import { type FileHandle, stat } from 'node:fs/promises'
import { openReleased } from './held.js'

export interface CachedDigest {
  /** Size and modification time that the file had when it was read. */
  stamp: string
  hash: string
}

/** The last digest of each file, by its path. Use one cache for each algorithm. */
export interface DigestCache {
  get(path: string): CachedDigest | undefined
  set(path: string, entry: CachedDigest): unknown
}

const CHUNK_BYTES = 1024 * 1024
const DEFAULT_ALGORITHM = 'sha1'
/**
 * 32 characters, so that five random bits choose one. Lower case only, because file names may ignore case.
 */
const ID_LETTERS = '0123456789abcdefghjkmnpqrstvwxyz'

/**
 * Digest of a file's bytes in lower-case hexadecimal, reading at most 1 MiB at a time. Waits for a while if another
 * program holds the file, which may be whole.
 */
export async function hashFile(path: string, algorithm?: string): Promise<string> {
  const file = await openReleased(path)
  try {
    return await digestOf(file, algorithm)
  } finally {
    await file.close()
  }
}

/** Like `hashFile`, for a file that is open already. Reads it from its beginning. */
export async function digestOf(file: FileHandle, algorithm = DEFAULT_ALGORITHM): Promise<string> {
  const digest = createHash(algorithm)
  const { size } = await file.stat()
  // One byte more than the file, so that the first call reads a small file whole.
  const chunk = Buffer.allocUnsafe(Math.min(size + 1, CHUNK_BYTES))
  for (let place = 0; ; ) {
    const { bytesRead } = await file.read(chunk, 0, chunk.length, place)
    if (bytesRead === 0) return digest.digest('hex')
    digest.update(chunk.subarray(0, bytesRead))
    place += bytesRead
  }
}

/** Like `hashFile`, for data in memory. Text counts as its UTF-8 bytes. */
export function hashBuffer(data: Uint8Array | string, algorithm = DEFAULT_ALGORITHM): string {
  return createHash(algorithm).update(data).digest('hex')
}

/** Like `hashFile`, but doesn't read the file again if its size and modification time match the cache. */
export async function hashFileCached(
  path: string,
  cache?: DigestCache,
  algorithm = DEFAULT_ALGORITHM,
): Promise<string> {
  const { size, mtimeMs } = await stat(path)
  const stamp = `${size}:${Math.floor(mtimeMs)}`
  const known = cache?.get(path)
  if (known?.stamp === stamp) return known.hash
  const hash = await hashFile(path, algorithm)
  cache?.set(path, { stamp, hash })
  return hash
}

/** Exactly `length` unguessable characters, each a lower-case letter or a digit. */
export function randomId(length = 16): string {
  let id = ''
  for (const byte of randomBytes(length)) id += ID_LETTERS.charAt(byte & 31)
  return id
}

/** One digest for a list of values. Their order matters; empty values are skipped. */
export function fingerprint(parts: readonly unknown[]): string {
  return hashBuffer(parts.filter(Boolean).map(String).join('\0'), 'sha256')
}

/** A short name derived from a value, safe for file names: the same value always gives the same name. */
export function shortId(value: unknown, length = 10): string {
  return hashBuffer(String(value), 'sha256').slice(0, length)
}
