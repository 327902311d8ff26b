/** Types shared by the reader, the rules and the scoring. None of them reaches the page. */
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
import type { Flow } from './taint/index.js'
import type { Exit, Secret } from './taint/sources-and-sinks.js'
import type { Texts } from './texts/string-pool.js'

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
  /** Size of the whole code attribute, in bytes. */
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
  fields: number
  methods: MethodSummary[]
  refs: { classes: string[]; methods: MethodCall[]; fields: Omit<MethodCall, 'kind'>[] }
  literals: string[]
  /** Texts that its code puts together. */
  built: string[]
  /** Its code contains arrays of numbers or short pieces that could be a hidden text. */
  spells: boolean
  utf8: string[]
  handles: { kind: number; ref: number }[]
  /**
   * Methods that the class refers to, but that are in no list of calls. They are passed on as references,
   * called after the list was full, or never called.
   */
  uncalled: MethodCall[]
  /** Methods that are passed on as references, only listed when many classes are read. */
  passed: MethodCall[]
  bootstrapMethods: number
  /** Classes of the game that this mixin changes. */
  changes: string[]
  /** It is such a mixin, and names the method that returns the key of the game's session. */
  asksForKey?: boolean
  /** Reading stopped before the end of the class. */
  truncated: boolean
  /** Some code was not searched for calls. */
  callsTruncated: boolean
  /** The class file itself, for a closer look at its code. */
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
  /** Texts that the code only puts together at run time. */
  built: string[]
  utf8: string[]
  /** The texts of all constants in the classes. */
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

/** All criteria that are given must match. */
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

/** A string has to match a whole text, an expression any part of it. */
export type TextPattern = RegExp | string

/** Null if nothing was found. */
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
  /** Like `strings`. If that finds nothing, it searches the texts that the code puts together from pieces. */
  marks: TextSearch
  /** Only searches the texts that the code puts together from pieces. */
  hidden: TextSearch
  pools: TextSearch
  entries: TextSearch
  paths: TextSearch
  classes: TextSearch
  isLibrary: (name: string | null | undefined) => boolean
  calls: (matcher?: CallMatcher, limit?: number) => CallRecord[]
  sameMethod: (first: CallMatcher, second: CallMatcher, limit?: number) => MethodPair[]
  /** The first such call of each outermost class, by the name of that class. */
  users: (matcher: CallMatcher) => ReadonlyMap<string, CallRecord>
  /** All texts in a class and the classes inside it. */
  textsIn: (className: string) => readonly string[]
  /** Finds where data of this kind leaves through this exit. */
  flows: (secret: Secret, exit: Exit) => readonly Flow[]
  /** The methods that a class calls by their names, as far as those are known. */
  callsByName: (record: ClassRecord) => readonly MethodCall[]
  /** Whether there was too much code to follow the player's logins everywhere. */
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
  /** A family is only named if it is at least this certain. */
  confidenceFloor?: Confidence
  /** Groups of rule ids. At least one rule of each group must have found something. */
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
