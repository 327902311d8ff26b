import { randomBytes } from 'node:crypto'
import { readFileSync, renameSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { secrets } from '../../../platform/index.js'
import { codeOf } from '../../util/errors.js'
import { OWNER_ONLY, writeWholeSync } from '../../util/files.js'
import { logger } from '../../util/logger.js'
import { paths } from '../paths.js'

export interface Cipher {
  /** Files name the cipher that sealed them. */
  id: string
  /** Whether it can seal and open right now. */
  available(): boolean
  /**
   * Makes it available if it can be. That may take minutes, since the system may ask the player for a password;
   * one that they have refused is only asked for `again` where they want something for which it is needed.
   */
  unlock?(options?: { again?: boolean }): Promise<unknown>
  /** Base64, or any other text without a colon. */
  encrypt(text: string): string
  /** Throws when the text was changed, or sealed elsewhere. */
  decrypt(sealed: string): string
}

const log = logger.scope('secure-store')
let key: Buffer | undefined

/** The system's protected storage. A copy of the launcher's whole folder is worth nothing to others. */
export const osCipher: Cipher = {
  id: 'os-protected',
  available: () => secrets.isAvailable(),
  unlock: options => secrets.unlock(options),
  encrypt: text => toBase64(secrets.seal(text)),
  decrypt: sealed => secrets.open(Buffer.from(sealed, 'base64')),
}

/** For computers without such storage: the key lies apart from what it seals. */
export const keyFileCipher: Cipher = {
  id: 'key-file',
  available: () => true,
  encrypt: text => toBase64(secrets.seal(text, readOrMakeKey())),
  decrypt: sealed => secrets.open(Buffer.from(sealed, 'base64'), readOrMakeKey()),
}

export const ciphers = new Map([osCipher, keyFileCipher].map(cipher => [cipher.id, cipher]))

function readOrMakeKey(): Buffer {
  if (key) return key
  const file = join(dirname(paths.files.accounts), 'secrets.key')
  const stored = readKey(file)
  const used = stored ?? randomBytes(secrets.KEY_LENGTH)
  if (!stored) {
    log.warn('This computer has no protected storage for secrets. A key in a file of its own seals them.', {
      file,
    })
    writeWholeSync(file, used, OWNER_ONLY)
  }
  // Only one that is on the disk: what another one seals nobody could open after this start.
  key = used
  return used
}

function readKey(file: string): Buffer | undefined {
  try {
    const content = readFileSync(file)
    if (content.length === secrets.KEY_LENGTH) return content
    renameSync(file, `${file}.corrupt-${Date.now()}`)
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') throw error
  }
  return undefined
}

function toBase64(bytes: Uint8Array): string {
  return Buffer.from(bytes).toString('base64')
}
