/** Keys that work everywhere in the window. */
import { shortcutKey } from '../../../shared/shortcut-key.js'
import type { Context, PageId } from './context.js'
import { navPages, reload } from './router.js'

/** Listed on the settings page. */
export const SHORTCUTS: readonly { keys: readonly string[]; label: string }[] = [
  { keys: ['Ctrl', 'K'], label: 'Find anything' },
  { keys: ['Ctrl', 'I'], label: 'Ask the assistant' },
  { keys: ['Ctrl', ','], label: 'Open the settings' },
  { keys: ['Ctrl', '/'], label: 'Search on this page' },
  { keys: ['Ctrl', 'R'], label: 'Reload this page' },
  { keys: ['Ctrl', 'Shift', 'L'], label: 'Open the logs' },
  { keys: ['Ctrl', 'Shift', 'M'], label: 'Open the mods' },
  { keys: ['Ctrl', '1 – 9'], label: 'Go to a page by number' },
  { keys: ['Esc'], label: 'Close the dialog or menu on top' },
]

const LETTER_PAGES: Readonly<Record<string, PageId>> = { l: 'logs', m: 'mods', h: 'home' }

/** Listens for the shortcuts. Returns a function that stops this. */
export function installShortcuts(context: Context): () => void {
  const listener = (event: KeyboardEvent) => {
    // Another part of the page has handled this key already.
    if (event.defaultPrevented) return
    // The first steps cover everything that these keys open.
    if (document.querySelector('[data-wizard]')) return
    if (handle(event, context)) event.preventDefault()
  }
  window.addEventListener('keydown', listener)
  return () => window.removeEventListener('keydown', listener)
}

/** Returns true if the key is one of the launcher's shortcuts. */
function handle(event: KeyboardEvent, context: Context): boolean {
  const { ui, go } = context
  const key = shortcutKey(event)
  const modifier = event.ctrlKey || event.metaKey
  if (modifier && key === 'k') {
    ui.palette.toggle()
    return true
  }
  if (!modifier) {
    if (key === 'escape') return ui.closeTopLayer()
    if (key === 'f5') ui.refreshPage()
    return key === 'f5'
  }
  if (key === ',') {
    go('settings').catch(console.error)
    return true
  }
  if (isTyping(event.target)) return false
  if (key === '/') {
    ui.focusSearch()
    return true
  }
  if (key === 'r') {
    if (event.shiftKey) void reload()
    else ui.refreshPage()
    return true
  }
  if (event.shiftKey && key === 'd') {
    openDeveloperTools(context)
    return true
  }
  // On some keyboards, the digits in the top row need Shift, and `key` is another character.
  const digit = /^Digit(\d)$/.exec(event.code)?.[1] ?? key
  const page = event.shiftKey ? LETTER_PAGES[key] : navPages()[Number(digit) - 1]?.id
  if (page) go(page).catch(console.error)
  return page !== undefined
}

function openDeveloperTools({ api, store }: Context): void {
  if (store.get('settings.developer.enabled') !== true && store.get('app.isDev') !== true) return
  api.diag.openDevTools().catch(() => {})
}

function isTyping(target: EventTarget | null): boolean {
  return (
    target instanceof HTMLElement &&
    (target.isContentEditable || target.matches('input, textarea, [role="textbox"]'))
  )
}
