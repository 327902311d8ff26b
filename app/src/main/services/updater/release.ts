/** Reads the description of a new version. Nothing in it is used before its signature has been checked. */
import { createPublicKey, verify } from 'node:crypto'
import { fieldsOf, numberOf, parseJson, textOf } from '../../util/json.js'
import { newestRelease } from '../network-service/index.js'

export interface ReleaseFile {
  url: string
  /** Bytes. */
  size: number
  sha256: string
}

export interface Release {
  version: string
  notes: string
  /** An archive with the complete program. */
  program: ReleaseFile
  /** The version of Node.js that it needs, and an archive with it. */
  node: string
  runtime: ReleaseFile
}

/** The version becomes the name of a folder. */
const VERSION = /^\d[\w.-]{0,40}$/

/**
 * The newest release of a channel, or null. Its file names are relative to the address of the description.
 */
export async function fetchRelease(channel: string, platform: string, key: string): Promise<Release | null> {
  const published = await newestRelease(channel, platform)
  if (!published) return null
  const { address, release: text, signature } = published
  if (!isSigned(text, signature, key)) {
    throw new Error('The new version isn’t signed by the makers of this launcher, so it wasn’t installed.')
  }
  const release = fieldsOf(parseJson(text))
  const version = textOf(release?.version)
  const node = textOf(release?.node)
  const program = readFile(release?.program, address)
  const runtime = readFile(release?.runtime, address)
  // A signed release for another system must not be installed.
  if (!version || !VERSION.test(version) || !node || !program || !runtime || release?.platform !== platform) {
    throw new Error('This launcher can’t read the description of the new version.')
  }
  return { version, notes: textOf(release.notes) ?? '', program, node, runtime }
}

function isSigned(text: string, signature: string, key: string): boolean {
  const publicKey = createPublicKey({ key: Buffer.from(key, 'base64'), format: 'der', type: 'spki' })
  return verify(null, Buffer.from(text), publicKey, Buffer.from(signature, 'base64'))
}

function readFile(value: unknown, address: string): ReleaseFile | undefined {
  const fields = fieldsOf(value)
  const url = textOf(fields?.url)
  const size = numberOf(fields?.size)
  const sha256 = textOf(fields?.sha256)
  if (!url || !size || !sha256) return undefined
  return { url: new URL(url, address).href, size, sha256 }
}
