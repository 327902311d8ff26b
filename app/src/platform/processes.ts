import { lstatSync } from 'node:fs'
import { uptime } from 'node:os'

/**
 * Whether the process that a file names still runs. Numbers are given anew after the computer was started, so
 * an older file names nobody.
 */
export function isStillRunning(pid: number, file: string): boolean {
  const written = lstatSync(file, { throwIfNoEntry: false })?.mtimeMs
  if (written !== undefined && Date.now() - written > uptime() * 1000) return false
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    // It runs, but for another user.
    return error instanceof Error && 'code' in error && error.code === 'EPERM'
  }
}
