/**
 * Finds the mod that crashes an instance: the game runs first without mods, then with half of the suspects,
 * until one is left. Each round is one run of the game. Between rounds the launcher can be closed.
 */
import type { BisectEvent, BisectModRef, BisectOutcome, BisectStatus } from '../../shared/records/bisect.js'
import type { ListedMod } from '../../shared/records/mods.js'
import { messageOf } from '../util/errors.js'
import { Listeners } from '../util/listeners.js'
import { logger } from '../util/logger.js'
import { mapLimit } from '../util/pool.js'
import * as serverMods from './brand-mods/switch.js'
import * as instances from './instances.js'
import { JsonStore } from './json-store.js'
import {
  ANSWERED,
  AWAY,
  clashNote,
  culpritNote,
  leftoverNote,
  NOTES,
  nameCulprit,
  roundNote,
  UNANSWERED,
} from './mod-bisect-notes.js'
import {
  type AppliedRun,
  type ApplyResult,
  type BisectRun,
  estimateRounds,
  firstVersion,
  hasTwinBefore,
  isWaiting,
  isWhole,
  isWithoutSuspect,
  labelOf,
  proofRounds,
  roundsLeftOf,
  unprovenNeeds,
  withDependentsOf,
  withNeeded,
} from './mod-bisect-run.js'
import * as mods from './mods/index.js'
import { arrange, joinVersions, type ModFile, needsOf } from './mods/needs.js'
import { paths } from './paths.js'

export { estimateRounds }

interface BisectFile {
  version: 1
  run: BisectRun | null
}

type SearchAround = Required<
  Pick<BisectRun, 'instanceId' | 'instanceName' | 'startedAt' | 'risksWorlds' | 'isKnown'>
>

/** How long a change in the mods folder can take to be noticed on a busy computer. */
const NOTICED_MS = 5000
const READ_AT_ONCE = 4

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

export function status(): BisectStatus | null {
  const run = storedRun()
  if (!run) return null
  const refs = (files: readonly string[]): BisectModRef[] =>
    files.map(file => ({ file, label: labelOf(run, file) }))
  const { instanceId, startedAt, phase, outcome, note, played, round, maxRounds, culprit, history } = run
  const { suspectsServerMods, risksWorlds = true } = run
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
    risksWorlds,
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
export function searchAround(instanceId: string): SearchAround | null {
  const run = activeRun()
  if (!run || !haveSameMods(run.instanceId, instanceId)) return null
  const { instanceName, startedAt, risksWorlds = true, isKnown = false } = run
  return { instanceId: run.instanceId, instanceName, startedAt, risksWorlds, isKnown }
}

/** Call it when the player has been told of the search and plays all the same. */
export function noteKnown(): void {
  const run = activeRun()
  if (run) keep({ ...run, isKnown: true })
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
  const arranged = arrange(needed)
  const needs = Object.fromEntries(arranged)
  const candidates = [...arranged.keys()]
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
    needs,
    requirements: Object.fromEntries(needed.requirements),
    older: Object.fromEntries([...needed.older].map(([name, ids]) => [name, ids.map(nameOf)])),
    others: enabled.filter(isApi).map(({ fileName }) => fileName),
    risksWorlds: found.some(({ addsContent }) => addsContent !== false),
    round: 1,
    maxRounds: estimateRounds(candidates.length) + proofRounds({ suspect: candidates, needs, history: [] }),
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
    const isOff = isWithoutSuspect(run)
    if (culprit === undefined || (!result && !isOff)) {
      return finish(next, 'combination', NOTES.combination)
    }
    if (result && isOff) return finish(next, 'combination', clashNote(run))
    const unproven = unprovenNeeds(next, culprit)
    if (unproven.length > 0) return playRound({ ...next, probe: withNeeded(run, unproven), round: round + 1 })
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

function activeRun(): BisectRun | null {
  const run = storedRun()
  return run?.phase === 'done' ? null : run
}

/** If its instance is removed, the search is over. It may have got another name. */
function storedRun(): BisectRun | null {
  const run = store?.data.run
  const instance = run && instances.get(run.instanceId)
  return instance ? { ...run, instanceName: instance.name } : null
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
