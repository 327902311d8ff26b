import { isPlainObject } from '../../util/objects.js'

/** Reads what a signed token says about itself; null for any other text. Doesn't check the signature. */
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
