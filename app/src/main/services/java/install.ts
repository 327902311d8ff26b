/** Installs the Java runtimes that the game maker offers. */
import { statSync } from 'node:fs'
import { chmod, readdir, rm, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { MOJANG } from '../../../shared/constants.js'
import { FAILURES } from '../../../shared/failures.js'
import type {
  JavaInstallation,
  RuntimeInstallProgress,
  RuntimeInstallResult,
} from '../../../shared/records/java.js'
import { CodedError, messageOf } from '../../util/errors.js'
import { diskTrouble, isRunning, makeFolder, moveFile, writeWhole } from '../../util/files.js'
import { hashBuffer, hashFile, randomId } from '../../util/hash.js'
import {
  CancelledError,
  downloadFile,
  type FileDownloadProgress,
  type RequestOptions,
  request,
  requestJson,
} from '../../util/http/index.js'
import { memberOf } from '../../util/json.js'
import { logger } from '../../util/logger.js'
import { isPlainObject } from '../../util/objects.js'
import { mapLimit, Semaphore } from '../../util/pool.js'
import { extractZip } from '../../util/zip.js'
import { paths } from '../paths.js'
import * as settings from '../settings.js'
import { invalidate } from './detect.js'
import { FIRST_ANSWER_MS, probe } from './probe.js'
import {
  findJavaExecutable,
  type InstalledFile,
  installedExecutable,
  installedFiles,
  markerFile,
} from './runtime-folder.js'

export type OnRuntimeProgress = (progress: RuntimeInstallProgress) => void

export interface InstalledRuntime extends RuntimeInstallResult {
  java: JavaInstallation
}

/** One runtime in the game maker's list. */
interface Offer {
  url: string
  sha1: string
  version: unknown
}

interface RuntimeFile {
  /** Relative to the runtime's folder. */
  name: string
  path: string
  executable: boolean
  /** Missing for folders and links. */
  download?: { url: string; sha1: string }
}

export interface RuntimeOptions {
  component?: string | undefined
  processor?: string | undefined
  signal?: AbortSignal | undefined
  /** If false, the install fails soon if the network goes down before the first file. */
  isPatient?: boolean
  /** Compares all files of an installed runtime with their digests, and replaces damaged ones. */
  recheck?: boolean
}

/** Name of a temporary file, with the id of the process that downloads it. */
const TEMPORARY = /^java-(\d+)-/
const LIST = { timeout: 20_000, needsBody: true }
const IDLE_MS = 60_000
const HASHED_AT_ONCE = 4
const ONLY_X64: readonly string[] = ['jre-legacy', 'java-runtime-alpha', 'java-runtime-beta']
const ROSETTA =
  'This version needs Rosetta, which Apple offers for free. Enter "softwareupdate --install-rosetta" in the Terminal, then try again.'

const log = logger.scope('java')
const installs = new Semaphore(1)

/** The name that the game maker's list uses for this system with the given processor. */
export function platformKey(arch: string = process.arch): string {
  const { platform } = process
  if (platform === 'win32') return `windows-${arch === 'ia32' ? 'x86' : arch}`
  if (platform === 'darwin') return arch === 'arm64' ? 'mac-os-arm64' : 'mac-os'
  if (arch === 'x64') return 'linux'
  return `linux-${arch === 'ia32' || arch === 'x86' ? 'i386' : arch}`
}

/** The game maker's name for the runtime of a Java version. */
export function componentForMajor(major: number): string {
  if (major <= 8) return 'jre-legacy'
  if (major <= 16) return 'java-runtime-alpha'
  if (major <= 18) return 'java-runtime-gamma'
  return major <= 21 ? 'java-runtime-delta' : 'java-runtime-epsilon'
}

export function runtimeFolder(component: string, platform = platformKey(processorFor(component))): string {
  return join(paths.runtimes, platform, component)
}

/**
 * ARM computers with macOS or Windows can also run programs for x64, and some runtimes exist only for that.
 */
function processorFor(component: string): string {
  const { platform, arch } = process
  return arch === 'arm64' && platform !== 'linux' && ONLY_X64.includes(component) ? 'x64' : arch
}

/**
 * Downloads a runtime, or only the files that an earlier attempt didn't get. If it is complete, no connection
 * is needed.
 */
export function install(
  major: number,
  onProgress: OnRuntimeProgress = () => {},
  options: RuntimeOptions = {},
): Promise<InstalledRuntime> {
  const { signal, isPatient = true } = options
  const list = { ...LIST, isPatient, ...(signal && { signal }) }
  return installs.run(async () => {
    const place = placeFor(major, options)
    const { component, platform, root } = place
    const present = options.recheck ? null : await probe(installedExecutable(root), FIRST_ANSWER_MS)
    if (present && present.major >= major) return { ...place, path: present.path, java: present }

    try {
      const offer = await findOffer(component, major, platform, list)
      const files = await readFiles(offer, root, list)
      await removeLeftovers()
      await rm(markerFile(root), { force: true })
      await fill(root, files, onProgress, signal)
      const java = await check(root, major, platform)
      const marker = {
        component,
        major,
        installedAt: Date.now(),
        version: offer.version ?? null,
        files: Object.fromEntries(
          files.flatMap(({ name, path, download }) =>
            download ? [[name, { sha1: download.sha1, size: statSync(path).size }]] : [],
          ),
        ),
      }
      await writeWhole(markerFile(root), JSON.stringify(marker, null, 2), { flush: true })
      invalidate()
      log.info(`Java ${java.version} is installed`, { component })
      return { ...place, path: java.path, java }
    } catch (cause) {
      if (signal?.aborted) throw new CancelledError()
      const reason = diskTrouble(cause) ?? messageOf(cause)
      throw new CodedError(FAILURES.java, `Java ${major} can’t be installed. ${reason}`, { cause })
    }
  })
}

/** The files of the runtime for a Java version, as they were installed; none if it isn't. */
export function runtimeFiles(major: number, options: RuntimeOptions = {}): InstalledFile[] {
  return installedFiles(placeFor(major, options).root) ?? []
}

/** Replaces damaged and missing files of an installed runtime. Returns their number. */
export async function repair(
  major: number,
  onProgress: OnRuntimeProgress,
  options: RuntimeOptions,
): Promise<number> {
  const { results } = await mapLimit(
    runtimeFiles(major, options),
    HASHED_AT_ONCE,
    async ({ path, sha1 }) => (await hashFile(path).catch(() => '')) !== sha1,
  )
  const broken = results.filter(Boolean).length
  if (broken > 0) await install(major, onProgress, { ...options, recheck: true })
  return broken
}

function placeFor(major: number, { component: wanted, processor }: RuntimeOptions) {
  // The name may come from a version document, and is used as the name of a folder.
  const component = wanted && /^[\w-]+$/.test(wanted) ? wanted : componentForMajor(major)
  const platform = platformKey(processor ?? processorFor(component))
  return { component, platform, root: runtimeFolder(component, platform) }
}

async function findOffer(
  component: string,
  major: number,
  platform: string,
  options: RequestOptions,
): Promise<Offer> {
  const list = await requestJson(MOJANG.javaRuntimeManifest, options).catch(cause => {
    throw new Error(`The list of runtimes could not be downloaded. ${messageOf(cause)}`, { cause })
  })
  for (const name of [component, componentForMajor(major)]) {
    const offers = memberOf(list, platform, name)
    const first: unknown = Array.isArray(offers) ? offers[0] : undefined
    const url = memberOf(first, 'manifest', 'url')
    const sha1 = memberOf(first, 'manifest', 'sha1')
    if (typeof url === 'string' && url !== '') {
      return { url, sha1: String(sha1), version: memberOf(first, 'version') }
    }
  }
  throw new Error(
    `The game maker offers no "${component}" for this computer (${platform}). Install Java ${major} yourself and choose it in the settings.`,
  )
}

/** The files of a runtime. Skips those that would end up outside its folder. */
async function readFiles(
  { url, sha1 }: Offer,
  root: string,
  options: RequestOptions,
): Promise<RuntimeFile[]> {
  const body = await (await request(url, { ...options, expectJson: false })).buffer()
  if (hashBuffer(body) !== sha1) throw new Error('Its list of files is damaged. Try again later.')
  const entries = memberOf(JSON.parse(String(body)), 'files')
  if (!isPlainObject(entries)) throw new Error('Its list of files is empty.')
  const files: RuntimeFile[] = []
  for (const [name, entry] of Object.entries(entries)) {
    const path = paths.within(root, name)
    if (path === null || path === root) {
      log.warn('A file of the runtime would be outside its folder and is skipped', { name })
      continue
    }
    const raw = memberOf(entry, 'downloads', 'raw')
    const address = memberOf(raw, 'url')
    files.push({
      name,
      path,
      executable: memberOf(entry, 'executable') === true,
      ...(memberOf(entry, 'type') === 'file' &&
        typeof address === 'string' &&
        address !== '' && { download: { url: address, sha1: String(memberOf(raw, 'sha1')) } }),
    })
  }
  return files
}

async function fill(
  root: string,
  files: RuntimeFile[],
  onProgress: OnRuntimeProgress,
  signal: AbortSignal | undefined,
): Promise<void> {
  const { performance, downloads: wishes } = settings.all()
  const downloads = files.filter(file => file.download)
  const total = downloads.length
  onProgress({ phase: 'start', total, completed: 0 })
  let completed = 0
  let failure: unknown
  await mapLimit(downloads, performance.maxConcurrentDownloads, async file => {
    // Those under way still finish, for the next attempt.
    if (failure) return
    try {
      const options = { retries: wishes.retries, ...(signal && { signal }) }
      await fetchFile(file, options, ({ percent = null, ...bytes }) =>
        onProgress({ phase: 'download', file: file.name, completed, ...bytes, percent }),
      )
      completed += 1
      onProgress({ phase: 'java', file: file.name, completed, total, percent: (completed / total) * 100 })
    } catch (error) {
      failure ??= error
    }
  })
  if (failure) throw failure
  for (const { path, executable } of files) if (executable) await chmod(path, 0o755).catch(() => {})
  for (const { name, path } of downloads) {
    if (!name.endsWith('.zip')) continue
    await extractZip(path, root, { overwrite: false }).catch(error =>
      log.warn(`${name} could not be unpacked`, { reason: messageOf(error) }),
    )
  }
}

/**
 * Downloads into a temporary file of this process. Another launcher may be installing the same runtime, and
 * two downloads into one file would ruin it.
 */
async function fetchFile(
  { name, path, download }: RuntimeFile,
  options: { retries: number; signal?: AbortSignal },
  onProgress: (progress: FileDownloadProgress) => void,
): Promise<void> {
  if (!download) return
  const { url, sha1 } = download
  if ((await hashFile(path).catch(() => '')) === sha1) {
    const { size } = await stat(path)
    onProgress({ received: size, total: size, percent: 100, bytesPerSecond: 0, cached: true })
    return
  }
  const temporary = join(paths.temp, `java-${process.pid}-${randomId()}`)
  try {
    await downloadFile(url, temporary, { ...options, expectedHash: sha1, timeout: IDLE_MS, onProgress })
    makeFolder(dirname(path))
    await moveFile(temporary, path)
  } catch (cause) {
    await rm(temporary, { force: true }).catch(() => {})
    if (diskTrouble(cause)) throw cause
    throw new Error(`Its file ${name} could not be downloaded. ${messageOf(cause)}`, { cause })
  }
}

/** Deletes unfinished files of launchers that ended during a download. */
async function removeLeftovers(): Promise<void> {
  for (const name of await readdir(paths.temp).catch(() => [])) {
    const owner = TEMPORARY.exec(name)?.[1]
    if (owner && !isRunning(Number(owner))) await rm(join(paths.temp, name), { force: true }).catch(() => {})
  }
}

async function check(root: string, major: number, platform: string): Promise<JavaInstallation> {
  const path = findJavaExecutable(root)
  if (!path) throw new Error('The download has no Java for this computer.')
  const java = await probe(path, FIRST_ANSWER_MS)
  if (!java && process.platform === 'darwin' && platform !== platformKey()) throw new Error(ROSETTA)
  if (!java) throw new Error('The downloaded Java doesn’t start on this computer.')
  if (java.major < major) throw new Error(`The game maker offers only Java ${java.major} in its place.`)
  return java
}
