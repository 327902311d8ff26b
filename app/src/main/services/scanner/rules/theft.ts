/** Places where accounts are stored, and ways to act on the computer. */

import { type CallMatcher, outermost } from '../bytecode/code-index.js'
import { KEY_MEMBER, SESSION_CLASS, TELLING_NAME, TELLING_NAMES } from '../facts/session.js'
import { IN_PIECES } from '../texts/search.js'
import type { RuleContext } from './context.js'
import {
  DEFINE,
  dotted,
  faint,
  harmful,
  LOAD_JAR,
  place,
  START,
  shortCall,
  sure,
  UNEXPLAINED,
} from './evidence.js'
import {
  avoidsPlainCalls,
  classesWithLookups,
  hidesLookups,
  isPowerful,
  locksTexts,
  spellsLookups,
} from './hiding.js'
import type { RuleAnswer, RuleEvidence, ScanRule } from './rule.js'
import {
  chatPasswords,
  codeInPictures,
  destroyedFiles,
  fetchedPrograms,
  hostOf,
  infections,
  isSentAway,
  leaksIn,
  linesOf,
  packedPrograms,
  sendsLogins,
  unlockedCode,
  unnamedPrograms,
} from './trails.js'

/** Any use of the classes that start other programs. */
const PROCESS_API: CallMatcher = { ownerRe: /^java\/lang\/(Runtime|ProcessBuilder|Process)$/ }

/** Commands for the system's own interpreters, or for tools that download and run code. */
const SHELL_COMMAND =
  /(?:^|[^\w])(?:cmd(?:\.exe)?\s*\/c|powershell(?:\.exe)?|pwsh|bash|sh\s+-c|\/bin\/sh|\/bin\/bash|wscript|cscript|rundll32|regsvr32|mshta|certutil|bitsadmin|curl\s+-|wget\s)/i

/** Commands that only make sense for an attack: these download a program … */
const FETCHING_ORDER =
  /\b(?:powershell|pwsh)\b.{0,120}?(?:\b(?:iwr|irm|iex)\b|Invoke-|Download(?:String|File))|certutil.{0,40}?-urlcache|bitsadmin.{0,20}?\/transfer|mshta.{0,10}?https?:|(?:curl|wget)\s.{0,60}?https?:.{0,120}?(?:\|\s*(?:ba)?sh|&&|;)/gi
/** … and these run hidden, start with the computer or mine cryptocurrency. */
const HARMFUL_ORDER =
  /\b(?:powershell|pwsh)(?:\.exe)?\b.{0,80}?(?:-e(?:nc|c|ncodedcommand)?\b|-w(?:indowstyle)?\s*h|-nop\b)|certutil.{0,40}?-decode|mshta.{0,10}?(?:vbscript|javascript)|regsvr32.{0,20}?\/i:|schtasks.{0,10}?\/create|reg(?:\.exe)?\s*add\s*"?HK.{0,80}?CurrentVersion[\\/]Run|\b(?:Add|Set)-MpPreference|stratum\+(?:tcp|ssl):/gi

/** Parts of Java. A mod only puts their names together from pieces to keep them from being found. */
const PART_OF_JAVA =
  /java\.(?:lang\.(?:Runtime(?!Ex|Per)|ProcessBuilder)|net\.(?:URL|HttpURLConnection|Socket|http)|nio\.file\.Files|io\.File|awt\.(?:Toolkit|Robot|datatransfer|image))/g

/**
 * Both patterns come from the facts about sessions, like the names that `sessionKey` searches for
 * in texts. A new game version is therefore added there and not here.
 */
const SESSION_KEY: CallMatcher = { ownerRe: SESSION_CLASS, nameRe: KEY_MEMBER }

/** Calls that need the name of a file, or of a part of the program. */
const USES_NAMES: CallMatcher = {
  ownerRe:
    /^java\/(?:io\/(?:File\w*|RandomAccessFile)|nio\/file\/(?:Files|Paths?)|lang\/Class|sql\/DriverManager)$/,
  nameRe:
    /^(?:<init>|get|of|resolve|walk\w*|read\w*|copy|newInputStream|forName|get(?:Declared)?(?:Method|Field)|getConnection)$/,
}
/**
 * Compared with whole literals: a class must contain exactly `Chrome`, as it does when it joins a
 * path from parts. Complete paths are found by the patterns for folders instead.
 */
const BROWSERS = ['Chrome', 'Edge', 'Brave-Browser', 'Vivaldi', 'Chromium', 'Opera Stable']

/**
 * Many of these tests hold several answers, strongest first, and return at the first that applies.
 * Moving one of them changes what is reported. Fields after a spread replace those in it, so their
 * order matters too.
 */
export const THEFT_RULES: readonly ScanRule[] = [
  {
    id: 'launcher-accounts',
    name: 'Looks for your Minecraft account',
    category: 'theft',
    severity: 'critical',
    confidence: 'medium',
    kind: 'suspicious',
    why: 'With the key of your session, anyone can play as you until you sign in again.',
    takes: 'your Microsoft password',
    test: context => {
      // `leaksIn` covers everything that belongs to the player, and `remote-control-pairs` reports
      // all of it. Here only the account counts.
      const sent = leaksIn(context).filter(({ what }) => what === 'account')
      if (sent.length > 0) return sure(sent.map(({ line }) => line))
      // `sessionKey` must give null when it finds nothing. An empty list would end the search
      // before the files are looked at.
      return sessionKey(context) ?? accountFiles(context)
    },
  },
  {
    id: 'chat-passwords',
    name: 'Sends away what you type into the chat',
    category: 'theft',
    severity: 'critical',
    confidence: 'high',
    kind: 'suspicious',
    // A mod that translates the chat could do the same, but warnings about a single finding are easily missed.
    points: UNEXPLAINED,
    why: 'Some servers ask you to type a password there, and this mod knows the commands for it.',
    test: chatPasswords,
  },
  {
    id: 'browser-credentials',
    name: 'Knows where browsers keep passwords',
    category: 'theft',
    severity: 'critical',
    confidence: 'medium',
    kind: 'suspicious',
    why: 'These files hold your passwords and logins for every website. No mod needs them.',
    takes: 'the passwords that your browser has saved',
    test: context => {
      const { marks, analysedClasses } = context
      // Both texts must be in the same class. `User Data` in one class and `Chrome` in another
      // don't show that a path is put together.
      const builders = analysedClasses.filter(
        ({ literals }) => literals.includes('User Data') && BROWSERS.some(name => literals.includes(name)),
      )
      // Such a class must also be near code that opens files or looks up names. Otherwise the test
      // goes on with the complete paths below.
      if (builders.length > 0 && !isOnlyNamed(context, ['User Data'])) {
        return sure(
          builders.map(({ name }) => `${dotted(name ?? '')} puts together the path to saved logins`),
        )
      }
      const stores = marks(
        /(?:Login Data|cookies\.sqlite|Network[\\/]Cookies|Local State|Web Data|key[34]\.db|logins\.json|places\.sqlite)/g,
      )
      const folders = marks(
        /[\\/](?:Google[\\/]Chrome|Microsoft[\\/]Edge|Mozilla[\\/]Firefox|BraveSoftware[\\/]Brave|Opera Software|Vivaldi|Chromium)[\\/](?:User Data)?/g,
      )
      // File names are preferred as evidence, because they say more than the folder around them.
      // The folders still count further down, even if they aren't shown.
      const evidence = stores ?? folders
      if (!evidence) return null
      // `Local State`, `Web Data` and a folder without `User Data` don't pass. A mod that only
      // knows `/Google/Chrome/` may just want to start the browser.
      const isTelling = evidence.some(path => /Login Data|Cookies|\.sqlite|\.db|logins|User Data/.test(path))
      if (!isTelling) return faint(evidence, 'Knows where browsers are', 'It may open web pages there.')
      if (isOnlyNamed(context, evidence)) return listed(evidence)
      // `Login Data` alone stays at the rule's medium confidence. With a second file, a browser
      // folder or a sign that logins are sent, the answer becomes sure.
      return evidence.length > 1 || (stores && folders) || sendsLogins(context) ? sure(evidence) : evidence
    },
  },
  {
    id: 'discord-token-store',
    name: 'Knows where Discord keeps your account',
    category: 'theft',
    severity: 'critical',
    confidence: 'low',
    kind: 'suspicious',
    why: 'The key of your Discord account is stored there. With it, anyone can write to your friends as you.',
    takes: 'your Discord password',
    test: context => {
      const evidence = context.marks(
        /discord[\\/]?(?:Local Storage|leveldb|Cache)|discord[\\/]settings\.json|Local Storage[\\/]?leveldb|discordptb|discordcanary|discord_desktop_core/gi,
      )
      if (!evidence) return null
      if (isOnlyNamed(context, evidence)) return listed(evidence)
      // One more search, for the word anywhere in the mod. `Local Storage/leveldb` doesn't say
      // whose folder it is, so it only counts as Discord's if Discord is mentioned somewhere.
      const isDiscord = [...evidence, ...(context.marks(/\bdiscord/i, 1) ?? [])].some(text =>
        /discord/i.test(text),
      )
      // The other texts are needed in the first answer below and nowhere else. The one pattern
      // without `discord` in it contains `storage`, so it always ends up there.
      const own = isDiscord ? {} : OTHER_STORES
      // A cache, the settings file or the name of a test version doesn't hold the key. Those keep
      // the rule's low confidence.
      return evidence.some(path => /storage|leveldb|desktop_core/i.test(path))
        ? { ...sure(evidence), ...own }
        : evidence
    },
  },
  {
    id: 'crypto-wallets',
    name: 'Knows where cryptocurrency is kept',
    category: 'theft',
    severity: 'high',
    confidence: 'medium',
    kind: 'suspicious',
    why: 'With a copy of these files, anyone can empty your wallet.',
    takes: 'your crypto wallets',
    test: context => {
      const evidence = context.marks(
        /wallet\.dat\b|Exodus[\\/]|Electrum[\\/]|MetaMask|keystore[\\/]|\bUTC--|wallet[\\/]keys|coinomi|atomic[\\/]Local Storage/gi,
      )
      // Only if every match is a `keystore`. One `wallet.dat` beside it leads on to the stronger
      // answers. Null passes this line too, because the optional call gives undefined, and is
      // caught by the next one.
      if (evidence?.every(text => /^keystore/i.test(text)))
        return faint(evidence, 'Mentions a store for keys', 'Safe connections need one.')
      if (!evidence) return null
      if (isOnlyNamed(context, evidence)) return listed(evidence)
      // Asked before the number of matches, so that a single wallet file is critical when logins
      // are sent. Otherwise two matches make the answer sure, and the severity stays high.
      if (sendsLogins(context)) return { ...sure(evidence), severity: 'critical' }
      return evidence.length > 1 ? sure(evidence) : evidence
    },
  },
  {
    id: 'messenger-sessions',
    name: 'Knows where messengers keep your account',
    category: 'theft',
    severity: 'high',
    confidence: 'medium',
    kind: 'suspicious',
    why: 'With these files, anyone can read your messages and write as you.',
    test: ({ marks }) => {
      const evidence = marks(/[\\/]tdata\b|Telegram Desktop|Signal[\\/]|WhatsApp|\.session\b/g, 4)
      // Only Telegram's folder or name keeps the rule's severity. `Signal/`, `WhatsApp` and
      // `.session` are too common in other meanings. Null is passed on as it is.
      return (
        evidence &&
        (evidence.some(text => /tdata|Telegram/.test(text))
          ? evidence
          : faint(evidence, 'Mentions words that are also names of messengers', 'It may share links there.'))
      )
    },
  },
  {
    id: 'game-platform-sessions',
    name: 'Knows where Steam keeps your account',
    category: 'theft',
    severity: 'high',
    confidence: 'medium',
    kind: 'suspicious',
    why: 'With these files, anyone can sign in to your games.',
    takes: 'your Steam password',
    test: context => {
      const evidence = context.marks(
        /ssfn\d*|loginusers\.vdf|sentry[\\/]|TeamSpeak|ts3client|config\.ini[\\/]TeamSpeak/gi,
        4,
      )
      // The search also accepts `ssfn` without digits, but this check wants at least one, as in
      // `ssfn123`, or the list of users. If the mod also sends logins, the finding becomes
      // critical.
      return (
        evidence &&
        (evidence.some(text => /ssfn\d|loginusers/i.test(text))
          ? sendsLogins(context)
            ? { ...sure(evidence), severity: 'critical' }
            : evidence
          : faint(evidence, 'Mentions Steam or TeamSpeak', 'It may work together with them.'))
      )
    },
  },
  {
    id: 'screen-capture',
    name: 'Can take pictures of your screen',
    category: 'capability',
    severity: 'medium',
    confidence: 'medium',
    kind: 'suspicious',
    why: 'A screenshot mod only needs the game’s picture. This one can see all your windows.',
    test: context => {
      const { calls, flows } = context
      const sent = linesOf(flows('screen', 'out'), 'sends something out')
      // A followed path from the screen to the outside settles it. `severity` comes after the
      // spread to make sure that it is critical.
      if (sent.length > 0) return { ...harmful(sent), severity: 'critical' }
      const evidence = [
        ...calls({ ownerRe: /^java\/awt\/(?:Robot|GraphicsEnvironment)$/, library: true }, 3).map(
          call => `${place(call)} uses ${shortCall(call)}`,
        ),
        ...calls({ ownerRe: /^javax\/imageio\/ImageIO$/, nameRe: /^write$/ }, 2).map(
          call => `${place(call)} saves pictures`,
        ),
      ]
      // Only the call that takes the picture decides. Asking for the size of the screen or saving
      // an image adds evidence above, but without this call the answer is faint.
      return calls({ ownerRe: /^java\/awt\/Robot$/, nameRe: /ScreenCapture$/, library: true }, 1).length > 0
        ? evidence
        : faint(
            evidence,
            'Works with pictures or screens',
            'It asks how large your screen is, or saves a picture.',
          )
    },
  },
  {
    id: 'webcam-microphone',
    name: 'Can use your camera or microphone',
    category: 'capability',
    severity: 'medium',
    confidence: 'low',
    kind: 'suspicious',
    why: 'Voice chat mods need the microphone. Other mods don’t.',
    test: ({ strings, pools }) => {
      const pattern =
        /\bWebcam\b|\bCaptureDevice\b|\bcom[./]github[./]sarxos\b|TargetDataLine|AudioSystem[\\/]getLine/gi
      // `pools` is only asked if no text matches. The pattern allows dots and slashes, because
      // class names are written with dots in texts and with slashes in class files.
      return strings(pattern, 4) ?? pools(pattern, 4)
    },
  },
  {
    id: 'sound-upload',
    name: 'Sends out what your microphone hears',
    category: 'theft',
    severity: 'critical',
    confidence: 'high',
    kind: 'suspicious',
    // Some mods have speech turned into text by a website.
    points: UNEXPLAINED,
    why: 'It goes to an address of the mod’s author. Voice chat goes to the server you play on.',
    // A flow without a host of its own is dropped. That leaves out voice chat, whose server is the
    // one the player has joined.
    test: ({ flows }) =>
      linesOf(
        flows('microphone', 'out').filter(({ to }) => hostOf(to) !== ''),
        'sends something out',
      ),
  },
  {
    id: 'process-execution',
    name: 'Can start other programs',
    category: 'capability',
    severity: 'medium',
    confidence: 'low',
    kind: 'suspicious',
    cap: 'capability',
    why: 'A program that a mod starts can do anything you can do on this computer.',
    test: ({ calls, hidden }) => {
      // The end of the pattern keeps out `RuntimeException` and `RuntimePermission`, which start
      // nothing. A name that had to be put together from pieces is worse than an open call, so it
      // is checked first.
      const spelled = hidden(/java\.lang\.(?:ProcessBuilder|Runtime(?!Ex|Per))/g, 2)
      if (spelled) return { ...harmful(spelled), severity: 'critical' }
      const starts = calls(START, 4)
      // Real starts push out the weaker evidence. Only if there are none are other uses of these
      // classes listed, such as `Runtime.availableProcessors`, and the answer below is then faint.
      const evidence = (starts.length > 0 ? starts : calls(PROCESS_API, 4)).map(
        call => `${place(call)} calls ${dotted(call.owner)}.${call.name}${call.descriptor}`,
      )
      return starts.length > 0
        ? evidence
        : faint(
            evidence,
            'Asks about memory and processors',
            'This goes through the part of Java that also starts programs.',
          )
    },
  },
  {
    id: 'shell-commands',
    name: 'Runs system commands',
    category: 'capability',
    severity: 'critical',
    confidence: 'low',
    kind: 'suspicious',
    why: 'Such commands can download programs, change settings and delete files.',
    test: ({ strings, marks, calls }) => {
      // These commands say enough by themselves. It isn't checked whether the mod can start
      // programs, since the command may be passed on by other means.
      const orders = marks([FETCHING_ORDER, HARMFUL_ORDER], 4)
      if (orders) return harmful(orders)
      const evidence = strings(SHELL_COMMAND, 4)
      // The match can include the character before the command, so one such character is allowed.
      // Without any match this is true, and the faint answer below gets an empty list.
      const isWord = evidence?.every(text => /^\W?(?:bash|rundll32)$/i.test(text)) ?? true
      // Commands in a text need code that can run them. Without a call that starts a program, even
      // `cmd /c` remains a mention.
      if (isWord || calls({ ...START, library: true }, 1).length === 0)
        return faint(
          evidence ?? [],
          'Mentions words that are also commands',
          'A “bash” is also a blow with a shield, and “rundll32” can open a web page.',
        )
      // One step below the rule's own severity, because ordinary commands also have honest uses.
      // `evidence` can't be null here any more: that case has already returned.
      return { evidence: evidence ?? [], severity: 'high' }
    },
  },
  {
    id: 'download-and-execute',
    name: 'Downloads programs and runs them',
    category: 'capability',
    severity: 'critical',
    confidence: 'low',
    kind: 'suspicious',
    cap: 'capability',
    why: 'What it downloads can change every day, so no scan can check it beforehand.',
    test: context => {
      // `shell-commands` uses the same pattern, so one such command shows up in both findings.
      const orders = context.marks(FETCHING_ORDER, 3)
      if (orders) return harmful(orders)
      const packed = packedPrograms(context)
      if (packed.length > 0) return harmful(packed)
      const programs = [...fetchedPrograms(context, 'start'), ...fetchedPrograms(context, 'code')]
      // Goes from the highest confidence to the lowest and stops at the first level that has
      // evidence. One program at high confidence hides those at medium and low, so that weak
      // evidence never waters down a strong finding.
      for (const confidence of ['high', 'medium', 'low'] as const) {
        const found = programs.filter(program => program.confidence === confidence)
        const evidence = found.map(({ line }) => line)
        if (evidence.length === 0) continue
        // Only a level that consists of libraries gets the milder texts. At low confidence the
        // severity drops to low as well; at medium it stays critical. At high confidence,
        // libraries are treated like programs.
        if (confidence !== 'high' && found.every(({ kind }) => kind === 'library'))
          return {
            evidence,
            confidence,
            severity: confidence === 'low' ? 'low' : 'critical',
            ...FETCHES_LIBRARY,
          }
        if (confidence === 'low') return { evidence, confidence, ...UPDATES }
        if (confidence === 'medium') return { evidence, confidence }
        // From here on, the confidence is high. A single program that is no update is enough to
        // leave this answer.
        if (found.every(({ kind }) => kind === 'update')) return updating(evidence)
        // The texts about orders are only used if every program is one. One order and one ordinary
        // program give the harmful answer under the rule's own name.
        const isTold = found.every(({ kind }) => kind === 'order')
        return { ...harmful(evidence), ...(isTold ? ORDERS : {}) }
      }
      // Reached when no fetched program was found at any level. The list may be empty.
      return { evidence: unnamedPrograms(context), confidence: 'medium' }
    },
  },
  {
    id: 'write-and-execute',
    name: 'Writes a program and starts it',
    category: 'capability',
    severity: 'critical',
    confidence: 'low',
    kind: 'suspicious',
    cap: 'theft',
    why: 'This is how a mod puts a second, hidden program on your computer.',
    test: context => {
      const { flows } = context
      // A file in the place for programs that start with the computer counts as certain, even if
      // nothing shows where its content comes from.
      const lasting = linesOf(flows('startup', 'file'), 'puts a file there')
      const fetched = fetchedPrograms(context, 'start').filter(({ confidence }) => confidence === 'high')
      // Returns the lines of one kind: the empty list makes `flatMap` drop the others. Orders and
      // libraries are never asked for here, so `download-and-execute` alone reports them.
      const linesFor = (wanted: string) => fetched.flatMap(({ kind, line }) => (kind === wanted ? line : []))
      const certain = [...lasting, ...packedPrograms(context), ...linesFor('program')]
      if (certain.length > 0) return harmful(certain)
      const updates = linesFor('update')
      // The spread of `SECOND_PROGRAM` comes last, so that its name and reason replace those of
      // the rule.
      if (updates.length > 0) return { ...updating(updates), ...SECOND_PROGRAM }
      const written = flows('script', 'file').filter(({ isSeen }) => isSeen)
      // Writing and starting only belong together if both concern the same `from`. A mod that
      // writes one script and starts another isn't reported here.
      const started = flows('script', 'start').filter(
        ({ start, isSeen }) => isSeen && written.some(({ start: other }) => other.from === start.from),
      )
      const evidence = linesOf(started, 'starts what was written there')
      // What a mod writes to a list of commands is in its own texts, where it can be read.
      const areLists = started.every(({ start }) => /\.(?:bat|cmd)$/i.test(`${start.from}`))
      // Must come before `areLists` is used: `every` is true for an empty list, and a mod without
      // scripts would otherwise get an answer about restarts.
      if (evidence.length === 0) return null
      // If all started scripts are `.bat` or `.cmd`, the confidence is low. One of another kind,
      // such as `.ps1`, makes it medium for the whole answer.
      return areLists ? { evidence, confidence: 'low', ...RESTARTS } : { evidence, confidence: 'medium' }
    },
  },
  {
    id: 'native-library-load',
    name: 'Uses code made for your system',
    category: 'capability',
    severity: 'low',
    confidence: 'low',
    kind: 'suspicious',
    cap: 'capability',
    why: 'This scanner can’t read such code. Mods for sound and video need it.',
    // The names are matched in full, so other methods of `Runtime`, such as `exec`, are left to
    // `process-execution`.
    test: ({ calls }) =>
      calls({ ownerRe: /^java\/lang\/(?:System|Runtime)$/, nameRe: /^(?:load|loadLibrary)$/ }, 4).map(
        call => `${place(call)} uses ${call.name}`,
      ),
  },
  {
    id: 'runtime-class-definition',
    name: 'Makes code out of data',
    category: 'capability',
    severity: 'high',
    confidence: 'low',
    kind: 'suspicious',
    cap: 'capability',
    why: 'Code that only appears while the game runs can’t be checked beforehand.',
    test: context => {
      const { calls, strings, hidden, disguised } = context
      const spelled = hidden(/java\.net\.URLClassLoader/g, 2) ?? []
      const fetched = fetchedPrograms(context, 'code').filter(({ confidence }) => confidence === 'high')
      // Four signs that have no ordinary explanation: a hidden name of the class loader, code in
      // pictures, code that is unlocked first, and code from the web. One is enough for a critical
      // finding.
      const strange = [
        ...spelled,
        ...codeInPictures(context),
        ...unlockedCode(context),
        ...fetched.map(({ line }) => line),
      ]
      if (strange.length > 0) return { ...harmful(strange), severity: 'critical' }
      const defining = [
        ...calls(
          {
            ownerRe:
              /^java\/net\/URLClassLoader$|^sun\/misc\/Unsafe$|^java\/lang\/instrument\/Instrumentation$/,
            nameRe: /defineClass|addTransformer|retransformClasses|allocateInstance|defineAnonymousClass/,
          },
          3,
        ),
        ...calls(DEFINE, 3),
        ...calls(LOAD_JAR, 3),
      ]
      // Each search above gives up to three calls, but three are kept in all. With the two texts,
      // that makes five lines at most.
      const evidence = [
        ...defining.slice(0, 3).map(call => `${place(call)} calls ${dotted(call.owner)}.${call.name}`),
        ...(strings(/\bdefineClass\b/, 2) ?? []),
      ]
      // Loading classes is common in honest mods. Together with a file in the same jar that is
      // secretly a program, it is treated as the way that file gets started.
      const hasHidden = disguised.some(({ dangerous }) => dangerous)
      return hasHidden ? { ...harmful(evidence), severity: 'critical' } : evidence
    },
  },
  {
    id: 'mod-infection',
    name: 'Puts itself into your other mods',
    category: 'theft',
    severity: 'critical',
    confidence: 'high',
    kind: 'confirmed',
    points: 60,
    why: 'Deleting this file doesn’t help then: every mod that it has changed brings it back.',
    cure: 'delete all your mods and download them again',
    test: infections,
  },
  {
    id: 'file-destruction',
    name: 'Destroys your own files',
    category: 'theft',
    severity: 'critical',
    confidence: 'high',
    kind: 'confirmed',
    points: 60,
    why: 'It goes through your personal folders, and removes or changes whatever it finds there.',
    cure: 'restore your files from a backup',
    test: destroyedFiles,
  },
  {
    id: 'settings-upload',
    name: 'Sends away all settings of your computer',
    category: 'theft',
    severity: 'critical',
    confidence: 'high',
    kind: 'suspicious',
    points: UNEXPLAINED,
    why: 'Keys and passwords of other programs are often among them. Honest mods only ask for single ones.',
    // Both conditions are needed: the flow must be seen from start to end, and its goal must count
    // as sending away.
    test: ({ flows }) =>
      linesOf(
        flows('settings', 'out').filter(flow => flow.isSeen && isSentAway(flow)),
        'sends them out',
      ),
  },
  {
    id: 'jvm-attach-agent',
    name: 'Can take over other Java programs',
    category: 'capability',
    severity: 'critical',
    confidence: 'low',
    kind: 'suspicious',
    why: 'It can change programs while they run, including this launcher. Developer tools do this too.',
    test: ({ strings, pools, calls }) => {
      const attaching = calls({ ownerRe: /^com\/sun\/tools\/attach\//, library: true }, 3).map(
        call => `${place(call)} calls ${shortCall(call)}`,
      )
      // Real calls keep the rule's critical severity. Texts and names alone, which are looked at
      // next, only reach high, because nothing shows that they are used.
      if (attaching.length > 0) return attaching
      const evidence =
        strings(/\bVirtualMachine\b|com\.sun\.tools\.attach|agentmain|loadAgent|attach\(/g, 4) ??
        pools(/com[./]sun[./]tools[./]attach|\bagentmain\b|\bloadAgent\b/g, 4)
      return evidence && { evidence, severity: 'high' }
    },
  },
  {
    id: 'reflective-lookup',
    name: 'Looks up code by its name',
    category: 'capability',
    severity: 'low',
    confidence: 'low',
    kind: 'informational',
    cap: 'capability',
    why: 'Mods do this to work with other mods and game versions.',
    // Five answers, from names of Java that are put together from pieces down to plain lookups.
    // The last is the normal case and keeps the rule's low severity.
    test: context => {
      const { calls, hidden, callsByName } = context
      const spelled = hidden(PART_OF_JAVA, 4) ?? []
      const lookingUp = classesWithLookups(context)
      // It takes both: a class that avoids plain calls, and something powerful among what it calls
      // by name. Avoiding plain calls for harmless methods isn't reported.
      const avoiding = lookingUp
        .filter(record => avoidsPlainCalls(record) && callsByName(record).some(isPowerful))
        .map(({ name }) => `${dotted(name ?? '')} avoids plain calls`)
      // `DETOUR` is added here because `harmful` gets only the evidence. `hiding`, used below,
      // already contains it.
      if (spelled.length > 0) return { ...harmful(spelled), severity: 'critical', ...DETOUR }
      const hiders = lookingUp.filter(hidesLookups)
      // Three names are shown, but the next check asks all classes that hide lookups.
      const locked = hiders.slice(0, 3).map(({ name }) => dotted(name ?? ''))
      // Without locked texts, the names may simply come from a file with settings.
      if (hiders.some(record => locksTexts(record) || spellsLookups(record))) return hiding(locked)
      // `ROUNDABOUT` has to follow the spread, since `hiding` brings its own name and reason. The
      // severity remains high; only the confidence falls to low.
      if (locked.length > 0) return { ...hiding(locked), confidence: 'low', ...ROUNDABOUT }
      // Old programs do this to run with even older versions of Java, and such calls are followed like others.
      if (avoiding.length > 0) return { ...hiding(avoiding.slice(0, 4)), confidence: 'low', ...ROUNDABOUT }
      const evidence = calls({
        ownerRe: /^java\/lang\/Class$/,
        nameRe: /^(?:forName|getDeclaredMethod|getMethod)$/,
      })
      return evidence.slice(0, 3).map(place)
    },
  },
  {
    id: 'raw-sockets',
    name: 'Opens its own network connections',
    category: 'capability',
    severity: 'low',
    confidence: 'low',
    kind: 'suspicious',
    cap: 'capability',
    why: 'Voice chat and world sharing need them. So does malware that controls your computer from afar.',
    // Web requests through `URL` or `HttpURLConnection` don't match. Only connections that a mod
    // manages itself are listed.
    test: ({ calls }) =>
      calls({
        ownerRe:
          /^java\/(?:net\/(?:Socket|ServerSocket|DatagramSocket|DatagramPacket|MulticastSocket)|nio\/channels\/SocketChannel)$/,
      })
        .slice(0, 4)
        .map(call => `${place(call)} uses ${dotted(call.owner)}`),
  },
]

/**
 * This and the objects below hold only texts for the player. Spreading them into an answer changes
 * how it reads, but never its severity, confidence or kind.
 */
const FETCHES_LIBRARY = {
  name: 'Downloads code made for your system',
  why: 'This scanner can’t read such code. Mods for sound and video fetch theirs like this.',
}
const ORDERS = {
  name: 'Runs what someone else tells it',
  why: 'Whoever is at the other end can do anything on this computer that you can do.',
}
/** Browsers, wallets and other programs are built like Discord, and keep their data in folders of the same name. */
const OTHER_STORES = {
  name: 'Knows where programs keep your logins',
  why: 'Browsers and wallets, for example, keep there what lets you in without a password.',
  takes: 'the passwords that your browser has saved',
}
const SECOND_PROGRAM = {
  name: 'Puts a second program on your computer',
  why: 'Some mods update themselves like this. What that program does isn’t part of this scan.',
}
/**
 * For fetched code at low confidence that isn't made up of libraries alone.
 */
const UPDATES = {
  name: 'Loads parts of itself from the web',
  why: 'Some mods fetch their libraries or updates like this. A scan can’t check those beforehand.',
}
const RESTARTS = {
  name: 'Writes commands and runs them',
  why: 'Some programs restart themselves like this.',
}
/**
 * Goes with low confidence. `DETOUR` is the stricter wording, for classes that also lock or spell
 * out what they look up.
 */
const ROUNDABOUT = {
  name: 'Calls code in a roundabout way',
  why: 'Some programs do this to run with old versions of Java as well. Malware does it to hide what it uses.',
}
const DETOUR = {
  name: 'Hides which code it uses',
  why: 'It calls code in a roundabout way, which only makes sense if you aren’t meant to see it.',
}

/** Some mods update themselves with a second program. Nobody can check it, but that doesn't make it malware. */
function updating(evidence: string[]): RuleEvidence {
  // `kind` stands after the spread to replace whatever `harmful` sets. The rest of the strong
  // answer stays, but without `confirmed` it can't make the mod malware.
  return { ...harmful(evidence), kind: 'suspicious' }
}

/** For lookups that are made to hide what they call. Ordinary ones are common. */
function hiding(evidence: string[]): RuleEvidence {
  return { evidence, severity: 'high', confidence: 'medium', kind: 'suspicious', ...DETOUR }
}

/** Whether nothing near these texts opens a file or looks up code, so that they are only part of a list. */
function isOnlyNamed({ analysedClasses, users, meta }: RuleContext, texts: readonly string[]): boolean {
  // A class holds a text if one of its literals contains it, so `/Google/Chrome/User Data/Default`
  // holds `User Data`. If no class does, the texts count as a mere list only when every class
  // could be read and none of the texts was joined from pieces.
  const holders = analysedClasses.filter(({ literals }) =>
    literals.some(own => texts.some(text => own.includes(text))),
  )
  // Code that can't be read may use what it names.
  if (holders.length === 0) return !meta.unresolvedClasses && !texts.some(text => text.endsWith(IN_PIECES))
  // Asks for the outermost class, because a text and the code that opens the file are often in
  // different inner classes of the same one. One holder with such a call is enough to make the
  // answer no.
  return !holders.some(({ name }) => users(USES_NAMES).has(outermost(name)))
}

/**
 * The answer for texts that `isOnlyNamed` has found to be unused. Its wording fits browsers,
 * Discord, wallets and the launcher alike.
 */
function listed(evidence: string[]): RuleEvidence {
  return faint(evidence, 'Mentions where logins are kept', 'Mods that protect players contain such lists.')
}

function sessionKey(context: RuleContext): RuleAnswer {
  const { calls, pools, marks } = context
  const readers = calls({ ...SESSION_KEY, library: true }, 3).map(call => `${place(call)} reads the key`)
  // Names in the class files are preferred, and texts are searched only without them. More than
  // two names, near code that looks something up, make the answer below sure. Two names stay
  // faint, even together with calls that read the key.
  const names = pools(TELLING_NAMES) ?? marks(TELLING_NAME) ?? []
  const evidence = [...readers, ...names]
  // A mod that tries the names of several loaders wants the key wherever it runs.
  if (names.length > 2 && !isOnlyNamed(context, names)) return sure(evidence)
  return evidence.length > 0
    ? faint(
        evidence,
        'Uses your game session',
        'Servers ask for it, and there’s no sign that it goes anywhere else.',
      )
    : null
}

/**
 * Goes from the file with the accounts to the launcher's other files, and then to words about
 * logins. Each step is weaker than the one before.
 */
function accountFiles(context: RuleContext): RuleAnswer {
  const { marks, flows, textsIn } = context
  const files = marks(
    /launcher_accounts(?:_microsoft_store)?\.json|launcher_profiles(?:\.[\w-]+)?\.json|launcher_custom_skins\.json|minecraft[\\/]launcher[\\/]accounts/g,
  )
  if (files && isOnlyNamed(context, files)) return listed(files)
  // `launcher_accounts.json`, its variant for the Microsoft Store and the folder
  // `launcher/accounts` pass. `launcher_profiles.json` and the file with skins go on to the milder
  // answer below.
  if (files?.some(file => file.includes('accounts'))) {
    // The upload and the name of the file are linked through their outermost class. A mod that
    // sends a log from one class and names the accounts in another keeps the rule's medium
    // confidence.
    const isSent = flows('file', 'out').some(({ start }) =>
      textsIn(outermost(start.className)).some(text => text.includes('launcher_accounts')),
    )
    return isSent ? sure(files) : files
  }
  if (files) {
    return {
      evidence: files,
      severity: 'medium',
      confidence: 'low',
      name: 'Knows the game’s own launcher',
      why: 'Installers add themselves there. Today’s launcher keeps your account in another file.',
    }
  }
  const words = marks(/\baccessToken\b|\brefresh_token\b|\bclientToken\b/g)
  // Null is passed on if no word is found, and the whole rule `launcher-accounts` then has no
  // finding.
  return words && faint(words, 'Mentions a login', 'Every sign-in through a web page uses these words.')
}
