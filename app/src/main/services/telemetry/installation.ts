/**
 * A random id with which the launcher's own service tells installations apart. It says nothing about the
 * player.
 */

import { readFileSync } from 'node:fs'
import { codeOf, messageOf } from '../../util/errors.js'
import { OWNER_ONLY, onceReleased, writeWholeSync } from '../../util/files.js'
import { randomId } from '../../util/hash.js'
import { memberOf, parseJson } from '../../util/json.js'
import { logger } from '../../util/logger.js'
import { paths } from '../paths.js'

const ID_LENGTH = 16

const log = logger.scope('telemetry')
let id: string | undefined

/** Created by the first call, and then always the same. */
export function launcherId(): string {
  id ??= readId() ?? regenerateId()
  return id
}

export function regenerateId(): string {
  const fresh = randomId(ID_LENGTH)
  id = fresh
  try {
    // Written immediately, because the service may tie permissions to this id.
    writeWholeSync(
      paths.files.installation,
      `${JSON.stringify({ launcherId: fresh, createdAt: Date.now() }, null, 2)}\n`,
      OWNER_ONLY,
    )
  } catch (error) {
    log.warn(`The installation's id could not be saved: ${messageOf(error)}`)
  }
  return fresh
}

function readId(): string | undefined {
  try {
    const content = onceReleased(() => readFileSync(paths.files.installation))
    const stored = memberOf(parseJson(content), 'launcherId')
    return typeof stored === 'string' && stored.length >= ID_LENGTH ? stored : undefined
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined
    log.warn(`The installation has another id until the next start: ${messageOf(error)}`)
    return randomId(ID_LENGTH)
  }
}
