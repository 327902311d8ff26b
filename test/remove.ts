import { rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { until } from './until.js'

/** Deletes a test's folder, even if something is still being written into it. */
export function remove(folder: string): void {
  for (let triesLeft = 14; ; triesLeft -= 1) {
    try {
      // Its own retries don't look for new files.
      rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 50 })
      return
    } catch (error) {
      if (triesLeft === 0) throw error
    }
  }
}

/**
 * Like `remove`, for folders in which the test's own process is still writing. Windows deletes no open file, and
 * while `remove` waits, nothing can be closed. Wine can keep folders open until the process ends: then they stay
 * among its temporary files.
 */
export async function removeOnceClosed(folder: string): Promise<void> {
  const isWindows = process.platform === 'win32'
  const isGone = () =>
    rm(folder, { recursive: true, force: true }).then(
      () => true,
      () => false,
    )
  await until(isGone, isWindows ? 5000 : undefined).catch(error => {
    if (!isWindows) throw error
  })
}
