/** Opens addresses, folders and files in the player's own programs. */

import { spawn } from 'node:child_process'
import { stat } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { windowsProgram } from './windows-program.js'

export { setAutostart } from './autostart.js'
export { isMetered } from './metered.js'
export { shortPath } from './short-path.js'
export { windowsProgram }

/**
 * Some helper commands run as long as the program that they have opened. After this time, it counts as
 * opened.
 */
const OPENER_LIMIT_MS = 4000

/** The caller has to check whether the address may be opened. */
export async function openAddress(url: string): Promise<void> {
  if (!URL.canParse(url)) throw new Error('This is not an address that can be opened')
  // Parsed and written again, so that it begins with its scheme and can't be taken for an option.
  await openWithSystem(new URL(url).href)
}

export async function openFolder(path: string): Promise<void> {
  const folder = resolve(path)
  if (!(await stat(folder)).isDirectory()) throw new Error(`${folder} is not a folder`)
  if (process.platform === 'win32') await explore(`"${folder}"`)
  else await openWithSystem(folder)
}

export async function showInFolder(path: string): Promise<void> {
  const file = resolve(path)
  await stat(file)
  if (process.platform === 'win32') return explore(`/select,"${file}"`)
  if (process.platform === 'darwin') return run('open', ['-R', file])
  // Only some file managers can select a file. The others open its folder.
  await run('dbus-send', [
    '--session',
    '--print-reply',
    '--dest=org.freedesktop.FileManager1',
    '/org/freedesktop/FileManager1',
    'org.freedesktop.FileManager1.ShowItems',
    // A comma would separate two files.
    `array:string:${pathToFileURL(file).href.replaceAll(',', '%2C')}`,
    'string:',
  ]).catch(() => openFolder(dirname(file)))
}

function openWithSystem(target: string): Promise<void> {
  if (process.platform === 'win32')
    return run(windowsProgram('rundll32'), ['url.dll,FileProtocolHandler', target])
  return run(process.platform === 'darwin' ? 'open' : 'xdg-open', [target])
}

/** Explorer has its own rules for its command line, and exits with code 1 even if it worked. */
function explore(commandLine: string): Promise<void> {
  return run(windowsProgram('explorer'), [commandLine], { isVerbatim: true, goodCodes: [0, 1] })
}

function run(command: string, args: string[], { isVerbatim = false, goodCodes = [0] } = {}): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, {
      detached: true,
      stdio: 'ignore',
      windowsVerbatimArguments: isVerbatim,
    })
    child.unref()
    const timer = setTimeout(resolve, OPENER_LIMIT_MS)
    const fail = (cause: Error) => reject(new Error('No program on this computer could open it.', { cause }))
    child.once('error', error => {
      clearTimeout(timer)
      fail(error)
    })
    child.once('exit', code => {
      clearTimeout(timer)
      if (code !== null && goodCodes.includes(code)) resolve()
      else fail(new Error(`${command} ended with code ${code}`))
    })
  })
}
