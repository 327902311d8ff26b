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

/** `unreadable` belongs to a failed scan, which has no risk. */
export type ScanTone = 'ok' | 'warn' | 'bad' | 'unreadable'

export interface ScanBand {
  id: string
  label: string
  tone: ScanTone
  /** The least risk of the band; absent for a failed scan. */
  min?: number
}

/** `inconclusive`: the file could not be read, or not all of it. The three risks rise from `caution`. */
export type VerdictKind = 'verified' | 'clean' | 'caution' | 'suspicious' | 'malicious' | 'inconclusive'

export interface ScanVerdict {
  kind: VerdictKind
  label: string
  note: string
}

/** A rule that fired, as the rule runner makes it and the scorer reads it. */
export interface RuleFinding {
  /** The rule's id. */
  id: string
  name: string
  label: string
  category: FindingCategory
  severity: Severity
  confidence: Confidence
  kind: FindingKind
  /** The score group, when it isn't the category. */
  cap: FindingCategory | null
  why: string
  detail?: string
  /** Fixed points in place of the severity's. */
  points?: number
  /** At most 6 texts of at most 240 characters. */
  evidence: string[]
}

/** A finding as the report shows it. */
export interface Finding extends RuleFinding {
  /** What the finding added to the risk, after its group's cap. */
  points: number
  /** The same before the cap. */
  rawPoints: number
  /** The cap cut it. */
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
  confidence: Confidence
  confirmed: boolean
  /** Ids of the rules behind it. */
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
  /** Points before the group's cap. */
  raw: number
  /** Points after it. */
  contribution: number
  weightFull: boolean
  target: string | null
  evidence: string[]
  why: string | null
}

export interface ScoreGroup {
  group: string
  /** Null: no cap. */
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
  /** Before the cap on all families together. */
  points: number
}

export interface ScoreBreakdown {
  findings: number
  /** Points of the families after their cap. */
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
  /** Jars inside the jar. */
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
  /** The version has a known weakness. */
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

/** An entry whose content isn't what its name says. */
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
  /** Entries without compression. */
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
  /** Absent when the scan failed. */
  sha1?: string
  /** ISO time. */
  scannedAt: string
  durationMs: number
  /** 0 to 100 with at most one decimal; null when the file can't be judged. */
  score: number | null
  /** The same number, also where the score is withheld; null only when the scan failed. */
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
  /** Share of the classes that were read, 0 to 1. */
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
  /** Why not all of the file was read. */
  incomplete: string | null
  /** Taken from the history instead of scanned again. */
  cached: boolean
  error: string | null
  /** Version of the launcher whose rules judged the file. */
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
  familyCount: number
  findingCount: number
}

/** `cached` and `done` both end a scan. */
export type ScanPhase = 'start' | 'reading' | 'judging' | 'cached' | 'done'

export interface ScanEvent {
  type: 'scan-progress'
  phase: ScanPhase
  /** 0 to 100. */
  percent: number
  /** The file's base name. */
  name: string
  /** The report's id, in the last event. */
  id?: string
  /** One line for the player, with `done`. */
  verdict?: string
  /** Items read so far, while `reading`. */
  done?: number
  total?: number
}

export type ScanPickReply = { path: string } | { cancelled: true }
