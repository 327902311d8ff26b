/** What the launcher says about each kind of crash that is known more closely than by its rule. */
import type { CrashAnalysis, CrashCure } from '../../../shared/records/crash.js'
import { GRAPHICS_FULL } from './java-errors.js'
import { CLOSED_OFF, NEWER_WORLD, PORT_OF_JAVA, TOO_LARGE, TWO_LIBRARIES } from './recognise.js'
import {
  CHECK_FILES,
  CLEAR_OPTIONS,
  EARLIER_COPY,
  FIND_MOD,
  LAUNCHERS_JAVA,
  RIGHT_RELEASE,
  UPDATE_MOD,
  WITHOUT_SERVER_MODS,
} from './rules.js'

/**
 * A verdict holds advice for every kind of player. Its `fixes` are still cures, with conditions
 * and placeholders such as `{place}`, which `curesFor` turns into the fixes for one setup. The
 * order counts, because `curesFor` keeps it and shows nothing about which advice matters more.
 */
export interface Verdict extends Pick<CrashAnalysis, 'title' | 'cause' | 'confidence'> {
  fixes: readonly CrashCure[]
  /** No mod of the player's is to blame, whatever its rule says. */
  isOutside?: true
}

/** Memory that Java gets from the system, and not from the game's own share. */
const NO_ROOM = /OutOfMemoryError: (?:unable to create (?:new )?native thread|Map failed|Out of swap)/

/**
 * The first advice has no `if`, so `fits` keeps it for every setup and the list can't end up
 * empty, whatever the conditions of the shared ones exclude.
 */
export const UNKNOWN_FIXES = [
  {
    label: 'Start the game once more',
    detail: 'If it crashes again, analyse the new log. It may show the reason.',
  },
  FIND_MOD,
  WITHOUT_SERVER_MODS,
]

/**
 * The cause is left out, so whoever uses this has to add one before it counts as a `Verdict`. None
 * of the advice has a condition, and so it's the same for every setup.
 */
export const SOUND_CRASHED: Omit<Verdict, 'cause'> = {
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

/**
 * “Close overlays” must stay first, because `OVERLAY_REFUSED` takes over the first advice by its
 * position.
 */
export const OVERLAY_CRASHED: Omit<Verdict, 'cause'> = {
  title: 'Another program has crashed the game',
  confidence: 'high',
  fixes: [
    {
      label: 'Close overlays',
      detail:
        'Screen recorders, FPS counters and chats have them. Most can switch them off for a single game.',
    },
    {
      label: 'Ask your antivirus program',
      detail: 'Some watch games from inside. Let it leave out the game folder and Java.',
    },
  ],
}

/**
 * The spread comes first, so that the title and fixes below replace those of `OVERLAY_CRASHED`,
 * while its high confidence stays. `slice(0, 1)` drops the advice about antivirus programs, which
 * doesn't fit a mod that refuses an overlay. The error may come from a mod here, but switching
 * that off would miss the reason, hence `isOutside`. This constant must stay below
 * `OVERLAY_CRASHED`, which is read as soon as the module loads.
 */
const OVERLAY_REFUSED: Verdict = {
  ...OVERLAY_CRASHED,
  fixes: OVERLAY_CRASHED.fixes.slice(0, 1),
  title: 'Another program is in the game’s way',
  cause: 'It draws on the game, and one of your mods refuses to run beside it.',
  isOutside: true,
}

/**
 * Has the same title as `JAVA_BROKE`, but looks outside Java first, at the driver and at overlays.
 * The cause has to be added by the user of this constant. The last two cures are shared with the
 * rules, so a change to them there shows up here, too.
 */
export const JAVA_CRASHED: Omit<Verdict, 'cause'> = {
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

/**
 * Here a mod is to blame although Java crashed, so `isOutside` must stay unset. Updating comes
 * before switching off, because it lets the player keep the mod.
 */
export const BROKEN_LIBRARY: Verdict = {
  title: 'A mod has crashed Java',
  cause: 'It brings a library that isn’t written in Java, and that one crashed.',
  confidence: 'high',
  fixes: [UPDATE_MOD, { label: 'Switch the mod off', detail: 'The game then runs without it.' }],
}

/**
 * The drive comes before the files, because files that are repaired on a failing drive can break
 * again.
 */
export const DRIVE_BROKE: Verdict = {
  title: 'The drive didn’t answer',
  cause: 'The system couldn’t read a file that the game was using.',
  confidence: 'high',
  fixes: [
    {
      label: 'Check the drive',
      detail: 'Connect it directly if it’s a portable one. Otherwise let the system look for errors on it.',
    },
    CHECK_FILES,
  ],
  isOutside: true,
}

/**
 * The cause names three possibilities, and the fixes cover each: `CHECK_FILES` for damaged files,
 * `CLEAR_OPTIONS` for options and `FIND_MOD` for mods. As mods are among them, this isn't marked
 * as outside.
 */
export const JAVA_BROKE: Verdict = {
  title: 'Java itself crashed',
  cause: 'It broke in its own code. Damaged files, unusual options and some mods can do that.',
  confidence: 'low',
  fixes: [LAUNCHERS_JAVA, CLEAR_OPTIONS, CHECK_FILES, FIND_MOD],
}

/** Java itself got no memory from the system, whatever the game's own limit is. */
export const COMPUTER_FULL: Verdict = {
  title: 'The computer had no memory left for the game',
  cause: 'The game asked for more memory than was free.',
  confidence: 'high',
  fixes: [
    {
      label: 'Give the game less memory',
      detail: 'Lower the maximum {place}: to 4 GB, or by 1 GB if it’s no higher than that now.',
      place: 'memory',
    },
    { label: 'Close other programs', detail: 'Browsers with many tabs take the most.' },
    {
      ...LAUNCHERS_JAVA,
      detail: 'A Java made for 32-bit computers can’t use more than 1 or 2 GB.',
    },
  ],
}

/**
 * Unlike `COMPUTER_FULL`, this has no advice with `place: 'memory'`: the maximum in the settings
 * is for Java's own memory, and changing it gives the card no more.
 */
const CARD_FULL: Verdict = {
  title: 'The graphics card ran out of memory',
  cause: 'It has its own memory, which pictures and shaders fill.',
  confidence: 'high',
  isOutside: true,
  fixes: [
    { label: 'Ask for less', detail: 'Use a resource pack with smaller pictures, and switch shaders off.' },
    { label: 'Close other programs', detail: 'Browsers, videos and other games use the graphics card, too.' },
  ],
}

/** A part of the game that is gone, by its generated name or its place. The places of its arguments come after the bracket. */
const OF_GAME =
  /NoSuchMethodError: [^(]*(?<![\w./])net[./]minecraft[\w$./<>]*\(|NoSuchFieldError: (?:Class net\.minecraft\.|f(?:ield)?_\d)|ClassChangeError: Found (?:class|interface) net\.minecraft\./
/**
 * `OF_GAME` leads here only if the missing part itself belongs to the game. `NoSuchMethodError:
 * 'void net.minecraft.class_1.method_2(int)'` matches, since the name runs up to the bracket.
 * `'net.minecraft.class_1 com.example.Foo.bar(int)'` doesn't: there the game's class is only the
 * type of the result, and a space follows it instead of the bracket. Such an error is about two
 * mods or libraries, for which this cause would be wrong.
 */
const OLD_MOD: Verdict = {
  title: 'A mod doesn’t fit this game version',
  cause: 'It called something that this version of the game doesn’t have.',
  confidence: 'high',
  fixes: [RIGHT_RELEASE, { label: 'Switch the mod off', detail: 'The game then starts without it.' }],
}

/**
 * Either side can give way, the loader or the mod. With the second advice the newer release has to
 * be switched off as well, or the loader would still find the one that it refuses.
 */
export const OLD_LOADER: Verdict = {
  title: 'A mod needs a newer mod loader',
  cause: 'New mods often refuse an older one.',
  confidence: 'high',
  fixes: [
    {
      label: 'Update the mod loader',
      detail: 'The launcher installs the newest Fabric for your game version.',
      action: 'update-loader',
    },
    {
      label: 'Install an earlier release of the mod',
      detail: 'Drop it onto the Mods page, and switch the newer one off.',
    },
  ],
}

/**
 * The advice names neither mod, because switching off either one ends the conflict.
 */
export const CONFLICT: Verdict = {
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
export const MOD_NEEDS_JAVA: Verdict = {
  title: 'A mod needs another Java',
  cause: 'The mod was made for another Java than the game runs on, so it’s mostly for another game version.',
  confidence: 'high',
  fixes: [
    LAUNCHERS_JAVA,
    RIGHT_RELEASE,
    { label: 'Switch the mod off', detail: 'The game then starts without it.' },
  ],
}

/**
 * This memory lies outside the share that “-Xmx” limits, so raising the maximum wouldn't help and
 * isn't suggested. Java sets no fixed limit for Metaspace by default, which is why the options
 * come first. The second advice needs `setup.mods > 0`: with `ANY_SETUP`, which has 2, it stays,
 * and with 0 it's dropped.
 */
const CODE_FULL: Verdict = {
  title: 'Java had no room for the code of the mods',
  cause: 'Each mod brings code, for which Java has its own memory. Some options make that too small.',
  confidence: 'high',
  fixes: [
    CLEAR_OPTIONS,
    {
      label: 'Use fewer mods',
      detail: 'Begin with the largest ones that add nothing to your worlds.',
      if: 'mods',
    },
  ],
}

/**
 * An array in Java can't have more than about 2.1 billion elements, however much memory there is,
 * so advice to raise the maximum would mislead. The two fixes tell the possible causes apart: if
 * another world runs, the data is to blame, otherwise a mod may be.
 */
const ASKED_TOO_MUCH: Verdict = {
  title: 'Something asked for far too much memory',
  cause:
    'It was more than Java gives at once, whatever the maximum is. Damaged data or a faulty mod can do that.',
  confidence: 'medium',
  fixes: [
    {
      label: 'Try another world',
      detail:
        'If the game runs there, go back to an earlier copy of the first one. Give it another name, and keep both.',
    },
    FIND_MOD,
  ],
}

/**
 * The size of the pictures is the trouble here, not how full the card's memory is, as in
 * `CARD_FULL`. Closing other programs therefore isn't among the fixes. Moving the pack by hand
 * also works if the game doesn't get as far as its menu.
 */
const PICTURES_TOO_LARGE: Verdict = {
  title: 'Pictures are too large for the graphics card',
  cause: 'They come from a resource pack or a mod.',
  confidence: 'high',
  fixes: [
    {
      label: 'Use a smaller resource pack',
      detail:
        'Move the one with the largest pictures out of the folder “resourcepacks”, which is next to the mods folder.',
    },
  ],
}

/**
 * Recognised by the description in the crash report, not by the error. The pattern has no flag
 * `m`, so its `^` matches only if the tested text begins with that line. Confidence is medium
 * because a pack or a mod may have brought the picture, and the fixes try them in that order.
 */
const BROKEN_PICTURE: Verdict = {
  title: 'The game couldn’t use a picture',
  cause: 'It comes from a resource pack or a mod, and is damaged or made for another game version.',
  confidence: 'medium',
  fixes: [
    {
      label: 'Play without your resource packs',
      detail:
        'Move them out of the folder “resourcepacks”, which is next to the mods folder. Then put them back one by one.',
    },
    FIND_MOD,
  ],
}

/**
 * The pattern for this takes GLFW's error numbers in both spellings: 65542, 65543 and 65545 are
 * the same as 0x10006, 0x10007 and 0x10009. A number must follow “GLFW error” within 30
 * characters. Each fix answers one half of the cause, the driver or the choice of card.
 */
const NO_DRIVER: Verdict = {
  title: 'The game can’t use the graphics card',
  cause: 'Its driver is missing or too old, or the system runs the game on another card.',
  confidence: 'high',
  fixes: [
    {
      label: 'Update the graphics driver',
      detail: 'Get it from the maker of your graphics card, not from the system, then restart the computer.',
    },
    {
      label: 'Use the faster graphics card',
      detail: 'On laptops the system settings say which card Java uses.',
    },
  ],
}

/**
 * “GLFW error” and “Wayland: ” have to be in the same line, in this order, because the dot in the
 * pattern doesn't match a line break.
 */
const NO_WINDOW: Verdict = {
  title: 'The game couldn’t open its window',
  cause: 'It asked the system’s desktop for something that Wayland doesn’t offer.',
  confidence: 'high',
  fixes: [
    {
      label: 'Use the desktop without Wayland',
      detail: 'Sign out of the system. Many sign-in screens let you choose “X11” or “Xorg” there.',
    },
    CLEAR_OPTIONS,
  ],
  isOutside: true,
}

/**
 * Recognised by a method of LWJGL 2 in the trace, which only runs on Linux. That's why the advice
 * can name a Linux package.
 */
const NO_SCREENS: Verdict = {
  title: 'The game found no screen',
  cause: 'Old versions of the game ask the program “xrandr” about the screens, and it’s missing.',
  confidence: 'high',
  fixes: [
    { label: 'Install xrandr', detail: 'It’s in the system’s software list, often in “x11-xserver-utils”.' },
  ],
  isOutside: true,
}

/**
 * Marked as outside because the player's mods work, and some are only missing. The button opens
 * the catalogue without a search, since the cure has no `find` and the log doesn't tell which mods
 * the server has.
 */
const OTHER_MODS_THERE: Verdict = {
  title: 'The server has other mods than you',
  cause: 'It uses blocks or items that your mods don’t have.',
  confidence: 'high',
  fixes: [
    {
      label: 'Install the server’s mods',
      detail: 'Its website or its players know which ones, and in which versions.',
      action: 'catalogue',
    },
  ],
  isOutside: true,
}

/**
 * Shares its rule with `DAMAGED_PLACE`, but this world is intact and only needs the right game. A
 * copy helps only if it's older than the first visit with the newer version. The other name keeps
 * it from replacing the newer world.
 */
const FROM_NEWER_GAME: Verdict = {
  title: 'The world comes from a newer version of the game',
  cause: 'Once a newer version has saved a world, older ones can’t read it any more.',
  confidence: 'high',
  fixes: [
    {
      label: 'Play it in the newer version',
      detail: 'Use the instance in which you last played this world.',
    },
    {
      label: 'Go back to an earlier copy of the world',
      detail: 'Take one from before it was played there. Give it another name, and keep both.',
    },
  ],
}

/**
 * The pattern takes “chunk” as a whole word in any case, or the ending of a region file. “Chunk
 * file at” and `r.0.-1.mca` match, “chunks” and `ChunkPos` don't.
 */
const DAMAGED_PLACE: Verdict = {
  title: 'Part of a world couldn’t be read',
  cause: 'One of its files is damaged. That can happen after a power cut or with a full disk.',
  confidence: 'medium',
  fixes: [EARLIER_COPY],
}

/**
 * A jar is a zip archive, so a `ZipException` while mods load points to the file and not to the
 * mod's code. Another release isn't needed, only a whole copy of the file.
 */
const DAMAGED_MOD: Verdict = {
  title: 'A mod’s file is damaged',
  cause: 'The mod loader couldn’t unpack it. Its download may have been cut short.',
  confidence: 'high',
  fixes: [
    {
      label: 'Install the mod again',
      detail: 'Remove it first, so that the damaged file is gone. Then find it in the catalogue.',
      action: 'mods',
    },
    { label: 'Switch the mod off', detail: 'The game then starts without it.' },
  ],
}

/**
 * The file is moved and not deleted, so that the player can still copy old values from it.
 */
export const DAMAGED_SETTINGS: Verdict = {
  title: 'A mod can’t read its settings',
  cause: 'Their file is damaged. That can happen after a power cut or a mistake while editing it.',
  confidence: 'high',
  fixes: [
    {
      label: 'Reset its settings',
      detail:
        'Move its file out of the folder “config”, which is next to the mods folder. The mod creates a new one.',
    },
    { label: 'Switch the mod off', detail: 'The game then starts without it.' },
  ],
}

/**
 * The advice speaks of the “first suspect”, so it only makes sense beside a list of suspects with
 * the likeliest one at the top. Code that was running proves little by itself, hence “probably”
 * and the medium confidence.
 */
export const BROKEN_MOD: Verdict = {
  title: 'A mod has probably crashed the game',
  cause: 'Its code was running when the game crashed, or the error names it.',
  confidence: 'medium',
  fixes: [
    {
      label: 'Switch off the first suspect',
      detail:
        'Try that in a new world, because others lose what the mod has added. If the game then runs, look for another release of that mod, and tell its author.',
    },
    FIND_MOD,
  ],
}

/**
 * The only verdict here whose advice is simply to play on, as there's nothing to repair.
 */
export const CRASHED_BY_PLAYER: Verdict = {
  title: 'Keys crashed the game on purpose',
  cause: 'If F3 and C are held down for ten seconds, the game crashes itself. Nothing is broken.',
  confidence: 'high',
  fixes: [{ label: 'Play again', detail: 'If you didn’t press them, see whether a key is stuck.' }],
}

/**
 * Two opposite errors lead here. `UnsupportedClassVersionError` means that Java is too old: class
 * files of version 65 need Java 21, and Java 17 reads them only up to 61. “Unsupported class file
 * major version” comes from a library that doesn't know the classes of a newer Java yet. The
 * second advice is left out for players with their own Java, for whom a download by the launcher
 * wouldn't change which one is used.
 */
const WRONG_JAVA: Verdict = {
  title: 'The game ran on the wrong Java',
  cause: 'It’s too old or too new for this version of the game.',
  confidence: 'high',
  fixes: [
    LAUNCHERS_JAVA,
    {
      label: 'Play again while you’re online',
      detail: 'If the right Java is missing, the launcher downloads it first.',
      if: 'launchers-java',
    },
  ],
}

/**
 * The fixes follow the cause: first the options, which can add a library of their own, then the
 * loader, and the game's files last.
 */
const LIBRARY_TWICE: Verdict = {
  title: 'The game has two versions of a library',
  cause: 'Java options or a damaged mod loader can do that. Your mods aren’t to blame.',
  confidence: 'high',
  fixes: [
    CLEAR_OPTIONS,
    {
      label: 'Update the mod loader',
      detail: 'The launcher installs the newest Fabric for your game version, with its libraries.',
      action: 'update-loader',
    },
    CHECK_FILES,
  ],
}

/**
 * Two programs can't listen on the same port. A game that still runs with the same options holds
 * it, so the next start fails, which is why the second advice looks for such a game.
 */
const OPTION_WANTS_PORT: Verdict = {
  title: 'Another program uses the port in your Java options',
  cause: 'One of the options lets other programs watch the game, over a network port that is already taken.',
  confidence: 'high',
  fixes: [
    CLEAR_OPTIONS,
    {
      label: 'Close any game still running',
      detail: 'If you can’t see its window, restart the computer.',
    },
  ],
}

/** Errors of which more is known than of others of their kind. */
export const SPECIAL: readonly [rule: string, error: RegExp, verdict: Verdict][] = [
  ['insufficient-memory', NO_ROOM, COMPUTER_FULL],
  ['insufficient-memory', /Requested array size exceeds/, ASKED_TOO_MUCH],
  ['insufficient-memory', /OutOfMemoryError: (?:Metaspace|Compressed class space)/, CODE_FULL],
  ['graphics-driver', GRAPHICS_FULL, CARD_FULL],
  ['graphics-driver', TOO_LARGE, PICTURES_TOO_LARGE],
  ['graphics-driver', /\bRTSS\b/, OVERLAY_REFUSED],
  ['graphics-driver', /\bGLFW error\b.*\bWayland: /, NO_WINDOW],
  ['graphics-driver', /\bLinuxDisplay\.getAvailableDisplayModes\(/, NO_SCREENS],
  [
    'graphics-driver',
    /\bgraphics driver\b|\bGLFW error .{0,30}(?:\b6554[235]\b|\[0x1000[679]\])|not appear to support OpenGL|Pixel format not accelerated|profile is unavailable|requested OpenGL version|No OpenGL context/,
    NO_DRIVER,
  ],
  ['uncaught-exception', /^\s*Description: Stitching/, BROKEN_PICTURE],
  ['stale-method', OF_GAME, OLD_MOD],
  ['blocked-library', TWO_LIBRARIES, LIBRARY_TWICE],
  ['port-in-use', PORT_OF_JAVA, OPTION_WANTS_PORT],
  ['broken-registry-remap', /\bRemapException: /, OTHER_MODS_THERE],
  ['broken-world', NEWER_WORLD, FROM_NEWER_GAME],
  ['broken-world', /\bchunk\b|\.mca\b/i, DAMAGED_PLACE],
  ['mod-load-error', /zip\.ZipException/, DAMAGED_MOD],
  [
    'jvm-start-failure',
    /UnsupportedClassVersionError|Unsupported class file major version|\(java\)/,
    WRONG_JAVA,
  ],
  ['jvm-start-failure', CLOSED_OFF, WRONG_JAVA],
]
/**
 * `detail` must come after the spread, or the text of `FIND_MOD` would replace it. Everything else
 * in that cure stays, including a condition if it has one. The first advice has none, so it's
 * shown for every setup.
 */
export const NO_CRASH: Verdict = {
  title: 'No crash found',
  cause: 'Nothing in this log would stop the game.',
  confidence: 'low',
  fixes: [
    {
      label: 'Look at another log',
      detail: 'If a game did crash, open its log in the list of files, then analyse that.',
    },
    {
      ...FIND_MOD,
      detail: 'If the game freezes or misbehaves, play a few short rounds with half of your mods.',
    },
  ],
}
