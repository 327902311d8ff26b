/**
 * Starts the real program without a display, in its own data folder, and controls its window. The program
 * isn't changed for this: a small module is loaded into its process first (`launcher-inside.ts`), and runs
 * the functions that it is sent.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type Server, Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { messageOf } from '#app/main/util/errors.js'
import type { RequestChannel, RequestReply } from '#app/shared/channels.js'
import type { SettingsPatch } from '#app/shared/records/settings.js'
import { LABELLED } from './labelled.js'
import { lightBrowser } from './light-browser.js'
import { remove } from './remove.js'
import { STANDS_STILL } from './stands-still.js'
import { DRAWN, UNDRAWN } from './undrawn.js'

export type Platform = typeof import('#app/platform/index.js')

export interface LauncherOptions {
  /** By default, a new folder that is deleted when the launcher ends. */
  dataDir?: string
  /** The player's settings. In a new folder, the setup counts as done unless they say otherwise. */
  settings?: SettingsPatch
  env?: Record<string, string>
  args?: string[]
  /**
   * Whether the page is drawn and animated, as it is for players by default. Only tests of the look need that:
   * without a graphics card, it takes most of the time.
   */
  moves?: boolean
  /**
   * Whether the test needs real windows, with a place and a size. They take most of the browser's start.
   */
  windows?: boolean
  /**
   * An installed launcher to start instead of this working copy. Its data folder is called `PeltoLauncher`.
   */
  program?: string
}

/** An event that the page got, or an error in it. */
export interface PageNews {
  kind: 'push' | 'console' | 'loadFailed'
  /** The event's channel, the console's level, or an address. */
  name: string
  detail: unknown
}

export interface ShownDialog {
  kind: 'openFile' | 'openFolder' | 'saveFile' | 'errorBox'
  title: string
  /** The text of an error box. */
  text?: string
}

export interface End {
  code: number | null
  signal: NodeJS.Signals | null
  /** Everything written to the terminal. */
  output: string
  dialogs: ShownDialog[]
}

const ROOT = dirname(dirname(dirname(fileURLToPath(import.meta.url))))
const PROGRAM = join(ROOT, 'app', 'dist', 'program', 'index.js')
const INSIDE = new URL('launcher-inside.js', import.meta.url).href
/** Ten times as long as usual, so that only a launcher that hangs takes longer, even on a busy computer. */
const START_LIMIT_MS = 120_000
const WAIT_LIMIT_MS = 60_000
const STOP_LIMIT_MS = 60_000
const LOOK_MS = 1000

/** Starts the launcher and waits until the page has started or failed. */
export async function startLauncher(options: LauncherOptions = {}): Promise<Launcher> {
  const launcher = new Launcher(options)
  try {
    await launcher.opened()
  } catch (error) {
    await launcher.kill()
    throw error
  }
  return launcher
}

/** Starts the launcher and waits until it exits by itself. */
export async function runLauncher(options: LauncherOptions = {}): Promise<End> {
  const launcher = new Launcher(options)
  const timer = setTimeout(() => launcher.kill(), START_LIMIT_MS)
  await launcher.ended
  clearTimeout(timer)
  return launcher.kill()
}

export class Launcher {
  readonly dataDir: string
  /** Events that the page got, and its errors, oldest first. */
  readonly events: PageNews[] = []
  /** Everything written to the terminal. */
  output = ''
  readonly #dialogs: string
  readonly #folder = mkdtempSync(join(tmpdir(), 'pelto-launcher-'))
  readonly #process: ChildProcess
  readonly #ended: Promise<End>
  readonly #server: Server
  readonly #answers = new Map<
    number,
    { connection: Socket; resolve(value: unknown): void; reject(error: Error): void }
  >()
  readonly #connections: Socket[] = []
  #lastId = 0

  constructor({
    dataDir,
    settings,
    env = {},
    args = [],
    moves = false,
    windows = moves,
    program,
  }: LauncherOptions) {
    this.dataDir = dataDir ?? join(this.#folder, 'PeltoLauncher')
    const general = { ...(dataDir ? {} : { wizardCompleted: true }), ...settings?.general }
    if (settings || !dataDir) {
      mkdirSync(this.dataDir, { recursive: true })
      writeFileSync(join(this.dataDir, 'settings.json'), JSON.stringify({ ...settings, general }))
    }
    const inside = join(this.#folder, 'inside')
    const socket = process.platform === 'win32' ? `\\\\.\\pipe\\${inside.replace(/\W/g, '-')}` : inside
    this.#server = createServer(connection => this.#connected(connection))
      .listen(socket)
      .unref()
    this.#dialogs = join(this.#folder, 'dialogs.json')
    this.answerDialogs({})
    const { DISPLAY, WAYLAND_DISPLAY, ...inherited } = process.env
    const browser = windows ? undefined : lightBrowser()
    const [command, first] = program ? [program, []] : [process.execPath, [PROGRAM]]
    this.#process = spawn(command, [...first, ...args], {
      env: {
        ...inherited,
        PELTO_DIALOGS: this.#dialogs,
        // Somebody may build the program while this is running.
        PELTO_NO_RELOAD: '1',
        PELTO_TEST_SOCKET: socket,
        PELTO_TEST_MOTION: moves ? 'full' : 'off',
        ...(program ? { XDG_DATA_HOME: dirname(this.dataDir) } : { PELTO_TEST_DATA: this.dataDir }),
        // Without a session bus, the launcher can't use the real store of secrets on this computer.
        DBUS_SESSION_BUS_ADDRESS: 'disabled:',
        // Also loads the module after a restart.
        NODE_OPTIONS: `--import=${INSIDE}`,
        ...(browser ? { PELTO_BROWSER: browser } : {}),
        ...env,
      },
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    // If a test fails and forgets its launcher, the test process can still exit, which ends the launcher.
    this.#process.unref()
    for (const stream of [this.#process.stdout, this.#process.stderr]) {
      if (stream instanceof Socket) stream.unref()
      stream?.setEncoding('utf8').on('data', (text: string) => {
        this.output += text
      })
    }
    this.#ended = new Promise(resolve => {
      this.#process.once('close', (code, signal) =>
        resolve({ code, signal, output: this.output, dialogs: this.shownDialogs() }),
      )
    })
    process.once('exit', this.#cleanUp)
  }

  async opened(): Promise<void> {
    const ended = this.#ended.then(({ code, output, dialogs }) => {
      const shown = JSON.stringify(dialogs)
      throw new Error(`The launcher ended with code ${code} before its window was open.\n${output}\n${shown}`)
    })
    const late = sleep(START_LIMIT_MS, undefined, { ref: false }).then(() => {
      throw new Error(`The window did not open in time.\n${this.output}`)
    })
    // Why it has ended is worth more than that it has.
    const started = this.#pageStarted().catch(error =>
      error instanceof EndedError ? ended : Promise.reject(error),
    )
    await Promise.race([started, ended, late])
  }

  /** Resolves when the program's process has ended, in whatever way. */
  get ended(): Promise<End> {
    return awake(this.#ended)
  }

  /**
   * Runs a function in the program's own process, with the desktop layer and one plain value. The function is
   * sent as text, so it can't use any variables from outside.
   */
  async run<T, A = undefined>(action: (platform: Platform, value: A) => T, value?: A): Promise<Awaited<T>>
  async run(action: (...args: never[]) => unknown, value?: unknown): Promise<unknown> {
    const connection = await awake(this.#connection())
    if (connection.destroyed) throw new EndedError()
    const id = ++this.#lastId
    const answer = new Promise((resolve, reject) => {
      this.#answers.set(id, { connection, resolve, reject })
      connection.write(`${JSON.stringify({ id, action: action.toString(), value })}\n`)
    })
    return awake(answer)
  }

  /** Evaluates an expression in the page and waits for its promise. */
  evaluate(script: string): Promise<unknown> {
    return this.run(({ windows }, text) => windows.all()[0]?.page.evaluate(text), script)
  }

  /**
   * Sends a request as the page would. If it fails, this rejects with the same message and code that the page
   * gets.
   */
  async ask<C extends RequestChannel>(channel: C, ...args: unknown[]): Promise<RequestReply<C>> {
    const list = [channel, ...args].map(value => JSON.stringify(value)).join()
    const script = `pelto.invoke(${list}).then(data => ({ data }), ({ message, code }) => ({ message, code }))`
    const { data, message, code } = Object(await this.evaluate(script))
    if (message !== undefined) throw Object.assign(new Error(message), { code })
    return data
  }

  /** The events that the page got on a channel, in order. */
  told(channel: string): Record<string, unknown>[] {
    return this.events.flatMap(({ kind, name, detail }) =>
      kind === 'push' && name === channel ? [Object(detail)] : [],
    )
  }

  /** Waits until an expression in the page has a true value, and returns it. */
  async waitFor(script: string, limitMs = WAIT_LIMIT_MS): Promise<unknown> {
    // The page itself looks again and again, which takes less time than to ask it each time.
    const look = `(async () => {
      for (const end = performance.now() + ${LOOK_MS}; ; await new Promise(done => setTimeout(done, 20))) {
        const value = await (${script})
        if (value || performance.now() > end) return value
      }
    })()`
    const end = Date.now() + limitMs
    while (Date.now() < end) {
      const value = await this.evaluate(look).catch(async error => {
        if (error instanceof EndedError) throw error
        // The page may still be loading.
        await sleep(20)
      })
      if (value) return value
    }
    const text = await this.evaluate('document.body.innerText').catch(() => 'nothing')
    const shown = String(text).replace(/\s+/g, ' ').slice(0, 800)
    throw new Error(`The page never came to: ${script}\nIt reads: ${shown}\n${this.#lastNews()}`)
  }

  #lastNews(): string {
    return this.events
      .slice(-10)
      .map(news => JSON.stringify(news).slice(0, 300))
      .join('\n')
  }

  /** Waits for a text in an element that is visible and stays. */
  async reads(selector: string, text: string, limitMs?: number): Promise<void> {
    await this.waitFor(
      `[...document.querySelectorAll(${JSON.stringify(selector)})].some(node =>
        !node.closest('[data-leaving]') && node.innerText.includes(${JSON.stringify(text)}))`,
      limitMs,
    )
  }

  /**
   * Clicks the middle of the first matching element, once it has stopped moving and nothing covers it. With
   * `times` 2 it is a double click, even if the element disappears after the first one.
   */
  async click(selector: string, times = 1): Promise<void> {
    await this.#clickAt(await this.#middleOf(selector), times)
  }

  /** Clicks the button or menu item with this label. `within` is needed where several have the same one. */
  async clickButton(label: string, within = 'body'): Promise<void> {
    const find = `(${LABELLED})(${JSON.stringify(label)}, ${JSON.stringify(within)})`
    await this.#clickAt(await this.#middleOf(`The button “${label}”`, find))
  }

  /** Presses a button in a message. A click can miss it, because messages move as others come and go. */
  async pressInMessage(label: string): Promise<void> {
    const find = `(${LABELLED})(${JSON.stringify(label)}, '.toast')`
    await this.waitFor(`(() => {
      const button = ${find}
      button?.click()
      return button !== undefined
    })()`)
  }

  async #clickAt(place: { x: number; y: number }, times = 1): Promise<void> {
    const presses = Array.from({ length: times }, (_, index) => {
      const press = { ...place, button: 'left', clickCount: index + 1 }
      return [
        { type: 'mousePressed', ...press },
        { type: 'mouseReleased', ...press },
      ]
    })
    await this.#input('Input.dispatchMouseEvent', [{ type: 'mouseMoved', ...place }, ...presses.flat()])
  }

  /** Drops files on the middle of an element, as from a file manager. */
  async drop(selector: string, ...files: string[]): Promise<void> {
    const place = await this.#middleOf(selector)
    const data = { items: [], files, dragOperationsMask: 1 }
    await this.#input(
      'Input.dispatchDragEvent',
      ['dragEnter', 'dragOver', 'drop'].map(type => ({ type, ...place, data })),
    )
  }

  /** Types text into the focused element. */
  async type(text: string): Promise<void> {
    // A dialog that has just opened puts the cursor into its first field with the next frame.
    await this.waitFor(`document.activeElement.matches('input, textarea, [contenteditable="true"]')`)
    await this.#input('Input.insertText', [{ text }])
  }

  /** Presses a key by its name: `Enter`, `Escape` or `a`. Modifiers come first, as in `Control+k`. */
  async press(keys: string): Promise<void> {
    const names = keys.split('+')
    const key = names.pop() ?? ''
    const modifiers = names.reduce((sum, name) => sum + (MODIFIERS[name] ?? 0), 0)
    const text = key === 'Enter' ? '\r' : key.length === 1 && modifiers === 0 ? key : undefined
    const code = CODES[key] ?? key.toUpperCase().charCodeAt(0)
    const details = { key, modifiers, windowsVirtualKeyCode: code, ...(text ? { text } : {}) }
    await this.#input('Input.dispatchKeyEvent', [
      { type: text ? 'keyDown' : 'rawKeyDown', ...details },
      { ...details, type: 'keyUp', text: undefined },
    ])
  }

  /** What the player chooses in the next dialogs. Without an answer, a dialog is cancelled. */
  answerDialogs(paths: { openFile?: string; openFolder?: string; saveFile?: string }): void {
    writeFileSync(this.#dialogs, JSON.stringify(paths))
  }

  shownDialogs(): ShownDialog[] {
    const log = `${this.#dialogs}.log`
    if (!existsSync(log)) return []
    return readFileSync(log, 'utf8')
      .trim()
      .split('\n')
      .map(line => JSON.parse(line))
  }

  async screenshot(file: string): Promise<void> {
    const png = await this.run(
      async ({ windows }, [drawn, undrawn]) => {
        const page = windows.all()[0]?.page
        await page?.evaluate(drawn)
        const capture = await page?.capture()
        await page?.evaluate(undrawn)
        return Buffer.from(capture?.png ?? []).toString('base64')
      },
      [DRAWN, UNDRAWN] as const,
    )
    writeFileSync(file, Buffer.from(png, 'base64'))
  }

  /**
   * Waits for the program after a restart, which this object then controls. `starts` also counts the first
   * start, and failed ones.
   */
  async restarted(starts = 2): Promise<void> {
    await this.ended
    const late = sleep(START_LIMIT_MS, undefined, { ref: false }).then(() => {
      throw new Error(`No start ${starts} followed.\n${this.output}`)
    })
    await awake(Promise.race([this.#connection(starts), late]))
    await this.#pageStarted()
  }

  /** Quits as the player would, with everything saved. */
  async stop(): Promise<End> {
    const timer = setTimeout(() => this.kill(), STOP_LIMIT_MS)
    // The process may exit before its reply arrives.
    this.run(({ application }) => application.quit()).catch(() => {})
    return this.#end(timer)
  }

  /** Kills the program, as a crash or the task manager would. */
  async kill(): Promise<End> {
    // After a restart, the newest process is the one to kill.
    if (this.#connections.length > 0) this.run(() => process.kill(process.pid, 'SIGKILL')).catch(() => {})
    this.#process.kill('SIGKILL')
    return this.#end()
  }

  async #pageStarted(): Promise<void> {
    await this.run(async ({ windows }) => {
      while (!windows.all()[0]?.isVisible()) await new Promise(resolve => setTimeout(resolve, 10))
    })
    await this.waitFor('peltoBoot.done || peltoBoot.failed', START_LIMIT_MS)
  }

  async #end(timer?: NodeJS.Timeout): Promise<End> {
    const end = await this.ended
    const last = this.#connections.at(-1)
    if (last && !last.closed) await awake(once(last, 'close'))
    clearTimeout(timer)
    this.#cleanUp()
    return end
  }

  readonly #cleanUp = (): void => {
    process.off('exit', this.#cleanUp)
    this.#process.kill('SIGKILL')
    this.#server.close()
    // If the launcher was killed, its browser writes for another moment.
    remove(this.#folder)
  }

  /** The connection to the newest process: the first one, or the one after a restart. */
  async #connection(count = 1): Promise<Socket> {
    while (this.#connections.length < count) {
      const arrival = once(this.#server, 'connected')
      // After a process has ended, only a restart creates another one.
      if (count > 1) await arrival
      else if ((await Promise.race([arrival, this.#ended.then(() => 'end')])) === 'end') break
    }
    const newest = this.#connections.at(-1)
    if (!newest) throw new EndedError()
    return newest
  }

  #connected(connection: Socket): void {
    connection.unref()
    connection.on('error', () => {})
    connection.on('close', () => {
      // After a restart, the next process may have been asked already.
      for (const [id, answer] of this.#answers) {
        if (answer.connection !== connection) continue
        this.#answers.delete(id)
        answer.reject(new EndedError())
      }
    })
    const lines = createInterface({ input: connection })
    // Errors of the connection are handled there.
    lines.on('error', () => {})
    lines.on('line', line => {
      const { id, value, error, news } = JSON.parse(line)
      if (news) this.events.push(news)
      const answer = this.#answers.get(id)
      this.#answers.delete(id)
      if (error === undefined) answer?.resolve(value)
      else answer?.reject(new Error(error))
    })
    this.#connections.push(connection)
    this.#server.emit('connected')
  }

  async #middleOf(
    selector: string,
    find = `document.querySelector(${JSON.stringify(selector)})`,
  ): Promise<{ x: number; y: number }> {
    const place = await this.waitFor(`(async () => {
      const element = ${find}
      if (!element) return
      element.scrollIntoView({ block: 'nearest' })
      const middle = () => {
        const { x, y, width, height } = element.getBoundingClientRect()
        return [Math.round(x + width / 2), Math.round(y + height / 2)]
      }
      const before = middle()
      await new Promise(resolve => requestAnimationFrame(() => requestAnimationFrame(resolve)))
      const after = middle()
      const isStill = (${STANDS_STILL})(element) && before.join() === after.join()
      // A pointer at the window's edge gets a cover there, which goes as soon as it moves.
      const top = document.elementsFromPoint(...after).find(found => !found.matches('html > [popover]'))
      return isStill && element.contains(top) && after
    })()`).catch(async error => {
      throw new Error(`${selector} can't be clicked: ${await this.#whyNot(find)}`, { cause: error })
    })
    if (!Array.isArray(place)) throw new Error(`${selector} has no place in the page.`)
    // The browser expects window pixels, whatever the page's zoom.
    const zoom = await this.run(({ windows }) => windows.all()[0]?.page.zoom() ?? 1)
    const [x = 0, y = 0] = place.map(value => value * zoom)
    return { x, y }
  }

  /** What is in an element's place, the size of the window, and what moves. */
  async #whyNot(find: string): Promise<string> {
    const script = `(() => {
      const place = ${find}?.getBoundingClientRect()
      const inPlace = place && document.elementFromPoint(place.x + place.width / 2, place.y + place.height / 2)
      const moving = document.getAnimations().filter(({ playState }) => playState === 'running')
      return JSON.stringify({
        place,
        inPlace: inPlace?.outerHTML.slice(0, 200),
        window: [innerWidth, innerHeight, document.visibilityState],
        moving: moving.map(({ effect }) => effect.target?.outerHTML.slice(0, 100)).slice(0, 5),
      })
    })()`
    return String(await this.evaluate(script).catch(messageOf))
  }

  async #input(method: string, events: Record<string, unknown>[]): Promise<void> {
    const send = this.run(
      async ({ windows }, [name, list]) => {
        const window = windows.all()[0]
        const inspector = window?.page.inspect()
        await inspector?.attach()
        try {
          for (const event of list) await inspector?.send(name, event)
        } catch (error) {
          // The click may have closed the window.
          if (window && windows.all().includes(window)) throw error
        }
        await inspector?.detach().catch(() => {})
      },
      [method, events] as const,
    )
    await Promise.race([send, this.#ended])
  }
}

class EndedError extends Error {
  override message = 'The launcher has ended.'
}

/** Keeps this process alive while a test waits for the promise. */
async function awake<T>(promise: Promise<T>): Promise<T> {
  const timer = setInterval(() => {}, 60_000)
  try {
    return await promise
  } finally {
    clearInterval(timer)
  }
}

const MODIFIERS: Record<string, number> = { Alt: 1, Control: 2, Meta: 4, Shift: 8 }
const CODES: Record<string, number> = {
  F10: 121,
  ContextMenu: 93,
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  ' ': 32,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Delete: 46,
}
