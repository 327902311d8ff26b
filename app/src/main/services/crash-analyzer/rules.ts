/*
 * Turns what a crash log says into a verdict with a title, a cause and things to try. Each rule in
 * `RULES` judges the log through its `test`, which keeps no state, so only the order in the list
 * decides between two rules that both match. Exact rules therefore stand above vague ones, and the
 * last one takes whatever still has an exception. The rules in `KNOWN_BY_ERROR` have the same
 * shape but a `test` that never matches, so they have to be picked directly. Cures are shared
 * objects: a rule that needs another condition spreads one into a new object instead of changing
 * it.
 */
import type { CrashCure, CrashRule } from '../../../shared/records/crash.js'

/**
 * Halving takes few rounds even with many mods: if a single one is to blame, 64 come down to one
 * after six.
 */
export const FIND_MOD: CrashCure = {
  label: 'Find the broken mod',
  detail: 'Play a few short rounds with half of your mods, and the launcher works it out.',
  action: 'find-mod',
  if: 'many-mods',
}
/**
 * An experiment for when nothing is proven, so the text tells how to undo it. `SERVER_MODS_OFF` is
 * for when the blame is clear. Both use the same action and condition, so rename those together.
 */
export const WITHOUT_SERVER_MODS: CrashCure = {
  label: 'Try it without the server’s mods',
  detail: 'Switch them off in the settings, and on again if it makes no difference.',
  action: 'server-mods',
  if: 'server-mods',
}
/** For a crash in one of the server's mods. */
export const SERVER_MODS_OFF: readonly CrashCure[] = [
  {
    label: 'Switch the server’s mods off',
    detail: 'The game then runs without them. Switch them on again when there is a new version.',
    action: 'server-mods',
    if: 'server-mods',
  },
  {
    label: 'Play again',
    detail: 'The server’s mods are off now. Switch them on again when there is a new version.',
    action: 'server-mods',
    if: 'no-server-mods',
  },
]
/**
 * `stale-method` words the same advice for two mods, so a change of the text belongs there too.
 */
export const UPDATE_MOD: CrashCure = {
  label: 'Update the mod',
  detail:
    'Install its newest release from the catalogue, without removing the old one first. If it isn’t there, ask its author.',
  action: 'mods',
}
/** The catalogue only offers what fits. */
export const RIGHT_RELEASE: CrashCure = {
  label: 'Install the right release of the mod',
  detail: 'The catalogue offers those that fit your game version.',
  action: 'catalogue',
  find: 'suspect',
}
/**
 * Going back loses whatever was played since, so this comes last in both rules that use it, and
 * the text says to keep both worlds. It has no action: the player does it by hand.
 */
export const EARLIER_COPY: CrashCure = {
  label: 'Go back to an earlier copy of the world',
  detail:
    'Take the newest from before the crash, if you have one. Give it another name and keep both: mostly only one place is damaged.',
}
/**
 * Has no condition of its own, and `blocked-library` uses it like that. An `if` added here would
 * narrow that rule, while `jvm-start-failure` and `uncaught-exception` set their own over it.
 */
export const CHECK_FILES: CrashCure = {
  label: 'Check the game files',
  detail: 'The launcher downloads missing and damaged ones again.',
  action: 'check-files',
}
/**
 * `setting` repeats the name quoted in `detail`, so the two have to change together.
 */
export const LAUNCHERS_JAVA: CrashCure = {
  label: 'Let the launcher choose Java',
  detail: 'Under Settings › Java, switch on “Choose Java for me”.',
  action: 'java-settings',
  setting: 'Choose Java for me',
  if: 'own-java',
}
/**
 * `{place}` is a gap in the sentence, and `place` says which text belongs there. The sentence has
 * to read well with a phrase about a location after “those”. The memory rule below does the same.
 */
export const CLEAR_OPTIONS: CrashCure = {
  label: 'Clear your own Java options',
  detail: 'Empty those {place}.',
  place: 'options',
  if: 'own-options',
}

/** The known kinds of crash. Every rule is tried, and the first that matches gives the verdict. */
export const RULES: readonly CrashRule[] = [
  {
    id: 'insufficient-memory',
    confidence: 'high',
    // Stands first because any code can fail once memory runs out, and the log then often shows
    // other errors as well. With both an OutOfMemoryError and “Mixin apply failed” in it, the
    // verdict is memory.
    test: ({ text }) =>
      /java\.lang\.OutOfMemoryError|out of memory|insufficient memory|Exception in thread "main" java\.lang\.OutOfMemoryError/i.test(
        text,
      ),
    title: 'The game ran out of memory',
    cause: 'The game needed more memory than it was given.',
    fixes: [
      {
        label: 'Give the game more memory',
        detail: 'Raise the maximum {place}. Leave at least 2 GB for the system.',
        place: 'memory',
      },
      {
        label: 'Ask for less',
        detail: 'Lower the render distance, or use a resource pack with smaller pictures.',
      },
      {
        label: 'Use fewer mods',
        detail: 'Each one needs memory. Begin with those that add nothing to your worlds.',
        if: 'mods',
      },
    ],
    suggestsRemove: false,
    isOutside: true,
  },
  {
    id: 'mixin-failure',
    confidence: 'high',
    // Has to stay above `mod-load-error`: a failed mixin is often reported on a line with the
    // loader's name and an exception, which would match there too. The dot doesn't cross line
    // breaks, so “mixin” and “could not be applied” only count on the same line.
    test: ({ text }) =>
      /Mixin apply failed|MixinTransformerError|MixinApplyError|Error loading mixins|mixin.*\bcould not be applied\b/i.test(
        text,
      ),
    title: 'A mod could not change the game',
    cause:
      'A mod tried to change part of the game and couldn’t. Another mod is in the way, or it’s the wrong version.',
    fixes: [
      UPDATE_MOD,
      {
        label: 'Switch the mod off',
        detail: 'If the game starts without it, tell the author of the mod about the crash.',
      },
      {
        label: 'Look for a second mod that does the same',
        detail: 'Two mods that change the same part of the game often exclude each other.',
      },
    ],
    suggestsRemove: true,
  },
  {
    id: 'repeated-mods',
    confidence: 'medium',
    // “Already registered” doesn't take two copies of a file. Two different mods that register
    // something under one name match as well, which is why the cause gives both explanations.
    test: ({ text }) =>
      /duplicate mod|duplicate mods|found duplicate|already (?:loaded|registered)|mod id .* is already|DuplicateModsFoundException|two mods with the same/i.test(
        text,
      ),
    title: 'A mod is installed twice',
    cause: 'Two files contain the same mod, or two mods use the same name for something.',
    fixes: [
      {
        label: 'Keep only the newest file',
        detail: 'Look through the mods for two versions of one mod, and switch the older one off.',
        action: 'mods',
      },
      {
        label: 'Look inside mod collections',
        detail: 'Some mods include others. Don’t install those a second time.',
      },
    ],
    suggestsRemove: true,
  },
  {
    id: 'unmet-dependency',
    confidence: 'high',
    // Stands above `mismatched-version` because both look for “requires”. A line such as “requires
    // fabricloader, which is missing” matches both, and here the player is told to install what is
    // missing rather than to replace the mod.
    test: ({ text }) =>
      /missing or unsupported mandatory dependenc|requires any version of|requires .* which is missing|Unmet dependency|NoClassDefFoundError: [\w/]+\/(?:net\/fabricmc|me\/shedaniel|dev\/architectury)|fabricloader.*Could not find required mod|Mod .* requires .*, which is not installed/i.test(
        text,
      ),
    title: 'A mod needs another mod',
    cause: 'A mod can’t work without another one, which is missing or has the wrong version.',
    fixes: [
      {
        label: 'Install what it asks for',
        detail:
          'If the catalogue has no release that fits, get the file from the mod’s own page and drop it onto the Mods page.',
        action: 'catalogue',
        find: 'missing',
      },
      { label: 'Switch off the mod that asks for it', detail: 'The game then starts without both.' },
    ],
    suggestsRemove: true,
  },
  {
    id: 'mismatched-version',
    confidence: 'medium',
    // These messages don't reliably say which side is wrong, so the cause lists the loader, the
    // game and a second mod. The words “requires version” get here only if the rule above found
    // nothing missing.
    test: ({ text }) =>
      /neoforge.*forge|forge.*neoforge|requires fabricloader|Incompatible mod set|requires version|mod is for (?:fabric|forge|neoforge|quilt)|ModResolutionException|found the wrong version|incompatible with (?:this )?version/i.test(
        text,
      ),
    title: 'A mod is made for something else',
    cause:
      'A mod belongs to another mod loader, or to another version of the game, the loader or a second mod.',
    fixes: [RIGHT_RELEASE, { label: 'Switch the mod off', detail: 'The game then starts without it.' }],
    suggestsRemove: true,
  },
  {
    id: 'graphics-driver',
    confidence: 'low',
    // A mere mention is enough, even in a log where the graphics work, hence the low confidence
    // and the careful title. Each word added here also takes logs away from all rules below. The
    // last two are the beginnings of driver file names on Windows, which turn up when Java itself
    // crashes inside the driver.
    test: ({ text }) =>
      /GLFW error|Failed to create (?:a )?window|Pixel format not accelerated|OpenGL|WGL|glfwInit failed|Failed to initialize graphics|X Error of failed request|libGL|nvoglv|atio6axx/i.test(
        text,
      ),
    title: 'Possibly the graphics driver',
    cause:
      'The log mentions graphics. If the window never opened, went black or froze, it’s probably the driver.',
    fixes: [
      {
        label: 'Update the graphics driver',
        detail: 'Get it from the maker of your graphics card, then restart the computer.',
      },
      {
        label: 'Close overlays',
        detail: 'Screen recorders, FPS counters and chat overlays can get in the game’s way.',
      },
      {
        label: 'Use the faster graphics card',
        detail: 'On laptops the system settings say which card Java uses.',
      },
      {
        label: 'Switch shaders off',
        detail: 'They’re harder on the driver than the game itself.',
        if: 'mods',
      },
    ],
    suggestsRemove: false,
  },
  {
    id: 'stale-method',
    confidence: 'medium',
    // Java throws these when code was compiled against another version of a class. The first three
    // are subclasses of the last, but a log only prints the name of the class thrown, so each has
    // to be listed. NoSuchMethodException, which comes from reflection, doesn't match.
    test: ({ text }) =>
      /java\.lang\.NoSuchMethodError|java\.lang\.NoSuchFieldError|java\.lang\.AbstractMethodError|java\.lang\.IncompatibleClassChangeError/i.test(
        text,
      ),
    title: 'Two mods don’t fit together',
    cause: 'A mod called something that another mod, or the game, no longer has in this version.',
    fixes: [
      {
        label: 'Update both mods',
        detail: 'Install their newest releases from the catalogue, without removing the old ones first.',
        action: 'mods',
      },
      {
        label: 'Go back to the earlier release',
        detail:
          'If the crash began after an update, drop the release before it onto the Mods page, and switch the newer one off.',
      },
    ],
    suggestsRemove: true,
  },
  {
    id: 'mod-load-error',
    confidence: 'medium',
    // The first pattern is wide: a loader's name with “Exception” or “Error” anywhere after it on
    // the line. That is why the rules for mixins, duplicates, dependencies and versions come
    // first, as they can say more.
    test: ({ text }) =>
      /(?:Fabric|Forge|NeoForge).*(?:Exception|Error)|ModInitializer.*threw|Error while loading mod|mod construction failed|net\.minecraftforge\.fml\.loading\.|\bFML\b.*exception/i.test(
        text,
      ),
    title: 'A mod failed to load',
    cause: 'The mod loader ran into an error while starting the mods.',
    fixes: [
      {
        label: 'Update or switch off the mod',
        detail: 'Begin with the first one named here. If none is, begin with the one you added last.',
        action: 'mods',
      },
      {
        label: 'Reset its settings',
        detail:
          'Move its file out of the folder “config”, which is next to the mods folder. The mod creates a new one.',
      },
    ],
    suggestsRemove: true,
  },
  {
    id: 'optifine-conflict',
    confidence: 'medium',
    // Two separate tests, so the names may stand in any order and on lines far apart. OptiFine by
    // itself doesn't match: the log also has to contain one of the other names or the word
    // “shader”.
    test: ({ text }) =>
      /optifine/i.test(text) && /sodium|rubidium|embeddium|iris|oculus|optifabric|shader/i.test(text),
    title: 'OptiFine clashes with another mod',
    cause: 'OptiFine and other mods for graphics or shaders change the same parts of the game.',
    fixes: [
      { label: 'Choose one of them', detail: 'Switch off OptiFine, or the other graphics mods.' },
      {
        label: 'Replace OptiFine',
        detail: 'Sodium and Iris do the same work and get along with other mods.',
      },
    ],
    suggestsRemove: true,
  },
  {
    id: 'broken-registry-remap',
    confidence: 'medium',
    // The backup matters because a world opened without a mod can lose the blocks and items that
    // came from it.
    test: ({ text }) =>
      /Registry remapping|Failed to remap|remapping failed|InvalidRegistryObjectException|Registry Object not present|failed to populate registry/i.test(
        text,
      ),
    title: 'Blocks or items could not be matched',
    cause:
      'The world or the server knows things that the installed mods no longer provide, or the other way round.',
    fixes: [
      {
        label: 'Put back the mods of that world',
        detail: 'Compare the mods with those you last played it with.',
      },
      { label: 'Open a copy of the world', detail: 'Make a backup before you load it with other mods.' },
    ],
    suggestsRemove: true,
  },
  {
    id: 'file-locked',
    confidence: 'medium',
    // Covers Java's own errors as well as the wording of Windows and of Unix systems. A file that
    // is simply missing doesn't match, since Java reports it as NoSuchFileException.
    test: ({ text }) =>
      /AccessDeniedException|FileSystemException|being used by another process|The process cannot access the file|Permission denied|EBUSY/i.test(
        text,
      ),
    title: 'A file could not be opened',
    cause: 'Another program is using one of the game’s files, or the game isn’t allowed to open it.',
    fixes: [
      {
        label: 'Close any game still running',
        detail: 'If you can’t see its window, restart the computer.',
      },
      {
        label: 'Keep other programs away from the game folder',
        detail: 'Move it out of synchronised folders, and let your virus scanner leave it out.',
      },
      {
        label: 'Check who owns the folder',
        detail: 'Your user account has to be allowed to write to the game folder.',
      },
    ],
    suggestsRemove: false,
  },
  {
    id: 'lost-connection',
    confidence: 'low',
    // Any download can time out or be reset, not only the link to a server, so the confidence is
    // low and errors that point to mods are tested first.
    test: ({ text }) =>
      /Internal Exception: java\.io\.IOException|Connection reset|Ticking memory connection|Disconnected: Server closed|Read timed out/i.test(
        text,
      ),
    title: 'The connection to the server was lost',
    cause:
      'The server closed the connection or stopped answering. Your mods have most likely nothing to do with it.',
    fixes: [
      { label: 'Join again', detail: 'The server may have just restarted.' },
      { label: 'Check your network', detail: 'Try a cable in place of Wi-Fi, and switch off a VPN.' },
    ],
    suggestsRemove: false,
  },
  {
    id: 'shader-error',
    confidence: 'medium',
    // Gets only what the rules above leave: a log that mentions OpenGL goes to `graphics-driver`,
    // and one with OptiFine and a shader to `optifine-conflict`.
    test: ({ text }) =>
      /shader(?:pack)?.*(?:error|failed|invalid)|Failed to compile shader|Iris.*Exception|Oculus.*Exception/i.test(
        text,
      ),
    title: 'A shader failed',
    cause: 'The shader pack doesn’t work with this graphics card or this version of the shader mod.',
    fixes: [
      { label: 'Switch the shader pack off', detail: 'If the game then runs, try another pack.' },
      { label: 'Update the shader mod and the pack', detail: 'The two have to match.' },
    ],
    suggestsRemove: false,
  },
  {
    id: 'jvm-start-failure',
    confidence: 'high',
    // “Class file version” is how Java says that code was built for a newer one: Java 17 reads
    // versions up to 61, and code for Java 21 has 65. The conditions of the first and last cure
    // complement each other: players with their own Java are told to let the launcher choose, the
    // others to check the files.
    test: ({ text }) =>
      /Unrecognized VM option|Could not create the Java Virtual Machine|Error: Could not find or load main class|Unsupported class file major version|class file version/i.test(
        text,
      ),
    title: 'Java could not start the game',
    cause: 'This Java is damaged, too old or too new for the game, or it doesn’t accept one of its options.',
    fixes: [LAUNCHERS_JAVA, CLEAR_OPTIONS, { ...CHECK_FILES, if: 'launchers-java' }],
    suggestsRemove: false,
  },
  {
    id: 'tick-loop-entity',
    confidence: 'medium',
    // These words say where the game crashed, not why, so the rules that know the error come
    // first. A NoSuchMethodError thrown while an entity ticks gets the verdict `stale-method`.
    test: ({ text }) =>
      /Ticking (?:Entity|BlockEntity|Player)|Exception ticking|Crash in (?:server|client) tick loop/i.test(
        text,
      ),
    title: 'Something in the world crashed the game',
    cause:
      'A creature, a block or a player in the world crashed the game. It will happen again in the same place.',
    fixes: [
      {
        label: 'Switch off the mod it comes from',
        detail: 'Copy the world first: it loses the blocks and items from this mod.',
        if: 'mods',
      },
      EARLIER_COPY,
    ],
    suggestsRemove: true,
  },
  {
    id: 'uncaught-exception',
    confidence: 'low',
    // Has to stay last: it ignores the text and takes any log with at least one exception, so a
    // rule below it would hardly ever get a turn. Without exceptions it doesn't match either, and
    // `RULES` gives no verdict.
    test: ({ exceptions }) => exceptions.length > 0,
    title: 'There’s an error in the log',
    cause: 'It isn’t a kind of crash we know.',
    fixes: [
      {
        label: 'Undo your last change',
        detail: 'Switch off the mods you added or updated since the game last ran well.',
        if: 'mods',
      },
      FIND_MOD,
      WITHOUT_SERVER_MODS,
      { ...CHECK_FILES, if: 'no-mods' },
    ],
    suggestsRemove: true,
  },
]

/** Kinds of crash that `recognise.ts` knows by their errors. They have no words in common to test for. */
export const KNOWN_BY_ERROR: readonly CrashRule[] = [
  {
    id: 'full-disk',
    confidence: 'medium',
    // Running this list like `RULES` finds nothing. The function is there because the type asks
    // for one, and so the verdict can be used like any other.
    test: () => false,
    title: 'The game couldn’t save a file',
    cause: 'The disk is full, or the drive with the game is gone.',
    fixes: [
      { label: 'Make room on the disk', detail: 'Empty the bin, then delete what you no longer need.' },
      { label: 'Check the drive', detail: 'If the game is on another drive, connect it again.' },
    ],
    suggestsRemove: false,
    isOutside: true,
  },
  {
    id: 'failing-disk',
    confidence: 'medium',
    // Here reading failed, while with `full-disk` it was writing. Saving the worlds comes before
    // the check, because a faulty drive can get worse at any time.
    test: () => false,
    title: 'The disk didn’t give back a file',
    cause: 'The drive with the game has a fault, or it was unplugged.',
    fixes: [
      {
        label: 'Copy your worlds to another drive',
        detail: 'Do it now: they’re in “saves” in the game’s folder.',
      },
      { label: 'Check the drive', detail: 'Let your system look for faults on it before you play on.' },
    ],
    suggestsRemove: false,
    isOutside: true,
  },
  {
    id: 'broken-world',
    confidence: 'medium',
    // The game keeps the previous “level.dat” as “level.dat_old”. The damaged file has to be
    // renamed first, or its name isn't free for the old one. This only helps if “level.dat” is the
    // damaged file; for others there is the earlier copy.
    test: () => false,
    title: 'A world couldn’t be read',
    cause: 'One of its files is damaged. That can happen after a power cut or with a full disk.',
    fixes: [
      {
        label: 'Use the game’s own copy',
        detail:
          'Copy the world’s folder in “saves” first. Then rename “level.dat” in it to “level.dat_broken”, and “level.dat_old” to “level.dat”.',
      },
      EARLIER_COPY,
    ],
    suggestsRemove: false,
    isOutside: true,
  },
  {
    id: 'port-in-use',
    confidence: 'high',
    // The suggested range keeps clear of the ports below 1024, which systems reserve, and of the
    // upper limit of 65535.
    test: () => false,
    title: 'Another program uses the game’s port',
    cause:
      'The game, or a mod that opens a map or voice chat to others, wanted a network port that is already taken.',
    fixes: [
      {
        label: 'Close other games and servers',
        detail: 'A game that has lost its window counts, too. If you can’t find it, restart the computer.',
      },
      {
        label: 'Give the mod another port',
        detail:
          'It’s in the mod’s file in the folder “config”, which is next to the mods folder. Any number from 20000 to 60000 will do.',
        if: 'mods',
      },
    ],
    suggestsRemove: false,
  },
  {
    id: 'unreadable-path',
    confidence: 'high',
    // The letters a to z exist in every common system encoding, while others may have no
    // counterpart in the one Java uses for file names. Renaming comes first because the system
    // setting affects other programs too.
    test: () => false,
    title: 'The game can’t read the name of a folder or file',
    cause: 'The name has letters that Java doesn’t know on this computer.',
    fixes: [
      {
        label: 'Rename what the error names',
        detail: 'For a mod, a pack or a world, use only the letters a to z.',
      },
      {
        label: 'Let the system know all letters',
        detail:
          'On Windows, open “Region” in the control panel, then Administrative › Change system locale. Switch on Unicode UTF-8 there, and restart the computer.',
      },
    ],
    suggestsRemove: false,
    isOutside: true,
  },
  {
    id: 'blocked-library',
    confidence: 'medium',
    // Each cure answers a part of the cause: a Java for the wrong processor, a missing or damaged
    // file, a blocked one. If the antivirus program took the file, a fresh download may disappear
    // again until the launcher is allowed there.
    test: () => false,
    title: 'Part of the game couldn’t be loaded',
    cause: 'A file that the game needs is missing, damaged, blocked or made for another kind of processor.',
    fixes: [
      LAUNCHERS_JAVA,
      CHECK_FILES,
      {
        label: 'Ask your antivirus program',
        detail: 'If it has locked one of the game’s files away, allow the launcher there.',
      },
    ],
    suggestsRemove: false,
  },
]
