/**
 * Finds the browser that draws the windows. It runs before anything else is ready, so it uses only Node's own
 * modules.
 */
import { accessSync, constants, statSync } from 'node:fs'
import { delimiter, join } from 'node:path'

const COMMANDS = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
  'msedge',
]

/** Starter scripts, and the programs that they start. */
const SCRIPTS = new Map([
  // Debian's script runs a dozen small programs first, which takes longer than the launcher's whole start.
  ['/usr/bin/chromium', '/usr/lib/chromium/chromium'],
  // Ubuntu's script only starts the version from the system's app store.
  ['/usr/bin/chromium-browser', '/snap/bin/chromium'],
])

/**
 * Chromium, Chrome or Edge: the one set in PELTO_BROWSER, or the first found in the search path or a usual
 * place.
 */
export function findBrowser(): string | undefined {
  return installedBrowsers()[0]
}

/** In the order in which they are to be tried. A player who names one wants no other. */
export function installedBrowsers(): string[] {
  const named = process.env.PELTO_BROWSER
  if (named) return isProgram(named) ? [named] : onSearchPath([named])
  const found = [...onSearchPath(COMMANDS), ...usualPlaces().filter(isProgram)]
  const programs = found.map(path => {
    const program = SCRIPTS.get(path)
    return program && isProgram(program) ? program : path
  })
  return [...new Set(programs)]
}

/** Of each command the first that is there. */
function onSearchPath(commands: string[]): string[] {
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean)
  const extension = process.platform === 'win32' ? '.exe' : ''
  return commands.flatMap(
    command => folders.map(folder => join(folder, command + extension)).find(isProgram) ?? [],
  )
}

function usualPlaces(): string[] {
  const { env, platform } = process
  if (platform === 'darwin') {
    const programs = ['Chromium', 'Google Chrome', 'Microsoft Edge']
    const folders = ['/Applications', join(env.HOME ?? '/', 'Applications')]
    return folders.flatMap(folder =>
      programs.map(name => join(folder, `${name}.app`, 'Contents/MacOS', name)),
    )
  }
  if (platform === 'win32') {
    const programs = [
      'Chromium\\Application\\chrome.exe',
      'Google\\Chrome\\Application\\chrome.exe',
      'Microsoft\\Edge\\Application\\msedge.exe',
    ]
    const folders = [env.LOCALAPPDATA, env.ProgramFiles, env['ProgramFiles(x86)']]
    return programs.flatMap(name => folders.flatMap(folder => (folder ? [join(folder, name)] : [])))
  }
  return [
    '/usr/bin/chromium',
    '/usr/lib/chromium/chromium',
    '/opt/google/chrome/chrome',
    '/opt/microsoft/msedge/msedge',
    '/snap/bin/chromium',
  ]
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}
