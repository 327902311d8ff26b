// The windows are drawn by the Chromium-family browser of the machine; this makes sure that there is one.
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { installPrograms, root } from './prepare.mjs'

export async function ensureBrowser() {
  const { findBrowser } = await import(pathToFileURL(join(root, 'app/dist/platform/find-browser.js')).href)
  if (findBrowser()) return
  // Ordinary users need the sandbox where the system forbids user namespaces.
  installPrograms('the browser that draws the window', 'chromium', 'chromium-sandbox')
  if (findBrowser()) return
  console.error(
    'PeltoLauncher draws its window with Chromium, Chrome or Edge: install one of them, or name its program in PELTO_BROWSER.',
  )
  process.exit(1)
}
