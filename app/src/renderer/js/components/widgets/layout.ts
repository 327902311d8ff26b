import { type Child, el } from '../../core/dom.js'
import { classes, nameControl } from './parts.js'

export interface PanelOptions {
  title?: string
  blurb?: string
  /** Shown at the right end of the header. */
  actions?: readonly Child[]
  body?: Child | readonly Child[]
  /** Less padding, smaller gaps. */
  tight?: boolean
  /** Glass without blur and shadow, for many at once. */
  plain?: boolean
  className?: string
}

export interface PageHeadOptions {
  /** A small line above the title. */
  eyebrow?: string
  title?: string
  blurb?: string
  actions?: readonly Child[]
}

export interface FieldOptions {
  label?: string
  hint?: string
  control: HTMLElement
  error?: string
}

export interface SettingRowOptions {
  title: string
  hint?: string
  control?: HTMLElement | null
  /** The control goes below the words, at full width. */
  stack?: boolean
  danger?: boolean
}

export function panel(options: PanelOptions = {}): HTMLElement {
  const { title, blurb, actions = [], body, tight, plain, className } = options
  return el(
    'section',
    { class: classes('glass panel', tight && 'panel--tight', plain && 'panel--plain', className) },
    [
      title || actions.length > 0
        ? el('div', { class: 'panel__head' }, [
            title ? el('h2', { text: title }) : null,
            el('span', { class: 'spacer' }),
            ...actions,
          ])
        : null,
      blurb ? el('p', { class: 'panel__blurb', text: blurb }) : null,
      ...[body].flat(),
    ],
  )
}

export function pageHead({ eyebrow, title, blurb, actions = [] }: PageHeadOptions = {}): HTMLElement {
  return el('header', { class: 'page-head' }, [
    el('div', { class: 'page-head__titles' }, [
      eyebrow ? el('div', { class: 'eyebrow', text: eyebrow }) : null,
      title ? el('h1', { text: title }) : null,
      blurb ? el('p', { text: blurb }) : null,
    ]),
    actions.length > 0 ? el('div', { class: 'page-head__actions' }, actions) : null,
  ])
}

export function grid(
  children?: Child | readonly Child[],
  variant: 'regular' | 'tight' = 'regular',
): HTMLElement {
  return el('div', { class: classes('grid', variant === 'tight' && 'grid--tight') }, children)
}

/** A control with its label above and a hint or an error below. */
export function field({ label, hint, control, error }: FieldOptions): HTMLElement {
  const name = label ? el('label', { class: 'field__label', text: label }) : null
  const notes = [
    hint ? el('span', { class: 'field__hint', text: hint }) : null,
    error ? el('span', { class: 'field__error', role: 'alert', text: error }) : null,
  ]
  nameControl(control, name, notes)
  return el('div', { class: 'field' }, [name, control, ...notes])
}

/** One line of the settings: words on the left, the control on the right. */
export function settingRow({ title, hint, control, stack, danger }: SettingRowOptions): HTMLElement {
  const name = el('div', { class: 'setting__title', text: title })
  const note = hint ? el('div', { class: 'setting__hint', text: hint }) : null
  if (control) nameControl(control, name, [note])
  return el('div', { class: classes('setting', stack && 'setting--stack', danger && 'setting--danger') }, [
    el('div', { class: 'setting__body' }, [name, note]),
    control ? el('div', { class: 'setting__control' }, control) : null,
  ])
}
