/**
 * The layout of the launcher's own Java runtimes: a folder for each platform, with a folder for each runtime.
 * A marker file is written last, so a runtime without it is incomplete, whatever else is there.
 */
import { existsSync, readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { EXECUTABLE } from './probe.js'

const MAX_DEPTH = 4

export function markerFile(folder: string): string {
  return join(folder, 'installed.json')
}

/** The executable of a complete runtime; otherwise null. */
export function installedExecutable(folder: string): string | null {
  return existsSync(markerFile(folder)) ? findJavaExecutable(folder) : null
}

/** On macOS it is in a subfolder, inside a bundle. */
export function findJavaExecutable(folder: string): string | null {
  const pending = [{ path: folder, depth: 0 }]
  for (const { path, depth } of pending) {
    for (const entry of entriesOf(path)) {
      const inner = join(path, entry.name)
      if (entry.isDirectory()) {
        if (depth < MAX_DEPTH) pending.push({ path: inner, depth: depth + 1 })
      } else if (entry.name === EXECUTABLE && basename(path) === 'bin') return inner
    }
  }
  return null
}

function entriesOf(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}
