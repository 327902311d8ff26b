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

// What the reader, the rules and the scorer hand to each other; none of it reaches the page.

export interface MethodCall {
  /** Internal class name, parts separated by "/". */
  owner: string
  name: string
  descriptor: string
  kind: 'virtual' | 'special' | 'static' | 'interface' | 'dynamic'
}

export interface MethodSummary {
  name: string
  descriptor: string
  isStatic: boolean
  isNative: boolean
  isAbstract: boolean
  isSynthetic: boolean
  hasCode: boolean
  /** Bytes of the whole code attribute. */
  codeSize: number
  callsRead: boolean
  /** At most 120, in code order. */
  calls: MethodCall[]
}

export interface ClassAccess {
  isPublic: boolean
  isInterface: boolean
  isAbstract: boolean
  isEnum: boolean
  isSynthetic: boolean
  isAnnotation: boolean
  isModule: boolean
}

export interface ClassRecord {
  ok: true
  minor: number
  major: number
  javaVersion: number | null
  name: string | null
  superName: string | null
  interfaces: (string | null)[]
  sourceFile: string | null
  access: ClassAccess
  /** A count. */
  fields: number
  methods: MethodSummary[]
  refs: { classes: string[]; methods: MethodCall[]; fields: Omit<MethodCall, 'kind'>[] }
  literals: string[]
  /** For each method that has several constants or spells a text out in numbers: all of it in one. */
  built: string[]
  utf8: string[]
  handles: { kind: number; ref: number }[]
  /**
   * Methods it refers to that are in none of the lists of calls: handed on as references, called behind the
   * calls that a list holds, or not called at all.
   */
  uncalled: MethodCall[]
  /** A count. */
  bootstrapMethods: number
  /** Reading stopped before the end of the class. */
  truncated: boolean
  /** Some code was not searched for calls. */
  callsTruncated: boolean
}

export interface DigestMeta {
  incompatibleWithJvm: null
  unreadable: null
  incomplete: string | null
  unresolvedClasses: number
  unresolvedSample: string[]
  coverage: number
  analysedClasses: number
  classEntries: number
  budgetHit: boolean
}

/** Everything the rules may look at in one jar. */
export interface JarDigest {
  file: string
  name: string
  size: number
  sha256: string
  sha1: string
  entries: { name: string; size: number; method: number; directory: boolean }[]
  strings: string[]
  literals: string[]
  /** Texts that the code only puts together when it runs. */
  built: string[]
  utf8: string[]
  /** Header names in lower case. */
  manifest: Record<string, string> | null
  signed: string[]
  classes: (ClassRecord & { entryName: string })[]
  nested: NestedArchive[]
  disguised: DisguisedEntry[]
  hashes: Record<string, EntryHash>
  libraries: LibraryRecord[]
  mavenPrefixes: string[]
  packages: { github: GithubPackage[] }
  counts: DigestCounts
  /** Share of classes with names of at most three characters, 0 to 1. */
  obfuscation: { mangledRatio: number }
  meta: DigestMeta
}

export interface CallRecord extends MethodCall {
  /** The calling class and method. */
  className: string
  method: string
}

/** Every criterion that is present must hold. */
export interface CallMatcher {
  owner?: string
  ownerRe?: RegExp
  name?: string
  nameRe?: RegExp
  methodRe?: RegExp
  /** Also look at calls made by well-known libraries. */
  library?: boolean
}

export interface MethodPair {
  className: string
  method: string
  first: MethodCall
  second: MethodCall
}

/** A text matches as a whole, an expression anywhere. */
export type TextPattern = RegExp | string

/** Null when nothing was found. */
export type TextSearch = (patterns: TextPattern | TextPattern[], limit?: number) => string[] | null

export interface RuleContext {
  digest: Partial<JarDigest>
  counts: Partial<DigestCounts>
  manifest: Record<string, string> | null
  obfuscation: { mangledRatio: number }
  meta: Partial<DigestMeta>
  disguised: DisguisedEntry[]
  libraries: LibraryRecord[]
  analysedClasses: ClassRecord[]
  githubPackages: GithubPackage[]
  strings: TextSearch
  /** As `strings`, and where they say nothing, what the code puts together from pieces. */
  marks: TextSearch
  /** Only what the code puts together from pieces. */
  hidden: TextSearch
  pools: TextSearch
  entries: TextSearch
  paths: TextSearch
  classes: TextSearch
  isLibrary: (name: string | null | undefined) => boolean
  calls: (matcher?: CallMatcher, limit?: number) => CallRecord[]
  sameMethod: (first: CallMatcher, second: CallMatcher, limit?: number) => MethodPair[]
  /** The first such call of each class, by its name. A class counts as one with those inside it. */
  users: (matcher: CallMatcher) => ReadonlyMap<string, CallRecord>
  /** All that a class and those inside it say. */
  textsIn: (className: string) => readonly string[]
  /** The classes of the jar that it calls or that call it. */
  neighbours: (className: string) => readonly string[]
}

export interface ScanRule {
  id: string
  name: string
  category: FindingCategory
  severity: Severity
  confidence: Confidence
  kind: FindingKind
  cap?: FindingCategory
  points?: number
  why: string
  test: (context: RuleContext) => RuleAnswer
}

/** The evidence; null or an empty list when there is none. */
export type RuleAnswer = string[] | RuleEvidence | null

/** Evidence that is stronger or weaker than the rule's finding usually is. */
export interface RuleEvidence {
  evidence: string[]
  severity?: Severity
  confidence?: Confidence
  kind?: FindingKind
  cap?: FindingCategory
  name?: string
  why?: string
}

export interface MalwareFamily {
  id: string
  label: string
  severity: Severity
  /** A family named with less confidence is left out. */
  confidenceFloor?: Confidence
  /** Groups of rule ids; one of each group must have fired. */
  requires: string[][]
  blurb: string
}

export interface ScoreMeta {
  unreadable: string | null
  incomplete: string | null
  unresolvedClasses: number
  verified: { name: string; description?: string; source?: string } | null
}

export interface ScoreResult {
  score: number | null
  risk: number
  /** The sum before the limit of 100. */
  raw: number
  band: ScanBand
  verdict: ScanVerdict
  confidence: Confidence
  breakdown: ScoreBreakdown
  top: TopContributor[]
  advice: string
}

export interface ScanAnalysis extends Omit<ScoreResult, 'raw' | 'breakdown'> {
  findings: Finding[]
  families: NamedFamily[]
  breakdown: ScanBreakdown
  checks: RuleChecks
  errors: { id: string; error: string }[]
  counts: Partial<DigestCounts>
  coverage: number | null
  packages: { github: GithubPackage[] }
  libraries: LibraryRecord[]
  hashes: Record<string, EntryHash> | null
}
