import { join } from 'node:path'

const SYSTEM = 'System32'
const PLACES = {
  explorer: '',
  powershell: join(SYSTEM, 'WindowsPowerShell', 'v1.0'),
  reg: SYSTEM,
  rundll32: SYSTEM,
  taskkill: SYSTEM,
  tasklist: SYSTEM,
}

/**
 * Full path of a program that comes with Windows. The bare name could run a file from the folder where the
 * launcher was started, which is often the one with the player's downloads.
 */
export function windowsProgram(name: keyof typeof PLACES): string {
  return join(process.env.SystemRoot ?? 'C:\\Windows', PLACES[name], `${name}.exe`)
}
