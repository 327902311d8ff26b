import { randomBytes } from 'node:crypto'
import { readFileSync, renameSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { secrets } from '../../../platform/index.js'
import { codeOf } from '../../util/errors.js'
import { OWNER_ONLY, readNeeded, writeWholeSync } from '../../util/files.js'
import { logger } from '../../util/logger.js'
import { paths } from '../paths.js'

export interface Cipher {
  /** Stored in each file, to find the cipher that sealed it. */
  id: string
  /** Whether it can seal and open secrets right now. */
  available(): boolean
  /**
   * Tries to make the cipher available. That can take minutes, because the system may ask the player for a
   * password. If they have refused once, they are only asked `again` for something that needs it.
   */
  unlock?(options?: { again?: boolean }): Promise<unknown>
  /** Returns Base64, or any other text without a colon. */
  encrypt(text: string): string
  /** Throws if the text was changed, or sealed on another computer. */
  decrypt(sealed: string): string
}

/** The beginning of every sealed text. Existing files contain it, so it must never change. */
export const MARKER = 'sealed!'

const log = logger.scope('secure-store')
let key: Buffer | undefined

/** Uses the system's protected storage. For anyone else, a copy of the launcher's folder is worthless. */
export const osCipher: Cipher = {
  id: 'os-protected',
  available: () => secrets.isAvailable(),
  unlock: options => secrets.unlock({ ...options, isKeyNeeded: hasSealedFor(osCipher.id) }),
  encrypt: text => toBase64(secrets.seal(text)),
  decrypt: sealed => secrets.open(Buffer.from(sealed, 'base64')),
}

/** For computers without such storage. The key is stored in a separate file. */
export const keyFileCipher: Cipher = {
  id: 'key-file',
  available: () => true,
  encrypt: text => toBase64(secrets.seal(text, readOrMakeKey())),
  decrypt: sealed => secrets.open(Buffer.from(sealed, 'base64'), readOrMakeKey()),
}

export const ciphers = new Map([osCipher, keyFileCipher].map(cipher => [cipher.id, cipher]))

/** Whether a file has, or may have, secrets that were sealed by this cipher. */
function hasSealedFor(id: string): boolean {
  return [paths.files.accounts, paths.files.ai].some(file => {
    try {
      const text = readFileSync(file, 'utf8')
      return text.includes(MARKER) && text.includes(id)
    } catch (error) {
      return codeOf(error) !== 'ENOENT'
    }
  })
}

function readOrMakeKey(): Buffer {
  if (key) return key
  const file = join(dirname(paths.files.accounts), 'secrets.key')
  const stored = readKey(file)
  const used = stored ?? randomBytes(secrets.KEY_LENGTH)
  if (!stored) {
    log.warn(
      'This computer has no protected storage for secrets. They are sealed with a key in a separate file.',
      {
        file,
      },
    )
    writeWholeSync(file, used, OWNER_ONLY)
  }
  // Set only once the key is on disk. Otherwise, nothing sealed with it could be opened after this start.
  key = used
  return used
}

function readKey(file: string): Buffer | undefined {
  try {
    const content = readNeeded(file)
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
