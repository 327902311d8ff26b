/** Explains a crash, and says what to do about it. */
import type { CrashAnalysis, CrashCure, CrashRule } from '../../../shared/records/crash.js'
import { type CrashLines, isEndOfJava } from './crash-lines.js'
import { GRAPHICS_FULL, placeInJava, reasonOfJava } from './java-errors.js'
import type { Complaint } from './loader-messages.js'
import { isOfGame } from './recognise.js'
import { CHECK_FILES, CLEAR_OPTIONS, FIND_MOD, LAUNCHERS_JAVA, WITHOUT_SERVER_MODS } from './rules.js'

export interface Verdict extends Pick<CrashAnalysis, 'title' | 'cause' | 'confidence'> {
  fixes: readonly CrashCure[]
}

const MADE_FOR_JAVA = /UnsupportedClassVersionError: ([\w$/.]+)/
/** Memory that Java gets from the system, and not from the game's own share. */
const NO_ROOM = /OutOfMemoryError: (?:unable to create (?:new )?native thread|Map failed|Out of swap)/
const SOUND = /^(?:soft_?oal|lib)?openal/i
const OWN_CODE = /^(?:lib)?jvm\b/

const UNKNOWN_FIXES = [
  {
    label: 'Start the game once more',
    detail: 'If it crashes again, analyse the new log. It may show the reason.',
  },
  FIND_MOD,
  WITHOUT_SERVER_MODS,
]

const SOUND_CRASHED: Omit<Verdict, 'cause'> = {
  title: 'The game’s sound crashed',
  confidence: 'medium',
  fixes: [
    {
      label: 'Close programs that change the sound',
      detail: 'Equalisers and surround effects do this, such as Nahimic or Sonic Studio.',
    },
    {
      label: 'Choose another sound device',
      detail: 'Do it in the system’s sound settings before you start the game.',
    },
    { label: 'Update the sound driver', detail: 'Get it from the maker of your computer or headset.' },
  ],
}

const JAVA_CRASHED: Omit<Verdict, 'cause'> = {
  title: 'Java itself crashed',
  confidence: 'medium',
  fixes: [
    {
      label: 'Update the graphics driver',
      detail: 'Get it from the maker of your graphics card, then restart the computer.',
    },
    { label: 'Close overlays', detail: 'Screen recorders and FPS counters can get in the game’s way.' },
    LAUNCHERS_JAVA,
    CLEAR_OPTIONS,
  ],
}

const JAVA_BROKE: Verdict = {
  title: 'Java itself crashed',
  cause: 'It broke in its own code. Damaged files, unusual options and some mods can do that.',
  confidence: 'low',
  fixes: [LAUNCHERS_JAVA, CLEAR_OPTIONS, CHECK_FILES, FIND_MOD],
}

/** Java itself got no memory from the system, whatever the game's own limit is. */
const COMPUTER_FULL: Verdict = {
  title: 'The computer had no memory left for the game',
  cause: 'The game asked for more memory than was free.',
  confidence: 'high',
  fixes: [
    {
      label: 'Give the game less memory',
      detail: 'Lower the maximum {place}. For most games 4 GB is enough.',
      place: 'memory',
    },
    { label: 'Close other programs', detail: 'Browsers with many tabs take the most.' },
    {
      ...LAUNCHERS_JAVA,
      detail: 'A Java made for 32-bit computers can’t use more than 1 or 2 GB.',
    },
  ],
}

const CARD_FULL: Verdict = {
  title: 'The graphics card ran out of memory',
  cause: 'It has its own memory, which pictures and shaders fill.',
  confidence: 'high',
  fixes: [
    { label: 'Ask for less', detail: 'Use a resource pack with smaller pictures, and switch shaders off.' },
    { label: 'Close other programs', detail: 'Browsers, videos and other games use the graphics card, too.' },
  ],
}

/** A method of the game that is gone. The places of its arguments come after the bracket. */
const OF_GAME = /NoSuchMethodError: [^(]*(?<![\w./])net[./]minecraft[\w$./]*\(/
const OLD_MOD: Verdict = {
  title: 'A mod doesn’t fit this game version',
  cause: 'It called something that this version of the game doesn’t have.',
  confidence: 'high',
  fixes: [
    {
      label: 'Install the right release of the mod',
      detail: 'Choose the one that is made for your exact game version.',
    },
    { label: 'Switch the mod off', detail: 'The game then starts without it.' },
  ],
}

const OF_LOADER = /\bfabric-?loader\b/i
const OLD_LOADER: Verdict = {
  title: 'A mod needs a newer mod loader',
  cause: 'New mods often refuse an older one.',
  confidence: 'high',
  fixes: [
    {
      label: 'Update the mod loader',
      detail: 'The launcher installs the newest Fabric for your game version.',
      action: 'update-loader',
    },
    { label: 'Install an earlier release of the mod', detail: 'It still has to fit your game version.' },
  ],
}

const CONFLICT: Verdict = {
  title: 'Two mods exclude each other',
  cause: 'One of them refuses to run beside the other, or beside this version of it.',
  confidence: 'high',
  fixes: [
    { label: 'Switch one of them off', detail: 'Keep the one that you need more.' },
    {
      label: 'Look for other releases',
      detail: 'If the mod loader names a version that fits, install that one.',
    },
  ],
}

/** The launcher chooses the Java that the game needs. Another one would only help the mod. */
const MOD_NEEDS_JAVA: Verdict = {
  title: 'A mod needs another Java',
  cause: 'The mod was made for another Java than the game runs on, so it’s mostly for another game version.',
  confidence: 'high',
  fixes: [
    LAUNCHERS_JAVA,
    {
      label: 'Install the right release of the mod',
      detail: 'Choose the one that is made for your exact game version.',
    },
    { label: 'Switch the mod off', detail: 'The game then starts without it.' },
  ],
}

export function verdictOf(
  rule: CrashRule | undefined,
  crash: CrashLines | undefined,
  complaints: readonly Complaint[],
): Verdict {
  const end = crash && isEndOfJava(crash) ? crash : undefined
  const words = crash?.trace ?? []
  if (rule?.id === 'insufficient-memory' && (end || words.some(line => NO_ROOM.test(line)))) {
    return COMPUTER_FULL
  }
  if (rule?.id === 'graphics-driver' && words.some(line => GRAPHICS_FULL.test(line))) return CARD_FULL
  if (rule?.id === 'jvm-start-failure' && isMadeForOtherJava(words, complaints)) return MOD_NEEDS_JAVA
  if (rule?.id === 'stale-method' && words.some(line => OF_GAME.test(line))) return OLD_MOD
  if (rule?.id === 'mismatched-version' && complaints.some(({ isConflict }) => isConflict)) return CONFLICT
  if (rule?.id === 'mismatched-version' && complaints.some(({ text }) => OF_LOADER.test(text))) {
    return OLD_LOADER
  }
  if (rule) {
    const { title, cause, confidence, fixes } = rule
    const reason = rule.id === 'jvm-start-failure' && end && reasonOfJava(end)
    return { title, cause: reason ? `Java says: ${reason}` : cause, confidence, fixes }
  }
  if (end) return endOf(placeInJava(end))
  return {
    title: 'A crash we don’t know yet',
    cause: 'Nothing in the log says why the game ended.',
    confidence: 'low',
    fixes: UNKNOWN_FIXES,
  }
}

/** Java says in which library it crashed, if it was in one. */
function endOf(place = ''): Verdict {
  if (SOUND.test(place)) return { ...SOUND_CRASHED, cause: `It broke in ${place}, which plays the sound.` }
  if (OWN_CODE.test(place)) return JAVA_BROKE
  const where = place && `, in ${place}`
  const cause = `It broke outside the game’s own code${where}. The cause is usually a driver.`
  return { ...JAVA_CRASHED, cause }
}

/** Whether a mod, and not the game, needs another Java. */
function isMadeForOtherJava(words: readonly string[], complaints: readonly Complaint[]): boolean {
  if (complaints.some(({ rule }) => rule === 'jvm-start-failure')) return true
  const made = words.map(line => MADE_FOR_JAVA.exec(line)?.[1]).find(Boolean)
  return made !== undefined && !isOfGame(made)
}

export const NO_CRASH: Verdict = {
  title: 'No crash found',
  cause: 'Nothing in this log would stop the game.',
  confidence: 'low',
  fixes: UNKNOWN_FIXES,
}
