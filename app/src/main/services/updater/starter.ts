/**
 * Tells the starter of an installed launcher whether this start has worked. Without a message, the start
 * counts as failed.
 */
import { basename, dirname } from 'node:path'
import { application } from '../../../platform/index.js'
import { isInstalled, readVersions, type Versions, writeVersions } from '../../../starter/versions.js'
import { messageOf } from '../../util/errors.js'
import { logger } from '../../util/logger.js'

const log = logger.scope('updater')

/** Whether this is a new version on trial. If it fails, the previous one starts instead. */
export function isOnTrial(): boolean {
  return process.env.PELTO_ON_TRIAL !== undefined
}

/**
 * The player sees a working page, so this version is started from now on. Returns the new version that failed, if
 * this one runs in its place.
 */
export function confirmStart(): string | null {
  const failed = process.env.PELTO_FAILED_VERSION ?? null
  // These variables must not be passed on to other programs.
  delete process.env.PELTO_FAILED_VERSION
  delete process.env.PELTO_ON_TRIAL
  send('window')
  note(({ current, next, tries }) => {
    const running = runningVersion()
    if (current === running && tries === 0) return undefined
    return { current: running, next: next === running ? null : next, tries: 0, trying: null }
  })
  return failed
}

/**
 * This start shows no window: it only brings the open launcher to the front, or does what its command line
 * asks.
 */
export async function nothingToShow(): Promise<void> {
  endTry({ counts: false })
  await releaseStarter()
}

/**
 * Call it before a restart, and for a start that says nothing about its version: then it doesn't count. Otherwise, the
 * starter only knows that this try has ended once it sees the process end.
 */
export function endTry({ counts }: { counts: boolean }): void {
  note(({ tries, trying }) => {
    // The player may have clicked again. Such a start isn't a try: see `isTrying`.
    const isOwn = trying && [process.pid, process.ppid].includes(trying.pid)
    return isOwn ? { tries: Math.max(0, counts ? tries : tries - 1), trying: null } : undefined
  })
}

/**
 * The window can't open here, for example without a browser. Other versions would have failed, too, so nothing is
 * known about the one that was given up a moment ago: it gets another chance.
 */
export function noVersionIsToBlame(): void {
  if (isOnTrial()) return
  const failed = process.env.PELTO_FAILED_VERSION
  note(({ next }, home) => ({
    ...(isInstalled(home, failed) && !next ? { next: failed, failed: null } : {}),
    tries: 0,
    trying: null,
  }))
}

/** Makes the starter stop waiting for anything but the exit of this process. */
export function releaseStarter(): Promise<void> {
  return send('done')
}

export function runningVersion(): string {
  return basename(dirname(application.applicationFolder()))
}

/** Changes the versions of an installed launcher. If that fails, the next start only has one try less. */
function note(change: (versions: Versions, home: string) => Partial<Versions> | undefined): void {
  const home = application.installationFolder()
  if (!home) return
  try {
    const changed = change(readVersions(home), home)
    if (changed) writeVersions(home, changed)
  } catch (error) {
    log.warn(`The versions for the next start could not be saved: ${messageOf(error)}`)
  }
}

/** The starter only waits for messages from a version on trial. */
function send(word: 'window' | 'done'): Promise<void> {
  return new Promise(resolve => {
    if (!process.send) resolve()
    else process.send(word, undefined, undefined, () => resolve())
  })
}
