/** The life of the process: getting ready, quitting once everything is saved, restarting. */
import { spawn } from 'node:child_process'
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

/** A listener that never finishes saving must not keep the launcher open for good. */
const SAVE_LIMIT_MS = 15_000
const SIGNALS: NodeJS.Signals[] = ['SIGINT', 'SIGTERM', 'SIGHUP']
/** Ctrl+C may arrive twice by itself: from the terminal, and from the process that started this one. */
const SAME_REQUEST_MS = 1000

let askedAt = 0
let ready = false
let quitting = false
let restarting = false

export async function whenReady(): Promise<void> {
  if (ready) return
  ready = true
  for (const signal of SIGNALS) process.on(signal, endBySignal)
  forgetAbandoned()
  // Without a window nothing else would keep the process alive until it is told to quit.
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

export function exit(code: number): never {
  // After everybody else has heard of the end.
  process.once('exit', exitWithoutLookups)
  // The end of the pipe is the end of the browser.
  process.exit(code)
}

/** Like `exit`, for ends after which nothing may be written any more: the browsers end first. */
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
 * What starts this program with the same arguments. Of an installed one it is the newest version that then
 * starts.
 */
export function startCommand(): string[] {
  const folder = installationFolder()
  if (!folder) return [process.execPath, ...process.execArgv, ...process.argv.slice(1)]
  const name = process.platform === 'win32' ? 'PeltoLauncher.exe' : 'PeltoLauncher'
  return [join(folder, name), ...process.argv.slice(2)]
}

/** Called when the last window has gone, whether the player closed it or its browser died. */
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

/** A process can't end by itself as long as it asks a name server, and a silent one takes up to 20 s. */
function isLookingUp(): boolean {
  return process.getActiveResourcesInfo().includes('GetAddrInfoReqWrap')
}

/** Windows leaves such a lookup behind by itself. */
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
  // Asked again after a moment, the player means at once.
  if (quitting && performance.now() - askedAt > SAME_REQUEST_MS) exit(1)
  if (!quitting) askedAt = performance.now()
  quit()
}
