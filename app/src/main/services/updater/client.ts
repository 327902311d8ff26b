/**
 * Updates an installed launcher. A new version is unpacked next to the running one, and tried at the next
 * start. Until then nothing else is changed, so the update may be interrupted at any time.
 */
import { existsSync } from 'node:fs'
import { chmod, cp, open, readdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { application } from '../../../platform/index.js'
import type { UpdateProgress } from '../../../shared/records/updater.js'
import {
  isInstalled,
  isNewer,
  RUNTIME,
  readVersions,
  spareVersion,
  versionFolder,
  writeVersions,
} from '../../../starter/versions.js'
import { messageOf } from '../../util/errors.js'
import { diskTrouble, lackOfRoom, replace } from '../../util/files.js'
import { downloadFile } from '../../util/http/index.js'
import { logger } from '../../util/logger.js'
import { extractZip } from '../../util/zip.js'
import { buildInfo } from '../build-info.js'
import { paths } from '../paths.js'
import type { UpdateChannel, UpdateClient } from './index.js'
import { fetchRelease, type Release } from './release.js'
import { runningVersion } from './starter.js'

/** Folder for an unfinished download. It is in the folder of versions, but isn't one. */
const UNFINISHED = '.new'
/** A version that is being deleted is called so first, because half of one must never start. */
const DISCARDED = '.old-'
/** Virus scanners block new files for a moment. */
const WHOLE_FOLDER = { recursive: true, force: true, maxRetries: 5 }
const PLATFORM = `${process.platform}-${process.arch}`

const log = logger.scope('updater')

/** Undefined for a working copy, and for a build without a key to check releases. */
export function createClient(restart: () => void): UpdateClient | undefined {
  const { updateKey } = buildInfo()
  if (!application.installationFolder() || !updateKey) return undefined
  let found: Release | null = null
  let cleaning: Promise<void> | undefined
  return {
    async check(channel, { again }) {
      // If a version has failed before, it is only offered when the player asks for updates.
      const { failed } = readVersions(installationFolder())
      const releases = await Promise.all(
        sourcesOf(channel).map(name => fetchRelease(name, PLATFORM, updateKey)),
      )
      found = releases
        .filter(release => release !== null)
        .filter(({ version }) => again || version !== failed)
        .reduce<Release | null>(
          (best, one) => (best && !isNewer(one.version, best.version) ? best : one),
          null,
        )
      return found
    },
    async download(onProgress) {
      if (!found) throw new Error('There is no new version to download.')
      const home = installationFolder()
      try {
        // It would delete the new download, too.
        await cleaning
        await install(home, found, onProgress)
      } catch (error) {
        throw new Error(diskTrouble(error) ?? messageOf(error), { cause: error })
      } finally {
        // Deleted immediately, because the disk may be full.
        await rm(join(home, 'versions', UNFINISHED), WHOLE_FOLDER).catch(() => {})
      }
    },
    install: restart,
    tidy() {
      const home = installationFolder()
      // Keeps the previous version, in case this one stops working.
      cleaning = removeOthers(home, [runningVersion(), readVersions(home).next, spareVersion(home)])
    },
  }
}

/** Asked for each time, because the player may move the launcher while it runs. */
function installationFolder(): string {
  const home = application.installationFolder()
  if (!home) throw new Error('The launcher’s folder was moved or deleted. Start it again, then update.')
  return home
}

/** Early versions end with a finished release, which is published for everybody. */
function sourcesOf(channel: UpdateChannel): UpdateChannel[] {
  return channel === 'beta' ? ['beta', 'stable'] : [channel]
}

async function removeOthers(home: string, kept: readonly (string | null | undefined)[]): Promise<void> {
  const folder = join(home, 'versions')
  for (const name of await readdir(folder).catch(() => [])) {
    try {
      if (name === UNFINISHED || name.startsWith(DISCARDED)) await rm(join(folder, name), WHOLE_FOLDER)
      else if (!kept.includes(name)) await discard(home, name)
    } catch (error) {
      log.warn(`An old version could not be deleted: ${messageOf(error)}`)
    }
  }
}

/** Deletes a version. Leaves anything else alone: players may unpack the launcher over a folder with other things. */
async function discard(home: string, version: string): Promise<void> {
  const folder = versionFolder(home, version)
  if (!existsSync(join(folder, 'app', 'dist'))) return
  const discarded = join(home, 'versions', DISCARDED + version)
  await rename(folder, discarded)
  await rm(discarded, WHOLE_FOLDER)
}

async function install(
  home: string,
  { version, program, node, runtime }: Release,
  onProgress: (progress: UpdateProgress) => void,
): Promise<void> {
  // It is there already, and only waits for the next start.
  if (readVersions(home).next === version) return
  const unfinished = join(home, 'versions', UNFINISHED)
  await rm(unfinished, WHOLE_FOLDER)
  const files = [{ file: program, folder: '' }]
  if (node !== process.versions.node) files.push({ file: runtime, folder: 'runtime' })
  const total = files.reduce((sum, { file }) => sum + file.size, 0)
  let before = 0
  for (const { file, folder } of files) {
    const archive = join(unfinished, 'download.zip')
    const tooLong = new AbortController()
    await downloadFile(file.url, archive, {
      expectedHash: file.sha256,
      algorithm: 'sha256',
      signal: tooLong.signal,
      onProgress: ({ received, total: announced, bytesPerSecond }) => {
        if (Math.max(received, announced) > file.size) tooLong.abort()
        const transferred = before + received
        onProgress({ percent: (transferred / total) * 100, bytesPerSecond, transferred, total })
      },
    }).catch(error => {
      if (!tooLong.signal.aborted) throw error
      throw new Error('The server didn’t send the update. Try again later.', { cause: error })
    })
    await extractZip(archive, join(unfinished, 'program', folder))
    await rm(archive, WHOLE_FOLDER)
    before += file.size
  }
  // Versions without their own Node.js use the starter's, which may differ from the current one.
  const own = join(versionFolder(home, runningVersion()), 'runtime')
  if (files.length === 1 && existsSync(own)) {
    const lack = await lackOfRoom(unfinished, await paths.dirSize(own))
    if (lack) throw lack
    await cp(own, join(unfinished, 'program', 'runtime'), { recursive: true })
  }
  await settle(join(unfinished, 'program'))
  await discard(home, version)
  await replace(join(unfinished, 'program'), versionFolder(home, version))
  if (!isInstalled(home, version)) throw new Error('The new version is incomplete. Try again later.')
  // Another one that has failed must not become the spare version while its folder is still there.
  const { failed } = readVersions(home)
  writeVersions(home, { next: version, tries: 0, trying: null, failed: failed === version ? null : failed })
}

/** Makes sure that everything is on the disk, so that a power cut can't damage it. */
async function settle(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue
    const path = join(entry.parentPath, entry.name)
    // ZIP archives don't mark the program as executable.
    if (entry.name === RUNTIME) await chmod(path, 0o755)
    const file = await open(path, 'r+')
    await file.sync().finally(() => file.close())
  }
}
