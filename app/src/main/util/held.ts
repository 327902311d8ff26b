/** Files that another program has open without sharing them, as virus scanners and backups do on Windows. */
import { type FileHandle, open } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import { codeOf } from './errors.js'

/** How long to wait for a new file. Virus scanners read each one, which takes seconds if it is large. */
export const NEW_HELD_MS = 10_000
export const LOOK_AGAIN_MS = 20

export function isHeld(error: unknown): boolean {
  return process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(String(codeOf(error)))
}

/** Opens a file for reading. If another program holds it, this waits for a while. */
export function openReleased(path: string): Promise<FileHandle> {
  return whenReleased(() => open(path))
}

/** Uses a file. If another program holds it, this waits and begins again, for a while. */
export async function whenReleased<T>(action: () => T | Promise<T>, patienceMs = NEW_HELD_MS): Promise<T> {
  for (const end = performance.now() + patienceMs; ; await sleep(LOOK_AGAIN_MS)) {
    try {
      return await action()
    } catch (error) {
      if (!isHeld(error) || performance.now() > end) throw error
    }
  }
}

/** Waits until a file can be read. Throws if that takes too long, or there is another reason against it. */
export async function untilReleased(path: string): Promise<void> {
  const file = await openReleased(path)
  await file.close()
}
