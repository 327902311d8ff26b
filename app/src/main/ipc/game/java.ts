/*
 * Finds and checks Java programs, and resolves which one suits the selected instance. Detection
 * combines the programs found, the major version that the instance needs and the path from the
 * settings. A path from the page or the dialog has to pass the probe in examine before it is
 * returned or saved.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { dialogs } from '../../../platform/index.js'
import type { InstanceRecord } from '../../../shared/records/instances.js'
import type { JavaBrowseReply, JavaDetection, JavaInstallation } from '../../../shared/records/java.js'
import * as instances from '../../services/instances.js'
import * as java from '../../services/java/index.js'
import { getVersionJson } from '../../services/minecraft/install/manifest.js'
import { versionSearchDirs } from '../../services/minecraft/install/plan.js'
import * as settings from '../../services/settings.js'
import { define } from '../registry.js'

/** How long the page waits for the description of a version that isn't installed. */
const DOCUMENT_MS = 4000
/**
 * Matches numbers joined by dots, such as 1.20.1, but neither 24w14a nor 1.21-pre1.
 */
const RELEASE = /^\d+(\.\d+)+$/
const PROGRAMS = [{ name: 'Programs', extensions: ['exe'] }]

define('java:detect', ({ force = false }) => detect(force))

define('java:validate', async ({ path }) => ({ java: await examine(path) }))

define('java:browse', browse)

async function detect(force: boolean): Promise<JavaDetection> {
  const javas = await java.detect(force)
  const instance = instances.selected()
  // Without a selected instance or a chosen version there is no requirement, and the key is then
  // left out of the call below.
  const requiredMajor = instance?.version ? await majorFor(instance) : undefined
  const { javaPath } = settings.all().java
  const resolution = await java.resolveRuntime({
    ...(requiredMajor && { requiredMajor }),
    ...(javaPath && { preferredPath: javaPath }),
  })
  // Names the version only if a requirement was found for it; otherwise this is null, even when
  // the instance has a version.
  return { javas, resolution, requiredFor: (requiredMajor && instance?.version) || null }
}

/** The Java that an instance's game needs; undefined if nobody can tell yet. */
async function majorFor({ id, version }: InstanceRecord): Promise<number | undefined> {
  // Whichever settles first wins. A failed lookup gives undefined at once, and the timer does so
  // after 4 seconds, so a slow network can't hold up the page. With ref off, the timer doesn't
  // keep the process alive.
  const document = await Promise.race([
    getVersionJson(version, { localDirs: versionSearchDirs(id) }).catch(() => undefined),
    sleep(DOCUMENT_MS, undefined, { ref: false }),
  ])
  // The description's own number comes first. Without it, requiredMajorFor is asked if a
  // description arrived or the name is a release: 1.20.1 gets an answer even when the lookup
  // failed, while 24w14a stays undefined.
  if (document?.javaVersion?.majorVersion) return document.javaVersion.majorVersion
  // The names of releases tell it, but not those of snapshots.
  return document || RELEASE.test(version) ? java.requiredMajorFor(version) : undefined
}

async function browse(): Promise<JavaBrowseReply> {
  const file = await dialogs.openFile({
    title: 'Choose a Java program',
    ...(process.platform === 'win32' && { filters: PROGRAMS }),
  })
  if (!file) return { cancelled: true }
  const chosen = await examine(file)
  // This comes after the probe, so a file that fails it leaves the settings as they were.
  // Automatic detection goes off together with the player's own choice.
  settings.patch({ java: { javaPath: chosen.path, autoDetect: false } })
  return { java: chosen }
}

async function examine(path: string): Promise<JavaInstallation> {
  const found = await java.probe(path, java.FIRST_ANSWER_MS)
  if (!found) throw new Error('This file is not a Java that works here. Choose the program named "java".')
  // The next search for Java has to find it, too.
  java.invalidate()
  return found
}
