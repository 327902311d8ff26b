/** Signs of obfuscated code, and findings that put the rest in context. */

import { outermost } from '../bytecode/code-index.js'
import { DEFINE, dotted, faint, harmful, START } from './evidence.js'
import { locksTexts } from './hiding.js'
import type { ScanRule } from './rule.js'

/**
 * In bytes, as the size is divided by 1024 for display. The smallest text that is mentioned is
 * thus shown as 2.0 KB.
 */
const MIN_BLOB = 2048
/** The beginning of a jar or a Windows program in Base64. */
const CODED_PROGRAM =
  /(?<![A-Za-z0-9+/])(?:UEsDB[A-Za-z0-9+/]|TVqQAA|504b0304|4d5a9000)(?:[A-Za-z0-9+/]|\\?[\r\n]|\\n){200}/g
/**
 * The beginning of a compiled Java class, in Base64 or in hexadecimal digits. The 40 characters
 * after it rule out code that only compares the first bytes of a file, and the lookbehind rules
 * out a chance hit in the middle of a longer text.
 */
const CODED_CLASS = /(?<![A-Za-z0-9+/])(?:yv66vg|cafebabe0000)[A-Za-z0-9+/]{40}/g

export const OBFUSCATION_RULES: readonly ScanRule[] = [
  {
    id: 'obfuscator-markers',
    name: 'Was scrambled by a known tool',
    category: 'obfuscation',
    severity: 'medium',
    confidence: 'low',
    kind: 'suspicious',
    why: 'Such tools make code unreadable. Paid mods use them against copying, malware against scanners.',
    // The second search runs only if the first finds nothing. Its list is shorter and leaves out
    // names that are also ordinary words, such as `stringer` and `radon`.
    test: ({ strings, pools }) =>
      strings(
        /\b(?:skidfuscator|allatori|zelix|stringer|branchlock|paramorphism|bozar|qprotect|jnic|jar2exe|classguard|radon)\b/gi,
        3,
      ) ?? pools(/ALLATORIxDEMO|\b(?:skidfuscator|branchlock|paramorphism|qprotect)\b/gi, 3),
  },
  {
    id: 'mangled-class-names',
    name: 'Its names are meaningless',
    category: 'obfuscation',
    severity: 'medium',
    confidence: 'low',
    kind: 'suspicious',
    why: 'Names like a, b and c make code hard to check. Well-known closed-source mods look like this too.',
    test: ({ obfuscation, counts }) => {
      const { classes = 0 } = counts
      // Short names in a small mod prove nothing, so it takes 20 classes as well as a share of 60
      // %. A missing count is 0 and ends here too.
      if (obfuscation.mangledRatio < 0.6 || classes < 20) return null
      // Rounded down, so the report never claims more than was measured: 0.678 becomes 67 %.
      return [`${Math.floor(obfuscation.mangledRatio * 100)} % of ${classes} classes have such names`]
    },
  },
  {
    id: 'flat-package-layout',
    name: 'All its code is in one place',
    category: 'obfuscation',
    severity: 'low',
    confidence: 'low',
    kind: 'informational',
    why: 'Tools that scramble code do this.',
    test: ({ obfuscation, counts }) => {
      const { classes = 0, topLevelPackages = 0 } = counts
      // All three must hold: at least 41 classes, at most two top-level packages, and 40 %
      // meaningless names. The last one spares tidy mods that simply keep everything in one
      // package.
      if (classes <= 40 || topLevelPackages > 2 || obfuscation.mangledRatio < 0.4) return null
      return [`${classes} classes in ${topLevelPackages} folders`]
    },
  },
  {
    id: 'encoded-blob',
    name: 'Carries a program written as text',
    category: 'obfuscation',
    severity: 'medium',
    confidence: 'low',
    kind: 'suspicious',
    why: 'No honest mod hides a program among its texts.',
    test: ({ counts, strings }) => {
      // From the worst to the most harmless, and the first hit ends the search. A mod with both a
      // coded program and a coded class is thus reported for the program.
      const programs = strings(CODED_PROGRAM, 2)
      // The pattern takes at least 200 characters, so the text is cut to 40 for the report.
      // `harmful` makes it confirmed, with high confidence, in place of the low one in the entry.
      if (programs) return { ...harmful(programs.map(text => `${text.slice(0, 40)}…`)), severity: 'critical' }
      const classes = strings(CODED_CLASS, 2)
      if (classes) {
        return faint(
          classes.map(text => `${text.slice(0, 40)}…`),
          'Contains code written as text',
          'It was read like all other code. Some mods change the game with it.',
        )
      }
      const { largestEncodedBlob = 0 } = counts
      // Below the limit the evidence is an empty list, not null. With 3072 bytes it reads "3.0 KB
      // in one piece".
      return faint(
        largestEncodedBlob >= MIN_BLOB ? [`${(largestEncodedBlob / 1024).toFixed(1)} KB in one piece`] : [],
        'Contains a long encoded text',
        'Pictures are often stored like this.',
      )
    },
  },
  {
    id: 'duplicate-class-names',
    name: 'Classes of the same name',
    category: 'obfuscation',
    severity: 'info',
    confidence: 'high',
    kind: 'informational',
    why: 'Common in mods with several parts.',
    test: ({ counts }) =>
      (counts.duplicateClasses ?? 0) > 0 ? [`${counts.duplicateClasses} names are there again`] : null,
  },
  {
    id: 'scarce-literals',
    name: 'Its texts are locked',
    category: 'obfuscation',
    severity: 'high',
    confidence: 'high',
    kind: 'informational',
    why: 'Ordinary code is full of readable texts. Here, someone made sure that nobody can read them.',
    test: ({ analysedClasses, strings, users }) => {
      // Keeps all the locked classes, although three at most are shown, because the next check has
      // to look at each of them.
      const locked = analysedClasses.filter(locksTexts).map(({ name }) => name ?? '')
      if (locked.length > 0) {
        const evidence = locked.slice(0, 3).map(dotted)
        // `users` knows classes by their outermost name, so a nested class must be traced back to
        // it before the lookup. A locked class therefore also counts if a neighbour within the
        // same outer class starts a program or defines code.
        const acts = [START, DEFINE].some(call => locked.some(name => users(call).has(outermost(name))))
        // Locked texts alone keep the high severity. If such a class also acts, the severity rises
        // to critical, while the confidence goes down to medium.
        return {
          evidence,
          kind: 'suspicious',
          ...(acts ? { severity: 'critical', confidence: 'medium' } : {}),
        }
      }
      // From here on no class has locked texts, and the question is whether texts are strangely
      // rare. Below 40 classes that would be chance.
      if (analysedClasses.length < 40) return null
      const talking = analysedClasses.filter(({ literals }) => literals.length > 0).length
      const schemes = strings(/https?:\/\//gi)?.length ?? 0
      // Of 100 classes, 25 with texts still count as few, and 26 don't. More than two web
      // addresses also speak against hidden texts.
      if (talking > 0.25 * analysedClasses.length || schemes > 2) return null
      return faint(
        [`${analysedClasses.length} classes, of which ${talking} hold any text`],
        'Hardly any texts in it',
        'Code that only calculates looks like this, and scrambled code does too.',
      )
    },
  },
  {
    id: 'risky-library-version',
    name: 'Contains an old library with a known security hole',
    category: 'context',
    severity: 'low',
    confidence: 'high',
    kind: 'suspicious',
    why: 'The mod may be honest, but others could use the hole.',
    // A library without a version is shown with a question mark, so that it isn't lost from the
    // list.
    test: ({ libraries }) =>
      libraries
        .filter(({ risky }) => risky)
        .map(({ label, version, path, note }) => `${label} ${version ?? '?'} in ${path}: ${note ?? ''}`),
  },
  {
    id: 'known-libraries',
    name: 'Well-known libraries in it',
    category: 'context',
    severity: 'info',
    confidence: 'high',
    kind: 'informational',
    why: 'Many mods bring these along.',
    test: ({ libraries }) =>
      libraries.slice(0, 8).map(({ label, version }) => (version ? `${label} ${version}` : label)),
  },
  {
    id: 'cheat-modules',
    name: 'Mentions cheats',
    category: 'context',
    severity: 'low',
    confidence: 'low',
    kind: 'informational',
    why: 'Cheating gets you banned from servers, and fake cheats are a common bait. Mods against cheats name them too.',
    // `Reach` is an ordinary word, so it needs an equals sign after it, as in a setting. The last
    // three names have no `\b` and are also found inside longer names.
    test: ({ strings }) =>
      strings(
        /\bKillAura\b|\bTriggerBot\b|\bAutoCrystal\b|\bScaffold\b|\bAntiKnockback\b|\bNoFall\b|\bChestStealer\b|\bReach\b\s*=|VelocityPatch|FakeLag|CriticalHits/gi,
        4,
      ),
  },
  {
    id: 'crack-claims',
    name: 'Mentions cracked versions',
    category: 'context',
    severity: 'low',
    confidence: 'low',
    kind: 'informational',
    why: 'Malware often hides in cracked programs. The word also means cracked stone.',
    // An underscore counts as part of a word, so block ids such as `cracked_stone_bricks` don't
    // match, but the same name written with spaces does.
    test: ({ strings }) =>
      strings(
        /\b(?:cracked|premium\s*unlock|no[-\s]?premium|bypass(?:ed)?\s*login|offline\s*mode\s*build|full\s*version\s*unlock(?:ed)?)\b/gi,
        3,
      ),
  },
]
