/**
 * Tells the starter of an installed launcher whether this start has worked. Without a message, the start
 * counts as failed.
 */
import { basename, dirname } from 'node:path'
import { application } from '../../../platform/index.js'
import { readVersions, writeVersions } from '../../../starter/versions.js'
import { replaceSync } from '../../util/files.js'

/** Whether this is a new version on trial. If it fails, the previous one starts instead. */
export function isOnTrial(): boolean {
  return process.env.PELTO_ON_TRIAL !== undefined
}

/** The player sees a working page, so this version is started from now on. */
export function pageWorks(home: string): void {
  send('window')
  const running = runningVersion()
  const { current, next, tries } = readVersions(home)
  if (current === running && tries === 0) return
  writeVersions(home, { current: running, next: next === running ? null : next, tries: 0 }, replaceSync)
}

/**
 * This start shows no window: it only brings the open launcher to the front, or does what its command line
 * asks.
 */
export async function nothingToShow(): Promise<void> {
  const home = application.installationFolder()
  if (!home) return
  try {
    const { tries } = readVersions(home)
    if (tries > 0) writeVersions(home, { tries: tries - 1 }, replaceSync)
  } catch {
    // Without the message, this start counts as failed. A version has several tries.
  }
  await releaseStarter()
}

/** Makes the starter stop waiting for anything but the exit of this process. */
export function releaseStarter(): Promise<void> {
  return send('done')
}

export function runningVersion(): string {
  return basename(dirname(application.applicationFolder()))
}

/** The starter only waits for messages from a version on trial. */
function send(word: 'window' | 'done'): Promise<void> {
  return new Promise(resolve => {
    if (!process.send) resolve()
    else process.send(word, undefined, undefined, () => resolve())
  })
}
