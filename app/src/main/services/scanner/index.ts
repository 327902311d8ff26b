/**
 * Tells the player whether a mod can be trusted. Files are read and judged in separate threads, so that a
 * large or hostile one blocks nothing. This module keeps the reports and emits the progress.
 */
import { existsSync } from 'node:fs'
import { open, stat } from 'node:fs/promises'
import { basename, resolve } from 'node:path'
import { APP } from '../../../shared/constants.js'
import {
  SCAN_HISTORY_LIMIT,
  type ScanBand,
  type ScanEvent,
  type ScanHistoryItem,
  type ScanReport,
} from '../../../shared/records/scan.js'
import { messageOf } from '../../util/errors.js'
import { hashFile, shortId } from '../../util/hash.js'
import { Listeners } from '../../util/listeners.js'
import { logger } from '../../util/logger.js'
import { isPlainObject } from '../../util/objects.js'
import { JsonStore } from '../json-store.js'
import { paths } from '../paths.js'
import { type Examined, endAll, examine } from './examine.js'
import type { DigestProgress } from './jar/digest.js'

interface History {
  version: number
  /** Newest first. */
  scans: ScanReport[]
}

const WRITE_DELAY_MS = 400
const UNREADABLE: ScanBand = { id: 'unreadable', label: 'Not judged', tone: 'unreadable' }

const log = logger.scope('scanner')
const listeners = new Listeners<ScanEvent>('scanner')
let store: JsonStore<History> | undefined
let isClosing = false

export const on = listeners.add

export function init(): JsonStore<History> {
  if (store) return store
  store = new JsonStore<History>({
    file: paths.files.scans,
    defaults: { version: 1, scans: [] },
    debounceMs: WRITE_DELAY_MS,
    onCorrupt: () => log.warn('The list of scanned files could not be read. It starts empty.'),
  })
  store.load()
  const { scans } = store.data
  const whole = scans.filter(isWhole)
  if (whole.length < scans.length) {
    log.warn(`${scans.length - whole.length} damaged reports of earlier scans were skipped.`)
    store.patch({ scans: whole })
  }
  return store
}

/** Whether a report has everything that the list of scans needs. The pages can cope with other gaps. */
function isWhole(report: unknown): boolean {
  if (!isPlainObject(report)) return false
  const { id, name, sha256, band, verdict, families, findings } = report
  return (
    [id, name, sha256].every(text => typeof text === 'string') &&
    [band, verdict].every(isPlainObject) &&
    [families, findings].every(Array.isArray)
  )
}

/** Stops all running scans. Earlier reports stay. */
export function shutdown(): Promise<void> {
  isClosing = true
  return endAll()
}

/**
 * Scans a file. Without `force`, an earlier report on the same content is used. Rejects only if the file is
 * missing or is a folder. If it can't be read or judged, the report says why.
 */
export async function scan(path: string, { force = false } = {}): Promise<ScanReport> {
  init()
  const started = Date.now()
  const file = resolve(path)
  const name = basename(file)
  if (path === '' || !existsSync(file)) throw new Error('This file is no longer there. Choose it again.')
  const status = await stat(file)
  if (!status.isFile()) throw new Error('This is a folder. Choose a single mod file.')
  // Its content can only be known if there is a report on a file of the same size.
  const mayBeKnown = !force && reports().some(({ size }) => size === status.size)
  const sha256 = await (mayBeKnown ? hashFile(file, 'sha256') : requireReadable(file)).catch(() => {
    throw new Error(
      'This file can’t be read. Another program may be using it, or it belongs to someone else.',
    )
  })

  const known = sha256 === undefined ? undefined : reports().find(report => isUsable(report, sha256))
  if (known) {
    const report = { ...known, path: file, name, cached: true }
    remember({ ...report, scannedAt: new Date().toISOString() })
    tell({ phase: 'cached', percent: 100, name, id: report.id })
    return { ...report, durationMs: Date.now() - started }
  }

  tell({ phase: 'start', percent: 5, name })
  let report: ScanReport
  try {
    const examined = await examine(file, progress => {
      if (progress === 'judging') tell({ phase: 'judging', percent: 80, name })
      else tell({ ...progress, percent: percentOf(progress), name })
    })
    for (const { id, error } of examined.analysis.errors) log.warn(`The check "${id}" failed: ${error}`)
    report = reportOf(file, started, examined)
  } catch (error) {
    if (isClosing) throw error
    if (error instanceof Error && error.cause)
      log.warn(`A file could not be scanned: ${messageOf(error.cause)}`)
    // The file may be gone by now.
    const hash = sha256 ?? (await hashFile(file, 'sha256').catch(() => ''))
    report = failureOf(file, started, status.size, hash, messageOf(error))
  }
  remember(report)
  tell({ phase: 'done', percent: 100, name, id: report.id, verdict: summaryOf(report) })
  return report
}

export function history(): { scans: ScanHistoryItem[] } {
  return { scans: reports().map(itemOf) }
}

export function get(id: string): ScanReport | null {
  return reports().find(report => report.id === id) ?? null
}

export function requireReport(id: string): ScanReport {
  const report = get(id)
  if (!report) throw new Error('This report is no longer there. Scan the file again.')
  return report
}

export function forget(id: string): { removed: boolean } {
  const before = reports()
  const kept = before.filter(report => report.id !== id)
  init().patch({ scans: kept })
  return { removed: kept.length < before.length }
}

export function clear(): { removed: number } {
  const removed = reports().length
  init().patch({ scans: [] })
  return { removed }
}

function reports(): readonly ScanReport[] {
  return init().data.scans
}

async function requireReadable(file: string): Promise<undefined> {
  await (await open(file)).close()
}

/** A report counts only for the launcher version that made it, because each version has its own rules. */
function isUsable({ sha256, error, judgedBy }: ScanReport, wanted: string): boolean {
  return sha256 === wanted && !error && judgedBy === APP.version
}

/** Keeps one report for each content. A new one replaces the old one. */
function remember(report: ScanReport): void {
  const others = reports().filter(({ id, sha256 }) => id !== report.id && sha256 !== report.sha256)
  init().patch({ scans: [report, ...others].slice(0, SCAN_HISTORY_LIMIT) })
}

function tell(news: Omit<ScanEvent, 'type'>): void {
  listeners.emit({ type: 'scan-progress', ...news })
}

/** Reading the file moves the bar from 10 to 70. */
function percentOf({ done, total }: DigestProgress): number {
  return total > 0 ? 10 + Math.round((done / total) * 60) : 20
}

function reportOf(path: string, started: number, { digest, analysis }: Examined): ScanReport {
  const { errors: _, ...judgement } = analysis
  return {
    ...judgement,
    ...digest,
    id: shortId(`${digest.sha256}:${started}`),
    path,
    scannedAt: new Date().toISOString(),
    durationMs: Date.now() - started,
    cached: false,
    error: null,
    judgedBy: APP.version,
  }
}

function failureOf(path: string, started: number, size: number, sha256: string, error: string): ScanReport {
  return {
    // The same id for every attempt, so that only the latest is kept.
    id: shortId(`failed:${sha256}`),
    name: basename(path),
    path,
    size,
    sha256,
    scannedAt: new Date().toISOString(),
    durationMs: Date.now() - started,
    score: null,
    risk: null,
    band: UNREADABLE,
    verdict: { kind: 'inconclusive', label: 'Can’t be read', note: error },
    confidence: 'low',
    advice: 'Leave this file out until you know what it is: the scanner could not look inside.',
    findings: [],
    families: [],
    top: [],
    breakdown: null,
    checks: { rules: 0, ran: 0, fired: 0 },
    coverage: null,
    packages: { github: [] },
    libraries: [],
    counts: {},
    manifest: null,
    signed: null,
    nested: [],
    disguised: [],
    hashes: {},
    incomplete: null,
    cached: false,
    error,
    judgedBy: APP.version,
  }
}

function summaryOf({ score, verdict }: ScanReport): string {
  return score === null ? verdict.label : `${score} of 100: ${verdict.label}`
}

function itemOf(report: ScanReport): ScanHistoryItem {
  return {
    id: report.id,
    name: report.name,
    path: report.path,
    size: report.size,
    sha256: report.sha256,
    scannedAt: report.scannedAt,
    score: report.score,
    band: report.band,
    verdict: report.verdict,
    confidence: report.confidence,
    error: report.error,
    cached: report.cached,
    judgedBy: report.judgedBy,
    familyCount: report.families.length,
    findingCount: report.findings.length,
  }
}
