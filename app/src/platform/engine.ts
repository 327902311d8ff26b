/**
 * The browser process behind a window. It starts with all extras switched off and its own profile, and is
 * controlled through two pipes. If this process ends, in whatever way, the pipes close and the browser exits
 * by itself.
 */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import {
  accessSync,
  constants,
  existsSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { hostname } from 'node:os'
import { dirname, join } from 'node:path'
import { Readable, Writable } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import { hostRule, nowhere } from './addresses.js'
import { chosenBrowser } from './choose-browser.js'
import { commandLineOf, isRunning } from './processes.js'
import { type Channel, ProtocolClient } from './protocol.js'

export interface LaunchOptions {
  /** Folder of the browser profile, created if missing. The player's own profile is never touched. */
  profileFolder: string
  /** X11 class of the window, with which `connectX11().adopt` finds it. */
  className: string
  /** Title and colour of the window until its first page has been loaded. */
  title: string
  backgroundColour: string
  width: number
  height: number
  x?: number
  y?: number
  /** By default, what `isHeadless` returns. */
  headless?: boolean
  /** Further switches, as `--name=value`. */
  switches?: string[]
}

/** A running browser with one application window. */
export interface Engine extends Channel {
  readonly client: ProtocolClient
  readonly headless: boolean
  readonly profileFolder: string
  readonly program: string
  /** The window's page, ready for commands. Rejects if the browser ends before it has one. */
  readonly page: Promise<EnginePage>
  /** Resolves when the process has ended, in whatever way. */
  readonly ended: Promise<EngineEnd>
  /** Asks the browser to exit, and kills it if it doesn't. */
  close(): Promise<void>
}

/** This browser can't draw the window, but another one may. */
export class RefusedError extends Error {
  readonly program: string

  constructor(program: string, reason: string) {
    super(reason)
    this.program = program
  }
}

export interface EnginePage {
  targetId: string
  sessionId: string
}

export interface EngineEnd {
  code: number | null
  signal: NodeJS.Signals | null
  /** The last lines of the browser's error output. */
  output: string
}

/** Even on a slow computer, a browser answers within this time. */
const ANSWER_LIMIT_MS = 120_000
/** How long the browser may take to exit. */
const CLOSE_LIMIT_MS = 2500
const PROFILE_WAIT_MS = 3000
const OUTPUT_KEPT_CHARACTERS = 2000
/** What the browser writes if a school or company has forbidden that programs control it. */
const FORBIDDEN = 'remote debugging is disallowed'

const QUIET_SWITCHES = [
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-default-apps',
  '--disable-extensions',
  '--disable-breakpad',
  '--disable-domain-reliability',
  '--metrics-recording-only',
  '--no-pings',
  '--password-store=basic',
  '--use-mock-keychain',
  '--disable-pinch',
  '--overscroll-history-navigation=0',
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
  // On Windows, Edge and Chrome would start themselves anew, and lose the pipes: with compatibility settings, and
  // without the rights of an administrator.
  '--edge-skip-compat-layer-relaunch',
  '--do-not-de-elevate',
]

/** The browser accepts only one such list, so everything has to be in it. */
const quietFeatures = [
  'Translate',
  'OptimizationHints',
  'MediaRouter',
  'AutofillServerCommunication',
  'NetworkTimeServiceQuerying',
]

/**
 * Settings for a new profile: no offers to save passwords or addresses, no spelling marks, and no pages
 * loaded in advance, because those loads aren't reported.
 */
const PREFERENCES = {
  net: { network_prediction_options: 2 },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  browser: { enable_spellchecking: false },
}

const HEADLESS_SWITCHES = ['--headless=new', '--screen-info={1600x1000}']

const extraSwitches: string[] = []
const running = new Set<Engine>()
let current: Engine | undefined
const waiting: ((engine: Engine) => void)[] = []

/** The browser of the main window, once one has been started. Doesn't start one itself. */
export function engine(): Promise<Engine> {
  return current ? Promise.resolve(current) : new Promise(resolve => waiting.push(resolve))
}

/** The browser of the main window, if it is running. */
export function currentEngine(): Engine | undefined {
  return current
}

export function setCurrentEngine(value: Engine): void {
  current = value
  value.ended.then(() => {
    if (current === value) current = undefined
  })
  for (const resolve of waiting.splice(0)) resolve(value)
}

/** Adds a switch for every browser that is started from now on. */
export function addSwitch(name: string, value?: string): void {
  if (name === 'disable-features' && value) quietFeatures.push(value)
  else extraSwitches.push(value === undefined ? `--${name}` : `--${name}=${value}`)
}

/** Whether windows are drawn without being shown, for example on a computer without a display. */
export function isHeadless(): boolean {
  if (extraSwitches.some(text => /^--headless(=|$)/.test(text))) return true
  if (process.platform === 'win32' || process.platform === 'darwin') return false
  return !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY
}

/** Starts a browser without waiting for it. Commands sent meanwhile wait in the pipe. */
export function launchBrowser(options: LaunchOptions): Engine {
  const program = chosenBrowser()
  if (!program) {
    const named = process.env.PELTO_BROWSER
    if (named) throw new Error(`PELTO_BROWSER is set to ${named}, but there is no such program.`)
    throw new Error(
      'The launcher needs Chromium, Chrome or Edge to show its window. Install one, then start again. If yours is in an unusual place, put its path in PELTO_BROWSER.',
    )
  }
  const headless = options.headless ?? isHeadless()
  prepareProfile(options.profileFolder)
  // Windows sets this for programs that it wants to run like on an older Windows. It isn't meant for the browser.
  const { __COMPAT_LAYER: _, ...env } = process.env
  const child = spawn(program, switchesFor(options, headless), {
    env,
    // Without `windowsHide`, which would also hide the browser's windows.
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // Has its own process group, so that Ctrl+C in the terminal doesn't end it before everything is saved.
    detached: process.platform !== 'win32',
  })
  const ended = watchEnd(child)
  const [, , , input, output] = child.stdio
  if (!(input instanceof Writable && output instanceof Readable)) throw new Error('No pipes to the browser')
  const client = new ProtocolClient(input, output)
  // The browser exits by itself when its pipe closes. If it hangs, it has to be killed, or a dead window
  // would stay open.
  client.closed.then(() => {
    const timer = setTimeout(() => child.kill('SIGKILL'), CLOSE_LIMIT_MS)
    ended.then(() => clearTimeout(timer))
  })
  const page = Promise.race([findPage(client, ended, program), refusal(child, program), silence(program)])
  // The browser may not even receive the request to end.
  page.catch(() => child.kill('SIGKILL'))
  const engine: Engine = {
    client,
    headless,
    profileFolder: options.profileFolder,
    program,
    page,
    ended,
    send: (method, params, sessionId) => client.send(method, params, sessionId),
    on: (event, listener) => client.on(event, listener),
    async close() {
      client.send('Browser.close')
      const timer = setTimeout(() => child.kill('SIGKILL'), CLOSE_LIMIT_MS)
      await ended
      clearTimeout(timer)
    },
  }
  running.add(engine)
  ended.then(() => running.delete(engine))
  return engine
}

/** Ends every browser that was started here. */
export async function closeBrowsers(): Promise<void> {
  await Promise.all(Array.from(running, engine => engine.close()))
}

/**
 * Waits until no browser uses the profile, because one whose back end has just ended runs a moment longer.
 * Returns false if the profile stays in use.
 */
export async function profileIsFree(profileFolder: string): Promise<boolean> {
  for (const end = performance.now() + PROFILE_WAIT_MS; performance.now() < end; await sleep(50)) {
    if (!isInUse(profileFolder)) return true
  }
  return false
}

function switchesFor(options: LaunchOptions, headless: boolean): string[] {
  const { width, height, x, y } = options
  const colour = /^#[0-9a-f]{3,8}$/i.test(options.backgroundColour) ? options.backgroundColour : '#000'
  const title = options.title.replace(/[&<]/g, character => `&#${character.charCodeAt(0)};`)
  // An empty address would open a normal browser window with tabs.
  const page = `<!doctype html><title>${title}</title><style>html{background:${colour}}</style>`
  const switches = [
    '--remote-debugging-pipe',
    `--user-data-dir=${options.profileFolder}`,
    `--class=${options.className}`,
    `--window-size=${width},${height}`,
    `--host-resolver-rules=${hostRule()}`,
    // Without this switch, a white bar above the page would warn players of unusual switches.
    '--test-type',
    // At every start the browser asks its maker for accounts and updates, and no other switch prevents it.
    `--gaia-url=${nowhere()}`,
    `--component-updater=url-source=${nowhere()}`,
    ...QUIET_SWITCHES,
    `--disable-features=${quietFeatures.join()}`,
  ]
  if (x !== undefined && y !== undefined) switches.push(`--window-position=${x},${y}`)
  if (headless) switches.push(...HEADLESS_SWITCHES)
  else if (process.platform === 'linux' && process.env.DISPLAY) switches.push('--ozone-platform=x11')
  // The browser can't use its sandbox when root runs it.
  if (process.getuid?.() === 0) switches.push('--no-sandbox')
  return [
    ...switches,
    ...(options.switches ?? []),
    ...extraSwitches,
    `--app=data:text/html;charset=utf-8,${encodeURIComponent(page)}`,
  ]
}

function prepareProfile(folder: string): void {
  const file = join(folder, 'Default', 'Preferences')
  mkdirSync(dirname(file), { recursive: true })
  // If the folder belongs to root, the browser itself wouldn't give the reason.
  accessSync(folder, constants.W_OK)
  if (!existsSync(file)) writeFileSync(file, JSON.stringify(PREFERENCES))
  else forgetZoom(file)
}

/** The browser would keep a zoom of its own for ever, on top of the one that the player has chosen. */
function forgetZoom(file: string): void {
  try {
    const preferences: unknown = JSON.parse(readFileSync(file, 'utf8'))
    const { partition } = Object(preferences)
    if (!partition?.per_host_zoom_levels) return
    delete partition.per_host_zoom_levels
    writeFileSync(file, JSON.stringify(preferences))
  } catch {
    // The browser replaces a file that it can't read.
  }
}

function watchEnd(child: ChildProcess): Promise<EngineEnd> {
  let output = ''
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    output = (output + text).slice(-OUTPUT_KEPT_CHARACTERS)
  })
  return new Promise(resolve => {
    child.once('exit', (code, signal) => resolve({ code, signal, output }))
    child.once('error', error => resolve({ code: null, signal: null, output: error.message }))
  })
}

async function findPage(
  client: ProtocolClient,
  ended: Promise<EngineEnd>,
  program: string,
): Promise<EnginePage> {
  let hasAnswered = false
  const targetId = await new Promise<string>((resolve, reject) => {
    const stop = client.on('Target.targetCreated', ({ targetInfo }) => {
      if (targetInfo.type !== 'page') return
      stop()
      resolve(targetInfo.targetId)
    })
    client.send('Target.setDiscoverTargets', { discover: true }).then(
      () => {
        hasAnswered = true
      },
      () => {},
    )
    ended.then(({ code, output }) => {
      const reason = whyEnded(program, output)
      // Closed by the player, it may open the next time.
      reject(code === 0 && hasAnswered ? new Error(reason) : new RefusedError(program, reason))
    })
  })
  const attached = client.send('Target.attachToTarget', { targetId, flatten: true })
  const { sessionId } = await attached.catch(error => {
    throw client.isOpen ? new RefusedError(program, whyRefused(program)) : error
  })
  return { targetId, sessionId }
}

function refusal(child: ChildProcess, program: string): Promise<never> {
  return new Promise((_, reject) => {
    child.stderr?.on('data', (text: string) => {
      if (text.includes(FORBIDDEN)) reject(new RefusedError(program, whyRefused(program)))
    })
  })
}

/** Rejects after a long silence. That is no refusal: the same browser may answer the next time. */
function silence(program: string): Promise<never> {
  const reason = `The browser that draws the window hasn’t answered for two minutes. Restart your computer, then try again.\n\n${program}`
  return new Promise((_, reject) => {
    setTimeout(() => reject(new Error(reason)), ANSWER_LIMIT_MS).unref()
  })
}

/** Schools and companies can forbid that programs use the browser, or that it opens any address. */
export function whyRefused(program: string): string {
  return `The browser on this computer doesn’t let the launcher show its window. A school or company may manage it. Install another one (Chromium, Chrome or Edge), then start again.\n\n${program}`
}

/**
 * Explains why the browser ended before it had a window. If the reason isn't known, its own output is added
 * for anyone who helps.
 */
function whyEnded(program: string, output: string): string {
  const failure = `The browser that draws the window can’t start: ${program}`
  if (lacksSandbox(program)) {
    return `${failure}\nYour system doesn’t let it run web pages safely. Install the package "chromium-sandbox", then start again.`
  }
  const said = output.trim().split('\n').slice(-3).join('\n')
  const advice = 'Reinstall Chromium, Chrome or Edge, or put the path of another one in PELTO_BROWSER.'
  return `${failure}\n${advice}${said && `\n\n${said}`}`
}

/**
 * The sandbox needs either a helper that runs as root, or a permission that some systems refuse to ordinary
 * users.
 */
function lacksSandbox(program: string): boolean {
  if (process.platform !== 'linux' || process.getuid?.() === 0) return false
  if (existsSync(join(dirname(program), 'chrome-sandbox'))) return false
  const { status } = spawnSync('unshare', ['--user', 'true'], { stdio: 'ignore' })
  return status !== null && status !== 0
}

/**
 * The browser marks a used profile with a link that contains the computer's name and a process id. If it
 * can't check them, for example after a crash or under a new computer name, it refuses to start. So outdated
 * marks are removed here.
 */
function isInUse(profileFolder: string): boolean {
  if (process.platform === 'win32') return isHeld(join(profileFolder, 'lockfile'))
  const link = join(profileFolder, 'SingletonLock')
  let mark: string
  try {
    mark = readlinkSync(link)
  } catch {
    return false
  }
  const [, host, pid] = /^(.*)-(\d+)$/.exec(mark) ?? []
  // The process id may belong to another program by now.
  const isItself = commandLineOf(Number(pid))?.includes(profileFolder) ?? process.platform !== 'linux'
  if (host === hostname() && isItself && isRunning(Number(pid))) return true
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie']) {
    rmSync(join(profileFolder, name), { force: true })
  }
  return false
}

/** Windows doesn't delete a file that the browser has open. */
function isHeld(file: string): boolean {
  try {
    rmSync(file, { force: true })
    return false
  } catch {
    return true
  }
}
