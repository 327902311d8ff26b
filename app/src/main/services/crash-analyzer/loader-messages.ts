/**
 * Reads what mod loaders say when mods can't run together: often the solution, and the mod that needs it.
 * Most of this is recognised by its form, because loaders use the player's language.
 */
import { type CrashLines, isOfLoader, isStackFrame } from './crash-lines.js'

export interface LoaderMessages {
  /** The loader's own sentences, beginning with its advice if there is any. */
  said: string[]
  complaints: Complaint[]
}

export interface Complaint {
  text: string
  /** Ids of the mods that can't run like this. Empty if the loader names only their files, in the text. */
  mods: string[]
  /** Id of the crash rule that means the same, if there is one. */
  rule: string | undefined
  /** The mod can't run together with another one. */
  isConflict?: boolean
}

const MAX_LINES = 2000
const MAX_SAID = 6
const MAX_LENGTH = 400

/** Errors that are followed by lists of what is wrong. */
const LISTS_FOLLOW =
  /(?:FormattedException|ModResolutionException|LoadingFailedException|ModLoadingException):|^\s*Failure message:/
const BULLET = /^(\s*)- (.+)/
const FAILURE = /^(\s*)Failure message: (.+)/
/** Names the mod whose failure follows: `-- MOD lantern --`, `-- Mod loading issue for: lantern --`. */
const FAILED_MOD = /^-- (?:MOD|Mod loading issue for:) (\S+) --/
/** An exception means that the mod itself failed, and not that the loader refused it. */
const THROWN = /\b(?:[a-z][\w$]*\.)+[A-Z][\w$]*(?:Exception|Error)\b/
/** The second half of a sentence from Forge, on its own line. */
const NOW = /^\s*(?:Currently, |We have found )/
/** Complaints in a single line of the log, each with the id of the mod that can't run. */
const SENTENCES: readonly RegExp[] = [
  /\bFound a duplicate mod (\S+) at .+/,
  /\bMod (\S+) .{1,80}: \S+\.jar, \S+\.jar$/,
  /\bMod ID: '[^']+', Requested by: '([^']+)'.*/,
  /\bMod ([a-z]\S*) (?:requires|only supports|conflicts with|is incompatible with) .+/,
  /(?<![\w-])([a-z][\w-]*) (?:requires|depends on|conflicts with|breaks) \{.+/,
  /\bmod .{1,80}\((\w[\w-]*)\) (?:requires mods |requires \[|does not wish to run in ).+/i,
  /\b(?:The mod|Mod) (\S+) \(.{1,80}?\) requires (?:mods |\[).+/,
  /\bMissing language \S+ version .+ wanted by .+/,
  /\b(?:Mod )?File \S.* needs language provider .+/,
  /^\s+(?:Mod )?File \S.*\.jar\b.*\b(?:Fabric|Quilt|(?:Neo)?Forge|LiteLoader)\b.*/,
  // With the mod's title instead of its id.
  /^[\s-]*([\w'’-]+(?: [\w'’-]+){0,6}) requires (?:any version|versions? .{1,80}) of [^,]+, .+/,
  /\b(?:Breakage|Dependency) for \{\S+ '([\w-]+)' .{1,200}\} on [\w-]+/,
]
/** An id in brackets followed by a version, as in `'Lantern' (lantern) 1.2 …`, is always an installed mod. */
const WITH_ID = /\(([a-z][a-z0-9_-]*)\) \S/
/** Ids of other mods, as in `of mod 'Oil' (oil)`, `{oil @ [*]}` or `incompatible with oil 2`. */
const OTHER_ID =
  /(?:[({]|incompatible with |\} on |only supports |version of )([a-z][a-z0-9_-]*)(?:[),]| |$)/g

const TWICE = /\bpresent in multiple files\b|\bduplicate mod\b|: \S+\.jar, \S+\.jar$/
const FOREIGN = /\.jar\b.*\b(?:Fabric|Quilt|(?:Neo)?Forge|LiteLoader)\b/
const CONFLICT =
  /in[ck]ompat|conflicts with|breaks \{|^Breakage for|only supports |несовмест|несумісн|不兼容|不相容|互換性/i
const JAVA = /\(java\)/
/** The game or a loader as a requirement, not as part of a version or file name. */
const PLATFORM =
  /(?<![\w.+/-])(?:minecraft|fabric-?loader|quilt_loader|(?:neo)?forge|(?:java|lowcode)fml)(?![\w.+/-])/i

/** Old loaders log their complaints in separate entries before the crash. */
export function loaderMessagesIn({ trace, details, earlier }: CrashLines): LoaderMessages {
  const messages = messagesIn([...trace, ...details])
  const thrower = trace.find(isStackFrame)
  const isComplete = messages.complaints.length > 0 || (thrower !== undefined && !isOfLoader(thrower))
  return isComplete ? messages : messagesIn(earlier)
}

function messagesIn(text: readonly string[]): LoaderMessages {
  const lines = text
    .filter(line => !isStackFrame(line))
    .slice(0, MAX_LINES)
    .map(line => line.slice(0, MAX_LENGTH).replace(/§./g, ''))
  // If there are two lists, the first gives advice and the second says which mod needs what.
  const [advice = [], reasons = advice] = listsIn(lines)
  const alone = [...failuresIn(lines), ...sentencesIn(lines)]
  const complaints = [...alone, ...reasons.map(text => complaintOf(text, WITH_ID.exec(text)?.[1]))]
  const said = [...advice, ...alone.map(({ text }) => text)]
  return { said: [...new Set(said.map(shown))].slice(0, MAX_SAID), complaints }
}

/** The lists below a loader's error. Indented lines are joined to the entry above them. */
function listsIn(lines: readonly string[]): string[][] {
  const start = lines.findIndex(line => LISTS_FOLLOW.test(line))
  const lists: string[][] = []
  let depth = -1
  for (const line of start < 0 ? [] : lines.slice(start + 1)) {
    const [, indent = '', text] = BULLET.exec(line) ?? []
    const list = lists.at(-1)
    if (text === undefined) depth = -1
    else if (depth < 0 || !list) {
      lists.push([text])
      depth = indent.length
    } else list.push(indent.length > depth ? `${list.pop()} ${text}` : text)
  }
  return lists
}

/** What a crash report says about each mod that wasn't loaded. */
function failuresIn(lines: readonly string[]): Complaint[] {
  let mod: string | undefined
  return lines.flatMap((line, index) => {
    if (line.startsWith('-- ')) mod = FAILED_MOD.exec(line)?.[1]
    const [, indent = '', first] = FAILURE.exec(line) ?? []
    if (first === undefined) return []
    const below = lines.slice(index + 1, index + 4)
    const end = below.findIndex(next => !next.startsWith(`${indent}\t`))
    const more = below
      .slice(0, end < 0 ? undefined : end)
      .map(next => next.trim())
      .filter(Boolean)
    const text = [first.trim(), ...more].join('. ')
    if (THROWN.test(text) || more.some(next => next.endsWith(':'))) return []
    if (TWICE.test(text)) return [complaintOf(text, undefined)]
    // If a mod needs something, a second line says what is installed instead.
    if (more.length > 0 || FOREIGN.test(text)) return [complaintOf(text, mod)]
    return [{ text, mods: mod ? [mod] : [], rule: undefined }]
  })
}

function sentencesIn(lines: readonly string[]): Complaint[] {
  return lines.flatMap((line, index) => {
    if (FAILURE.test(line)) return []
    const [sentence, mod] = SENTENCES.map(pattern => pattern.exec(line)).find(Boolean) ?? []
    if (!sentence) return []
    const next = lines[index + 1] ?? ''
    const text = NOW.test(next) ? `${sentence}. ${next.trim()}` : sentence
    return [complaintOf(text, mod)]
  })
}

/** A complaint about a mod that needs something else, or can't run together with another mod. */
function complaintOf(text: string, mod: string | undefined): Complaint {
  // The text names both files. Their id is the same.
  if (TWICE.test(text)) return { text, mods: [], rule: 'repeated-mods' }
  const isConflict = CONFLICT.test(text)
  const others = isConflict ? Array.from(text.matchAll(OTHER_ID), match => match[1] ?? '') : []
  const isForeign = isConflict || FOREIGN.test(text) || PLATFORM.test(text)
  return {
    text,
    mods: [...(mod ? [mod] : []), ...others],
    isConflict,
    rule: JAVA.test(text) ? 'jvm-start-failure' : isForeign ? 'mismatched-version' : 'unmet-dependency',
  }
}

/** Removes folders, because they contain the player's name. */
function shown(text: string): string {
  return text
    .replace(/ \((?:[A-Za-z]:)?[\\/][^)]*\)/g, '')
    .replace(/(?<!\w)(?:[A-Za-z]:[\\/]|\/)(?:[^\\/:,]+[\\/])+/g, '')
    .replace(/\bmods[\\/]/g, '')
}
