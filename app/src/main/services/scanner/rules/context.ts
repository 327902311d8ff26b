/** What a rule may ask about a jar. */

import type {
  DigestCounts,
  DisguisedEntry,
  GithubPackage,
  LibraryRecord,
} from '../../../../shared/records/scan.js'
import type { ClassRecord, MethodCall } from '../bytecode/class-record.js'
import { type CallMatcher, type CallRecord, CodeIndex, type MethodPair } from '../bytecode/code-index.js'
import { isLibrary } from '../facts/library-packages.js'
import { HiddenTexts } from '../interpreter/index.js'
import type { DigestMeta, JarDigest } from '../jar/digest.js'
import { type Flow, TaintAnalysis } from '../taint/index.js'
import type { Secret, Sink } from '../taint/sources-and-sinks.js'
import { IN_PIECES, searchIn, type TextSearch } from '../texts/search.js'
import { StringPool } from '../texts/string-pool.js'

export interface RuleContext {
  digest: Partial<JarDigest>
  counts: Partial<DigestCounts>
  manifest: Record<string, string> | null
  obfuscation: { mangledRatio: number }
  meta: Partial<DigestMeta>
  disguised: DisguisedEntry[]
  libraries: LibraryRecord[]
  analysedClasses: ClassRecord[]
  githubPackages: GithubPackage[]
  /** Searches the texts in the code and in other files. */
  strings: TextSearch
  /** Like `strings`. If that finds nothing, it searches the texts that the code puts together from pieces. */
  marks: TextSearch
  /** Only searches the texts that the code puts together from pieces. */
  hidden: TextSearch
  /** Searches everything that the classes name, such as other classes, methods and types. */
  pools: TextSearch
  /** Searches the paths of all files in the jar. */
  entries: TextSearch
  paths: TextSearch
  /** Searches the names of the jar's own classes. */
  classes: TextSearch
  isLibrary: (name: string | null | undefined) => boolean
  /** Finds calls, but not those made by well-known libraries. If a rule finds nothing, it is run again with them. */
  calls: (matcher?: CallMatcher, limit?: number) => CallRecord[]
  /** Finds methods that make both calls. */
  sameMethod: (first: CallMatcher, second: CallMatcher, limit?: number) => MethodPair[]
  /** The first such call of each outermost class, by the name of that class. Includes libraries. */
  users: (matcher: CallMatcher) => ReadonlyMap<string, CallRecord>
  /** All texts in a class and the classes inside it. */
  textsIn: (className: string) => readonly string[]
  /** Finds where data of this kind arrives at this sink. */
  flows: (secret: Secret, sink: Sink) => readonly Flow[]
  /** The methods that a class calls by their names, as far as those are known. */
  callsByName: (record: ClassRecord) => readonly MethodCall[]
  /** Whether there was too much code to follow the player's logins everywhere. */
  isCut: () => boolean
}

const DEFAULT_HIT_LIMIT = 6
const MIN_TEXT_LENGTH = 3
const MAX_TEXT_LENGTH = 4000

/** Any part of the digest may be missing. The queries change nothing, so rules may run in any order. */
export function makeContext(digest: Partial<JarDigest>): RuleContext {
  const classes: ClassRecord[] = digest.classes ?? []
  const code = new CodeIndex(classes)
  const hiddenTexts = new HiddenTexts(code, digest.texts ?? new StringPool())
  const flows = new TaintAnalysis(code, digest.texts, hiddenTexts)
  const entryNames = (digest.entries ?? []).map(({ name }) => name).filter(name => name !== '')
  const entries = searchIn(entryNames)
  const plain = searchIn(usefulTexts([...(digest.literals ?? []), ...(digest.strings ?? [])]))
  const built = searchIn(
    usefulTexts([...(digest.built ?? []), ...classes.flatMap(({ built = [] }) => built)]),
  )
  return {
    digest,
    counts: digest.counts ?? {},
    manifest: digest.manifest ?? null,
    obfuscation: digest.obfuscation ?? { mangledRatio: 0 },
    meta: digest.meta ?? {},
    disguised: digest.disguised ?? [],
    libraries: digest.libraries ?? [],
    analysedClasses: classes,
    githubPackages: digest.packages?.github ?? [],
    strings: plain,
    marks: (patterns, limit) =>
      plain(patterns, limit) ?? built(patterns, limit)?.map(hit => hit + IN_PIECES) ?? null,
    hidden: (patterns, limit = DEFAULT_HIT_LIMIT) => {
      const open = plain(patterns, Number.POSITIVE_INFINITY) ?? []
      const hidden = (built(patterns, Number.POSITIVE_INFINITY) ?? []).filter(
        hit => !open.some(known => hit.startsWith(known)),
      )
      return hidden.length > 0 ? hidden.slice(0, limit).map(hit => hit + IN_PIECES) : null
    },
    pools: searchIn(usefulTexts(digest.utf8 ?? [])),
    entries,
    paths: entries,
    classes: searchIn(classes.flatMap(({ name }) => name ?? [])),
    isLibrary,
    calls: (matcher, limit) => code.calls(matcher, limit),
    sameMethod: (first, second, limit) => code.sameMethod(first, second, limit),
    users: matcher => code.users(matcher),
    flows: (secret, sink) => flows.find(secret, sink),
    callsByName: record => flows.callsByName(record),
    isCut: () => flows.isCut,
    textsIn: className => code.textsIn(className),
  }
}

/** Duplicates can stay, because a search lists each hit only once. */
function usefulTexts(texts: readonly string[]): string[] {
  const useful: string[] = []
  for (const text of texts) {
    const trimmed = text.trim()
    if (trimmed.length >= MIN_TEXT_LENGTH && trimmed.length <= MAX_TEXT_LENGTH) useful.push(trimmed)
  }
  return useful
}
