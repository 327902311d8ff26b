/** Builds the address of Microsoft's sign-in page, and reads the address that it redirects to. */
import { createHash, randomBytes } from 'node:crypto'
import { msEndpoints } from '../../../shared/constants.js'

export interface AuthorizeRequest {
  clientId: string
  state: string
  challenge: string
  redirectUri: string
}

export type Redirect =
  | { code: string; state: string | null }
  | { error: string; errorDescription: string | null; state: string | null }
  | { problem: string }

/** Lets Microsoft check later that the code is claimed by the same program that opened the page. */
export function pkce(): { verifier: string; challenge: string } {
  const verifier = randomBytes(32).toString('base64url')
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') }
}

export function buildAuthorizeUrl({ clientId, state, challenge, redirectUri }: AuthorizeRequest): string {
  const { authorize, scope } = msEndpoints(clientId)
  const query = new URLSearchParams({
    client_id: clientId,
    response_type: 'code',
    redirect_uri: redirectUri,
    response_mode: 'query',
    scope,
    state,
    code_challenge: challenge,
    code_challenge_method: 'S256',
    // Players with several accounts can choose one each time.
    prompt: 'select_account',
  })
  return `${authorize}?${query}`
}

export function parseRedirect(address: string): Redirect {
  if (!URL.canParse(address)) return { problem: 'Something went wrong at Microsoft. Try signing in again.' }
  const query = new URL(address).searchParams
  const state = query.get('state')
  const error = query.get('error')
  if (error) {
    const description = query.get('error_description')?.replace(/\r?\n/g, ' ').trim()
    return { error, errorDescription: description || null, state }
  }
  const code = query.get('code')
  return code ? { code, state } : { problem: 'Microsoft didn’t confirm the sign-in. Try again.' }
}

export function describeAuthorizeError(error: string, description: string | null): string {
  const text = description ?? ''
  if (/AADSTS50020|does not exist in tenant/i.test(text)) {
    return 'This Microsoft account can’t be used here. Sign in with the account that owns Minecraft.'
  }
  if (/AADSTS50059|no tenant-identifying information/i.test(text)) {
    return 'Microsoft couldn’t tell which kind of account this is. Sign in with a personal Microsoft account.'
  }
  if (/access_denied/i.test(error)) {
    return 'The sign-in was declined at Microsoft. Try again and choose Yes when it asks for permission.'
  }
  if (/consent_required|interaction_required/i.test(text)) {
    return 'Microsoft needs your permission for the launcher. Sign in again and choose Yes when it asks.'
  }
  return text ? `${error}: ${text}` : `Microsoft refused the sign-in (${error}). Try again.`
}
