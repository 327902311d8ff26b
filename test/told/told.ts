/**
 * Writes down what the back end answers, tells the page, asks of the outside world and stores, while a test uses the
 * whole launcher as a player would.
 *
 * 1. A test file opens one story, and asks for things in it: `await story.ask('servers:add', { address })`.
 * 2. Each request becomes a paragraph of the text file beside the test: the answer (←) or the refusal (✗), the events
 *    that the page got (!), what changed in the state that it knows (~), and what was asked of the outside world (→).
 * 3. After a wanted change, `npm test -- --record told` writes the files anew. Read the difference before you commit it:
 *    somebody will live with these answers.
 *    Each request takes a minute of the evening, so put new ones at the end: the others keep their times.
 * 4. What happens by itself is a paragraph, too: `story.sees('the game ends', () => …)`. `story.stored()` shows the
 *    data folder.
 *
 * Nothing depends on speed: the clocks of the launcher stand still unless the story lets time pass, and a paragraph is
 * only over once everything has arrived that the text file knows of.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { groupBy } from '#app/renderer/js/core/util.js'
import type { RequestChannel, RequestReply } from '#app/shared/channels.js'
import { API, APP } from '#app/shared/constants.js'
import { type Launcher, type LauncherOptions, startLauncher } from '../launcher.js'
import { compareWithRecord, isRecording, readRecord } from '../recorded.js'
import { until } from '../until.js'
import type { World, WorldRequest } from '../world/file-server.js'
import { Names, START } from './names.js'
import { changes, Known, write } from './write.js'

export interface StoryOptions extends LauncherOptions {
  dataDir: string
  /** With the server network's own service, and `staysConnected`, because the launcher's clocks stand still. */
  world: World
  /** Readable names for values that are different in each run. */
  names?: Readonly<Record<string, string | number>>
  /** Names of members with a value that depends on the computer. */
  varies?: readonly string[]
}

/** Events that only repeat what is in the state. */
const FOLDER = join(import.meta.dirname, '../../told')
const STATE_TOO = new Set(['event:state', 'event:settings', 'event:entitlements', 'event:updater'])
/** Events of which there are more on a slower computer. */
const PROGRESS = new Set(['event:download', 'event:modProgress', 'event:scanProgress'])
/** Events that come from several places at once, and so in any order. */
const AT_ONCE = new Set(['event:toast', 'event:serverPing'])
/** Almost everything in the requests to these services is a secret. */
const SIGN_IN = /^\/(?:login\.|[a-z.]+\.xboxlive\.)|\/authentication\//
/** Of these, only the number is told. */
const FILES_OF_THE_GAME =
  /^(\/(?:libraries\.minecraft\.net|resources\.download\.minecraft\.net|maven\.fabricmc\.net)\/)/
/** The sign-in page asks for these, at any time. */
const BY_BROWSER = /sign-in-page|\/authorize$/
/** How long nothing may happen before a paragraph counts as complete that isn't known yet. */
const QUIET_MS = 1000
/** More than ten times as long as usual. Only a paragraph that will never be as it was takes longer. */
const LIMIT_MS = 60_000
const LOOK_MS = 20
const SOON_MS = 3000
/** Files that repeat what others say. */
const NOTHING_NEW = /\/versions\/|^meta\/|^index\/mods\.json$/
/** In bytes. Of larger files only the names are told. */
const LARGEST_STORE = 12_000
const FOLDERS_LEFT_OUT = new Set(['browser', 'cache', 'logs', 'libraries', 'runtimes', 'assets'])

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
  readonly #opener: string
  /** Number of characters in its log that were told already. */
  #openedTold = 0
  /** What the page knew after the last paragraph, as it is written. */
  #before: Record<string, unknown> = {}
  /** Names for what it knows, by its parts. */
  readonly #notes = new WeakMap<object, Known>()
  /** What the page got when it opened, and the number of events until then. */
  #state: Record<string, unknown> = {}
  #stateEvents = 0
  /** Everything that was answered so far. */
  readonly #answers = new Known()
  #eventsTold = 0
  #requestsTold = 0
  /** Once something was different, waiting for the rest of it is of little use. */
  #isAsKnown = true

  /** `name` is that of the text file. */
  constructor(name: string, options: StoryOptions) {
    this.#file = join(FOLDER, `${name}.txt`)
    this.#options = options
    this.#opener = join(`${options.dataDir}-system`, 'xdg-open')
    this.#names = new Names({ '<data>': options.dataDir, ...options.names }, options.varies)
    // A text in a paragraph may have empty lines, too.
    this.#known = readRecord(this.#file).split(/\n\n(?=\S)/)
  }

  get launcher(): Launcher {
    if (!this.#launcher) throw new Error('The launcher has not started yet.')
    return this.#launcher
  }

  async begin(): Promise<void> {
    const { world, names, varies, ...options } = this.#options
    this.#takePlaceOfSystem()
    await this.#paragraph('The launcher starts', async () => {
      const env = {
        TZ: 'Europe/Helsinki',
        PATH: `${dirname(this.#opener)}${delimiter}${process.env.PATH}`,
        PELTO_TEST_CLOCK: String(START),
        ...options.env,
      }
      this.#launcher = await startLauncher({ ...options, env })
      await this.#meetLauncher()
      return []
    })
  }

  /** The program with which the system opens addresses and folders only writes down what it should open. */
  #takePlaceOfSystem(): void {
    mkdirSync(dirname(this.#opener))
    writeFileSync(this.#opener, `#!/bin/sh\nprintf '%s\\n' "$@" >> '${this.#opener}.log'\n`)
    writeFileSync(`${this.#opener}.log`, '')
    chmodSync(this.#opener, 0o755)
  }

  /** The launcher starts again, with everything that it has kept. */
  async restart(): Promise<void> {
    await this.#paragraph('The launcher starts again', async () => {
      await this.launcher.run((_, now) => {
        process.env.PELTO_TEST_CLOCK = String(now)
        clock.release()
      }, START + this.#passed)
      this.#starts += 1
      await this.launcher.ask('app:relaunch')
      await this.launcher.restarted(this.#starts)
      await this.#meetLauncher()
      return []
    })
  }

  async #meetLauncher(): Promise<void> {
    const { launcher } = this
    const page = await launcher.evaluate(`document.querySelector('.page')?.dataset.page`)
    for (const route of [API.routes.health, ...(page === 'home' ? [API.routes.announcements] : [])]) {
      const { requests } = this.#options.world
      await until(() => requests.slice(this.#requestsTold).some(({ path }) => path.endsWith(route)))
    }
    // By then the launcher has seen that its page works. Otherwise it would look for a newer version.
    await launcher.evaluate(`new Promise(resolve => {
      const look = () =>
        document.readyState === 'complete' ? setTimeout(resolve, 300) : setTimeout(look, 20)
      look()
    })`)
    // From now on, the page would answer events with requests of its own, sooner or later.
    await launcher.run(
      ({ windows }, address) => windows.all()[0]?.page.load(address),
      `${APP.origin}/graphics-worker.js`,
    )
    this.#stateEvents = launcher.events.length
    this.#state = { ...(await launcher.ask('shell:state')) }
    this.#names.add('<launcher>', (await launcher.ask('app:info')).launcherId)
  }

  #starts = 1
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
      return known => {
        const answer = this.#names.replaceIn(reply)
        const lines = write(answer, '← ', known)
        known.note(answer, '←', 3)
        return lines
      }
    })
    this.#answers.note(this.#names.replaceIn(reply), `${channel} ←`, 3)
    return reply
  }

  /** Lets everything happen that the launcher has planned for the next seconds. */
  async waits(): Promise<void> {
    await this.pass(1)
    await this.#paragraph('A moment later', async () => {
      await this.launcher.run((_, ms) => clock.hurry(ms), SOON_MS)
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

  /** Writes down something else that the player gets. */
  async shows(title: string, look: () => unknown): Promise<void> {
    await this.#paragraph(title, async () => {
      const text = this.#names.replaceIn(String(await look()))
      return text.split('\n')
    })
  }

  /** What has become of the data folder. */
  async stored(): Promise<void> {
    await this.#paragraph(FILES, async () => known => this.#files(known))
  }

  /** Compares the story with its file. */
  async end(): Promise<void> {
    await this.launcher.run(() => clock.release())
    await this.launcher.stop()
    compareWithRecord(this.#file, `${this.#paragraphs.join('\n\n')}\n`)
  }

  async #paragraph(
    title: string,
    act: () => Promise<string[] | ((known: Known) => string[])>,
  ): Promise<void> {
    const result = await act()
    const render = () => {
      this.#names.again()
      const known = this.#knownParts()
      const lines = typeof result === 'function' ? result(known) : result
      return [title, ...[...lines, ...this.#news(known)].map(line => `  ${line}`.trimEnd())].join('\n')
    }
    const place = this.#known.findIndex(text => text.trimEnd().split('\n')[0] === title)
    const known = this.#known[place]?.trimEnd()
    const isReporting = () => Number(Object(this.#newState().telemetry).pending) > 0
    const started = performance.now()
    let text = render()
    let seen = ''
    const isPatient = !isRecording && this.#isAsKnown
    const wait = isPatient ? LIMIT_MS : QUIET_MS
    for (let end = started + wait; performance.now() < end; await sleep(LOOK_MS)) {
      if (!isRecording && text === known) break
      // Whatever else follows from a report follows soon after it.
      if (isReporting()) end = Math.max(end, Math.min(started + LIMIT_MS, performance.now() + QUIET_MS))
      const heard = [this.launcher.events, this.#options.world.requests, this.#opened()]
        .map(({ length }) => length)
        .join()
      if (heard === seen && title !== FILES) continue
      seen = heard
      const next = render()
      if (!isPatient && next !== text) end = performance.now() + wait
      text = next
    }
    if (text === known) this.#known.splice(0, place + 1)
    else this.#isAsKnown = false
    this.#names.keep()
    this.#paragraphs.push(text)
    this.#before = this.#shown()
    this.#eventsTold = this.launcher.events.length
    this.#requestsTold = this.#options.world.requests.length
    this.#openedTold = this.#opened().length
  }

  /** What the page knows, without what it knows twice. */
  #shown(): Record<string, unknown> {
    const state = this.#cleanState()
    const { badges, ...stats } = Object(state.stats)
    const { stats: counts, ...mods } = Object(state.mods)
    const rows: Record<string, unknown>[] = Array.isArray(badges) ? badges : []
    const shown: Record<string, unknown> = {
      ...state,
      // The rest follows from these.
      badges: rows.map(({ id, state, value, unlockedAt, seen }) => ({ id, state, value, unlockedAt, seen })),
    }
    if (JSON.stringify(badges) === JSON.stringify(state.badges)) shown.stats = stats
    if (JSON.stringify({ ...mods, ...counts }) === JSON.stringify(mods)) shown.mods = mods
    return shown
  }

  #cleanState(): Record<string, unknown> {
    const parts = Object.entries(this.#newState())
    return Object.fromEntries(parts.map(([part, value]) => [part, this.#names.replaceIn(value)]))
  }

  #newState(): Record<string, unknown> {
    const state = { ...this.#state }
    for (const { kind, name, detail } of this.launcher.events.slice(this.#stateEvents)) {
      if (kind !== 'push' || name !== 'event:state') continue
      const { settingsChanged, ...parts } = Object(detail)
      Object.assign(state, parts)
    }
    return state
  }

  /** What has happened since the last paragraph, in an order that doesn't depend on speed. */
  #news(known: Known): string[] {
    const events = this.launcher.events.slice(this.#eventsTold)
    const told = groupBy(events, ({ kind, name }) => (kind === 'push' ? name : 'the page'))
    const lines = [...told]
      .toSorted(([one], [other]) => (one < other ? -1 : 1))
      .flatMap(([name, all]) => {
        if (STATE_TOO.has(name)) return []
        const details = all.map(({ detail }) => this.#names.replaceIn(Object(detail)))
        const texts = PROGRESS.has(name)
          ? progressOf(details)
          : name === 'event:gameLog'
            ? linesOf(details)
            : details.map(detail => write(detail, '', known, name).join('\n  '))
        const unique = new Set(AT_ONCE.has(name) ? texts.toSorted() : texts)
        return [...unique].map(text => `! ${name} ${text}`)
      })
    const state = changes(this.#before, this.#shown())
    const asked = this.#options.world.requests.slice(this.#requestsTold).map(request => this.#asked(request))
    const opened = this.#opened().slice(this.#openedTold).split('\n').filter(Boolean)
    return [
      ...lines,
      ...opened.map(target => `→ the system opens ${this.#names.replaceIn(target)}`),
      ...state.map(line => `~ ${line}`),
      ...[...groupBy(asked.filter(Boolean).toSorted(), line => line)].map(([line, { length }]) =>
        line.endsWith('…') ? `${line} ${length}` : line,
      ),
    ]
  }

  #opened(): string {
    return readFileSync(`${this.#opener}.log`, 'utf8')
  }

  #asked({ method, path, query, body }: WorldRequest): string {
    // On a slow line, the launcher tries several addresses to see whether it is online.
    if (method === 'HEAD') return ''
    const [, files] = FILES_OF_THE_GAME.exec(path) ?? []
    if (files) return `→ ${method} ${files}…`
    if (SIGN_IN.test(path)) return BY_BROWSER.test(path) ? '' : `→ ${method} ${path}`
    const search = query.size > 0 ? `?${decodeURIComponent(String(query))}` : ''
    const address = `→ ${method} ${this.#names.replaceIn(path + search)}`
    if (body.length === 0) return address
    return write(this.#names.replaceIn(readBody(body)), `${address} `).join('\n  ')
  }

  /** What the page knows already. */
  #knownParts(): Known {
    const known = new Known()
    for (const [part, value] of Object.entries(this.#cleanState())) {
      // The page's list of badges isn't written out.
      if (typeof value !== 'object' || value === null || part === 'badges') continue
      const notes = this.#notes.get(value) ?? new Known()
      if (notes.size === 0) notes.note(value, part, 3)
      this.#notes.set(value, notes)
      for (const [text, name] of notes)
        if (!/\bbadges\b/.test(name) && !known.has(text)) known.set(text, name)
    }
    for (const [text, name] of this.#answers) if (!known.has(text)) known.set(text, name)
    return known
  }

  #files(known: Known): string[] {
    const { dataDir } = this.launcher
    const lines: string[] = []
    const visit = (folder: string) => {
      const entries = readdirSync(join(dataDir, folder), { withFileTypes: true })
      for (const entry of entries.toSorted((one, other) => (one.name < other.name ? -1 : 1))) {
        const path = folder ? `${folder}/${entry.name}` : entry.name
        if (!folder && FOLDERS_LEFT_OUT.has(entry.name)) continue
        // A busy disk takes long to write a file.
        if (/^\..+\.tmp$/.test(entry.name)) continue
        if (entry.isDirectory()) {
          const before = lines.length
          visit(path)
          if (lines.length === before) lines.push(`${this.#names.replaceIn(path)}/`)
          continue
        }
        const full = join(dataDir, path)
        const isStore =
          /\.json$/.test(path) &&
          !NOTHING_NEW.test(path) &&
          existsSync(full) &&
          statSync(full).size < LARGEST_STORE
        const name = this.#names.replaceIn(path)
        if (!isStore) lines.push(name)
        else {
          const content = this.#names.replaceIn(JSON.parse(readFileSync(full, 'utf8')))
          lines.push(...write(content, `${name} `, known))
        }
      }
    }
    visit('')
    return lines
  }
}

/** The steps of each job in one line. */
function progressOf(details: readonly Record<string, unknown>[]): string[] {
  const jobs = groupBy(details, ({ jobId, name, type }) => String(jobId ?? name ?? type))
  return [...jobs].map(([job, all]) => {
    const steps = all.map(({ phase, label, message }) =>
      [phase, label && `“${label}”`, message && `(${message})`].filter(Boolean).join(' '),
    )
    const instance = all[0]?.instanceId
    return `${job}${instance ? ` of ${instance}` : ''}: ${[...new Set(steps)].join(', ')}`
  })
}

/** The lines of a game, however many came at once. */
function linesOf(details: readonly Record<string, unknown>[]): string[] {
  return details.flatMap(({ type, lines }) =>
    (Array.isArray(lines) ? lines : []).map(
      ({ level, source, text }) => `${type}: ${level} from the ${source}: ${text}`,
    ),
  )
}

function readBody(body: Buffer): unknown {
  try {
    return JSON.parse(String(body))
  } catch {
    return String(body)
  }
}
