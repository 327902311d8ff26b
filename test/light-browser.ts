import { existsSync } from 'node:fs'
import { join } from 'node:path'

/**
 * The path for `PELTO_BROWSER` to the same browser without windows, if Debian's package of it is installed. It starts
 * with a quarter of the work, and most tests only need its page.
 */
export function lightBrowser(): string | undefined {
  const isInstalled = process.platform === 'linux' && existsSync('/usr/lib/chromium/chromium-headless-shell')
  return isInstalled ? join(import.meta.dirname, '../light-browser.sh') : undefined
}
