/**
 * A small X11 client for everything that the browser can't do itself: hide its new window until the page is
 * drawn, remove the frame, set a minimum size, and keep a window above others.
 */

import type { Display, Rectangle, Unsubscribe } from './types.js'
import { type AtomName, eventType, halves, opcode, words, X11Connection } from './x11-connection.js'

export interface X11 {
  /** Screen pixels for each unit of the bounds in this module. */
  readonly scale: number
  /**
   * Waits for the window that the browser opens with `--class=className`, and hides it before it can be seen.
   * Call it before starting the browser, which needs `--ozone-platform=x11`. Rejects if no such window
   * appears within 20 s.
   */
  adopt(className: string): Promise<X11Window>
  /** The screens without their task bars. */
  workAreas(): Promise<Display[]>
  close(): void
}

/** Changes are ignored if the window no longer exists. */
export interface X11Window {
  readonly id: number
  /** Shows the window. Without `x` and `y`, the window manager chooses the position. */
  reveal(bounds: RevealBounds, maximised?: boolean): Promise<void>
  setFrameless(): void
  /** In screen pixels. */
  setMinimumSize(width: number, height: number): void
  /** Sets a title that the page can't change. */
  setTitle(title: string): void
  setAbove(value: boolean): void
  /** Background until the page has painted, as `#rrggbb`. */
  setBackground(colour: string): void
  /** Keeps the window above its owner, and blocks the owner meanwhile. */
  setTransientFor(ownerId: number): void
  /**
   * Subscribes to every change of position, size or state (maximised, minimised). Listeners get the bounds on
   * the screen.
   */
  onConfigure(listener: (bounds: Rectangle) => void): Unsubscribe
  /** Brings the window to the front with the keyboard focus, even if it was minimised. */
  raise(): void
}

export interface RevealBounds {
  x?: number
  y?: number
  width: number
  height: number
}

const ADOPT_TIMEOUT_MS = 20_000
/** If the window is revealed early, the browser may not have opened it yet. */
const MAP_TIMEOUT_MS = 5000

let shared: Promise<X11 | undefined> | undefined

/** The connection for the whole program; undefined without an X display. */
export function connectX11(): Promise<X11 | undefined> {
  const forget = () => {
    shared = undefined
  }
  shared ??= connect(forget).then(x11 => {
    if (!x11) forget()
    return x11
  })
  return shared
}

async function connect(onClose: () => void): Promise<X11 | undefined> {
  if (process.platform === 'win32' || process.platform === 'darwin') return undefined
  const connection = await X11Connection.open(onClose)
  return connection && new Client(connection, await readScale(connection))
}

/** The browser scales its windows by the same resource. */
async function readScale(connection: X11Connection): Promise<number> {
  const [resources = ''] = await connection.texts(connection.root, 'RESOURCE_MANAGER')
  const dotsPerInch = Number(/^Xft\.dpi:\s*([\d.]+)/m.exec(resources)?.[1] ?? 96)
  return dotsPerInch >= 96 ? dotsPerInch / 96 : 1
}

class Client implements X11 {
  readonly scale: number
  readonly #connection: X11Connection
  readonly #pending = new Map<string, (window: number) => void>()
  /** An invisible window of our own. Other windows inside it can't be seen. */
  readonly #hidingPlace: number

  constructor(connection: X11Connection, scale: number) {
    this.scale = scale
    this.#connection = connection
    this.#hidingPlace = connection.firstId
    const [copyDepth, copyFromParent, overrideRedirect] = [0, 0, 0x200]
    connection.send(
      opcode.createWindow,
      copyDepth,
      words(this.#hidingPlace, connection.root),
      halves(0, 0, 1, 1, 0, copyFromParent),
      words(copyFromParent, overrideRedirect, 1),
    )
    connection.onEvent((type, event) => this.#watchNewWindows(type, event))
  }

  adopt(className: string): Promise<X11Window> {
    const connection = this.#connection
    const release = connection.hold()
    const adopted = new Promise<X11Window>((resolve, reject) => {
      const timer = setTimeout(() => {
        this.#pending.delete(className)
        release()
        reject(new Error(`No window of class ${className} appeared`))
      }, ADOPT_TIMEOUT_MS)
      this.#pending.set(className, id => {
        clearTimeout(timer)
        release()
        resolve(new AdoptedWindow(this, connection, id))
      })
    })
    // The caller starts the browser before it awaits this promise.
    adopted.catch(() => undefined)
    connection.select(connection.root, eventMask.substructure)
    return adopted
  }

  #watchNewWindows(type: number, event: Buffer): void {
    if (this.#pending.size === 0) return
    if (type === eventType.create) {
      const window = event.readUInt32LE(8)
      const isMenu = event.readUInt8(22) === 1
      // Browsers also open tiny windows of the same class for internal purposes.
      const isTiny = event.readUInt16LE(16) <= 50
      if (isMenu || isTiny || window === this.#hidingPlace) return
      this.#connection.select(window, eventMask.property)
      void this.#hideIfAwaited(window)
    } else if (type === eventType.property && event.readUInt32LE(8) === this.#connection.atom('WM_CLASS')) {
      void this.#hideIfAwaited(event.readUInt32LE(4))
    }
  }

  async #hideIfAwaited(window: number): Promise<void> {
    for (const name of await this.#connection.texts(window, 'WM_CLASS')) {
      const found = this.#pending.get(name)
      if (!found) continue
      this.#pending.delete(name)
      if (this.#pending.size === 0) this.#connection.select(this.#connection.root, 0)
      this.#connection.send(opcode.reparentWindow, 0, words(window, this.#hidingPlace), halves(0, 0))
      found(window)
      return
    }
  }

  /**
   * The window manager reports a single work area for the whole desktop. So a task bar between two screens
   * isn't counted for either.
   */
  async workAreas(): Promise<Display[]> {
    const { root } = this.#connection
    const free = await this.#connection.numbers(root, '_NET_WORKAREA')
    const [desktop = 0] = await this.#connection.numbers(root, '_NET_CURRENT_DESKTOP')
    const [x, y, width, height] = free.slice(desktop * 4, desktop * 4 + 4)
    const monitors = await this.#monitors()
    return monitors.map(({ id, primary, bounds }) => {
      const hasFree = x !== undefined && y !== undefined && width !== undefined && height !== undefined
      const workArea = (hasFree && overlap(bounds, { x, y, width, height })) || bounds
      return {
        id,
        primary,
        bounds: scaled(bounds, 1 / this.scale),
        workArea: scaled(workArea, 1 / this.scale),
        scaleFactor: this.scale,
      }
    })
  }

  async #monitors(): Promise<{ id: string; primary: boolean; bounds: Rectangle }[]> {
    const connection = this.#connection
    const name = Buffer.from('RANDR')
    const extension = await connection.ask(opcode.queryExtension, 0, halves(name.length, 0), name)
    if (extension?.readUInt8(8) === 1) {
      const randr = extension.readUInt8(9)
      const [queryVersion, getMonitors, onlyActive] = [0, 42, 1]
      await connection.ask(randr, queryVersion, words(1, 5))
      const reply = await connection.ask(randr, getMonitors, words(connection.root, onlyActive))
      if (reply && reply.readUInt32LE(12) > 0) return this.#readMonitors(reply)
    }
    const whole = await this.geometry(connection.root)
    return whole ? [{ id: '0', primary: true, bounds: whole }] : []
  }

  async #readMonitors(reply: Buffer): Promise<{ id: string; primary: boolean; bounds: Rectangle }[]> {
    const monitors = []
    let at = 32
    for (let left = reply.readUInt32LE(12); left > 0; left--) {
      const name = await this.#connection.ask(opcode.getAtomName, 0, words(reply.readUInt32LE(at)))
      monitors.push({
        id: name ? name.toString('latin1', 32, 32 + name.readUInt16LE(8)) : String(at),
        primary: reply.readUInt8(at + 4) === 1,
        bounds: {
          x: reply.readInt16LE(at + 8),
          y: reply.readInt16LE(at + 10),
          width: reply.readUInt16LE(at + 12),
          height: reply.readUInt16LE(at + 14),
        },
      })
      at += 24 + reply.readUInt16LE(at + 6) * 4
    }
    const [first] = monitors
    if (first && !monitors.some(monitor => monitor.primary)) first.primary = true
    return monitors
  }

  /** Position on the screen and size of a window, in pixels. */
  async geometry(window: number): Promise<Rectangle | undefined> {
    const { root } = this.#connection
    const [size, place] = await Promise.all([
      this.#connection.ask(opcode.getGeometry, 0, words(window)),
      this.#connection.ask(opcode.translateCoordinates, 0, words(window, root, 0)),
    ])
    if (!size || !place) return undefined
    return {
      x: place.readInt16LE(12),
      y: place.readInt16LE(14),
      width: size.readUInt16LE(16),
      height: size.readUInt16LE(18),
    }
  }

  close(): void {
    this.#connection.close()
  }
}

const eventMask = { structure: 0x20000, substructure: 0x80000, property: 0x400000 } as const

/** Flags and field positions in the size hints. */
const sizeHints = {
  length: 18,
  userPosition: 1,
  programPosition: 4,
  minimumSize: 16,
  minWidth: 5,
  minHeight: 6,
}

class AdoptedWindow implements X11Window {
  readonly id: number
  readonly #client: Client
  readonly #connection: X11Connection
  readonly #listeners = new Set<(bounds: Rectangle) => void>()
  readonly #stopEvents: Unsubscribe
  #revealed = false
  #frameless = false
  #above = false
  #modal = false
  #minimum = { width: 0, height: 0 }
  #title: string | undefined
  /** Changes are reported only once the window is in its place. */
  #reporting = true
  #changedMeanwhile = false

  constructor(client: Client, connection: X11Connection, id: number) {
    this.id = id
    this.#client = client
    this.#connection = connection
    connection.select(id, eventMask.structure | eventMask.property)
    this.#stopEvents = connection.onEvent((type, event) => this.#onEvent(type, event))
  }

  async reveal(bounds: RevealBounds, maximised = false): Promise<void> {
    const { x, y } = bounds
    const place = scaled(
      { x: x ?? 0, y: y ?? 0, width: bounds.width, height: bounds.height },
      this.#client.scale,
    )
    await this.#writeSizeHints(x !== undefined && y !== undefined)
    await this.#writeInitialState(maximised)
    const [changeWidth, changeHeight] = [4, 8]
    this.#connection.send(
      opcode.configureWindow,
      0,
      words(this.id, changeWidth | changeHeight, place.width, place.height),
    )
    this.#revealed = true
    const shown = this.#nextMap()
    this.#connection.send(
      opcode.reparentWindow,
      0,
      words(this.id, this.#connection.root),
      halves(place.x, place.y),
    )
    // If the window manager had shown the window before it was hidden, it has unmapped it.
    this.#connection.send(opcode.mapWindow, 0, words(this.id))
    await shown
    // If the browser has only just opened its window, it has overwritten this state.
    if (this.#above) this.#changeState(true, '_NET_WM_STATE_ABOVE')
    if (this.#modal) this.#changeState(true, '_NET_WM_STATE_MODAL')
    if (maximised) this.#changeState(true, '_NET_WM_STATE_MAXIMIZED_HORZ', '_NET_WM_STATE_MAXIMIZED_VERT')
    this.#reporting = false
    void this.#report()
  }

  /** Waits for the window manager to show the window, which takes a moment. */
  #nextMap(): Promise<void> {
    return new Promise(resolve => {
      const release = this.#connection.hold()
      const finish = () => {
        clearTimeout(timer)
        stop()
        release()
        resolve()
      }
      const timer = setTimeout(finish, MAP_TIMEOUT_MS)
      const stop = this.#connection.onEvent((type, event) => {
        if (type === eventType.map && event.readUInt32LE(8) === this.id) finish()
      })
    })
  }

  setFrameless(): void {
    this.#frameless = true
    const [changesDecorations, none] = [2, 0]
    this.#connection.setNumbers(this.id, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', [
      changesDecorations,
      0,
      none,
      0,
      0,
    ])
  }

  setMinimumSize(width: number, height: number): void {
    this.#minimum = { width, height }
    void this.#writeSizeHints()
  }

  setTitle(title: string): void {
    this.#title = title
    this.#connection.setText(this.id, '_NET_WM_NAME', title)
  }

  setAbove(value: boolean): void {
    this.#above = value
    if (this.#revealed) this.#changeState(value, '_NET_WM_STATE_ABOVE')
  }

  setBackground(colour: string): void {
    const rgb = Number.parseInt(colour.slice(1, 7), 16)
    if (Number.isNaN(rgb)) return
    const [backgroundPixel, opaque] = [2, 0xff000000]
    this.#connection.send(
      opcode.changeWindowAttributes,
      0,
      words(this.id, backgroundPixel, (opaque | rgb) >>> 0),
    )
  }

  setTransientFor(ownerId: number): void {
    this.#modal = true
    this.#connection.setNumbers(this.id, 'WM_TRANSIENT_FOR', 'WINDOW', [ownerId])
    if (this.#revealed) this.#changeState(true, '_NET_WM_STATE_MODAL')
  }

  onConfigure(listener: (bounds: Rectangle) => void): Unsubscribe {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  raise(): void {
    // The request claims to come from a task bar. A program's own request would only make its entry blink.
    const fromTaskBar = 2
    this.#connection.tellManager(this.id, '_NET_ACTIVE_WINDOW', [fromTaskBar])
    const [changeStacking, above] = [64, 0]
    this.#connection.send(opcode.configureWindow, 0, words(this.id, changeStacking, above))
  }

  #changeState(value: boolean, state: AtomName, second?: AtomName): void {
    const fromProgram = 1
    this.#connection.tellManager(this.id, '_NET_WM_STATE', [
      value ? 1 : 0,
      this.#connection.atom(state),
      second ? this.#connection.atom(second) : 0,
      fromProgram,
    ])
  }

  /** Written before the window first appears, because the window manager reads it only then. */
  async #writeInitialState(maximised: boolean): Promise<void> {
    const states = new Set(await this.#connection.numbers(this.id, '_NET_WM_STATE'))
    const set = (state: AtomName, value: boolean) =>
      value ? states.add(this.#connection.atom(state)) : states.delete(this.#connection.atom(state))
    set('_NET_WM_STATE_ABOVE', this.#above)
    set('_NET_WM_STATE_MODAL', this.#modal)
    set('_NET_WM_STATE_MAXIMIZED_HORZ', maximised)
    set('_NET_WM_STATE_MAXIMIZED_VERT', maximised)
    this.#connection.setNumbers(this.id, '_NET_WM_STATE', 'ATOM', [...states])
  }

  async #writeSizeHints(keepsPlace?: boolean): Promise<void> {
    const hints = await this.#connection.numbers(this.id, 'WM_NORMAL_HINTS')
    const next = Array.from({ length: sizeHints.length }, (_, i) => hints[i] ?? 0)
    const place = sizeHints.userPosition | sizeHints.programPosition
    let [flags = 0] = next
    if (keepsPlace !== undefined) flags = keepsPlace ? flags | place : flags & ~place
    if (this.#minimum.width > 0) {
      flags |= sizeHints.minimumSize
      next[sizeHints.minWidth] = Math.round(this.#minimum.width)
      next[sizeHints.minHeight] = Math.round(this.#minimum.height)
    }
    next[0] = flags
    if (next.some((value, i) => value !== hints[i])) {
      this.#connection.setNumbers(this.id, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', next)
    }
  }

  #onEvent(type: number, event: Buffer): void {
    if (type === eventType.property) {
      if (event.readUInt32LE(4) === this.id) void this.#onProperty(event.readUInt32LE(8))
    } else if (event.readUInt32LE(8) !== this.id) {
      return
    } else if (type === eventType.destroy) {
      this.#stopEvents()
      this.#listeners.clear()
    } else if (type === eventType.configure || type === eventType.map || type === eventType.unmap) {
      void this.#report()
    }
  }

  async #onProperty(property: number): Promise<void> {
    const connection = this.#connection
    if (property === connection.atom('_NET_WM_STATE') || property === connection.atom('WM_STATE')) {
      await this.#report()
    }
    // The browser sometimes overwrites its hints, for example when the system's theme changes.
    if (property === connection.atom('WM_NORMAL_HINTS')) await this.#writeSizeHints()
    if (property === connection.atom('_NET_WM_NAME') && this.#title !== undefined) {
      const [title = ''] = await connection.texts(this.id, '_NET_WM_NAME')
      if (Buffer.from(title, 'latin1').toString() !== this.#title) this.setTitle(this.#title)
    }
    if (property === connection.atom('_MOTIF_WM_HINTS') && this.#frameless) {
      const [, , decorations] = await connection.numbers(this.id, '_MOTIF_WM_HINTS')
      if (decorations !== 0) this.setFrameless()
    }
  }

  /** Changes that arrive while the bounds are being read are reported together. */
  async #report(): Promise<void> {
    if (this.#listeners.size === 0) return
    this.#changedMeanwhile = true
    if (this.#reporting) return
    this.#reporting = true
    while (this.#changedMeanwhile) {
      this.#changedMeanwhile = false
      const bounds = await this.#client.geometry(this.id)
      if (!bounds) break
      for (const listener of [...this.#listeners]) listener(scaled(bounds, 1 / this.#client.scale))
    }
    this.#reporting = false
  }
}

function scaled(rectangle: Rectangle, factor: number): Rectangle {
  return {
    x: Math.round(rectangle.x * factor),
    y: Math.round(rectangle.y * factor),
    width: Math.round(rectangle.width * factor),
    height: Math.round(rectangle.height * factor),
  }
}

function overlap(a: Rectangle, b: Rectangle): Rectangle | undefined {
  const x = Math.max(a.x, b.x)
  const y = Math.max(a.y, b.y)
  const width = Math.min(a.x + a.width, b.x + b.width) - x
  const height = Math.min(a.y + a.height, b.y + b.height) - y
  return width > 0 && height > 0 ? { x, y, width, height } : undefined
}
