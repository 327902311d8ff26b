/** Tools that change classes, the manifest, and the structure of the archive. */

import { dotted, faint, place } from './evidence.js'
import type { ScanRule } from './rule.js'

/**
 * Written as they appear in the evidence. The manifest's keys are in lower case, so each header is
 * lowered before it is looked up.
 */
const AGENT_HEADERS = ['Premain-Class', 'Agent-Class', 'Launcher-Agent-Class']
/** The only agent that honest mods contain. It belongs to the library with which they change the game. */
const KNOWN_AGENT = 'org.spongepowered.tools.agent.MixinAgent'
/**
 * The comparison is “greater than”: an entry of exactly 16 MB isn't reported.
 */
const LARGE_ENTRY_BYTES = 16 * 1024 * 1024

/**
 * Apart from the first rule, which looks at calls, these judge the jar from outside: by its
 * manifest, the names of its entries, its counts and the list of disguised files. They don't
 * follow what the code does with them.
 */
export const STRUCTURE_RULES: readonly ScanRule[] = [
  {
    id: 'bytecode-manipulation',
    name: 'Can rewrite code',
    category: 'capability',
    severity: 'medium',
    confidence: 'low',
    kind: 'suspicious',
    cap: 'capability',
    why: 'Mods change the game this way. Some malware writes itself into all your other mods with it.',
    // Of ASM, just the reader and the writer count, because those take classes apart and put them
    // together. Any class of Byte Buddy counts.
    test: ({ calls }) =>
      calls({ ownerRe: /^org\/objectweb\/asm\/(?:ClassWriter|ClassReader)$|^net\/bytebuddy\// })
        .slice(0, 3)
        .map(call => `${place(call)} uses ${dotted(call.owner)}`),
  },
  {
    id: 'manifest-java-agent',
    name: 'Hooks into Java before the game starts',
    category: 'manifest',
    severity: 'critical',
    confidence: 'low',
    kind: 'suspicious',
    cap: 'manifest',
    why: 'From there, it can change everything that runs in the same Java.',
    test: ({ manifest }) => {
      // Without a manifest, no header is found and the list is empty.
      const headers = AGENT_HEADERS.filter(header => manifest?.[header.toLowerCase()])
      const evidence = headers.map(header => `The manifest has ${header}`)
      // `every` is also true for an empty list. A jar without these headers therefore takes the
      // branch for the known agent, with no evidence in the answer. One header that names another
      // agent is enough to leave that branch, even if the others name Mixin.
      const isKnown = headers.every(header => manifest?.[header.toLowerCase()] === KNOWN_AGENT)
      if (isKnown)
        return {
          ...faint(evidence, 'Changes the game with Mixin', 'Nearly all mods use this library.'),
          severity: 'info',
        }
      // Agents named in the other headers only start if Java is told to.
      return headers.includes('Launcher-Agent-Class') ? evidence : { evidence, severity: 'high' }
    },
  },
  {
    id: 'manifest-main-class',
    name: 'Also starts on its own',
    category: 'manifest',
    severity: 'info',
    confidence: 'high',
    kind: 'informational',
    cap: 'manifest',
    why: 'A double click runs it like a program. Some mods show how to install them that way.',
    test: ({ manifest }) =>
      manifest?.['main-class'] ? [`The manifest starts ${manifest['main-class']}`] : null,
  },
  {
    id: 'manifest-class-path',
    name: 'Wants other files loaded with it',
    category: 'manifest',
    severity: 'low',
    confidence: 'low',
    kind: 'suspicious',
    cap: 'manifest',
    why: 'Those files aren’t part of this scan.',
    // Class paths are usually relative to the jar, which stays a low finding. A web address raises
    // severity and confidence to high, since what it delivers can change.
    test: ({ manifest }) => {
      const value = manifest?.['class-path']
      if (!value) return null
      const line = `The manifest adds ${value.slice(0, 160)}`
      // The whole value is tested, not the line that was cut to 160 characters. An address further
      // back still raises the finding.
      if (!/https?:\/\//i.test(value)) return [line]
      return { evidence: [`${line} (from the web)`], severity: 'high', confidence: 'high' }
    },
  },
  {
    id: 'nested-jars',
    name: 'Carries other mods or libraries',
    category: 'structure',
    severity: 'info',
    confidence: 'high',
    kind: 'informational',
    why: 'This is how mods include what they need. The scan has read these as well.',
    // Starts where a name can begin. Otherwise, a very long name would take seconds.
    test: ({ entries }) => entries(/(?<=\/|^)[^/]+\.jar$/i, 4),
  },
  {
    id: 'native-libraries',
    name: 'Carries code made for your system',
    category: 'structure',
    severity: 'low',
    confidence: 'low',
    kind: 'informational',
    why: 'This scanner can’t read such files. Mods for sound, video and databases need them.',
    // The ending must come last: `libfoo.so` matches, `libfoo.so.1` doesn't.
    test: ({ entries }) => entries(/\.(dll|so|dylib|jnilib)$/i, 4),
  },
  {
    id: 'executable-entries',
    name: 'Carries programs for Windows',
    category: 'structure',
    severity: 'high',
    confidence: 'medium',
    kind: 'suspicious',
    why: 'A mod runs inside the game and doesn’t need its own programs.',
    test: ({ entries }) => {
      const evidence = entries(/\.(exe|msi|scr|com|bat|cmd|ps1|vbs|wsf|hta)$/i, 4)
      // Just `.bat` and `.cmd` files count as scripts here. Two of them lower the confidence to
      // low, but one `.exe` among them keeps it at medium. Without matches this is undefined, and
      // the answer below stays null.
      const areScripts = evidence?.every(ending => /\.(?:bat|cmd)$/i.test(ending))
      return evidence && (areScripts ? { evidence, confidence: 'low' } : evidence)
    },
  },
  {
    id: 'disguised-entries',
    name: 'Hides files under false names',
    category: 'structure',
    severity: 'critical',
    confidence: 'high',
    kind: 'confirmed',
    why: 'A picture that is really a program only makes sense if nobody is meant to find it.',
    test: ({ disguised }) => {
      const evidence = disguised
        .slice(0, 4)
        .map(({ name, actual, claimed }) => `${name} is a ${actual} (and not a ${claimed})`)
      // The whole list decides, not just the four entries shown. With no disguised files, the
      // faint answer carries an empty list.
      return disguised.some(({ dangerous }) => dangerous)
        ? evidence
        : faint(evidence, 'Files with a wrong ending', 'A sound file named like a picture does no harm.')
    },
  },
  {
    id: 'unsafe-entry-paths',
    name: 'Wants to write outside its folder',
    category: 'structure',
    severity: 'high',
    confidence: 'high',
    kind: 'suspicious',
    why: 'Unpacked carelessly, it would put files where they don’t belong.',
    // Three shapes match: a slash or backslash at the start, `..` as a complete part of the path,
    // and a drive letter. So `a/../b` and `C:/x` are found, while `a..b/c` isn't.
    test: ({ entries }) => entries(/(?:^[\\/]|(?:^|[\\/])\.\.(?:[\\/]|$)|^[A-Za-z]:[\\/])/, 3),
  },
  {
    id: 'duplicate-entries',
    name: 'Contains files with the same name',
    category: 'structure',
    severity: 'low',
    confidence: 'low',
    kind: 'suspicious',
    why: 'Other programs may see one of them, and Java the other. Usually it’s just careless packing.',
    test: ({ counts }) =>
      (counts.duplicateEntries ?? 0) > 0 ? [`${counts.duplicateEntries} names appear more than once`] : null,
  },
  {
    id: 'double-extension',
    name: 'Disguises programs as documents',
    category: 'structure',
    severity: 'high',
    confidence: 'medium',
    kind: 'suspicious',
    why: 'A name like photo.png.exe is made to be clicked by mistake.',
    test: ({ entries }) =>
      entries(
        /\.(?:png|jpg|jpeg|gif|txt|pdf|log|dat|bin|cfg|json|toml|md)\.(?:jar|exe|bat|cmd|ps1|vbs|scr|sh)$|\u202e/i,
        3,
      ),
  },
  {
    id: 'unusual-packing',
    name: 'Is packed in an unusual way',
    category: 'structure',
    severity: 'low',
    confidence: 'low',
    kind: 'informational',
    why: 'Large pictures and sounds explain most of it.',
    test: ({ counts }) => {
      // Counts that are missing become 0 and stay under every limit. `topLevelPackages` needs no
      // such value, because undefined is never equal to 1.
      const { largestEntry = 0, stored = 0, entries = 0, classes = 0, topLevelPackages } = counts
      const lines: string[] = []
      // 20,971,520 bytes become “a 20.0 MB file”.
      if (largestEntry > LARGE_ENTRY_BYTES) lines.push(`a ${(largestEntry / 1024 / 1024).toFixed(1)} MB file`)
      // Among 100 entries, 71 without compression are reported and 70 aren't. Jars with 40 entries
      // or fewer are left out, since a few files would already make a large share there.
      if (entries > 40 && stored > 0.7 * entries) lines.push(`${stored} files without compression`)
      if (topLevelPackages === 1 && classes > 200) lines.push(`${classes} classes in a single folder`)
      return lines
    },
  },
  {
    id: 'misplaced-classes',
    name: 'Code in an unusual place',
    category: 'structure',
    severity: 'low',
    confidence: 'low',
    kind: 'suspicious',
    why: 'Nobody looks for code among pictures and sounds. Very old mods keep theirs at the top.',
    test: ({ entries }) => {
      // The first half of the pattern finds classes at the very top, the second those below
      // folders for resources. If `module-info.class` is the only match, the finding drops to
      // info. With any other class beside it, the severity stays low.
      const evidence = entries(/^(?:[^/]+\.class|(?:assets|data|resources|media|fonts)\/.+\.class)$/i, 3)
      // Java itself expects this file there.
      return evidence?.every(name => name === 'module-info.class') ? { evidence, severity: 'info' } : evidence
    },
  },
]
