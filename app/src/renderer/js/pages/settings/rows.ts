/** Rows that connect one control to one setting, and the frame around a section. */
import { SETTINGS_DEFAULTS } from '../../../../shared/defaults.js'
import type { SettingsDocument, SettingsSection } from '../../../../shared/records/settings.js'
import { type NumberRange, type RangedPath, SETTING_RANGES } from '../../../../shared/setting-ranges.js'
import { attempt, setSetting, setSettings, settings } from '../../app/state.js'
import {
  button,
  type ChoiceOption,
  dropdown,
  panel,
  type SettingRowOptions,
  settingRow,
  slider,
  textArea,
  textField,
  toggle,
} from '../../components/widgets/index.js'
import { type Child, el, formatNumber, setAttributes, setText, uniqueId } from '../../core/dom.js'
import { confirm } from '../../core/modal.js'
import { success } from '../../core/toast.js'
import { pageContext, redrawSection } from './open-page.js'

/** The dotted paths in T to values of type V. */
type PathsTo<V, T> = {
  [K in keyof T & string]-?: NonNullable<T[K]> extends V
    ? K
    : NonNullable<T[K]> extends object
      ? `${K}.${PathsTo<V, NonNullable<T[K]>>}`
      : never
}[keyof T & string]

export type SwitchPath = PathsTo<boolean, SettingsDocument>
export type TextPath = PathsTo<string, SettingsDocument>

export interface ToggleRowOptions extends Partial<Omit<SettingRowOptions, 'control'>> {
  /** Called after each change has been sent. */
  onChange?: (on: boolean) => unknown
}

export interface RangeRowOptions {
  /** If the slider ends earlier than the setting. */
  max?: number
  format: (value: number) => string
  /** Doesn't save immediately when the player lets go of the knob, but together with the next changes. */
  lazy?: boolean
  /** Called on every movement. */
  onInput?: (value: number) => unknown
}

export interface TextRowOptions {
  placeholder?: string
  /** Returns what is wrong with the text. As long as there is a problem, the setting keeps its old value. */
  check?: (text: string) => string | null
  /** For long texts: number of lines. The field goes below the title and hint. */
  rows?: number
}

// ---------------------------------------------------------------- rows

/** Functions that update a control. */
const updates = new WeakMap<Element, () => void>()

/** Keeps a control up to date when its setting changes elsewhere, for example in the palette or the sidebar. */
export function following<E extends Element>(control: E, update: (control: E) => void): E {
  updates.set(control, () => update(control))
  return control
}

/** Called after every change of the settings. */
export function updateControls(within: Element): void {
  for (const element of within.querySelectorAll('*')) updates.get(element)?.()
}

/** A switch for a setting. */
export function settingToggle(path: SwitchPath, onChange?: (on: boolean) => unknown): HTMLElement {
  const isOn = () => settings(path) === true
  const control = toggle({
    value: isOn(),
    onChange: on => {
      void setSetting(path, on, { immediate: true })
      onChange?.(on)
    },
  })
  return following(control, ({ setValue }) => setValue(isOn()))
}

export function toggleRow(
  path: SwitchPath,
  title: string,
  hint?: string,
  { onChange, ...row }: ToggleRowOptions = {},
): HTMLElement {
  return settingRow({ title, hint, ...row, control: settingToggle(path, onChange) })
}

export function choiceRow<const T extends string>(
  path: TextPath,
  title: string,
  hint: string | undefined,
  options: readonly ChoiceOption<T>[],
): HTMLElement {
  const current = () => String(settings(path) ?? '')
  const control = dropdown({
    value: current(),
    options,
    field: path,
    onChange: value => void setSetting<string>(path, value, { immediate: true }),
  })
  let shown = current()
  following(control, ({ refresh }) => {
    if (current() === shown) return
    shown = current()
    refresh(shown)
  })
  return settingRow({ title, hint, control })
}

export function textRow(
  path: TextPath,
  title: string,
  hint?: string,
  { placeholder, check = () => null, rows }: TextRowOptions = {},
): HTMLElement {
  let held = String(settings(path) ?? '')
  const options = {
    value: held,
    placeholder,
    onInput: (text: string) => {
      const problem = check(text)
      showProblem(control, problem)
      void setSetting<string>(path, problem === null ? text : held)
    },
    onChange: (text: string) => {
      if (check(text) === null) held = text
    },
  }
  const control = rows ? textArea({ ...options, rows }) : textField(options)
  return settingRow({ title, hint, control, stack: rows !== undefined })
}

export function sliderRow(path: RangedPath, title: string, hint: string | undefined, unit = ''): HTMLElement {
  const format = (value: number) => `${formatNumber(value)}${unit && ` ${unit}`}`
  return rangeRow(path, title, hint, { format })
}

/** A slider that formats its own values. The setting follows the knob, and is saved when the player lets go. */
export function rangeRow(
  path: RangedPath,
  title: string,
  hint: string | undefined,
  { lazy, onInput, ...options }: RangeRowOptions,
): HTMLElement {
  const range: NumberRange = SETTING_RANGES[path]
  const current = () => settings(path) ?? range.min
  const control = slider({
    ...range,
    ...options,
    value: current(),
    onInput: value => {
      void setSetting<string>(path, value)
      onInput?.(value)
    },
    onChange: value => void (lazy || setSetting<string>(path, value, { immediate: true })),
  })
  following(control, ({ setValue }) => setValue(current()))
  return settingRow({ title, hint, control, stack: true })
}

/** Shows below the row why the typed text isn't accepted. Null removes the message. */
export function showProblem(control: HTMLElement, problem: string | null): void {
  const words = control.closest('.setting')?.querySelector('.setting__body')
  const id = control.getAttribute('aria-errormessage') ?? uniqueId('problem')
  const shown = words?.querySelector(`#${id}`)
  setAttributes(control, {
    'data-invalid': problem && 'true',
    'aria-invalid': problem && 'true',
    'aria-errormessage': problem && id,
  })
  if (problem === null) shown?.remove()
  else if (shown) setText(shown, problem)
  else words?.append(el('div', { class: 'field__error', id, role: 'alert', text: problem }))
}

// ---------------------------------------------------------------- frame

/** Rows may be null or false, for rows that depend on a condition. */
export function sectionPanel(
  title: string,
  blurb: string | undefined,
  rows: readonly Child[],
  actions: readonly Child[] = [],
): HTMLElement {
  return panel({ title, blurb, actions, body: rows.filter(Boolean) })
}

export function sectionHeader(section: SettingsSection): HTMLElement[] {
  return [
    el('header', { class: 'settings-head' }, [
      el('div', { class: 'settings-head__titles' }, [
        el('div', { class: 'eyebrow', text: 'Section' }),
        el('h2', { text: section.label }),
        el('p', { text: section.blurb }),
      ]),
      el('span', { class: 'spacer' }),
      // Accounts and server mods have no settings that could be reset.
      Object.hasOwn(settings(), section.id)
        ? button({
            label: 'Reset section…',
            icon: 'refresh',
            tone: 'quiet',
            size: 'sm',
            onClick: () => confirmSectionReset(section),
          })
        : null,
    ]),
    el('div', { class: 'divider' }),
  ]
}

/** What the player should know before a section goes back to its defaults. */
const EFFECTS = new Map([
  ['minecraft', ', except for the game folder with your worlds'],
  ['privacy', ', so the launcher sends reports, also about crashes'],
])

export async function confirmSectionReset({ id, label }: SettingsSection): Promise<void> {
  const agreed = await confirm({
    name: 'reset-section',
    title: `Reset ${label}?`,
    message: `All settings in this section go back to default${EFFECTS.get(id) ?? ''}. The other sections don’t change.`,
    confirmLabel: 'Reset it',
    tone: 'danger',
  })
  if (!agreed) return
  const reset = await attempt(pageContext().api.settings.resetSection({ section: id }), {
    title: 'Couldn’t reset the section',
  })
  if (!reset.ok) return
  // The assistant's settings are stored in another section, but shown here.
  if (id === 'privacy') {
    const { enabled, sendScanReports } = SETTINGS_DEFAULTS.ai
    await setSettings([
      ['ai.enabled', enabled],
      ['ai.sendScanReports', sendScanReports],
    ])
  }
  success(`${label} is back to default`)
  redrawSection()
}
