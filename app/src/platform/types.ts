/**
 * What the desktop layer offers, in plain words. Nothing outside this folder knows which program draws
 * the page; whoever replaces the engine keeps these types and the functions of `index.ts`.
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
  /** The desktop layer itself. */
  shell: string
  /** The engine that draws the page; empty until it has started. */
  engine: string
  /** The back end's own runtime. */
  runtime: string
}

export interface WindowOptions {
  title: string
  width: number
  height: number
  /** Absent: in the middle of the first screen. */
  x?: number
  y?: number
  /** On a screen with less room, that room is the smallest size. */
  minWidth: number
  minHeight: number
  backgroundColour: string
  page: PageOptions
}

export interface PageOptions {
  /**
   * File of the bridge: a compiled ES module without imports whose export `createBridge` receives a
   * `BridgeShell` and returns the object the page sees. It runs before any script of the page, only in
   * the top frame of the application's own origin.
   */
  bridgeFile: string
  /** Name of the global under which the page finds the bridge. */
  bridgeGlobal: string
  /** The address that counts as the application's own, without a trailing slash. */
  origin: string
  developerTools: boolean
}

/** What the bridge module is given inside the page. Defined here so that both sides compile against it. */
export interface BridgeShell {
  invoke(channel: string, args: unknown[]): Promise<unknown>
  /** `listener` gets the payload of each message pushed on the channel. */
  on(channel: string, listener: (payload: unknown) => void): void
  off(channel: string, listener: (payload: unknown) => void): void
  getPathForFile(file: unknown): string | undefined
  platform: string
  arch: string
  versions: Versions
}

export interface WindowEvents {
  /** The page has been laid out once: showing the window now shows it finished. */
  ready: []
  resize: []
  move: []
  maximise: []
  unmaximise: []
  minimise: []
  restore: []
  /**
   * The system's own button, key or menu closes the window. Call `cancel` before returning to keep it open.
   * `close()` doesn't ask.
   */
  closing: [attempt: { cancel(): void }]
  /** It could not be opened at all; `closed` follows. */
  failed: [error: unknown]
  /** The browser can't draw it. Another one does after a restart of the program; `closed` follows. */
  refused: [reason: string]
  /** What drew the window has died; `closed` follows. Opening another window here keeps the program going. */
  crashed: [reason: string]
  closed: []
}

export interface PageEvents {
  console: [message: ConsoleMessage]
  /** A request or a document of the page could not be loaded. */
  loadFailed: [failure: { url: string; reason: string }]
  /** The page's process died; `reload` brings it back. */
  gone: [reason: string]
  /** Things the page tried and was refused. */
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

/** Every state read straight after a change gives the new state. */
export interface DesktopWindow {
  readonly id: number
  readonly page: Page
  isDestroyed(): boolean
  isVisible(): boolean
  isMaximised(): boolean
  isMinimised(): boolean
  isAlwaysOnTop(): boolean
  bounds(): Rectangle
  /** Place and size when not maximised. */
  normalBounds(): Rectangle
  setBounds(bounds: Rectangle): void
  setAlwaysOnTop(value: boolean): void
  show(): void
  focus(): void
  minimise(): void
  maximise(): void
  unmaximise(): void
  /** Back from minimised. */
  restore(): void
  close(): void
  on<K extends keyof WindowEvents>(event: K, listener: (...args: WindowEvents[K]) => void): Unsubscribe
}

export interface Page {
  /** `app://` address of the document. */
  load(url: string): Promise<void>
  reload(): void
  url(): string
  /** Hands one message to the page; throws when the payload can't cross. Order is kept. */
  send(channel: string, payload: unknown): void
  setZoom(factor: number): void
  zoom(): number
  /** Runs a script as if the user had pressed something, and awaits its promise. */
  evaluate(script: string): Promise<unknown>
  openDeveloperTools(): void
  inspect(): Inspector
  capture(options?: CaptureOptions): Promise<Capture>
  on<K extends keyof PageEvents>(event: K, listener: (...args: PageEvents[K]) => void): Unsubscribe
}

/** The engine's own inspection protocol, for the diagnostic modes only. */
export interface Inspector {
  attach(): Promise<void>
  send(method: string, params?: Record<string, unknown>): Promise<unknown>
  on(method: string, listener: (params: unknown) => void): Unsubscribe
  detach(): Promise<void>
}

export interface CaptureOptions {
  clip?: Rectangle
  /** 0.5 halves both sides. */
  scale?: number
  /** Ends a capture that never answers, as of a minimised window; default 5000 ms. */
  timeoutMs?: number
}

export interface Capture {
  width: number
  height: number
  png: Uint8Array
  /** Raw pixels, four bytes each: red, green, blue, alpha. */
  pixels(): Uint8Array
}

/** A frame that sent a request. `url` uses `app://` addresses. */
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
  /** The address as the page wrote it, `app://host/path?query`. */
  url: string
}

export interface SchemeResponse {
  status: number
  headers: Record<string, string>
  body: Uint8Array | string
}

export interface FileFilter {
  name: string
  /** Without dots: `['png', 'jpg']`. */
  extensions: string[]
}

export interface OpenDialogOptions {
  title: string
  defaultPath?: string
  filters?: FileFilter[]
}

export interface SaveDialogOptions extends OpenDialogOptions {
  /** Name proposed in the dialog. */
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
  /** A window finds the cookies that the one before it of this name has left. They end with the program. */
  session?: string
}

export interface SecondWindowEvents {
  /**
   * A top-level address is about to be loaded, redirects and custom schemes included. Call `cancel`
   * before returning to stop it.
   */
  willNavigate: [navigation: { url: string; cancel(): void }]
  loaded: [url: string]
  loadFailed: [failure: { url: string; reason: string }]
  closed: []
}

/** A small window above its owner, with a web session of its own and no bridge. */
export interface SecondWindow {
  load(url: string): Promise<void>
  close(): void
  isDestroyed(): boolean
  on<K extends keyof SecondWindowEvents>(
    event: K,
    listener: (...args: SecondWindowEvents[K]) => void,
  ): Unsubscribe
}
