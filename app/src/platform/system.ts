/** Hands addresses, folders and files to the programs the player has chosen for them. */

import { spawn } from 'node:child_process'
import { stat } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { windowsProgram } from './windows-program.js'

export { setAutostart } from './autostart.js'
export { isMetered } from './metered.js'
export { windowsProgram }

/** Some openers stay for as long as the program they started: one that runs this long has worked. */
const OPENER_LIMIT_MS = 4000

/** Callers decide which addresses may be opened. */
export async function openAddress(url: string): Promise<void> {
  if (!URL.canParse(url)) throw new Error('This is not an address that can be opened')
  // Written anew, it starts with its scheme and can't be taken for an option.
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
  // Only some file managers can point at a file; the others show its folder.
  await run('dbus-send', [
    '--session',
    '--print-reply',
    '--dest=org.freedesktop.FileManager1',
    '/org/freedesktop/FileManager1',
    'org.freedesktop.FileManager1.ShowItems',
    // A comma would begin the next file.
    `array:string:${pathToFileURL(file).href.replaceAll(',', '%2C')}`,
    'string:',
  ]).catch(() => openFolder(dirname(file)))
}

function openWithSystem(target: string): Promise<void> {
  if (process.platform === 'win32')
    return run(windowsProgram('rundll32'), ['url.dll,FileProtocolHandler', target])
  return run(process.platform === 'darwin' ? 'open' : 'xdg-open', [target])
}

/** The Explorer reads its command line in its own way and ends with 1 when all went well. */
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
