import { rmSync } from 'node:fs'

/** Deletes a test's folder, even if something is still being written into it. */
export function remove(folder: string): void {
  rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
}
