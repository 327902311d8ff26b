import type { ModLoaderId } from './mods.js'

/** `none` only where there was nothing to analyse. */
export type CrashConfidence = 'high' | 'medium' | 'low' | 'none'

export interface CrashFix {
  /** Short instruction. */
  label: string
  detail: string
  /** The launcher can do it: search for the mod that breaks the game. */
  action?: 'find-mod'
}

/** A mod that may have caused a crash. */
export interface CrashSuspect {
  name: string
  /** Identifies the mod; display names can repeat. */
  fileName: string
  modId: string | null
  loader: ModLoaderId
  /** Points, not a share; 0 for a mod that is named only because it is new. */
  score: number
  why: string
  /** What the mod was flagged as. */
  flagged: string | null
}

export type EvidenceLabel =
  'The mod loader says' | 'What the game was doing' | 'Error' | 'Innermost cause' | 'Where'

export interface EvidenceItem {
  label: EvidenceLabel
  value: string
}

export interface CrashStats {
  lines: number
  exceptions: number
  frames: number
  /** ms since the epoch. */
  generatedAt: number
}

export interface CrashAnalysis {
  ok: true
  /** There was no text; the three optional members are absent then. */
  empty: boolean
  isCrashReport?: boolean
  /** Id of the first rule that matched. */
  signature: string | null
  title: string
  cause: string
  confidence: CrashConfidence
  fixes: CrashFix[]
  suspects: CrashSuspect[]
  evidence: EvidenceItem[]
  alsoMatched?: Pick<CrashRule, 'id' | 'title' | 'confidence'>[]
  stats?: CrashStats
}

export interface ThrownException {
  kind: 'thrown'
  text: string
  /** Fully qualified class name. */
  type: string
  message: string
  /** Index of the line, from 0. */
  line: number
}

export interface ExceptionCause {
  kind: 'caused-by'
  text: string
  line: number
}

export type ExceptionRecord = ThrownException | ExceptionCause

export interface StackFrame {
  /** Dotted class and method name. */
  owner: string
  /** What stands in the parentheses. */
  location: string
}

/** What every rule is tested against. */
export interface CrashContext {
  text: string
  /** `text` in lower case. */
  lower: string
  lines: string[]
  exceptions: ExceptionRecord[]
  frames: StackFrame[]
  description: string | null
}

export interface CrashRule {
  id: string
  confidence: CrashConfidence
  test: (context: CrashContext) => boolean
  title: string
  cause: string
  fixes: CrashFix[]
  /** This kind of crash calls for removing a mod. */
  suggestsRemove: boolean
}

/** What is reported after a crash, where the player allows it. */
export interface CrashTelemetryData {
  exitCode: number | null
  durationMs: number
  signature: string | null
  title: string | null
  cause: string | null
  confidence: CrashConfidence | null
  suspects: CrashSuspect[]
  /** Id of the server mod that was blamed. */
  blamedLauncherMod: string | null
  mcVersion: string | null
  loader: string | null
  modCount: number | null
  /** File names; empty unless the player shares them. */
  modFiles: string[]
}
