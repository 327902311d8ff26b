/** How many reports are kept. */
export const SCAN_HISTORY_LIMIT = 40
/** The most points that all kinds of malware in a report add together. */
export const FAMILY_CAP = 30

export type Severity = 'info' | 'low' | 'medium' | 'high' | 'critical'

export type Confidence = 'low' | 'medium' | 'high'

export type FindingKind = 'confirmed' | 'suspicious' | 'informational'

export type FindingCategory =
  | 'endpoint'
  | 'credential'
  | 'theft'
  | 'capability'
  | 'structure'
  | 'obfuscation'
  | 'package'
  | 'manifest'
  | 'context'

/** `unreadable` is for a failed scan, which has no risk. */
export type ScanTone = 'ok' | 'warn' | 'bad' | 'unreadable'

export interface ScanBand {
  id: string
  label: string
  tone: ScanTone
  /** The lowest risk in this band; missing for a failed scan. */
  min?: number
}

/**
 * `inconclusive` means that some or all of the file couldn't be read. `caution`, `suspicious` and `malicious`
 * are increasing risks.
 */
export type VerdictKind = 'verified' | 'clean' | 'caution' | 'suspicious' | 'malicious' | 'inconclusive'

export interface ScanVerdict {
  kind: VerdictKind
  label: string
  note: string
}

/** The result of a rule that matched. */
export interface RuleFinding {
  /** The rule's id. */
  id: string
  name: string
  label: string
  category: FindingCategory
  severity: Severity
  confidence: Confidence
  kind: FindingKind
  /** The group in which the points count, if it isn't the category. */
  cap: FindingCategory | null
  why: string
  detail?: string
  /** What the player should change if the mod has already run, such as `your Discord password`. */
  takes?: string
  /** What else the player should do then, such as `delete all your mods`. */
  cure?: string
  /** Fixed points. Otherwise, the severity decides. */
  points?: number
  /** At most 6 texts with up to 240 characters each. */
  evidence: string[]
}

/** A finding in the report. */
export interface Finding extends RuleFinding {
  /** Points that the finding added to the risk, after the limit of its group. */
  points: number
  /** Points before the limit of its group. */
  rawPoints: number
  /** The limit of its group has reduced the points. */
  capped: boolean
  tone: ScanTone
  severityLabel: string
  confidenceLabel: string
}

export interface NamedFamily {
  id: string
  label: string
  severity: Severity
  blurb: string
  /** It is the name of one published malware, and not of a kind. Missing in older reports. */
  isKnown?: boolean
  confidence: Confidence
  confirmed: boolean
  /** Ids of the rules that led to this. */
  because: string[]
  /** Labels of their findings, in the same order. */
  labels: string[]
  evidence: string[]
}

export interface ScoreItem {
  id: string
  name: string
  category: FindingCategory
  severity: Severity
  confidence: Confidence
  kind: FindingKind
  /** Points before the limit of the group. */
  raw: number
  /** Points after the limit. */
  contribution: number
  weightFull: boolean
  target: string | null
  evidence: string[]
  why: string | null
}

export interface ScoreGroup {
  group: string
  /** Null if there is no limit. */
  cap: number | null
  raw: number
  applied: number
  capped: boolean
  /** Strongest first. */
  items: ScoreItem[]
}

export interface TopContributor extends ScoreItem {
  group: string
  capped: boolean
}

export interface FamilyScoreItem {
  id: string
  label: string
  severity: Severity
  confidence: Confidence
  /** Points before the limit for all families together. */
  points: number
}

export interface ScoreBreakdown {
  findings: number
  /** Points of all families together, after their limit. */
  families: number
  familiesRaw: number
  familiesCapped: boolean
  familyItems: FamilyScoreItem[]
  groups: ScoreGroup[]
  total: number
  cappedAt99: boolean
  cappedAt100Note: string | null
}

export interface ScanBreakdown extends ScoreBreakdown {
  /** One line of text each. */
  explanation: string[]
}

export interface RuleChecks {
  rules: number
  ran: number
  fired: number
}

export interface GithubPackage {
  key: string
  owner: string
  repo: string
  classes: number
  resources: number
  json: number
  properties: number
  /** Number of jars inside the jar. */
  nested: number
  sample: string[]
}

export interface LibraryRecord {
  id: string
  label: string
  version: string | null
  path: string
  /** Maven group and artifact, joined by a colon. */
  declaredBy: string | null
  /** This version has a known security hole. */
  risky: boolean
  note: string | null
}

export interface NestedArchive {
  name: string
  entries: number
  classes: number
  executables: string[]
  payloads: string[]
  nestedJars: number
  sample: string[]
}

/** A file in the archive whose content doesn't match its name. */
export interface DisguisedEntry {
  name: string
  actual: string
  claimed: string
  dangerous: boolean
  sha256: string | null
}

export interface EntryHash {
  sha256: string
  size: number
}

export interface DigestCounts {
  entries: number
  directoryEntries: number
  classes: number
  classesAnalysed: number
  classEntries: number
  classesSkipped: number
  /** Number of entries without compression. */
  stored: number
  largestEntry: number
  duplicateEntries: number
  duplicateClasses: number
  topLevelPackages: number
  textEntries: number
  largestEncodedBlob: number
  strings: number
  literals: number
  poolEntries: number
  nestedJars: number
  disguised: number
  entriesInspected: number
  bytesRead: number
}

export interface ScanReport {
  id: string
  name: string
  path: string
  /** Bytes. */
  size: number
  sha256: string
  /** Missing if the scan failed. */
  sha1?: string
  /** ISO time. */
  scannedAt: string
  durationMs: number
  /** 0 to 100 with at most one decimal; null when the file can't be judged. */
  score: number | null
  /** The same number, but also set if `score` is withheld. Null only if the scan failed. */
  risk: number | null
  band: ScanBand
  verdict: ScanVerdict
  confidence: Confidence
  advice: string
  findings: Finding[]
  families: NamedFamily[]
  /** At most six, strongest first. */
  top: TopContributor[]
  breakdown: ScanBreakdown | null
  checks: RuleChecks
  /** The part of the classes that could be read, from 0 to 1. */
  coverage: number | null
  packages: { github: GithubPackage[] }
  libraries: LibraryRecord[]
  /** Empty when the scan failed. */
  counts: Partial<DigestCounts>
  manifest: Record<string, string> | null
  /** Names of the signature files, empty for an unsigned jar; null when the scan failed. */
  signed: string[] | null
  nested: NestedArchive[]
  disguised: DisguisedEntry[]
  /** By entry name. */
  hashes: Record<string, EntryHash>
  /** Why parts of the file weren't read; null if all of it was. */
  incomplete: string | null
  /** The result is an earlier one, because the file hasn't changed. */
  cached: boolean
  error: string | null
  /** The launcher version whose rules were used. */
  judgedBy: string
}

export interface ScanHistoryItem {
  id: string
  name: string
  path: string
  size: number
  sha256: string
  scannedAt: string
  score: number | null
  band: ScanBand
  verdict: ScanVerdict | null
  confidence: Confidence | null
  error: string | null
  cached: boolean
  /** The launcher version whose rules were used. */
  judgedBy: string
  familyCount: number
  findingCount: number
}

/** Both `cached` and `done` end a scan. */
export type ScanPhase = 'start' | 'reading' | 'judging' | 'cached' | 'done'

export interface ScanEvent {
  type: 'scan-progress'
  phase: ScanPhase
  /** 0 to 100. */
  percent: number
  /** The file's base name. */
  name: string
  /** The report's id; only in the last event. */
  id?: string
  /** A line for the player; only with `done`. */
  verdict?: string
  /** Number of items read so far; only while `reading`. */
  done?: number
  total?: number
}

export type ScanPickReply = { path: string } | { cancelled: true }
