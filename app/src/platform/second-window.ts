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
import { type Engine, type EnginePage, isHeadless, launchBrowser } from './engine.js'
import type {
  Rectangle,
  SecondWindow,
  SecondWindowEvents,
  SecondWindowOptions,
  Unsubscribe,
} from './types.js'
import { connectX11, type X11Window } from './x11.js'

const open = new Set<OwnBrowserWindow>()
/** What is left of the named web sessions. Never written to the disk. */
const cookies = new Map<string, Protocol.Network.Cookie[]>()
/** For a browser that no longer answers. */
const COOKIES_LIMIT_MS = 1000

/**
 * `ownerId` is the X11 id of the owner's window, where there is one: the new window stays above it and keeps
 * it from being used.
 *
 * `load` rejects when the address can't be loaded, and `loadFailed` tells of it too; a load stopped by
 * `cancel` or by closing the window resolves. The browser's files are deleted before `closed` is told.
 */
export function openSecond(options: SecondWindowOptions, ownerId?: number): SecondWindow {
  const window = new OwnBrowserWindow(options, ownerId)
  open.add(window)
  window.on('closed', () => open.delete(window))
  return window
}

/** For the end of the program: resolves once every second window and its throw-away session has gone. */
export async function closeAllSecond(): Promise<void> {
  await Promise.all([...open].map(window => window.end()))
}

/** Deletes the temporary sessions of a program that was killed: somebody may still be signed in there. */
export function forgetAbandoned(): void {
  const folder = throwAwayFolder()
  if (open.size > 0 || !existsSync(folder)) return
  for (const name of readdirSync(folder)) void removeSession(join(folder, name))
}

/**
 * The browser's helpers may write for a moment after it has ended. What stays goes before the next window.
 */
async function removeSession(folder: string): Promise<void> {
  const patience = { maxRetries: 10, retryDelay: 50 }
  await rm(folder, { recursive: true, force: true, ...patience }).catch(() => undefined)
}

/** Where a page may lead by itself; anything else is told, then refused. */
const webAddress = /^https?:/i

const earlyWorld = 'launcher'
const refusedBinding = 'launcherRefused'

class OwnBrowserWindow implements SecondWindow {
  readonly #events = new Emitter<SecondWindowEvents>()
  readonly #profile = profileFolder()
  readonly #session: string | undefined
  readonly #engine: Promise<Engine>
  readonly #page: Promise<EnginePage>
  readonly #ended: Promise<void>
  #destroyed = false
  #url = ''

  constructor(options: SecondWindowOptions, ownerId: number | undefined) {
    this.#session = options.session
    this.#engine = this.#start(options, ownerId)
    this.#page = this.#engine.then(engine => this.#prepare(engine))
    this.#page.catch(() => undefined)
    this.#ended = this.#engine
      .then(engine => engine.ended)
      .catch(() => undefined)
      .then(() => this.#finish())
    const leaveParent = options.parent?.on('closed', () => this.close())
    if (leaveParent) this.on('closed', leaveParent)
  }

  async load(url: string): Promise<void> {
    const engine = await this.#engine
    const { sessionId } = await this.#page
    const { host } = new URL(url)
    // The browser has no answer left when the window was closed meanwhile.
    const answer = await engine.send('Page.navigate', { url }, sessionId).catch(() => undefined)
    const cancelled = 'net::ERR_ABORTED'
    if (answer?.errorText && answer.errorText !== cancelled) throw new Error(`${host}: ${answer.errorText}`)
  }

  close(): void {
    void this.end()
  }

  async end(): Promise<void> {
    const engine = await this.#engine.catch(() => undefined)
    if (engine) await this.#keepCookies(engine)
    await engine?.close()
    await this.#ended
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
      // A page that couldn't be loaded would be tried again and again.
      switches: ['--disable-auto-reload'],
    })
    adopted?.then(
      window => {
        // The browser would show the page's address there, until the page has a name.
        window.setTitle(title)
        window.setMinimumSize(minWidth * scale, minHeight * scale)
        return reveal(window, { ...place, width, height }, backgroundColour, ownerId)
      },
      () => undefined,
    )
    return engine
  }

  async #prepare(engine: Engine): Promise<EnginePage> {
    const page = await engine.page
    const { sessionId, targetId } = page
    engine.on('Target.targetDestroyed', event => {
      if (event.targetId === targetId) this.close()
    })
    // Another window would ask for its address before it could be closed. So it starts held back, and
    // whatever
    // it asks for is never answered.
    engine.on('Target.attachedToTarget', ({ targetInfo, sessionId: otherSession }) => {
      if (targetInfo.targetId === targetId) return
      void engine.send('Fetch.enable', {}, otherSession)
      void engine.send('Runtime.runIfWaitingForDebugger', undefined, otherSession)
      void engine.send('Target.closeTarget', { targetId: targetInfo.targetId })
    })
    // Nobody is to read a sign-in out of there, nor to be talked into it.
    engine.on('Target.targetCreated', ({ targetInfo }) => {
      const { url, targetId } = targetInfo
      if (url.startsWith('devtools://')) void engine.send('Target.closeTarget', { targetId })
    })
    // What would open in another window opens in this one, where its addresses are watched.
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
   * Each address pauses twice: before it is asked for, and when its answer has come. A redirect to another
   * web address comes by as a request again; one to any other scheme shows only in the answer.
   */
  #decide(engine: Engine, page: EnginePage, paused: Protocol.Fetch.RequestPausedEvent): void {
    const { requestId, request, frameId } = paused
    const proceed = () => engine.send('Fetch.continueRequest', { requestId }, page.sessionId)
    const refuse = () =>
      engine.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }, page.sessionId)
    // The page's own frame has the id of its target.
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
      // An answer may stand behind the # of its address.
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

  async #finish(): Promise<void> {
    await removeSession(this.#profile)
    this.#destroyed = true
    this.#events.emit('closed')
  }
}

/** Runs apart from the page's own scripts, before them. */
const earlyScript = `
if (window === top) navigation.addEventListener('navigate', event => {
  const { url } = event.destination
  if (/^(https?|about|blob|data|javascript):/i.test(url)) return
  event.preventDefault()
  ${refusedBinding}(url)
})`

/** One for a single host has no dot in front of it, and may only be set by an address of that host. */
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
