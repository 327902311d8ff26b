/** Checks whether an installed version is intact, with its Java. Downloads none of their files. */

import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { VerifyCount, VerifyIssue, VerifyReport } from '../../../../shared/records/versions.js'
import { gameOf } from '../../../../shared/version-name.js'
import { amount } from '../../../util/amount.js'
import { codeOf, messageOf } from '../../../util/errors.js'
import { FileThread } from '../../../util/file-thread.js'
import { mapLimit } from '../../../util/pool.js'
import * as instances from '../../instances.js'
import * as java from '../../java/index.js'
import { paths } from '../../paths.js'
import type { InstallPlan, PlannedFile, VerifyProgress } from '../types.js'
import { assetTasks, loadAssetIndex } from './assets.js'
import { isWhole } from './downloads.js'
import { plannedFiles } from './installer.js'
import { documentPath } from './manifest.js'
import { checkNatives } from './natives.js'
import { buildPlan, type PlanOptions } from './plan.js'
import { readVersionDocument } from './version-document.js'

/**
 * The plan options go on to `buildPlan` unchanged; `verify` itself uses only `onProgress`.
 */
export interface VerifyOptions extends PlanOptions {
  onProgress?: (progress: VerifyProgress) => void
}

/**
 * What a check needs from a planned file. Without `sha1`, the contents can't be compared with a
 * published hash, and without `size` the file counts as 0 bytes in the report.
 */
type CheckedFile = Pick<PlannedFile, 'dest' | 'sha1' | 'size'> & { group: string }
type Finding = { kind: 'missing' | 'corrupt'; issue: VerifyIssue }

/** Enough to keep the other thread busy. */
const FILES_AT_ONCE = 256
/**
 * Progress is told at multiples of this number. With 150 files, the reports are 0, 64, 128 and
 * finally 150, where the first and last come from `verify`.
 */
const FILES_PER_REPORT = 64
/**
 * Limits the issues that the report carries, so that a wholly missing version doesn't list
 * thousands of files.
 */
const MAX_SAMPLE = 20

/**
 * Gathers the files from four sources into one list, examines them together, then adds the result
 * for the natives. Broken files end up in the report, whereas an error while planning, loading the
 * asset index or checking the natives rejects.
 */
export async function verify(
  instanceId: string,
  versionId: string,
  { onProgress, ...planOptions }: VerifyOptions = {},
): Promise<VerifyReport> {
  const started = performance.now()
  const plan = await buildPlan(instanceId, versionId, planOptions)
  const index = await loadAssetIndex(plan.version)
  // Without an asset index, the assets are left out of the check and also out of `checked`.
  const files: CheckedFile[] = [
    ...plannedFiles(plan),
    ...(index ? assetTasks(index) : []),
    ...javaFiles(versionId, plan),
    ...apiFile(instanceId, versionId),
  ]
  const total = files.length
  const report = (completed: number) =>
    onProgress?.({
      phase: 'verify',
      label: `Checking ${amount(total, 'file')}`,
      files: { completed, total },
    })

  report(0)
  const findings = await findBroken(files, report)
  // `findBroken` reports only multiples of `FILES_PER_REPORT`, so without this the progress would
  // usually stop short of the total.
  report(total)
  const issuesOf = (kind: Finding['kind']) =>
    findings.flatMap(found => (found.kind === kind ? found.issue : []))
  // Damaged natives are taken out here because they are counted as corrupt below; the report's
  // `natives` holds the rest.
  const { damaged, ...natives } = await checkNatives(instanceId, plan.nativeLibraries)
  const missing = countOf(issuesOf('missing'))
  const corrupt = countOf([...issuesOf('corrupt'), ...damaged])
  // Without its saved document, a version is unhealthy even if every count is zero.
  const profile = existsSync(documentPath(paths.instanceVersions(instanceId), versionId))
  // `checked` and `intact` cover only the list of files. A damaged native raises `corrupt` but
  // doesn't lower `intact`.
  return {
    ok: true,
    version: plan.version.id,
    jarId: plan.jarId,
    chain: plan.version.chain,
    javaVersion: plan.javaVersion,
    installed: await isInstalled(instanceId, versionId),
    healthy: missing.count + corrupt.count + natives.missing === 0 && profile,
    checked: total,
    intact: total - findings.length,
    missing,
    corrupt,
    natives,
    profile,
    bytesToFetch: missing.bytes + corrupt.bytes,
    elapsedMs: Math.round(performance.now() - started),
  }
}

/** A quick check of the saved document, its client jar and the natives folder. Never rejects. */
export async function isInstalled(instanceId: string, versionId: string): Promise<boolean> {
  // A missing document makes `readFile` reject and broken JSON makes `JSON.parse` throw; both end
  // in the `catch` as not installed.
  try {
    const text = await readFile(documentPath(paths.instanceVersions(instanceId), versionId), 'utf8')
    const document = readVersionDocument(JSON.parse(text))
    if (!document) return false
    // A document can name the jar of another version. With the id `b` and the jar `a`, the file
    // looked for is `a/a.jar`; without `jar`, it is `b/b.jar`.
    const jar = document.jar ?? document.id
    return (
      existsSync(join(paths.versions, jar, `${jar}.jar`)) && existsSync(paths.instanceNatives(instanceId))
    )
  } catch {
    return false
  }
}

/** A Java with a damaged file still starts, but the game crashes. */
function javaFiles(versionId: string, { javaVersion, context }: InstallPlan): CheckedFile[] {
  // The major version is worked out from the game's version only if the plan names none. The
  // component has no such default and may stay undefined.
  const { majorVersion = java.requiredMajorFor(gameOf(versionId)), component } = javaVersion ?? {}
  const files = java.runtimeFiles(majorVersion, { component, processor: context.os.arch })
  // `path` becomes `dest`, so that `examine` can treat these files like the others.
  return files.map(({ path, ...file }) => ({ ...file, dest: path, group: 'java' }))
}

/** The Fabric API that the launcher has installed. If it is switched off, the next launch looks after it. */
function apiFile(instanceId: string, versionId: string): CheckedFile[] {
  const { loader } = instances.get(instanceId) ?? {}
  // The file belongs to the loader's own profile, so a check of another version in the same
  // instance ignores it.
  if (!loader?.apiFile || loader.profile !== versionId) return []
  const dest = join(instances.modsPath(instanceId), loader.apiFile)
  return existsSync(dest) ? [{ dest, group: 'mods' }] : []
}

/**
 * One `FileThread` serves the whole check and is closed when all files are done. `examine` turns
 * its errors into findings, so a single unreadable file doesn't end the run.
 */
async function findBroken(files: CheckedFile[], report: (completed: number) => void): Promise<Finding[]> {
  const thread = new FileThread()
  const { results } = await mapLimit(
    files,
    FILES_AT_ONCE,
    file => examine(file, thread),
    done => done % FILES_PER_REPORT === 0 && report(done),
  )
  await thread.close()
  return results.filter(found => found !== undefined)
}

/** Undefined if the file is fine. */
async function examine(file: CheckedFile, thread: FileThread): Promise<Finding | undefined> {
  const { dest, group, sha1, size = 0 } = file
  const finding = (kind: Finding['kind'], reason: string): Finding => ({
    kind,
    issue: { file: dest, name: basename(dest), group, size, reason },
  })
  try {
    const state = await thread.read(dest)
    // An empty file counts as missing, not corrupt, and this comes before the comparison of
    // hashes.
    if (state.size === 0) return finding('missing', 'The file is empty.')
    // The hash decides if one is known. Otherwise, as with the Fabric API's file, `isWhole` has to
    // judge.
    if (sha1 ? sha1 === state.hash : isWhole(dest)) return undefined
    return finding('corrupt', 'The contents differ from the published file.')
  } catch (error) {
    // Other errors, such as a lack of permission, are also counted as missing, but the reason
    // carries their message.
    const isMissing = codeOf(error) === 'ENOENT'
    return finding(
      'missing',
      isMissing ? 'The file is missing.' : `The file can’t be read (${messageOf(error)})`,
    )
  }
}

/**
 * The count and bytes cover all issues, the sample only the first ones. With 23 issues, it holds
 * 20 and `more` is 3; with 5, `more` stays 0.
 */
function countOf(issues: readonly VerifyIssue[]): VerifyCount {
  return {
    count: issues.length,
    bytes: issues.reduce((sum, issue) => sum + issue.size, 0),
    sample: { items: issues.slice(0, MAX_SAMPLE), more: Math.max(0, issues.length - MAX_SAMPLE) },
  }
}
