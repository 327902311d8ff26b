/** Remembers what the player has agreed to risk. Whoever is asked the same at every start soon reads nothing any more. */
import { FAILURES } from '../../../../../shared/failures.js'
import type { LaunchRequest } from '../../../../../shared/records/launch.js'
import { CodedError } from '../../../../util/errors.js'
import * as accounts from '../../../accounts/index.js'
import { lastRisks } from '../../../instance-recovery.js'
import * as instances from '../../../instances.js'

export type RiskKind =
  | 'folder'
  | 'version'
  | 'older'
  | 'mods'
  | 'game'
  | 'forge'
  | 'loader'
  | 'search'
  | 'player'
  | 'items'
  | 'present'

export interface Risk {
  /** For the player. */
  reason: string
  /** Everything that it is about. As soon as there is more, the player is asked again. */
  stake: readonly string[]
  /** The player probably has nothing to lose, so one question in an evening is enough. */
  isMinor?: boolean
  /** Whole worlds are lost, so the player is asked each evening. */
  isGrave?: boolean
  /** The game itself tells something like it, so a week of reminders is enough. */
  isToldByGame?: boolean
  /**
   * The player is told again when the game starts without a question, because they may open their worlds now. Once they have
   * agreed on two days, that’s each evening for a week, and then once a week. If it's empty, only the question comes again, two
   * months later.
   */
  reminder?: string
}

/** What the player knows about a start. */
export interface KnownRisks {
  stake: string[]
  /** What they have agreed to earlier, and what their worlds can still lose by it. Empty if there is nothing. */
  reminder: string
}

/**
 * A stake also names the mods that are there. Whoever has got some back may think that all are, and is asked about the others.
 * But players who look for a broken mod switch one after the other: soon after an answer, they’re only reminded.
 */
const PRESENT: RiskKind = 'present'
const JUST_MS = 30 * 60 * 1000
/** Whoever only wants to play on a server may open their worlds after a break. */
const SITTING_MS = 60 * 60 * 1000
export const EVENING_MS = 8 * 60 * 60 * 1000
const WEEK_MS = 7 * 24 * 60 * 60 * 1000
const MORNING_MS = 6 * 60 * 60 * 1000
const TWO_MONTHS_MS = 60 * 24 * 60 * 60 * 1000
/**
 * These come and go with the version or the account that the player has chosen, so their answers stay without them, some even
 * after their end: players on one computer take turns, and each is asked on two days.
 */
const KEPT_AFTER_END_MS: Partial<Record<string, number>> = {
  version: 0,
  game: 0,
  loader: 0,
  items: TWO_MONTHS_MS,
  player: TWO_MONTHS_MS,
}
/** Part of a stake once the player has opened a world all the same: earlier answers were about something else. */
export const AFTER_LOOK = 'what a look has left'
const OF_ACCOUNT = ' @'
const FOR_GOOD = Number.MAX_SAFE_INTEGER
/** For how long an answer counts: the player won't be asked … */
const TERMS = {
  evening: { ms: EVENING_MS, words: 'again as long as you go on playing' },
  twoMonths: { ms: TWO_MONTHS_MS, words: 'again for two months' },
  always: { ms: FOR_GOOD, words: 'about this again' },
}
type Term = keyof typeof TERMS

/**
 * What the player has agreed to, by instance, and until when that counts. Those that play in the same folder have the same
 * worlds, and so the same answers.
 */
const agreed = new Map<string, Map<string, number>>()
/** What the last question about each instance told the player, and for how long an answer counts. */
const asked = new Map<string, { stake: readonly string[]; term: Term }>()
/** When the player has answered last, by instance. */
const answeredAt = new Map<string, number>()

/** Throws if there is a risk that the player doesn't know. */
export function refuseUnknown(
  instanceId: string,
  risks: readonly Risk[],
  { risksWorlds, risksForGood }: LaunchRequest,
): KnownRisks {
  if (risksWorlds) noteAnswer(instanceId, risksForGood)
  const known = agreedTo(instanceId)
  const untilOf = (part: string) => known.get(answerTo(part)) ?? 0
  const lastGame = instances.requireInstance(lastPlayedWith(instanceId)).lastPlayed
  const isAfterBreak = lastGame < Date.now() - SITTING_MS
  const hasJustAnswered = (answeredAt.get(instanceId) ?? 0) > Date.now() - JUST_MS
  const isKnown = ({ stake, isMinor }: Risk) =>
    stake.every(part => {
      if (kindOf(part) === PRESENT && hasJustAnswered) return true
      const until = untilOf(part)
      const isFresh = until - EVENING_MS > Date.now() - SITTING_MS
      return until > Date.now() && (isMinor || isFresh || !isAfterBreak)
    })
  const unknown = risks.filter(risk => !isKnown(risk))
  // Whoever reads of some worlds takes the others for safe, so a question also names those of earlier ones.
  const recalled = risks.filter(isKnown).filter(({ stake }) => stake.some(part => untilOf(part) !== FOR_GOOD))
  const reminder = recalled.flatMap(({ reminder }) => reminder || []).join(' ')
  if (unknown.length > 0) throw ask(instanceId, unknown, reminder)

  const isNewWeek = weekOf(lastGame) !== weekOf(Date.now())
  const isDue = recalled.some(({ isMinor, isToldByGame, reminder, stake }) => {
    if (!reminder) return false
    if (stake.some(part => untilOf(part) === 0)) return true
    const until = Math.min(...stake.map(untilOf))
    const isSettled = until > Date.now() + EVENING_MS
    if (!isSettled) return isAfterBreak || !isMinor
    // Later, it’s mostly about worlds that the player has given up.
    return isAfterBreak && ((isNewWeek && !isToldByGame) || until > Date.now() + TWO_MONTHS_MS - WEEK_MS)
  })
  return { stake: risks.flatMap(({ stake }) => stake), reminder: isDue && !risksWorlds ? reminder : '' }
}

/** Each begins early in the morning, because nobody plays then. */
function weekOf(time: number): number {
  const offset = new Date(time).getTimezoneOffset() * 60_000
  return Math.floor((time - offset - MORNING_MS) / WEEK_MS)
}

/** The player has agreed to everything that the last question was about. */
function noteAnswer(instanceId: string, isForGood = false): void {
  const { stake, term } = asked.get(instanceId) ?? { stake: [], term: 'evening' }
  if (stake.length > 0) answeredAt.set(instanceId, Date.now())
  const until = Math.min(Date.now() + TERMS[isForGood ? 'always' : term].ms, FOR_GOOD)
  for (const part of stake) agreedTo(instanceId).set(answerTo(part), until)
}

/** Returns the question, and remembers what it was about. */
function ask(instanceId: string, risks: readonly Risk[], reminder: string): CodedError {
  const stake = risks.flatMap(({ stake }) => stake)
  const term = termOf(risks, agreedTo(instanceId))
  asked.set(instanceId, { stake, term })
  // Each is a paragraph: there can be many, and the player has to read all of them.
  const reasons = [...risks.map(({ reason }) => reason), ...(reminder ? [reminder] : [])].join('\n')
  if (stake.every(part => kindOf(part) === 'folder')) return new CodedError(FAILURES.away, reasons)
  // Whoever goes back to an earlier release has mostly decided what that costs.
  const isDecided = stake.every(part => kindOf(part) === 'older')
  const advice = isDecided ? '' : 'If you play all the same, don’t open these worlds. '
  return new CodedError(FAILURES.worlds, `${reasons}\n${advice}You won’t be asked ${TERMS[term].words}.`)
}

/** For how long an answer will count: longer if the player has already agreed to everything on an earlier day. */
function termOf(risks: readonly Risk[], known: ReadonlyMap<string, number>): Term {
  const wasAgreed = (part: string) => {
    const until = known.get(answerTo(part))
    return until === undefined ? part.endsWith(AFTER_LOOK) : until <= Date.now()
  }
  const isRepeated = risks.every(
    ({ isMinor, isGrave, reminder, stake }) => (isMinor || (reminder && !isGrave)) && stake.every(wasAgreed),
  )
  if (!isRepeated) return 'evening'
  // Whoever is reminded until then may have had enough of that.
  return risks.some(({ reminder }) => reminder !== undefined) ? 'twoMonths' : 'always'
}

/** What one of several players on this computer has agreed to, nobody has told the others. */
export function answerTo(part: string, account = accounts.active()?.id ?? ''): string {
  return `${part}${OF_ACCOUNT}${account}`
}

/** The name by which a part of a stake is remembered. */
export function partOf(kind: RiskKind, thing: string): string {
  return `${kind}: ${thing}`
}

function kindOf(part: string): string {
  return part.slice(0, part.indexOf(':'))
}

/**
 * Call it when a game starts. Returns what the player has agreed to, and until when, for the next launcher. A risk that
 * is over by then needs a new answer if it returns, unless it came with a version or an account: players go back and forth
 * between these, also with several instances in one folder.
 */
export function keepAnswers(instanceId: string, stakes: readonly string[]): Record<string, number> {
  const known = agreedTo(instanceId)
  for (const [part, until] of known) {
    if (stakes.some(stake => part.startsWith(stake + OF_ACCOUNT))) continue
    const keptMs = KEPT_AFTER_END_MS[kindOf(part)]
    if (keptMs === undefined || until + keptMs <= Date.now()) known.delete(part)
  }
  for (const id of instances.requireInstance(instanceId).sharesWith) agreed.set(id, known)
  asked.delete(instanceId)
  return Object.fromEntries(known)
}

function agreedTo(instanceId: string): Map<string, number> {
  const known = agreed.get(instanceId) ?? new Map(lastRisks(lastPlayedWith(instanceId)))
  agreed.set(instanceId, known)
  return known
}

/** The instance that was played last of those in the same folder. */
function lastPlayedWith(instanceId: string): string {
  const own = instances.requireInstance(instanceId)
  const players = [own, ...own.sharesWith.map(instances.requireInstance)]
  return players.reduce((last, one) => (one.lastPlayed > last.lastPlayed ? one : last)).id
}
