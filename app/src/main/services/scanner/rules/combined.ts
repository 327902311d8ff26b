/** Finds combinations of traits: harmless mods have each of them, but hardly ever all in one place. */

import { outermost } from '../code-index.js'
import type { CallMatcher, CallRecord, RuleContext } from '../types.js'
import { DEFINE, dotted, FETCH, HTTP_ADDRESS, LOAD_JAR, place, SEND, START, WRITE_FILE } from './evidence.js'

const ADDRESS: CallMatcher = { ownerRe: /^java\/net\/UR[IL]$/, nameRe: /^(?:<init>|create)$/ }

/** The game's own names for its session and the key in it: they differ with the loader and the version. */
export const SESSION_KEY: CallMatcher = {
  ownerRe: /^net\/minecraft\/(?:util\/Session|client\/User|class_320)$/,
  nameRe:
    /^(?:func_148254_d|func_111286_b|m_92547_|method_1674|method_1675|getToken|getAccessToken|getSessionI[dD])$/,
}

/** Those that stand for nothing else, so that a text alone tells what is looked up by name. */
export const SESSION_KEY_NAMES = [
  'func_148254_d',
  'field_148258_c',
  'm_92547_',
  'f_92536_',
  'method_1674',
  'field_1983',
]
export const ACCOUNT_NAME = new RegExp(`(?<![a-z_])(?:${SESSION_KEY_NAMES.join('|')})(?!\\d)`)
const ACCOUNT_TEXT = new RegExp(`${ACCOUNT_NAME.source}|launcher_accounts`)

/** Files in which other programs keep what signs you in. */
const STORE_TEXT =
  /(?:^|[\\/])(?:Login Data|Local Storage)(?:$|[\\/])|User Data[\\/]|Network[\\/]Cookies|cookies\.sqlite|key[34]\.db|logins\.json|[\\/]tdata\b|wallet\.dat/

/** A chat channel that the mod itself chose, and not the player. */
export const MAILBOX =
  /\bdiscord(?:app)?\.com\/api\/(?:v\d+\/)?webhooks\/\d{17,20}\/[\w-]{60,}|api\.telegram\.org\/bot\d{6,}:[\w-]{30,}/i
const PERSON_TEXT =
  /^(?:user\.name|user\.home|USERNAME|COMPUTERNAME)$|\b(?:ipify\.org|checkip\.amazonaws\.com|ip-api\.com|ipinfo\.io|icanhazip\.com|ifconfig\.me)\b/

/** The game's way to prove to a server who is playing; the key goes to the login service alone. */
const LOGIN: CallMatcher = { ownerRe: /^com\/mojang\/authlib\//, nameRe: /^joinServer$/ }
const LOGIN_HOST =
  /(?:^|\.)(?:mojang\.com|minecraft\.net|minecraftservices\.com|live\.com|xboxlive\.com|microsoft(?:online)?\.com)$/

export interface Leak {
  what: 'account' | 'store' | 'person'
  line: string
  /** More than one step lies between taking and sending, so they may have nothing to do with each other. */
  isFar: boolean
}

/** Several rules ask for the same. The classes stand for the mod. */
const knownLeaks = new WeakMap<RuleContext['analysedClasses'], Leak[]>()

/** Classes that know where the keys to your accounts are, next to those that send something out. */
export function leaksIn(context: RuleContext): Leak[] {
  const leaks = knownLeaks.get(context.analysedClasses) ?? findLeaks(context)
  knownLeaks.set(context.analysedClasses, leaks)
  return leaks
}

function findLeaks(context: RuleContext): Leak[] {
  const holders = holdersIn(context)
  const senders = context.users(SEND)
  if (holders.size === 0 || senders.size === 0) return []
  const ways = waysTo(context, senders)
  const logins = waysTo(context, context.users(LOGIN))
  return [...holders]
    .flatMap(([holder, { what, knows }]) => {
      const way = ways.get(holder)
      if (!way) return []
      const logsIn =
        logins.get(holder)?.isFar === false || talksToLoginOnly(context, holder, way.call.className)
      if (what === 'account' && logsIn) return []
      return { what, line: `${knows}, ${place(way.call)} sends something out`, isFar: way.isFar }
    })
    .sort((a, b) => Number(a.isFar) - Number(b.isFar))
}

interface Holder {
  what: Leak['what']
  knows: string
}

function holdersIn({ users, strings, analysedClasses }: RuleContext): Map<string, Holder> {
  const holders = new Map<string, Holder>()
  for (const [name, call] of users(SESSION_KEY)) {
    holders.set(name, { what: 'account', knows: `${place(call)} reads the key` })
  }
  // Saves going through all classes, since hardly any mod says such things.
  const classes = strings([ACCOUNT_TEXT, STORE_TEXT, MAILBOX], 1) ? analysedClasses : []
  for (const { name, literals } of classes) {
    const holder = outermost(name)
    const note = (what: Leak['what'], text: string | undefined): void => {
      if (text === undefined || holders.has(holder)) return
      holders.set(holder, { what, knows: `${dotted(holder)} knows ${text.slice(0, 60)}` })
    }
    const find = (pattern: RegExp): string | undefined => literals.find(text => pattern.test(text))
    note('account', find(ACCOUNT_TEXT))
    note('store', find(STORE_TEXT))
    if (find(MAILBOX)) note('person', find(PERSON_TEXT))
  }
  return holders
}

function talksToLoginOnly({ textsIn }: RuleContext, ...classes: string[]): boolean {
  const hosts = classes
    .flatMap(name => textsIn(outermost(name)))
    .flatMap(text => /https?:\/\/([^/\s:?#]+)/i.exec(text)?.[1] ?? [])
  return hosts.length > 0 && hosts.every(host => LOGIN_HOST.test(host))
}

interface Way {
  call: CallRecord
  /** Two calls away, and not in the class itself or in one next to it. */
  isFar: boolean
}

/** For each class, the nearest of those looked for. */
function waysTo(
  { neighbours }: RuleContext,
  targets: ReadonlyMap<string, CallRecord>,
): ReadonlyMap<string, Way> {
  const ways = new Map([...targets].map(([name, call]) => [name, { call, isFar: false }]))
  for (const isFar of [false, true]) {
    for (const [name, { call }] of [...ways]) {
      for (const next of neighbours(name)) if (!ways.has(next)) ways.set(next, { call, isFar })
    }
  }
  return ways
}

export interface Fetched {
  line: string
  /** Whether it surely is a program, or just could be one. */
  certainty: 'sure' | 'likely' | 'vague'
  /** It runs within the game. */
  isCode: boolean
}

/** Mods fetch their libraries and new versions from there. What lies there was looked at by others. */
const LIBRARY_HOST =
  /\b(?:repo1\.maven\.org|repo\.maven\.apache\.org|libraries\.minecraft\.net|maven\.(?:fabricmc|neoforged|minecraftforge)\.net|(?:api|cdn)\.modrinth\.com)\b/i

const PROGRAM = 'exe|bat|cmd|ps1|vbs|scr|msi'
const PROGRAM_NAME = new RegExp(`\\.(?:${PROGRAM}|jar)\\b`, 'i')
const PROGRAM_ADDRESS = new RegExp(`https?://\\S{1,300}\\.(?:${PROGRAM})\\b`, 'i')
const JAR_ADDRESS = /https?:\/\/\S{1,300}\.jar\b/i

/** Not those that fetch classes for the program they belong to, as loaders of all kinds do. */
const FETCH_ANYTHING: CallMatcher = {
  ...FETCH,
  methodRe: /^(?!(?:find|load)Class$|(?:find|get)Resource)/,
}

/** Classes that fetch something from the web and run something. */
export function fetchedPrograms(context: RuleContext): Fetched[] {
  const { users, textsIn } = context
  const starters = users(START)
  let waysToStart: ReadonlyMap<string, Way> | undefined
  // Java opens files of the mod itself by the same calls, but then there is no address.
  return [...users(ADDRESS)].flatMap(([name, address]) => {
    const fetch = users(FETCH).get(name)
    const start = starters.get(name)
    const define = users(DEFINE).get(name)
    const load = users(LOAD_JAR).get(name)
    const isWritten = users(WRITE_FILE).has(name)
    const texts = textsIn(name).filter(text => !LIBRARY_HOST.test(text))
    const says = (pattern: RegExp): boolean => texts.some(text => pattern.test(text))
    const found = (next: CallRecord, certainty: Fetched['certainty']): Fetched => ({
      line: `${place(fetch ?? address)} fetches something, ${place(next)} runs something`,
      certainty,
      isCode: next === define || next === load,
    })
    const isProgram = isWritten && says(HTTP_ADDRESS) && namesProgram(texts)

    if (fetch && start && isWritten) return found(start, isProgram ? 'sure' : 'vague')
    if (fetch && define) {
      return found(define, says(HTTP_ADDRESS) && users(FETCH_ANYTHING).has(name) ? 'sure' : 'vague')
    }
    if (load && !isWritten && says(JAR_ADDRESS)) return found(load, 'sure')
    if (load && isProgram) return found(load, 'likely')
    const isOutside = address.descriptor.startsWith('(Ljava/lang/String;') && !says(/^(?:file|jar):/)
    if (load && (fetch || isOutside)) return found(load, 'vague')
    if (!fetch || !isProgram) return []
    waysToStart ??= waysTo(context, starters)
    const way = waysToStart.get(name)
    return way ? found(way.call, says(PROGRAM_ADDRESS) ? 'sure' : 'likely') : []
  })
}

/** The colours of a picture, one by one. */
const PIXELS: CallMatcher = {
  ownerRe: /^java\/awt\/image\/(?:BufferedImage|Raster|WritableRaster|DataBuffer\w*)$/,
  nameRe: /^get(?:RGB|Pixels?|DataElements|Data)$/,
}

export function codeInPictures(context: RuleContext): string[] {
  return inOneClass(context, PIXELS, DEFINE).map(([pixels]) => `${place(pixels)} makes code out of a picture`)
}

/**
 * Honest mods start programs as well, such as one for films, but those are already there or come in packs.
 */
export function namesProgram(texts: readonly string[]): boolean {
  return texts.some(text => PROGRAM_NAME.test(text))
}

/** Where one class makes both calls. */
export function inOneClass(
  { users }: RuleContext,
  first: CallMatcher,
  second: CallMatcher,
): [first: CallRecord, second: CallRecord][] {
  const others = users(second)
  return [...users(first)].flatMap(([name, call]): [CallRecord, CallRecord][] => {
    const other = others.get(name)
    return other ? [[call, other]] : []
  })
}
