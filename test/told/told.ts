/**
 * Writes down what the back end answers, tells the page, asks of the outside world and stores, while a test uses the
 * whole launcher as a player would.
 *
 * 1. A test file opens one story, and asks for things in it: `await story.ask('servers:add', { address })`.
 * 2. Each request becomes a paragraph of the text file beside the test: the answer (←) or the refusal (✗), the events
 *    that the page got (!), what changed in the state that it knows (~), and what was asked of the outside world (→).
 * 3. After a wanted change, `npm test -- --record told` writes the files anew. Read the difference before you commit it:
 *    somebody will live with these answers.
 * 4. What happens by itself is a paragraph, too: `story.sees('the game ends', () => …)`. `story.stored()` shows the
 *    data folder.
 *
 * Nothing depends on speed: the clocks of the launcher stand still unless the story lets time pass, and a paragraph is
 * only over once everything has arrived that the text file knows of.
 */
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { RequestChannel, RequestReply } from '#app/shared/channels.js'
import { APP } from '#app/shared/constants.js'
import { type Launcher, type LauncherOptions, startLauncher } from '../launcher.js'
import { compareWithRecord, isRecording, readRecord } from '../recorded.js'
import { until } from '../until.js'
import type { World } from '../world/file-server.js'
import { Names, START } from './names.js'
import { changes, Known, write } from './write.js'

export interface StoryOptions extends LauncherOptions {
  dataDir: string
  world: World
  /** Readable names for values that are different in each run. */
  names?: Readonly<Record<string, string | number>>
}

/** Events that only repeat what is in the state. */
const FOLDER = join(import.meta.dirname, '../../told')
const STATE_TOO = new Set(['event:state', 'event:settings', 'event:entitlements', 'event:updater'])
/** How long nothing may happen before a paragraph counts as complete while it is recorded. */
const QUIET_MS = 700
/** More than ten times as long as usual. Only a paragraph that will never be as it was takes longer. */
const LIMIT_MS = 30_000
const SHORT_MS = 300
const LOOK_MS = 20
const FOLDERS_LEFT_OUT = new Set(['browser', 'cache', 'logs', 'libraries', 'runtimes'])

const FILES = 'The data folder'
/** Folders, programs and their errors have other names elsewhere. */
export const LINUX = { skip: process.platform !== 'linux' && 'was written down on Linux' }

export class Story {
  readonly #file: string
  readonly #options: StoryOptions
  readonly #names: Names
  readonly #known: string[]
  readonly #paragraphs: string[] = []
  #launcher: Launcher | undefined
  #state: Record<string, unknown> = {}
  /** The answer that the current paragraph is about. */
  #reply: unknown
  #eventsTold = 0
  #requestsTold = 0
  /** Once something was different, waiting for the rest of it is of little use. */
  #isAsKnown = true

  /** `name` is that of the text file. */
  constructor(name: string, options: StoryOptions) {
    this.#file = join(FOLDER, `${name}.txt`)
    this.#options = options
    this.#names = new Names({ '<data>': options.dataDir, ...options.names })
    this.#known = readRecord(this.#file).split('\n\n')
  }

  get launcher(): Launcher {
    if (!this.#launcher) throw new Error('The launcher has not started yet.')
    return this.#launcher
  }

  /** Starts the launcher, for the first time or again. */
  async begin(title = 'The launcher starts'): Promise<void> {
    const { world, names, ...options } = this.#options
    this.#eventsTold = 0
    await this.#paragraph(title, async () => {
      const env = { TZ: 'Europe/Helsinki', PELTO_TEST_CLOCK: String(START + this.#passed), ...options.env }
      const launcher = await startLauncher({ ...options, env })
      this.#launcher = launcher
      // The page would answer events with requests of its own, sooner or later.
      await launcher.run(
        ({ windows }, origin) => windows.all()[0]?.page.load(`${origin}/graphics-worker.js`),
        APP.origin,
      )
      const before = this.#state
      this.#state = { ...(await launcher.ask('shell:state')) }
      this.#names.add('<launcher>', (await launcher.ask('app:info')).launcherId)
      const isFirst = Object.keys(before).length === 0
      return () =>
        isFirst
          ? Object.entries(this.#shown(this.#state)).flatMap(([part, value]) => write(value, `~ ${part}: `))
          : changes(this.#shown(before), this.#shown(this.#state)).map(line => `~ ${line}`)
    })
  }
  #passed = 0

  /** From now on, this text has a readable name. */
  name(name: string, text: string): string {
    this.#names.add(name, text)
    return text
  }

  /** Lets this many minutes pass on the launcher's clocks. */
  async pass(minutes: number): Promise<void> {
    const ms = minutes * 60_000
    this.#passed += ms
    await this.launcher.run((_, ms) => clock.pass(ms), ms)
  }

  /** Every request comes a minute after the last one. Returns undefined if it was refused. */
  async ask<C extends RequestChannel>(channel: C, ...args: unknown[]): Promise<RequestReply<C> | undefined> {
    await this.pass(1)
    let reply: RequestReply<C> | undefined
    const asked = args.map(arg => write(this.#names.replaceIn(arg), '').join(' '))
    this.#names.keep()
    await this.#paragraph([channel, ...asked].join(' '), async () => {
      try {
        reply = await this.launcher.ask(channel, ...args)
      } catch (error) {
        const { code, message } = Object(error)
        return [`✗ ${code}: ${this.#names.replaceIn(message)}`]
      }
      this.#reply = reply
      return () => write(this.#names.replaceIn(reply), '← ', this.#knownParts())
    })
    return reply
  }

  /** Lets time pass, with everything that the launcher does from time to time. */
  async waits(minutes: number): Promise<void> {
    await this.#paragraph(`${minutes} minutes later`, async () => {
      this.#passed += minutes * 60_000
      await this.launcher.run((_, ms) => clock.wait(ms), minutes * 60_000)
      return []
    })
  }

  /** Waits for something that isn't an answer. */
  async sees(title: string, look: () => unknown): Promise<void> {
    await this.#paragraph(title, async () => {
      await until(async () => Boolean(await look()))
      return []
    })
  }

  /** What has become of the data folder. */
  async stored(): Promise<void> {
    await this.#paragraph(FILES, async () => () => this.#files())
  }

  /** Compares the story with its file. */
  async end(): Promise<void> {
    await this.#launcher?.stop()
    compareWithRecord(this.#file, `${this.#paragraphs.join('\n\n')}\n`)
  }

  async #paragraph(title: string, act: () => Promise<string[] | (() => string[])>): Promise<void> {
    const result = await act()
    const render = () => {
      this.#names.again()
      const lines = typeof result === 'function' ? result() : result
      return [title, ...[...lines, ...this.#news()].map(line => `  ${line}`)].join('\n')
    }
    const place = this.#known.findIndex(text => text.trimEnd().split('\n')[0] === title)
    const known = this.#known[place]?.trimEnd()
    let text = render()
    let seen = ''
    const wait = isRecording ? QUIET_MS : this.#isAsKnown ? LIMIT_MS : SHORT_MS
    for (let end = performance.now() + wait; performance.now() < end; await sleep(LOOK_MS)) {
      if (!isRecording && text === known) break
      const heard = `${this.launcher.events.length} ${this.#options.world.requests.length}`
      if (heard === seen && title !== FILES) continue
      seen = heard
      const next = render()
      if (isRecording && next !== text) end = performance.now() + wait
      text = next
    }
    if (text === known) this.#known.splice(0, place + 1)
    else this.#isAsKnown = false
    this.#names.keep()
    this.#reply = undefined
    this.#paragraphs.push(text)
    this.#state = this.#newState()
    this.#eventsTold = this.launcher.events.length
    this.#requestsTold = this.#options.world.requests.length
  }

  /** What the page knows, without what it knows twice. */
  #shown(state: Record<string, unknown>): Record<string, unknown> {
    const { badges, ...stats } = Object(state.stats)
    const { stats: counts, ...mods } = Object(state.mods)
    const shown = { ...state }
    if (JSON.stringify(badges) === JSON.stringify(state.badges)) shown.stats = stats
    if (JSON.stringify({ ...mods, ...counts }) === JSON.stringify(mods)) shown.mods = mods
    return this.#names.replaceIn(shown)
  }

  #newState(): Record<string, unknown> {
    const state = { ...this.#state }
    for (const { kind, name, detail } of this.launcher.events.slice(this.#eventsTold)) {
      if (kind !== 'push' || name !== 'event:state') continue
      const { settingsChanged, ...parts } = Object(detail)
      Object.assign(state, parts)
    }
    return state
  }

  /** What has happened since the last paragraph, in an order that doesn't depend on speed. */
  #news(): string[] {
    const events = this.launcher.events.slice(this.#eventsTold)
    const known = this.#knownParts()
    known.note(this.#names.replaceIn(this.#reply), '←', 3)
    const told = events.flatMap(({ kind, name, detail }) => {
      if (kind !== 'push') return [`! the page: ${this.#names.replaceIn(detail)}`]
      if (STATE_TOO.has(name)) return []
      return [write(this.#names.replaceIn(detail), `! ${name} `, known).join('\n  ')]
    })
    const state = changes(this.#shown(this.#state), this.#shown(this.#newState()))
    const asked = this.#options.world.requests
      .slice(this.#requestsTold)
      .map(({ method, path, query, body }) => {
        const search = query.size > 0 ? `?${decodeURIComponent(String(query))}` : ''
        const address = `→ ${method} ${this.#names.replaceIn(path + search)}`
        return body.length > 0
          ? write(this.#names.replaceIn(readBody(body)), `${address} `).join('\n  ')
          : address
      })
    return [...new Set(told).values(), ...state.map(line => `~ ${line}`), ...new Set(asked.sort())]
  }

  /** What the page knows already. */
  #knownParts(): Known {
    const known = new Known()
    for (const [part, value] of Object.entries(this.#names.replaceIn(this.#newState())))
      known.note(value, part, 3)
    return known
  }

  #files(): string[] {
    const { dataDir } = this.launcher
    const lines: string[] = []
    const visit = (folder: string) => {
      for (const entry of readdirSync(join(dataDir, folder), { withFileTypes: true })) {
        const path = folder ? `${folder}/${entry.name}` : entry.name
        if (!folder && FOLDERS_LEFT_OUT.has(entry.name)) continue
        if (entry.isDirectory()) {
          const before = lines.length
          visit(path)
          if (lines.length === before) lines.push(`${this.#names.replaceIn(path)}/`)
          continue
        }
        const full = join(dataDir, path)
        const isStore = /\.json$/.test(path) && existsSync(full) && statSync(full).size < 100_000
        const name = this.#names.replaceIn(path)
        if (!isStore) lines.push(name)
        else {
          const content = this.#names.replaceIn(JSON.parse(readFileSync(full, 'utf8')))
          lines.push(...write(content, `${name} `, this.#knownParts()))
        }
      }
    }
    visit('')
    return lines
  }
}

function readBody(body: Buffer): unknown {
  try {
    return JSON.parse(String(body))
  } catch {
    return String(body)
  }
}
