/** The random id by which the launcher's own service tells installations apart. It says nothing about the player. */

import { readFileSync } from 'node:fs'
import { messageOf } from '../../util/errors.js'
import { writeWholeSync } from '../../util/files.js'
import { randomId } from '../../util/hash.js'
import { memberOf, parseJson } from '../../util/json.js'
import { logger } from '../../util/logger.js'
import { paths } from '../paths.js'

const ID_LENGTH = 16

const log = logger.scope('telemetry')
let id: string | undefined

/** Made at the first call, and the same for ever after. */
export function launcherId(): string {
  id ??= readId() ?? regenerateId()
  return id
}

export function regenerateId(): string {
  const fresh = randomId(ID_LENGTH)
  id = fresh
  try {
    // At once: rights that the service gives hang on it.
    writeWholeSync(
      paths.files.installation,
      `${JSON.stringify({ launcherId: fresh, createdAt: Date.now() }, null, 2)}\n`,
    )
  } catch (error) {
    log.warn(`The installation's id can't be kept: ${messageOf(error)}`)
  }
  return fresh
}

function readId(): string | undefined {
  try {
    const stored = memberOf(parseJson(readFileSync(paths.files.installation)), 'launcherId')
    return typeof stored === 'string' && stored.length >= ID_LENGTH ? stored : undefined
  } catch {
    return undefined
  }
}
