/**
 * Old game versions print the player's session token when they start, and some loaders print the whole command
 * line. Whoever has the token can play under the player's name, and logs get shared.
 */
const TOKENS: readonly RegExp[] = [
  /(\bsession id is\s+)[^\s)]+/gi,
  /(--(?:accessToken|session)\b["']?[\s,=:"']+)[^\s,"'\]]+/gi,
  /(\b(?:access|refresh|id)_?token["']?\s*[=:]\s*["']?)[^\s,"'&}\]]+/gi,
  /(\bbearer\s+)[\w.~+/=-]{16,}/gi,
  /(\btoken:)[\w.~+/=-]{16,}/gi,
]

/**
 * The three parts of a signed token, wherever it stands. A text that only begins like one is taken along whole:
 * looking into it again at every `eyJ` would take a time that grows with the square of its length.
 */
const SIGNED = /\beyJ(?:[\w-]{8,}\.[\w-]+(?:\.[\w-]*)?|[\w-]*)/g

/** Found in every text that holds one of them; most lines need no closer look. */
const HINT = /session|token|bearer|eyJ/i

/** The text with every sign-in token replaced. Give it whole lines: half a token is not recognised. */
export function maskTokens(text: string): string {
  if (!HINT.test(text)) return text
  const named = TOKENS.reduce((masked, token) => masked.replace(token, '$1[hidden]'), text)
  return named.replace(SIGNED, found => (found.includes('.') ? '[hidden]' : found))
}
