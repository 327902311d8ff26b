/** Reads the log of a crashed game: what went wrong, which mod is to blame and what to do. */
import type { CrashAnalysis, CrashRule, EvidenceItem } from '../../shared/records/crash.js'
import { CRASH_BANNER, contextOf, exceptionsIn, framesIn, windowOf } from './crash-analyzer/context.js'
import { crashLinesIn } from './crash-analyzer/crash-lines.js'
import { RULES } from './crash-analyzer/rules.js'
import { newestOf, type SuspectMod, suspectsIn } from './crash-analyzer/suspects.js'

export { RULES } from './crash-analyzer/rules.js'
export { toShareText } from './crash-analyzer/share-text.js'

/**
 * Used for every log that no rule matches, even one in which no crash was found.
 */
const UNKNOWN_FIXES = [
  {
    label: 'Start the game once more',
    detail: 'If it ends again, analyse the new log: the reason may show there.',
  },
  {
    label: 'Try without mods',
    detail: 'If the game then runs, switch the mods back on a few at a time.',
  },
]

/** Only the last 4000 lines count. The mods are those installed now, switched off or not. */
export function analyse(log: unknown, mods: readonly SuspectMod[] = []): CrashAnalysis {
  // Null and undefined become an empty text, which gives one blank line and so ends in the empty
  // result below.
  const lines = windowOf(String(log ?? ''))
  if (lines.every(line => line.trim() === '')) {
    return {
      ok: true,
      empty: true,
      title: 'There is nothing to analyse',
      cause: 'This log is empty. Start the game, then try again.',
      confidence: 'none',
      fixes: [],
      suspects: [],
      evidence: [],
      signature: null,
    }
  }
  const context = contextOf(lines)
  const now = Date.now()
  const isCrashReport = context.text.includes(CRASH_BANNER)
  // The order of the rules decides: the first match gives the verdict, and the next three at most
  // are listed as `alsoMatched`. Of five matches, the fifth is dropped.
  const matches = RULES.filter(rule => rule.test(context))
  const [rule] = matches
  // The rules see the whole window, but suspects come only from the lines about the crash. Without
  // such lines nobody is suspected, and the evidence is taken from the whole window.
  const crash = crashLinesIn(lines)
  const named = crash ? suspectsIn(crash, mods) : []
  // The newest mods are a fallback, for a crash whose rule suggests removing a mod when the log
  // points to none.
  const guess = crash && rule?.suggestsRemove && named.length === 0
  return {
    ok: true,
    empty: false,
    isCrashReport,
    signature: rule?.id ?? null,
    ...verdict(rule, isCrashReport),
    suspects: guess ? newestOf(mods, now) : named,
    evidence: evidenceIn(crash?.trace ?? lines, context.description),
    alsoMatched: matches.slice(1, 4).map(({ id, title, confidence }) => ({ id, title, confidence })),
    stats: {
      lines: lines.length,
      exceptions: context.exceptions.length,
      frames: context.frames.length,
      generatedAt: now,
    },
  }
}

/** Whether this is the log of a game that crashed, as far as it shows. */
export function tellsOfCrash(log: string): boolean {
  // No rule is asked, so this can be true for a crash that `analyse` can't explain.
  return crashLinesIn(windowOf(log)) !== undefined
}

function verdict(
  rule: CrashRule | undefined,
  isCrashReport: boolean,
): Pick<CrashAnalysis, 'title' | 'cause' | 'confidence' | 'fixes'> {
  if (rule) return { title: rule.title, cause: rule.cause, confidence: rule.confidence, fixes: rule.fixes }
  const [title, cause] = isCrashReport
    ? ['The game crashed', 'This crash is of no known kind.']
    : ['No crash found', 'This log tells of nothing that would end the game.']
  return { title, cause, confidence: 'low', fixes: UNKNOWN_FIXES }
}

/**
 * Java prints causes from the outermost to the innermost. If A is caused by B and B by C, "Error"
 * shows A and "Innermost cause" shows C.
 */
function evidenceIn(lines: readonly string[], description: string | null): EvidenceItem[] {
  const exceptions = exceptionsIn(lines)
  // The first frame in the lines, so it usually belongs to the first error and not to its
  // innermost cause.
  const [frame] = framesIn(lines)
  const items: [string, string | null | undefined][] = [
    ['What the game was doing', description],
    ['Error', exceptions.find(({ kind }) => kind === 'thrown')?.text],
    ['Innermost cause', exceptions.findLast(({ kind }) => kind === 'caused-by')?.text],
    ['Where', frame && `at ${frame.owner}(${frame.location})`],
  ]
  // Items without a value are left out, so the list may be empty.
  return items.flatMap(([label, value]) => (value ? [{ label, value }] : []))
}
