import { isPlainObject } from '../../util/objects.js'

/** What a token of three parts says about itself; null for all others. Nobody's signature is checked here. */
export function readTokenClaims(token: string): Record<string, unknown> | null {
  const parts = token.split('.')
  if (parts.length !== 3) return null
  try {
    const claims: unknown = JSON.parse(Buffer.from(parts[1] ?? '', 'base64url').toString())
    return isPlainObject(claims) ? claims : null
  } catch {
    return null
  }
}
