/**
 * Updates an installed launcher. A new version is unpacked beside the one that runs, and the next start tries it
 * out. Until then nothing that is needed is touched, so it may be interrupted at any moment.
 */
import { existsSync } from 'node:fs'
import { chmod, cp, mkdir, open, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { application } from '../../../platform/index.js'
import type { UpdateProgress } from '../../../shared/records/updater.js'
import {
  isInstalled,
  RUNTIME,
  readVersions,
  spareVersion,
  versionFolder,
  writeVersions,
} from '../../../starter/versions.js'
import { messageOf } from '../../util/errors.js'
import { diskTrouble, replace, replaceSync } from '../../util/files.js'
import { downloadFile } from '../../util/http/index.js'
import { logger } from '../../util/logger.js'
import { extractZip } from '../../util/zip.js'
import { buildInfo } from '../build-info.js'
import type { UpdateClient } from './index.js'
import { fetchRelease, type Release } from './release.js'
import { pageWorks, runningVersion } from './starter.js'

/** In the folder of versions, but none of them. */
const UNFINISHED = '.new'
/** Virus scanners hold new files for a moment. */
const WHOLE_FOLDER = { recursive: true, force: true, maxRetries: 5 }
const PLATFORM = `${process.platform}-${process.arch}`

const log = logger.scope('updater')

/** Undefined for a working copy, and for a build without a key to check releases with. */
export function createClient(restart: () => void): UpdateClient | undefined {
  const home = application.installationFolder()
  const { updateKey } = buildInfo()
  if (!home || !updateKey) return undefined
  let found: Release | null = null
  return {
    async check(channel, { again }) {
      const release = await fetchRelease(channel, PLATFORM, updateKey)
      // One that didn't work is only offered to a player who asks.
      const isWanted = release && (again || release.version !== readVersions(home).failed)
      found = isWanted ? release : null
      return found
    },
    async download(onProgress) {
      if (!found) throw new Error('There is no new version to download.')
      try {
        await install(home, found, onProgress)
      } catch (error) {
        throw new Error(diskTrouble(error) ?? messageOf(error), { cause: error })
      } finally {
        // A disk that has just filled up needs the room.
        await rm(join(home, 'versions', UNFINISHED), WHOLE_FOLDER).catch(() => {})
      }
    },
    install: restart,
    confirm: () => confirm(home),
  }
}

function confirm(home: string): string | null {
  const failed = process.env.PELTO_FAILED_VERSION ?? null
  // Neither concerns the programs that the launcher starts.
  delete process.env.PELTO_FAILED_VERSION
  delete process.env.PELTO_ON_TRIAL
  pageWorks(home)
  // The one before stays, should this one stop working.
  void removeOthers(home, [runningVersion(), readVersions(home).next, spareVersion(home)])
  return failed
}

async function removeOthers(home: string, kept: readonly (string | null | undefined)[]): Promise<void> {
  for (const name of await readdir(join(home, 'versions'))) {
    if (kept.includes(name)) continue
    await rm(join(home, 'versions', name), WHOLE_FOLDER).catch(error =>
      log.warn(`An old version can't be removed: ${messageOf(error)}`),
    )
  }
}

async function install(
  home: string,
  { version, program, node, runtime }: Release,
  onProgress: (progress: UpdateProgress) => void,
): Promise<void> {
  const unfinished = join(home, 'versions', UNFINISHED)
  await rm(unfinished, WHOLE_FOLDER)
  await mkdir(unfinished, { recursive: true })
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
      throw new Error('The server sent something else than the update. Try again later.', { cause: error })
    })
    await extractZip(archive, join(unfinished, 'program', folder))
    await rm(archive, WHOLE_FOLDER)
    before += file.size
  }
  // Versions without a Node.js of their own get the starter's, which may be another one than this.
  const own = join(versionFolder(home, runningVersion()), 'runtime')
  if (files.length === 1 && existsSync(own)) {
    await cp(own, join(unfinished, 'program', 'runtime'), { recursive: true })
  }
  await settle(join(unfinished, 'program'))
  const folder = versionFolder(home, version)
  await rm(folder, WHOLE_FOLDER)
  await replace(join(unfinished, 'program'), folder)
  if (!isInstalled(home, version)) throw new Error('The new version is not complete. Try again later.')
  writeVersions(home, { next: version, tries: 0, failed: null }, replaceSync)
}

/** Puts everything on the disk, where a power cut can't reach it. */
async function settle(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue
    const path = join(entry.parentPath, entry.name)
    // Archives don't tell which file is the program.
    if (entry.name === RUNTIME) await chmod(path, 0o755)
    const file = await open(path, 'r+')
    await file.sync().finally(() => file.close())
  }
}
