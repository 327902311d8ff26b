/** Build details that the packager writes next to the shared tables. A working copy has none. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { application } from '../../platform/index.js'
import { APP } from '../../shared/constants.js'
import { fieldsOf, parseJson, textOf } from '../util/json.js'

export interface BuildInfo {
  version: string
  /** As ISO time. */
  builtAt: string | null
  /** The public key that releases of the launcher are checked against; Base64. */
  updateKey: string | null
}

export function buildInfo(): BuildInfo {
  const file = join(application.applicationFolder(), 'dist', 'shared', 'build-info.json')
  const note = fieldsOf(contentOf(file))
  return {
    version: textOf(note?.version) ?? APP.version,
    builtAt: textOf(note?.builtAt) ?? null,
    updateKey: textOf(note?.updateKey) ?? null,
  }
}

function contentOf(file: string): unknown {
  try {
    return parseJson(readFileSync(file))
  } catch {
    return undefined
  }
}
