/** The life of the process: getting ready, quitting once everything is saved, restarting. */
import { spawn } from 'node:child_process'
import { accessSync, constants, readdirSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { Emitter } from './emitter.js'
import { closeBrowsers } from './engine.js'
import { installationFolder } from './folders.js'
import { closeAllSecond, forgetAbandoned } from './second-window.js'

export interface ApplicationEvents {
  secondInstance: []
  aboutToQuit: []
  allWindowsClosed: []
  activate: []
}

export const events = new Emitter<ApplicationEvents>()

/** If a listener never finishes saving, the launcher exits after this time. */
const SAVE_LIMIT_MS = 15_000
const SIGNALS: NodeJS.Signals[] = ['SIGINT', 'SIGTERM', 'SIGHUP']
/**
 * Ctrl+C can send two signals at once: one from the terminal, and one from the process that started this one.
 */
const SAME_REQUEST_MS = 1000

let askedAt: number | undefined
let ready = false
let quitting = false
let restarting = false

export async function whenReady(): Promise<void> {
  if (ready) return
  ready = true
  for (const signal of SIGNALS) process.on(signal, endBySignal)
  forgetAbandoned()
  // Without a window, only this timer keeps the process alive until it is told to quit.
  setInterval(() => {}, 2 ** 30)
}

export function quit(): void {
  if (quitting) return
  quitting = true
  end()
}

export function isQuitting(): boolean {
  return quitting
}

/** Whether a signal ends the launcher, as at a logout. All other programs of the player then get one, too. */
export function isEndedBySystem(): boolean {
  return askedAt !== undefined
}

export function exit(code: number): never {
  // Added last, so that it runs after all other exit listeners.
  process.once('exit', exitWithoutLookups)
  // The browser exits when its pipe closes.
  process.exit(code)
}

/** Like `exit`, but waits until the browsers have ended, so that nothing is written any more. */
export async function exitAfterBrowsers(code: number): Promise<never> {
  quitting = true
  await closeBrowsers()
  exit(code)
}

export function relaunch(): void {
  if (restarting) return
  restarting = true
  process.once('exit', () => {
    const [program = '', ...args] = startCommand()
    spawn(program, args, { detached: true, stdio: 'ignore' }).unref()
  })
}

/**
 * The command that starts this program again with the same arguments. An installed launcher then starts its
 * newest version.
 */
export function startCommand(): string[] {
  const folder = installationFolder()
  if (!folder) return [process.execPath, ...process.execArgv, ...process.argv.slice(1)]
  return [startProgram(folder), ...process.argv.slice(2)]
}

/** What players start, in the folder that they have unpacked. */
function startProgram(folder: string): string {
  const isWindows = process.platform === 'win32'
  const usual = isWindows ? 'PeltoLauncher.exe' : 'PeltoLauncher'
  const isProgram = (name: string) =>
    isWindows ? /\.exe$/i.test(name) : !name.includes('.json') && isExecutable(join(folder, name))
  const files = readdirSync(folder, { withFileTypes: true }).filter(entry => entry.isFile())
  const names = files.map(({ name }) => name)
  // The player may have renamed it. There is no other program beside it.
  return join(folder, names.includes(usual) ? usual : (names.find(isProgram) ?? usual))
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}

/** Called after the last window has closed or its browser has crashed. */
export function lastWindowClosed(): void {
  if (quitting) return
  if (events.has('allWindowsClosed')) events.emit('allWindowsClosed')
  else quit()
}

async function end(): Promise<void> {
  const saved = Promise.allSettled(events.emit('aboutToQuit'))
  const limit = new Promise(resolve => setTimeout(resolve, SAVE_LIMIT_MS))
  await Promise.race([saved, limit])
  await closeAllSecond()
  await closeBrowsers()
  exit(0)
}

/** Node.js can't exit during a DNS lookup, which takes up to 20 s if the server doesn't answer. */
function isLookingUp(): boolean {
  return process.getActiveResourcesInfo().includes('GetAddrInfoReqWrap')
}

/** Forces the exit during a DNS lookup. Windows doesn't need this. */
function exitWithoutLookups(code: number): void {
  if (process.platform === 'win32' || !isLookingUp()) return
  try {
    const koffi: typeof import('koffi') = createRequire(import.meta.url)('koffi')
    koffi.load(null).func('void _exit(int)')(code)
  } catch (error) {
    console.warn('Exit is delayed by a DNS lookup:', error)
  }
}

function endBySignal(): void {
  // A second request after a moment means that the player doesn't want to wait.
  if (quitting && performance.now() - (askedAt ?? 0) > SAME_REQUEST_MS) exit(1)
  if (!quitting) askedAt = performance.now()
  quit()
}
