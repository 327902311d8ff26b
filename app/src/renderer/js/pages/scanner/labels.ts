/** Translates the numbers and codes of a report into the player's words. */
import { APP } from '../../../../shared/constants.js'
import type {
  FindingCategory,
  FindingKind,
  ScanBand,
  ScanPhase,
  ScanReport,
  ScanTone,
  ScanVerdict,
} from '../../../../shared/records/scan.js'

/**
 * The page knows three tones, the scanner four. toneOf translates between them.
 */
export type Tone = 'ok' | 'warn' | 'bad'

/** In the order in which a report shows them. */
export const CATEGORIES: readonly (readonly [FindingCategory, string])[] = [
  ['theft', 'Theft'],
  ['credential', 'Keys and passwords'],
  ['endpoint', 'Web addresses'],
  ['package', 'Known patterns'],
  ['manifest', 'How it starts'],
  ['capability', 'What it can do'],
  ['obfuscation', 'Hidden code'],
  ['structure', 'What it carries'],
  ['context', 'Background'],
]

/**
 * findingRow puts the label before the meaning and a full stop after it, so a meaning starts in
 * lower case and ends without one.
 */
export const KIND_WORDS: Readonly<Record<FindingKind, { label: string; tone: Tone; meaning?: string }>> = {
  confirmed: { label: 'Confirmed', tone: 'bad', meaning: 'harmless mods have no use for this' },
  suspicious: { label: 'Suspicious', tone: 'warn', meaning: 'some honest mods do this too' },
  informational: { label: 'For information', tone: 'ok' },
}

/**
 * A file that couldn't be read counts as a warning, since nothing speaks for it.
 */
const TONES: Readonly<Record<ScanTone, Tone>> = { ok: 'ok', warn: 'warn', bad: 'bad', unreadable: 'warn' }

/**
 * Phases that are missing here, such as `start`, get the general text in phaseLabel.
 */
const PHASES: Partial<Record<ScanPhase, string>> = {
  reading: 'Reading everything in it',
  judging: 'Weighing what was found',
  cached: 'Checked before, nothing has changed',
  done: 'Done',
}

/** Whether a report comes from another version of the launcher, which had other rules. */
export function isOutdated({ judgedBy }: Pick<ScanReport, 'judgedBy'>): boolean {
  // Any difference counts, so a report from a newer version is outdated too.
  return judgedBy !== APP.version
}

export function toneOf(tone?: ScanTone): Tone {
  return tone ? TONES[tone] : 'ok'
}

/**
 * Accepts any string, so a group that isn't in the list still gets a name.
 */
export function categoryLabel(id: string): string {
  return CATEGORIES.find(([category]) => category === id)?.[1] ?? 'Something else'
}

/** Unknown categories come last. */
export function categoryRank(id: FindingCategory): number {
  // findIndex gives -1 for an unknown category, which would sort before theft at 0. The length, 9,
  // puts it after the last one at 8.
  const rank = CATEGORIES.findIndex(([category]) => category === id)
  return rank < 0 ? CATEGORIES.length : rank
}

export function phaseLabel(phase: ScanPhase): string {
  return PHASES[phase] ?? 'Opening the file'
}

/**
 * An empty label is passed over like a missing one, which `??` wouldn't do.
 */
export function verdictLabel({ verdict, band }: { verdict: ScanVerdict | null; band: ScanBand }): string {
  return verdict?.label || band.label || 'Checked'
}
