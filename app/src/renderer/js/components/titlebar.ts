/*
 * Builds the window's title bar and keeps it in step with the store. The factories below return
 * either a finished element or a node with a render function; mount() places the nodes once and
 * ties the render functions to store paths. The service status differs: its answer comes from a
 * request to the back end and lives in a closure, and the store only makes it redraw. destroy()
 * ends the store subscriptions.
 */
import type { ServiceHealth } from '../../../shared/records/telemetry.js'
import type { CommandPalette, ComponentHandle, Context } from '../app/context.js'
import { settings, store } from '../app/state.js'
import * as menu from '../core/contextmenu.js'
import { el, formatCount, formatDate, icon } from '../core/dom.js'
import * as toast from '../core/toast.js'
import { LAUNCHER_MARK_SRC } from './widgets/index.js'

/**
 * A failed request yields nothing but `reachable: false`, so every other field, latencyMs
 * included, may be missing.
 */
type Health = Pick<ServiceHealth, 'reachable'> & Partial<ServiceHealth>

/** Replaces the static title bar that the document shows until the scripts run. */
export function mount(container: HTMLElement, context: Context): ComponentHandle {
  const { api, ui } = context
  const version = versionPill()
  const status = statusPill(context)
  const bell = notificationBell(context)
  const maximise = windowButton('maximize', 'Maximise', () => api.window.toggleMaximize())
  // A double click on the bar itself toggles the window size. One on a button, or on an icon
  // inside it, is left out by closest(); otherwise two quick clicks on the bell would also resize
  // the window.
  const toggleMaximise = ({ target }: MouseEvent): void => {
    if (target instanceof Element && !target.closest('button')) api.window.toggleMaximize().catch(ignore)
  }

  container.replaceChildren(
    el('div', { class: 'titlebar__lead' }, [
      homeMark(context),
      el('span', { class: 'titlebar__title', text: 'PeltoLauncher' }),
      version.node,
      status.node,
    ]),
    paletteButton(ui.palette),
    el('div', { class: 'titlebar__controls' }, [
      bell.node,
      windowButton('minimize', 'Minimise', () => api.window.minimize()),
      maximise,
      windowButton('close', 'Close', () => api.window.close(), 'winbtn--close'),
    ]),
  )
  container.addEventListener('dblclick', toggleMaximise)

  // The watch() callbacks work with the value they are handed. status.render takes none and reads
  // the setting itself, so a plain subscription is enough.
  const stops = [
    store.watch('app.version', version.render),
    store.subscribe('settings.privacy.telemetry', status.render),
    store.watch('shell.maximized', maximized => {
      // Only an exact true counts as maximised; an undefined value shows Maximise.
      const [picture, label] = maximized === true ? ['restore', 'Restore'] : ['maximize', 'Maximise']
      // The click handler toggles, so one button serves both directions and only its picture and
      // name change.
      maximise.replaceChildren(icon(picture))
      maximise.dataset.tip = label
      maximise.setAttribute('aria-label', label)
    }),
    store.watch('notifications', bell.render),
  ]
  return {
    destroy() {
      for (const stop of stops) stop()
    },
  }
}

function homeMark({ go, ui }: Context): HTMLElement {
  // These entries depend on no state, so one list serves every opening.
  const entries: menu.MenuItems = [
    { id: 'servers', label: 'Servers', icon: 'server', onSelect: () => go('servers') },
    { id: 'mods', label: 'Mods', icon: 'package', onSelect: () => go('mods') },
    { id: 'settings', label: 'Settings', icon: 'sliders', onSelect: () => go('settings') },
    { separator: true },
    { id: 'about', label: 'About PeltoLauncher', icon: 'info', onSelect: () => ui.about() },
  ]
  return el(
    'button',
    {
      type: 'button',
      class: 'mark',
      'data-tip': 'Home',
      'aria-label': 'Go to Home',
      onClick: () => go('home'),
      onContextMenu: event => menu.openAtEvent(event, entries),
    },
    el('img', { src: LAUNCHER_MARK_SRC, alt: '', draggable: 'false' }),
  )
}

function versionPill() {
  const node = el('span', { class: 'pill pill--ghost' })
  const render = (version: string | undefined): void => {
    // Nothing watches builtAt on its own, so it has to be in the store by the time app.version
    // triggers this.
    const builtAt = store.get('app.builtAt')
    node.textContent = version || '—'
    node.dataset.tip = version ? `Version ${version}` : 'Version unknown'
    node.dataset.tipDetail = builtAt
      ? `Built ${formatDate(builtAt, { hour: undefined, minute: undefined })}`
      : 'Not a released build'
  }
  return { node, render }
}

/** Shows whether the launcher's service is responding. It checks once, and again after every click. */
function statusPill({ api }: Context) {
  /** Null until the first answer. */
  let reachable: boolean | null = null
  const dot = el('span', { class: 'dot dot--idle' })
  const text = el('span', { class: 'pill__text', text: 'Checking…' })
  const node = el(
    'button',
    {
      type: 'button',
      class: 'pill pill--status',
      'data-tip': 'Pelto’s service',
      'data-tip-detail': 'Looking whether it answers…',
      // Goes back to the waiting look first. check() stores the answer in `reachable` and redraws
      // before it returns, so the toast can rely on it.
      onClick: async () => {
        text.textContent = 'Checking…'
        dot.className = 'dot dot--idle'
        const { latencyMs } = await check()
        if (reachable) toast.info('Pelto’s service is online', `It answered in ${latencyMs ?? '—'} ms.`)
        else toast.info('Pelto’s service isn’t responding', 'You can still play. News may be missing.')
      },
    },
    [dot, text],
  )

  // A rejected request becomes an unreachable result, so callers need no error handling of their
  // own.
  async function check(): Promise<Health> {
    const health: Health = await api.telemetry.health().catch((error: unknown) => {
      // Hide the status if the back end has no such request.
      node.hidden = error instanceof Error && 'code' in error && error.code === 'E_NO_HANDLER'
      return { reachable: false }
    })
    // Anything but a clear yes counts as no answer.
    reachable = health?.reachable === true
    render()
    return health
  }

  function render(): void {
    // Before the first answer, a change of the telemetry setting must not replace "Checking…".
    if (reachable === null) return
    // The words follow the setting first, but the dot follows the service alone. With reports off
    // and no answer, the pill reads "Reports off" beside a warning dot.
    const [word, detail] =
      settings('privacy.telemetry') === 'off'
        ? ['Reports off', 'This launcher sends no reports.']
        : reachable
          ? ['Pelto is up', 'Its service answered when the launcher last looked. Click to look again.']
          : ['No answer from Pelto', 'You can still play. Click to look again.']
    dot.className = `dot dot--${reachable ? 'ok' : 'warn'}`
    text.textContent = word
    node.dataset.tipDetail = detail
  }

  // Not awaited: the pill is placed at once, reading "Checking…", and the answer fills it in
  // later.
  void check()
  return { node, render }
}

/**
 * "Ctrl K" is only a hint here; the button itself handles just the click.
 */
function paletteButton(palette: CommandPalette): HTMLElement {
  return el(
    'button',
    {
      type: 'button',
      class: 'omni',
      'aria-label': 'Open the command palette',
      onClick: () => palette.show(),
    },
    [
      icon('search'),
      el('span', { text: 'Search or run a command…' }),
      el('span', { class: 'kbd', text: 'Ctrl K' }),
    ],
  )
}

function notificationBell({ ui }: Context) {
  const badge = el('span', { class: 'badge count hidden', text: '0' })
  const node: HTMLButtonElement = el(
    'button',
    {
      type: 'button',
      class: 'winbtn winbtn--hub',
      'aria-haspopup': 'dialog',
      'aria-expanded': 'false',
      onClick: () => ui.notifications.toggle(node),
    },
    [icon('bell'), badge],
  )
  const render = (items: readonly { read: boolean }[] | undefined): void => {
    // A missing list counts as empty, and an entry without a `read` flag as unread. Three entries
    // of which one is read give a badge of 2.
    const count = (items ?? []).filter(({ read }) => read !== true).length
    badge.textContent = String(count)
    badge.classList.toggle('hidden', count === 0)
    const tip = count === 0 ? 'Notifications' : formatCount(count, 'unread notification')
    node.dataset.tip = tip
    // The label replaces the button's content as its name for screen readers, so the count has to
    // be part of it.
    node.setAttribute('aria-label', tip)
  }
  return { node, render }
}

/**
 * `act` must return a promise, because its rejection is caught here. `look` is an extra class;
 * trim() removes the space that an empty one leaves.
 */
function windowButton(picture: string, label: string, act: () => Promise<unknown>, look = ''): HTMLElement {
  return el(
    'button',
    {
      type: 'button',
      class: `winbtn ${look}`.trim(),
      'data-tip': label,
      'aria-label': label,
      onClick: () => act().catch(ignore),
    },
    icon(picture),
  )
}

/**
 * Swallows failed window commands. Nothing needs rolling back, since the maximise button changes
 * only when the store reports shell.maximized.
 */
function ignore(): void {}
