/**
 * How the launcher's own runtimes lie on the disk: one folder for each platform, in it one for each runtime. The
 * marker is written last, so a runtime without it is unfinished, whatever else is there.
 */
import { existsSync, readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { EXECUTABLE } from './probe.js'

const MAX_DEPTH = 4

export function markerFile(folder: string): string {
  return join(folder, 'installed.json')
}

/** The Java of a complete runtime, else null. */
export function installedExecutable(folder: string): string | null {
  return existsSync(markerFile(folder)) ? findJavaExecutable(folder) : null
}

/** On macOS it lies deeper than elsewhere, inside a bundle. */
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
