import { shortcutKey } from '../../shared/shortcut-key.js'
import { tell } from './link.js'

/**
 * Keys with which the player would notice the browser: first with Ctrl (or Command), then alone. The page
 * still receives them. Developers can reload the page with the browser's tools. Ctrl+0 isn't among them: it
 * undoes a zoom that has slipped through.
 */
const KEYS_WITH_CONTROL = new Set([...'defghjklmnoprstuw', '+', '-', '=', 'tab', 'f4'])
/** With Shift as well, these open the developer tools. Ctrl+C alone copies. */
const KEYS_WITH_CONTROL_AND_SHIFT = new Set('ci')
const KEYS_ALONE = new Set(['f1', 'f3', 'f5', 'f6', 'f7', 'f10', 'f11', 'f12'])

/** The browser refuses these permissions silently, so calls are reported from here. */
const PERMISSIONS: [owner: () => object | undefined, method: string, name: string][] = [
  [() => Reflect.get(globalThis, 'Notification'), 'requestPermission', 'notifications'],
  [() => navigator.geolocation, 'getCurrentPosition', 'geolocation'],
  [() => navigator.geolocation, 'watchPosition', 'geolocation'],
  [() => navigator.mediaDevices, 'getUserMedia', 'camera or microphone'],
  [() => navigator.mediaDevices, 'getDisplayMedia', 'screen capture'],
  [() => navigator.clipboard, 'read', 'clipboard'],
  [() => navigator.clipboard, 'readText', 'clipboard'],
]

export function guardPage(developerTools: boolean): void {
  guardNavigation()
  guardClicks()
  guardKeys(developerTools)
  guardClosing()
  // The browser's own menu offers printing, saving and going back.
  addEventListener('contextmenu', refuseQuietly, true)
  for (const [owner, method, name] of PERMISSIONS) reportPermission(owner(), method, name)
}

/**
 * The back end stops requests for foreign web pages. Other kinds of addresses cause no request, so they are
 * stopped here.
 */
function guardNavigation(): void {
  const { navigation } = globalThis
  navigation?.addEventListener('navigate', event => {
    const { destination, downloadRequest, cancelable } = event
    const { protocol, href } = new URL(destination.url)
    if (!cancelable || downloadRequest !== null || /^https?:$/.test(protocol)) return
    event.preventDefault()
    tell({ type: 'refused', what: 'navigation', name: href })
  })
}

/** Objects whenever the window is about to close, because only then does the browser ask the back end. */
function guardClosing(): void {
  let leaving = false
  globalThis.navigation?.addEventListener('navigate', () => {
    leaving = true
    setTimeout(() => {
      leaving = false
    })
  })
  addEventListener('beforeunload', event => {
    if (!leaving) event.preventDefault()
  })
}

/** A middle click, or a click with a key held down, would open a new tab or window. */
function guardClicks(): void {
  const guard = (event: MouseEvent) => {
    const special = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey
    if (special && event.composedPath().some(isLink)) event.preventDefault()
  }
  addEventListener('click', guard, true)
  addEventListener('auxclick', guard, true)
}

function isLink(target: EventTarget): boolean {
  return target instanceof HTMLAnchorElement || target instanceof SVGAElement
}

/**
 * Stops the browser's own action without the page noticing. Otherwise, the page would think that another of
 * its handlers has used the event.
 */
function refuseQuietly(event: Event): void {
  event.preventDefault()
  let taken = false
  Object.defineProperties(event, {
    defaultPrevented: { get: () => taken },
    preventDefault: {
      value: () => {
        taken = true
      },
    },
  })
}

function guardKeys(developerTools: boolean): void {
  const stopZoom = (event: WheelEvent) => {
    if (event.ctrlKey) event.preventDefault()
  }
  // Added only while it is needed, because scrolling has to wait for a wheel listener that can cancel it.
  const watchWheel = ({ ctrlKey, metaKey }: KeyboardEvent | PointerEvent) => {
    if (ctrlKey || metaKey) addEventListener('wheel', stopZoom, { passive: false })
    else removeEventListener('wheel', stopZoom)
  }
  addEventListener(
    'keydown',
    event => {
      const control = event.ctrlKey || event.metaKey
      const key = shortcutKey(event)
      // Shift+F10 opens the context menu on keyboards without a menu key.
      const isAlone = KEYS_ALONE.has(key) && !(key === 'f10' && event.shiftKey)
      watchWheel(event)
      if (developerTools && (key === 'f12' || (control && event.shiftKey && key === 'i'))) {
        event.preventDefault()
        tell({ type: 'developerTools' })
      } else if (control ? KEYS_WITH_CONTROL.has(key) : isAlone) {
        refuseQuietly(event)
      } else if (control && event.shiftKey && KEYS_WITH_CONTROL_AND_SHIFT.has(key)) {
        refuseQuietly(event)
      } else if (event.altKey && /^(arrow(left|right)|home)$/.test(key)) {
        refuseQuietly(event)
      } else if (event.shiftKey && (key === 'escape' || (control && key === 'delete'))) {
        // These open the browser's task manager and the dialog for clearing its history.
        refuseQuietly(event)
      }
    },
    true,
  )
  addEventListener('keyup', watchWheel, true)
  // While another window has the focus, only the pointer tells that the key is held.
  addEventListener('pointermove', watchWheel, true)
}

function reportPermission(owner: object | undefined, method: string, name: string): void {
  const original = owner && Reflect.get(owner, method)
  if (!owner || typeof original !== 'function') return
  Object.defineProperty(owner, method, {
    configurable: true,
    writable: true,
    value(...args: unknown[]) {
      tell({ type: 'refused', what: 'permission', name })
      return Reflect.apply(original, this, args)
    },
  })
}
