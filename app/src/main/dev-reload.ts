/** For development: reloads the page or restarts the launcher when its build changes. */
import { watch } from 'node:fs'
import { restart } from './page/restart.js'
import * as mainWindow from './page/window.js'
import { messageOf } from './util/errors.js'
import { logger } from './util/logger.js'
import { debounceTrailing } from './util/timing.js'

const SETTLED_MS = 180
const IGNORED = /\.(log|tmp|swp)$/

const log = logger.scope('dev')

export function watchForDevReload(pageFolder: string, backEndFolder: string): void {
  watchTree(
    pageFolder,
    file => {
      log.info(`${file ?? 'A file'} of the page has changed: reloading it`)
      mainWindow.get()?.page.reload()
    },
    'page',
  )
  watchTree(
    backEndFolder,
    file => {
      log.info(`${file ?? 'A file'} of the back end has changed: restarting`)
      restart()
    },
    'back end',
  )
}

/** Calls `onChange` once for a burst of changes below a folder, with the last file's name where known. */
export function watchTree(folder: string, onChange: (file: string | undefined) => void, label: string): void {
  const changed = debounceTrailing(onChange, SETTLED_MS)
  try {
    const watcher = watch(folder, { recursive: true, persistent: false }, (_, name) => {
      if (name === null || !IGNORED.test(name)) changed(name ?? undefined)
    })
    watcher.on('error', error => log.warn(`The ${label} is no longer watched: ${error.message}`))
    log.info(`Watching the ${label} for changes`)
  } catch (error) {
    log.warn(`The ${label} can't be watched: ${messageOf(error)}`)
  }
}
