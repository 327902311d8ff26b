/**
 * Measures folders with thousands of files in a separate thread, so that the launcher doesn't wait for the
 * disk.
 */
import { lstatSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { parentPort, Worker, workerData } from 'node:worker_threads'

type Folders<Name extends string> = Readonly<Record<Name, string>>

interface Wanted {
  root: string
  folders: Folders<string>
}

/** The size of each folder in bytes; 0 for one that doesn't exist. All of them must be inside `root`. */
export async function folderSizes<Name extends string>(
  root: string,
  folders: Folders<Name>,
): Promise<Record<Name, number>> {
  const workerData: Wanted = { root, folders }
  const thread = new Worker(new URL(import.meta.url), { workerData })
  thread.unref()
  return new Promise((resolve, reject) => {
    thread.once('message', resolve)
    thread.once('error', reject)
    thread.once('exit', () => reject(new Error('The folders could not be measured.')))
  })
}

function measure({ root, folders }: Wanted): Record<string, number> {
  const sizes = new Map<string, number>()
  const linked = new Set<string>()
  const spaceOf = (path: string): number => {
    const { size, nlink, dev, ino } = lstatSync(path)
    if (nlink === 1) return size
    // Several names can lead to the same file, which takes its space only once.
    const id = `${dev}:${ino}`
    if (linked.has(id)) return 0
    linked.add(id)
    return size
  }
  const sizeOf = (folder: string): number => {
    let total = 0
    for (const entry of orNothing(() => readdirSync(folder, { withFileTypes: true })) ?? []) {
      const path = join(folder, entry.name)
      total += entry.isDirectory() ? sizeOf(path) : (orNothing(() => spaceOf(path)) ?? 0)
    }
    sizes.set(folder, total)
    return total
  }
  sizeOf(root)
  return Object.fromEntries(Object.entries(folders).map(([name, path]) => [name, sizes.get(path) ?? 0]))
}

/** Ignores errors, because files may disappear while they are counted. */
function orNothing<T>(read: () => T): T | undefined {
  try {
    return read()
  } catch {
    return undefined
  }
}

// Only the thread that `folderSizes` starts has work to do here.
if (workerData?.folders) parentPort?.postMessage(measure(workerData))
