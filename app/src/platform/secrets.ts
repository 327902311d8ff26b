/**
 * Protects texts for the current user of this computer: the system's own store (Secret Service, Keychain,
 * Windows Credential Store) holds one random key, and the texts themselves stay in the launcher's files.
 */

import { execFile } from 'node:child_process'
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { fileURLToPath } from 'node:url'

/** Time for the player to type the store's password when the system asks for it. */
const KEY_LIMIT_MS = 120_000

/** Bytes of a key. */
export const KEY_LENGTH = 32

const algorithm = 'aes-256-gcm'
const nonceLength = 12
const tagLength = 16
/** The first byte of what `seal` returns, should the form ever change. */
const version = 1

/** Undefined until the store has given it. */
let userKey: Buffer | undefined
let asking: Promise<boolean> | undefined
/** There is no store, or the player has refused its password. One that was only too slow is asked again. */
let wasRefused = false

/** Whether texts can be sealed and opened right now. Where the computer has a store, `unlock` makes it so. */
export function isAvailable(): boolean {
  return userKey !== undefined
}

/**
 * Asks the system's store for the key, unless it has given or refused it. The store may ask the player for a
 * password, so the answer can take minutes. `again` also asks a store that has refused. Never rejects.
 */
export function unlock({ again = false } = {}): Promise<boolean> {
  if (userKey || (wasRefused && !again)) return Promise.resolve(isAvailable())
  asking ??= readKey().finally(() => {
    asking = undefined
  })
  return asking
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
  if (!userKey) throw new Error('The protected storage of this computer is not open')
  return userKey
}

/** The store may keep its caller waiting for ever, so a separate process asks it. */
function readKey(): Promise<boolean> {
  const program = fileURLToPath(new URL('print-key.js', import.meta.url))
  const options = { encoding: 'buffer', timeout: KEY_LIMIT_MS, killSignal: 'SIGKILL' } as const
  return new Promise(resolve => {
    const end = () => child.kill('SIGKILL')
    const child = execFile(process.execPath, [program], { ...options, windowsHide: true }, (error, key) => {
      process.off('exit', end)
      if (!error && key.length === KEY_LENGTH) userKey = key
      wasRefused = !userKey && !error?.killed
      resolve(isAvailable())
    })
    process.once('exit', end)
  })
}
