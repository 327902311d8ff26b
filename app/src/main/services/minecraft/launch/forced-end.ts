import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { system } from '../../../../platform/index.js'

const run = promisify(execFile)

/** Ends a program at once, whatever it's doing. */
export async function forceEnd(pid: number): Promise<void> {
  if (process.platform === 'win32') await runTaskkill(pid, '/T', '/F').catch(() => send(pid, 'SIGTERM'))
  else send(pid, 'SIGKILL')
}

/**
 * Asks a program of Windows to end, like a click on the cross of its window. Rejects if there is no window. Some
 * `java.exe` only start another one, to which the window belongs.
 */
export async function askToEnd(pid: number): Promise<void> {
  await runTaskkill(pid).catch(() => runTaskkill(pid, '/T'))
}

async function runTaskkill(pid: number, ...options: string[]): Promise<void> {
  await run(system.windowsProgram('taskkill'), ['/PID', String(pid), ...options], { windowsHide: true })
}

function send(pid: number, signal: NodeJS.Signals): void {
  try {
    process.kill(pid, signal)
  } catch {
    // It has just ended.
  }
}
