/** Notices changes in the mods folders that the launcher hasn't made. */
import { type FSWatcher, statSync, watch as watchFolder } from 'node:fs'
import { isDeepStrictEqual } from 'node:util'
import { messageOf } from '../../util/errors.js'
import { logger } from '../../util/logger.js'
import * as instances from '../instances.js'
import { isWorkingWith, makeModsFolder } from './folder.js'
import { list, overview, tell } from './library.js'

interface Watch {
  dir: string
  /** Identifies the folder, in case another one takes its place. */
  identity: string | undefined
  watcher: FSWatcher
  timer?: NodeJS.Timeout
  /** Something has changed while the launcher wasn't installing anything there. */
  isChangedByOthers: boolean
  isLooking: boolean
}

/** How long to wait after the last of several changes. */
const QUIET_MS = 400
/** How soon to look again if a jar is still being copied. */
const UNFINISHED_MS = 1000
/** How soon to look again if the folder is missing. */
const AWAY_MS = 2000

const log = logger.scope('mods')
const watches = new Map<string, Watch>()

/** Watches an instance's mods folder until `unwatchAll`. Never throws. */
export function watch(instanceId: string): void {
  if (!instances.get(instanceId)) return
  const dir = instances.modsPath(instanceId)
  const known = watches.get(instanceId)
  if (known?.dir === dir && known.identity !== undefined && known.identity === identityOf(dir)) return
  // The instance has another game folder now, or the folder was replaced.
  unwatch(instanceId)
  try {
    makeModsFolder(instanceId)
    const watcher = watchFolder(dir, { persistent: false }, () => {
      entry.isChangedByOthers ||= !isWorkingWith(instanceId)
      lookSoon(instanceId, QUIET_MS)
    })
    const entry: Watch = {
      dir,
      identity: identityOf(dir),
      watcher,
      isChangedByOthers: false,
      isLooking: false,
    }
    watcher.on('error', error => {
      log.warn(`${dir} can't be watched any more: ${messageOf(error)}`)
      if (watches.get(instanceId) === entry) waitFor(instanceId, entry)
    })
    watches.set(instanceId, entry)
    // The folder was replaced. Files may have been added before the new watcher was ready.
    if (known?.dir !== dir) return
    entry.isChangedByOthers = true
    lookSoon(instanceId, QUIET_MS)
  } catch (error) {
    log.warn(`${dir} can't be watched: ${messageOf(error)}`)
  }
}

export function unwatchAll(): void {
  for (const instanceId of [...watches.keys()]) unwatch(instanceId)
}

/**
 * Call it before deleting the folder, too: some systems can't delete a watched one. Returns false if it
 * wasn't watched.
 */
export function unwatch(instanceId: string): boolean {
  const entry = watches.get(instanceId)
  if (!entry) return false
  watches.delete(instanceId)
  clearTimeout(entry.timer)
  entry.watcher.close()
  return true
}

/**
 * Stops watching a deleted folder and waits until it exists again. A watcher doesn't notice that, and keeps
 * some systems from deleting the folder completely.
 */
function waitFor(instanceId: string, entry: Watch): void {
  entry.watcher.close()
  entry.identity = undefined
  entry.isChangedByOthers = true
  lookSoon(instanceId, AWAY_MS)
}

function identityOf(dir: string): string | undefined {
  try {
    const { ino, birthtimeMs } = statSync(dir)
    // A new folder may get the same file number, but not the same time.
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
  const entry = watches.get(instanceId)
  if (!entry) return
  // Two at once would only slow each other down.
  if (entry.isLooking) return lookSoon(instanceId, QUIET_MS)
  entry.isLooking = true
  try {
    const known = overview(instanceId)
    const { isChangedByOthers } = entry
    entry.isChangedByOthers = false
    const { mods, stats, missing } = await list(instanceId)
    if (entry !== watches.get(instanceId)) return
    if (missing) waitFor(instanceId, entry)
    else watch(instanceId)
    // Most of the launcher's own changes have been counted already.
    if (isChangedByOthers && !isDeepStrictEqual(known, stats)) {
      tell({ type: 'folder', instanceId, stats, count: mods.length })
    }
    if (stats.unfinished > 0) lookSoon(instanceId, UNFINISHED_MS)
  } catch (error) {
    log.warn(`The mods of ${instanceId} could not be listed: ${messageOf(error)}`)
  } finally {
    entry.isLooking = false
  }
}
