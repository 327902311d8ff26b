/** Brings the window to life: the first state, the look, the parts of the window, the first page. */

import type { Context } from './app/context.js'
import { createToastActionHandler, showConnection, wire } from './app/events.js'
import * as router from './app/router.js'
import { installShortcuts } from './app/shortcuts.js'
import {
  bindApi,
  flushSettings,
  getApi,
  patch,
  readStatistics,
  setSetting,
  settings,
  store,
} from './app/state.js'
import ui, { init as initUi } from './app/ui/index.js'
import { mount as mountAmbient } from './components/ambient/index.js'
import { mount as mountAssistant } from './components/assistant.js'
import * as palette from './components/command-palette.js'
import { mount as mountCursorTrail } from './components/cursor-trail.js'
import { mount as mountDropzone } from './components/dropzone.js'
import { mount as mountSidebar } from './components/sidebar/index.js'
import { mount as mountTitlebar } from './components/titlebar.js'
import { mount as mountWallpaper } from './components/wallpaper.js'
import { maybeRun } from './components/wizard/index.js'
import { applyAppearance } from './core/appearance.js'
import * as contextMenu from './core/contextmenu.js'
import { el, handFocusOn, installIcons, messageOf } from './core/dom.js'
import { bootstrap, env, getPathForFile } from './core/ipc.js'
import * as modal from './core/modal.js'
import { speak } from './core/speak.js'
import * as toast from './core/toast.js'
import * as tooltip from './core/tooltip.js'
import { PAGES } from './pages/index.js'

/**
 * The build joins all modules into one file. The self-check and the tests reach into the running page by these.
 */
export * from './app/state.js'
export { palette, router, ui }

/** How far the launcher got while starting, and later errors, for diagnostics. */
interface BootTrail {
  stage: string
  errors: string[]
  done?: boolean
  failed?: boolean
}

const SPLASH_FADE = 620 // ms
const PAGE_LIMIT = 4000 // ms
const WINDOW_REQUESTS: Readonly<Record<string, string>> = {
  minimize: 'window:minimize',
  maximize: 'window:toggleMaximize',
  close: 'window:close',
}

const splash = document.getElementById('boot')
const statusLine = document.getElementById('bootStatus')
let hasTrail = false
const bootTrail: BootTrail = { stage: 'Starting up…', errors: [] }
Object.assign(window, { peltoBoot: bootTrail })

window.addEventListener('error', event => {
  bootTrail.errors.push(event.message || String(event.error))
})
window.addEventListener('unhandledrejection', ({ reason }) => {
  bootTrail.errors.push(messageOf(reason, String(reason)))
})

const context: Context = {
  get api() {
    const api = getApi()
    if (!api) throw new Error('The back end has not answered yet')
    return api
  },
  store,
  settings,
  setSetting,
  patch,
  env,
  getPathForFile,
  go: router.go,
  ui,
  toast,
  router,
  status,
}
initUi(context)
const frame = holdFrame()
boot().catch(fail)

if (/dev/i.test(env.shellVersion ?? '')) {
  Object.defineProperty(window, 'peltoDebug', { value: { store, context, router }, configurable: true })
}

// ---------------------------------------------------------------- start

async function boot(): Promise<Context> {
  status('Waking up…')
  const [api] = await Promise.all([bootstrap(), installIcons()])
  bindApi(api)

  // Read the state last, and await nothing between here and `wire`: otherwise the page could miss a change.
  const [info, net, state] = await Promise.all([
    api.app.info().catch(() => ({})),
    api.net.status().catch(() => null),
    api.shell.state(),
  ])
  patch({ ...state, app: info, ready: true, ...(net ? { net } : {}) })
  if (net) showConnection(net.online)

  status('Getting your theme ready…')
  applyLook()
  showSidebar()

  status('Opening the window…')
  mountParts()

  status('Checking for news…')
  wire(context)
  installShortcuts(context)
  watchSettings()
  store.subscribe('play.state', speakOfGame)
  // Nothing reports midnight. When the player comes back the next morning, "today" has to start at zero.
  window.addEventListener('focus', () => void readStatistics())

  status('Almost there…')
  const { firstRun, page } = store.state.shell
  const wanted = firstRun ? settings('general.startPage') : page
  const opened = router.go(router.pageById(wanted)?.id ?? 'home', {}, { keepScroll: false })
  // A page that loads slowly, or never, must not keep the player from the others.
  await Promise.race([opened, new Promise(resolve => setTimeout(resolve, PAGE_LIMIT))])

  if (splash) {
    splash.dataset.done = 'true'
    setTimeout(() => splash.remove(), SPLASH_FADE)
  }
  if (firstRun) maybeRun(context).catch(error => console.error('The first steps failed', error))
  bootTrail.done = true
  return context
}

/** Mounts the parts that stay as long as the window. */
function mountParts(): void {
  toast.init({
    container: document.getElementById('toasts'),
    enabled: toastsWanted(),
    actionHandler: createToastActionHandler(context),
  })
  modal.init(document.getElementById('modalLayer'))
  tooltip.init(document.getElementById('tooltipLayer'))
  contextMenu.init(document.getElementById('menuLayer'))
  handFocusOn()

  const titlebar = document.getElementById('titlebar')
  if (titlebar) {
    mountTitlebar(titlebar, context)
    frame.abort()
  }
  const sidebar = document.getElementById('sidebar')
  if (sidebar) mountSidebar(sidebar, context)

  for (const page of PAGES) router.register(page)
  router.init({ container: document.getElementById('pageStack'), context })

  palette.init(document.getElementById('paletteLayer'), context)
  mountDropzone(context)
  mountAssistant(context)
  document.getElementById('ambient')?.removeAttribute('hidden')
  mountWallpaper()
  mountAmbient()
  showTrail()
}

/** Mounts the pointer's sparkles when they are first needed. After that, they follow the settings themselves. */
function showTrail(): void {
  if (hasTrail || !settings('appearance.cursorTrail') || settings('appearance.motion') === 'off') return
  hasTrail = true
  try {
    mountCursorTrail()
  } catch (error) {
    console.error('The pointer goes without its sparkles', error)
  }
}

function watchSettings(): void {
  // Send the last edits however the window is closed. `pagehide` may be too late.
  window.addEventListener('beforeunload', () => void flushSettings())
  store.subscribe(['settings.appearance', 'settings.performance'], applyLook)
  store.subscribe(['settings.appearance.cursorTrail', 'settings.appearance.motion'], showTrail)
  store.subscribe(['settings.notifications.toasts', 'settings.notifications.doNotDisturb'], () =>
    toast.setEnabled(toastsWanted()),
  )
  store.watch('settings.notifications.sounds', wanted => toast.setSounds(wanted === true))
  store.subscribe('settings.appearance.sidebarCompact', showSidebar)
}

/** On the screen, the button for playing shows this. */
function speakOfGame(): void {
  const { state } = store.state.play
  if (state === 'preparing') speak('Getting the game ready')
  else if (state === 'running') speak('The game is running')
  else if (state === 'stopped') speak('The game has ended')
}

// ---------------------------------------------------------------- what the settings decide

function applyLook(): void {
  applyAppearance(settings())
}

function toastsWanted(): boolean {
  return settings('notifications.toasts') !== false && settings('notifications.doNotDisturb') !== true
}

function showSidebar(): void {
  const collapsed = settings('appearance.sidebarCompact') !== false
  document.getElementById('shell')?.setAttribute('data-collapsed', String(collapsed))
  patch({ shell: { collapsed } })
}

// ---------------------------------------------------------------- splash

function status(text: string): void {
  bootTrail.stage = text
  if (statusLine) statusLine.textContent = text
}

function fail(error: unknown): void {
  console.error('The launcher could not start', error)
  bootTrail.errors.push(`Start failed: ${messageOf(error, String(error))}`)
  bootTrail.failed = true
  if (!splash) return
  splash.dataset.failed = 'true'
  const button = (label: string, look: string, onClick: () => void) =>
    el('button', { type: 'button', class: `btn ${look}`, onClick }, el('span', { text: label }))
  splash.append(
    el('div', { class: 'boot__headline', role: 'alert', text: 'The launcher didn’t start' }),
    el('div', { class: 'boot__status', text: messageOf(error, String(error)) }),
    el('div', { class: 'boot__actions' }, [
      button('Try again', 'btn--primary', () => location.reload()),
      button('Close', '', () => askWindow('close')),
    ]),
  )
}

/** Makes the window's buttons work until the title bar is mounted, or for good if the start fails. */
function holdFrame(): AbortController {
  const controller = new AbortController()
  document.getElementById('titlebar')?.addEventListener(
    'click',
    ({ target }) => {
      const button = target instanceof Element ? target.closest<HTMLElement>('[data-window]') : null
      if (button?.dataset.window) askWindow(button.dataset.window)
    },
    controller,
  )
  return controller
}

function askWindow(wish: string): void {
  const channel = WINDOW_REQUESTS[wish]
  if (channel) pelto.invoke(channel).catch(console.error)
}
