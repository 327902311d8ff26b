/**
 * Helper process that prints the launcher's key from the system's protected storage. With the argument `create`, it
 * makes a key if there is none.
 */

import { randomBytes } from 'node:crypto'
import { Entry } from '@napi-rs/keyring'
import { KEY_LENGTH } from './secrets.js'

// The other store of Linux, in the kernel, forgets everything when the computer restarts.
const entry = new Entry('PeltoLauncher', 'data', { linux: { store: 'secret-service' } })
// Unlike `getPassword`, this throws for a store that can't be read: its key must not be replaced.
const kept = entry.getSecret()
if (!kept) {
  if (process.argv[2] !== 'create') throw new Error('The protected store has no key, or is locked')
  entry.setSecret(randomBytes(KEY_LENGTH))
}
const key = Buffer.from(kept ?? entry.getSecret() ?? [])
if (key.length !== KEY_LENGTH) throw new Error('The protected store did not keep the key')
process.stdout.write(key)
