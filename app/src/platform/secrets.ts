/**
 * Encrypts texts for the current user of this computer. The system's own storage (Secret Service, Keychain or
 * Windows Credential Store) has a single random key, and the encrypted texts are in the launcher's files.
 */

import { execFile } from 'node:child_process'
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { fileURLToPath } from 'node:url'

/** Gives the player time to type a password for the storage. */
const KEY_LIMIT_MS = 120_000

/** Length of a key in bytes. */
export const KEY_LENGTH = 32

const algorithm = 'aes-256-gcm'
const nonceLength = 12
const tagLength = 16
/** First byte of the result of `seal`, in case the format ever changes. */
const version = 1

/** Undefined until the storage has returned it. */
let userKey: Buffer | undefined
let asking: Promise<boolean> | undefined
/**
 * There is no storage, or the player refused to type its password. If it was only slow, it is asked again.
 */
let wasRefused = false

/**
 * Whether texts can be sealed and opened right now. If the computer has such a storage, `unlock` makes it
 * available.
 */
export function isAvailable(): boolean {
  return userKey !== undefined
}

/**
 * Asks the system's storage for the key, unless it has returned or refused it before. This may take minutes,
 * because the player may have to type a password. With `again`, it is asked even after a refusal. Never
 * rejects.
 */
export function unlock({ again = false } = {}): Promise<boolean> {
  if (userKey || (wasRefused && !again)) return Promise.resolve(isAvailable())
  asking ??= readKey().finally(() => {
    asking = undefined
  })
  return asking
}

/** Uses the user's key, unless another one is given. */
export function seal(text: string, key: Uint8Array = requireKey()): Uint8Array {
  const nonce = randomBytes(nonceLength)
  const cipher = createCipheriv(algorithm, key, nonce)
  const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return Buffer.concat([Buffer.of(version), nonce, cipher.getAuthTag(), body])
}

/** Throws if the bytes were changed, or sealed for another user. */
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

/** Asked by a separate process, because the storage may never answer. */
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
