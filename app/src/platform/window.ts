import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import { browserFolder, passOver } from './choose-browser.js'
import { Emitter } from './emitter.js'
import {
  type Engine,
  type EngineEnd,
  isHeadless,
  launchBrowser,
  profileIsFree,
  RefusedError,
  setCurrentEngine,
  whyRefused,
} from './engine.js'
import type { WindowGrip } from './in-page/protocol.js'
import { isQuitting, lastWindowClosed } from './life.js'
import { BrowserPage } from './page.js'
import { displayMatching, displays, onChange } from './screens.js'
import type { DesktopWindow, Rectangle, Unsubscribe, WindowEvents, WindowOptions } from './types.js'
import { connectX11, type X11Window } from './x11.js'

/** What can be seen of a window from outside. */
interface State {
  /** Position and size while the window is neither maximised nor minimised. */
  bounds: Rectangle
  maximised: boolean
  minimised: boolean
}

const CLASS_NAME = 'PeltoLauncher'
/**
 * Switches for a browser that only shows the application's own page. The page uses the process of the blank
 * first page, and the network has no separate process. Starting either would take as long as drawing the
 * page.
 */
const ONE_PAGE = [
  '--renderer-process-limit=1',
  '--disable-site-isolation-trials',
  '--enable-features=NetworkServiceInProcess2',
]
/** A window manager needs a moment to follow a command. Until then, it still reports the old state. */
const SETTLE_MS = 400
const SETTLE_STEP_MS = 40
const LATE_LOOKS_MS = [1000, 4000, 16_000]
/** How often the window is checked on systems that don't report when it moves. */
const WATCH_MS = 500
/** After this time, the window is shown even if the page hasn't been drawn. */
const DRAWN_LIMIT_MS = 8000
/** A maximised window can be dragged away once the pointer has moved this far. */
const LOOSEN_PX = 6

let lastId = 0
let saidHeadless = false
const open = new Set<BrowserWindow>()

/**
 * Mirrors the real window. Getters return the latest requested state, and the real window follows one command
 * at a time, always towards the newest state.
 */
export class BrowserWindow implements DesktopWindow {
  readonly id = ++lastId
  readonly page: BrowserPage
  readonly #options: WindowOptions
  readonly #events = new Emitter<WindowEvents>()
  #engine: Engine | undefined
  #system: X11Window | undefined
  #windowId: number | undefined

  /** The requested state, or what the player has changed it to. */
  #state: State
  #above = false
  #visible = false
  #destroyed = false

  /** The state that the real window was last given. */
  #applied: State
  /** The state that the listeners know. */
  #told: State
  #maximisedBounds: Rectangle | undefined
  #wantsFocus = false
  #revealed = false
  #changed = false
  #applying = false
  #commandedAt = 0
  #looking = false
  #lookAgain = false
  #drawn = false
  #readyTold = false
  #grip: { x: number; y: number; bounds: Rectangle } | undefined

  constructor(options: WindowOptions) {
    open.add(this)
    this.#options = options
    this.#state = { bounds: this.#fitting(placeFor(options)), maximised: false, minimised: false }
    this.#applied = this.#state
    this.#told = this.#state
    this.page = new BrowserPage(options.page, {
      drawn: () => this.#pageDrawn(),
      resized: () => this.#look(),
      gripped: grip => this.#follow(grip),
      mayClose: () => this.#mayClose(),
      blocked: () => {
        const program = this.#engine?.program
        if (program) this.#failed(new RefusedError(program, whyRefused(program)))
      },
    })
    this.on(
      'closed',
      onChange(() => this.#screensChanged()),
    )
    this.#start().catch(error => this.#failed(error))
  }

  isDestroyed(): boolean {
    return this.#destroyed
  }

  isVisible(): boolean {
    return this.#visible && !this.#destroyed
  }

  isMaximised(): boolean {
    return this.#state.maximised && !this.#state.minimised
  }

  isMinimised(): boolean {
    return this.#state.minimised
  }

  isAlwaysOnTop(): boolean {
    return this.#above
  }

  bounds(): Rectangle {
    if (!this.isMaximised()) return this.normalBounds()
    return { ...(this.#maximisedBounds ?? displayMatching(this.#state.bounds).workArea) }
  }

  normalBounds(): Rectangle {
    return { ...this.#state.bounds }
  }

  setBounds(bounds: Rectangle): void {
    this.#change({ bounds: this.#fitting(bounds) })
  }

  setAlwaysOnTop(value: boolean): void {
    this.#above = value
    this.#system?.setAbove(value)
  }

  show(): void {
    this.#visible = true
    this.#change({ minimised: false })
  }

  focus(): void {
    this.#wantsFocus = true
    this.#change({ minimised: false })
  }

  minimise(): void {
    this.#change({ minimised: true })
  }

  maximise(): void {
    this.#change({ maximised: true, minimised: false })
  }

  unmaximise(): void {
    this.#change({ maximised: false })
  }

  restore(): void {
    this.#change({ minimised: false })
  }

  close(): void {
    if (this.#destroyed) return
    this.#destroyed = true
    this.#engine?.close()
  }

  on<K extends keyof WindowEvents>(event: K, listener: (...args: WindowEvents[K]) => void): Unsubscribe {
    return this.#events.on(event, listener)
  }

  /** The window's X11 id. */
  systemId(): number | undefined {
    return this.#system?.id
  }

  async #start(): Promise<void> {
    const x11 = isHeadless() ? undefined : await connectX11()
    const profileFolder = await freeProfile()
    if (this.#destroyed) return this.#finished()
    const adoption = x11?.adopt(CLASS_NAME)
    const { title, backgroundColour } = this.#options
    const engine = launchBrowser({
      profileFolder,
      className: CLASS_NAME,
      title,
      backgroundColour,
      ...this.#state.bounds,
      switches: ONE_PAGE,
    })
    this.#engine = engine
    setCurrentEngine(engine)
    engine.ended.then(end => this.#ended(end))
    const page = await engine.page
    engine.on('Target.targetDestroyed', ({ targetId }) => {
      // Without a page, the browser could keep running invisibly.
      if (targetId === page.targetId) this.close()
    })
    if (engine.headless && !saidHeadless) {
      saidHeadless = true
      console.log('There is no display, so the window is drawn without being shown.')
    }
    const isFrameless = adoption !== undefined || engine.headless
    const [{ windowId }] = await Promise.all([
      engine.send('Browser.getWindowForTarget', { targetId: page.targetId }),
      this.page.attach(engine, page, isFrameless),
    ])
    this.#system = await adoption?.catch(() => undefined)
    this.#dress()
    this.#windowId = windowId
    const drawnLimit = setTimeout(() => this.#pageDrawn(), DRAWN_LIMIT_MS).unref()
    const isUnwatched = !this.#system && !engine.headless
    const watch = isUnwatched ? setInterval(() => this.#look(), WATCH_MS).unref() : undefined
    this.on('closed', () => {
      clearTimeout(drawnLimit)
      clearInterval(watch)
    })
    if (this.#drawn) this.#pageDrawn()
    this.#change({})
  }

  #dress(): void {
    const system = this.#system
    if (!system) return
    system.setFrameless()
    system.setBackground(this.#options.backgroundColour)
    this.#limitSize()
    if (this.#above) system.setAbove(true)
    system.onConfigure(() => this.#look())
  }

  /** Sets the minimum size for the window manager, small enough for every screen. */
  #limitSize(): void {
    const sizes = displays().map(({ workArea, scaleFactor }) => {
      const { width, height } = this.#smallest(workArea)
      return { width: width * scaleFactor, height: height * scaleFactor }
    })
    this.#system?.setMinimumSize(
      Math.min(...sizes.map(({ width }) => width)),
      Math.min(...sizes.map(({ height }) => height)),
    )
  }

  #screensChanged(): void {
    this.#limitSize()
    // At the very first start, the screen is only a guess until the browser reports the real ones.
    if (this.#options.x === undefined && !this.#readyTold) this.setBounds(placeFor(this.#options))
  }

  #failed(error: unknown): void {
    this.#engine?.close()
    if (this.#destroyed || isQuitting()) return
    this.#destroyed = true
    if (error instanceof RefusedError && passOver(error.program)) {
      this.#events.emit('refused', error.message)
    } else this.#events.emit('failed', error)
    this.#finished()
  }

  #ended({ code, signal }: EngineEnd): void {
    // If the browser ended before it had a window, `#failed` reports that.
    if (this.#windowId === undefined && !this.#destroyed) return
    if (!this.#destroyed && !isQuitting()) {
      this.#events.emit('crashed', `the browser ended with ${signal ?? code}`)
    }
    this.#finished()
  }

  #mayClose(): boolean {
    let may = true
    const cancel = () => {
      may = false
    }
    this.#events.emit('closing', { cancel })
    return may
  }

  #finished(): void {
    if (!open.delete(this)) return
    this.#destroyed = true
    this.page.detach('The window has been closed')
    this.#events.emit('closed')
    if (open.size === 0) lastWindowClosed()
  }

  #pageDrawn(): void {
    this.#drawn = true
    if (this.#readyTold || this.#windowId === undefined) return
    this.#readyTold = true
    this.#events.emit('ready')
  }

  #change(change: Partial<State>): void {
    if (change.maximised) this.#maximisedBounds = undefined
    this.#state = { ...this.#state, ...change }
    this.#changed = true
    this.#apply()
  }

  async #apply(): Promise<void> {
    if (this.#applying || this.#windowId === undefined) return
    this.#applying = true
    try {
      while (this.#changed && !this.#destroyed) {
        this.#changed = false
        await this.#command(this.#windowId)
        this.#commandedAt = performance.now()
        this.#tell()
      }
    } catch {
      // The window has closed or refused the change. The next look finds out.
    }
    this.#applying = false
    this.#look()
  }

  async #command(windowId: number): Promise<void> {
    const wanted = this.#state
    if (this.#system && !this.#revealed) {
      if (!this.#visible) return
      this.#revealed = true
      await this.#system.reveal(wanted.bounds, wanted.maximised)
      this.#applied = { ...wanted, minimised: false }
    }
    if (this.#applied.minimised && !wanted.minimised) await this.#bringBack(windowId)
    // The browser accepts either a state or a position, and a position only in the normal state.
    const windowState = stateName(wanted)
    if (windowState !== stateName(this.#applied)) {
      await this.#set(windowId, { windowState })
      this.#applied = { ...wanted, bounds: this.#applied.bounds }
    }
    if (windowState === 'normal' && !sameBounds(wanted.bounds, this.#applied.bounds)) {
      const { x, y, width, height } = wanted.bounds
      await this.#set(windowId, { left: x, top: y, width, height })
      this.#applied = wanted
    }
    if (!this.#wantsFocus) return
    this.#wantsFocus = false
    this.#system?.raise()
    await this.page.bringToFront()
  }

  async #set(windowId: number, bounds: Protocol.Browser.Bounds): Promise<void> {
    await this.#engine?.send('Browser.setWindowBounds', { windowId, bounds })
  }

  /** Restores a minimised window to its previous state, which may be maximised. */
  async #bringBack(windowId: number): Promise<void> {
    // On X11, the browser would forget that the window was maximised if it were set to normal.
    if (this.#system) this.#system.raise()
    else await this.#set(windowId, { windowState: 'normal' })
    for (const end = performance.now() + SETTLE_MS; performance.now() < end; await sleep(SETTLE_STEP_MS)) {
      const seen = await this.#see()
      if (seen?.minimised) continue
      if (seen) this.#applied = { ...seen, bounds: this.#applied.bounds }
      return
    }
  }

  /** Reads what the player or the window manager has changed, and notifies the listeners. */
  async #look(): Promise<void> {
    this.#lookAgain = true
    if (this.#looking) return
    this.#looking = true
    while (this.#lookAgain && !this.#applying && !this.#destroyed) {
      this.#lookAgain = false
      const seen = await this.#see()
      if (!seen || this.#applying) continue
      if (!this.#agrees(seen) && performance.now() - this.#commandedAt < SETTLE_MS) {
        this.#lookAgain = true
        await sleep(SETTLE_STEP_MS)
        continue
      }
      // On a busy computer the browser may follow later still, and without a display nothing reports that.
      if (!this.#agrees(seen)) for (const ms of LATE_LOOKS_MS) setTimeout(() => this.#look(), ms).unref()
      this.#take(seen)
    }
    this.#looking = false
  }

  /** A window is first reported as maximised, and only grows a moment later. */
  #agrees(seen: State): boolean {
    if (stateName(seen) !== stateName(this.#state)) return false
    return seen.minimised || sameBounds(seen.bounds, this.#state.bounds) !== seen.maximised
  }

  async #see(): Promise<State | undefined> {
    const isHidden = this.#system !== undefined && !this.#revealed
    if (!this.#engine || this.#windowId === undefined || isHidden) return undefined
    try {
      const { bounds } = await this.#engine.send('Browser.getWindowBounds', { windowId: this.#windowId })
      const { left: x = 0, top: y = 0, width = 0, height = 0, windowState } = bounds
      return {
        bounds: asRequested({ x, y, width, height }, this.#state.bounds),
        maximised: windowState === 'maximized' || windowState === 'fullscreen',
        minimised: windowState === 'minimized',
      }
    } catch {
      return undefined
    }
  }

  #take(seen: State): void {
    const { bounds, maximised, minimised } = seen
    if (minimised) {
      this.#state = { ...this.#state, minimised }
    } else if (maximised) {
      this.#maximisedBounds = bounds
      this.#state = { ...this.#state, maximised, minimised }
    } else {
      this.#state = seen
    }
    // A position that was requested for a maximised window is applied once it is normal again.
    this.#applied = minimised || maximised ? { ...seen, bounds: this.#applied.bounds } : seen
    this.#tell()
    if (!minimised && !maximised && !sameBounds(this.#fitting(bounds), bounds)) this.setBounds(bounds)
  }

  #tell(): void {
    const [before, now] = [this.#told, this.#state]
    this.#told = now
    const hasMaximised = before.maximised !== now.maximised
    if (before.minimised !== now.minimised) this.#events.emit(now.minimised ? 'minimise' : 'restore')
    if (hasMaximised) this.#events.emit(now.maximised ? 'maximise' : 'unmaximise')
    const [from, to] = [before.bounds, now.bounds]
    if (hasMaximised || from.width !== to.width || from.height !== to.height) this.#events.emit('resize')
    if (hasMaximised || from.x !== to.x || from.y !== to.y) this.#events.emit('move')
  }

  /** Moves or resizes the window while the player drags it, always counted from where the drag began. */
  #follow({ phase, edges, x, y }: WindowGrip): void {
    if (phase === 'double') {
      this.#change({ maximised: !this.#state.maximised })
    } else if (phase === 'start') {
      this.#grip = { x, y, bounds: this.bounds() }
    } else if (phase === 'end') {
      this.#grip = undefined
    } else if (this.#grip) {
      const [right, down] = [x - this.#grip.x, y - this.#grip.y]
      if (this.#state.maximised) {
        if (edges || Math.hypot(right, down) < LOOSEN_PX) return
        this.#loosen(this.#grip)
      }
      this.setBounds(
        edges ? this.#resized(this.#grip.bounds, edges, right, down) : moved(this.#grip.bounds, right, down),
      )
    }
  }

  /**
   * When a maximised window is dragged, it shrinks so that the pointer stays at the same part of the title
   * bar.
   */
  #loosen(grip: { x: number; bounds: Rectangle }): void {
    const { width, height } = this.#state.bounds
    const share = (grip.x - grip.bounds.x) / grip.bounds.width
    grip.bounds = { x: Math.round(grip.x - share * width), y: grip.bounds.y, width, height }
    this.#state = { ...this.#state, maximised: false }
  }

  #resized(from: Rectangle, edges: string, right: number, down: number): Rectangle {
    const smallest = this.#smallest(from)
    const wider = edges.includes('e') ? right : edges.includes('w') ? -right : 0
    const higher = edges.includes('s') ? down : edges.includes('n') ? -down : 0
    const width = Math.max(smallest.width, from.width + wider)
    const height = Math.max(smallest.height, from.height + higher)
    // The opposite edge stays where it is.
    return {
      x: edges.includes('w') ? from.x + from.width - width : from.x,
      y: edges.includes('n') ? from.y + from.height - height : from.y,
      width,
      height,
    }
  }

  #fitting(bounds: Rectangle): Rectangle {
    const smallest = this.#smallest(bounds)
    return {
      x: Math.round(bounds.x),
      y: Math.round(bounds.y),
      width: Math.round(Math.max(bounds.width, smallest.width)),
      height: Math.round(Math.max(bounds.height, smallest.height)),
    }
  }

  /** The smallest size for the page, or the whole work area if the screen is smaller than that. */
  #smallest(place: Rectangle): { width: number; height: number } {
    const { workArea } = displayMatching(place)
    const { minWidth, minHeight } = this.#options
    return { width: Math.min(minWidth, workArea.width), height: Math.min(minHeight, workArea.height) }
  }
}

/** Centred on the main screen, unless a position is given. */
function placeFor({ x, y, width, height }: WindowOptions): Rectangle {
  if (x !== undefined && y !== undefined) return { x, y, width, height }
  const screens = displays()
  const screen = screens.find(({ primary }) => primary) ?? screens[0]
  const area = screen?.workArea ?? { x: 0, y: 0, width, height }
  return {
    x: area.x + Math.max(0, area.width - width) / 2,
    y: area.y + Math.max(0, area.height - height) / 2,
    width,
    height,
  }
}

/**
 * Finds a browser profile that isn't in use. After a crash, the old browser may use its profile for another
 * moment.
 */
async function freeProfile(): Promise<string> {
  for (let number = 1; ; number++) {
    const folder = join(browserFolder(), number === 1 ? 'main' : `main-${number}`)
    if (await profileIsFree(folder)) return folder
  }
}

function stateName({ maximised, minimised }: State): 'minimized' | 'maximized' | 'normal' {
  if (minimised) return 'minimized'
  return maximised ? 'maximized' : 'normal'
}

function moved(from: Rectangle, right: number, down: number): Rectangle {
  return { ...from, x: from.x + right, y: from.y + down }
}

/**
 * If a screen scales by 125 %, for example, the browser rounds the window's size up. So the requested size
 * counts, or the window would grow with every start.
 */
function asRequested(seen: Rectangle, told: Rectangle): Rectangle {
  const isNear = Math.abs(seen.x - told.x) <= 1 && Math.abs(seen.y - told.y) <= 1
  const isAsLarge = Math.abs(seen.width - told.width) <= 2 && Math.abs(seen.height - told.height) <= 2
  return isNear && isAsLarge ? told : seen
}

function sameBounds(a: Rectangle, b: Rectangle): boolean {
  return a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height
}
