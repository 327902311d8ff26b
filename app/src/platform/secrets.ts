/**
 * Encrypts texts for the current user of this computer. Windows does that itself. On other systems, their own
 * storage (Secret Service or Keychain) has a single random key. The encrypted texts are in the launcher's files.
 */

import { execFile } from 'node:child_process'
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { fileURLToPath } from 'node:url'
import { protect, readCredential, unprotect } from './windows-secrets.js'

/** Gives the player time to type a password for the storage. */
const KEY_LIMIT_MS = 120_000

/** Length of a key in bytes. */
export const KEY_LENGTH = 32

const algorithm = 'aes-256-gcm'
const nonceLength = 12
const tagLength = 16
/** First byte of the result of `seal`: how the text was sealed. */
const byKey = 1
const byWindows = 2
/** Earlier versions of the launcher kept a key on Windows, too. */
const windowsEntry = 'data.PeltoLauncher'
const isWindows = process.platform === 'win32'

/** Undefined until the storage has returned it. */
let userKey: Buffer | undefined
let asking: Promise<boolean> | undefined
/**
 * There is no storage, or the player refused to type its password. If it was only slow, it is asked again.
 */
let wasRefused = false
/** Whether Windows protects texts for this user. Undefined until it was tried. */
let doesProtect: boolean | undefined

export interface UnlockOptions {
  /** Asks even after a refusal. */
  again?: boolean
  /**
   * There are texts that only the existing key opens, so none is made if the storage seems to have none: some storages
   * look empty while they are locked.
   */
  isKeyNeeded?: boolean
}

/**
 * Whether texts can be sealed and opened right now. If the computer has such a storage, `unlock` makes it
 * available.
 */
export function isAvailable(): boolean {
  if (!isWindows) return userKey !== undefined
  doesProtect ??= canProtect()
  return doesProtect
}

function canProtect(): boolean {
  try {
    return unprotect(protect('text')) === 'text'
  } catch {
    return false
  }
}

/**
 * Asks the system's storage for the key, unless it has returned or refused it before. This may take minutes,
 * because the player may have to type a password. Never rejects.
 */
export function unlock({ again = false, isKeyNeeded = false }: UnlockOptions = {}): Promise<boolean> {
  if (isWindows || userKey || (wasRefused && !again)) return Promise.resolve(isAvailable())
  asking ??= readKey(isKeyNeeded ? [] : ['create']).finally(() => {
    asking = undefined
  })
  return asking
}

/** Seals for the user, unless a key is given. */
export function seal(text: string, key?: Uint8Array): Uint8Array {
  if (isWindows && !key) return Buffer.concat([Buffer.of(byWindows), protect(text)])
  return sealWith(key ?? requireKey(), text)
}

function sealWith(key: Uint8Array, text: string): Uint8Array {
  const nonce = randomBytes(nonceLength)
  const cipher = createCipheriv(algorithm, key, nonce)
  const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return Buffer.concat([Buffer.of(byKey), nonce, cipher.getAuthTag(), body])
}

/** Throws if the bytes were changed, or sealed for another user. */
export function open(sealed: Uint8Array, key?: Uint8Array): string {
  if (isWindows && sealed[0] === byWindows) return unprotect(sealed.subarray(1))
  return openWith(key ?? requireKey(), sealed)
}

function openWith(key: Uint8Array, sealed: Uint8Array): string {
  const bodyStart = 1 + nonceLength + tagLength
  if (sealed.length < bodyStart || sealed[0] !== byKey) throw new Error('This is not a sealed text')
  const nonce = sealed.subarray(1, 1 + nonceLength)
  const decipher = createDecipheriv(algorithm, key, nonce, { authTagLength: tagLength })
  decipher.setAuthTag(sealed.subarray(1 + nonceLength, bodyStart))
  return Buffer.concat([decipher.update(sealed.subarray(bodyStart)), decipher.final()]).toString('utf8')
}

function requireKey(): Buffer {
  if (isWindows) userKey ??= readCredential(windowsEntry)
  if (!userKey) throw new Error('The protected storage of this computer is not open')
  return userKey
}

/** Asked by a separate process, because the storage may never answer. */
function readKey(words: readonly string[]): Promise<boolean> {
  const program = fileURLToPath(new URL('print-key.js', import.meta.url))
  const options = { encoding: 'buffer', timeout: KEY_LIMIT_MS, killSignal: 'SIGKILL' } as const
  return new Promise(resolve => {
    const end = () => child.kill('SIGKILL')
    const child = execFile(process.execPath, [program, ...words], options, (error, key) => {
      process.off('exit', end)
      if (!error && key.length === KEY_LENGTH) userKey = key
      wasRefused = !userKey && !error?.killed
      resolve(isAvailable())
    })
    process.once('exit', end)
  })
}
