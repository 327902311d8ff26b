/*
 * Measures and clears the launcher's files, takes log lines from the page and writes a report for
 * helpers. Measuring and clearing share `measuring`, the promise of a measurement still under way:
 * visits join it, and clearing drops it because its numbers no longer hold. The report is gathered
 * as lines, joined, stripped of personal data and only then written.
 */
import { rm } from 'node:fs/promises'
import { cpus, freemem, release, totalmem, type } from 'node:os'
import { basename, join } from 'node:path'
import { application } from '../../../platform/index.js'
import { APP } from '../../../shared/constants.js'
import type { CacheClearResult, CacheSizes } from '../../../shared/records/shell.js'
import * as pageState from '../../page/state.js'
import * as mainWindow from '../../page/window.js'
import * as accounts from '../../services/accounts/index.js'
import * as instances from '../../services/instances.js'
import { ICON_DIR } from '../../services/mods/index.js'
import { paths } from '../../services/paths.js'
import { withoutPersonalData } from '../../services/personal-data.js'
import * as settings from '../../services/settings.js'
import { messageOf } from '../../util/errors.js'
import { makeFolder, writeWhole } from '../../util/files.js'
import { folderSizes } from '../../util/folder-sizes.js'
import { logger } from '../../util/logger.js'
import { coverage, define } from '../registry.js'

const MEGABYTE = 1024 * 1024
/**
 * Applies to the whole scope with its prefix, so 27 characters are left for the page's part after
 * `page:`.
 */
const SCOPE_LENGTH = 32
const LOG_RECORDS = 400

const log = logger.scope('diagnostics')
/**
 * Set only while a measurement runs. Finished results aren't kept, so the next visit measures
 * again.
 */
let measuring: Promise<CacheSizes> | undefined

define('diag:logWrite', ({ level, scope, message }) => {
  logger.log(level, `page:${scope}`.slice(0, SCOPE_LENGTH), message)
  return { logged: true }
})
define('diag:openDevTools', async () => {
  const window = mainWindow.get()
  if (!window) throw new Error('There is no window to inspect.')
  await window.page.openDeveloperTools()
  return { opened: true }
})
define('diag:report', writeReport)
define('diag:cacheSize', cacheSizes)
define('diag:clearCache', clearCache)

/** Deletes files that the launcher can create again. The result names folders that couldn't be emptied. */
export async function clearCache(): Promise<CacheClearResult> {
  const result: CacheClearResult = { cleared: 0, errors: [] }
  for (const folder of [paths.cache, paths.meta]) {
    // What was freed is the difference between two measurements: 500 MB before and 20 MB after
    // count as 480. A folder that grew meanwhile counts as 0 and doesn't lower the sum.
    const before = await paths.dirSize(folder)
    try {
      // With `force`, a folder that doesn't exist is no error. It is created again straight away,
      // so both folders exist after a successful pass. A failure is noted and the loop goes on
      // with the next folder.
      await rm(folder, { recursive: true, force: true })
      makeFolder(folder)
    } catch (error) {
      result.errors.push(`${basename(folder)}: ${messageOf(error)}`)
    }
    // Some files may still be there.
    result.cleared += Math.max(0, before - (await paths.dirSize(folder)))
  }
  // One that still runs has counted files that are gone now.
  measuring = undefined
  // The cache also held the pictures of the players' faces.
  void accounts.restoreAvatars()
  log.info(`Cleared ${Math.round(result.cleared / MEGABYTE)} MB of cached files`)
  return result
}

/** Measuring takes a while on a slow disk, so further visits wait for the same result. */
function cacheSizes(): Promise<CacheSizes> {
  if (measuring) return measuring
  // Runs after failures too, so a failed measurement isn't handed to later visits. The comparison
  // matters once clearing has dropped this promise and a newer one has taken its place: the old
  // one must not remove it.
  const sizes = measure().finally(() => {
    if (measuring === sizes) measuring = undefined
  })
  measuring = sizes
  return sizes
}

async function measure(): Promise<CacheSizes> {
  const { cache, meta, libraries, assets, versions, instances, runtimes } = paths
  const data = paths.root ?? ''
  const icons = join(cache, ICON_DIR)
  // Players keep copies of their worlds beside it.
  const keptMods = join(paths.backups, 'mods')
  const removedMods = join(keptMods, 'removed')
  // Some of these lie inside others: the icons in the cache, the removed mods in the kept ones.
  // The sums below have to allow for that.
  const folders = {
    cache,
    meta,
    icons,
    libraries,
    assets,
    versions,
    instances,
    runtimes,
    removedMods,
    keptMods,
    data,
  }
  // The size of the kept mods is taken out here and reaches the page split in two. If 300 MB are
  // kept and 100 MB of them were removed mods, `replacedMods` is 200 MB.
  const { keptMods: kept, ...sizes } = await folderSizes(data, folders)
  const gameFiles = sizes.libraries + sizes.assets + sizes.versions + sizes.runtimes
  // The total leaves out the icons and the removed mods, because the cache and the kept mods
  // already contain them.
  return {
    ...sizes,
    replacedMods: kept - sizes.removedMods,
    total: sizes.cache + sizes.meta + gameFiles + sizes.instances + kept,
    backupFolder: keptMods,
  }
}

/** Writes a text file with what a helper needs to know. Nothing in it says who the player is. */
async function writeReport(): Promise<{ file: string; bytes: number }> {
  // Taken once, so that the text and the file name carry the same time. Colons aren't allowed in
  // file names on Windows, so `10:20:30.123Z` becomes `10-20-30-123Z`.
  const now = new Date().toISOString()
  const text = withoutPersonalData(reportLines(now).join('\n'))
  const file = join(paths.logs, 'reports', `report-${now.replace(/[:.]/g, '-')}.txt`)
  await writeWhole(file, text)
  return { file, bytes: text.length }
}

/**
 * These lines are raw and may hold paths or names. They should leave this module only through
 * `writeReport`, which filters the joined text, including the log.
 */
function reportLines(now: string): string[] {
  const { shell, engine, runtime } = application.versions()
  const processors = cpus()
  const { declared, implemented, missing } = coverage()
  const { privacy } = settings.all()
  return [
    `${APP.name} diagnostics report`,
    `Written: ${now}`,
    `Version: ${APP.version} (${mainWindow.isDev() ? 'working copy' : 'packaged'})`,
    `Shell: ${shell} · engine: ${engine} · runtime: ${runtime}`,
    `System: ${process.platform} ${process.arch} · ${type()} ${release()}`,
    `Processor: ${processors[0]?.model ?? 'unknown'} (${processors.length} cores)`,
    `Memory: ${Math.round(freemem() / MEGABYTE)} of ${Math.round(totalmem() / MEGABYTE)} MB free`,
    `Data folder: ${paths.root}`,
    `Installation: ${pageState.read('telemetry').launcherId}`,
    '',
    'Requests',
    `Answered: ${implemented.length} of ${declared.length}`,
    missing.length > 0 ? `Without a handler: ${missing.join(', ')}` : 'None is missing.',
    '',
    'Instances',
    ...instances
      .list()
      .map(
        ({ name, id, version, modCount }) =>
          `- ${name} (${id} · ${version || 'no version'}, ${modCount} mods)`,
      ),
    '',
    'Settings',
    `Service: ${settings.apiBase()}`,
    `Telemetry: ${privacy.telemetry || 'not set'}`,
    '',
    'Log',
    ...logger.recent(LOG_RECORDS).map(record => record.line),
  ]
}
