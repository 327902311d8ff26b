/** Remembers what the player has agreed to risk. Whoever is asked the same at every start soon reads nothing any more. */
import { FAILURES } from '../../../../../shared/failures.js'
import type { LaunchRequest } from '../../../../../shared/records/launch.js'
import { CodedError } from '../../../../util/errors.js'
import * as accounts from '../../../accounts/index.js'
import { lastRisks } from '../../../instance-recovery.js'
import * as instances from '../../../instances.js'

export type RiskKind =
  'folder' | 'version' | 'older' | 'mods' | 'game' | 'forge' | 'loader' | 'search' | 'player' | 'items'

export interface Risk {
  /** For the player. */
  reason: string
  /** Everything that it is about. As soon as there is more, the player is asked again. */
  stake: readonly string[]
  /** The player probably has nothing to lose, so one question in an evening is enough. */
  isMinor?: boolean
  /**
   * The player is told again when the game starts without a question, because they may open their worlds now. What they
   * have decided on two days is only repeated after a break. If it's empty, only the question comes again, two months later.
   */
  reminder?: string
}

/** What the player knows about a start. */
export interface KnownRisks {
  stake: string[]
  /** What they have agreed to earlier, and what their worlds can still lose by it. Empty if there is nothing. */
  reminder: string
}

/** Whoever only wants to play on a server may open their worlds after a break. */
const SITTING_MS = 60 * 60 * 1000
export const EVENING_MS = 8 * 60 * 60 * 1000
const TWO_MONTHS_MS = 60 * 24 * 60 * 60 * 1000
/** These come and go with the version or the account that the player has chosen. */
const OF_CHOICES: readonly RiskKind[] = ['version', 'game', 'loader', 'items', 'player']
const BY_TURNS: readonly RiskKind[] = ['items', 'player']
/** Part of a stake once the player has opened a world all the same: earlier answers were about something else. */
export const AFTER_LOOK = 'what a look has left'
const OF_ACCOUNT = ' @'
const FOR_GOOD = Number.MAX_SAFE_INTEGER

/**
 * What the player has agreed to, by instance, and until when that counts. Those that play in the same folder have the same
 * worlds, and so the same answers.
 */
const agreed = new Map<string, Map<string, number>>()
/** What the last question about each instance told the player, and for how long an answer counts. */
const asked = new Map<string, { stake: readonly string[]; countsMs: number }>()

/** Throws if there is a risk that the player doesn't know. */
export function refuseUnknown(
  instanceId: string,
  risks: readonly Risk[],
  { risksWorlds, risksForGood }: LaunchRequest,
): KnownRisks {
  const known = agreedTo(instanceId)
  const answered = risksWorlds ? asked.get(instanceId) : undefined
  const countsMs = risksForGood ? FOR_GOOD : (answered?.countsMs ?? EVENING_MS)
  const until = countsMs === FOR_GOOD ? FOR_GOOD : Date.now() + countsMs
  for (const part of answered?.stake ?? []) known.set(answerTo(part), until)
  const lastGame = instances.requireInstance(lastPlayedWith(instanceId)).lastPlayed
  const isKnown = (part: string, isMinor = false) => {
    const until = known.get(answerTo(part)) ?? 0
    const since = until === FOR_GOOD || isMinor ? Date.now() : Math.max(until - EVENING_MS, lastGame)
    return until > Date.now() && since > Date.now() - SITTING_MS
  }
  const unknown = risks.filter(({ stake, isMinor }) => !stake.every(part => isKnown(part, isMinor)))
  const isOpen = (part: string) => known.get(answerTo(part)) !== FOR_GOOD
  // Whoever reads of some worlds takes the others for safe, so a question also names those of earlier ones.
  const recalled = risks.filter(risk => !unknown.includes(risk) && risk.stake.some(isOpen))
  const reminder = recalled.flatMap(({ reminder }) => reminder || []).join(' ')
  if (unknown.length === 0) {
    const isAfterBreak = lastGame < Date.now() - SITTING_MS
    const isSettled = (part: string) => (known.get(answerTo(part)) ?? 0) > Date.now() + EVENING_MS
    const isDue = recalled.some(
      ({ isMinor, reminder, stake }) => reminder && (isAfterBreak || !(isMinor || stake.every(isSettled))),
    )
    return { stake: risks.flatMap(({ stake }) => stake), reminder: isDue && !risksWorlds ? reminder : '' }
  }
  const stake = unknown.flatMap(({ stake }) => stake)
  const isOnly = (kind: RiskKind) => stake.every(part => part.startsWith(partOf(kind, '')))
  const wasToday = (part: string) =>
    (known.get(answerTo(part)) ?? (part.endsWith(AFTER_LOOK) ? 0 : FOR_GOOD)) > Date.now()
  const isLast = unknown.every(({ isMinor, reminder }) => isMinor || reminder) && !stake.some(wasToday)
  // Otherwise, the player is reminded until then, and may have had enough of that.
  const isOver = isLast && unknown.every(({ reminder }) => reminder === undefined)
  asked.set(instanceId, { stake, countsMs: isOver ? FOR_GOOD : isLast ? TWO_MONTHS_MS : EVENING_MS })
  // Each is a paragraph: there can be many, and the player has to read all of them.
  const reasons = [...unknown.map(({ reason }) => reason), ...(reminder ? [reminder] : [])].join('\n')
  if (isOnly('folder')) throw new CodedError(FAILURES.away, reasons)
  const pause = isLast ? 'for two months' : 'as long as you go on playing'
  const end = isOver ? 'You won’t be asked about this again.' : `You won’t be asked again ${pause}.`
  // Whoever goes back to an earlier release has mostly decided what that costs.
  const advice = isOnly('older') ? '' : 'If you play all the same, don’t open these worlds. '
  throw new CodedError(FAILURES.worlds, `${reasons}\n${advice}${end}`)
}

/** What one of several players on this computer has agreed to, nobody has told the others. */
export function answerTo(part: string, account = accounts.active()?.id ?? ''): string {
  return `${part}${OF_ACCOUNT}${account}`
}

/** The name by which a part of a stake is remembered. */
export function partOf(kind: RiskKind, thing: string): string {
  return `${kind}: ${thing}`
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
    const isOfChoice = OF_CHOICES.some(kind => part.startsWith(partOf(kind, '')))
    // Players on one computer take turns, also with versions in one folder, and each is asked on two days.
    const isByTurns = BY_TURNS.some(kind => part.startsWith(partOf(kind, '')))
    const pauseMs = isByTurns ? TWO_MONTHS_MS : 0
    if (!isOfChoice || until + pauseMs <= Date.now()) known.delete(part)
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
