/** What the reader, the rules and the scorer hand to each other; none of it reaches the page. */
import type {
  Confidence,
  DigestCounts,
  DisguisedEntry,
  EntryHash,
  Finding,
  FindingCategory,
  FindingKind,
  GithubPackage,
  LibraryRecord,
  NamedFamily,
  NestedArchive,
  RuleChecks,
  ScanBand,
  ScanBreakdown,
  ScanVerdict,
  ScoreBreakdown,
  Severity,
  TopContributor,
} from '../../../shared/records/scan.js'
import type { Texts } from './class-file.js'
import type { Exit, Secret } from './flow/calls.js'
import type { Flow } from './flow/index.js'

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
  /** Classes of the game that it is mixed into. */
  changes: string[]
  /** Reading stopped before the end of the class. */
  truncated: boolean
  /** Some code was not searched for calls. */
  callsTruncated: boolean
  /** The class itself, to look at its code more closely. */
  data?: Buffer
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
  /** What the constants of the classes say, by how they stand there. */
  texts?: Texts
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
  /** Where such a secret leaves this way. */
  flows: (secret: Secret, exit: Exit) => readonly Flow[]
  /** The way of an account through the code was too long to be followed to its end. */
  isCut: () => boolean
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
