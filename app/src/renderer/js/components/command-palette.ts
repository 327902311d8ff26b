/** Finds any command from a few letters. */
import { shortcutKey } from '../../../shared/shortcut-key.js'
import { buildCommands, type Command } from '../app/commands.js'
import type { Context } from '../app/context.js'
import { el, icon, messageOf } from '../core/dom.js'
import { speak } from '../core/speak.js'
import { error as errorToast } from '../core/toast.js'

/**
 * State of one opening. `show` creates a new object each time, so comparing it with `current`
 * tells whether an opening is still the one on screen.
 */
interface Open {
  root: HTMLElement
  input: HTMLInputElement
  list: HTMLElement
  /** Each command with its searchable text, which is built once per opening. */
  commands: { command: Command; haystack: string }[]
  /**
   * `shown` and `rows` run in parallel: `rows[2]` displays `shown[2]`, and `cursor` is an index
   * into both.
   */
  shown: Command[]
  rows: HTMLButtonElement[]
  /**
   * Until the commands have arrived, `draw` does nothing. What was typed meanwhile stays in the
   * field and counts in the first drawing.
   */
  loading: boolean
}

/** Longest list shown. Typing finds the rest. */
const MAX_ROWS = 60
const WORD_START = /[\s\-_.:/]/

let layer: HTMLElement | null = null
let context: Context | undefined
let current: Open | null = null
let listening = new AbortController()
let cursor = 0
/** The element that had the focus before. */
let origin: Element | null = null

/**
 * Has to run before `show`, which does nothing without a layer and a context.
 */
export function init(element: HTMLElement | null, shared: Context) {
  layer = element ?? document.getElementById('paletteLayer')
  context = shared
  if (layer) layer.hidden = true
  return { open: show, close, toggle }
}

export function isOpen(): boolean {
  return current !== null
}

export function toggle(): void {
  if (current) close()
  else void show()
}

/**
 * If the palette is already open, the query is ignored and the field keeps its text.
 */
export function openWith(query: string): Promise<void> {
  return show(query)
}

/** Opens the palette. If it is already open, only focuses it. */
export async function show(query = ''): Promise<void> {
  if (current) {
    current.input.focus()
    return
  }
  if (!layer || !context) return
  const opened = build(query)
  // Set before the commands are awaited, so that a second call in the meantime focuses this
  // palette instead of building another.
  current = opened
  cursor = 0
  // Must be read before the field takes the focus, or `close` would try to give the focus back to
  // the field itself.
  origin = document.activeElement
  layer.replaceChildren(opened.root)
  // A hidden element can't take the focus, so this comes before `focus`.
  layer.hidden = false
  opened.input.focus()
  // Handles keys before any dialog below does, wherever the focus is.
  listening = new AbortController()
  document.addEventListener('keydown', onKeyDown, { capture: true, signal: listening.signal })
  const commands = await buildCommands(context).catch(error => {
    console.error('Couldn’t list the commands', error)
    return []
  })
  // The palette was closed or opened again meanwhile.
  if (current !== opened) return
  // Has to precede `draw`, which returns at once while this is true. If listing failed, the list
  // is empty and the palette says that there is nothing to do.
  opened.loading = false
  opened.commands = commands.map(command => ({ command, haystack: haystackOf(command) }))
  draw(opened)
}

export function close(): void {
  if (!current) return
  current = null
  listening.abort()
  if (layer) layer.hidden = true
  layer?.replaceChildren()
  // The element may have left the page while the palette was open. Then the focus isn't restored.
  if (origin instanceof HTMLElement && origin.isConnected) origin.focus()
  origin = null
}

function build(query: string): Open {
  const input = el('input', {
    type: 'text',
    class: 'palette__input',
    placeholder: 'What would you like to do?',
    role: 'combobox',
    'aria-label': 'Search commands',
    'aria-expanded': 'true',
    'aria-controls': 'paletteList',
    autocomplete: 'off',
    spellcheck: 'false',
    value: query,
    onInput: () => {
      cursor = 0
      if (current) draw(current)
    },
  })
  const list = el(
    'div',
    { class: 'palette__list', id: 'paletteList', role: 'listbox', 'aria-label': 'Commands' },
    [el('div', { class: 'palette__group', text: 'One moment…' })],
  )
  const panel = el(
    'div',
    {
      class: 'palette',
      role: 'dialog',
      'aria-modal': 'true',
      'aria-label': 'Command palette',
      onClick: stop,
    },
    [input, list, foot()],
  )
  const root = el('div', { class: 'palette-scrim', onClick: close }, panel)
  return { root, input, list, commands: [], shown: [], rows: [], loading: true }
}

function foot(): HTMLElement {
  const hint = (key: string, text: string) =>
    el('span', {}, [el('kbd', { class: 'kbd', text: key }), ` ${text}`])
  return el('div', { class: 'palette__foot', 'aria-hidden': 'true' }, [
    hint('↑↓', 'choose'),
    hint('↵', 'run'),
    el('span', { class: 'spacer' }),
    el('span', { text: 'Esc closes' }),
  ])
}

function draw(open: Open): void {
  if (open.loading) return
  const query = open.input.value.trim().toLowerCase()
  open.shown = matches(open, query)
  if (open.shown.length === 0) {
    open.rows = []
    // The row it named is gone from the list, so the field must not refer to it any longer.
    open.input.removeAttribute('aria-activedescendant')
    const text = query === '' ? 'There is nothing to do here.' : `Nothing matches “${query}”.`
    open.list.replaceChildren(
      el('div', { class: 'empty' }, [
        el('span', { class: 'empty__icon' }, icon('search')),
        el('p', { text }),
      ]),
    )
    speak(text)
    return
  }
  cursor = Math.min(cursor, open.shown.length - 1)
  const nodes: HTMLElement[] = []
  open.rows = []
  let group = ''
  for (const [position, command] of open.shown.entries()) {
    // A heading appears wherever the group differs from that of the row above. Results are sorted
    // by how well they match, so the same heading can appear more than once.
    if (command.group !== group) {
      group = command.group
      nodes.push(el('div', { class: 'palette__group', text: group }))
    }
    const row = rowOf(command, position)
    open.rows.push(row)
    nodes.push(row)
  }
  open.list.replaceChildren(...nodes)
  paint(open)
}

function matches({ commands }: Open, query: string): Command[] {
  // Without a query, the commands keep the order in which `buildCommands` lists them.
  if (query === '') return commands.slice(0, MAX_ROWS).map(({ command }) => command)
  const letters = Array.from(query)
  const words = query.split(/\s+/)
  return (
    commands
      .map(({ command, haystack }) => ({
        command,
        hasWords: words.every(word => haystack.includes(word)),
        points: score(haystack, letters),
      }))
      .filter(({ hasWords, points }) => hasWords || points >= 0)
      // Scattered letters find almost anything, so texts that contain the typed words come first. Their points may
      // be below zero if the words are far into the text.
      .sort((one, other) => Number(other.hasWords) - Number(one.hasWords) || other.points - one.points)
      .slice(0, MAX_ROWS)
      .map(({ command }) => command)
  )
}

function haystackOf({ label, detail = '', keywords, group }: Command): string {
  // The label stands first because `score` takes off more the further into the text a letter is
  // found.
  return `${label} ${detail} ${keywords} ${group}`.toLowerCase()
}

/**
 * Rates how well the letters match the text in their order; -1 means no match. Letters in a row and at the
 * beginning of words count most. Matches far into the text and long texts count a little less.
 */
export function score(haystack: string, letters: readonly string[]): number {
  // For "mod" in "add mod", m at 4 begins a word: 1 + 4 − 4/12 ≈ 4.67. Then o continues the run: 1
  // + 2 − 5/12 ≈ 2.58, and d adds 1 + 4 − 6/12 = 4.5. Less 7/40 for the length, the total is about
  // 11.58.
  let total = 0
  let run = 0
  let from = 0
  for (const letter of letters) {
    // Takes the first place after the previous letter and doesn't look for a better one further
    // on.
    const at = haystack.indexOf(letter, from)
    if (at < 0) return -1
    // `from` begins at 0, so a first letter at the very start of the text already counts as a run
    // of one.
    run = at === from ? run + 1 : 0
    const startsWord = at === 0 || WORD_START.test(haystack.charAt(at - 1))
    // The deduction for distance stops growing at position 48, where 48 / 12 reaches 4.
    total += 1 + 2 * run + (startsWord ? 4 : 0) - Math.min(4, at / 12)
    from = at + 1
  }
  return total - haystack.length / 40
}

function rowOf(command: Command, position: number): HTMLButtonElement {
  return el(
    'button',
    {
      type: 'button',
      class: 'palette__item',
      id: `paletteItem${position}`,
      role: 'option',
      tabindex: '-1',
      dataset: { tone: command.tone },
      onClick: () => run(command),
      onPointerMove: () => {
        // Pointer events come in quick succession, so rows are repainted only when the pointer
        // reaches another one.
        if (cursor === position || !current) return
        cursor = position
        paint(current)
      },
    },
    [
      icon(command.icon),
      el('span', { class: 'palette__item-label', text: command.label }),
      command.detail && el('span', { class: 'ellipsis', text: command.detail }),
      el('span', { class: 'spacer' }),
    ],
  )
}

function paint({ rows, input }: Open): void {
  for (const [position, row] of rows.entries()) {
    const active = String(position === cursor)
    row.dataset.active = active
    row.setAttribute('aria-selected', active)
  }
  // Missing if the list is empty or still loading.
  const row = rows[cursor]
  if (!row) return
  // The focus stays in the field, so this is how screen readers learn which row is chosen.
  input.setAttribute('aria-activedescendant', row.id)
  row.scrollIntoView({ block: 'nearest' })
}

function move(open: Open, step: 1 | -1): void {
  const { length } = open.shown
  if (length === 0) return
  // Wraps around at both ends. Adding the length keeps the sum from going below zero: from row 0
  // of 5, a step up gives (0 − 1 + 5) % 5 = 4. A length of zero would give NaN, hence the return
  // above.
  cursor = (cursor + step + length) % length
  paint(open)
}

function onKeyDown(event: KeyboardEvent): void {
  if (!current || event.isComposing) return
  // Clicking beside the field has removed the focus.
  current.input.focus()
  const key = shortcutKey(event)
  const modifier = event.ctrlKey || event.metaKey
  if (key === 'escape') close()
  else if (key === 'arrowdown' || (modifier && key === 'n')) move(current, 1)
  else if (key === 'arrowup' || (modifier && key === 'p')) move(current, -1)
  else if (key === 'enter') run(current.shown[cursor])
  else if (key === 'tab') complete(current)
  else return
  // Reached only by keys handled above. Others returned before, so letters still get typed into
  // the field, which has just been focused.
  event.preventDefault()
}

/** Copies the row's name into the field, so that the player can narrow the search further. */
function complete(open: Open): void {
  const command = open.shown[cursor]
  if (!command) return
  open.input.value = command.label
  cursor = 0
  // Setting `value` from code fires no input event, so the list has to be drawn here.
  draw(open)
}

async function run(command: Command | undefined): Promise<void> {
  if (!command) return
  // Closing comes first because it hands the focus back. Afterwards it could take the focus from
  // something the command has opened.
  close()
  try {
    await command.run()
  } catch (error) {
    // Errors have to end here, since neither the click nor the Enter key waits for the promise.
    errorToast('That didn’t work', messageOf(error, command.label))
  }
}

function stop(event: Event): void {
  // Keeps clicks inside the panel from reaching the scrim around it, which closes the palette.
  event.stopPropagation()
}
