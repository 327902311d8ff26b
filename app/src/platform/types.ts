/**
 * The public types of the desktop layer. No code outside this folder knows which program draws the page, so
 * the engine can be replaced as long as these types and the functions of `index.ts` stay the same.
 */

export interface Rectangle {
  x: number
  y: number
  width: number
  height: number
}

export interface Display {
  id: string
  bounds: Rectangle
  /** The screen without task bars and docks. */
  workArea: Rectangle
  scaleFactor: number
  primary: boolean
}

export type Unsubscribe = () => void

export interface Versions {
  /** Name of the desktop layer itself. */
  shell: string
  /** The engine that draws the page; empty until it has started. */
  engine: string
  /** The runtime of the back end. */
  runtime: string
}

export interface WindowOptions {
  title: string
  width: number
  height: number
  /** Without a position, the window opens in the middle of the first screen. */
  x?: number
  y?: number
  /** On smaller screens, the window may be as small as the screen. */
  minWidth: number
  minHeight: number
  backgroundColour: string
  page: PageOptions
}

export interface PageOptions {
  /**
   * File of the bridge, a compiled ES module without imports. Its export `createBridge` gets a `BridgeShell`
   * and returns the object that the page sees. It runs before the page's own scripts, and only in the main
   * frame of the application's own origin.
   */
  bridgeFile: string
  /** Name of the global with which the page finds the bridge. */
  bridgeGlobal: string
  /** The application's own address, without a trailing slash. */
  origin: string
  /** Whether the browser's own keys open them. */
  developerTools: boolean
}

/** What the bridge gets inside the page. Defined here, so that both sides use the same type. */
export interface BridgeShell {
  invoke(channel: string, args: unknown[]): Promise<unknown>
  /** Calls `listener` with the payload of every message on the channel. */
  on(channel: string, listener: (payload: unknown) => void): void
  off(channel: string, listener: (payload: unknown) => void): void
  getPathForFile(file: unknown): string | undefined
  platform: string
  arch: string
  versions: Versions
}

export interface WindowEvents {
  /** The page has been drawn for the first time, so the window can be shown. */
  ready: []
  resize: []
  move: []
  maximise: []
  unmaximise: []
  minimise: []
  restore: []
  /**
   * The player is closing the window with the system's button, key or menu. Call `cancel` before returning to
   * keep it open. `close()` doesn't emit this.
   */
  closing: [attempt: { cancel(): void }]
  /** The window couldn't open. `closed` follows. */
  failed: [error: unknown]
  /** The browser can't draw it. Another one does after a restart of the program; `closed` follows. */
  refused: [reason: string]
  /**
   * The browser has crashed. `closed` follows. If a listener opens a new window, the program keeps running.
   */
  crashed: [reason: string]
  closed: []
}

export interface PageEvents {
  console: [message: ConsoleMessage]
  /** A document or other file of the page couldn't be loaded. */
  loadFailed: [failure: { url: string; reason: string }]
  /** The page's process has crashed. `reload` starts it again. */
  gone: [reason: string]
  /** The page tried to do something that it may not do. */
  navigationRefused: [url: string]
  windowRefused: [url: string]
  downloadRefused: [name: string]
  permissionRefused: [name: string]
}

export interface ConsoleMessage {
  level: 'debug' | 'info' | 'warn' | 'error'
  text: string
  url: string
  line: number
}

/** A window. Values read right after a change are the new ones. */
export interface DesktopWindow {
  readonly id: number
  readonly page: Page
  isDestroyed(): boolean
  isVisible(): boolean
  isMaximised(): boolean
  isMinimised(): boolean
  isAlwaysOnTop(): boolean
  bounds(): Rectangle
  /** Position and size while the window isn't maximised. */
  normalBounds(): Rectangle
  setBounds(bounds: Rectangle): void
  setAlwaysOnTop(value: boolean): void
  show(): void
  focus(): void
  minimise(): void
  maximise(): void
  unmaximise(): void
  /** Restores a minimised window. */
  restore(): void
  close(): void
  on<K extends keyof WindowEvents>(event: K, listener: (...args: WindowEvents[K]) => void): Unsubscribe
}

export interface Page {
  /** Loads a document with an `app://` address. */
  load(url: string): Promise<void>
  reload(): void
  url(): string
  /** Sends a message to the page. Messages arrive in order. Throws if the payload can't be sent. */
  send(channel: string, payload: unknown): void
  setZoom(factor: number): void
  zoom(): number
  /** Runs a script as if the player had clicked something, and waits for its promise. */
  evaluate(script: string): Promise<unknown>
  openDeveloperTools(): Promise<void>
  inspect(): Inspector
  capture(options?: CaptureOptions): Promise<Capture>
  on<K extends keyof PageEvents>(event: K, listener: (...args: PageEvents[K]) => void): Unsubscribe
}

/** The engine's own debugging protocol, only for the diagnostic modes. */
export interface Inspector {
  attach(): Promise<void>
  send(method: string, params?: Record<string, unknown>): Promise<unknown>
  on(method: string, listener: (params: unknown) => void): Unsubscribe
  detach(): Promise<void>
}

export interface CaptureOptions {
  clip?: Rectangle
  /** Scale of the picture: 0.5 halves its width and height. */
  scale?: number
  /** Time limit, because a minimised window may never answer. By default 5000 ms. */
  timeoutMs?: number
}

export interface Capture {
  width: number
  height: number
  png: Uint8Array
  /** Raw pixels, with four bytes each: red, green, blue and alpha. */
  pixels(): Uint8Array
}

/** The frame that sent a request. Its `url` is an `app://` address. */
export interface SenderFrame {
  url: string
  parent: SenderFrame | null
}

export interface RequestEvent {
  frame: SenderFrame | null
  page: Page | null
}

export type RequestHandler = (event: RequestEvent, ...args: unknown[]) => unknown

export interface SchemeRequest {
  method: string
  /** The address as written by the page: `app://host/path?query`. */
  url: string
}

export interface SchemeResponse {
  status: number
  headers: Record<string, string>
  body: Uint8Array | string
}

export interface FileFilter {
  name: string
  /** Without dots, as in `['png', 'jpg']`. */
  extensions: string[]
}

export interface OpenDialogOptions {
  title: string
  defaultPath?: string
  filters?: FileFilter[]
}

export interface SaveDialogOptions extends OpenDialogOptions {
  /** Suggested file name. */
  defaultName?: string
}

export interface SecondWindowOptions {
  parent: DesktopWindow | null
  title: string
  width: number
  height: number
  minWidth: number
  minHeight: number
  backgroundColour: string
  /**
   * Name of the web session. A window gets the cookies of the last one with the same name. They are deleted
   * on exit.
   */
  session?: string
}

export interface SecondWindowEvents {
  /** The window is there, still empty. Without this event before `closed`, it couldn't open. */
  opened: []
  /**
   * The page is about to load a new address, including redirects and other schemes. Call `cancel` before
   * returning to prevent it.
   */
  willNavigate: [navigation: { url: string; cancel(): void }]
  loaded: [url: string]
  loadFailed: [failure: { url: string; reason: string }]
  closed: []
}

/** A small window above its owner, with its own web session and no bridge. */
export interface SecondWindow {
  load(url: string): Promise<void>
  close(): void
  isDestroyed(): boolean
  on<K extends keyof SecondWindowEvents>(
    event: K,
    listener: (...args: SecondWindowEvents[K]) => void,
  ): Unsubscribe
}
