// The windows are drawn by the Chromium-family browser of the machine; this makes sure that there is one.
import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { root } from './prepare.mjs'

export async function ensureBrowser() {
  const { findBrowser } = await import(pathToFileURL(join(root, 'app/dist/platform/find-browser.js')).href)
  if (findBrowser()) return
  if (process.getuid?.() === 0 && existsSync('/usr/bin/apt-get')) {
    console.log('Installing the browser that draws the window …')
    const options = {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    }
    spawnSync('apt-get', ['update', '-qq'], options)
    const install = name =>
      spawnSync('apt-get', ['install', '-y', '-qq', '--no-install-recommends', name], options)
    install('chromium')
    // Ordinary users need it where the system forbids user namespaces. Not every system has it apart.
    install('chromium-sandbox')
    if (findBrowser()) return
  }
  console.error(
    'PeltoLauncher draws its window with Chromium, Chrome or Edge: install one of them, or name its program in PELTO_BROWSER.',
  )
  process.exit(1)
}
