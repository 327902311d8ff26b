import { dialogs } from '../../../platform/index.js'
import type { JavaBrowseReply, JavaDetection, JavaInstallation } from '../../../shared/records/java.js'
import * as instances from '../../services/instances.js'
import * as java from '../../services/java/index.js'
import * as settings from '../../services/settings.js'
import { define } from '../registry.js'

const PROGRAMS = [{ name: 'Programs', extensions: ['exe'] }]

define('java:detect', ({ force = false }) => detect(force))

define('java:validate', async ({ path }) => ({ java: await examine(path) }))

define('java:browse', browse)

async function detect(force: boolean): Promise<JavaDetection> {
  const javas = await java.detect(force)
  const version = instances.selected()?.version
  const { javaPath } = settings.all().java
  const resolution = await java.resolveRuntime({
    ...(version && { versionId: version }),
    ...(javaPath && { preferredPath: javaPath }),
  })
  return { javas, resolution, requiredFor: version || null }
}

async function browse(): Promise<JavaBrowseReply> {
  const file = await dialogs.openFile({
    title: 'Choose a Java program',
    ...(process.platform === 'win32' && { filters: PROGRAMS }),
  })
  if (!file) return { cancelled: true }
  const chosen = await examine(file)
  settings.patch({ java: { javaPath: chosen.path, autoDetect: false } })
  return { java: chosen }
}

async function examine(path: string): Promise<JavaInstallation> {
  const found = await java.probe(path)
  if (!found) throw new Error('This file is not a Java that works here. Choose the program named "java".')
  // The next search for Java has to find it, too.
  java.invalidate()
  return found
}
