/**
 * A small window for somebody else's page, such as a sign-in. It has its own browser process and web
 * session and no bridge, and reports every address of the page before loading it.
 */

import { randomUUID } from 'node:crypto'
import { existsSync, readdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import { browserFolder } from './choose-browser.js'
import { Emitter } from './emitter.js'
import { type Engine, type EngineEnd, type EnginePage, isHeadless, launchBrowser } from './engine.js'
import type {
  Rectangle,
  SecondWindow,
  SecondWindowEvents,
  SecondWindowOptions,
  Unsubscribe,
} from './types.js'
import { connectX11, type X11Window } from './x11.js'

const open = new Set<OwnBrowserWindow>()
/** Cookies of named web sessions, kept only in memory. */
const cookies = new Map<string, Protocol.Network.Cookie[]>()
/** Limit for a browser that no longer answers. */
const COOKIES_LIMIT_MS = 1000
/** After its window has closed, a browser ends within this time, even on a busy computer. */
const ENDING_MS = 10_000
const REMOVE_TRIES = 20
const REMOVE_AGAIN_MS = 500

/**
 * Opens a small window for somebody else's page. `ownerId` is the X11 id of the owner's window, if there is
 * one: the new window stays above it and blocks it.
 *
 * `load` rejects if the address can't be loaded, and `loadFailed` is emitted, too. A load that is stopped by
 * `cancel` or by closing the window resolves. The browser's files are deleted before `closed` is emitted.
 */
export function openSecond(options: SecondWindowOptions, ownerId?: number): SecondWindow {
  const window = new OwnBrowserWindow(options, ownerId)
  open.add(window)
  window.on('closed', () => open.delete(window))
  return window
}

/** Deletes the cookies of a named web session. Whoever opens it next is a stranger there. */
export function forgetSession(name: string): void {
  cookies.delete(name)
  for (const window of open) window.leaveSession(name)
}

/** Call it on exit. Resolves once all second windows are closed and their temporary sessions deleted. */
export async function closeAllSecond(): Promise<void> {
  await Promise.all([...open].map(window => window.end()))
}

/** Deletes the temporary sessions of a program that was killed: somebody may still be signed in there. */
export function forgetAbandoned(): void {
  const folder = throwAwayFolder()
  if (open.size > 0 || !existsSync(folder)) return
  for (const name of readdirSync(folder)) void removeForGood(join(folder, name))
}

/** If the session's browser is still closing, it writes some of the files again, even into a deleted folder. */
async function removeForGood(session: string): Promise<void> {
  for (let tries = 0; tries < REMOVE_TRIES; tries += 1) {
    if (existsSync(session)) await removeSession(session)
    await sleep(REMOVE_AGAIN_MS, undefined, { ref: false })
  }
}

/**
 * The browser's helper processes may write for a moment after it has ended. Remaining files are deleted
 * before the next window opens.
 */
async function removeSession(folder: string): Promise<void> {
  const patience = { maxRetries: 10, retryDelay: 50 }
  await rm(folder, { recursive: true, force: true, ...patience }).catch(() => undefined)
}

/** Pages may navigate to these addresses by themselves. All others are reported and refused. */
const webAddress = /^https?:/i

const earlyWorld = 'launcher'
const refusedBinding = 'launcherRefused'

class OwnBrowserWindow implements SecondWindow {
  readonly #events = new Emitter<SecondWindowEvents>()
  readonly #profile = profileFolder()
  #session: string | undefined
  readonly #engine: Promise<Engine>
  readonly #page: Promise<EnginePage>
  readonly #ended: Promise<void>
  /** Whether it was shown, perhaps before the browser could answer, or closed before that. */
  #couldOpen = false
  #hasOpened = false
  #destroyed = false
  #url = ''

  constructor(options: SecondWindowOptions, ownerId: number | undefined) {
    this.#session = options.session
    this.#engine = this.#start(options, ownerId)
    this.#page = this.#engine.then(engine => this.#prepare(engine))
    this.#page.then(
      () => this.#tellOpened(),
      () => undefined,
    )
    this.#ended = this.#engine
      .then(engine => engine.ended)
      .catch(() => undefined)
      .then(end => this.#finish(end))
    const leaveParent = options.parent?.on('closed', () => this.close())
    if (leaveParent) this.on('closed', leaveParent)
  }

  async load(url: string): Promise<void> {
    const engine = await this.#engine
    const page = await this.#page.catch(async error => {
      // The player may have closed the empty window.
      const isClosed = engine.ended.then(() => true)
      if (!(await Promise.race([isClosed, sleep(ENDING_MS, false, { ref: false })]))) throw error
    })
    if (!page) return
    const { sessionId } = page
    const { host } = new URL(url)
    // If the window was closed meanwhile, the browser can't answer.
    const answer = await engine.send('Page.navigate', { url }, sessionId).catch(() => undefined)
    const cancelled = 'net::ERR_ABORTED'
    if (answer?.errorText && answer.errorText !== cancelled) throw new Error(`${host}: ${answer.errorText}`)
  }

  close(): void {
    void this.end()
  }

  async end(): Promise<void> {
    this.#couldOpen = true
    const engine = await this.#engine.catch(() => undefined)
    if (engine) await this.#keepCookies(engine)
    await engine?.close()
    await this.#ended
  }

  /** Its cookies aren't kept. */
  leaveSession(name: string): void {
    if (this.#session === name) this.#session = undefined
  }

  isDestroyed(): boolean {
    return this.#destroyed
  }

  on<K extends keyof SecondWindowEvents>(
    event: K,
    listener: (...args: SecondWindowEvents[K]) => void,
  ): Unsubscribe {
    return this.#events.on(event, listener)
  }

  async #start(options: SecondWindowOptions, ownerId: number | undefined): Promise<Engine> {
    const { title, width, height, minWidth, minHeight, backgroundColour } = options
    const className = `pelto-second-${randomUUID()}`
    const place = options.parent ? centredOn(options.parent.bounds(), width, height) : {}
    const x11 = isHeadless() ? undefined : await connectX11()
    const scale = x11?.scale ?? 1
    const adopted = x11?.adopt(className)
    const engine = launchBrowser({
      profileFolder: this.#profile,
      className,
      title,
      backgroundColour,
      width,
      height,
      ...place,
      // Otherwise, the browser would load a failed page again and again.
      switches: ['--disable-auto-reload'],
    })
    adopted?.then(
      window => {
        // Otherwise, the title would show the page's address until the page has loaded.
        window.setTitle(title)
        window.setMinimumSize(minWidth * scale, minHeight * scale)
        this.#couldOpen = true
        return reveal(window, { ...place, width, height }, backgroundColour, ownerId)
      },
      () => undefined,
    )
    return engine
  }

  async #prepare(engine: Engine): Promise<EnginePage> {
    const page = await engine.page
    this.#couldOpen = true
    const { sessionId, targetId } = page
    engine.on('Target.targetDestroyed', event => {
      if (event.targetId === targetId) this.close()
    })
    // Another window could load its address before it is closed. So new windows start paused, and their
    // requests are never answered.
    engine.on('Target.attachedToTarget', ({ targetInfo, sessionId: otherSession }) => {
      if (targetInfo.targetId === targetId) return
      void engine.send('Fetch.enable', {}, otherSession)
      void engine.send('Runtime.runIfWaitingForDebugger', undefined, otherSession)
      void engine.send('Target.closeTarget', { targetId: targetInfo.targetId })
    })
    // Developer tools are closed, because somebody could be talked into using them to give away the sign-in.
    engine.on('Target.targetCreated', ({ targetInfo }) => {
      const { url, targetId } = targetInfo
      if (url.startsWith('devtools://')) void engine.send('Target.closeTarget', { targetId })
    })
    // Pages that ask for a new window open in this one, where their addresses are checked.
    engine.on('Page.windowOpen', ({ url }, session) => {
      if (session === sessionId && webAddress.test(url)) void engine.send('Page.navigate', { url }, sessionId)
    })
    engine.on('Fetch.requestPaused', (request, session) => {
      if (session === sessionId) this.#decide(engine, page, request)
    })
    engine.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === refusedBinding) this.#isWanted(payload)
    })
    engine.on('Page.frameNavigated', ({ frame }, session) => {
      if (session === sessionId && !frame.parentId) this.#url = frame.unreachableUrl ? '' : frame.url
    })
    engine.on('Page.loadEventFired', (_event, session) => {
      if (session === sessionId && webAddress.test(this.#url)) this.#events.emit('loaded', this.#url)
    })
    engine.on('Inspector.targetCrashed', (_event, session) => {
      if (session === sessionId)
        this.#events.emit('loadFailed', { url: this.#url, reason: 'The page crashed' })
    })
    const documents = { urlPattern: '*', resourceType: 'Document' } as const
    await Promise.all([
      engine.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }],
      }),
      engine.send('Page.enable', undefined, sessionId),
      engine.send('Runtime.enable', undefined, sessionId),
      engine.send('Inspector.enable', undefined, sessionId),
      engine.send('Network.enable', undefined, sessionId),
      engine.send('Network.setBypassServiceWorker', { bypass: true }, sessionId),
      engine.send(
        'Fetch.enable',
        {
          patterns: [
            { ...documents, requestStage: 'Request' },
            { ...documents, requestStage: 'Response' },
          ],
        },
        sessionId,
      ),
      engine.send(
        'Runtime.addBinding',
        { name: refusedBinding, executionContextName: earlyWorld },
        sessionId,
      ),
      engine.send(
        'Page.addScriptToEvaluateOnNewDocument',
        { source: earlyScript, worldName: earlyWorld },
        sessionId,
      ),
      engine.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
      engine.send('Browser.grantPermissions', { permissions: [] }),
      engine.send('Storage.setCookies', {
        cookies: (cookies.get(this.#session ?? '') ?? []).map(asNewCookie),
      }),
    ])
    return page
  }

  /**
   * Each address is reported twice: before its request, and with its answer. A redirect to another web
   * address causes a new request, but one to any other scheme only shows in the answer.
   */
  #decide(engine: Engine, page: EnginePage, paused: Protocol.Fetch.RequestPausedEvent): void {
    const { requestId, request, frameId } = paused
    const proceed = () => engine.send('Fetch.continueRequest', { requestId }, page.sessionId)
    const refuse = () =>
      engine.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }, page.sessionId)
    // The main frame has the same id as the page.
    const isTopLevel = frameId === page.targetId
    if (!isTopLevel) {
      void proceed()
      return
    }
    const { responseErrorReason, responseStatusCode } = paused
    if (responseErrorReason) {
      void proceed()
      this.#events.emit('loadFailed', { url: request.url, reason: responseErrorReason })
    } else if (responseStatusCode === undefined) {
      // The part after # may contain an answer, too.
      void (this.#isWanted(request.url + (request.urlFragment ?? '')) ? proceed() : refuse())
    } else {
      const target = redirectTarget(paused)
      if (target === undefined || webAddress.test(target)) {
        void proceed()
      } else {
        void refuse()
        this.#isWanted(target)
      }
    }
  }

  #isWanted(url: string): boolean {
    let wanted = true
    const cancel = () => {
      wanted = false
    }
    this.#events.emit('willNavigate', { url, cancel })
    return wanted
  }

  async #keepCookies(engine: Engine): Promise<void> {
    if (this.#session === undefined) return
    const late = sleep(COOKIES_LIMIT_MS, undefined, { ref: false })
    const left = await Promise.race([engine.send('Storage.getCookies'), late]).catch(() => undefined)
    if (left) cookies.set(this.#session, left.cookies)
  }

  #tellOpened(): void {
    if (this.#hasOpened) return
    this.#hasOpened = true
    this.#events.emit('opened')
  }

  async #finish(end: EngineEnd | undefined): Promise<void> {
    // Without an error, a browser only ends when somebody closes its window.
    if (this.#couldOpen || end?.code === 0) this.#tellOpened()
    await removeSession(this.#profile)
    this.#destroyed = true
    this.#events.emit('closed')
  }
}

/** Runs before the page's own scripts and separately from them. */
const earlyScript = `
if (window === top) navigation.addEventListener('navigate', event => {
  const { url } = event.destination
  if (/^(https?|about|blob|data|javascript):/i.test(url)) return
  event.preventDefault()
  ${refusedBinding}(url)
})`

/**
 * Cookies for a single host have no dot before their domain, and may only be set for an address of that host.
 */
function asNewCookie(cookie: Protocol.Network.Cookie): Protocol.Network.CookieParam {
  const { name, value, domain, path, secure, httpOnly, sameSite, expires, session } = cookie
  const place = domain.startsWith('.')
    ? { domain }
    : { url: `${secure ? 'https' : 'http'}://${domain}${path}` }
  return {
    ...place,
    name,
    value,
    path,
    secure,
    httpOnly,
    ...(sameSite && { sameSite }),
    ...(!session && { expires }),
  }
}

function redirectTarget(paused: Protocol.Fetch.RequestPausedEvent): string | undefined {
  const { responseStatusCode = 0, responseHeaders = [], request } = paused
  if (responseStatusCode < 300 || responseStatusCode > 399) return undefined
  const location = responseHeaders.find(header => header.name.toLowerCase() === 'location')?.value
  return location !== undefined && URL.canParse(location, request.url)
    ? new URL(location, request.url).href
    : undefined
}

async function reveal(
  window: X11Window,
  bounds: Partial<Rectangle> & { width: number; height: number },
  colour: string,
  ownerId: number | undefined,
): Promise<void> {
  window.setBackground(colour)
  if (ownerId !== undefined) window.setTransientFor(ownerId)
  await window.reveal(bounds)
  window.raise()
}

function centredOn(owner: Rectangle, width: number, height: number): { x: number; y: number } {
  return {
    x: Math.max(0, Math.round(owner.x + (owner.width - width) / 2)),
    y: Math.max(0, Math.round(owner.y + (owner.height - height) / 2)),
  }
}

function profileFolder(): string {
  forgetAbandoned()
  return join(throwAwayFolder(), randomUUID())
}

function throwAwayFolder(): string {
  return join(browserFolder(), 'throw-away')
}
