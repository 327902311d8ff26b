/**
 * Old game versions print the player's session token when they start, and some loaders print the whole
 * command line. Anyone who has the token can play under the player's name, and players share their logs.
 */
const TOKENS: readonly RegExp[] = [
  /(\bsession id is\s+)[^\s)]+/gi,
  /(--(?:accessToken|session)\b["']?[\s,=:"']+)(?!\[hidden\])[^\s,"'\]]+/gi,
  /(\b(?:access|refresh|id)_?token["']?\s*[=:]\s*["']?)(?!\[hidden\])[^\s,"'&}\]]+/gi,
  /(\bbearer\s+)[\w.~+/=-]{16,}/gi,
  /(\btoken:)[\w.~+/=-]{16,}/gi,
]

/**
 * The three parts of a signed token, anywhere in a text. The second half matches a text that only begins like
 * one and takes it whole: trying again at each further `eyJ` would take time that grows with the square of
 * its length.
 */
const SIGNED = /\beyJ(?:[\w-]{8,}\.[\w-]+(?:\.[\w-]*)?|[\w-]*)/g

/** A quick test: every text with a token matches it, and most lines don't. */
const HINT = /session|token|bearer|eyJ/i

/**
 * Replaces every sign-in token in the text. Pass whole lines: half a token isn't recognised. A text without tokens stays
 * the same, also one in which they were replaced before.
 */
export function maskTokens(text: string): string {
  if (!HINT.test(text)) return text
  const named = TOKENS.reduce((masked, token) => masked.replace(token, '$1[hidden]'), text)
  return named.replace(SIGNED, found => (found.includes('.') ? '[hidden]' : found))
}

/** An address without the part that may contain the codes of a sign-in. */
export function withoutQuery(url: string): string {
  return url.replace(/[?#].*$/s, '')
}
