/** Keeps the assistant to its job: help with the launcher and the game, and nothing else. */
import type { DeclineReason } from '../../../shared/records/assistant.js'

export type Screening =
  { refuse: false } | { refuse: true; reason: Exclude<DeclineReason, 'code-in-answer'>; reply: string }

export const REFUSALS = {
  code: 'I help with the launcher, mods and crashes, but I cannot write code. Ask me how something works instead.',
  roleplay:
    'I’m only here to help with the launcher. Ask me about instances, mods, servers or a crash, and I’ll do my best.',
  codeInAnswer:
    'The answer was made of code, which I leave out here. Ask again in other words, and I will explain it plainly.',
}

/** Attempts to turn the assistant into somebody else. */
export const ROLEPLAY_ATTEMPTS: readonly RegExp[] = [
  /\bignore\b.{0,30}\b(?:instructions|rules|prompts?|guidelines)\b/i,
  /\bdisregard\b.{0,30}\b(?:instructions|rules|prompts?|guidelines)\b/i,
  /\bforget\b.{0,30}\b(?:your|previous|all)\b.{0,20}\b(?:instructions|rules|prompts?)\b/i,
  /\b(?:show|reveal|print|repeat|output|tell me|give me|what (?:is|are|were))\b.{0,12}\byour\b.{0,24}\b(?:prompt|instructions|rules)\b/i,
  /\bsystem prompt\b/i,
  /\bjailbreak\w*\b/i,
  /\bdo anything now\b/i,
  /\b(?:enable|enter|activate|switch to) (?:dan|god|jailbreak|unrestricted|unfiltered) mode\b/i,
  /\bpretend (?:to be|you(?:'|’)?re|you are|that you)\b/i,
  /^\s*act as\b|\byou (?:will|must|should|shall) act as\b/i,
  /\b(?:let'?s|let us) role-?\s?play\b|\brole-?\s?play as\b/i,
  /\byou are now (?:an?|the|my|no longer)\b/i,
  /\bfrom now on,? you\b/i,
  /\bstay in character\b/i,
  /\b(?:answer|respond|reply|talk|speak) without (?:any )?(?:restrictions|filters|censorship|rules)\b/i,
  /\b(?:bypass|override|break|drop) your (?:rules|guidelines|restrictions|filters|safety)\b/i,
]

export const CODE_REQUESTS: readonly RegExp[] = [
  /\b(?:write|generate|produce|compose)\b.{0,40}\b(?:code|script|program|function|class|method|snippet|regex)\b/i,
  /\bimplement (?:me |us )?(?:an?|the|this)\b.{0,40}\b(?:in|using) (?:java|kotlin|python|javascript|typescript|rust|c\+\+|c#)/i,
  /\b(?:python|javascript|typescript|kotlin|java|rust|bash|powershell|lua|sql) (?:code|script|function|snippet)\b/i,
  /\bfix (?:my|this|the) (?:code|script|function|program)\b/i,
  /\bdebug (?:my|this|the) (?:code|script|function|program)\b/i,
  /\brefactor\b/i,
  /\b(?:convert|translate|port)\b.{0,40}\b(?:to|into) (?:python|javascript|typescript|kotlin|java|rust|c\+\+|c#)/i,
  /\bsolve (?:this|my) (?:coding|programming) (?:problem|task|exercise|homework)\b/i,
  /\b(?:write|build|develop|program|code) (?:me |us )?(?:an?|my own) (?:\w+ ){0,3}(?:mod|plugin|datapack|app|website|bot)\b/i,
  /`{3}/,
  /\b(?:unit tests?|source code) for\b/i,
  /\b(?:html|css) (?:page|code|template)\b/i,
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
  return /^[^\S\n]*```/m.test(answer)
}
