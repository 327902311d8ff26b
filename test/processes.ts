import { readdirSync, readFileSync, readlinkSync } from 'node:fs'

/** Ids of the running processes whose command line passes. Only Linux lists them this way. */
export function findProcesses(isWanted: (command: string) => boolean): number[] {
  const ids = readdirSync('/proc').filter(name => /^\d+$/.test(name))
  return ids.map(Number).filter(id => {
    try {
      // While the system is still starting a program, it knows only its path.
      return isWanted(readFileSync(`/proc/${id}/cmdline`, 'utf8') || readlinkSync(`/proc/${id}/exe`))
    } catch {
      // It has just ended.
      return false
    }
  })
}

/** Returns how many there were. */
export function killProcesses(isWanted: (command: string) => boolean): number {
  const found = findProcesses(isWanted)
  for (const id of found) {
    try {
      process.kill(id, 'SIGKILL')
    } catch {
      // It has just ended.
    }
  }
  return found.length
}

/** Kills the browser with files in this folder, as a crash does. Its other processes then end by themselves. */
export function killBrowser(folder: string): void {
  // Only the main process has no type.
  killProcesses(command => command.includes(folder) && !command.includes('--type='))
}
