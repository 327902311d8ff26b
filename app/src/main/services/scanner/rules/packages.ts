/**
 * Rules about single packages, and about things that only mean something together. They run after all others.
 */
import { patternOf } from '../taint/sources-and-sinks.js'
import type { RuleContext } from './context.js'
import { dotted, faint, isInCode, place, shortCall, sure } from './evidence.js'
import { locksTexts } from './hiding.js'
import type { ScanRule } from './rule.js'
import { hostOf, isOrder, leaksIn, linesOf } from './trails.js'

/** Marks of one kind of remote control. No published analysis has confirmed them. */
export const SILENTNET_SIGNATURES = {
  // “Silent Nether” is a place in the game.
  brands: [/silent[\s_-]?net(?!her)/i, /silentnet/i, /silentnetwork/i],
  packages: [/^(?:com\/github\/)?(?:silentnet|silent_net|net\/silentnet)/i, /(?:^|\/)silentnet(?:\/|$)/i],
  strings: [
    /silentnet/i,
    /\bsilentcmd\b/i,
    /\bsilent_session\b/i,
    /\bHWID\b/,
    /\bAuthKey\b|\bclient[_-]?key\b/i,
    /\/panel\/(?:api|socket|gateway)/i,
    /\bapi\/socket\b/i,
  ],
}

/** More of them are a list to protect players with, unless one is asked for something. */
const MAX_KNOWN_ROOMS = 2

/**
 * Only the ending counts, in upper or lower case: `lib/core.BIN` matches, `core.bin.txt` doesn't.
 */
const PAYLOAD_NAME = /\.(dat|bin|enc|payload|blob|tmp)$/i

/**
 * A test that returns a bare list keeps the severity, confidence, name and kind written in its
 * rule. One that returns an object replaces just the fields it sets.
 */
export const PACKAGE_RULES: readonly ScanRule[] = [
  {
    id: 'github-packages',
    name: 'Contains projects from GitHub',
    category: 'package',
    severity: 'info',
    confidence: 'high',
    kind: 'informational',
    why: 'The names show where parts of the code come from.',
    // A project with 12 classes, 3 other files and 2 jars gives `owner/repo: 12 classes, 3 other
    // files, 2 jars`. With `nested` at 0, the part about jars is left out.
    test: ({ githubPackages }) =>
      githubPackages
        .slice(0, 5)
        .map(
          ({ owner, repo, classes, resources, nested }) =>
            `${owner}/${repo}: ${classes} classes, ${resources} other files${nested ? `, ${nested} jars` : ''}`,
        ),
  },
  {
    id: 'package-payload',
    name: 'A library with something packed inside',
    category: 'package',
    severity: 'medium',
    confidence: 'low',
    kind: 'suspicious',
    why: 'Libraries consist of code. Jars or unnamed data among it are unusual.',
    // The filter runs before the cut to three, so plain projects at the start of the list don't
    // use up the places. Jars decide the wording when a project has both jars and unnamed data.
    test: ({ githubPackages }) =>
      githubPackages
        .filter(({ nested, sample }) => nested > 0 || sample.some(name => PAYLOAD_NAME.test(name)))
        .slice(0, 3)
        .map(
          ({ owner, repo, nested, sample }) =>
            `${owner}/${repo} holds ${nested ? `${nested} jars` : 'unnamed data'} (${sample[0]})`,
        ),
  },
  {
    id: 'remote-control-pairs',
    name: 'Takes orders or sends your data away',
    category: 'package',
    severity: 'critical',
    confidence: 'low',
    kind: 'suspicious',
    why: 'This code could send your files to someone, or let them start programs. Mods that share logs look the same.',
    // The answers go from the strongest to the weakest: data of the player that leaves, then
    // orders from outside, then files that are sent. The first that applies ends the test, so a
    // mod that does all three is reported for the leak.
    test: context => {
      const { analysedClasses, flows } = context
      const leaks = leaksIn(context)
      if (leaks.length > 0) {
        // The spread has to stay first. `name` and `why` after it replace the texts of the rule,
        // whatever `sure` sets.
        return {
          ...sure(leaks.map(({ line }) => line)),
          name: 'Sends away what belongs to you',
          why: 'It reads something that belongs to you, and the same code sends something out.',
        }
      }
      // Both the web and the chat can bring orders. `isOrder` sorts out the flows that start
      // something for another reason.
      const orders = linesOf(
        [...flows('web', 'start'), ...flows('chat', 'start')].filter(isOrder),
        'starts what it is told',
      )
      // Just the flows marked `isSeen` count here. The rule `panel-urls` takes all flows from a
      // room, so it can report one that this rule passes over.
      const rooms = linesOf(
        flows('room', 'out').filter(({ isSeen }) => isSeen),
        'asks it for orders',
      )
      if (orders.length + rooms.length > 0) {
        return {
          ...sure([...orders, ...rooms]),
          name: 'Takes orders from a server',
          why: 'Someone far away decides what this mod does on your computer.',
        }
      }
      // The player may have written the address itself into a file.
      const uploads = flows('file', 'out').filter(({ to }) => hostOf(to) !== '')
      // Without uploads this list is empty, and `isHidden` below is false as well. The test then
      // ends in the last answer, with no evidence in it.
      const evidence = linesOf(uploads, 'sends it out')
      // Web servers also send files, but they don't hide it.
      const isHidden = analysedClasses.some(
        record => uploads.some(({ start }) => start.className === record.name) && locksTexts(record),
      )
      // An upload and locked texts in the same class keep the rule's critical severity and its
      // name. Only the confidence rises, from low to medium.
      if (isHidden) return { evidence, confidence: 'medium' }
      return {
        evidence,
        severity: 'medium',
        name: 'Sends files out',
        why: 'Mods share logs, backups and pictures this way. It could also be a file that you want to keep to yourself.',
      }
    },
  },
  {
    id: 'hardware-id-collection',
    name: 'Recognises your computer',
    category: 'package',
    severity: 'medium',
    confidence: 'low',
    kind: 'suspicious',
    why: 'Paid mods check their licence this way, and statistics count players. Malware keeps track of its victims.',
    // Asking about the computer isn't enough for a finding. The mod must also have a way to send
    // data, or contain a word that is typical of such tracking.
    test: context => {
      const { calls, strings, flows } = context
      // `System.getProperty` is among these, and ordinary programs call it too. That is why the
      // steps below ask for a second sign.
      const identity = calls({
        ownerRe:
          /^java\/(?:net\/NetworkInterface|net\/InetAddress|lang\/System|lang\/management\/ManagementFactory)$/,
        nameRe: /getHardwareAddress|getHostName|getProperty|getSerialNumber|getRuntimeMXBean/,
      })
      if (identity.length === 0) return null
      const sends = calls({
        ownerRe: /^java\/(?:net\/(?:URL|HttpURLConnection)|io\/OutputStream|io\/PrintWriter)$|^okhttp3\//,
      })
      const words =
        strings(/\bHWID\b|\bhardware[_-]?id\b|\bAUTH[_]?KEY\b|\bclient[_]?key\b|\bMachineGuid\b/gi, 3) ?? []
      if (sends.length === 0 && words.length === 0) return null
      // Two calls at most, so that words still fit into the four lines of a serious answer. Five
      // calls and three words become two calls and two words.
      const evidence = [
        ...identity.slice(0, 2).map(call => `${place(call)} asks ${shortCall(call)}`),
        ...words,
      ]
      // A word such as `HWID` is enough, and so is a flow that carries facts about the computer
      // out. Calls that can send, with no such link between them, only lead to the faint answer.
      const isSerious = words.length > 0 || flows('computer', 'out').length > 0
      return isSerious
        ? evidence.slice(0, 4)
        : faint(evidence, 'Asks about your computer', 'Nearly every program asks which system it runs on.')
    },
  },
  {
    id: 'panel-urls',
    name: 'Reports to a remote control page',
    category: 'package',
    severity: 'high',
    confidence: 'medium',
    kind: 'suspicious',
    why: 'Addresses like this belong to pages from which someone steers other people’s computers.',
    test: ({ flows, marks, strings, analysedClasses }) => {
      const asked = linesOf(flows('room', 'out'), 'asks it')
      // The telling word must come right after the host and port. `/panel/x` matches there, but
      // `/panels` and `/v1/panel` don't. Up to 40 more characters are kept as evidence.
      const panels = strings(
        /https?:\/\/[a-z0-9.-]+\.[a-z]{2,}(?::\d+)?\/(?:panel|gateway|socket|api\/socket|api\/auth|rce|bot|loader)\b[^\s"'`<>]{0,40}/gi,
        4,
      )
      const known = marks(patternOf('room') ?? [])
      // This needs `marks` to give null when it finds nothing. An empty list would pass as “at
      // most two known rooms” and raise a critical finding without evidence.
      if (asked.length > 0 || (known && known.length <= MAX_KNOWN_ROOMS)) {
        return { ...sure([...asked, ...(known ?? [])]), severity: 'critical' }
      }
      // A list of web pages is no sign that any of them is asked.
      // Nor is an address with an ordinary word in it.
      const isTelling = panels?.some(address => /\/(?:panel|gateway|rce|api\/socket)\b/i.test(address))
      // `socket`, `bot`, `loader` and `api/auth` are the ordinary words: they are found above but
      // missing from `isTelling`. Such an address stays at low confidence even if code uses it.
      if (panels)
        return isTelling && isInCode(panels, analysedClasses)
          ? panels
          : { evidence: panels, confidence: 'low' }
      // What arrives here is three or more known rooms that nothing asks, or nothing at all. In
      // the second case the evidence is empty.
      return faint(known ?? [], 'Knows addresses of malware', 'Mods that protect players contain such lists.')
    },
  },
  {
    id: 'silentnet-markers',
    name: 'Signs of the remote control “SilentNet”',
    category: 'package',
    severity: 'critical',
    confidence: 'low',
    kind: 'suspicious',
    why: 'This kind of malware waits for orders and carries them out. Some of its signs are also found in honest code.',
    test: ({ classes, entries, strings, flows }) => {
      // `strings` is renamed because the context's search function has the same name in this
      // scope.
      const { packages, brands, strings: marks } = SILENTNET_SIGNATURES
      const named = [
        ...(classes(packages, 3) ?? []).map(name => `package ${dotted(name)}`),
        ...(strings(brands, 3) ?? []).map(text => `name ${text}`),
        ...(entries(packages, 2) ?? []).map(name => `file ${name}`),
      ]
      const words = (strings(marks, 3) ?? []).map(text => `text ${text}`)
      const methods = linesOf(flows('web', 'start'), 'starts a program').slice(0, 2)
      // Names come first and may fill all four places. Words and methods then don't show, but the
      // words are still counted below.
      const evidence = [...named, ...words, ...methods].slice(0, 4)
      // One name in a package, text or file settles it. Without a name, it takes two different
      // words, and a started program alone never lifts the answer above faint.
      if (named.length > 0) return { evidence, confidence: 'high' }
      return words.length > 1
        ? evidence
        : faint(evidence, 'Uses words that some malware uses', 'They mean nothing on their own.')
    },
  },
  {
    id: 'silentnet-credential-theft',
    name: 'Takes accounts like “SilentNet”',
    category: 'package',
    severity: 'critical',
    confidence: 'high',
    kind: 'confirmed',
    why: 'It recognises your computer, knows where your accounts are kept, and can send them out.',
    test: context => {
      const { strings, calls } = context
      const isNamed = isSilentNet(context)
      // The words are only searched for when the name is missing. Without either, the other signs
      // aren't looked at.
      if (!isNamed && !strings(/\bHWID\b|\bAuthKey\b|\bclient[_-]?key\b/i, 2)) return null
      const stores = strings(
        /launcher_accounts\.json|accessToken|Login Data|cookies\.sqlite|leveldb|discord[\\/]Local Storage|\btdata\b/gi,
        3,
      )
      const sends = calls({
        ownerRe:
          /^java\/(?:net\/(?:URL|HttpURLConnection|Socket)|io\/(?:OutputStream|PrintWriter))$|^okhttp3\//,
      })
      // Knowing where accounts are kept and being able to send must come together. Either one
      // alone gives no finding.
      if (!stores || sends.length === 0) return null
      const evidence = [
        isNamed ? 'It uses the name SilentNet' : 'It recognises your computer',
        `It knows ${stores.join(', ').slice(0, 120)}`,
        `${sends.length} places in it can send data`,
      ]
      // The bare list keeps the rule's `confirmed`, and this is the only way to it. Without the
      // name, the best the test gives is `suspicious` at low confidence.
      if (isNamed) return evidence
      return context.flows('computer', 'out').length > 0
        ? { evidence, confidence: 'low', kind: 'suspicious' }
        : faint(evidence, 'Uses words about logins', 'Every sign-in through a web page uses them.')
    },
  },
]

/**
 * Looks at texts first, and at class names only if no text matches. File names aren't used here,
 * though `silentnet-markers` accepts them.
 */
function isSilentNet({ strings, classes }: RuleContext): boolean {
  return Boolean(strings(SILENTNET_SIGNATURES.brands, 2) ?? classes(SILENTNET_SIGNATURES.packages, 2))
}
