/** Finds new versions of the launcher, downloads them, and installs them at the next start. */
import { application } from '../../../platform/index.js'
import { APP } from '../../../shared/constants.js'
import type { UpdateProgress, UpdaterSnapshot, UpdaterState } from '../../../shared/records/updater.js'
import { isNewer } from '../../../starter/versions.js'
import { messageOf } from '../../util/errors.js'
import { Listeners } from '../../util/listeners.js'
import { logger } from '../../util/logger.js'
import * as settings from '../settings.js'
import { versionPolicy } from '../telemetry/index.js'
import { confirmStart } from './starter.js'

export type UpdateChannel = UpdaterSnapshot['channel']

/** Replaces the program itself. A working copy has no such client. */
export interface UpdateClient {
  /** Finds the newest release of the channel. With `again`, that may be one that has failed before. */
  check(
    channel: UpdateChannel,
    options: { again: boolean },
  ): Promise<{ version: string; notes: string } | null>
  /** Resolves once the release is complete and its signature is checked. */
  download(onProgress: (progress: UpdateProgress) => void): Promise<void>
  /** Saves everything, ends this launcher and starts the new one. */
  install(): void
  /** Deletes versions that aren't needed any more. Call it when the player sees a working page. */
  tidy?(): void
}

const NOTES_LENGTH = 4000

const log = logger.scope('updater')
const listeners = new Listeners<UpdaterState>('updater')
const reverted = new Listeners<string>('updater')
let client: UpdateClient | undefined
let downloading: Promise<UpdaterState> | undefined
let state: UpdaterState = {
  status: 'idle',
  policy: null,
  update: null,
  progress: null,
  error: null,
  lastCheckedAt: null,
}

/** Subscribes to every change; listeners get the whole state. */
export const on = listeners.add

/** Subscribes to failed updates: the new version didn't show its window, so this one runs instead. */
export const onReverted = reverted.add

export function useClient(next: UpdateClient | undefined): void {
  client = next
}

export function current(): UpdaterSnapshot {
  return { ...state, launcherVersion: APP.version, packaged: application.isPackaged(), channel: channel() }
}

/**
 * Never rejects: errors become part of the state. With `silent`, nothing is emitted before there is a result.
 */
export async function check(options: { silent?: boolean; force?: boolean } = {}): Promise<UpdaterState> {
  const { silent = false, force = !silent } = options
  // Doesn't check again while a version is being downloaded or waits to be installed.
  if (isFetching()) return state
  if (!silent) change({ status: 'checking', error: null })
  try {
    const policy = await versionPolicy(force)
    if (!client && application.isPackaged()) {
      throw new Error('This copy of the launcher can’t update itself. Look for a newer one where you got it.')
    }
    let update: UpdaterState['update'] = null
    if (client) update = await client.check(channel(), { again: !silent })
    else if (policy.error) throw new Error(policy.error)
    else update = { version: policy.latest, notes: policy.message ?? '' }
    if (update && !isNewer(update.version, APP.version)) update = null
    if (update) update = { version: update.version, notes: update.notes.slice(0, NOTES_LENGTH) }
    const status = update ? 'available' : 'current'
    return ended({ status, policy, update, error: null })
  } catch (error) {
    log.warn(`The search for a new version failed: ${messageOf(error)}`)
    return ended({ status: 'error', error: messageOf(error) })
  }
}

function isFetching(): boolean {
  return downloading !== undefined || state.status === 'downloaded'
}

/** The player may have started the download before the check has ended. */
function ended(result: Partial<UpdaterState>): UpdaterState {
  return isFetching() ? state : change({ ...result, lastCheckedAt: Date.now() })
}

/** Only one download at a time: a second call returns the running one. */
export function download(): Promise<UpdaterState> {
  downloading ??= fetchUpdate().finally(() => {
    downloading = undefined
  })
  return downloading
}

export function install(): { installing: true } {
  const used = client
  if (!used || state.status !== 'downloaded') throw new Error('No new version has been downloaded yet.')
  // Gives the reply time to reach the page.
  setImmediate(() => used.install())
  return { installing: true }
}

/** Downloads an update if this version's page doesn't work and so can't offer one. The next start uses it. */
export async function downloadSilently(): Promise<void> {
  const { status } = await check({ silent: true, force: true })
  if (status === 'available' || status === 'downloading') await download().catch(() => {})
}

/** Called once, when the player sees a working page. */
export function pageOpened(): void {
  const failed = confirmStart()
  if (failed) reverted.emit(failed)
  client?.tidy?.()
}

async function fetchUpdate(): Promise<UpdaterState> {
  if (state.status === 'downloaded') return state
  if (!client) throw new Error('This launcher runs from its source code, so it doesn’t update itself.')
  if (!state.update) throw new Error('There is no new version to download.')
  change({
    status: 'downloading',
    error: null,
    progress: { percent: 0, bytesPerSecond: 0, transferred: 0, total: 0 },
  })
  try {
    await client.download(progress => change({ progress }))
    return change({ status: 'downloaded', progress: null })
  } catch (error) {
    log.warn(`The new version could not be downloaded: ${messageOf(error)}`)
    change({ status: 'error', progress: null, error: messageOf(error) })
    throw error
  }
}

function change(next: Partial<UpdaterState>): UpdaterState {
  state = { ...state, ...next }
  listeners.emit(state)
  return state
}

function channel(): UpdateChannel {
  return settings.all().developer.allowPrereleaseUpdater ? 'beta' : 'stable'
}
