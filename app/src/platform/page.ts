import type { Protocol } from 'devtools-protocol'
import { browserPattern, fromBrowser, inEveryText, isOurs, mentionsOurs, toBrowser } from './addresses.js'
import { capture } from './capture.js'
import { earlyScript } from './early-script.js'
import { Emitter } from './emitter.js'
import type { Engine, EnginePage } from './engine.js'
import { decode } from './in-page/clone.js'
import type { ToBackEnd, WindowGrip } from './in-page/protocol.js'
import { ProtocolInspector } from './inspector.js'
import { Outbox } from './outbox.js'
import type { Command, CommandParameters, CommandResult } from './protocol.js'
import { answerRequest } from './requests.js'
import { answer } from './scheme-server.js'
import type {
  Capture,
  CaptureOptions,
  ConsoleMessage,
  Inspector,
  Page,
  PageEvents,
  PageOptions,
  Unsubscribe,
} from './types.js'
import { setEngineVersion, versions } from './versions.js'

/** What the page reports to its window. */
export interface PageHost {
  drawn(): void
  resized(): void
  gripped(grip: WindowGrip): void
  mayClose(): boolean
  /** The browser is set up to open no address of ours. */
  blocked(): void
}

/** The browser's own name for an address that an administrator has forbidden. */
const FORBIDDEN = 'net::ERR_BLOCKED_BY_ADMINISTRATOR'

interface Attached {
  engine: Engine
  page: EnginePage
}

/** A script context of the page. The browser itself reports these values, so a frame can't fake them. */
interface Context {
  frameId: string
  origin: string
  /** Id of the object with the receiving functions, once it has been fetched. */
  receiver?: string
}

const LEVELS: Record<string, ConsoleMessage['level']> = {
  debug: 'debug',
  verbose: 'debug',
  warning: 'warn',
  error: 'error',
  assert: 'error',
}

/** Names of two globals that exist in the page only until its first script runs. */
const SENDER = '__peltoSend'
const RECEIVER = '__peltoReceive'

const OVERTAKEN = 'Another page was loaded instead'

export class BrowserPage implements Page {
  readonly #options: PageOptions
  readonly #host: PageHost
  readonly #events = new Emitter<PageEvents>()
  readonly #outbox = new Outbox()
  readonly #contexts = new Map<number, Context>()
  readonly #loads = new Map<string, { resolve(): void; reject(error: Error): void }>()
  readonly #attached: Promise<Attached>
  #attach: (attached: Attached) => void = () => {}
  #fail: (error: Error) => void = () => {}
  #frameId = ''
  #loadedDocument = ''
  #loadBegan = false
  #loadCount = 0
  /** The back end is replacing the document. */
  #replacing = false
  #url = ''
  #zoom = 1
  #crashed = false

  constructor(options: PageOptions, host: PageHost) {
    this.#options = options
    this.#host = host
    this.#attached = new Promise((resolve, reject) => {
      this.#attach = resolve
      this.#fail = reject
    })
    this.#attached.catch(() => {})
  }

  /** Connects this object to the browser's page. Everything requested before waits for this. */
  async attach(engine: Engine, page: EnginePage, frameless: boolean): Promise<void> {
    const { origin, developerTools, bridgeGlobal, bridgeFile } = this.#options
    this.#frameId = page.targetId
    this.#listen(engine, page)
    const { product } = await engine.send('Browser.getVersion')
    setEngineVersion(product.replace(/^.*\//, ''))
    const command = <M extends Command>(method: M, params?: CommandParameters<M>) =>
      engine.send(method, params, page.sessionId)
    const script = earlyScript(
      {
        origin: toBrowser(origin),
        sender: SENDER,
        receiver: RECEIVER,
        bridgeGlobal,
        frameless,
        developerTools,
        platform: process.platform,
        arch: process.arch,
        versions: versions(),
      },
      bridgeFile,
    )
    await Promise.all([
      engine.send('Fetch.enable', {
        patterns: [
          { urlPattern: '*', resourceType: 'Document' },
          { urlPattern: browserPattern() },
          { urlPattern: '*', resourceType: 'Image', requestStage: 'Response' },
        ],
      }),
      engine.send('Browser.setDownloadBehavior', { behavior: 'deny', eventsEnabled: true }),
      // Granting a single permission refuses all others.
      engine.send('Browser.grantPermissions', {
        origin: toBrowser(origin),
        permissions: ['clipboardSanitizedWrite'],
      }),
      command('Page.enable'),
      command('Page.setLifecycleEventsEnabled', { enabled: true }),
      command('Runtime.enable'),
      command('Log.enable'),
      command('Runtime.addBinding', { name: SENDER }),
      command('Page.addScriptToEvaluateOnNewDocument', { source: script }),
    ])
    this.#attach({ engine, page })
  }

  /** Call it when the window has closed, or couldn't open. */
  detach(reason: string): void {
    this.#fail(new Error(reason))
    this.#outbox.close()
    this.#abandonLoads(reason)
  }

  load(url: string): Promise<void> {
    const loading = this.#load(url)
    // The caller may ignore this promise and use the `loadFailed` event instead.
    loading.catch(() => {})
    return loading
  }

  reload(): void {
    // While a new document is loading, reloading would bring back the previous one.
    if (this.#crashed || this.#replacing) {
      this.load(this.#url)
      return
    }
    this.#expectDocument()
    this.#command('Page.reload', {})
  }

  url(): string {
    return this.#url
  }

  send(channel: string, payload: unknown): void {
    this.#outbox.push(channel, payload)
  }

  setZoom(factor: number): void {
    this.#zoom = factor
    if (factor === 1) {
      this.#command('Emulation.clearDeviceMetricsOverride')
      return
    }
    // With zeros, the page keeps the size of the window. Only its scale changes.
    this.#command('Emulation.setDeviceMetricsOverride', {
      width: 0,
      height: 0,
      deviceScaleFactor: 0,
      scale: factor,
      mobile: false,
    })
  }

  zoom(): number {
    return this.#zoom
  }

  async evaluate(script: string): Promise<unknown> {
    const { result, exceptionDetails } = await this.#command('Runtime.evaluate', {
      expression: toBrowser(script),
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    })
    if (exceptionDetails) throw new Error(fromBrowser(describe(exceptionDetails)))
    return inEveryText(result.value, fromBrowser)
  }

  async openDeveloperTools(): Promise<void> {
    const { engine } = await this.#attached
    // Only the browser itself may do it, not a page.
    await engine.send('Target.openDevTools', { targetId: this.#frameId })
  }

  async bringToFront(): Promise<void> {
    await this.#command('Page.bringToFront')
  }

  inspect(): Inspector {
    return new ProtocolInspector(
      this.#attached.then(({ engine }) => engine),
      () => this.#frameId,
    )
  }

  capture(options: CaptureOptions = {}): Promise<Capture> {
    return capture((method, params) => this.#command(method, params), options)
  }

  on<K extends keyof PageEvents>(event: K, listener: (...args: PageEvents[K]) => void): Unsubscribe {
    return this.#events.on(event, listener)
  }

  #command<M extends Command>(method: M, params?: CommandParameters<M>): Promise<CommandResult<M>> {
    const sent = this.#attached.then(({ engine, page }) => engine.send(method, params, page.sessionId))
    // Many callers don't wait for the result, so a failure must not count as unhandled.
    sent.catch(() => {})
    return sent
  }

  async #load(url: string): Promise<void> {
    if (!isOurs(toBrowser(url))) throw new Error('Only addresses of the application itself can be loaded')
    const number = ++this.#loadCount
    this.#url = url
    this.#expectDocument()
    const { errorText, loaderId } = await this.#command('Page.navigate', { url: toBrowser(url) })
    if (number !== this.#loadCount) throw new Error(OVERTAKEN)
    if (errorText) {
      this.#replacing = false
      this.#outbox.release()
      if (errorText === FORBIDDEN) this.#host.blocked()
      this.#events.emit('loadFailed', { url, reason: errorText })
      throw new Error(`${url} could not be loaded: ${errorText}`)
    }
    if (loaderId && loaderId !== this.#loadedDocument) {
      await new Promise<void>((resolve, reject) => this.#loads.set(loaderId, { resolve, reject }))
    }
    // The player must not go back to the blank first page or to an older document.
    this.#command('Page.resetNavigationHistory')
  }

  /** A document that was replaced while loading never finishes. */
  #abandonLoads(reason: string, except?: string): void {
    for (const [loaderId, { reject }] of this.#loads) {
      if (loaderId === except) continue
      this.#loads.delete(loaderId)
      reject(new Error(reason))
    }
  }

  #expectDocument(): void {
    this.#outbox.hold()
    this.#loadBegan = false
    this.#replacing = true
  }

  #listen(engine: Engine, page: EnginePage): void {
    engine.on('Fetch.requestPaused', paused => this.#answer(engine, paused))
    engine.on('Target.targetCrashed', ({ targetId, status }) => {
      if (targetId === page.targetId) this.#gone(status)
    })
    engine.on('Target.targetCreated', ({ targetInfo }) => {
      const { targetId, type, url } = targetInfo
      if (type !== 'page' || targetId === page.targetId || url.startsWith('devtools://')) return
      engine.send('Target.closeTarget', { targetId })
      if (url) this.#events.emit('windowRefused', fromBrowser(url))
    })
    engine.on('Browser.downloadWillBegin', ({ suggestedFilename }) => {
      this.#events.emit('downloadRefused', suggestedFilename)
    })
    const onPage: Engine['on'] = (event, listener) =>
      engine.on(event, (params, sessionId) => {
        if (sessionId === page.sessionId) listener(params, sessionId)
      })
    onPage('Page.windowOpen', ({ url }) => this.#events.emit('windowRefused', fromBrowser(url)))
    onPage('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== page.targetId) return
      this.#replacing = false
      if (isOurs(frame.url)) this.#url = fromBrowser(frame.url)
      this.#abandonLoads(OVERTAKEN, frame.loaderId)
    })
    onPage('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === page.targetId) this.#url = fromBrowser(url)
    })
    onPage('Page.javascriptDialogOpening', ({ type }) => {
      const accept = type === 'beforeunload' && (this.#replacing || this.#host.mayClose())
      this.#command('Page.handleJavaScriptDialog', { accept })
    })
    onPage('Page.lifecycleEvent', ({ frameId, loaderId, name }) => {
      if (frameId !== page.targetId || name !== 'load') return
      this.#loadedDocument = loaderId
      this.#loads.get(loaderId)?.resolve()
      this.#loads.delete(loaderId)
    })
    // If loading fails or is refused, the old document stays. The flag is needed because the previous load
    // may end only after the next one was requested.
    onPage('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === page.targetId && this.#loadBegan) this.#outbox.release()
    })
    onPage('Runtime.executionContextCreated', ({ context }) => {
      const frameId: unknown = context.auxData?.frameId
      if (typeof frameId !== 'string' || context.auxData?.isDefault !== true) return
      this.#contexts.set(context.id, { frameId, origin: context.origin })
    })
    onPage('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      this.#contexts.delete(executionContextId)
    })
    onPage('Runtime.executionContextsCleared', () => this.#contexts.clear())
    onPage('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      const context = this.#contexts.get(executionContextId)
      const isOwnPage =
        context?.frameId === page.targetId && context.origin === toBrowser(this.#options.origin)
      if (isOwnPage && name === SENDER) this.#receive(context, executionContextId, payload)
    })
    onPage('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
      const [frame] = stackTrace?.callFrames ?? []
      this.#report(type, args.map(consoleText).join(' '), frame?.url, frame?.lineNumber)
    })
    onPage('Runtime.exceptionThrown', ({ exceptionDetails }) => {
      this.#report('error', describe(exceptionDetails), exceptionDetails.url, exceptionDetails.lineNumber)
    })
    onPage('Log.entryAdded', ({ entry: { source, level, text, url, lineNumber } }) => {
      // This warning is about the header against pop-ups. It only matters for pages in frames.
      if (text.includes('can escape its sandboxing')) return
      if (source !== 'network') return this.#report(level, text, url, lineNumber)
      this.#events.emit('loadFailed', { url: fromBrowser(url ?? ''), reason: text })
    })
  }

  async #answer(engine: Engine, paused: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const { request, requestId, frameId, resourceType, responseHeaders, responseErrorReason } = paused
    if (responseHeaders || responseErrorReason) {
      // A drawing of 2 KB can repeat itself so often that the page never answers again.
      const isDrawing = responseHeaders?.some(
        ({ name, value }) => /^content-type$/i.test(name) && /svg/i.test(value),
      )
      if (isDrawing && !isOurs(request.url)) {
        engine.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' })
      } else engine.send('Fetch.continueRequest', { requestId })
      return
    }
    const isWholePage = resourceType === 'Document' && frameId === this.#frameId
    const home = `${toBrowser(this.#options.origin)}/`
    if (!isOurs(request.url) || (isWholePage && !request.url.startsWith(home))) {
      engine.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      const url = fromBrowser(request.url)
      if (isWholePage) this.#events.emit('navigationRefused', url)
      else this.#events.emit('loadFailed', { url, reason: 'refused' })
      return
    }
    if (isWholePage) {
      this.#outbox.hold()
      this.#loadBegan = true
    }
    engine.send('Fetch.fulfillRequest', await answer(paused))
  }

  #gone(reason: string): void {
    this.#crashed = true
    this.#contexts.clear()
    this.#outbox.close()
    this.#abandonLoads('The page has crashed')
    this.#events.emit('gone', reason)
  }

  #receive(context: Context, contextId: number, payload: string): void {
    const message = readMessage(payload)
    switch (message?.type) {
      case 'connect':
        this.#crashed = false
        this.#outbox.open(context)
        this.#connect(context, contextId).catch(ignoreGone)
        break
      case 'invoke':
        this.#invoke(context, message.id, message.channel, message.args)
        break
      case 'files':
        this.#findFiles(context, message.id).catch(ignoreGone)
        break
      case 'refused':
        this.#events.emit(`${message.what}Refused`, message.name)
        break
      case 'developerTools':
        if (this.#options.developerTools) this.openDeveloperTools().catch(ignoreGone)
        break
      case 'drawn':
        this.#host.drawn()
        break
      case 'resized':
        this.#host.resized()
        break
      case 'grip':
        this.#host.gripped(message)
        break
    }
  }

  async #connect(context: Context, contextId: number): Promise<void> {
    const { result } = await this.#command('Runtime.evaluate', {
      expression: `(() => { const it = ${RECEIVER}; delete globalThis.${RECEIVER}; return it })()`,
      contextId,
      // A page can object to being closed only after the player has used it.
      userGesture: true,
    })
    const { objectId } = result
    if (!objectId) return
    context.receiver = objectId
    this.#outbox.connect(context, batch => this.#call(context, 'receive', [batch], true))
  }

  /** Calls a function of the early script. */
  #call(
    context: Context,
    name: string,
    args: unknown[],
    returnByValue = false,
  ): Promise<Protocol.Runtime.CallFunctionOnResponse> {
    return this.#command('Runtime.callFunctionOn', {
      functionDeclaration: `function (...args) { return this.${name}(...args) }`,
      objectId: context.receiver,
      arguments: args.map(value => ({ value })),
      ...(returnByValue ? { returnByValue } : { objectGroup: name }),
    })
  }

  async #invoke(context: Context, id: number, channel: string, args: unknown[]): Promise<void> {
    const event = { frame: { url: this.#url, parent: null }, page: this }
    try {
      this.#outbox.answer(context, id, 'answer', await answerRequest(event, channel, args))
    } catch (error) {
      // The page gets the message, but not the stack of the back end.
      this.#outbox.answer(context, id, 'failure', error instanceof Error ? error.message : String(error))
    }
  }

  /** The page holds a drop back until it gets this answer, so it is sent even if a path is unknown. */
  async #findFiles(context: Context, id: number): Promise<void> {
    const { result: list } = await this.#call(context, 'filesOf', [id])
    const { result: properties } = await this.#command('Runtime.getProperties', {
      objectId: list.objectId ?? '',
      ownProperties: true,
    })
    const files = properties.filter(({ name }) => /^\d+$/.test(name))
    const paths = await Promise.all(
      files.map(async ({ value }) => {
        try {
          return (await this.#command('DOM.getFileInfo', { objectId: value?.objectId ?? '' })).path
        } catch {
          return ''
        }
      }),
    )
    await this.#call(context, 'filesFound', [id, paths])
    this.#command('Runtime.releaseObjectGroup', { objectGroup: 'filesOf' })
  }

  #report(level: string, text: string, url = '', line = 0): void {
    this.#events.emit('console', {
      level: LEVELS[level] ?? 'info',
      text: fromBrowser(text),
      url: fromBrowser(url),
      // The browser counts lines from zero.
      line: line + 1,
    })
  }
}

/** For answers to a document that may have been replaced. The next one starts from the beginning. */
function ignoreGone(): void {}

/**
 * Checks every value, because a script of the page could have sent the message in place of the early script.
 */
function readMessage(payload: string): ToBackEnd | undefined {
  try {
    const value = decode(payload, mentionsOurs(payload) ? fromBrowser : undefined)
    return isMessage(value) ? value : undefined
  } catch {
    return undefined
  }
}

function isMessage(value: unknown): value is ToBackEnd {
  const { type, id, channel, args, what, name, phase, edges, x, y } = Object(value)
  switch (type) {
    case 'invoke':
      return Number.isInteger(id) && typeof channel === 'string' && Array.isArray(args)
    case 'files':
      return Number.isInteger(id)
    case 'refused':
      return (what === 'navigation' || what === 'permission') && typeof name === 'string'
    case 'grip':
      return [phase, edges].every(text => typeof text === 'string') && [x, y].every(Number.isFinite)
    default:
      return typeof type === 'string'
  }
}

function consoleText({ value, unserializableValue, description }: Protocol.Runtime.RemoteObject): string {
  if (typeof value === 'string') return value
  return description ?? unserializableValue ?? JSON.stringify(value) ?? 'undefined'
}

function describe({ exception, text }: Protocol.Runtime.ExceptionDetails): string {
  return exception ? consoleText(exception) : text
}
