/** A search for a broken mod, and what follows from its state alone. */
import type { BisectOutcome, BisectPhase, BisectRound } from '../../shared/records/bisect.js'
import { isPlainObject } from '../util/objects.js'
import * as instances from './instances.js'
import { withDependents } from './mods/needs.js'

/** Mods are identified by the file names they had when the search began; of several versions, by the newest. */
export interface BisectRun {
  instanceId: string
  instanceName: string
  /** The mods folder when the search began. */
  folder: string
  startedAt: number
  phase: BisectPhase
  outcome: BisectOutcome | null
  note: string | null
  /** All mods of the search. Each comes after the mods that it needs. */
  candidates: string[]
  suspect: string[]
  /** Mods that are on for the current round. */
  probe: string[]
  /** For each mod, the files with all its versions. */
  files: Record<string, string[]>
  /** For each file, its name while the search has switched it off. */
  asideNames: Record<string, string>
  /** For each file, its name if it stays off after the search. */
  offNames: Record<string, string>
  labels: Record<string, string>
  /** For each mod, all others that must be on with it. */
  needs: Record<string, string[]>
  /** For each requirement of a mod, the mods that meet it. One of them is enough. */
  requirements: Record<string, readonly (readonly string[])[]>
  /** For each mod, what it needs in an older version than others have. Missing if an older launcher began the search. */
  older?: Record<string, readonly string[]>
  /** Other files that were on when the search began. They stay on. */
  others: string[]
  /** One of its mods adds something to worlds. Missing if an older launcher began the search. */
  risksWorlds?: boolean
  /** The player was told of the search at a start outside it, and has played all the same. */
  isKnown?: boolean
  round: number
  maxRounds: number
  /** Mods are being switched right now. If the launcher is killed meanwhile, the next one repeats it. */
  switching: boolean
  /** The game has been started in this round. */
  played: boolean
  /** The player's answer, given while the game is still running. */
  answer: boolean | null
  culprit: string | null
  suspectsServerMods: boolean
  history: BisectRound[]
  appliedAt?: number
  lastApply?: ApplyResult
}

export interface ApplyResult {
  enabled: string[]
  disabled: string[]
  failed: { name: string; reason: string }[]
}

export type AppliedRun = BisectRun & { lastApply: ApplyResult }

/** Incomplete data would keep the launcher from opening. */
export function isWhole(run: BisectRun): boolean {
  const { candidates, suspect, probe, history, offNames, labels, needs, requirements } = run
  const { files, asideNames, others } = { ...firstVersion(run), ...run }
  return (
    [candidates, suspect, probe, history, others].every(Array.isArray) &&
    [files, asideNames, offNames, labels, needs, requirements].every(isPlainObject)
  )
}

/** What the first versions of the launcher didn't store: they knew only one version and one name of each mod. */
export function firstVersion({ candidates, offNames, instanceId }: BisectRun): Partial<BisectRun> {
  return {
    folder: instances.modsPath(instanceId),
    files: Object.fromEntries([candidates].flat().map(name => [name, [name]])),
    asideNames: offNames,
    others: [],
    suspectsServerMods: false,
  }
}

/** The maximum number of rounds that a search takes, without `proofRounds`. */
export function estimateRounds(count: number): number {
  return 2 + halvings(Math.max(2, count))
}

/** The mods with everything they need, in the order of the candidates. */
export function withNeeded({ candidates, needs }: BisectRun, names: readonly string[]): string[] {
  const all = new Set(names.flatMap(name => [name, ...(needs[name] ?? [])]))
  return candidates.filter(name => all.has(name))
}

/** A mod with everything that can't run without it, in the order of the candidates. */
export function withDependentsOf({ candidates, requirements }: BisectRun, culprit: string): string[] {
  const off = withDependents(new Map(Object.entries(requirements)), [culprit])
  return candidates.filter(name => off.has(name))
}

/** Mods that need each other can't be tested separately. The first one represents them all. */
export function hasTwinBefore({ suspect, needs }: BisectRun, name: string): boolean {
  const twins = needs[name]?.filter(other => needs[other]?.includes(name)) ?? []
  return twins.some(twin => suspect.indexOf(twin) < suspect.indexOf(name))
}

/**
 * What a mod needs, if a game with all of it has never worked: two of these may clash, and the mod itself be innocent.
 * Mods that can't run without this one don't count.
 */
export function unprovenNeeds(
  { needs, history }: Pick<BisectRun, 'needs' | 'history'>,
  name: string,
): string[] {
  const others = needs[name]?.filter(other => !needs[other]?.includes(name)) ?? []
  const haveWorked = history.some(
    ({ crashed, tested }) => !crashed && others.every(other => tested.includes(other)),
  )
  return others.length < 2 || haveWorked ? [] : others
}

/** Whether the last suspect is off in this round, to see whether the game also crashes without it. */
export function isWithoutSuspect({ phase, suspect: [last = ''], probe }: BisectRun): boolean {
  return phase === 'confirm' && !probe.includes(last)
}

export function roundsLeftOf(run: BisectRun): number {
  const { phase, maxRounds, suspect } = run
  if (phase === 'done') return 0
  if (phase === 'bare') return maxRounds
  return isWithoutSuspect(run) ? 1 : halvings(suspect.length) + 1 + proofRounds(run)
}

/** One if a round without the last suspect may follow. */
export function proofRounds(run: Pick<BisectRun, 'suspect' | 'needs' | 'history'>): number {
  return run.suspect.some(name => unprovenNeeds(run, name).length > 0) ? 1 : 0
}

/** How often this many mods can be halved until one is left. */
function halvings(count: number): number {
  return Math.ceil(Math.log2(Math.max(1, count)))
}

export function isWaiting({ phase, switching }: BisectRun): boolean {
  return phase !== 'done' && !switching
}

export function labelOf({ labels }: BisectRun, name: string): string {
  return labels[name] ?? name
}
