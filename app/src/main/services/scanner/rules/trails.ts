/** What it means that something leads from one place to another. Harmless mods hardly ever let it arrive there. */

import type { Confidence } from '../../../../shared/records/scan.js'
import { outermost } from '../code-index.js'
import type { Secret } from '../flow/calls.js'
import type { Flow } from '../flow/index.js'
import type { RuleContext } from '../types.js'
import { place, START } from './evidence.js'

/** The game's login services: they have given out the key, so it is no secret to them. */
const LOGIN_HOST =
  /(?:^|\.)(?:mojang\.com|minecraft\.net|minecraftservices\.com|live\.com|xboxlive\.com|microsoft(?:online)?\.com)$/
/** Mods fetch their libraries and new versions from there. What lies there was looked at by others. */
const LIBRARY_HOST =
  /^(?:repo1\.maven\.org|repo\.maven\.apache\.org|libraries\.minecraft\.net|maven\.(?:fabricmc|neoforged|minecraftforge)\.net|(?:api|cdn)\.modrinth\.com)$/
const PROGRAM_ADDRESS = /^https?:\/\/\S+\.(?:exe|bat|cmd|ps1|vbs|scr|msi|jar)\b/i

/** Programs that run what they are told. */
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
  program: 'knows the address of a program',
  address: 'makes an address',
  script: 'names a program',
  startup: 'knows where programs start by themselves',
  picture: 'opens a picture',
  locked: 'unlocks data',
  self: 'looks for its own file',
}

/** One line for each way that something takes, however many there are between the same two places. */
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

/** What belongs to the player and leaves the computer. */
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
 * What comes from the web and is started, or becomes a part of the game. That it surely is a program tells its address,
 * or that the answer itself is the command.
 */
export function fetchedPrograms({ flows, textsIn }: RuleContext, exit: 'start' | 'code'): Fetched[] {
  return [...flows('program', exit), ...flows('web', exit), ...hiddenJars(flows, exit)].flatMap(flow => {
    const { secret, start, end, from, to, isSeen } = flow
    const found = (confidence: Confidence): Fetched => ({ line: lineOf(flow, 'runs something'), confidence })
    if (secret === 'address') return found('low')
    const address = typeof start.from === 'string' ? start.from : from
    if (LIBRARY_HOST.test(hostOf(address))) return []
    if (!isSeen) {
      const isProgram = textsIn(outermost(start.className)).some(text => PROGRAM_ADDRESS.test(text))
      return isProgram ? found('high') : []
    }
    const isProgram = PROGRAM_ADDRESS.test(address ?? '')
    // Parts of the mod itself are opened by their addresses too.
    if (exit === 'code') return isProgram ? found('high') : hostOf(address) === '' ? [] : found('medium')
    if (isProgram || hostOf(to) !== '') return runsIt(flow) ? found('high') : []
    const isOneClass = outermost(start.className) === outermost(end.className)
    return runsIt(flow) && isOneClass ? found('medium') : []
  })
}

/** False where the program is one that is there already, and only gets something to show. */
export function runsIt({ to }: Flow): boolean {
  return to === undefined || hostOf(to) !== '' || INTERPRETER.test(to) || PROGRAM_FILE.test(to)
}

/** Jars from addresses that stand nowhere. */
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

/** Puts what it fetches into a file whose name it doesn't say, and starts programs beside that. */
export function unnamedPrograms({ flows, users, textsIn }: RuleContext): string[] {
  const suspects = flows('web', 'file').filter(({ start: { className }, isSeen }) => {
    const name = outermost(className)
    return isSeen && users(START).has(name) && !textsIn(name).some(text => /\w\.\w{2,4}$/.test(text))
  })
  return linesOf(suspects, 'writes it to a file without a name')
}

/** Empty where the text is no address. */
export function hostOf(text: string | undefined): string {
  if (text === undefined || !/^(?:https?|wss?):\/\//i.test(text)) return ''
  try {
    return new URL(text).hostname
  } catch {
    return ''
  }
}
