/** Looks whether an installed version is intact. Downloads no file of the game. */

import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { VerifyCount, VerifyIssue, VerifyReport } from '../../../../shared/records/versions.js'
import { amount } from '../../../util/amount.js'
import { type FileState, FileThreads } from '../../../util/file-threads.js'
import { mapLimit } from '../../../util/pool.js'
import { paths } from '../../paths.js'
import type { PlannedFile, VerifyProgress } from '../types.js'
import { assetTasks, loadAssetIndex } from './assets.js'
import { plannedFiles } from './installer.js'
import { documentPath } from './manifest.js'
import { checkNatives } from './natives.js'
import { buildPlan, type PlanOptions } from './plan.js'
import { readVersionDocument } from './version-document.js'

export interface VerifyOptions extends PlanOptions {
  onProgress?: (progress: VerifyProgress) => void
}

type Finding = { kind: 'missing' | 'corrupt'; issue: VerifyIssue }

const BATCH_FILES = 64
/** Enough to keep every thread busy. */
const BATCHES_AT_ONCE = 6
const MAX_SAMPLE = 20

export async function verify(
  instanceId: string,
  versionId: string,
  { onProgress, ...planOptions }: VerifyOptions = {},
): Promise<VerifyReport> {
  const started = performance.now()
  const plan = await buildPlan(instanceId, versionId, planOptions)
  const index = await loadAssetIndex(plan.version)
  const files = [...plannedFiles(plan), ...(index ? assetTasks(index) : [])]
  const total = files.length
  const report = (completed: number) =>
    onProgress?.({
      phase: 'verify',
      label: `Checking ${amount(total, 'file')}`,
      files: { completed, total },
    })

  report(0)
  const findings = await findBroken(files, report)
  report(total)
  const issuesOf = (kind: Finding['kind']) =>
    findings.flatMap(found => (found.kind === kind ? found.issue : []))
  const { damaged, ...natives } = await checkNatives(instanceId, plan.nativeLibraries)
  const missing = countOf(issuesOf('missing'))
  const corrupt = countOf([...issuesOf('corrupt'), ...damaged])
  const profile = existsSync(documentPath(paths.instanceVersions(instanceId), versionId))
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

/** A quick look: the saved document, its client jar and the natives folder. Never fails. */
export async function isInstalled(instanceId: string, versionId: string): Promise<boolean> {
  try {
    const text = await readFile(documentPath(paths.instanceVersions(instanceId), versionId), 'utf8')
    const document = readVersionDocument(JSON.parse(text))
    if (!document) return false
    const jar = document.jar ?? document.id
    return (
      existsSync(join(paths.versions, jar, `${jar}.jar`)) && existsSync(paths.instanceNatives(instanceId))
    )
  } catch {
    return false
  }
}

async function findBroken(files: PlannedFile[], report: (completed: number) => void): Promise<Finding[]> {
  const threads = new FileThreads()
  const batches = Array.from({ length: Math.ceil(files.length / BATCH_FILES) }, (_, index) =>
    files.slice(index * BATCH_FILES, (index + 1) * BATCH_FILES),
  )
  let completed = 0
  try {
    const { results, errors, ok } = await mapLimit(batches, BATCHES_AT_ONCE, async batch => {
      const states = await threads.examine(batch.map(({ dest }) => dest))
      completed += batch.length
      if (completed < files.length) report(completed)
      return batch.flatMap((file, index) => judge(file, states[index]) ?? [])
    })
    if (!ok) throw errors.find(error => error !== undefined)
    return results.flatMap(found => found ?? [])
  } finally {
    await threads.close()
  }
}

/** Undefined for a file that is as it should be. */
function judge(file: PlannedFile, state: FileState = {}): Finding | undefined {
  const { dest, group, size = 0 } = file
  const finding = (kind: Finding['kind'], reason: string): Finding => ({
    kind,
    issue: { file: dest, name: basename(dest), group, size, reason },
  })
  if (state.error !== undefined) return finding('missing', `The file can’t be read (${state.error})`)
  if (state.size === undefined) return finding('missing', 'The file is missing.')
  if (state.size === 0) return finding('missing', 'The file is empty.')
  if (!file.sha1 || file.sha1 === state.sha1) return undefined
  return finding('corrupt', 'The contents differ from the published file.')
}

function countOf(issues: readonly VerifyIssue[]): VerifyCount {
  return {
    count: issues.length,
    bytes: issues.reduce((sum, issue) => sum + issue.size, 0),
    sample: { items: issues.slice(0, MAX_SAMPLE), more: Math.max(0, issues.length - MAX_SAMPLE) },
  }
}
