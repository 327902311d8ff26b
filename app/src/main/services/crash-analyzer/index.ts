/** Reads the log of a crashed game: what went wrong, which mod is to blame and what to do. */
import type {
  CrashAnalysis,
  CrashSuspect,
  EvidenceItem,
  EvidenceLabel,
} from '../../../shared/records/crash.js'
import { contextOf, exceptionsIn, framesIn, windowOf } from './context.js'
import { type CrashLines, closedAtError, crashLinesIn, isLog, startsReport } from './crash-lines.js'
import { ANY_SETUP, curesFor } from './cures.js'
import { Directory, type SuspectMod } from './directory.js'
import { NO_CRASH } from './explanations.js'
import { callersOfLibrary, isLibraryCrash, reasonOfJava } from './java-errors.js'
import { type Complaint, loaderMessagesIn } from './loader-messages.js'
import { rulesFor } from './recognise.js'
import { FIND_MOD, SERVER_MODS_OFF, WITHOUT_SERVER_MODS } from './rules.js'
import { newestOf, ownerOfLibrary, suspectsIn } from './suspects.js'
import { verdictOf } from './verdict.js'

export { CRASH_BANNER } from './context.js'
export { startsReport } from './crash-lines.js'
export { MEMORY, type PlaceOfOptions, type Setup } from './cures.js'
export { crashExcerpt, namesIn } from './excerpt.js'
export { RULES } from './rules.js'
export { toShareText } from './share-text.js'

const SEARCH = [FIND_MOD, WITHOUT_SERVER_MODS]

/**
 * Looks at the last 4000 lines only. `mods` are those installed now, switched off or not. Set `hasCrashed`
 * if the game is known to have crashed: some logs just break off. The advice follows the player's `setup`.
 */
export function analyse(
  log: unknown,
  mods: readonly SuspectMod[] = [],
  { hasCrashed = false, setup = ANY_SETUP } = {},
): CrashAnalysis {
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
  const crash = crashLinesIn(lines)
  const isCrash = hasCrashed || crash !== undefined
  const { said, complaints } = loaderMessagesIn(crash ?? { trace: [], details: [], earlier: [] })
  const directory = new Directory(mods, lines)
  const matches = isCrash ? rulesFor(lines, crash, complaints, directory) : []
  const [rule] = matches
  const named =
    !crash || rule?.isOutside
      ? []
      : isLibraryCrash(crash)
        ? ownerOfLibrary(callersOfLibrary(lines), directory)
        : suspectsIn(crash, directory, complaints)
  const { fixes, isOutside, ...verdict } = isCrash ? verdictOf(rule, crash, complaints, named) : NO_CRASH
  const blamed = isOutside ? [] : named
  const isUnnamed = rule?.suggestsRemove === true && !isOutside && blamed.length === 0
  // The fixes of many rules are about a mod that the log doesn't name.
  const isSearch = isUnnamed && !fixes.includes(FIND_MOD)
  return {
    ok: true,
    empty: false,
    isCrashReport: lines.some(startsReport),
    signature: rule?.id ?? null,
    ...verdict,
    fixes: curesFor(
      blamed[0]?.isServerMod ? SERVER_MODS_OFF : isSearch ? [...fixes, ...SEARCH] : fixes,
      setup,
      { missing: missingIn(complaints, directory), suspect: titleOf(blamed[0]) },
    ),
    suspects: isUnnamed ? newestOf(mods) : blamed,
    evidence: isCrash ? evidenceIn(crash ?? { trace: isLog(lines) ? [] : lines, details: [] }, said) : [],
    alsoMatched: matches.slice(1, 4).map(({ id, title, confidence }) => ({ id, title, confidence })),
    stats: {
      lines: lines.length,
      exceptions: context.exceptions.length,
      frames: context.frames.length,
      generatedAt: now,
    },
  }
}

/** The first mod that another one needs and the loader asks for, in whatever language. */
function missingIn(complaints: readonly Complaint[], directory: Directory): string | undefined {
  const needed = complaints.flatMap(({ mods, text }) =>
    mods.flatMap(id => directory.named(id)?.requires ?? []).filter(id => text.split(/[^\w-]+/).includes(id)),
  )
  return needed[0]?.replaceAll(/[_-]+/g, ' ')
}

/** Two versions of a mod are only told apart by their files, which no catalogue knows. */
function titleOf(suspect: CrashSuspect | undefined): string | undefined {
  return suspect?.name === suspect?.fileName ? (suspect?.modId ?? undefined) : suspect?.name
}

/** Whether this log shows that the game crashed. */
export function showsCrash(log: string): boolean {
  return crashLinesIn(windowOf(log)) !== undefined
}

/** Whether the game ended at an error screen, after which Java reports success. */
export function endedAtError(log: string): boolean {
  return closedAtError(windowOf(log))
}

function evidenceIn(crash: Omit<CrashLines, 'earlier'>, said: readonly string[]): EvidenceItem[] {
  const { description } = contextOf(crash.trace)
  const exceptions = exceptionsIn(crash.trace)
  const [frame] = framesIn(crash.trace)
  const items: [EvidenceLabel, string | null | undefined][] = [
    ...said.map((sentence): [EvidenceLabel, string] => ['The mod loader says', sentence]),
    ['What the game was doing', description],
    ['Error', exceptions.find(({ kind }) => kind === 'thrown')?.text ?? reasonOfJava(crash)],
    ['Innermost cause', exceptions.findLast(({ kind }) => kind === 'caused-by')?.text],
    ['Where', frame && `at ${frame.owner}(${frame.location})`],
  ]
  return items.flatMap(([label, value]) => (value ? [{ label, value }] : []))
}
