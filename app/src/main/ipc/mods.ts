/** The requests about the mods of the current instance. */

import { basename } from 'node:path'
import { system } from '../../platform/index.js'
import type { ModListResult, ModProgressEvent, WithModStats } from '../../shared/records/mods.js'
import { send } from '../page/push.js'
import { warnOfFlag } from '../page/toasts.js'
import * as instances from '../services/instances.js'
import * as modrinth from '../services/modrinth.js'
import * as mods from '../services/mods/index.js'
import * as settings from '../services/settings.js'
import { amount } from '../util/amount.js'
import { messageOf } from '../util/errors.js'
import { logger } from '../util/logger.js'
import { currentInstanceId } from './current-instance.js'
import { define } from './registry.js'

const MAX_FILES = 200
/**
 * A path has to be shorter than this: 4095 characters pass, 4096 don't.
 */
const MAX_PATH_LENGTH = 4096

const log = logger.scope('mods')

// Both requests share a handler, so a refresh also makes the folder if needed and may start the
// watching.
define('mods:list', listAndWatch)
define('mods:refresh', listAndWatch)

define('mods:setEnabled', async ({ id, enabled, instanceId: wanted }) => {
  // Settled once, before anything is awaited, so that the change and the stats concern the same
  // instance even if the player selects another one meanwhile.
  const instanceId = chosen(wanted)
  const result = await mods.setEnabled(instanceId, id, enabled)
  log.info(`${enabled ? 'Switched on' : 'Switched off'}: ${result.id}`)
  return withStats(instanceId, result)
})

define('mods:setEnabledBulk', async ({ enabled, instanceId: wanted }) => {
  const instanceId = chosen(wanted)
  return withStats(instanceId, await mods.setEnabledBulk(instanceId, enabled))
})

define('mods:delete', async ({ id, instanceId: wanted }) => {
  const instanceId = chosen(wanted)
  return withStats(instanceId, await mods.remove(instanceId, id))
})

define('mods:reveal', async ({ id }) => {
  // Drops any folders from the id, so that a bare file name is looked up: a/b.jar becomes b.jar.
  const path = mods.resolveModFile(currentInstanceId(), basename(id))
  await system.showInFolder(path)
  return { revealed: path }
})

define('mods:revealFolder', async () => {
  // Uses the function that makes the folder, so that a new instance has one to open.
  const folder = mods.makeModsFolder(currentInstanceId())
  await system.openFolder(folder)
  return { revealed: folder }
})

define('mods:capacity', () => mods.capacity(currentInstanceId()))

define('mods:inspect', ({ id }) => mods.inspect(currentInstanceId(), id))

define('mods:browse', ({ query = {} }) => modrinth.search(currentInstanceId(), query))

define('mods:installProject', async ({ projectId, versionId, instanceId: wanted }) => {
  const instanceId = chosen(wanted)
  return withStats(instanceId, await modrinth.install(instanceId, { projectId, versionId }))
})

// Installs the chosen files into the current instance, sends progress events on the way, and
// replies with the new list. The instance is settled at the start and used for every step,
// whatever is selected later.
define('mods:install', async ({ payload }) => {
  const instanceId = currentInstanceId()
  const sources = payload.paths
  if (!Array.isArray(sources) || sources.length === 0) throw new Error('Choose the mods to install first.')
  if (sources.length > MAX_FILES) {
    throw new Error(`These are ${sources.length} files. Install at most ${MAX_FILES} at a time.`)
  }
  // An entry may be a path or an object that holds one. Others are dropped without an error: of
  // 'a.jar', { path: 'b.jar' } and 7, the first two remain. The request fails only if none is
  // left.
  const paths = sources
    .map((source): unknown => (typeof source === 'string' ? source : source?.path))
    .filter(path => typeof path === 'string' && path !== '' && path.length < MAX_PATH_LENGTH)
    .map(String)
  if (paths.length === 0) throw new Error('None of these is a file that can be installed.')

  log.info(`Installing ${amount(paths.length, 'file')}`)
  // Declared outside the try block, because the finally block repeats it with the phase done. If
  // the install fails before any progress, that last event carries these zeros.
  let last: ModProgressEvent = { name: '', written: 0, total: 0, position: 0, count: 0, phase: 'copy' }
  try {
    const names = paths.map(path => basename(path))
    // The names are handed over before the copying starts, and the whole install runs inside this
    // call.
    const result = await mods.whileArriving(instanceId, names, () =>
      mods.install(instanceId, paths, progress => {
        // The phase comes after the spread, so it replaces one that the progress may carry.
        last = { ...progress, phase: 'copy' }
        send('event:modProgress', last)
      }),
    )
    // Needs the names that were really installed, so it has to wait for the result above.
    const others = await mods.replaceOthers(
      instanceId,
      result.installed.map(({ name }) => name),
    )
    // Listed after both steps, so that the list and the stats include the new mods and what
    // replaceOthers did.
    const { mods: list, stats } = await mods.list(instanceId)
    for (const notice of result.flagged) warnOfFlag(result.dir, notice)
    return { ...result, instanceId, stats, mods: list, others }
  } finally {
    // The page shows the progress until it gets this last event.
    send('event:modProgress', { ...last, phase: 'done' })
  }
})

/** The instance that a page has shown. The player may have selected another one since. */
function chosen(instanceId?: string): string {
  // A request without an id means the current instance, and currentInstanceId throws if there is
  // none.
  return instanceId ? instances.requireInstance(instanceId).id : currentInstanceId()
}

async function listAndWatch(): Promise<ModListResult> {
  const id = currentInstanceId()
  try {
    // A failure here is only logged, so that the list can still be tried without the folder.
    mods.makeModsFolder(id)
  } catch (error) {
    log.warn(messageOf(error))
  }
  const listing = await mods.list(id)
  // Watching starts once the list has been read, and only if the performance profile allows it.
  // Turning it off there doesn't stop a watch that already runs.
  if (settings.performanceProfile().watchFilesystem) mods.watch(id)
  return listing
}

/**
 * Lists the mods again after a change, since the earlier stats no longer fit. The new stats
 * replace any that the result already holds.
 */
async function withStats<T extends object>(instanceId: string, result: T): Promise<WithModStats<T>> {
  const { stats } = await mods.list(instanceId)
  return { ...result, stats }
}
