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
 * The path of a program that belongs to Windows. Called by its bare name, one from the folder where the launcher was
 * started would take its place, and often that is the folder with everything the player has downloaded.
 */
export function windowsProgram(name: keyof typeof PLACES): string {
  return join(process.env.SystemRoot ?? 'C:\\Windows', PLACES[name], `${name}.exe`)
}
