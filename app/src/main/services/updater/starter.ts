/** Tells the starter of an installed launcher how this start went. A start that tells nothing counts as failed. */
import { basename, dirname } from 'node:path'
import { application } from '../../../platform/index.js'
import { readVersions, writeVersions } from '../../../starter/versions.js'
import { replaceSync } from '../../util/files.js'

/** A new version on trial: should it fail, the one before starts in its place. */
export function isOnTrial(): boolean {
  return process.env.PELTO_ON_TRIAL !== undefined
}

/** The player sees a page that works, so from now on this is the version that starts. */
export function pageWorks(home: string): void {
  send('window')
  const running = runningVersion()
  const { current, next, tries } = readVersions(home)
  if (current === running && tries === 0) return
  writeVersions(home, { current: running, next: next === running ? null : next, tries: 0 }, replaceSync)
}

/** This start only brings the open launcher to the front, or does what its command line asks. */
export async function nothingToShow(): Promise<void> {
  const home = application.installationFolder()
  if (!home) return
  try {
    const { tries } = readVersions(home)
    if (tries > 0) writeVersions(home, { tries: tries - 1 }, replaceSync)
  } catch {
    // It counts as a failed start, of which a version has several.
  }
  await releaseStarter()
}

/** Lets the starter wait for the exit of this process only. */
export function releaseStarter(): Promise<void> {
  return send('done')
}

export function runningVersion(): string {
  return basename(dirname(application.applicationFolder()))
}

/** Only a version on trial has a starter that waits for a message. */
function send(word: 'window' | 'done'): Promise<void> {
  return new Promise(resolve => {
    if (!process.send) resolve()
    else process.send(word, undefined, undefined, () => resolve())
  })
}
