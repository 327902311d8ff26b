/** Chooses how a crash is explained, and what to do about it. */
import type { CrashRule, CrashSuspect } from '../../../shared/records/crash.js'
import { type CrashLines, isEndOfJava, NEWER_CLASS } from './crash-lines.js'
import {
  BROKEN_LIBRARY,
  BROKEN_MOD,
  COMPUTER_FULL,
  CONFLICT,
  CRASHED_BY_PLAYER,
  DAMAGED_SETTINGS,
  DRIVE_BROKE,
  JAVA_BROKE,
  JAVA_CRASHED,
  MOD_NEEDS_JAVA,
  OLD_LOADER,
  OVERLAY_CRASHED,
  SOUND_CRASHED,
  SPECIAL,
  UNKNOWN_FIXES,
  type Verdict,
} from './explanations.js'
import { OWN_CODE, placeInJava, reasonOfJava } from './java-errors.js'
import type { Complaint } from './loader-messages.js'
import { BY_PLAYER, CLOSED_OFF, isOfGame } from './recognise.js'

/**
 * Each alternative has its own group, so a match fills one and leaves the other undefined: the
 * class that is too new, or a level such as JAVA_21.
 */
const MADE_FOR_JAVA = /UnsupportedClassVersionError: ([\w$/.]+)|compatibility level (JAVA_\d+) could/
/** An option can make Java crash as soon as the game has used up its own share. */
const HEAP_FULL = /OutOfMemory encountered: Java heap/
const SOUND =
  /^(?:(?:soft_?oal|lib)?openal|lib(?:pulse|pipewire|asound|jack)|audioses|mmdevapi|wdmaud|nahimic)/i
/** Libraries that recorders, chats and FPS counters put into games to draw on them. */
const OVERLAY = /hook|overlay|hud|osd(?:64)?\.dll|^(?:nvspcap|fraps|bdcam|mumble|dxtory)/i
/**
 * Says only that some file could not be parsed; isAboutSettings needs OF_SETTINGS as well before
 * it blames the settings.
 */
const UNREADABLE = /\b(?:JsonSyntax|MalformedJson|JsonParse|Parsing|ConfigLoading)Exception\b/
/**
 * In a stack frame the word must stand before the parenthesis: "at a.ConfigFile.load(X.java:5)"
 * counts, "at a.B.load(Config.java:5)" doesn't.
 */
const OF_SETTINGS = /\bnightconfig\.|\bConfigLoading|^\s*at [^(]*(?:config|settings|options)/i
/** Windows couldn't read a part of a program that it keeps on the drive. */
const DRIVE_FAILED = /^#\s+EXCEPTION_IN_PAGE_ERROR\b/
const OF_LOADER = /\bfabric-?loader\b/i

/**
 * The first case that fits wins, so the order matters: special readings of a rule come before the
 * rule's own text, and the cases after that are reached only when no rule matched.
 */
export function verdictOf(
  rule: CrashRule | undefined,
  crash: CrashLines | undefined,
  complaints: readonly Complaint[],
  suspects: readonly CrashSuspect[],
): Verdict {
  // Set only if the lines are the end of Java itself; the cases that name a library or quote Java
  // depend on it.
  const end = crash && isEndOfJava(crash) ? crash : undefined
  const words = crash?.trace ?? []
  if (words.some(line => BY_PLAYER.test(line))) return CRASHED_BY_PLAYER
  const isHeapFull = words.some(line => HEAP_FULL.test(line))
  // With a full Java heap this case is passed over, because the game used up its own share and not
  // the computer's memory.
  if (rule?.id === 'insufficient-memory' && end && !isHeapFull) return COMPUTER_FULL
  if (rule?.id === 'jvm-start-failure' && isMadeForOtherJava(words, complaints, suspects))
    return MOD_NEEDS_JAVA
  // Tested before the loader: if one complaint is a conflict and another names the loader, the
  // conflict is reported.
  if (rule?.id === 'mismatched-version' && complaints.some(({ isConflict }) => isConflict)) return CONFLICT
  if (rule?.id === 'mismatched-version' && complaints.some(({ text }) => OF_LOADER.test(text))) {
    return OLD_LOADER
  }
  // An entry applies only if both its rule id and its pattern match, and the first such entry
  // wins.
  const special = SPECIAL.find(([id, error]) => id === rule?.id && words.some(line => error.test(line)))
  if (special) return special[2]
  if (rule?.id === 'graphics-driver' && end) return driverCrashed(rule, placeInJava(end))
  if (rule?.id === 'mod-load-error' && isAboutSettings(words)) return DAMAGED_SETTINGS
  if (rule?.id === 'uncaught-exception' && suspects.length > 0) return BROKEN_MOD
  if (rule) {
    const { title, cause, confidence, fixes } = rule
    // Stays falsy for other rules or if Java gave no reason, and then the rule's own cause is
    // shown.
    const reason = rule.id === 'jvm-start-failure' && end && reasonOfJava(end)
    return { title, cause: reason ? `Java says: ${reason}` : cause, confidence, fixes }
  }
  if (words.some(line => DRIVE_FAILED.test(line))) return DRIVE_BROKE
  if (end && suspects.length > 0) return BROKEN_LIBRARY
  if (end) return endOf(placeInJava(end))
  return {
    title: 'A crash we don’t know yet',
    cause: 'Nothing in the log says why the game ended.',
    confidence: 'low',
    fixes: UNKNOWN_FIXES,
  }
}

function driverCrashed({ fixes }: CrashRule, place: string | undefined): Verdict {
  const cause = `Java crashed in ${place ?? 'a library'}, which belongs to the driver of the graphics card.`
  return { title: 'The graphics driver crashed', cause, confidence: 'high', fixes }
}

/** Java says in which library it crashed, if it was in one. */
function endOf(place = ''): Verdict {
  if (SOUND.test(place)) return { ...SOUND_CRASHED, cause: `It broke in ${place}, which plays the sound.` }
  if (OVERLAY.test(place)) {
    return { ...OVERLAY_CRASHED, cause: `It broke in ${place}, which that program has put into the game.` }
  }
  if (OWN_CODE.test(place)) return JAVA_BROKE
  const where = place && `, in ${place}`
  const cause = `It broke outside the game’s own code${where}. The cause is usually a driver.`
  return { ...JAVA_CRASHED, cause }
}

/** Whether settings couldn't be understood. Mods keep other things in the same formats. */
function isAboutSettings(words: readonly string[]): boolean {
  // Starts at the last such error, so frames of earlier ones don't count. The error's own line is
  // included: a ConfigLoadingException is enough by itself.
  const error = words.findLastIndex(line => UNREADABLE.test(line))
  return error >= 0 && words.slice(error).some(line => OF_SETTINGS.test(line))
}

/** Whether a mod, and not the game, needs another Java. */
function isMadeForOtherJava(
  words: readonly string[],
  complaints: readonly Complaint[],
  suspects: readonly CrashSuspect[],
): boolean {
  if (suspects.length > 0 && words.some(line => CLOSED_OFF.test(line) || NEWER_CLASS.test(line))) return true
  const needy = complaints.filter(({ rule }) => rule === 'jvm-start-failure')
  // If there are such complaints, they alone decide, and the trace isn't searched. One that
  // doesn't list minecraft is enough for true.
  if (needy.length > 0) return needy.some(({ mods }) => !mods.includes('minecraft'))
  // "compatibility level JAVA_21 could" gives [undefined, 'JAVA_21'], and find(Boolean) skips the
  // empty group.
  const made = words.flatMap(line => MADE_FOR_JAVA.exec(line)?.slice(1) ?? []).find(Boolean)
  return made !== undefined && !isOfGame(made)
}
