/*
 * Builds small display elements for pages: progress bars, chips, status lines, notices, figures,
 * storage bars, pictures, tabs and search. Each function turns plain values into fresh DOM nodes
 * through `el`, and changed data usually means building a new element. Two results can be updated
 * in place: `progress` returns an element with `setValue`, and `instanceTile` returns a `show`
 * function that remembers the last picture. Pictures fall back in steps, from a skin to initials
 * and from an instance's icon to the launcher's mark. User actions leave through callbacks, except
 * copying, which goes straight to the clipboard.
 */
import type { PublicAccount } from '../../../../shared/records/accounts.js'
import type { InstanceView } from '../../../../shared/records/instances.js'
import type { CacheSizes } from '../../../../shared/records/shell.js'
import { clamp, el, formatBytes, icon, setChildren } from '../../core/dom.js'
import { iconButton } from './controls.js'
import { classes, tipWhenCut } from './parts.js'

export interface ProgressOptions {
  /** The part that is done, 0 to 1. */
  value?: unknown
  /** Work without a known end. */
  indeterminate?: boolean
  striped?: boolean
  label?: string
}

/**
 * `setValue` sits on the outermost element, so callers can insert the widget and update it through
 * the same reference.
 */
export type Progress = HTMLElement & { setValue: (value: unknown) => void }

export type StatusTone = 'ok' | 'warn' | 'bad' | 'accent'

export interface StatusItem {
  text: string | number
  tone?: StatusTone | null
  /** Technical text: an address, a version, a size. */
  data?: boolean
  /** Shown when the pointer rests on it. */
  title?: string
}

export interface EmptyStateOptions {
  icon?: string
  title?: string
  message?: string
  action?: HTMLElement | null
  secondary?: HTMLElement | null
}

export interface NoticeOptions {
  kind?: 'info' | 'success' | 'warn' | 'error'
  title: string
  message?: string
  action?: HTMLElement | null
}

export interface StatTileOptions {
  label?: string
  value?: string | number
  /** Small, after the value. */
  unit?: string
  /** A line under the value. */
  meta?: string
  icon?: string
  accent?: boolean
}

export interface StorageRowOptions {
  label?: string
  bytes?: number
  total?: number
  /** Shown instead of the formatted size. */
  value?: string | null
}

export interface TabItem {
  id: string
  label?: string
  icon?: string
  /**
   * Zero is a count too and gets its badge; leaving the field out is what hides it.
   */
  count?: number
}

export interface SearchFieldOptions {
  placeholder?: string
  value?: string
  onInput?: (text: string) => unknown
  onEnter?: (text: string) => unknown
}

/**
 * `input` gives callers the real text box, for focusing or reading it, while the element itself is
 * the wrapper with the icon.
 */
export type SearchField = HTMLElement & { input: HTMLInputElement }

type Value = string | number | null | undefined

/** The picture for anything that has none of its own. */
export const LAUNCHER_MARK_SRC = 'app://assets/launcher_mark.png'

/**
 * `chip` accepts any string as its tone and checks it against this list, so an unlisted one gives
 * a plain chip instead of a class without styles.
 */
const CHIP_TONES: readonly string[] = ['ok', 'bad', 'accent', 'warn']
/**
 * Warnings and errors share a picture; `data-kind` and the role tell them apart. A new kind needs
 * an entry here as well.
 */
const NOTICE_ICONS = { info: 'info', success: 'check', warn: 'alert', error: 'alert' } as const
const UNKNOWN = '—'
/**
 * Skins at least this high get their second layer drawn: 64 passes, 32 doesn't.
 */
const FULL_SKIN = 64 // px high

// ---------------------------------------------------------------- progress and status

export function progress({ value = 0, indeterminate, striped, label }: ProgressOptions = {}): Progress {
  const bar = el('div', { class: 'progress__bar' })
  const track = el(
    'div',
    {
      class: classes('progress', indeterminate && 'progress--indeterminate', striped && 'progress--striped'),
      role: 'progressbar',
      'aria-label': label || 'Progress',
    },
    bar,
  )
  // Runs once during construction and then whenever the caller reports progress. For 0.426 the
  // custom property keeps 0.426, while the width becomes 43% and `aria-valuenow` becomes 43.
  const setValue = (next: unknown): void => {
    const done = clamp(next, 0, 1)
    track.style.setProperty('--value', String(done))
    // Without a known end, no width or `aria-valuenow` is written. A progressbar lacking that
    // attribute is what tells screen readers that the progress is indeterminate.
    if (indeterminate) return
    bar.style.width = wholePercent(done)
    track.setAttribute('aria-valuenow', String(Math.round(done * 100)))
  }
  setValue(value)
  // With a label the bar is wrapped in a row, so the returned root isn't always the element with
  // the progressbar role.
  const root = label
    ? el('div', { class: 'progress-row' }, [el('span', { class: 'row__label', text: label }), track])
    : track
  return Object.assign(root, { setValue })
}

export function chip(text: Value, tone = '', { data = false } = {}): HTMLElement {
  return el('span', {
    class: classes('chip', CHIP_TONES.includes(tone) && `chip--${tone}`, data && 'chip--data'),
    text,
  })
}

/**
 * Finished elements pass through unchanged, which lets callers mix toned chips with plain text.
 * Unlike in `statusLine`, a 0 or an empty string still becomes a chip.
 */
export function chips(items: readonly (HTMLElement | string | number)[]): HTMLElement {
  return el(
    'div',
    { class: 'chips' },
    items.map(item => (item instanceof Element ? item : chip(item))),
  )
}

/** Short facts in one line, with a dot between them. Empty ones are left out. */
export function statusLine(items: readonly (StatusItem | Value | false)[] = []): HTMLElement {
  const facts: StatusItem[] = []
  for (const item of items) {
    // Callers can write `condition && fact` inline, because every falsy entry is dropped. That
    // includes a bare 0; pass `{ text: 0 }` to show one.
    if (item) facts.push(typeof item === 'object' ? item : { text: item })
  }
  // Empty entries are already gone here, so the index counts visible facts and no dot is left
  // stranded: `['a', null, 'b']` gives a, dot, b. A fact with its own title keeps that; the others
  // go through `tipWhenCut`.
  const nodes = facts.flatMap(({ text, tone, data, title }, index) => {
    const item = el('span', {
      class: classes(
        'statusline__item',
        data && 'statusline__item--data',
        tone && `statusline__item--${tone}`,
      ),
      text,
      title,
    })
    return [
      index > 0 ? el('span', { class: 'statusline__sep', text: '·' }) : null,
      title ? item : tipWhenCut(item),
    ]
  })
  return el('div', { class: 'statusline' }, nodes)
}

/** A message inside a page. Screen readers announce errors immediately. */
export function notice({ kind = 'info', title, message, action }: NoticeOptions): HTMLElement {
  return el('div', { class: 'notice', role: kind === 'error' ? 'alert' : 'status', dataset: { kind } }, [
    icon(NOTICE_ICONS[kind]),
    el('div', { class: 'notice__body' }, [
      el('strong', { text: title }),
      message ? el('p', { text: message }) : null,
    ]),
    action,
  ])
}

/** Takes the place of an empty list: says what is missing, and how to change that. */
export function emptyState(options: EmptyStateOptions = {}): HTMLElement {
  // `icon` isn't unpacked, since a local of that name would hide the imported `icon` function used
  // below.
  const { title, message, action, secondary } = options
  return el('div', { class: 'empty' }, [
    el('div', { class: 'empty__icon' }, icon(options.icon ?? 'snowflake')),
    title ? el('h3', { text: title }) : null,
    message ? el('p', { text: message }) : null,
    action || secondary ? el('div', { class: 'empty__actions' }, [action, secondary]) : null,
  ])
}

/** Grey blocks, shaped like the content that is still loading. */
export function skeletonRows(count = 4, height = 64): HTMLElement {
  // The blocks are hidden from screen readers because they carry no content. A negative count
  // gives an empty container.
  return el(
    'div',
    { class: 'skeletons', 'aria-hidden': 'true' },
    Array.from({ length: Math.max(0, count) }, () =>
      el('div', { class: 'skeleton', style: { height: `${height}px` } }),
    ),
  )
}

// ---------------------------------------------------------------- figures

export function statTile({
  label,
  value,
  unit,
  meta,
  accent,
  ...options
}: StatTileOptions = {}): HTMLElement {
  // The icon is read from the rest object `options`, so that the imported `icon` function stays
  // reachable.
  return el('div', { class: 'stat', style: accent && { borderColor: 'var(--tint-line)' } }, [
    el('div', { class: 'stat__label' }, [
      options.icon ? icon(options.icon) : null,
      el('span', { text: label }),
    ]),
    el('div', { class: 'stat__value' }, [
      String(value),
      unit ? el('span', { class: 'unit', text: unit }) : null,
    ]),
    meta ? tipWhenCut(el('div', { class: 'stat__meta', text: meta })) : null,
  ])
}

/** How many days in a row the player has played. */
export function streakTile(days: number, meta: string): HTMLElement {
  // Zero days reads "0 days" and goes without the accent, which starts at one day.
  return statTile({
    icon: 'flame',
    label: 'Streak',
    value: days,
    unit: days === 1 ? 'day' : 'days',
    accent: days > 0,
    meta,
  })
}

/**
 * Only null and undefined turn into the dash; 0 and an empty string are shown as they are.
 */
export function kv(pairs: readonly (readonly [label: string, value: Value])[]): HTMLElement {
  return el(
    'dl',
    { class: 'kv' },
    pairs.flatMap(([label, value]) => [
      el('dt', { text: label }),
      tipWhenCut(el('dd', { text: value ?? UNKNOWN })),
    ]),
  )
}

/** Small bars, the largest as high as the row. */
export function sparkline(values: readonly number[] = []): HTMLElement {
  // The floor of 1 avoids dividing by zero when the list holds only zeros, and it also covers an
  // empty list. Values 0, 5 and 10 give heights of 3%, 50% and 100%: the minimum of 3% keeps a
  // zero visible. If all values are below 1, no bar reaches the full height.
  const largest = Math.max(1, ...values)
  return el(
    'div',
    { class: 'sparkline' },
    values.map(value =>
      el('span', {
        style: { height: `${Math.max(3, (value / largest) * 100)}%` },
        dataset: { tip: value },
      }),
    ),
  )
}

export function storageRow({ label, bytes, total, value }: StorageRowOptions): HTMLElement {
  // A missing or zero total is replaced by 1 to avoid dividing by zero. With 25 of 200 bytes the
  // share is 0.125, drawn as 13%.
  const share = clamp(Number(bytes) / (total || 1), 0, 1)
  return el('div', { class: 'storage__row' }, [
    el('span', { text: label }),
    el('div', { class: 'storage__bar' }, el('span', { style: { width: wholePercent(share) } })),
    el('span', { class: 'storage__value', text: value ?? formatBytes(bytes) }),
  ])
}

/** Disk space of the launcher's folders, each as a share of the total. */
export function storageRows(sizes: CacheSizes): HTMLElement[] {
  const row = (label: string, bytes: number) => storageRow({ label, bytes, total: sizes.total })
  // Some rows add up two sizes, so a row doesn't always match one field of `sizes`. The note about
  // deleting by hand appears only when removed or replaced mods take up space; otherwise its null
  // is filtered out.
  return [
    row('Game files', sizes.libraries + sizes.assets),
    row('Versions', sizes.versions),
    row('Java', sizes.runtimes),
    row('Instances', sizes.instances),
    row('Removed mods', sizes.removedMods),
    row('Replaced mods', sizes.replacedMods),
    row('Cache', sizes.cache + sizes.meta),
    sizes.removedMods + sizes.replacedMods > 0
      ? el('p', {
          class: 'note',
          text: `You can delete the removed and replaced mods by hand. They’re in ${sizes.backupFolder}`,
        })
      : null,
  ].filter(node => node !== null)
}

// ---------------------------------------------------------------- pictures

export function avatar(
  account?: Pick<PublicAccount, 'name' | 'avatar'> | null,
  size: 'sm' | '' = '',
): HTMLElement {
  // A function, because the initials may be needed immediately or only later, when the picture
  // fails. A missing name gives a question mark.
  const initials = () =>
    el('span', { class: 'avatar__fallback', text: account?.name?.slice(0, 2).toUpperCase() ?? '?' })
  const picture = account?.avatar ? skinFace(account.avatar) : null
  // A skin that can't be loaded is swapped for the initials inside the same wrapper, so size and
  // layout classes stay.
  picture?.addEventListener('error', () => picture.replaceWith(initials()))
  const face = picture ?? initials()
  return el('div', { class: classes('avatar', size && `avatar--${size}`) }, face)
}

/** Old, small skins have no usable second layer: many are black where nothing is worn. */
function skinFace(src: string): HTMLImageElement {
  const layer = () => el('img', { src, alt: '', draggable: 'false' })
  const face = layer()
  // The height is known only after loading, so the second image is added then. `after` needs a
  // parent, which `avatar` has supplied by the time the event fires. `once` prevents a further
  // layer if the image loads again.
  face.addEventListener('load', () => face.naturalHeight >= FULL_SKIN && face.after(layer()), { once: true })
  return face
}

export function launcherMark(extra = ''): HTMLImageElement {
  return el('img', {
    class: classes('logo-mark', extra),
    src: LAUNCHER_MARK_SRC,
    alt: '',
    draggable: 'false',
  })
}

/** The instance's own picture, or the launcher's mark. */
export function instanceMark(instance?: Pick<InstanceView, 'icon'> | null, extra = ''): HTMLImageElement {
  const picture = instance?.icon
  if (typeof picture !== 'string' || picture === '') return launcherMark(extra)
  const image = el('img', {
    class: classes('instance-mark', extra),
    src: picture,
    alt: '',
    draggable: 'false',
  })
  // The replacement has no error handler of its own, so a missing launcher mark can't start a loop
  // of replacements.
  image.addEventListener('error', () => image.replaceWith(launcherMark(extra)), { once: true })
  return image
}

/** An instance's picture on a tile in its own colour. `above` is placed on top of the picture. */
export function instanceTile(className: string, above?: Element) {
  const node = el('span', { class: `${className} tile` })
  // Starts as null rather than an empty string, so the first `show` draws a picture even for an
  // instance without an icon.
  let picture: string | null = null

  /** Changes only what differs. */
  function show({ icon = '', iconColor, color }: Partial<InstanceView>): void {
    // The colour is written on each call, before the early return, so it can change while the
    // picture stays. Empty strings fall through to the next choice.
    node.style.setProperty('--tile', iconColor || color || 'var(--accent)')
    // Keeping the same image avoids loading it again. It also means that a failed picture isn't
    // retried until the icon changes. Leaving `icon` out counts as an empty one and brings back
    // the launcher's mark.
    if (picture === icon) return
    picture = icon
    setChildren(node, instanceMark({ icon }), above)
  }

  return { node, show }
}

// ---------------------------------------------------------------- tabs, search, copying

export function tabs(
  items: readonly TabItem[],
  active?: string,
  onChange?: (id: string) => unknown,
): HTMLElement {
  const nodes = items.map(item => {
    const tab = el(
      'button',
      {
        type: 'button',
        class: 'tab',
        role: 'tab',
        'aria-selected': String(item.id === active),
        dataset: { tab: item.id },
        // The tabs move the selection themselves before `onChange` runs, so the callback sees the
        // new state. Clicking the selected tab calls it again. `nodes` may be used here because a
        // click can come only after the list is complete.
        onClick: () => {
          for (const other of nodes) other.setAttribute('aria-selected', String(other === tab))
          onChange?.(item.id)
        },
      },
      [
        item.icon ? icon(item.icon) : null,
        el('span', { text: item.label }),
        typeof item.count === 'number' ? el('span', { class: 'tab__count', text: item.count }) : null,
      ],
    )
    return tab
  })
  return el('div', { class: 'tabs', role: 'tablist' }, nodes)
}

export function searchField(options: SearchFieldOptions = {}): SearchField {
  const { placeholder = 'Search…', value = '', onInput, onEnter } = options
  const input: HTMLInputElement = el('input', {
    class: 'input input--search',
    type: 'text',
    placeholder,
    'aria-label': placeholder,
    autocomplete: 'off',
    spellcheck: 'false',
    onInput: () => onInput?.(input.value),
    onKeyDown: event => event.key === 'Enter' && onEnter?.(input.value),
  })
  // Setting the text from code fires no input event, so `onInput` isn't called for the initial
  // value.
  input.value = value
  return Object.assign(el('div', { class: 'search-wrap' }, [icon('search'), input]), { input })
}

/** A fact with a button that copies it. */
export function copyRow(label: string, value: Value): HTMLElement {
  return el('div', { class: 'copy-row' }, [
    el('span', { class: 'row__label', text: label }),
    tipWhenCut(el('span', { class: 'data', text: value ?? UNKNOWN })),
    iconButton('copy', {
      tip: 'Copy',
      // A missing value is displayed as a dash but copied as empty text, so the placeholder never
      // reaches the clipboard.
      onClick: () => void navigator.clipboard.writeText(String(value ?? '')),
    }),
  ])
}

/**
 * Expects a share from 0 to 1 and does no limiting itself; callers clamp first.
 */
function wholePercent(share: number): string {
  return `${Math.round(share * 100)}%`
}
