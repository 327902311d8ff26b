import * as menu from '../../core/contextmenu.js'
import { clamp, el, icon, setAttributes, setChildren, setText } from '../../core/dom.js'
import { classes, tipWhenCut } from './parts.js'

export type ButtonTone = 'primary' | 'danger' | 'ghost' | 'quiet' | 'plain'
export type ButtonSize = 'sm' | 'lg' | 'regular'

export interface ButtonOptions {
  label?: string
  icon?: string | null
  tone?: ButtonTone
  /** 28, 34 or 42 px high. */
  size?: ButtonSize
  /** An extra class. */
  tone2?: string
  onClick?: (event: MouseEvent) => unknown
  disabled?: boolean
  tip?: string
  /** A shortcut, shown in the tooltip. */
  kbd?: string
  type?: 'button' | 'submit' | 'reset'
  /** Shows a busy state and ignores further clicks until the promise from `onClick` has settled. */
  busy?: boolean
}

export interface ToggleOptions {
  value?: boolean
  /** If this fails, the switch goes back. */
  onChange?: (on: boolean) => unknown
  /** Name for screen readers, if no visible label belongs to it. */
  label?: string
  disabled?: boolean
}

/** `setValue` doesn't call `onChange`. */
export type Toggle = HTMLButtonElement & { setValue: (on: boolean) => void }

export interface SliderOptions {
  min?: number
  max?: number
  step?: number
  value?: unknown
  /** Called on every movement. */
  onInput?: (value: number) => unknown
  /** Called once the player lets go. */
  onChange?: (value: number) => unknown
  format?: (value: number) => string
}

/** `setValue` calls no handler, and never moves the knob while the player holds it. */
export type Slider = HTMLElement & { setValue: (value: unknown) => void }

/** Options are compared with the current value by their texts: 2 and '2' are the same. */
export interface ChoiceOption<T> {
  value: T
  label: string
  /** Segments only. */
  icon?: string
  /** Tooltip of a segment that shows only its icon. */
  tip?: string
}

export interface DropdownOptions<T> {
  value?: unknown
  options?: readonly ChoiceOption<T>[]
  onChange?: (value: T) => unknown
  disabled?: boolean
  /** The setting it edits, noted in `data-field`. */
  field?: string | null
}

/** `refresh` draws the choice again, after the value or the options changed elsewhere. */
export type Dropdown = HTMLButtonElement & { refresh: (value?: unknown) => void }

export interface SegmentedOptions<T> {
  value?: unknown
  options?: readonly ChoiceOption<T>[]
  onChange?: (value: T) => unknown
  iconOnly?: boolean
  label?: string
}

/** `reflow` puts the highlight under the chosen segment again. */
export type Segmented = HTMLElement & { reflow: () => void }

export interface TextFieldOptions {
  value?: string
  placeholder?: string
  onInput?: (text: string) => unknown
  /** Called when the player has finished editing. */
  onChange?: (text: string) => unknown
  type?: string
  spellcheck?: boolean
  /** Replaces the usual class. */
  className?: string
}

export interface TextAreaOptions
  extends Pick<TextFieldOptions, 'value' | 'placeholder' | 'onInput' | 'onChange'> {
  rows?: number
}

// ---------------------------------------------------------------- buttons

export function button(options: ButtonOptions): HTMLButtonElement {
  const { label, tone, size, tip, busy } = options
  const node = el(
    'button',
    {
      type: options.type ?? 'button',
      class: classes(
        'btn',
        tone && tone !== 'plain' && `btn--${tone}`,
        size && size !== 'regular' && `btn--${size}`,
        options.tone2,
      ),
      disabled: options.disabled ? '' : null,
      'aria-disabled': options.disabled ? 'true' : null,
      'aria-label': label ? null : tip,
      dataset: { tip, tipKbd: options.kbd },
      onClick: async event => {
        // The style sheet only keeps the pointer away from a busy button, not the keyboard.
        if (node.dataset.busy === 'true') return
        if (busy) node.dataset.busy = 'true'
        try {
          await options.onClick?.(event)
        } finally {
          if (busy) node.dataset.busy = 'false'
        }
      },
    },
    [options.icon ? icon(options.icon) : null, label ? el('span', { text: label }) : null],
  )
  return node
}

/** A small button with only an icon. Its tip is also its name. */
export function iconButton(
  name: string,
  options: Pick<ButtonOptions, 'size' | 'tone' | 'onClick' | 'tip' | 'disabled'> = {},
): HTMLButtonElement {
  return button({ size: 'sm', tone: 'quiet', ...options, icon: name })
}

/** Opens a menu of further actions. Its entries are built each time. */
export function moreButton(entries: () => menu.MenuItems, size: ButtonSize = 'sm'): HTMLButtonElement {
  const onClick = () => menu.open({ anchor: node, align: 'end', items: entries() })
  const node = iconButton('dots', { size, tip: 'More', onClick })
  setAttributes(node, { 'aria-haspopup': 'menu', 'aria-expanded': 'false' })
  return node
}

/** Changes a button's label. */
export function setLabel(button: HTMLButtonElement, text: string): void {
  const words = button.querySelector('span')
  if (words) setText(words, text)
}

// ---------------------------------------------------------------- switch, slider

export function toggle({ value = false, onChange, label, disabled }: ToggleOptions = {}): Toggle {
  /** Number of running changes, the last value that was accepted, and whether a change has failed. */
  let pending = 0
  let settled = value
  let failed = false
  const isOn = () => node.getAttribute('aria-checked') === 'true'
  const setValue = (on: boolean) => node.setAttribute('aria-checked', String(on))

  const node = el('button', {
    type: 'button',
    class: 'switch',
    role: 'switch',
    'aria-checked': String(value),
    'aria-label': label,
    disabled: disabled ? '' : null,
    onClick: async () => {
      const next = !isOn()
      if (pending === 0) {
        settled = !next
        failed = false
      }
      pending += 1
      setValue(next)
      try {
        await onChange?.(next)
        settled = next
      } catch {
        failed = true
      }
      pending -= 1
      if (pending === 0 && failed) setValue(settled)
    },
  })
  return Object.assign(node, { setValue })
}

export function slider(options: SliderOptions = {}): Slider {
  const { min = 0, max = 100, step = 1, onInput, onChange, format = String } = options
  /**
   * True while the player holds the knob. Values from elsewhere wait until then, and are dropped if the player has
   * moved it.
   */
  let held = false
  let moved = false
  let waiting: unknown

  const input: HTMLInputElement = el('input', {
    type: 'range',
    class: 'range',
    min,
    max,
    step,
    onPointerDown: () => {
      held = true
      moved = false
      waiting = undefined
    },
    onPointerUp: release,
    onPointerCancel: release,
    onInput: () => {
      moved = true
      draw()
      onInput?.(input.valueAsNumber)
    },
    onChange: () => onChange?.(input.valueAsNumber),
  })
  // Leave room for the longest text, so that the track always has the same length.
  const room = Math.max(format(min).length, format(max).length)
  const readout = el('span', { class: 'range-value', style: { '--chars': room } })

  function draw(): void {
    const value = input.valueAsNumber
    input.style.setProperty('--pct', ((value - min) / (max - min || 1)).toFixed(4))
    readout.textContent = format(value)
    input.setAttribute('aria-valuetext', readout.textContent)
  }
  function setValue(value: unknown): void {
    if (held) {
      waiting = value
      return
    }
    input.value = String(clamp(value, min, max))
    draw()
  }
  function release(): void {
    held = false
    if (!moved && waiting !== undefined) setValue(waiting)
  }

  setValue(options.value ?? 0)
  return Object.assign(el('div', { class: 'range-row' }, [input, readout]), { setValue })
}

// ---------------------------------------------------------------- choices

export function dropdown<const T>(options: DropdownOptions<T> = {}): Dropdown {
  const { options: choices = [], onChange, disabled, field } = options
  let current = options.value
  const isCurrent = (option: ChoiceOption<T>) => String(option.value) === String(current)

  const trigger = el('button', {
    type: 'button',
    class: 'select select--trigger',
    'aria-haspopup': 'menu',
    'aria-expanded': 'false',
    disabled: disabled ? '' : null,
    dataset: { field },
    onClick: open,
  })

  function refresh(value: unknown = current): void {
    current = value
    const shown = choices.find(isCurrent) ?? choices[0]
    setChildren(
      trigger,
      tipWhenCut(el('span', { class: 'select__value', text: shown?.label ?? '' })),
      icon('chevron-down', 'select__caret'),
    )
  }
  function open(): void {
    const opened = menu.open({
      anchor: trigger,
      items: choices.map(option => ({
        id: String(option.value),
        label: option.label,
        icon: isCurrent(option) ? 'check' : null,
        checked: isCurrent(option),
        onSelect: () => {
          if (isCurrent(option)) return
          refresh(option.value)
          onChange?.(option.value)
        },
      })),
    })
    if (!opened) return
    opened.classList.add('menu--choice')
    opened.style.minWidth = `${trigger.offsetWidth}px`
  }

  refresh()
  return Object.assign(trigger, { refresh })
}

export function segmented<const T>(options: SegmentedOptions<T> = {}): Segmented {
  const { value, options: choices = [], onChange, iconOnly, label } = options
  const glow = el('span', { class: 'segmented__glow', 'aria-hidden': 'true' })
  const segments = choices.map(option => {
    const segment = el(
      'button',
      {
        type: 'button',
        'aria-pressed': String(String(option.value) === String(value)),
        'aria-label': iconOnly ? option.label : null,
        dataset: { tip: iconOnly ? option.tip || option.label : null },
        onClick: () => {
          for (const other of segments) other.setAttribute('aria-pressed', String(other === segment))
          place('glide')
          onChange?.(option.value)
        },
      },
      [option.icon ? icon(option.icon) : null, iconOnly ? null : el('span', { text: option.label })],
    )
    return segment
  })

  function place(how: 'glide' | 'at once'): void {
    const chosen = segments.find(segment => segment.getAttribute('aria-pressed') === 'true')
    const width = chosen?.offsetWidth ?? 0
    glow.style.opacity = width > 0 ? '1' : '0'
    if (!chosen || width === 0) return
    glow.style.transition = how === 'glide' ? '' : 'none'
    glow.style.width = `${width}px`
    glow.style.transform = `translateX(${chosen.offsetLeft - glow.offsetLeft}px)`
  }
  const reflow = () => place('at once')

  const root = el(
    'div',
    { class: classes('segmented', iconOnly && 'segmented--icons'), role: 'group', 'aria-label': label },
    [glow, ...segments],
  )
  // Also places the glow for the first frame.
  const observer = new ResizeObserver(reflow)
  for (const node of [root, ...segments]) observer.observe(node)
  return Object.assign(root, { reflow })
}

// ---------------------------------------------------------------- text

export function textField(options: TextFieldOptions = {}): HTMLInputElement {
  const { value = '', placeholder = '', onInput, onChange, type = 'text', spellcheck = false } = options
  const input: HTMLInputElement = el('input', {
    class: options.className ?? 'input',
    type,
    placeholder,
    autocomplete: 'off',
    spellcheck: String(spellcheck),
    onInput: onInput && (() => onInput(input.value)),
    onChange: onChange && (() => onChange(input.value)),
  })
  input.value = value
  return input
}

export function textArea({
  value = '',
  placeholder = '',
  onInput,
  onChange,
  rows = 3,
}: TextAreaOptions = {}) {
  const area: HTMLTextAreaElement = el('textarea', {
    class: 'textarea',
    placeholder,
    rows,
    spellcheck: 'false',
    onInput: onInput && (() => onInput(area.value)),
    onChange: onChange && (() => onChange(area.value)),
  })
  area.value = value
  return area
}
