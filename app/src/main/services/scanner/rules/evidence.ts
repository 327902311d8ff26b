/** What rules write about the calls they found, how sure they are, and the calls that several of them look for. */
import type {
  CallMatcher,
  CallRecord,
  ClassRecord,
  ConnectedCalls,
  RuleContext,
  RuleEvidence,
} from '../../../../shared/records/scan.js'
import { BY_REFERENCE } from '../context.js'

/** A search that stops early could be led astray by harmless classes in front. */
const MANY = 1000

const HTTP =
  'java/net/(?:URL|URLConnection|HttpURLConnection|http/HttpClient)$|javax/net/ssl/HttpsURLConnection$|okhttp3/(?:Call|OkHttpClient)$|org/apache/(?:http|hc)/.*HttpClient$'

/** Fetching something from the web, by Java's own means or by the usual libraries. */
export const FETCH: CallMatcher = {
  ownerRe: new RegExp(`^(?:${HTTP})`),
  nameRe: /^(?:openStream|openConnection|getInputStream|getContent|send|sendAsync|newCall|execute|enqueue)$/,
}

const ADDRESS: CallMatcher = { ownerRe: /^java\/net\/UR[IL]$/, nameRe: /^(?:<init>|create)$/ }

/** Anything that leaves the computer: a request can carry what was taken in its address alone. */
export const SEND: CallMatcher = {
  ownerRe: new RegExp(`^(?:${HTTP}|java/net/(?:Socket|DatagramSocket|http/WebSocket(?:\\$Builder)?)$)`),
  nameRe:
    /^(?:openStream|openConnection|getOutputStream|send|sendAsync|newCall|execute|enqueue|buildAsync|sendText|sendBinary)$/,
}

export const WRITE_FILE: CallMatcher = {
  ownerRe:
    /^java\/(?:io\/(?:FileOutputStream|FileWriter|RandomAccessFile)|nio\/file\/Files|nio\/channels\/FileChannel)$/,
  nameRe: /^(?:<init>|write|newOutputStream|newByteChannel|copy|transferFrom)$/,
}

/** Starting another program. */
export const START: CallMatcher = {
  ownerRe: /^java\/lang\/(?:Runtime|ProcessBuilder)$/,
  nameRe: /^(?:exec|start|startPipeline)$/,
}

/** Making code out of data. */
export const DEFINE: CallMatcher = { nameRe: /^define(?:Hidden|Anonymous)?Class$/ }

/** Opening a jar from anywhere as a part of the program. */
export const LOAD_JAR: CallMatcher = {
  ownerRe: /^java\/net\/URLClassLoader$/,
  nameRe: /^(?:<init>|newInstance)$/,
}

/** The game's own names for its session and the key in it: they differ with the loader and the version. */
export const SESSION_KEY: CallMatcher = {
  ownerRe: /^net\/minecraft\/(?:util\/Session|client\/User|class_320)$/,
  nameRe:
    /^(?:func_148254_d|func_111286_b|m_92547_|method_1674|method_1675|getToken|getAccessToken|getSessionI[dD])$/,
}
/** The game's way to prove to a server who is playing; the key goes to the login service alone. */
const LOGIN: CallMatcher = { ownerRe: /^com\/mojang\/authlib\//, nameRe: /^joinServer$/ }
const LOGIN_HOST =
  /(?:^|\.)(?:mojang\.com|minecraft\.net|minecraftservices\.com|live\.com|xboxlive\.com|microsoft(?:online)?\.com)$/

/** Where the key of the session is read and something is sent to others than the login service. */
export function sentSessionKeys({ connected, analysedClasses }: RuleContext): ConnectedCalls[] {
  const logins = new Set(connected(SESSION_KEY, LOGIN, MANY).map(({ first }) => first.className))
  return connected(SESSION_KEY, SEND, MANY).filter(({ first, second }) => {
    const involved = [first.className, second.className]
    const classes = analysedClasses.filter(({ name }) => involved.includes(name ?? ''))
    return !logins.has(first.className) && !talksToLoginOnly(classes)
  })
}

function talksToLoginOnly(classes: readonly ClassRecord[]): boolean {
  const hosts = classes
    .flatMap(({ literals }) => literals)
    .flatMap(text => /https?:\/\/([^/\s:?#]+)/i.exec(text)?.[1] ?? [])
  return hosts.length > 0 && hosts.every(host => LOGIN_HOST.test(host))
}

export interface Fetched {
  at: ConnectedCalls
  /** The address stands in the same class, and what is fetched becomes a file or code there. */
  isPlain: boolean
}

/** Classes that fetch something from the web and run something. */
export function runAfterFetching({ calls, connected, analysedClasses }: RuleContext): Fetched[] {
  const callers = (matcher: CallMatcher): Set<string> =>
    new Set(calls({ ...matcher, library: true }, Number.POSITIVE_INFINITY).map(({ className }) => className))
  // Java opens files of the mod itself by the same calls, but then there is no address.
  const addressed = callers(ADDRESS)
  const writers = callers(WRITE_FILE)
  return [START, DEFINE, LOAD_JAR].flatMap(next =>
    connected(FETCH, next, MANY)
      .filter(
        ({ first, second }) =>
          first.className === second.className &&
          (!first.owner.startsWith('java/net/URL') || addressed.has(first.className)) &&
          (next !== START || writers.has(first.className)),
      )
      .map(at => {
        const { literals = [] } = analysedClasses.find(({ name }) => name === at.first.className) ?? {}
        // Class loaders of all kinds do both, only not in one go.
        const becomesCode =
          next === START ? namesProgram(literals) : next === DEFINE && at.first.method === at.second.method
        return { at, isPlain: becomesCode && literals.some(text => /https?:\/\//i.test(text)) }
      }),
  )
}

/** Honest mods start programs as well, such as one for films, but those are already there or come in packs. */
export function namesProgram(texts: readonly string[]): boolean {
  return texts.some(text => /\.(?:exe|jar|bat|cmd|ps1|vbs|scr|msi)\b/i.test(text))
}

export function dotted(name: string): string {
  return name.replaceAll('/', '.')
}

/** Where a call stands. */
export function place({ className, method }: { className: string; method: string }): string {
  return method === BY_REFERENCE ? dotted(className) : `${dotted(className)}.${method}`
}

/** The last part of the called class's name, and the method. */
export function shortCall({ owner, name }: Pick<CallRecord, 'owner' | 'name'>): string {
  return `${owner.slice(owner.lastIndexOf('/') + 1)}.${name}`
}

/** For what honest mods do just as often: it is listed, and hardly weighs anything. */
export function faint(evidence: string[]): RuleEvidence {
  return { evidence, severity: 'low', confidence: 'low', kind: 'informational' }
}

/** For what fits nothing else than what the rule is named for. */
export function sure(evidence: string[]): RuleEvidence {
  return { evidence, confidence: 'high', kind: 'confirmed' }
}

/** The same for things that a mod is able to do: what it surely does wrong counts beside theft. */
export function harmful(evidence: string[]): RuleEvidence {
  return { ...sure(evidence), cap: 'theft' }
}
