// Makes sure that this computer has a browser of the Chromium family, which draws the launcher's windows.
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { installPrograms, root } from './prepare.mjs'

/** `others` are packages that only help where this computer has to install its browser anyway. */
export async function ensureBrowser(...others) {
  const { findBrowser } = await import(pathToFileURL(join(root, 'app/dist/platform/find-browser.js')).href)
  if (findBrowser()) return
  const named = process.env.PELTO_BROWSER
  if (named) {
    console.error(`PELTO_BROWSER is set to ${named}, but there is no such program.`)
    process.exit(1)
  }
  // Without root, the browser needs the sandbox package on systems that forbid user namespaces.
  installPrograms('the browser that draws the window', 'chromium', 'chromium-sandbox', ...others)
  if (findBrowser()) return
  console.error(
    'PeltoLauncher draws its window with Chromium, Chrome or Edge: install one of them, or put its path in PELTO_BROWSER.',
  )
  process.exit(1)
}
