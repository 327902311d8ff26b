/**
 * The layout of the launcher's own Java runtimes: a folder for each platform, with a folder for each runtime.
 * A marker file is written last, so a runtime without it is incomplete, whatever else is there.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'
import { fieldsOf, mapOf, numberOf, parseJson, textOf } from '../../util/json.js'
import { paths } from '../paths.js'
import { EXECUTABLE } from './probe.js'

/** A file as it was installed. */
export interface InstalledFile {
  path: string
  sha1: string
  size: number
}

const MAX_DEPTH = 4

export function markerFile(folder: string): string {
  return join(folder, 'installed.json')
}

/**
 * The executable of a complete runtime; otherwise null. After a power cut, files can be empty or missing: Java
 * still tells its version then, but every game crashes.
 */
export function installedExecutable(folder: string): string | null {
  const files = installedFiles(folder)
  const isComplete = files?.every(
    ({ path, size }) => statSync(path, { throwIfNoEntry: false })?.size === size,
  )
  return isComplete ? findJavaExecutable(folder) : null
}

/**
 * The files that the marker lists; undefined if the runtime was never installed completely. Markers of earlier
 * launchers list none.
 */
export function installedFiles(folder: string): InstalledFile[] | undefined {
  const marker = fieldsOf(readMarker(folder))
  if (!marker) return undefined
  const files = mapOf(marker.files, value => {
    const [sha1, size] = [textOf(fieldsOf(value)?.sha1), numberOf(fieldsOf(value)?.size)]
    return sha1 !== undefined && size !== undefined ? { sha1, size } : undefined
  })
  return Object.entries(files ?? {}).flatMap(([name, file]) => {
    const path = paths.within(folder, name)
    return path ? { path, ...file } : []
  })
}

function readMarker(folder: string): unknown {
  try {
    return parseJson(readFileSync(markerFile(folder)))
  } catch {
    return undefined
  }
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
