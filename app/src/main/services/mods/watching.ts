/** Notices what happens in the mods folders behind the launcher's back. */
import { type FSWatcher, statSync, watch as watchFolder } from 'node:fs'
import { isDeepStrictEqual } from 'node:util'
import { messageOf } from '../../util/errors.js'
import { makeFolder } from '../../util/files.js'
import { logger } from '../../util/logger.js'
import * as instances from '../instances.js'
import { list, overview, tell } from './library.js'

interface Watch {
  dir: string
  /** Tells the folder from another one that takes its place. */
  identity: string | undefined
  watcher: FSWatcher
  timer?: NodeJS.Timeout
}

/** After the last change of a burst. */
const QUIET_MS = 400
/** Until the next look at a folder in which a jar is still being copied. */
const UNFINISHED_MS = 1000
/** Until the next look for a folder that was taken away. */
const AWAY_MS = 2000

const log = logger.scope('mods')
const watches = new Map<string, Watch>()

/** Follows an instance's mods folder until `unwatchAll`. Never fails. */
export function watch(instanceId: string): void {
  if (!instances.get(instanceId)) return
  const dir = instances.modsPath(instanceId)
  const known = watches.get(instanceId)
  if (known?.dir === dir && known.identity !== undefined && known.identity === identityOf(dir)) return
  // The player may have given the instance another game folder, or replaced this one.
  unwatch(instanceId)
  try {
    makeFolder(dir)
    const watcher = watchFolder(dir, { persistent: false }, () => lookSoon(instanceId, QUIET_MS))
    const entry: Watch = { dir, identity: identityOf(dir), watcher }
    watcher.on('error', error => {
      log.warn(`${dir} can't be watched any more: ${messageOf(error)}`)
      if (watches.get(instanceId) === entry) waitFor(instanceId, entry)
    })
    watches.set(instanceId, entry)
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

/** A folder that was deleted sends no more news, even when it comes back. Some systems keep one that is watched. */
function waitFor(instanceId: string, entry: Watch): void {
  entry.watcher.close()
  entry.identity = undefined
  lookSoon(instanceId, AWAY_MS)
}

function identityOf(dir: string): string | undefined {
  try {
    const { ino, birthtimeMs } = statSync(dir)
    // The number alone may be given to the next folder.
    return `${ino} ${birthtimeMs}`
  } catch {
    return undefined
  }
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
    const entry = watches.get(instanceId)
    const { mods, stats, missing } = await list(instanceId)
    if (!entry || entry !== watches.get(instanceId)) return
    if (missing) waitFor(instanceId, entry)
    else watch(instanceId)
    // Files may have come between the listing and the new watch.
    if (entry !== watches.get(instanceId)) lookSoon(instanceId, QUIET_MS)
    // What the launcher itself changes is counted when it happens.
    if (!isDeepStrictEqual(known, stats)) {
      tell({ type: 'folder', instanceId, stats, count: mods.length })
    }
    if (stats.unfinished > 0) lookSoon(instanceId, UNFINISHED_MS)
  } catch (error) {
    log.warn(`The mods of ${instanceId} could not be listed: ${messageOf(error)}`)
  }
}
