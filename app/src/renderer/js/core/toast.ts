import type { ToastAction as PushedAction, ToastKind } from '../../../shared/records/shell.js'
import { arrange, el, esc, icon, uniqueId, whenReleased } from './dom.js'
import { playNote } from './sound.js'

export interface ToastAction extends PushedAction {
  /** Exactly true leaves the toast open after a click. */
  keepOpen?: boolean
}

export interface ToastOptions {
  kind?: ToastKind
  /** A new toast replaces the one with the same id. */
  id?: string
  /** Plain text. */
  title?: string
  /** Markup: text from anywhere else goes through `esc` first. */
  message?: string
  icon?: string
  /** How long the toast stays, in ms. 0 keeps it until the player dismisses it. */
  life?: number | null
  /** Nobody has asked for it, so it stays away while toasts are switched off. Answers to the player appear. */
  isNews?: boolean
  shake?: boolean
  celebrate?: boolean
  actions?: readonly ToastAction[]
  /** Anything else is for the action handler, which receives the whole record. */
  [detail: string]: unknown
}

export interface ToastHandle {
  readonly id: string
  readonly node: HTMLElement | null
  dismiss(): void
  pause(): void
  resume(): void
  /** Changes lines that the toast already has; as in `show`, the title is text and the message markup. */
  update(lines: { title?: string; message?: string }): void
}

export type ToastActionHandler = (action: ToastAction, toast: ToastOptions) => unknown

/** Icon and lifetime in ms of every kind. */
const DEFAULTS: Readonly<Record<ToastKind, { icon: string; life: number }>> = {
  info: { icon: 'info', life: 3200 },
  success: { icon: 'check', life: 3000 },
  warn: { icon: 'alert', life: 5000 },
  error: { icon: 'alert', life: 8000 },
  badge: { icon: 'trophy', life: 7000 },
  progress: { icon: 'download', life: 0 },
}

/** Read out by screen readers, for kinds that are only visible from the icon. */
const SPOKEN: Partial<Record<ToastKind, string>> = { warn: 'Warning', error: 'Error', badge: 'New badge' }

const MAX_VISIBLE = 4
const GAP = 8 // px between two toasts
const LEAVE_TIME = 260 // ms
const SHORTEST_REST = 400 // ms that a toast stays after the pointer has left it

/** Toasts on screen that are not leaving yet, oldest first. */
const live = new Map<string, ToastHandle>()
/** Elements of all toasts, including those that are leaving. */
const nodes = new Set<HTMLElement>()
let container: HTMLElement | null = null
let enabled = true
let audible = false
let onAction: ToastActionHandler | null = null

export function init(
  options: {
    container?: HTMLElement | null
    enabled?: boolean
    actionHandler?: ToastActionHandler | null
  } = {},
): { destroy: () => void } {
  container = options.container ?? document.getElementById('toasts')
  enabled = options.enabled ?? true
  onAction = options.actionHandler ?? null
  return { destroy: clear }
}

export function setEnabled(flag: unknown): void {
  enabled = flag !== false
}

export function isEnabled(): boolean {
  return enabled
}

/** Switches the sound of new toasts on or off. */
export function setSounds(wanted: boolean): void {
  audible = wanted
}

export function show(options: ToastOptions = {}): ToastHandle {
  const kind = options.kind ?? 'info'
  const defaults = Object.hasOwn(DEFAULTS, kind) ? DEFAULTS[kind] : DEFAULTS.info
  const id = options.id || uniqueId('toast')
  const life = options.life ?? defaults.life
  if (!enabled && options.isNews) return silentHandle(id)
  live.get(id)?.dismiss()

  const titleId = uniqueId('toast-title')
  const title = options.title ? el('div', { class: 'toast__title', id: titleId, text: options.title }) : null
  const message = options.message ? el('div', { class: 'toast__message', html: options.message }) : null
  const close = el(
    'button',
    { type: 'button', class: 'toast__close', 'aria-label': 'Dismiss', 'aria-describedby': titleId },
    icon('close'),
  )
  const node = el(
    'div',
    { class: 'toast', dataset: { kind, id, celebrate: options.celebrate ? true : null } },
    [
      el('span', { class: 'toast__icon' }, kindIcon(kind, options.icon || defaults.icon)),
      el('div', { class: 'toast__body' }, [title, message, actionRow(options, () => handle.dismiss())]),
      close,
      life > 0 && el('span', { class: 'toast__timer', style: { '--toast-life': `${life}ms` } }),
    ],
  )
  if (options.shake) {
    node.style.animation = 'toast-in var(--dur-3) var(--ease-glide), shake 420ms var(--ease-out) var(--dur-3)'
  }

  let timer: ReturnType<typeof setTimeout> | null = null
  /** Where the focus was before it came here. */
  let cameFrom: EventTarget | null = null
  let remaining = life
  let startedAt = 0
  let leaving = false

  const countDown = (time: number): void => {
    startedAt = Date.now()
    timer = setTimeout(() => handle.dismiss(), time)
  }
  const stopCounting = (): void => {
    if (timer !== null) clearTimeout(timer)
    timer = null
  }
  const handle: ToastHandle = {
    id,
    node,
    dismiss() {
      if (leaving) return
      leaving = true
      stopCounting()
      node.dataset.leaving = 'true'
      live.delete(id)
      if (node.contains(document.activeElement)) {
        if (cameFrom instanceof HTMLElement && cameFrom.isConnected) cameFrom.focus({ preventScroll: true })
        else [...live.values()].at(-1)?.node?.querySelector<HTMLElement>('.toast__close')?.focus()
      }
      setTimeout(() => {
        nodes.delete(node)
        place()
      }, LEAVE_TIME)
    },
    pause() {
      if (timer === null) return
      stopCounting()
      remaining -= Date.now() - startedAt
    },
    resume() {
      if (life > 0 && !leaving && timer === null) countDown(Math.max(remaining, SHORTEST_REST))
    },
    update(lines) {
      if (title && lines.title) title.textContent = lines.title
      if (message && lines.message) message.innerHTML = lines.message
      if (leaving) return
      // The others make room first: without this one, long work would look finished.
      live.delete(id)
      live.set(id, handle)
    },
  }

  close.addEventListener('click', () => handle.dismiss())
  node.addEventListener('pointerenter', () => handle.pause())
  node.addEventListener('pointerleave', () => handle.resume())
  // Players who use the keyboard need the time as well.
  node.addEventListener('focusin', ({ relatedTarget }) => {
    if (!(relatedTarget instanceof Node && node.contains(relatedTarget))) cameFrom = relatedTarget
    handle.pause()
  })
  node.addEventListener('focusout', () => handle.resume())
  if (audible && options.silent !== true) playNote()
  if (life > 0) countDown(life)
  for (const other of leastWanted().slice(0, Math.max(0, live.size - MAX_VISIBLE + 1))) other.dismiss()
  live.set(id, handle)
  nodes.add(node)
  place()
  return handle
}

export function success(title: string, message?: string, options: ToastOptions = {}): ToastHandle {
  return show({ kind: 'success', title, message, ...options })
}

export function info(title: string, message?: string, options: ToastOptions = {}): ToastHandle {
  return show({ kind: 'info', title, message, ...options })
}

export function warn(title: string, message?: string, options: ToastOptions = {}): ToastHandle {
  return show({ kind: 'warn', title, message, ...options })
}

/** Unlike elsewhere, `message` is plain text, since error texts come from anywhere. */
export function error(title: string, message?: string, options: ToastOptions = {}): ToastHandle {
  return show({ kind: 'error', title, message: esc(message), ...options })
}

/** Runs the action of a toast's button. */
export function act(action: ToastAction, options: ToastOptions = {}): void {
  onAction?.(action, options)
}

export function clear(): void {
  for (const handle of [...live.values()]) handle.dismiss()
}

/** Number of toasts on screen, without those that are leaving. */
export function count(): number {
  return live.size
}

/** An icon with a spoken label, where the text beside it doesn't say what kind of message it is. */
export function kindIcon(kind: ToastKind, name: string): SVGSVGElement {
  const picture = icon(name)
  const word = SPOKEN[kind]
  if (!word) return picture
  picture.removeAttribute('aria-hidden')
  picture.setAttribute('role', 'img')
  picture.setAttribute('aria-label', word)
  return picture
}

function actionRow(options: ToastOptions, dismiss: () => void): HTMLElement | null {
  const { actions = [] } = options
  if (actions.length === 0) return null
  return el(
    'div',
    { class: 'toast__actions' },
    actions.map(action =>
      el(
        'button',
        {
          type: 'button',
          class: 'btn btn--sm',
          onClick: event => {
            event.stopPropagation()
            // First, so that a dialog which the action opens knows where the focus was.
            if (action.keepOpen !== true) dismiss()
            act(action, options)
          },
        },
        el('span', { text: action.label ?? action.id }),
      ),
    ),
  )
}

/** Places the toasts, unless the player is pressing one of them. */
function place(): void {
  const into = container
  if (!into) return
  whenReleased(into, () => {
    arrange(into, [...nodes])
    makeRoom(into)
  })
}

/** The order in which toasts make room for others: the oldest first, but warnings last. */
function leastWanted(): ToastHandle[] {
  const isWarning = ({ node }: ToastHandle) => /^(warn|error)$/.test(node?.dataset.kind ?? '')
  return [...live.values()].sort((one, other) => Number(isWarning(one)) - Number(isWarning(other)))
}

/** Four long messages may not fit, so others go until the newest is completely visible. */
function makeRoom(container: HTMLElement): void {
  const room = Number.parseFloat(getComputedStyle(container).maxHeight)
  const newest = [...live.values()].at(-1)
  let height = [...live.values()].reduce((sum, { node }) => sum + (node?.offsetHeight ?? 0) + GAP, -GAP)
  for (const handle of leastWanted()) {
    if (!(height > room)) return
    if (handle === newest) continue
    const { node, dismiss } = handle
    height -= (node?.offsetHeight ?? 0) + GAP
    dismiss()
  }
}

function silentHandle(id: string): ToastHandle {
  const nothing = (): void => {}
  return { id, node: null, dismiss: nothing, pause: nothing, resume: nothing, update: nothing }
}
