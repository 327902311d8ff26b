/**
 * Protects texts for the current user of this computer: the system's own store (Secret Service, Keychain,
 * Windows Credential Store) holds one random key, and the texts themselves stay in the launcher's files.
 */

import { spawnSync } from 'node:child_process'
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { fileURLToPath } from 'node:url'

/** Time for the player to unlock the store when the system asks for its password. */
const KEY_LIMIT_MS = 30_000

/** Bytes of a key. */
export const KEY_LENGTH = 32

const algorithm = 'aes-256-gcm'
const nonceLength = 12
const tagLength = 16
/** The first byte of what `seal` returns, should the form ever change. */
const version = 1

/** Null when this computer has no store, undefined before the first question. */
let userKey: Buffer | null | undefined

/** The first call asks the system; it may show a question of its own. */
export function isAvailable(): boolean {
  if (userKey === undefined) userKey = readKey()
  return userKey !== null
}

/** With the user's own key, unless the caller brings one. */
export function seal(text: string, key: Uint8Array = requireKey()): Uint8Array {
  const nonce = randomBytes(nonceLength)
  const cipher = createCipheriv(algorithm, key, nonce)
  const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return Buffer.concat([Buffer.of(version), nonce, cipher.getAuthTag(), body])
}

/** Throws when the bytes were changed or sealed for another user. */
export function open(sealed: Uint8Array, key: Uint8Array = requireKey()): string {
  const bodyStart = 1 + nonceLength + tagLength
  if (sealed.length < bodyStart || sealed[0] !== version) throw new Error('This is not a sealed text')
  const nonce = sealed.subarray(1, 1 + nonceLength)
  const decipher = createDecipheriv(algorithm, key, nonce, { authTagLength: tagLength })
  decipher.setAuthTag(sealed.subarray(1 + nonceLength, bodyStart))
  return Buffer.concat([decipher.update(sealed.subarray(bodyStart)), decipher.final()]).toString('utf8')
}

function requireKey(): Buffer {
  if (!isAvailable() || !userKey) throw new Error('This computer has no protected storage')
  return userKey
}

/** The store may keep its caller waiting without end, so a process of its own asks it. */
function readKey(): Buffer | null {
  const program = fileURLToPath(new URL('print-key.js', import.meta.url))
  const { status, stdout } = spawnSync(process.execPath, [program], {
    stdio: ['ignore', 'pipe', 'ignore'],
    timeout: KEY_LIMIT_MS,
    killSignal: 'SIGKILL',
    windowsHide: true,
  })
  return status === 0 && stdout.length === KEY_LENGTH ? stdout : null
}
