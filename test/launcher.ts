/**
 * Starts the real program without a display, on a data folder of its own, and drives its window. The program
 * knows nothing of this: a small module is loaded into its process first (`launcher-inside.ts`) and runs there
 * what it is handed.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type Server, Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import type { RequestChannel, RequestReply } from '#app/shared/channels.js'
import type { SettingsPatch } from '#app/shared/records/settings.js'
import { LABELLED } from './labelled.js'
import { STANDS_STILL } from './stands-still.js'

export type Platform = typeof import('#app/platform/index.js')

export interface LauncherOptions {
  /** Default: a new folder that goes when the launcher ends. */
  dataDir?: string
  /** What the player has set already. In a new folder they are through with the first steps, unless it says no. */
  settings?: SettingsPatch
  env?: Record<string, string>
  args?: string[]
  /**
   * Whether the page moves until the player wishes otherwise, as it does for everybody. Default false: without a
   * graphics card that takes most of the time. Tests of the look need it.
   */
  moves?: boolean
  /** An installed launcher in place of this working copy. Its data folder is called `PeltoLauncher`. */
  program?: string
}

/** Something the page was told, or that went wrong in it. */
export interface PageNews {
  kind: 'push' | 'console' | 'loadFailed'
  /** Event channel, console level or address. */
  name: string
  detail: unknown
}

export interface ShownDialog {
  kind: 'openFile' | 'openFolder' | 'saveFile' | 'errorBox'
  title: string
  /** Of an error box. */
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
const PROGRAM = join(ROOT, 'app', 'dist', 'main', 'index.js')
const INSIDE = new URL('launcher-inside.js', import.meta.url).href
/** Ten times what is usual: only what hangs takes longer, however busy the computer is. */
const START_LIMIT_MS = 120_000
const WAIT_LIMIT_MS = 60_000
const STOP_LIMIT_MS = 60_000

/** Starts the launcher and waits until the page has started, or has given up. */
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

/** For starts that end by themselves: waits for the end. */
export async function runLauncher(options: LauncherOptions = {}): Promise<End> {
  const launcher = new Launcher(options)
  const timer = setTimeout(() => launcher.kill(), START_LIMIT_MS)
  await launcher.ended
  clearTimeout(timer)
  return launcher.kill()
}

export class Launcher {
  readonly dataDir: string
  /** What the page was told and what went wrong in it, oldest first. */
  readonly events: PageNews[] = []
  /** Everything written to the terminal. */
  output = ''
  readonly #dialogs: string
  readonly #folder = mkdtempSync(join(tmpdir(), 'pelto-launcher-'))
  readonly #process: ChildProcess
  readonly #ended: Promise<End>
  readonly #server: Server
  readonly #answers = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  readonly #connections: Socket[] = []
  #lastId = 0

  constructor({ dataDir, settings, env = {}, args = [], moves = false, program }: LauncherOptions) {
    this.dataDir = dataDir ?? join(this.#folder, 'PeltoLauncher')
    const general = { ...(dataDir ? {} : { wizardCompleted: true }), ...settings?.general }
    if (settings || !dataDir) {
      mkdirSync(this.dataDir, { recursive: true })
      writeFileSync(join(this.dataDir, 'settings.json'), JSON.stringify({ ...settings, general }))
    }
    const socket = join(this.#folder, 'inside')
    this.#server = createServer(connection => this.#connected(connection))
      .listen(socket)
      .unref()
    this.#dialogs = join(this.#folder, 'dialogs.json')
    this.answerDialogs({})
    const { DISPLAY, WAYLAND_DISPLAY, ...inherited } = process.env
    const [command, first] = program ? [program, []] : [process.execPath, [PROGRAM]]
    this.#process = spawn(command, [...first, ...args], {
      env: {
        ...inherited,
        PELTO_DIALOGS: this.#dialogs,
        // Somebody may build while this runs.
        PELTO_NO_RELOAD: '1',
        PELTO_TEST_SOCKET: socket,
        PELTO_TEST_MOTION: moves ? 'full' : 'off',
        ...(program ? { XDG_DATA_HOME: dirname(this.dataDir) } : { PELTO_TEST_DATA: this.dataDir }),
        // Reaches the program that a restart begins, too.
        NODE_OPTIONS: `--import=${INSIDE}`,
        ...env,
      },
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    // A test that failed and forgot its launcher must still come to an end, which then ends the launcher.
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
    await Promise.race([this.#pageStarted(), ended, late])
  }

  /** Settles when the program's process has ended, however it did. */
  get ended(): Promise<End> {
    return awake(this.#ended)
  }

  /**
   * Runs a function in the program's own process, with the desktop layer and one plain value. It is sent as
   * text, so it can use nothing from around it.
   */
  async run<T, A = undefined>(action: (platform: Platform, value: A) => T, value?: A): Promise<Awaited<T>>
  async run(action: (...args: never[]) => unknown, value?: unknown): Promise<unknown> {
    const connection = await awake(this.#connection())
    if (connection.destroyed) throw new EndedError()
    const id = ++this.#lastId
    const answer = new Promise((resolve, reject) => {
      this.#answers.set(id, { resolve, reject })
      connection.write(`${JSON.stringify({ id, action: action.toString(), value })}\n`)
    })
    return awake(answer)
  }

  /** The value of an expression in the page, with its promise awaited. */
  evaluate(script: string): Promise<unknown> {
    return this.run(({ windows }, text) => windows.all()[0]?.page.evaluate(text), script)
  }

  /** What the page gets when it asks; a refusal rejects with the message and code that the page sees. */
  async ask<C extends RequestChannel>(channel: C, ...args: unknown[]): Promise<RequestReply<C>> {
    const list = [channel, ...args].map(value => JSON.stringify(value)).join()
    const script = `pelto.invoke(${list}).then(data => ({ data }), ({ message, code }) => ({ message, code }))`
    const { data, message, code } = Object(await this.evaluate(script))
    if (message !== undefined) throw Object.assign(new Error(message), { code })
    return data
  }

  /** What the page was told on a channel, in order. */
  told(channel: string): Record<string, unknown>[] {
    return this.events.flatMap(({ kind, name, detail }) =>
      kind === 'push' && name === channel ? [Object(detail)] : [],
    )
  }

  /** Waits until an expression in the page gives something true, and gives that. */
  async waitFor(script: string, limitMs = WAIT_LIMIT_MS): Promise<unknown> {
    const end = Date.now() + limitMs
    while (Date.now() < end) {
      const value = await this.evaluate(script).catch(error => {
        if (error instanceof EndedError) throw error
        // The page may just be loading.
      })
      if (value) return value
      await sleep(20)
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

  /** Waits for a text in what is on show and not leaving. */
  async reads(selector: string, text: string, limitMs?: number): Promise<void> {
    await this.waitFor(
      `[...document.querySelectorAll(${JSON.stringify(selector)})].some(node =>
        !node.closest('[data-leaving]') && node.innerText.includes(${JSON.stringify(text)}))`,
      limitMs,
    )
  }

  /**
   * Presses the mouse in the middle of the first element that matches, once it stands still and uncovered.
   * `times` 2 is a double click, wherever its second half lands.
   */
  async click(selector: string, times = 1): Promise<void> {
    await this.#clickAt(await this.#middleOf(selector), times)
  }

  /** Clicks the button or menu item with this label. `within` is needed where several have the same one. */
  async clickButton(label: string, within = 'body'): Promise<void> {
    const find = `(${LABELLED})(${JSON.stringify(label)}, ${JSON.stringify(within)})`
    await this.#clickAt(await this.#middleOf(`The button “${label}”`, find))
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

  /** Drops files from the file manager onto the middle of an element. */
  async drop(selector: string, ...files: string[]): Promise<void> {
    const place = await this.#middleOf(selector)
    const data = { items: [], files, dragOperationsMask: 1 }
    await this.#input(
      'Input.dispatchDragEvent',
      ['dragEnter', 'dragOver', 'drop'].map(type => ({ type, ...place, data })),
    )
  }

  /** Enters text where the focus is. */
  async type(text: string): Promise<void> {
    await this.#input('Input.insertText', [{ text }])
  }

  /** Presses one key by its name, as `Enter`, `Escape` or `a`; modifiers stand in front, as `Control+k`. */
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

  /** What the player chooses in the dialogs to come; without an answer a dialog is cancelled. */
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
    const png = await this.run(async ({ windows }) => {
      const capture = await windows.all()[0]?.page.capture()
      return Buffer.from(capture?.png ?? []).toString('base64')
    })
    writeFileSync(file, Buffer.from(png, 'base64'))
  }

  /**
   * Waits for the program that a restart began; from then on this object drives that one. `starts` counts the first
   * one too, and those that failed.
   */
  async restarted(starts = 2): Promise<void> {
    await this.ended
    await awake(this.#connection(starts))
    await this.#pageStarted()
  }

  /** Ends the program as the player would, with everything saved. */
  async stop(): Promise<End> {
    const timer = setTimeout(() => this.kill(), STOP_LIMIT_MS)
    // The answer may be lost with the process.
    this.run(({ application }) => application.quit()).catch(() => {})
    return this.#end(timer)
  }

  /** Ends the program at once, as a crash or the task manager would. */
  async kill(): Promise<End> {
    // The newest may be another one than the first.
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
    // The browser of a launcher that ended at once goes on writing for a moment.
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
  }

  /** The road into the newest process; the first of them, or the one that a restart began. */
  async #connection(count = 1): Promise<Socket> {
    while (this.#connections.length < count) {
      const arrival = once(this.#server, 'connected')
      // After the end only a restart brings another one.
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
      for (const { reject } of this.#answers.values()) reject(new EndedError())
      this.#answers.clear()
    })
    const lines = createInterface({ input: connection })
    // Hands on those of its connection.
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
      return isStill && element.contains(document.elementFromPoint(...after)) && after
    })()`)
    if (!Array.isArray(place)) throw new Error(`${selector} has no place in the page.`)
    // The browser counts in the window's pixels, whatever size the page is shown at.
    const zoom = await this.run(({ windows }) => windows.all()[0]?.page.zoom() ?? 1)
    const [x = 0, y = 0] = place.map(value => value * zoom)
    return { x, y }
  }

  async #input(method: string, events: Record<string, unknown>[]): Promise<void> {
    const send = this.run(
      async ({ windows }, [name, list]) => {
        const inspector = windows.all()[0]?.page.inspect()
        await inspector?.attach()
        for (const event of list) await inspector?.send(name, event)
        // A press may have closed the window.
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

/** Keeps this process alive for as long as somebody waits for the promise. */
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
