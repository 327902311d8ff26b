import type { ModLoaderId } from './mods.js'

/** `none` only if there was nothing to analyse. */
export type CrashConfidence = 'high' | 'medium' | 'low' | 'none'

/** What the launcher can do for the player with one press: the work itself, or opening the place for it. */
export type FixAction =
  | 'find-mod'
  | 'update-loader'
  | 'check-files'
  | 'edit-instance'
  | 'java-settings'
  | 'game-settings'
  | 'server-mods'
  | 'mods'
  | 'catalogue'

export interface CrashFix {
  /** Short instruction. */
  label: string
  detail: string
  action?: FixAction
  /** What the player looks for in the catalogue. */
  search?: string
  /** Title of the setting, in the section that the action opens. */
  setting?: string
}

/** A fix before it is known what the player has set up. */
export interface CrashCure extends Omit<CrashFix, 'search'> {
  /** It only helps with this setup. */
  if?:
    | 'mods'
    | 'many-mods'
    | 'no-mods'
    | 'server-mods'
    | 'no-server-mods'
    | 'own-java'
    | 'own-options'
    | 'launchers-java'
  /** Which mod to look for in the catalogue: one that another mod needs, or the first suspect. */
  find?: keyof WantedMods
  /** `{place}` in the detail stands for the setting that counts. */
  place?: 'memory' | 'options'
}

/** Names of mods that the player should install, as far as they are known. */
export interface WantedMods {
  missing?: string | undefined
  suspect?: string | undefined
}

/** A mod that may have caused a crash. */
export interface CrashSuspect {
  name: string
  /** Identifies the mod, because several mods may have the same display name. */
  fileName: string
  modId: string | null
  loader: ModLoaderId
  /** Points, not a percentage. 0 if the mod is only listed because it changed recently. */
  score: number
  why: string
  /** Label of the banned client that the mod was recognised as. */
  flagged: string | null
  /** One of the server's own mods, which have a switch in the settings. */
  isServerMod?: true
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
  /** There was no text to analyse. Then the three optional members are missing. */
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
  /** The text in the brackets. */
  location: string
}

/** The input of every rule. */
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
  fixes: CrashCure[]
  /** Removing a mod may help against this kind of crash. */
  suggestsRemove: boolean
  /** No mod is to blame, whichever was running. */
  isOutside?: true
}

/** Reported after a crash, if the player allows it. */
export interface CrashTelemetryData {
  exitCode: number | null
  durationMs: number
  signature: string | null
  title: string | null
  cause: string | null
  confidence: CrashConfidence | null
  suspects: CrashSuspect[]
  /** Id of the server mod that probably caused the crash. */
  blamedLauncherMod: string | null
  mcVersion: string | null
  loader: string | null
  modCount: number | null
  /** File names. Empty unless the player has agreed to share them. */
  modFiles: string[]
}
