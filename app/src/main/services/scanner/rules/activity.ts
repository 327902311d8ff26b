/** Network, files, input, autostart and hiding. */

import { type CallMatcher, outermost, textsOf } from '../bytecode/code-index.js'
import { CLIPBOARD_WRITES } from '../taint/sources-and-sinks.js'
import type { RuleContext } from './context.js'
import { dotted, faint, harmful, place, shortCall, sure, UNEXPLAINED } from './evidence.js'
import type { RuleEvidence, ScanRule } from './rule.js'
import { codeInPictures, hostOf, huntedFiles, linesOf, unlockedCode, watchedClipboard } from './trails.js'

/**
 * Only owners are given, with no method names, so creating a key counts as much as running the
 * cipher. On its own this proves little, and cipher-base64 asks for decoding as well.
 */
const CIPHER: CallMatcher = { ownerRe: /^javax\/crypto\/(?:Cipher|SecretKeySpec|IvParameterSpec)$/ }
/** Patterns that only make sense to find addresses for cryptocurrency that someone else has copied. */
const MONEY_PATTERN =
  /\[13\]\[a-km-zA-HJ-NP-Z1-9\]|(?<![\w\\])bc1(?=[[(|\\])|0x\[a-fA-F0-9\]|\bT\[A-Za-z1-9\]\{33\}/
/** Such a pattern, or an address itself. Malware that swaps them needs one or both. */
const MONEY_ADDRESS = new RegExp(`${MONEY_PATTERN.source}|\\b0x[0-9a-fA-F]{40}\\b|\\bbc1[a-z0-9]{25,}`, 'g')
/**
 * Written with dots, as a text that looks the class up by name would have it, unlike the slashes
 * in the owners of call matchers. It is compared with whole texts, so a longer text that merely
 * contains it does not count.
 */
const CLIPBOARD_NAME = 'java.awt.datatransfer.Clipboard'

/** Classes that look for addresses for payments, and also put something into the clipboard. */
function swappers({ users, analysedClasses, textsIn }: RuleContext): string[] {
  // The pattern is looked for in each single class, but the clipboard in the whole outermost
  // class, since `users` and `textsIn` go by that name. So a pattern in `a/B$1` and a clipboard
  // write in `a/B$2` still come together. MONEY_PATTERN must stay without the `g` flag: with it,
  // `test` would remember its position and skip the start of the next text.
  return analysedClasses
    .filter(record => textsOf(record).some(text => MONEY_PATTERN.test(text)))
    .map(({ name }) => outermost(name))
    .filter(
      name =>
        CLIPBOARD_WRITES.some(write => users(write).has(name)) || textsIn(name).includes(CLIPBOARD_NAME),
    )
    .map(name => `${dotted(name)} looks for addresses and copies something else`)
}

/**
 * Only clipboard-read spreads this into its result. Severity is left out because that rule is
 * critical already; the confidence goes from medium to high.
 */
const WATCHES = {
  name: 'Sends out what you copy',
  why: 'It looks again and again. What you copied can be a password or a bank account number.',
  confidence: 'high',
  points: UNEXPLAINED,
} satisfies Partial<RuleEvidence>
/**
 * This softens clipboard-read from critical to high, since pasting is something the player does.
 */
const PASTES = {
  name: 'Sends out what you paste',
  why: 'Mods that search the web or share texts do this. Be careful with passwords that you have copied.',
  severity: 'high',
} satisfies Partial<RuleEvidence>
/**
 * The rule that uses this, file-enumeration, is low in severity and confidence by itself, so both
 * have to be given here. `satisfies` checks the fields but keeps 'critical' and 'high' as exact
 * types, which a plain object would widen to string.
 */
const HUNTS = {
  name: 'Looks for files with your secrets',
  why: 'It picks files whose names promise passwords or money, and sends them to a website.',
  severity: 'critical',
  confidence: 'high',
  points: UNEXPLAINED,
} satisfies Partial<RuleEvidence>

/**
 * A test gives plain lines of evidence, evidence with fields of its own such as a name or
 * severity, or null. Where a rule knows several cases, the test tries the grave ones first and
 * returns early, and leaves `faint` with a milder name and reason for traits that harmless mods
 * share. Changing the order of such cases changes what the player is told.
 */
export const ACTIVITY_RULES: readonly ScanRule[] = [
  {
    id: 'url-connection',
    name: 'Reads from the web',
    category: 'capability',
    severity: 'low',
    confidence: 'low',
    kind: 'informational',
    why: 'Mods look for updates this way, and fetch pictures and texts.',
    // Only `send` is tied to the start of the name, which also lets `sendAsync` through. The other
    // names may stand anywhere in a method's name.
    test: ({ calls }) =>
      calls({
        ownerRe: /^java\/net\/(?:HttpURLConnection|URL|URLConnection|http\/HttpClient)$/,
        nameRe: /openConnection|openStream|getInputStream|^send/,
      })
        .slice(0, 3)
        .map(call => `${place(call)} calls ${dotted(call.owner)}.${call.name}`),
  },
  {
    id: 'data-upload',
    name: 'Can send data out',
    category: 'capability',
    severity: 'medium',
    confidence: 'low',
    kind: 'suspicious',
    why: 'Usage statistics and error reports leave this way, and so would anything stolen.',
    // Requests decide the outcome and writes to streams only support them. A jar that writes but
    // makes no request gets the faint result.
    test: ({ calls }) => {
      const requests = calls({
        ownerRe:
          /^java\/net\/(?:HttpURLConnection|URLConnection|http\/HttpRequest\$(?:Builder|BodyPublishers))$/,
        nameRe:
          /setRequestMethod|getOutputStream|^(?:POST|PUT|method)$|^of(?:String|ByteArray|File|InputStream)/,
      })
      // The same calls also write to files and the console.
      const streams = calls({
        ownerRe: /^java\/io\/(?:OutputStream|PrintWriter|BufferedWriter)$/,
        nameRe: /^write$|^print/,
      })
      // Requests come first so that the cut to three keeps them: two requests and five writes
      // leave both requests and one write.
      const evidence = [...requests, ...streams]
        .slice(0, 3)
        .map(call => `${place(call)} calls ${dotted(call.owner)}.${call.name}`)
      return requests.length > 0 ? evidence : faint(evidence, 'Writes data', 'Nearly every program does.')
    },
  },
  {
    id: 'file-enumeration',
    name: 'Looks through folders',
    category: 'capability',
    severity: 'low',
    confidence: 'low',
    kind: 'suspicious',
    why: 'Mods look through their own settings and packs. Thieves look through yours.',
    // The search for hunted files comes first, because any hit there replaces the ordinary finding
    // about listing folders altogether.
    test: context => {
      const hunted = linesOf(huntedFiles(context), 'sends it out')
      // HUNTS has no `evidence` field, so spreading it last cannot overwrite the lines found.
      if (hunted.length > 0) return { evidence: hunted, ...HUNTS }
      return context
        .calls({
          ownerRe: /^java\/(?:io\/File|nio\/file\/Files|nio\/file\/FileSystems)$/,
          nameRe: /^(?:walk|walkFileTree|listFiles|list|find)$/,
        })
        .slice(0, 3)
        .map(call => `${place(call)} uses ${shortCall(call)}`)
    },
  },
  {
    id: 'user-folder-paths',
    name: 'Knows your personal folders',
    category: 'capability',
    severity: 'medium',
    confidence: 'low',
    kind: 'suspicious',
    why: 'Your documents and the data of your programs are there. The game’s own folder does too, on some systems.',
    test: ({ marks }) => {
      // The pattern heeds upper and lower case, and so does the check for `AppData` below. A path
      // such as `\AppData\Roaming` keeps the full finding, while a lone `getenv("APPDATA` or
      // `/home/` becomes faint.
      const evidence = marks(
        /[\\/]AppData[\\/](?:Roaming|Local)|System\.getProperty\(\s*["']user\.home|\/home\/|[\\/]Users[\\/]|getenv\(\s*["']APPDATA/g,
        4,
      )
      // Null passes straight through when nothing was found. One hit with `AppData` is enough to
      // keep all the evidence at the rule's own level.
      return (
        evidence &&
        (evidence.some(text => text.includes('AppData'))
          ? evidence
          : faint(evidence, 'Knows where folders are', 'It may look for the folder of the game.'))
      )
    },
  },
  {
    id: 'archive-writing',
    name: 'Packs or unpacks files',
    category: 'capability',
    severity: 'low',
    confidence: 'low',
    kind: 'suspicious',
    why: 'Common for packs and backups. What is stolen gets packed first as well.',
    // The last alternative has no end mark, so it takes in every package below `archivers`. The
    // line shows only what follows the last slash: `java/util/zip/ZipFile` becomes `ZipFile`.
    test: ({ calls }) =>
      calls({
        ownerRe:
          /^java\/util\/zip\/(?:ZipOutputStream|ZipEntry|ZipFile)$|^java\/util\/jar\/JarOutputStream$|^org\/apache\/commons\/compress\/archivers/,
      })
        .slice(0, 3)
        .map(call => `${place(call)} uses ${call.owner.slice(call.owner.lastIndexOf('/') + 1)}`),
  },
  {
    id: 'clipboard-read',
    name: 'Watches what you copy',
    category: 'capability',
    severity: 'critical',
    confidence: 'medium',
    kind: 'suspicious',
    why: 'What you copied can be a password or a bank account number.',
    // There are four cases from worst to mildest: swapping addresses, watching and sending,
    // pasting and sending, and plain use of the clipboard. The first that fits wins.
    test: context => {
      const { calls, marks, flows } = context
      // One hit is enough here, as only its presence matters. Without any, the flows and classes
      // for swapping are not looked at.
      const isAboutMoney = marks(MONEY_ADDRESS, 1) !== null
      const swaps = isAboutMoney
        ? [...linesOf(flows('clipboard', 'clipboard'), 'puts something there'), ...swappers(context)]
        : []
      if (swaps.length > 0) return harmful(swaps)
      // This has to come before the check for pasting, or something that watches the clipboard
      // could be reported under the milder PASTES.
      const watched = linesOf(watchedClipboard(context), 'sends it out')
      if (watched.length > 0) return { evidence: watched, ...WATCHES }
      // If the copied text is the address itself, the player has pasted it.
      const sent = flows('clipboard', 'out').filter(({ to, isSeen }) => !isSeen || hostOf(to) !== '')
      if (sent.length > 0) return { evidence: linesOf(sent, 'sends something out'), ...PASTES }
      // Text fields need this to paste, and copy buttons also use the clipboard.
      const evidence = calls({
        ownerRe: /^java\/awt\/(?:Toolkit|datatransfer\/(?:Clipboard|Transferable))$/,
        nameRe: /getSystemClipboard|getData|getTransferData/,
      }).map(call => `${place(call)} calls ${call.name}`)
      return faint(evidence.slice(0, 3), 'Can paste or copy', 'Text fields and copy buttons need this.')
    },
  },
  {
    id: 'clipboard-write',
    name: 'Swaps what you copied',
    category: 'capability',
    severity: 'critical',
    confidence: 'medium',
    kind: 'suspicious',
    why: 'If you copy a crypto address to pay someone, it pastes the thief’s address instead.',
    // The test for a swap is the same as in clipboard-read, so a jar that swaps addresses shows up
    // in both rules. Change the two together.
    test: context => {
      const { calls, marks, flows } = context
      const writes = CLIPBOARD_WRITES.flatMap(write => calls(write)).map(
        call => `${place(call)} copies something else`,
      )
      const found = marks(MONEY_ADDRESS, 2)
      // An address alone proves nothing, since a mod may show one for donations. It counts only if
      // copied data also flows back into the clipboard, or if one class has both a pattern and the
      // clipboard.
      const isSwap = found && (flows('clipboard', 'clipboard').length > 0 || swappers(context).length > 0)
      const addresses = isSwap ? found : null
      // `writes` can be empty here, because `swappers` also accepts a class that merely names the
      // clipboard in a text. The addresses then stand as the evidence.
      if (addresses) return harmful([...writes.slice(0, 3), ...addresses])
      return faint(writes.slice(0, 3), 'Can copy something', 'Every copy button does this.')
    },
  },
  {
    id: 'input-robot',
    name: 'Can press keys and move the mouse',
    category: 'capability',
    severity: 'medium',
    confidence: 'low',
    kind: 'suspicious',
    why: 'It can also take pictures of the whole screen, and it works in every program, not only in the game.',
    test: ({ calls }) =>
      calls(
        {
          ownerRe: /^java\/awt\/Robot$/,
          nameRe: /mouseMove|mousePress|keyPress|keyRelease|createScreenCapture/,
          library: true,
        },
        3,
      ).map(call => `${place(call)} calls ${call.name}`),
  },
  {
    id: 'keyboard-hook',
    name: 'Can listen to every key',
    category: 'theft',
    severity: 'critical',
    confidence: 'medium',
    kind: 'suspicious',
    why: 'It hears what you type in other programs, passwords included. The game tells mods of its keys without this.',
    takes: 'every password that you have typed since then',
    // Code that really listens is reported at the rule's own level. Words about it are only
    // searched when there is no such code, and stay faint.
    test: ({ strings, pools, analysedClasses, calls }) => {
      // A class counts by the interface it implements, whatever its own name is:
      // `com/github/kwhat/jnativehook/keyboard/NativeKeyListener` fits. The start is left open, so
      // a copy moved into another package is found too.
      const listeners = analysedClasses.filter(({ interfaces }) =>
        interfaces.some(name => /jnativehook\/.*Listener$/.test(name ?? '')),
      )
      const hooks = calls(
        {
          ownerRe: /(?:GlobalScreen|User32\w*|CoreGraphics\w*)$/,
          nameRe: /^(?:SetWindowsHookEx[AW]?|CGEventTapCreate|addNativeKeyListener)$/,
          library: true,
        },
        3,
      )
      const evidence = [
        ...listeners.map(({ name }) => `${dotted(name ?? '')} hears every key`),
        ...hooks.map(place),
      ]
      if (evidence.length > 0) return evidence
      // Each search runs only if the one before gave null, so the names in the class files come
      // last, after the texts.
      const words =
        strings(
          /SetWindowsHookEx|WH_KEYBOARD|CGEventTapCreate|KeyEventDispatcher|NativeKeyListener|GlobalKeyListener/gi,
          3,
        ) ??
        strings(/jnativehook|org\.jnativehook/gi, 2) ??
        pools(/SetWindowsHookEx|NativeKeyListener/g, 2)
      return (
        words &&
        faint(words, 'Mentions listening to keys', 'Programs with windows of their own use these words too.')
      )
    },
  },
  {
    id: 'process-control',
    name: 'Watches or ends other programs',
    category: 'capability',
    severity: 'medium',
    confidence: 'low',
    kind: 'suspicious',
    why: 'Malware closes browsers to get at their files, and looks for virus scanners.',
    // `strings` gives null when it finds nothing, and only then are the calls searched.
    test: ({ strings, calls }) => {
      const evidence =
        strings(/tasklist|taskkill|ProcessHandle\.allProcesses|\/proc\/\d+|Get-Process|Stop-Process/gi, 3) ??
        calls({ ownerRe: /^java\/lang\/ProcessHandle$/, nameRe: /^allProcesses$/ }, 3).map(place)
      // Only hits that are exactly `tasklist` or `Get-Process` are faint; a single `taskkill`
      // beside them keeps the full finding. `every` also holds for an empty list, so `faint` gets
      // that one too when nothing was found.
      return evidence.every(text => /^(?:tasklist|get-process)$/i.test(text))
        ? faint(evidence, 'Mentions lists of tasks', 'Quests have those too.')
        : evidence
    },
  },
  {
    id: 'registry-autostart',
    name: 'Changes settings of Windows',
    category: 'capability',
    severity: 'high',
    confidence: 'low',
    kind: 'suspicious',
    why: 'This is one way to start every time the computer does.',
    test: ({ marks }) => {
      const evidence = marks(
        /CurrentVersion[\\/](?:Run|RunOnce|Policies)|HKEY_CURRENT_USER[\\/]Software|reg\s+add|RegCreateKey|RegSetValue/gi,
        3,
      )
      // The dot stands for either slash, so `CurrentVersion\Run` and `CurrentVersion/RunOnce` fit
      // and `CurrentVersion\Policies` does not. Only the first two raise the confidence from low
      // to high.
      const isAutostart = evidence?.some(text => /version.run/i.test(text))
      return evidence && (isAutostart ? { evidence, confidence: 'high' } : evidence)
    },
  },
  {
    id: 'scheduled-startup',
    name: 'Starts itself with your computer',
    category: 'theft',
    severity: 'critical',
    confidence: 'medium',
    kind: 'suspicious',
    why: 'A mod belongs to the game. A program that starts with the computer wants to stay hidden.',
    test: ({ marks, flows }) => {
      const evidence = marks(
        /schtasks\s*\/create|CreateScheduledTask|Register-ScheduledTask|Startup[\\/][\w.]+\.(?:jar|exe|bat|vbs|lnk)|\.config[\\/]autostart|LaunchAgents|systemd[\\/]user|rc\.local|(?<![\w.])\.(?:bashrc|zshrc|bash_profile|zprofile)\b/gi,
        3,
      )
      if (!evidence) return null
      // This covers `schtasks /create`, both names with ScheduledTask, and files in the Startup
      // folder. Places such as `.bashrc`, `LaunchAgents` or `.config/autostart` do not fit, and
      // need the flow below.
      if (evidence.some(text => /task|startup/i.test(text))) return sure(evidence)
      // Naming such a place is not enough: the full finding needs a flow from it to a file.
      return flows('startup', 'file').length > 0
        ? evidence
        : faint(
            evidence,
            'Knows which programs start with the computer',
            'Libraries that describe a computer list them, for example.',
          )
    },
  },
  {
    id: 'defence-tampering',
    name: 'Turns off your virus scanner',
    category: 'theft',
    severity: 'critical',
    confidence: 'high',
    kind: 'confirmed',
    why: 'No honest mod touches the protection of your computer.',
    test: ({ marks }) => {
      const evidence = marks(
        /Add-MpPreference|Set-MpPreference|ExclusionPath|DisableRealtimeMonitoring|netsh\s+advfirewall|firewall\s+set\s+opmode|Windows Defender/gi,
        3,
      )
      // The name alone also appears in advice for players.
      const isAdvice = evidence?.every(text => /^windows defender/i.test(text))
      // Only the start of a hit is compared, because `marks` adds an ending to texts put together
      // from pieces. One command among the hits, such as `Set-MpPreference`, makes this false. The
      // empty list in the first branch is just for the types, as `isAdvice` cannot be true without
      // evidence.
      return isAdvice
        ? faint(
            evidence ?? [],
            'Mentions your virus scanner',
            'It may have advice for when the game is slow.',
          )
        : evidence
    },
  },
  {
    id: 'self-deletion',
    name: 'Removes its traces',
    category: 'capability',
    severity: 'medium',
    confidence: 'low',
    kind: 'suspicious',
    why: 'Files that delete themselves can’t be looked into later. Some honest mods clean up after themselves like this.',
    // Flows from the jar itself to a removal are only looked at when no text matched.
    test: ({ strings, flows }) => {
      const evidence =
        strings(
          /deleteOnExit|del\s+\/f\s+\/q|Remove-Item\s+-Force|File\.delete\(\s*getProtectionDomain|\.delete\(\)\s*;\s*\/\/\s*cleanup/gi,
          3,
        ) ?? linesOf(flows('self', 'removal'), 'deletes it').slice(0, 3)
      // Both ends can be compared here, since `strings` adds nothing to its hits, unlike `marks`.
      // `deleteOnExit` alone is faint, but any other hit beside it keeps the full finding.
      return evidence.every(text => /^deleteOnExit$/i.test(text))
        ? faint(evidence, 'Removes its temporary files', 'Many mods tidy up like this.')
        : evidence
    },
  },
  {
    id: 'cipher-base64',
    name: 'Unlocks hidden data',
    category: 'obfuscation',
    severity: 'medium',
    confidence: 'low',
    kind: 'suspicious',
    why: 'Chat mods lock messages this way. Malware locks its own texts, so that nobody can read them.',
    test: context => {
      const { calls, strings } = context
      const pictures = codeInPictures(context)
      // The severity comes after the spread so that it wins over whatever `harmful` sets. The same
      // goes for unlocked code further down.
      if (pictures.length > 0) return { ...harmful(pictures), severity: 'critical' }
      const ciphers = calls(CIPHER).map(call => `${place(call)} uses ${shortCall(call)}`)
      // The text search finds source code and scripts, and the calls find compiled classes.
      // `decodeBase64` is the name in Apache Commons Codec, the others are those of Java itself.
      const decoding =
        strings(/\bBase64\.(?:getDecoder|decode)|\bnew\s+String\([^)]*Base64/gi, 2) ??
        calls(
          { ownerRe: /(?:^|\/)Base64(?:\$Decoder)?$/, nameRe: /^(?:getDecoder|decode|decodeBase64)$/ },
          2,
        ).map(call => `${place(call)} uses ${shortCall(call)}`)
      const code = unlockedCode(context)
      if (code.length > 0) return { ...harmful(code), severity: 'critical' }
      // Both halves are needed, but they may lie in different classes, as each search covers the
      // whole jar. At most two ciphers are listed, which leaves room for the decoding next to
      // them.
      return ciphers.length > 0 && decoding.length > 0 ? [...ciphers.slice(0, 2), ...decoding] : null
    },
  },
]
