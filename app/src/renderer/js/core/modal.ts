import { confirmOnEnter } from './confirm-on-enter.js'
import * as contextMenu from './contextmenu.js'
import { el, heirOf, icon, messageOf, uniqueId } from './dom.js'
import * as toast from './toast.js'
import * as tooltip from './tooltip.js'

export type CloseReason = 'confirm' | 'cancel' | 'close' | 'backdrop' | 'escape' | 'all'

export interface ModalHandle<T = unknown> {
  readonly node: HTMLElement
  readonly dismissible: boolean | undefined
  /**
   * `confirm` settles the dialog's promise with the value, or true. Every other reason settles it with null, unless
   * the dialog's work is already being done: then its result counts.
   */
  close(reason: CloseReason, value?: T): void
}

export interface ModalAction<T = unknown> {
  label?: string
  icon?: string
  tone?: 'primary' | 'danger' | 'ghost' | 'quiet'
  /** The dialog stays open unless this closes it. */
  onClick?: (dialog: ModalHandle<T>) => unknown
}

export interface ModalOptions<T = unknown> {
  /** Tells dialogs apart for scripts and style sheets, as `data-dialog` on the card. */
  name?: string
  /** Plain text. */
  title?: string
  icon?: string | Node | null
  /** Markup, with a line for each paragraph: text from anywhere else goes through `esc` first. */
  message?: string
  body?: Node | null
  width?: 'wide' | 'standard'
  /** If false, only a button in the dialog or `closeAll` closes it. */
  dismissible?: boolean
  /** If false, there are no buttons below the body. */
  footer?: boolean
  actions?: readonly (ModalAction<T> | null | undefined | false)[]
  /** False removes the button. */
  cancelLabel?: string | false
  confirmLabel?: string
  tone?: 'primary' | 'danger'
  /** Text that the player has to type before the dialog can be confirmed. */
  requireText?: string
  /** Its result becomes the dialog's value. If it fails, the dialog stays open and shows why. */
  onConfirm?: () => T | Promise<T>
  /** The player has pressed the second button. Other ways out of the dialog don't call it. */
  onCancel?: () => unknown
}

export interface FormField {
  /** The value's key in the result. Fields without a name are only shown. */
  name?: string
  label?: string
  hint?: string
  placeholder?: string
  value?: string | boolean
  /** `textarea`, `checkbox`, or the type of a one-line input. */
  kind?: string
  control?: HTMLElement
  read?: () => unknown
}

export type FormValues = Record<string, unknown>

export interface FormOptions extends Omit<ModalOptions<FormValues>, 'body' | 'onConfirm'> {
  fields?: readonly FormField[]
  /** Returns what is wrong with the values, or nothing. */
  validate?: (values: FormValues) => string | false | null | undefined
  /** Saves the values. If this fails, the dialog stays open and shows why. */
  submit?: (values: FormValues) => unknown
}

interface OpenDialog extends ModalHandle {
  /** The element that had the focus before. */
  opener: Element | null
  /** Finds that element again when the dialog closes, or the one that has replaced it. */
  heir: (() => HTMLElement | undefined) | null
}

/** Ways in which the player closes a dialog. */
const BY_PLAYER: readonly CloseReason[] = ['cancel', 'close', 'backdrop', 'escape']
const LEAVE_TIME = 180 // ms
/**
 * A click beside a dialog that has just appeared wasn't meant for it, in ms. It may be the second half of a double
 * click, or a player who thought that the first click hadn't worked. In the dialog, the second half could agree to what
 * nobody has read.
 */
const REACTION_TIME = 500
const SHAKE_TIME = 460 // ms
const TABBABLE =
  ':is(a[href], button, input, select, textarea, summary, [tabindex], [contenteditable="true"]):not(:disabled, [tabindex="-1"], [type="hidden"])'

/** Open dialogs, the top one last. */
const stack: OpenDialog[] = []
let layer: HTMLElement | null = null
/** Number of dialogs opened so far, for unique title ids. */
let opened = 0

export function init(element?: HTMLElement | null): true {
  layer = element ?? document.getElementById('modalLayer')
  document.addEventListener('keydown', event => {
    const top = stack.at(-1)
    if (!top || event.defaultPrevented) return
    if (event.key === 'Tab') trapFocus(event, top)
    // An open menu is above the dialog, so Escape closes the menu first.
    if (event.key !== 'Escape' || top.dismissible === false || contextMenu.isOpen()) return
    event.preventDefault()
    top.close('escape')
  })
  return true
}

/**
 * Shows a dialog. Settles with its value, or true if it has none, when the player confirms, and otherwise with
 * null.
 */
export function open<T = true>(options: ModalOptions<T> = {}): Promise<T | true | null> {
  return new Promise(resolve => {
    const dismissible = options.dismissible !== false
    const danger = options.tone === 'danger'
    const titleId = `dialog-title-${++opened}`
    let shownAt = Infinity
    /** `onConfirm` hasn't finished yet. */
    let isWorking = false
    const isSeen = ({ timeStamp }: Event) => timeStamp - shownAt > REACTION_TIME
    const scrim = el('div', {
      class: 'scrim',
      onClick: event => {
        if (dismissible && isSeen(event)) dialog.close('backdrop')
      },
    })
    const body = el('div', { class: 'modal__body' }, [
      ...(options.message ? options.message.split('\n').map(html => el('p', { html })) : []),
      options.body instanceof Node ? options.body : null,
    ])
    const typed = options.requireText ? confirmationField(options.requireText) : null
    if (typed) body.append(confirmOnEnter(typed.field))
    const paragraphs = [...body.querySelectorAll(':scope > p, :scope > * > p')]
    for (const paragraph of paragraphs) paragraph.id ||= uniqueId('about')

    const card = el(
      'div',
      {
        class: options.width === 'wide' ? 'modal modal--wide' : 'modal',
        role: 'dialog',
        'aria-modal': 'true',
        'aria-labelledby': titleId,
        // The focus starts on a control, so a screen reader reads only these of everything else.
        'aria-describedby': paragraphs.map(({ id }) => id).join(' ') || null,
        tabindex: -1,
        dataset: { dialog: options.name },
      },
      [
        el('div', { class: 'modal__head' }, [
          typeof options.icon === 'string' && options.icon !== '' ? icon(options.icon) : null,
          options.icon instanceof Node ? options.icon : null,
          el('h2', { id: titleId, text: options.title ?? '' }),
          dismissible && closeButton(() => dialog.close('close')),
        ]),
        body,
      ],
    )

    const ignoreSecondHalf = (event: MouseEvent) => {
      if (event.detail < 2 || isSeen(event)) return
      event.preventDefault()
      event.stopPropagation()
    }
    card.addEventListener('click', ignoreSecondHalf, { capture: true })
    // It would also move the focus, and Enter would then press another button.
    for (const part of [card, scrim]) part.addEventListener('mousedown', ignoreSecondHalf, { capture: true })

    const opener = document.activeElement
    const dialog: OpenDialog & ModalHandle<T> = {
      node: card,
      dismissible: options.dismissible,
      opener,
      heir: heirOf(opener, opener?.closest('.modal, .page') ?? document.body),
      close(reason: CloseReason, value?: T) {
        const index = stack.indexOf(dialog)
        // What is being removed can't be kept any more, so the player has to see how that ends.
        if (index < 0 || (isWorking && danger && BY_PLAYER.includes(reason))) return
        stack.splice(index, 1)
        tooltip.hide()
        for (const part of [card, scrim]) part.dataset.leaving = 'true'
        giveFocusBack(dialog)
        // The browser keeps password fields in memory, and through this reference it would keep the whole page.
        dialog.opener = null
        dialog.heir = null
        // The backdrop still catches the second half of a double click, which would otherwise press something on
        // the page.
        card.inert = true
        setTimeout(() => {
          card.remove()
          scrim.remove()
        }, LEAVE_TIME)
        if (reason === 'confirm') resolve(value ?? true)
        else if (!isWorking) resolve(null)
      },
    }

    const confirmButton = textButton(
      options.confirmLabel || 'Done',
      danger ? 'btn btn--danger' : 'btn btn--primary',
      () => void confirmDialog(),
    )
    const cancelButton =
      dismissible && options.cancelLabel !== false
        ? textButton(options.cancelLabel || 'Cancel', 'btn', () => {
            if (!isWorking) options.onCancel?.()
            dialog.close('cancel')
          })
        : null
    if (options.footer !== false) {
      card.append(
        el('div', { class: 'modal__foot' }, [
          ...(options.actions ?? []).map(action => (action ? actionButton(action, dialog) : null)),
          el('span', { class: 'spacer' }),
          cancelButton,
          confirmButton,
        ]),
      )
    }

    stack.push(dialog)
    layer?.append(scrim, card)
    requestAnimationFrame(() => {
      // The next frame begins when this one has been drawn, which takes a while on a slow computer.
      requestAnimationFrame(now => {
        shownAt = now
      })
      const focused = document.activeElement
      if (stack.at(-1) !== dialog || (focused !== card && card.contains(focused))) return
      // Pressing Enter right away must not delete anything.
      const places = [typed?.input, danger ? cancelButton : null, tabbable(body)[0], confirmButton]
      const target = places.find(place => place?.isConnected) ?? card
      target.focus()
    })

    async function confirmDialog(): Promise<void> {
      if (isWorking) return
      if (typed && typed.input.value.trim() !== options.requireText) {
        refuse(typed)
        return
      }
      setWorking(true)
      body.querySelector('.modal__error')?.remove()
      try {
        const value = await options.onConfirm?.()
        if (stack.includes(dialog)) dialog.close('confirm', value)
        else resolve(value ?? true)
      } catch (error) {
        setWorking(false)
        const text = messageOf(error, 'That didn’t work. Try again.')
        if (!stack.includes(dialog)) {
          toast.error('That didn’t work', text)
          resolve(null)
          return
        }
        const paragraph = el('p', { class: 'modal__error', role: 'alert', text })
        body.append(paragraph)
        paragraph.scrollIntoView({ block: 'nearest' })
      }
    }

    function setWorking(on: boolean): void {
      isWorking = on
      confirmButton.dataset.busy = String(on)
      if (danger && cancelButton) cancelButton.disabled = on
    }
  })
}

/** Asks for confirmation. Returns true if the player agreed. */
export async function confirm<T>(options: ModalOptions<T> = {}): Promise<boolean> {
  return (await open<T>({ tone: 'danger', confirmLabel: 'Continue', ...options })) !== null
}

/**
 * Asks a question that both buttons answer. Resolves to null if the dialog was closed in another way, for example
 * because another page has opened: that is no answer.
 */
export async function choose(options: ModalOptions): Promise<'confirm' | 'cancel' | null> {
  let cancelled = false
  const onCancel = () => {
    cancelled = true
  }
  const value = await open({ ...options, onCancel })
  return value !== null ? 'confirm' : cancelled ? 'cancel' : null
}

/** Shows a message that the player has to see. */
export function alert<T = true>(options: ModalOptions<T> = {}): Promise<T | true | null> {
  return open<T>({ cancelLabel: 'Close', confirmLabel: 'OK', ...options, footer: true })
}

/** Asks for a few values. Returns null if the player leaves without confirming. */
export async function form(options: FormOptions = {}): Promise<FormValues | null> {
  const readers = new Map<string, () => unknown>()
  const body = confirmOnEnter(el('div', { class: 'grid' }))
  for (const field of options.fields ?? []) {
    const control = field.control ?? builtInControl(field)
    // A label passes clicks on, so it would press the first button of a control with several.
    const single = control.matches('input, textarea, select')
    const group = single ? {} : { role: 'group', 'aria-label': field.label }
    body.append(
      el(single ? 'label' : 'div', { class: 'field', ...group }, [
        field.label ? el('span', { class: 'field__label', text: field.label }) : null,
        control,
        field.hint ? el('span', { class: 'field__hint', text: field.hint }) : null,
      ]),
    )
    if (field.name) readers.set(field.name, field.read ?? (() => readControl(control)))
  }
  const values = await open<FormValues>({
    ...options,
    body,
    onConfirm: async () => {
      const values = Object.fromEntries([...readers].map(([name, read]) => [name, read()]))
      const problem = options.validate?.(values)
      if (problem) throw new Error(problem)
      await options.submit?.(values)
      return values
    },
  })
  return values === true ? {} : values
}

/** Closes every dialog, as if each had been cancelled. */
export function closeAll(): void {
  for (const dialog of [...stack]) dialog.close('all')
}

/**
 * Closes the dialogs from the top down, until one that only its own buttons may close. Returns false if none was
 * closed.
 */
export function dismissAll(): boolean {
  const before = stack.length
  for (let top = stack.at(-1); top && top.dismissible !== false; top = stack.at(-1)) top.close('all')
  return stack.length < before
}

export function isOpen(): boolean {
  return stack.length > 0
}

/** Keeps Tab inside the dialog. */
export function trapFocus(event: KeyboardEvent, dialog: ModalHandle): void {
  const focused = document.activeElement
  if (contextMenu.isOpen() && focused?.closest('.menu')) return
  const candidates = tabbable(dialog.node)
  const first = candidates[0]
  const last = candidates.at(-1)
  if (!first || !last) return
  const outside = !dialog.node.contains(focused)
  if (
    event.shiftKey ? outside || focused === first || focused === dialog.node : outside || focused === last
  ) {
    event.preventDefault()
    const target = event.shiftKey ? last : first
    target.focus()
  }
}

function tabbable(within: HTMLElement): HTMLElement[] {
  return [...within.querySelectorAll<HTMLElement>(TABBABLE)].filter(
    candidate => candidate.checkVisibility({ visibilityProperty: true }) && !candidate.closest('[inert]'),
  )
}

/** Returns the focus to where it was before the dialog, unless it has already moved on. */
function giveFocusBack({ node, opener, heir }: OpenDialog): void {
  // A dialog above this one would otherwise return the focus to an element that is gone.
  for (const other of stack) {
    if (node.contains(other.opener)) Object.assign(other, { opener, heir })
  }
  const focused = document.activeElement
  const free = !focused || focused === document.body || node.contains(focused)
  if (free) heir?.()?.focus({ preventScroll: true })
}

function textButton(label: string, classes: string, onClick: () => void): HTMLButtonElement {
  return el('button', { type: 'button', class: classes, onClick }, el('span', { text: label }))
}

function closeButton(onClick: () => void): HTMLElement {
  return el(
    'button',
    { type: 'button', class: 'btn btn--quiet btn--sm', 'aria-label': 'Close', onClick },
    icon('close'),
  )
}

function actionButton<T>(action: ModalAction<T>, dialog: ModalHandle<T>): HTMLElement | null {
  if (!action.label) return null
  const known = ['primary', 'danger', 'ghost', 'quiet'].includes(action.tone ?? '')
  return el(
    'button',
    {
      type: 'button',
      class: known ? `btn btn--${action.tone}` : 'btn',
      onClick: () => action.onClick?.(dialog),
    },
    [action.icon ? icon(action.icon) : null, el('span', { text: action.label })],
  )
}

interface ConfirmationField {
  field: HTMLElement
  input: HTMLInputElement
}

function confirmationField(text: string): ConfirmationField {
  const input = el('input', { class: 'input', type: 'text', autocomplete: 'off', spellcheck: 'false' })
  const field = el('label', { class: 'field' }, [
    el('span', { class: 'field__label', text: `Type “${text}” to continue` }),
    input,
  ])
  return { field, input }
}

function refuse({ field, input }: ConfirmationField): void {
  input.dataset.invalid = 'true'
  input.setAttribute('aria-invalid', 'true')
  field.classList.add('shake')
  setTimeout(() => field.classList.remove('shake'), SHAKE_TIME)
  input.focus()
}

function builtInControl({ kind = 'text', placeholder = '', value }: FormField): HTMLElement {
  if (kind === 'checkbox') {
    const box = el('input', { class: 'check', type: 'checkbox' })
    box.checked = value === true
    return box
  }
  const text = typeof value === 'string' ? value : ''
  if (kind === 'textarea') {
    const area = el('textarea', { class: 'textarea', placeholder })
    area.value = text
    return area
  }
  const input = el('input', {
    class: 'input',
    type: kind,
    placeholder,
    autocomplete: 'off',
    spellcheck: 'false',
  })
  input.value = text
  return input
}

function readControl(control: HTMLElement): unknown {
  if (control instanceof HTMLInputElement && control.type === 'checkbox') return control.checked
  if (
    control instanceof HTMLInputElement ||
    control instanceof HTMLTextAreaElement ||
    control instanceof HTMLSelectElement
  ) {
    return control.value.trim()
  }
  return undefined
}
