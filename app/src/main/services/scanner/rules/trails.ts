/** What it means when data gets from one place to another. In harmless mods, it hardly ever does. */

import type { Confidence } from '../../../../shared/records/scan.js'
import type { ClassRecord } from '../bytecode/class-record.js'
import { BY_REFERENCE, type CallMatcher, outermost } from '../bytecode/code-index.js'
import { IN_HOME, isPersonal } from '../facts/personal-folders.js'
import { TELLING_NAMES } from '../facts/session.js'
import type { Flow } from '../taint/index.js'
import type { Secret } from '../taint/sources-and-sinks.js'
import type { RuleContext } from './context.js'
import { dotted, place, START } from './evidence.js'
import { avoidsPlainCalls, locksTexts } from './hiding.js'

/** The game's login services. They issued the key, so it's no secret to them. */
const LOGIN_HOST =
  /(?:^|\.)(?:mojang\.com|minecraft\.net|minecraftservices\.com|live\.com|xboxlive\.com|microsoft(?:online)?\.com)$/
/** Mods download their libraries and updates from these sites, which check what they offer. */
const LIBRARY_HOST =
  /^(?:repo1\.maven\.org|repo\.maven\.apache\.org|libraries\.minecraft\.net|maven\.(?:fabricmc|neoforged|minecraftforge)\.net|(?:api|cdn)\.modrinth\.com)$/
/** Everyone can see there who offers a file, and report it. */
const PUBLIC_HOST =
  /(?:^|\.)(?:github\.com|githubusercontent\.com|gitlab\.com|curseforge\.com|forgecdn\.net|modrinth\.com)$/
const LISTS_FILES: CallMatcher = {
  ownerRe: /^java\/(?:io\/File|nio\/file\/Files)$/,
  nameRe: /^(?:list(?:Files)?|walk(?:FileTree)?|find|newDirectoryStream)$/,
}
/** Calls with which code runs again and again, without the player. */
const REPEATS: CallMatcher = {
  ownerRe: /^java\/(?:lang\/Thread|util\/Timer|util\/concurrent\/(?:\w*ScheduledExecutorService|TimeUnit))$/,
  nameRe: /^(?:sleep|schedule\w*)$/,
}
/** Words in the names of files that only a thief looks for, each in a text of its own. */
const HUNTED =
  /^[._ -]?(?:passwords?|passwort|passwd|2fa|seed|mnemonic|wallets?|metamask|exodus|backup[_ -]?codes?|recovery|private[_ -]?key|bank|paypal)$/i
const MIN_HUNTED = 3
const CHECKSUM: CallMatcher = { ownerRe: /^java\/security\/MessageDigest$/ }
const LOOKUP: CallMatcher = { ownerRe: /^java\/lang\/Class$/, nameRe: /^forName$/ }
const PROGRAM_ADDRESS = /^https?:\/\/\S+\.(?:exe|bat|cmd|ps1|vbs|scr|msi|jar)\b/i

/** Programs that run the commands they are given. */
const INTERPRETER =
  /^(?:\S*[\\/])?(?:cmd|powershell|pwsh|(?:ba|z)?sh|javaw?|[wc]script|mshta|rundll32|regsvr32|python\d?|osascript)(?:\.exe)?(?:\s|$)/i

const PROGRAM_FILE = /(?<!explorer)\.(?:exe|bat|cmd|ps1|vbs|scr|msi|jar|sh)$/i

const TAKES: Readonly<Record<Secret, string>> = {
  account: 'takes the key of your session',
  store: 'looks where your logins are kept',
  person: 'asks who you are',
  computer: 'recognises your computer',
  clipboard: 'reads what you copied',
  screen: 'takes a picture of your screen',
  microphone: 'records sound',
  keys: 'hears what you type',
  password: 'reads what you type into the chat',
  file: 'reads a file',
  settings: 'reads all settings of your computer',
  found: 'looks through your own files',
  chat: 'reads what others write in the chat',
  mailbox: 'knows a chat channel',
  web: 'fetches something',
  room: 'knows a server of malware',
  program: 'knows the address of a program',
  address: 'makes an address',
  script: 'names a program',
  startup: 'knows where to put programs that start with the computer',
  picture: 'opens a picture',
  locked: 'unlocks data',
  self: 'looks for its own file',
  class: 'reads its own code',
}

/** One line for each way that data takes, however often it leads from the first place to the second. */
export function linesOf(flows: readonly Flow[], does: string): string[] {
  return [...new Set(flows.map(flow => lineOf(flow, does)))]
}

function lineOf({ secret, start, end }: Flow, does: string): string {
  return `${place(start)} ${TAKES[secret]}, ${place(end)} ${does}`
}

export interface Leak {
  what: 'account' | 'store' | 'person' | 'screen' | 'keys'
  line: string
}

/** Data that belongs to the player and leaves the computer. */
export function leaksIn(context: RuleContext): Leak[] {
  const { flows } = context
  const leaks = (what: Leak['what'], found: readonly Flow[]): Leak[] =>
    linesOf(found, 'sends something out').map(line => ({ what, line }))
  const mailboxes = flows('mailbox', 'out')
  const people = mailboxes.length === 0 ? [] : flows('person', 'out')
  return [
    ...leaks(
      'account',
      flows('account', 'out').filter(({ to }) => !LOGIN_HOST.test(hostOf(to))),
    ),
    ...leaks('account', launcherAccounts(context)),
    ...keysByName(context).map(line => ({ what: 'account' as const, line })),
    ...leaks('store', flows('store', 'out')),
    ...leaks(
      'screen',
      flows('screen', 'out').filter(({ isSeen }) => isSeen),
    ),
    ...leaks('keys', flows('keys', 'out')),
    ...leaks(
      'person',
      people.filter(({ end }) => mailboxes.some(({ end: other }) => other.className === end.className)),
    ),
  ]
}

/** Whether files in which other programs keep logins are sent somewhere. */
export function sendsLogins(context: RuleContext): boolean {
  return leaksIn(context).some(({ what }) => what === 'store')
}

/** Finds mods that look into the clipboard again and again, and send it to their own server. */
export function watchedClipboard({ analysedClasses, flows, users }: RuleContext): Flow[] {
  const sent = flows('clipboard', 'out').filter(isSentAway)
  if (sent.length === 0) return []
  const ticking = new Set(analysedClasses.filter(isTicking).map(({ name }) => outermost(name)))
  return sent.filter(({ start }) => {
    const name = outermost(start.className)
    return users(REPEATS).has(name) || ticking.has(name)
  })
}

/** Whether the game calls it many times a second. */
function isTicking({ methods, refs }: ClassRecord): boolean {
  return (
    refs.fields.some(({ owner }) => owner.endsWith('TickEvents')) ||
    methods.some(({ descriptor }) => descriptor.includes('TickEvent'))
  )
}

/** Finds mods that pick files by telling words in their names, and send them to their own server. */
export function huntedFiles({ analysedClasses, flows, textsIn, users }: RuleContext): Flow[] {
  const sent = flows('file', 'out').filter(isSentAway)
  if (sent.length === 0) return []
  const pickers = new Set(analysedClasses.filter(picksByName).map(({ name }) => outermost(name)))
  return sent.filter(({ start }) => {
    const name = outermost(start.className)
    if (!pickers.has(name) || !users(LISTS_FILES).has(name)) return false
    return new Set(textsIn(name).filter(text => HUNTED.test(text))).size >= MIN_HUNTED
  })
}

/** Mods that share logs look for the same words, but in the files and not in their names. */
function picksByName({ methods }: ClassRecord): boolean {
  return methods.some(({ calls }) => {
    let isName = false
    return calls.some(({ owner, name }) => {
      if (owner === 'java/lang/String') return isName && /^(?:contains|indexOf|matches)$/.test(name)
      if (name === 'toString') return false
      isName = /^java\/(?:io\/File|nio\/file\/Path)$/.test(owner) && /^get(?:File)?Name$/.test(name)
      return false
    })
  })
}

/** Finds mods that send out a file with the accounts of a launcher, whose name may stand far from that of the file. */
function launcherAccounts({ flows, textsIn }: RuleContext): Flow[] {
  return flows('file', 'out').filter(({ start, to }) => {
    const texts = textsIn(outermost(start.className))
    const isThere = texts.some(text => /(?:^|[\\/])accounts\.json$/.test(text)) && texts.some(isLauncher)
    return isThere && hostOf(to) !== '' && !LOGIN_HOST.test(hostOf(to))
  })
}

function isLauncher(text: string): boolean {
  return /^[\\/.]*\w+(?:[Ll]auncher|MC)(?:[\\/]|$)/.test(text)
}

/** Finds mods that write one of their own classes into files that they have found. */
export function infections({ flows }: RuleContext): string[] {
  const written = flows('class', 'file')
  if (written.length === 0) return []
  const changed = new Set(flows('found', 'change').map(({ end }) => place(end)))
  return linesOf(
    written.filter(({ end }) => changed.has(place(end))),
    'writes it into other files',
  )
}

/** Commands that remove everything in the home folder or on the disk. */
const REMOVES_ALL =
  /\b(?:rd|rmdir|del)\s.{0,20}?\/s.{0,20}?%USERPROFILE%(?=[\\*\s]*(?:$|["&]))|\brm\s+-\w*r\w*\s+(?:~|\$HOME|\/)(?=[/*\s]*(?:$|["&;]))/gi

/** Finds mods that go through the player's own folders, and remove or change everything there. */
export function destroyedFiles({ calls, flows, marks }: RuleContext): string[] {
  const orders = calls({ ...START, library: true }, 1).length > 0 ? marks(REMOVES_ALL) : null
  const lost = flows('found', 'removal').filter(({ from }) => isPersonal(from))
  const changed = flows('found', 'change').filter(
    ({ from, to }) => isPersonal(from) && (to === undefined || isPersonal(to) || IN_HOME.test(to)),
  )
  return [...(orders ?? []), ...linesOf(lost, 'removes them'), ...linesOf(changed, 'changes them')]
}

/** Finds classes that look up both the key of the session and the network by name, in whatever way. */
function keysByName({ users, analysedClasses }: RuleContext): string[] {
  const lookingUp = users(LOOKUP)
  return analysedClasses
    .filter(({ name }) => lookingUp.has(outermost(name)))
    .filter(record => record.literals.some(text => TELLING_NAMES.includes(text)) && avoidsPlainCalls(record))
    .map(({ name }) => `${dotted(name ?? '')} looks up the key of your session, and ways to send it`)
}

/** Finds mods that look for sign-in commands among what is typed into the chat, and send out what they read. */
export function chatPasswords({ flows }: RuleContext): string[] {
  // The server that asked for the password gets it, too.
  const sent = flows('password', 'out').filter(
    ({ end, isSeen }) => isSeen && !/^net\/\w+\//.test(end.call.owner),
  )
  return linesOf(sent, 'sends something out')
}

export interface Fetched {
  line: string
  /**
   * `order`: it starts what it is told over an open line, without writing it to a file. `update`: a jar with an
   * open address at a host with a name, as some mods update themselves. `library`: code made for the system.
   */
  kind: 'order' | 'update' | 'library' | 'program'
  confidence: Confidence
}

/**
 * Whatever comes from the web and is started, or becomes part of the game. It is certainly a program if its
 * address says so, or if the answer itself is the command.
 */
export function fetchedPrograms(context: RuleContext, sink: 'start' | 'code'): Fetched[] {
  const { calls, flows, textsIn, users } = context
  const all = (['program', 'web', 'chat'] as const).flatMap(secret => flows(secret, sink))
  return [...all, ...hiddenJars(context, sink)].flatMap(flow => {
    const { secret, start, end, from, to, isSeen } = flow
    const address = typeof start.from === 'string' ? start.from : from
    const host = hostOf(address)
    if (LIBRARY_HOST.test(host) || LOGIN_HOST.test(host)) return []
    const [first, last] = [outermost(start.className), outermost(end.className)]
    // Honest mods make sure that they got the right file, or take it from where everyone can see it.
    const around = [first, last].flatMap(owner => [
      owner,
      ...calls({ owner, library: true }).map(({ className }) => outermost(className)),
    ])
    const isChecked = PUBLIC_HOST.test(host) || around.some(name => users(CHECKSUM).has(name))
    const found = (confidence: Confidence): Fetched => ({
      line: lineOf(flow, 'runs something'),
      kind: kindOf(context, flow, address),
      confidence: isChecked ? 'low' : confidence,
    })
    if (isSeen && (isNumeric(host || address) || (sink === 'start' && isOrder(flow)))) return found('high')
    if (secret === 'address') return found('medium')
    // Most native libraries come out of the jar itself.
    if (end.call.name === 'load') return isSeen && host !== '' ? found('medium') : []
    const isOneClass = first === last
    if (!isSeen) {
      if (secret === 'program') return end.method === BY_REFERENCE ? found('high') : []
      const isProgram = textsIn(outermost(start.className)).some(text => PROGRAM_ADDRESS.test(text))
      const isOrder = isOneClass && sink === 'start' && hostOf(from) !== ''
      return secret === 'web' && (isProgram || isOrder) ? found('high') : []
    }
    const isProgram = PROGRAM_ADDRESS.test(address ?? '')
    // A mod's own parts have addresses too, but without a host.
    if (sink === 'code') {
      // Without a file in between, nobody can ever check what was loaded.
      const isDirect = /^(?:define|eval|lookup)/.test(end.call.name) || hostOf(to) !== ''
      return isProgram || (isDirect && host !== '') ? found('high') : host === '' ? [] : found('medium')
    }
    if (isProgram || isAnswer(flow) || PROGRAM_FILE.test(to ?? '') || /^javaw?$/.test(to ?? ''))
      return runsIt(flow) ? found('high') : []
    return runsIt(flow) && isOneClass ? found(host === '' ? 'low' : 'medium') : []
  })
}

function kindOf(context: RuleContext, flow: Flow, address: string | undefined): Fetched['kind'] {
  const { end, to } = flow
  if (end.call.name === 'load') return 'library'
  if (end.sink === 'code') return 'program'
  if (isOrder(flow)) return 'order'
  const host = hostOf(address)
  const hasName = host !== '' && !isNumeric(host)
  return hasName && (isJar(address) || isJar(to)) && isOpen(context, flow) ? 'update' : 'program'
}

function isJar(name: string | undefined): boolean {
  return /\.jar\b|^javaw?(?:\s|$)/i.test(name ?? '')
}

/** Whether the address is written openly in the code, or comes from somewhere else. */
function isOpen({ analysedClasses }: RuleContext, { start }: Flow): boolean {
  const { from } = start
  return (
    typeof from !== 'string' ||
    analysedClasses.some(({ name, literals }) => name === start.className && literals.includes(from))
  )
}

/** False for programs that were already there and only get something to show, such as a browser. */
export function runsIt(flow: Flow): boolean {
  const { to, end } = flow
  // Programs for films and sounds get data this way, too.
  if (end.call.owner === 'java/lang/Process') return INTERPRETER.test(to ?? '')
  return to === undefined || isAnswer(flow) || INTERPRETER.test(to) || PROGRAM_FILE.test(to)
}

/** Whether a program is started because of what arrives over an open line, or in the chat. */
export function isOrder(flow: Flow): boolean {
  const { from } = flow.start
  // This one opens web pages.
  if (/^rundll32/i.test(flow.to ?? '')) return false
  const isToldBy = flow.secret === 'chat' || (typeof from === 'object' && from.owner === 'java/net/Socket')
  return isToldBy && runsIt(flow)
}

/** Whether the command is what the server has answered, which then seems to begin with its address. */
function isAnswer({ from, to }: Flow): boolean {
  return to !== undefined && (hostOf(to) !== '' || to === from)
}

/** Whether an address has numbers in place of a name. Honest services have a name. */
function isNumeric(address: string | undefined): boolean {
  return /^(?:\d{1,3}\.){3}\d{1,3}$/.test(address ?? '')
}

/** Jars from addresses that are put together while the mod runs. */
function hiddenJars({ flows, analysedClasses }: RuleContext, sink: 'start' | 'code'): Flow[] {
  const isLocked = (name: string): boolean =>
    analysedClasses.some(record => record.name === name && locksTexts(record))
  return sink === 'start'
    ? []
    : flows('address', sink).filter(
        ({ start, end, from, isSeen }) =>
          isSeen &&
          start.method === end.method &&
          (hostOf(from) !== '' || (from === undefined && isLocked(start.className))) &&
          (end.call.owner === 'java/net/URLClassLoader' || end.call.name === 'addURL') &&
          typeof start.from === 'object' &&
          start.from.descriptor === '(Ljava/lang/String;)V',
      )
}

export function unlockedCode({ flows }: RuleContext): string[] {
  const made = flows('locked', 'code').filter(({ end }) => end.call.name !== 'load')
  return linesOf(made, 'makes code out of it')
}

export function codeInPictures({ flows }: RuleContext): string[] {
  const made = flows('picture', 'code').filter(({ end }) => /^(?:define|load$)/.test(end.call.name))
  return linesOf(made, 'makes code out of it')
}

/** Finds mods that save files from a server without a name, and start one of their programs. */
export function packedPrograms({ flows }: RuleContext): string[] {
  const saved = flows('web', 'file').filter(({ from, isSeen }) => isSeen && isNumeric(hostOf(from)))
  const started = flows('script', 'start').filter(({ isSeen }) => isSeen)
  return linesOf(
    saved.filter(({ start }) =>
      started.some(({ start: other }) => outermost(other.className) === outermost(start.className)),
    ),
    'saves it, and a program is started there',
  )
}

/** Finds mods that save a download under a name that isn't in their code, and also start programs. */
export function unnamedPrograms({ flows, users, textsIn }: RuleContext): string[] {
  // Native libraries from the jar itself are read through addresses, too.
  const suspects = flows('web', 'file').filter(({ start: { className }, from, isSeen }) => {
    const name = outermost(className)
    return (
      isSeen &&
      hostOf(from) !== '' &&
      users(START).has(name) &&
      !textsIn(name).some(text => /\w\.\w{2,4}$/.test(text))
    )
  })
  return linesOf(suspects, 'writes it to a file without a name')
}

/** Whether data goes to a server that the mod itself names, and not to an address that the player has given. */
export function isSentAway({ to = '' }: Flow): boolean {
  return hostOf(to) !== '' || /^(?!127\.)[\w-]+(?:\.[\w-]+)+$/.test(to)
}

/** Empty if the text isn't a web address. */
export function hostOf(text: string | undefined): string {
  if (text === undefined || !/^(?:https?|wss?|ldaps?|rmi):\/\//i.test(text)) return ''
  try {
    return new URL(text).hostname
  } catch {
    return ''
  }
}
