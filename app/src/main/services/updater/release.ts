/** What is published of a new version. Nothing of it counts before its signature has been checked. */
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
  /** An archive with the whole program. */
  program: ReleaseFile
  /** The Node.js that it needs, as a version and an archive. */
  node: string
  runtime: ReleaseFile
}

/** It becomes the name of a folder. */
const VERSION = /^\d[\w.-]{0,40}$/

/** The newest release of a channel. Its files are named from its own address. Null when nothing has been published. */
export async function fetchRelease(channel: string, platform: string, key: string): Promise<Release | null> {
  const published = await newestRelease(channel, platform)
  if (!published) return null
  const { address, release: text, signature } = published
  if (!isSigned(text, signature, key)) {
    throw new Error('The new version is not signed by the makers of this launcher, so it was left alone.')
  }
  const release = fieldsOf(parseJson(text))
  const version = textOf(release?.version)
  const node = textOf(release?.node)
  const program = readFile(release?.program, address)
  const runtime = readFile(release?.runtime, address)
  // A signed release for another system is no release for this one.
  if (!version || !VERSION.test(version) || !node || !program || !runtime || release?.platform !== platform) {
    throw new Error('The new version is described in a way that this launcher doesn’t know.')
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
