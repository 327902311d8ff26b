/** Notices what happens in the mods folders behind the launcher's back. */
import { type FSWatcher, watch as watchFolder } from 'node:fs'
import { isDeepStrictEqual } from 'node:util'
import { messageOf } from '../../util/errors.js'
import { makeFolder } from '../../util/files.js'
import { logger } from '../../util/logger.js'
import * as instances from '../instances.js'
import { list, overview, tell } from './library.js'

interface Watch {
  dir: string
  watcher: FSWatcher
  timer?: NodeJS.Timeout
}

/** After the last change of a burst. */
const QUIET_MS = 400
/** Until the next look at a folder in which a jar is still being copied. */
const UNFINISHED_MS = 1000

const log = logger.scope('mods')
const watches = new Map<string, Watch>()

/** Follows an instance's mods folder until `unwatchAll`. Never fails. */
export function watch(instanceId: string): void {
  if (!instances.get(instanceId)) return
  const dir = instances.modsPath(instanceId)
  if (watches.get(instanceId)?.dir === dir) return
  // The player may have given the instance another game folder.
  unwatch(instanceId)
  try {
    makeFolder(dir)
    const watcher = watchFolder(dir, { persistent: false }, () => lookSoon(instanceId, QUIET_MS))
    watcher.on('error', error => {
      log.warn(`${dir} can't be watched any more: ${messageOf(error)}`)
      unwatch(instanceId)
    })
    watches.set(instanceId, { dir, watcher })
  } catch (error) {
    log.warn(`${dir} can't be watched: ${messageOf(error)}`)
  }
}

export function unwatchAll(): void {
  for (const instanceId of [...watches.keys()]) unwatch(instanceId)
}

/** Also before the folder is deleted: some systems keep one that is watched. False when it wasn't. */
export function unwatch(instanceId: string): boolean {
  const entry = watches.get(instanceId)
  if (!entry) return false
  watches.delete(instanceId)
  clearTimeout(entry.timer)
  entry.watcher.close()
  return true
}

function lookSoon(instanceId: string, delayMs: number): void {
  const entry = watches.get(instanceId)
  if (!entry) return
  clearTimeout(entry.timer)
  entry.timer = setTimeout(() => look(instanceId), delayMs).unref()
}

async function look(instanceId: string): Promise<void> {
  try {
    const known = overview(instanceId)
    const { mods, stats, missing } = await list(instanceId)
    // A folder that was deleted sends no more news, even when it comes back.
    if (missing) unwatch(instanceId)
    // What the launcher itself changes is counted when it happens.
    if (!isDeepStrictEqual(known, stats)) {
      tell({ type: 'folder', instanceId, stats, count: mods.length })
    }
    if (stats.unfinished > 0) lookSoon(instanceId, UNFINISHED_MS)
  } catch (error) {
    log.warn(`The mods of ${instanceId} could not be listed: ${messageOf(error)}`)
  }
}
