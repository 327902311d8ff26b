/**
 * Runs in every document before its own scripts. `early-script.ts` joins these modules into one script, so
 * they may only import each other.
 */
import type { BridgeShell } from '../types.js'
import { filesFound, filesOf, getPathForFile, watchFiles } from './files.js'
import { guardPage } from './guards.js'
import { connect, invoke, off, on, tell } from './link.js'
import type { PageSetup } from './protocol.js'
import { watchTitleBar } from './title-bar.js'

export function start(setup: PageSetup, createBridge: (shell: BridgeShell) => unknown): void {
  const send = Reflect.get(globalThis, setup.sender)
  // Comes before the check, so that frames and other origins lose the function, too.
  Reflect.deleteProperty(globalThis, setup.sender)
  if (self !== top || location.origin !== setup.origin || typeof send !== 'function') return

  // Comes before the other steps, because `tell` sends nothing until `connect` has set the send
  // function.
  connect(text => send(text), setup.receiver, { filesOf, filesFound })
  guardPage(setup.developerTools)
  watchFiles()
  if (setup.frameless) watchTitleBar()
  addEventListener('resize', () => tell({ type: 'resized' }))
  addEventListener('DOMContentLoaded', () => {
    // The first callback still runs before a frame is painted; the second runs in the following
    // frame.
    requestAnimationFrame(() => requestAnimationFrame(() => tell({ type: 'drawn' })))
  })

  const { platform, arch, versions } = setup
  const bridge = createBridge({ invoke, on, off, getPathForFile, platform, arch, versions })
  // Without `writable` and `configurable`, scripts of the page can neither replace nor delete the
  // bridge.
  Object.defineProperty(globalThis, setup.bridgeGlobal, { value: bridge, enumerable: true })
}
