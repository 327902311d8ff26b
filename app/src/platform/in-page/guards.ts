import { tell } from './link.js'

/**
 * Keys that would show the player a browser: with Ctrl (or Command), and alone. The page still sees them.
 * Reloading is left to the developer, who has the tools for it.
 */
const KEYS_WITH_CONTROL = new Set([...'defghjklmnoprstuw', '+', '-', '=', '0', 'Tab', 'F4'])
const KEYS_ALONE = new Set(['F1', 'F3', 'F5', 'F6', 'F7', 'F10', 'F11', 'F12'])

/** Asking for these is refused by the browser without a word. */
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
  // The browser's own menu offers to print, to save and to go back.
  addEventListener('contextmenu', refuseQuietly, true)
  for (const [owner, method, name] of PERMISSIONS) reportPermission(owner(), method, name)
}

/** Foreign web pages are stopped in the back end; these addresses never ask it. */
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

/** The system closes a window unless its page objects; then the back end is asked. */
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

/** A middle click, or one with a key held, asks the browser for a new tab or window. */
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
 * Keeps the browser from acting, while the page still finds the event as if nobody had touched it: to the
 * page a cancelled event is one that another of its own parts has taken.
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
  addEventListener(
    'keydown',
    event => {
      const control = event.ctrlKey || event.metaKey
      const key = event.key.length === 1 ? event.key.toLowerCase() : event.key
      // With Shift it is the right-click of keyboards without a menu key.
      const isAlone = KEYS_ALONE.has(key) && !(key === 'F10' && event.shiftKey)
      // Only while it is needed: a wheel listener that may cancel makes all scrolling wait for the page.
      if (control) addEventListener('wheel', stopZoom, { passive: false })
      if (developerTools && (event.key === 'F12' || (control && event.shiftKey && key === 'i'))) {
        event.preventDefault()
        tell({ type: 'developerTools' })
      } else if (control ? KEYS_WITH_CONTROL.has(key) : isAlone) {
        refuseQuietly(event)
      } else if (event.altKey && /^(Arrow(Left|Right)|Home)$/.test(key)) {
        refuseQuietly(event)
      } else if (event.shiftKey && (key === 'Escape' || (control && key === 'Delete'))) {
        // The browser's task manager, and the deleting of its history.
        refuseQuietly(event)
      }
    },
    true,
  )
  addEventListener('keyup', () => removeEventListener('wheel', stopZoom), true)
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
