import { readFileSync } from 'node:fs'

export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    // The process runs, but belongs to another user.
    return error instanceof Error && 'code' in error && error.code === 'EPERM'
  }
}

/**
 * Identifies a process even if its pid is reused: the computer's boot id, and the start time counted from that
 * boot, so clock changes don't matter. Empty if it has ended, and on systems that would need another program for this.
 */
export function identityOf(pid: number): string {
  if (process.platform !== 'linux') return ''
  try {
    const boot = readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim()
    const status = readFileSync(`/proc/${pid}/stat`, 'utf8')
    // The name in brackets may contain anything. The start time is the twentieth field after it.
    const fields = status.slice(status.lastIndexOf(')') + 2).split(' ')
    // An ended process stays listed until its parent has noticed.
    return fields[0] === 'Z' || fields[0] === 'X' ? '' : `${boot} ${fields[19]}`
  } catch {
    return ''
  }
}

/** The arguments of a process; undefined if the system doesn't report them. */
export function commandLineOf(pid: number): string | undefined {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8')
  } catch {
    return undefined
  }
}
