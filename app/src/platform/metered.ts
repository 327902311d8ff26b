/** Finds out whether the internet connection is metered, if the system knows. */
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { windowsProgram } from './windows-program.js'

const LIMIT_MS = 5000
/** D-Bus name of the network manager, and its values for "yes" and "probably". */
const MANAGER = 'org.freedesktop.NetworkManager'
const METERED = /\b[13]\s*$/
const COST = `[void][Windows.Networking.Connectivity.NetworkInformation,Windows.Networking.Connectivity,ContentType=WindowsRuntime]
[Windows.Networking.Connectivity.NetworkInformation]::GetInternetConnectionProfile().GetConnectionCost().NetworkCostType`

/** False if that isn't known. */
export async function isMetered(): Promise<boolean> {
  const ask = async (program: string, args: string[]) => {
    const options = { timeout: LIMIT_MS, windowsHide: true }
    return (await promisify(execFile)(program, args, options)).stdout.trim()
  }
  try {
    if (process.platform === 'win32') {
      return /Fixed|Variable/.test(await ask(windowsProgram('powershell'), ['-NoProfile', '-Command', COST]))
    }
    if (process.platform !== 'linux') return false
    const property = ['get-property', MANAGER, '/org/freedesktop/NetworkManager', MANAGER, 'Metered']
    return METERED.test(await ask('busctl', property))
  } catch {
    return false
  }
}
