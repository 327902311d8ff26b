import { windowOf } from './context.js'
import { crashLinesIn, isStackFrame, withoutChatter } from './crash-lines.js'
import { loaderMessagesIn } from './loader-messages.js'

const LENGTH = 9000 // characters
/** Places in the code that are kept for each error, beginning with the innermost. */
const FRAMES_KEPT = 12
const CHAT = /\[CHAT\]|^\s*<[^>]{1,20}> /
/** One line of details in a crash report: `	All players: 1 total; …`. */
const DETAIL = /^\s+([A-Z][\w' ]{1,40}): /
/** Details that are about the crash. The others describe players, worlds and the computer. */
const ABOUT_CRASH =
  /^(?:Caused by(?: \d+)?|Suppressed|Mod ID|Mod File|Failure message|Exception message|Entity Type|Block Entity Type|Block|Block type|Item Type|Screen name)$/i

/** How games log the names of players and worlds. */
const NAMINGS: readonly RegExp[] = [
  // Under Fabric, the classes of players have generated names.
  /(?:Player\w*|class_(?:3222|745|746))\['([^'\n]+)'\/\d/g,
  /\bUUID of player (\S+) is\b/g,
  // The player's own, who may have another account by now.
  /\bSetting user: (\S+)/g,
  /--username\b[\s,=]+([^\s,\]]+)/g,
  /(?<!\S)(\S+)\[\/[^\]\s]+\] logged in\b/g,
  /(?<!\S)(\S+) (?:joined|left) the game$/g,
  /(?<!\S)<([^\s>]+)> /g,
  /\b\w+Level\[([^\]\n]+)\]/g,
  /\bLevel name: (.+)/g,
]
/** The usual name of a world, which is also part of ordinary sentences. */
const NO_NAME = /^(?:new )?world$/i
const MAX_NAMES = 200

/** Players and worlds that the log names. Errors may contain the same names in any place. */
export function namesIn(log: string): string[] {
  const found = windowOf(log).flatMap(line => NAMINGS.flatMap(naming => [...line.matchAll(naming)]))
  const names = new Set(found.map(([, name = '']) => name.trim()))
  return [...names].filter(name => !NO_NAME.test(name)).slice(0, MAX_NAMES)
}

/**
 * The lines of the log that show why the game crashed, without anything else that happened. `clean` removes what
 * is private before the text is cut, because half a name or folder isn't recognised.
 */
export function crashExcerpt(log: string, clean: (text: string) => string = text => text): string {
  const lines = windowOf(log)
  const crash = crashLinesIn(lines)
  if (!crash)
    return clean(reasonsOnly(withoutChatter(lines)))
      .slice(-LENGTH)
      .trim()
  const { said } = loaderMessagesIn(crash)
  const details = crash.details.filter(line => DETAIL.test(line))
  return clean(reasonsOnly([...said, ...crash.trace, ...details]))
    .slice(0, LENGTH)
    .trim()
}

function reasonsOnly(lines: readonly string[]): string {
  let frames = 0
  const kept = lines.filter(line => {
    frames = isStackFrame(line) ? frames + 1 : 0
    const detail = DETAIL.exec(line)?.[1]
    return frames <= FRAMES_KEPT && !CHAT.test(line) && (!detail || ABOUT_CRASH.test(detail))
  })
  return kept.join('\n')
}
