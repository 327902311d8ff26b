/**
 * Helper process that prints the launcher's key from the system's protected storage, and creates it if it is
 * missing.
 */

import { randomBytes } from 'node:crypto'
import { Entry } from '@napi-rs/keyring'
import { KEY_LENGTH } from './secrets.js'

// The other store of Linux, in the kernel, forgets everything when the computer restarts.
const entry = new Entry('PeltoLauncher', 'data', { linux: { store: 'secret-service' } })
// Unlike `getPassword`, this throws for a store that can't be read: its key must not be replaced.
const kept = entry.getSecret()
if (!kept) entry.setSecret(randomBytes(KEY_LENGTH))
const key = Buffer.from(kept ?? entry.getSecret() ?? [])
if (key.length !== KEY_LENGTH) throw new Error('The protected store did not keep the key')
process.stdout.write(key)
