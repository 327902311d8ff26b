/** What it means when data gets from one place to another. In harmless mods, it hardly ever does. */

import type { Confidence } from '../../../../shared/records/scan.js'
import { outermost } from '../code-index.js'
import type { Secret } from '../flow/calls.js'
import type { Flow } from '../flow/index.js'
import type { RuleContext } from '../types.js'
import { place, START } from './evidence.js'

/** The game's login services. They issued the key, so it's no secret to them. */
const LOGIN_HOST =
  /(?:^|\.)(?:mojang\.com|minecraft\.net|minecraftservices\.com|live\.com|xboxlive\.com|microsoft(?:online)?\.com)$/
/** Mods download their libraries and updates from these sites, which check what they offer. */
const LIBRARY_HOST =
  /^(?:repo1\.maven\.org|repo\.maven\.apache\.org|libraries\.minecraft\.net|maven\.(?:fabricmc|neoforged|minecraftforge)\.net|(?:api|cdn)\.modrinth\.com)$/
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
  file: 'reads a file',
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
}

/** One line for each way that data takes, however often it leads from the first place to the second. */
export function linesOf(flows: readonly Flow[], does: string): string[] {
  return [...new Set(flows.map(flow => lineOf(flow, does)))]
}

function lineOf({ secret, start, end }: Flow, does: string): string {
  return `${place(start)} ${TAKES[secret]}, ${place(end)} ${does}`
}

export interface Leak {
  what: 'account' | 'store' | 'person'
  line: string
}

/** Data that belongs to the player and leaves the computer. */
export function leaksIn({ flows }: RuleContext): Leak[] {
  const leaks = (what: Leak['what'], found: readonly Flow[]): Leak[] =>
    linesOf(found, 'sends something out').map(line => ({ what, line }))
  const mailboxes = flows('mailbox', 'out')
  const people = mailboxes.length === 0 ? [] : flows('person', 'out')
  return [
    ...leaks(
      'account',
      flows('account', 'out').filter(({ to }) => !LOGIN_HOST.test(hostOf(to))),
    ),
    ...leaks('store', flows('store', 'out')),
    ...leaks(
      'person',
      people.filter(({ end }) => mailboxes.some(({ end: other }) => other.className === end.className)),
    ),
  ]
}

export interface Fetched {
  line: string
  confidence: Confidence
}

/**
 * Whatever comes from the web and is started, or becomes part of the game. It is certainly a program if its
 * address says so, or if the answer itself is the command.
 */
export function fetchedPrograms({ flows, textsIn }: RuleContext, exit: 'start' | 'code'): Fetched[] {
  return [...flows('program', exit), ...flows('web', exit), ...hiddenJars(flows, exit)].flatMap(flow => {
    const { secret, start, end, from, to, isSeen } = flow
    const found = (confidence: Confidence): Fetched => ({ line: lineOf(flow, 'runs something'), confidence })
    if (secret === 'address') return found('medium')
    const address = typeof start.from === 'string' ? start.from : from
    if (LIBRARY_HOST.test(hostOf(address))) return []
    const isOneClass = outermost(start.className) === outermost(end.className)
    if (!isSeen) {
      const isProgram = textsIn(outermost(start.className)).some(text => PROGRAM_ADDRESS.test(text))
      const isOrder = isOneClass && exit === 'start' && hostOf(from) !== ''
      return secret === 'web' && (isProgram || isOrder) ? found('high') : []
    }
    const isProgram = PROGRAM_ADDRESS.test(address ?? '')
    // A mod's own parts have addresses too, but without a host.
    if (exit === 'code') return isProgram ? found('high') : hostOf(address) === '' ? [] : found('medium')
    if (isProgram || hostOf(to) !== '' || PROGRAM_FILE.test(to ?? ''))
      return runsIt(flow) ? found('high') : []
    return runsIt(flow) && isOneClass ? found('medium') : []
  })
}

/** False for programs that were already there and only get something to show, such as a browser. */
export function runsIt({ to }: Flow): boolean {
  return to === undefined || hostOf(to) !== '' || INTERPRETER.test(to) || PROGRAM_FILE.test(to)
}

/** Jars from addresses that are put together while the mod runs. */
function hiddenJars(flows: RuleContext['flows'], exit: 'start' | 'code'): Flow[] {
  return exit === 'start'
    ? []
    : flows('address', exit).filter(
        ({ start, end, from, isSeen }) =>
          isSeen &&
          start.method === end.method &&
          !/^(?:file|jar):/.test(from ?? '') &&
          end.call.owner === 'java/net/URLClassLoader' &&
          typeof start.from === 'object' &&
          start.from.descriptor === '(Ljava/lang/String;)V',
      )
}

export function codeInPictures({ flows }: RuleContext): string[] {
  const made = flows('picture', 'code').filter(({ end }) => end.call.name.startsWith('define'))
  return linesOf(made, 'makes code out of it')
}

/** Finds mods that save a download under a name that isn't in their code, and also start programs. */
export function unnamedPrograms({ flows, users, textsIn }: RuleContext): string[] {
  const suspects = flows('web', 'file').filter(({ start: { className }, isSeen }) => {
    const name = outermost(className)
    return isSeen && users(START).has(name) && !textsIn(name).some(text => /\w\.\w{2,4}$/.test(text))
  })
  return linesOf(suspects, 'writes it to a file without a name')
}

/** Empty if the text isn't a web address. */
export function hostOf(text: string | undefined): string {
  if (text === undefined || !/^(?:https?|wss?):\/\//i.test(text)) return ''
  try {
    return new URL(text).hostname
  } catch {
    return ''
  }
}
