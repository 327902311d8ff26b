/** Types of what pages, dialogs and parts of the window receive and return. */
import type { BridgeEnvironment } from '../../../preload/bridge.js'
import type { InstanceView } from '../../../shared/records/instances.js'
import type { LogAnalysis } from '../../../shared/records/logs.js'
import type { FlagNotice } from '../../../shared/records/mods.js'
import type { ServerEntry } from '../../../shared/records/servers.js'
import type { PageId, ToastPayload } from '../../../shared/records/shell.js'
import type { progress } from '../components/widgets/index.js'
import type { esc } from '../core/dom.js'
import type { BridgeApi } from '../core/ipc.js'
import type { Store } from '../core/store.js'
import type * as toast from '../core/toast.js'
import type { ClientState, NotificationInput, patch, setSetting, settings } from './state.js'

export type { PageId }

/** Passed to every page, dialog and part of the window. */
export interface Context {
  /** Ready before anything is mounted. */
  readonly api: BridgeApi
  readonly store: Store<ClientState>
  readonly settings: typeof settings
  readonly setSetting: typeof setSetting
  readonly patch: typeof patch
  readonly env: Partial<BridgeEnvironment>
  readonly getPathForFile: (file: File) => string | null
  readonly go: Router['go']
  readonly ui: UiFacade
  readonly toast: typeof toast
  readonly router: Router
  /** Shows on the splash what the start-up is doing. */
  readonly status: (text: string) => void
}

// ---------------------------------------------------------------- pages

/** Parameters that a page opens with, such as `{ section: 'java' }`. */
export type PageParams = Readonly<Record<string, unknown>>

export interface PageDescriptor {
  id: PageId
  /** The short name for lists. */
  label: string
  /** Name of an icon in the sprite. */
  icon: string
  title: string
  /** Search words that find the page, separated by spaces. */
  keywords: string
  /**
   * Builds the page inside the host: its children are the page's panels. It should not wait for the back
   * end; what takes time is filled in when it arrives.
   */
  mount(host: HTMLElement, context: PageContext): PageView | Promise<PageView>
  /** Exactly true keeps the page out of the navigation. */
  navHidden?: boolean
}

export interface PageContext extends Context {
  readonly page: PageId
  readonly params: PageParams
}

export interface PageView {
  /** Called once when the page is left: ends every subscription, timer and listener that `mount` began. */
  destroy?(): void
}

export interface ActivePage {
  readonly id: PageId
  readonly page: PageDescriptor
  readonly node: HTMLElement
  /** Null until the page has been built. */
  view: PageView | null
  params: PageParams
}

export interface NavigateOptions {
  /** Which way the pages move. By default it follows the order of the navigation. */
  dir?: 'forward' | 'back'
  /** Exactly false starts at the top, not where the page was last left. */
  keepScroll?: boolean
  /** Leaves the open dialogs above the page. By default they close, since they would hide it. */
  keepDialogs?: boolean
}

/** The functions of `router.ts` that pages and dialogs use. */
export interface Router {
  go(id: PageId, params?: PageParams, options?: NavigateOptions): Promise<ActivePage | null>
  currentId(): PageId | null
  setParams(id: PageId, params?: PageParams, options?: { replace?: boolean }): PageParams | null
}

// ---------------------------------------------------------------- parts of the window

/** What a part of the window returns when it is mounted. */
export interface ComponentHandle {
  destroy(): void
}

export interface CommandPalette {
  /** Opens the palette with a query; an open one only takes the focus. */
  show(query?: string): unknown
  openWith(query: string): unknown
  close(): void
  toggle(): void
  isOpen(): boolean
}

// ---------------------------------------------------------------- facade

/**
 * Dialogs that any page may open. Each promise settles when the dialog has closed and never rejects for a
 * failed request.
 */
export interface Dialogs {
  signIn(): Promise<void>
  /** Signs out the active account if no id is given. */
  signOut(id?: string): Promise<void>
  accountSwitcher(): Promise<void>
  /** Changes the active account's skin if no id is given. */
  skinChanger(id?: string): Promise<void>
  instanceCreator(): Promise<void>
  instanceManager(instance: InstanceView): Promise<void>
  instanceDelete(instance: InstanceView): Promise<void>
  versionPicker(target?: { instance?: InstanceView | null }): Promise<void>
  /**
   * Starts the game, or stops the one that runs. Set `searchRound` if the player knows that a search for a broken mod
   * has switched off some mods.
   */
  togglePlay(target?: { instance?: InstanceView | null; searchRound?: boolean }): Promise<void>
  quickConnect(server: ServerEntry): Promise<void>
  checkFiles(instance?: InstanceView | null): Promise<void>
  /** Shows why the game crashed and what to try. */
  crashReport(analysis: LogAnalysis): Promise<void>
  flagSummary(flags?: readonly FlagNotice[]): void
  discordPanel(): Promise<void>
  about(): Promise<void>
}

export interface UiFacade extends Dialogs {
  readonly palette: CommandPalette
  readonly notifications: {
    /** Opens the tray under the anchor, or closes the open one. */
    toggle(anchor: HTMLElement): void
    close(): void
    push(item: NotificationInput): void
  }
  onPageChanged(id: PageId): void
  onSignedIn(): void
  /** Keeps a pushed toast in the notification centre. */
  notifyDurable(toast: ToastPayload): void
  refreshPage(): void
  /** Focuses the page's search field. If there is none, it opens the palette and returns false. */
  focusSearch(): boolean
  /** Closes the topmost menu, palette, tray or dialogs. False when nothing was open. */
  closeTopLayer(): boolean
  readonly toast: typeof toast
  readonly esc: typeof esc
  readonly progress: typeof progress
  readonly settings: typeof settings
}
