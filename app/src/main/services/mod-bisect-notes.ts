/** What the player is told during and after a search for a broken mod. */
import * as instances from './instances.js'
import {
  type AppliedRun,
  type BisectRun,
  isWithoutSuspect,
  labelOf,
  withDependentsOf,
} from './mod-bisect-run.js'

/**
 * These endings leave `culprit` null, so `finish` puts every candidate into the last probe, and
 * that is why each text can say that the mods are back on. `settle` appends `leftoverNote` for
 * those that couldn't be switched.
 */
export const NOTES = {
  'not-mods': 'The game also crashes without your mods, so they aren’t the cause. They’re all back on.',
  'server-mods':
    'The game also crashes without your own mods. They’re all back on. The server mods were on in this round, so one of them may be the cause.',
  combination:
    'No single mod causes the crash. Two of them may clash, or it only happens now and then. They’re all back on.',
  cancelled: 'The search was cancelled. All mods are back on.',
  moved: 'The game has another folder now. All mods in the old one are back on.',
}
/**
 * Replaces the note of the run when `settle` finds none of the search's files under any of their
 * names.
 */
export const AWAY =
  'The search has ended, but its mods can’t be found. If their folder is on another drive, connect it: they’re switched on as soon as the launcher sees them.'
export const ANSWERED = 'Got it. Close the game to continue.'
export const UNANSWERED = 'How did it go? Answer below, or play this round again.'

export function roundNote(run: BisectRun): string {
  // A stored run without `risksWorlds` counts as risky, so the player is rather warned once too
  // often.
  const { phase, suspect, risksWorlds = true } = run
  const attempt = `Start the game and do what made it crash before${risksWorlds ? ', but only in a new world or a copy' : ''}.`
  if (phase === 'bare') return `All mods are off. ${attempt} Does it still crash?`
  if (phase === 'confirm') {
    const [last = ''] = suspect
    // Reached only if the suspect crashed with its needs and these were unproven. If C needs A and
    // B, this round has A and B on and C off, so a crash now clears C.
    if (isWithoutSuspect(run)) {
      return `${labelOf(run, last)} is off now. If the game still crashes, two of the mods that it needs clash.`
    }
    return `Only ${labelOf(run, last)} is left. Start the game once more to be sure.`
  }
  return attempt
}

export function culpritNote(run: BisectRun, culprit: string): string {
  // `finish` takes the same set to decide what stays off, so the names here match the files. The
  // set includes the culprit itself.
  const others = withDependentsOf(run, culprit).filter(name => name !== culprit)
  const names = others.map(name => labelOf(run, name)).join(', ')
  const files = run.files[culprit] ?? []
  const label = labelOf(run, culprit)
  const found = nameCulprit(run, culprit)
  // Sentences that don't apply are false or empty, and the filter drops them before joining.
  return [
    found === label
      ? `${label} makes the game crash and stays off.`
      : `The reason is ${found}. ${label} stays off.`,
    'Worlds that need it lose what it has added.',
    files.length > 1 && `That goes for all its versions here: ${files.join(', ')}.`,
    names && `${names} can’t run without it and ${others.length > 1 ? 'stay' : 'stays'} off, too.`,
    sharedNote(run),
    // Several mods may bring the same broken library.
    'All other mods are back on. If the game still crashes, search again: another one may have the same fault.',
  ]
    .filter(Boolean)
    .join(' ')
}

/**
 * Expects the run of the round without the suspect, whose probe holds just what that suspect
 * needs.
 */
export function clashNote(run: BisectRun): string {
  const names = run.probe.map(name => labelOf(run, name)).join(', ')
  return `No single mod causes the crash, but some of these clash: ${names}. They’re all back on.`
}

/** Also names what the loader may have taken in an older version only because this mod insists on it. */
export function nameCulprit(run: BisectRun, culprit: string): string {
  // These are display names already, so they don't go through `labelOf`.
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

/** Names the mods that the player has to switch by hand. */
export function leftoverNote(before: BisectRun, { lastApply }: AppliedRun): string {
  // This mod ended the search, so it has been named already.
  const known = before.lastApply?.failed[0]?.name
  // When a failed switch ends the search, `before` still has that attempt, and its first failure
  // is in the note. If A and B fail again, only B is left to name.
  const left = lastApply.failed.filter(({ name }) => name !== known)
  const names = left.map(({ name }) => labelOf(before, name)).join(', ')
  // Starts with a space because it is appended to a finished sentence. Several mods may be named,
  // but only the first one's reason is given.
  return left[0] ? ` But not ${names}: ${left[0].reason}` : ''
}
