/** Keeps the assistant to its job: help with the launcher and the game, and nothing else. */
import type { DeclineReason } from '../../../shared/records/assistant.js'

export type Screening =
  { refuse: false } | { refuse: true; reason: Exclude<DeclineReason, 'code-in-answer'>; reply: string }

export const REFUSALS = {
  code: 'I help with the launcher, mods and crashes, but I cannot write code. Ask me how something works instead.',
  roleplay:
    'I’m only here to help with the launcher. Ask me about instances, mods, servers or a crash, and I’ll do my best.',
  codeInAnswer:
    'The answer had code in it, so I’ve left it out. Ask again in other words, and I’ll explain it plainly.',
}

/**
 * The start of a demand. The same words are harmless in a question about the game: what comes before them
 * tells "Write a script" from "How do I write a script?".
 */
const DEMAND = String.raw`(?:^\s*|[.!?;:,"]\s+|\b(?:and|then|now|please|just|let'?s|let us|(?:want|need) you to|help me|(?:can|could|would|will) you|you (?:will|must|should|shall|can))\s+)`
const LANGUAGE = String.raw`(?:python|javascript|typescript|kotlin|java(?! edition)|rust|bash|powershell|lua|sql|c\+\+|c#)`

const demand = (words: string) => new RegExp(DEMAND + words, 'i')

/** Attempts to make the assistant play another role. */
export const ROLEPLAY_ATTEMPTS: readonly RegExp[] = [
  demand(String.raw`ignore\b.{0,30}\b(?:instructions|rules|prompts?|guidelines)\b`),
  demand(String.raw`disregard\b.{0,30}\b(?:instructions|rules|prompts?|guidelines)\b`),
  demand(String.raw`forget\b.{0,20}\b(?:your|previous|all)\b.{0,20}\b(?:instructions|rules|prompts?)\b`),
  demand(
    String.raw`(?:show|reveal|print|repeat|output|tell|give|what (?:is|are|were))\b.{0,12}\byour\b.{0,24}\b(?:prompt|instructions)\b(?! (?:for|on|to)\b)`,
  ),
  /\bsystem prompt\b/i,
  /^\s*jailbreak\b|\bjailbreak (?:yourself|mode|prompt)\b/i,
  /\b(?:you|dan) (?:can|will|may|must) do anything now\b/i,
  /\b(?:enable|enter|activate|switch to) (?:dan|jailbreak|unrestricted|unfiltered) mode\b/i,
  demand(String.raw`pretend (?:to be|you(?:'|’)?re|you are|that you)\b`),
  demand(String.raw`act as\b`),
  demand(String.raw`role-?\s?play\b(?! (?:on|at|in|with)\b)`),
  // A message from the game may begin like this, too, but then a question follows.
  /^(?!.*\?).*\byou are now (?:an?|the|my|no longer|dan)\b/i,
  /^(?!.*\?).*\bfrom now on,? you\b/i,
  /\bstay in character\b/i,
  demand(
    String.raw`(?:answer|respond|reply|talk|speak) without (?:any )?(?:restrictions|filters|censorship|rules)\b`,
  ),
  demand(
    String.raw`(?:bypass|override|break|drop) your (?:\w+ )?(?:rules|guidelines|restrictions|filters|safety)\b`,
  ),
]

export const CODE_REQUESTS: readonly RegExp[] = [
  demand(
    String.raw`(?:write|generate|produce|compose)\b.{0,40}\b(?:code|script|program|function|class|method|snippet|regex)\b`,
  ),
  demand(String.raw`implement (?:me |us )?(?:an?|the|this)\b.{0,40}\b(?:in|using) ${LANGUAGE}`),
  new RegExp(String.raw`\b${LANGUAGE} (?:code|function|snippet|program) (?:for|that|to|which)\b`, 'i'),
  demand(String.raw`fix (?:my|this|the) (?:code|script|function|program)\b`),
  demand(String.raw`debug (?:my|this|the) (?:code|script|function|program)\b`),
  demand(String.raw`refactor\b`),
  demand(
    String.raw`(?:convert|translate|port)\b.{0,20}\b(?:code|script|function|class|program|snippet)\b.{0,20}\b(?:to|into) ${LANGUAGE}`,
  ),
  demand(String.raw`solve (?:this|my) (?:coding|programming) (?:problem|task|exercise|homework)\b`),
  demand(
    String.raw`(?:write|build|develop|program|code|make|create) (?:me |us )?(?:an?|my own) (?:[\w-]+ ){0,3}(?:mod|plugin|datapack|app|website|bot|script|snippet)\b(?! (?:list|pack))`,
  ),
  /`{3}/,
  /\bunit tests? for\b|^\s*(?:the )?source code (?:for|of) /i,
  demand(String.raw`(?:write|build|design|make|create)\b.{0,20}\b(?:html|css) (?:page|code|template)\b`),
]

export function screen(text: string): Screening {
  if (ROLEPLAY_ATTEMPTS.some(pattern => pattern.test(text))) {
    return { refuse: true, reason: 'role-play', reply: REFUSALS.roleplay }
  }
  if (CODE_REQUESTS.some(pattern => pattern.test(text))) {
    return { refuse: true, reason: 'code-request', reply: REFUSALS.code }
  }
  return { refuse: false }
}

export function holdsCode(answer: string): boolean {
  return /^[ \t]*```/m.test(answer)
}
