/** Remembers what the player has agreed to risk. Whoever is asked the same at every start soon reads nothing any more. */
import { FAILURES } from '../../../../shared/failures.js'
import type { LaunchRequest } from '../../../../shared/records/launch.js'
import { CodedError } from '../../../util/errors.js'
import { lastRisks } from '../../instance-recovery.js'

export interface Risk {
  /** For the player. */
  reason: string
  /** Everything that it is about. As soon as there is more, the player is asked again. */
  stake: readonly string[]
  /** The part of it that the last game has made, so that it has nothing to lose. */
  made: readonly string[]
}

/** By instance, since the launcher has started. */
const agreed = new Map<string, readonly string[]>()
/** What the last question about each instance told the player. */
const asked = new Map<string, readonly string[]>()

/** Throws if there is a risk that the player doesn't know. Returns everything that is at stake. */
export function refuseUnknown(
  instanceId: string,
  risks: readonly Risk[],
  { risksWorlds }: LaunchRequest,
): string[] {
  if (risksWorlds) agreed.set(instanceId, asked.get(instanceId) ?? agreedTo(instanceId))
  const known = agreedTo(instanceId)
  const unknown = risks.filter(
    ({ stake, made }) => !stake.every(part => known.includes(part) || made.includes(part)),
  )
  const stakes = risks.flatMap(({ stake }) => stake)
  if (unknown.length === 0) return stakes
  asked.set(instanceId, [...known, ...stakes])
  throw new CodedError(FAILURES.worlds, unknown.map(({ reason }) => reason).join(' '))
}

/** Call it when a game starts. A risk that is over by then needs a new answer if it returns. */
export function keepOnly(instanceId: string, stakes: readonly string[]): void {
  agreed.set(instanceId, stakes)
  asked.delete(instanceId)
}

function agreedTo(instanceId: string): readonly string[] {
  return agreed.get(instanceId) ?? lastRisks(instanceId)
}
