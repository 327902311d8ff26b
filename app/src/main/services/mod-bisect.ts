/**
 * Finds the mod that crashes an instance: the game runs first without mods, then with half of the suspects,
 * until one is left. Each round is one run of the game. Between rounds the launcher can be closed.
 */
import type {
  BisectEvent,
  BisectModRef,
  BisectOutcome,
  BisectPhase,
  BisectRound,
  BisectStatus,
} from '../../shared/records/bisect.js'
import type { ListedMod } from '../../shared/records/mods.js'
import { messageOf } from '../util/errors.js'
import { Listeners } from '../util/listeners.js'
import { logger } from '../util/logger.js'
import { isPlainObject } from '../util/objects.js'
import { mapLimit } from '../util/pool.js'
import * as serverMods from './brand-mods/switch.js'
import * as instances from './instances.js'
import { JsonStore } from './json-store.js'
import * as mods from './mods/index.js'
import { arrange, joinVersions, type ModFile, needsOf, withDependents } from './mods/needs.js'
import { paths } from './paths.js'

/** Mods are identified by the file names they had when the search began; of several versions, by the newest. */
interface BisectRun {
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

interface ApplyResult {
  enabled: string[]
  disabled: string[]
  failed: { name: string; reason: string }[]
}

type AppliedRun = BisectRun & { lastApply: ApplyResult }

interface BisectFile {
  version: 1
  run: BisectRun | null
}

const NOTES = {
  'not-mods': 'The game also crashes without your mods, so they aren’t the cause. They’re all back on.',
  'server-mods':
    'The game also crashes without your own mods. They’re all back on. The server mods were on in this round, so one of them may be the cause.',
  combination:
    'No single mod causes the crash. Two of them may clash, or it only happens now and then. They’re all back on.',
  cancelled: 'The search was cancelled. All mods are back on.',
  moved: 'The game has another folder now. All mods in the old one are back on.',
}
const AWAY =
  'The search has ended, but its mods can’t be found. If their folder is on another drive, connect it: they’re switched on as soon as the launcher sees them.'
/** How long a change in the mods folder can take to be noticed on a busy computer. */
const NOTICED_MS = 5000
const READ_AT_ONCE = 4
const ANSWERED = 'Got it. Close the game to continue.'
const UNANSWERED = 'How did it go? Answer below, or play this round again.'

const log = logger.scope('bisect')
const listeners = new Listeners<BisectEvent>('bisect')
let store: JsonStore<BisectFile> | undefined

export const on = listeners.add

export function init(): JsonStore<BisectFile> {
  store = new JsonStore<BisectFile>({
    file: paths.files.modBisect,
    defaults: { version: 1, run: null },
    debounceMs: 400,
    onCorrupt: backup =>
      log.warn(`The search for a broken mod could not be read. The file is kept as ${backup}`),
  })
  instances.onMove(id => {
    const run = activeRun()
    if (run?.instanceId === id) finish({ ...run, culprit: null }, 'error', NOTES.moved)
  })
  instances.on(forgetRemoved)
  mods.onCounted(switchLostOn)
  const stored = store.load().run
  if (stored && !isWhole(stored)) {
    log.warn('The search for a broken mod can’t continue: its file is incomplete')
    store.patch({ run: null })
  } else if (stored) keep({ ...firstVersion(stored), ...stored })
  const run = storedRun()
  if (run?.phase === 'done') {
    if (run.switching) settle(run)
  } else if (run) {
    log.info(`The search for a broken mod in ${run.instanceName} continues with round ${run.round}`)
    if (run.switching) playRound(run)
  }
  const selected = instances.selected()
  if (selected) switchLostOn(selected.id)
  return store
}

/** If its instance is removed, the search is over. Others may play with the same mods. */
function forgetRemoved(): void {
  const run = store?.data.run
  if (!run || instances.get(run.instanceId)) return
  keep(null)
  mods.switchAsideOn(run.folder)
  listeners.emit({ type: 'cleared' })
}

/**
 * Switches mods on that an earlier search has left off, because its file was damaged or their folder out of
 * reach. The launcher calls it whenever it sees their folder, and before a game starts there. Returns the names of
 * those that are still off.
 */
export function switchLostOn(instanceId: string): string[] {
  return searchAround(instanceId) ? [] : mods.switchAsideOn(instances.modsPath(instanceId))
}

/** Incomplete data would keep the launcher from opening. */
function isWhole(run: BisectRun): boolean {
  const { candidates, suspect, probe, history, offNames, labels, needs, requirements } = run
  const { files, asideNames, others } = { ...firstVersion(run), ...run }
  return (
    [candidates, suspect, probe, history, others].every(Array.isArray) &&
    [files, asideNames, offNames, labels, needs, requirements].every(isPlainObject)
  )
}

/** What the first versions of the launcher didn't store: they knew only one version and one name of each mod. */
function firstVersion({ candidates, offNames, instanceId }: BisectRun): Partial<BisectRun> {
  return {
    folder: instances.modsPath(instanceId),
    files: Object.fromEntries([candidates].flat().map(name => [name, [name]])),
    asideNames: offNames,
    others: [],
    suspectsServerMods: false,
  }
}

/** The maximum number of rounds that a search takes. */
export function estimateRounds(count: number): number {
  return 2 + halvings(Math.max(2, count))
}

export function status(): BisectStatus | null {
  const run = storedRun()
  if (!run) return null
  const refs = (files: readonly string[]): BisectModRef[] =>
    files.map(file => ({ file, label: labelOf(run, file) }))
  const { instanceId, startedAt, phase, outcome, note, played, round, maxRounds, culprit, history } = run
  const { suspectsServerMods } = run
  return {
    instanceId,
    startedAt,
    phase,
    outcome,
    note,
    active: phase !== 'done',
    awaiting: isWaiting(run),
    played,
    round,
    maxRounds,
    roundsLeft: roundsLeftOf(run),
    culprit: culprit === null ? null : { file: culprit, label: nameCulprit(run, culprit) },
    suspectsServerMods,
    candidates: refs(run.candidates),
    suspect: refs(run.suspect),
    tested: refs(run.probe),
    history,
  }
}

/** Whether the next game of this instance counts for a search. */
export function owns(instanceId: string): boolean {
  const run = activeRun()
  return run?.instanceId === instanceId && isWaiting(run)
}

/** The search that has switched off mods in the folder where this instance's game runs, if there is one. */
export function searchAround(instanceId: string): { instanceId: string; instanceName: string } | null {
  const run = activeRun()
  if (!run || !haveSameMods(run.instanceId, instanceId)) return null
  return { instanceId: run.instanceId, instanceName: run.instanceName }
}

/** Whether a search switches the mods of this instance. */
export function busy(instanceId: string): boolean {
  return activeRun()?.instanceId === instanceId
}

/** Whether a change in the mods folder of this instance may come from a search. */
export function hasJustSwitched(instanceId: string): boolean {
  const run = storedRun()
  if (!run || !haveSameMods(run.instanceId, instanceId)) return false
  return Date.now() - (run.appliedAt ?? 0) < NOTICED_MS
}

function haveSameMods(one: string, other: string): boolean {
  return one === other || instances.get(one)?.sharesWith.includes(other) === true
}

export async function start(instanceId: string): Promise<BisectStatus | null> {
  const instance = instances.requireInstance(instanceId)
  refuseSecond(instanceId)
  const { mods: listed } = await mods.list(instanceId)
  const enabled = listed.filter(mod => mod.enabled)
  // The Fabric API stays on: most other mods need it, and the launcher manages it.
  const apiId = enabled.find(({ fileName }) => fileName === instance.loader?.apiFile)?.modId
  const isApi = ({ modId }: ListedMod) => Boolean(apiId) && modId === apiId
  const found = enabled.filter(mod => !isApi(mod))
  const joined = joinVersions(await readNeeds(found))
  if (joined.length < 2) throw new Error('The search needs at least two mods that are switched on.')
  const api = await readNeeds(enabled.filter(isApi))
  // Another search may have begun meanwhile.
  refuseSecond(instanceId)
  if (mods.playingWith(instanceId)) throw new Error('Close the game first, then start the search.')
  if (mods.isWorkingWith(instanceId)) {
    throw new Error(
      'The game is being started, or something is being installed. Wait for that, then try again.',
    )
  }

  const present = api.flatMap(({ own, inner }) => [...own, ...inner]).flatMap(({ ids }) => ids)
  const needed = needsOf(joined, new Set(present))
  const needs = arrange(needed)
  const candidates = [...needs.keys()]
  const files = found.map(({ fileName }) => fileName)
  const nameOf = (id: string) => found.find(({ modId }) => modId === id)?.displayName || id
  const run: BisectRun = {
    instanceId,
    instanceName: instance.name,
    folder: instances.modsPath(instanceId),
    startedAt: Date.now(),
    phase: 'bare',
    outcome: null,
    note: null,
    candidates,
    suspect: candidates,
    probe: [],
    files: Object.fromEntries(joined.map(({ name, files }) => [name, [...files]])),
    asideNames: freeNamesFor(files, mods.setAsideForm, listed),
    offNames: freeNamesFor(files, mods.disabledForm, listed),
    labels: Object.fromEntries(found.map(({ fileName, displayName }) => [fileName, displayName || fileName])),
    needs: Object.fromEntries(needs),
    requirements: Object.fromEntries(needed.requirements),
    older: Object.fromEntries([...needed.older].map(([name, ids]) => [name, ids.map(nameOf)])),
    others: enabled.filter(isApi).map(({ fileName }) => fileName),
    round: 1,
    maxRounds: estimateRounds(candidates.length),
    switching: true,
    played: false,
    answer: null,
    culprit: null,
    suspectsServerMods: false,
    history: [],
  }
  // Only this file remembers the mods' own names, and lets the search go on after a restart.
  if (!save(run)) {
    keep(null)
    throw new Error('The search can’t be saved, so no mod was switched. Make room on the disk and try again.')
  }
  const applied = applyProbe(run)
  const [failure] = applied.lastApply.failed
  if (failure) {
    applyProbe({ ...applied, probe: candidates })
    keep(null)
    listeners.emit({ type: 'failed' })
    throw new Error(`${labelOf(run, failure.name)}: ${failure.reason}`)
  }
  log.info(`Looking for a broken mod among ${candidates.length} in ${instanceId}`)
  return continueWith(applied)
}

/**
 * Call it before a game starts. If that is a round of a search, its mods are switched once more, because the player may
 * have changed some meanwhile. Throws if the round couldn't tell anything.
 */
export function prepareRound(instanceId: string): void {
  const run = activeRun()
  if (!run || !owns(instanceId)) return
  refuseAway(run)
  const applied = applyProbe(run)
  const ended = endIfStuck(applied)
  if (ended?.note) throw new Error(ended.note)
  keep(applied)
  const known = [
    ...Object.values(run.files).flat(),
    ...run.others,
    instances.get(instanceId)?.loader?.apiFile,
  ]
  const added = mods.enabledFiles(instanceId).filter(name => !known.includes(name))
  if (added.length === 0) return
  throw new Error(
    `This round can’t tell which mod crashes the game, because these weren’t on when the search began: ${added.join(', ')}. Switch them off until it’s over.`,
  )
}

/** Call it when a game has started. From then on, the player can say how the round went. */
export function noteGame(instanceId: string): void {
  const run = activeRun()
  if (!run || !owns(instanceId) || run.played) return
  reportStep({ ...run, played: true })
  store?.flush()
}

/**
 * Takes the result of the last game; undefined if it isn't known how the game ended. An answer that the
 * player gives while the game is running is kept until it has ended. A game that worked until then may still
 * crash, and one that ends normally may have had the trouble that the player is looking for.
 */
export function report(crashed?: boolean): BisectStatus | null {
  const run = activeRun()
  if (!run) throw new Error('There’s no search for a broken mod.')
  if (!isWaiting(run)) throw new Error('The search is not waiting for a result.')
  if (instances.isPlaying(run.instanceId)) {
    return reportStep({ ...run, answer: crashed ?? run.answer, note: ANSWERED })
  }
  const result = crashed || (run.answer ?? crashed)
  if (result === undefined) return reportStep({ ...run, note: UNANSWERED })
  const other = mods.playingWith(run.instanceId)
  if (other) throw new Error(`Close the game of ${other} first. It runs with the same mods.`)
  refuseAway(run)

  const { round, phase, probe, suspect } = run
  const history = [...run.history, { round, phase, tested: probe, enabled: probe.length, crashed: result }]
  const next: BisectRun = { ...run, answer: null, history }
  if (phase === 'bare') {
    if (result) {
      const suspectsServerMods = hasServerMods(run.instanceId)
      const note = NOTES[suspectsServerMods ? 'server-mods' : 'not-mods']
      return finish({ ...next, suspectsServerMods }, 'not-mods', note)
    }
    return nextRound({ ...next, suspect: suspect.filter(name => !hasTwinBefore(run, name)) })
  }
  if (phase === 'confirm') {
    const [culprit] = suspect
    if (!result || culprit === undefined) return finish(next, 'combination', NOTES.combination)
    return finish({ ...next, culprit }, 'culprit', culpritNote(next, culprit))
  }
  return nextRound({ ...next, suspect: suspect.filter(name => probe.includes(name) === result) })
}

function hasServerMods(instanceId: string): boolean {
  return !serverMods.isDisabled() && (mods.overview(instanceId)?.managedCount ?? 0) > 0
}

/** Switches all mods back on. Returns null if there was no search. */
export function cancel(): BisectStatus | null {
  const run = activeRun()
  if (!run) return null
  // Some systems can't rename the mods of a running game.
  if (mods.playingWith(run.instanceId)) throw new Error('Close the game first, then cancel the search.')
  return finish({ ...run, culprit: null }, 'cancelled', NOTES.cancelled)
}

/** Forgets a finished search. */
export function clear(): null {
  if (activeRun()) throw new Error('The search is still running. Cancel it first.')
  keep(null)
  listeners.emit({ type: 'cleared' })
  return null
}

function refuseSecond(instanceId: string): void {
  const run = activeRun()
  if (!run) return
  throw new Error(
    run.instanceId === instanceId
      ? 'A search is already running here.'
      : `A search is already running in ${run.instanceName}. Finish or cancel it first.`,
  )
}

/**
 * Tests half of the suspects, with everything they need. Mods come after what they need, so the first half
 * never needs a suspect from the second one, and each round halves them exactly.
 */
function nextRound(run: BisectRun): BisectStatus | null {
  const { suspect, round } = run
  const tested = suspect.slice(0, Math.max(1, Math.floor(suspect.length / 2)))
  return playRound({
    ...run,
    phase: suspect.length === 1 ? 'confirm' : 'bisect',
    probe: withNeeded(run, tested),
    round: round + 1,
  })
}

function playRound(round: BisectRun): BisectStatus | null {
  const run = { ...round, switching: true, played: false }
  save(run)
  const applied = applyProbe(run)
  return endIfStuck(applied) ?? continueWith(applied)
}

/** Ends the search if a mod couldn't be switched; otherwise returns null. */
function endIfStuck(run: AppliedRun): BisectStatus | null {
  const [failure] = run.lastApply.failed
  if (!failure) return null
  const note = `${labelOf(run, failure.name)} couldn’t be switched: ${failure.reason} The search has ended, and the other mods are back on.`
  return finish(run, 'error', note)
}

function continueWith(run: BisectRun): BisectStatus | null {
  return reportStep({ ...run, switching: false, note: roundNote(run) })
}

function reportStep(run: BisectRun): BisectStatus | null {
  keep(run)
  const now = status()
  if (now) listeners.emit({ type: 'step', run: now })
  return now
}

function finish(run: BisectRun, outcome: BisectOutcome, note: string): BisectStatus | null {
  const { candidates, culprit } = run
  const off = culprit === null ? [] : withDependentsOf(run, culprit)
  const probe = candidates.filter(name => !off.includes(name))
  return settle({ ...run, phase: 'done', outcome, note, probe, answer: null, switching: true })
}

/** Switches the mods as the search leaves them, and reports its end. */
function settle(run: BisectRun): BisectStatus | null {
  save(run)
  const applied = applyProbe(run)
  const note = isAway(run) ? AWAY : (run.note ?? '') + leftoverNote(run, applied)
  keep({ ...applied, note, switching: false })
  log.info(`The search for a broken mod has ended: ${run.outcome}`)
  const now = status()
  if (now && run.outcome) listeners.emit({ type: 'ended', outcome: run.outcome, run: now })
  return now
}

/** Names the mods that the player has to switch by hand. */
function leftoverNote(before: BisectRun, { lastApply }: AppliedRun): string {
  // This mod ended the search, so it has been named already.
  const known = before.lastApply?.failed[0]?.name
  const left = lastApply.failed.filter(({ name }) => name !== known)
  const names = left.map(({ name }) => labelOf(before, name)).join(', ')
  return left[0] ? ` But not ${names}: ${left[0].reason}` : ''
}

/** Switches every mod as the round needs it, even if the player has changed some meanwhile. */
function applyProbe(run: BisectRun): AppliedRun {
  const { instanceId, candidates, probe, asideNames, offNames, phase } = run
  const lastApply: ApplyResult = { enabled: [], disabled: [], failed: [] }
  const wanted = new Set(probe)
  for (const mod of candidates) {
    const enabled = wanted.has(mod)
    for (const name of run.files[mod] ?? []) {
      const { [name]: aside = mods.setAsideForm(name) } = asideNames
      const { [name]: off = mods.disabledForm(name) } = offNames
      const next = enabled ? name : phase === 'done' ? off : aside
      try {
        const { changed } = mods.renameAmong(instanceId, [next, name, aside, off], next)
        if (changed) lastApply[enabled ? 'enabled' : 'disabled'].push(name)
      } catch (error) {
        lastApply.failed.push({ name, reason: messageOf(error) })
      }
    }
  }
  return { ...run, appliedAt: Date.now(), lastApply }
}

function refuseAway(run: BisectRun): void {
  if (!isAway(run)) return
  throw new Error(
    'The mods of this search can’t be found. If their folder is on another drive, connect it, then try again.',
  )
}

/** Whether none of the mods is there, as on a drive that isn't connected. */
function isAway({ instanceId, asideNames, offNames }: BisectRun): boolean {
  const names = [...Object.keys(asideNames), ...Object.values(asideNames), ...Object.values(offNames)]
  return !mods.hasAny(instanceId, names)
}

async function readNeeds(found: readonly ListedMod[]): Promise<ModFile[]> {
  const { results } = await mapLimit(found, READ_AT_ONCE, async ({ fileName, file }) => {
    const [own, ...inner] = file ? await mods.readParts(file) : []
    return { name: fileName, own: own ? [own] : [], inner }
  })
  return results.filter(mod => mod !== undefined)
}

/**
 * File names that no other file has. Each mod must get its own name back, even after the launcher was killed.
 */
function freeNamesFor(
  files: readonly string[],
  formOf: (name: string) => string,
  listed: readonly ListedMod[],
): Record<string, string> {
  const taken = new Set(listed.map(({ fileName }) => fileName.toLowerCase()))
  return Object.fromEntries(
    files.map(name => {
      const free = mods.freeName(formOf(name), other => taken.has(other.toLowerCase()))
      taken.add(free.toLowerCase())
      return [name, free]
    }),
  )
}

/** The mods with everything they need, in the order of the candidates. */
function withNeeded({ candidates, needs }: BisectRun, names: readonly string[]): string[] {
  const all = new Set(names.flatMap(name => [name, ...(needs[name] ?? [])]))
  return candidates.filter(name => all.has(name))
}

/** A mod with everything that can't run without it, in the order of the candidates. */
function withDependentsOf({ candidates, requirements }: BisectRun, culprit: string): string[] {
  const off = withDependents(new Map(Object.entries(requirements)), [culprit])
  return candidates.filter(name => off.has(name))
}

/** Mods that need each other can't be tested separately. The first one represents them all. */
function hasTwinBefore({ suspect, needs }: BisectRun, name: string): boolean {
  const twins = needs[name]?.filter(other => needs[other]?.includes(name)) ?? []
  return twins.some(twin => suspect.indexOf(twin) < suspect.indexOf(name))
}

function roundsLeftOf({ phase, maxRounds, suspect }: BisectRun): number {
  if (phase === 'done') return 0
  if (phase === 'bare') return maxRounds
  return phase === 'confirm' ? 1 : halvings(suspect.length) + 1
}

/** How often this many mods can be halved until one is left. */
function halvings(count: number): number {
  return Math.ceil(Math.log2(Math.max(1, count)))
}

function roundNote(run: BisectRun): string {
  const { phase, suspect } = run
  if (phase === 'bare') {
    return 'All mods are off. Start the game and do what made it crash before, to see whether it still does.'
  }
  if (phase === 'confirm') {
    const [last = ''] = suspect
    return `Only ${labelOf(run, last)} is left. Start the game once more to be sure.`
  }
  return 'Start the game and do what made it crash before.'
}

function culpritNote(run: BisectRun, culprit: string): string {
  const others = withDependentsOf(run, culprit).filter(name => name !== culprit)
  const names = others.map(name => labelOf(run, name)).join(', ')
  const files = run.files[culprit] ?? []
  const label = labelOf(run, culprit)
  const found = nameCulprit(run, culprit)
  return [
    found === label
      ? `${label} makes the game crash and stays off.`
      : `The reason is ${found}. ${label} stays off.`,
    !haveWorked(run, run.needs[culprit] ?? []) &&
      'It’s also possible that two of the mods that it needs clash.',
    'Worlds that need it lose what it has added.',
    files.length > 1 && `That goes for all its versions here: ${files.join(', ')}.`,
    names && `${names} can’t run without it and stays off, too.`,
    sharedNote(run),
    // Several mods may bring the same broken library.
    'All other mods are back on. If the game still crashes, search again: another one may have the same fault.',
  ]
    .filter(Boolean)
    .join(' ')
}

/** Whether a game with all these mods hasn't crashed. Two that clash only do so together. */
function haveWorked({ history }: BisectRun, names: readonly string[]): boolean {
  return (
    names.length < 2 ||
    history.some(({ crashed, tested }) => !crashed && names.every(name => tested.includes(name)))
  )
}

/** Also names what the loader may have taken in an older version only because this mod insists on it. */
function nameCulprit(run: BisectRun, culprit: string): string {
  const older = run.older?.[culprit] ?? []
  const label = labelOf(run, culprit)
  return older.length > 0 ? `${label}, or its version of ${older.join(' or ')}` : label
}

/** Names the instances that lose the same mods. */
function sharedNote({ instanceId }: BisectRun): string {
  const others = instances.get(instanceId)?.sharesWith ?? []
  const names = others.map(id => instances.get(id)?.name ?? id).join(', ')
  return names && `The same goes for ${names}, because the mods folder is the same.`
}

function labelOf({ labels }: BisectRun, name: string): string {
  return labels[name] ?? name
}

function isWaiting({ phase, switching }: BisectRun): boolean {
  return phase !== 'done' && !switching
}

function activeRun(): BisectRun | null {
  const run = storedRun()
  return run?.phase === 'done' ? null : run
}

/** If its instance is removed, the search is over. */
function storedRun(): BisectRun | null {
  const run = store?.data.run
  return run && instances.get(run.instanceId) ? run : null
}

/**
 * Saves immediately, before mods are switched. If the launcher ends meanwhile, it continues at the next
 * start.
 */
function save(run: BisectRun): boolean {
  keep(run)
  return store?.flush() === true
}

/** Replaces everything, so that nothing is left from an earlier search. */
function keep(run: BisectRun | null): void {
  if (!store) throw new Error('The search for a broken mod is not ready yet.')
  store.replace({ run })
}
