/** Signing in with Microsoft: in a window of the launcher or, if that can't open, with a code. */
import { randomBytes } from 'node:crypto'
import { msEndpoints } from '../../../shared/constants.js'
import type {
  DeviceLoginStart,
  LoginMode,
  LoginStart,
  WindowLoginStart,
} from '../../../shared/records/accounts.js'
import { messageOf } from '../../util/errors.js'
import { HttpError, sleep } from '../../util/http/index.js'
import { logger } from '../../util/logger.js'
import { buildAuthorizeUrl, describeAuthorizeError, parseRedirect, pkce } from './authorize.js'
import { requireMsClientId } from './client-id.js'
import { endFlow, failFlow, finishFlow, type LoginFlow, startFlow, updateFlow } from './flows.js'
import { RedirectUnavailableError, resolveRedirectUri } from './redirect-address.js'
import { oauthErrorCode, postForm, type Reply, statusOf, textOrEmpty } from './requests.js'
import { openSignIn, SIGN_IN_MS } from './sign-in-window.js'
import { describeTokenError } from './token-chain.js'

const DEVICE_PAGE = 'https://www.microsoft.com/link'
const DEFAULT_INTERVAL_S = 5
const MIN_INTERVAL_S = 2
const DEFAULT_LIFETIME_S = 900
const SLOW_DOWN_MS = 2000
const EXPIRED = 'The code has expired. Sign in again to get a new one.'
const DECLINED = 'The sign-in was declined at Microsoft. Sign in again if that was a mistake.'

const log = logger.scope('accounts')

/** Resolves as soon as the player can act. The rest is reported as events of the sign-in. */
export async function beginLogin({ mode = 'window' }: { mode?: LoginMode } = {}): Promise<LoginStart> {
  if (mode === 'device') return beginDeviceCodeLogin()
  try {
    return await beginWindowLogin()
  } catch (error) {
    if (error instanceof RedirectUnavailableError) throw error
    log.warn(`No sign-in window, so the player gets a code: ${messageOf(error)}`)
    return beginDeviceCodeLogin()
  }
}

async function beginWindowLogin(): Promise<WindowLoginStart> {
  const clientId = requireMsClientId()
  const redirectUri = await resolveRedirectUri()
  const { verifier, challenge } = pkce()
  const state = randomBytes(16).toString('base64url')
  const authorizeUrl = buildAuthorizeUrl({ clientId, state, challenge, redirectUri })
  const flow = startFlow('window', { status: 'waiting', redirectUri })
  const expiresAt = Date.now() + SIGN_IN_MS
  const { redirected } = await openSignIn({ authorizeUrl, redirectUri, signal: flow.signal }).catch(error => {
    endFlow(flow)
    throw error
  })
  redirected
    .then(address => {
      const code = readCode(address, state)
      return finishFlow(flow, signal => {
        const { token, scope } = msEndpoints(clientId)
        const form = {
          client_id: clientId,
          grant_type: 'authorization_code',
          code,
          redirect_uri: redirectUri,
          code_verifier: verifier,
          scope,
        }
        return postForm(token, form, { retries: 1, signal }).catch(error => {
          throw explained(error)
        })
      })
    })
    .catch(error => {
      if (flow.signal.aborted) updateFlow(flow, { status: 'cancelled' })
      else failFlow(flow, error)
    })
    .finally(() => endFlow(flow))
  return { flowId: flow.view.id, mode: 'window', status: 'waiting', expiresAt }
}

/**
 * The code in the address that ended the sign-in. Throws an error for the player if there is none, or if it
 * belongs to another sign-in.
 */
function readCode(address: string, state: string): string {
  const answer = parseRedirect(address)
  if ('problem' in answer) throw new Error(answer.problem)
  if ('error' in answer) throw new Error(describeAuthorizeError(answer.error, answer.errorDescription))
  if (answer.state !== state) {
    throw new Error('That answer was for an earlier sign-in. Sign in again.')
  }
  return answer.code
}

async function beginDeviceCodeLogin(): Promise<DeviceLoginStart> {
  const clientId = requireMsClientId()
  const { deviceCode: url, deviceCodeResponseType, scope } = msEndpoints(clientId)
  const form = {
    client_id: clientId,
    scope,
    ...(deviceCodeResponseType ? { response_type: deviceCodeResponseType } : {}),
  }
  const session = { cookie: '' }
  const flow = startFlow('device', {})
  const reply = await postForm(url, form, { retries: 1, session, signal: flow.signal }).catch(error => {
    endFlow(flow)
    throw explained(error)
  })
  const message = textOrEmpty(reply.message)
  const start = {
    userCode: textOrEmpty(reply.user_code),
    verificationUri: textOrEmpty(reply.verification_uri) || DEVICE_PAGE,
    expiresAt: Date.now() + 1000 * (Number(reply.expires_in) || DEFAULT_LIFETIME_S),
    intervalMs: 1000 * Math.max(MIN_INTERVAL_S, Number(reply.interval) || DEFAULT_INTERVAL_S),
    ...(message ? { message } : {}),
  }
  updateFlow(flow, { status: 'waiting', ...start })
  const { token } = msEndpoints(clientId)
  const poll = {
    client_id: clientId,
    scope,
    grant_type: 'urn:ietf:params:oauth:grant-type:device_code',
    device_code: textOrEmpty(reply.device_code),
  }
  // If the connection breaks for a moment, the code must not be lost.
  const ask = () => postForm(token, poll, { retries: 2, session, signal: flow.signal })
  waitForApproval(flow, ask, start)
    .catch(error => {
      if (!flow.signal.aborted) failFlow(flow, error)
    })
    .finally(() => endFlow(flow))
  return { flowId: flow.view.id, mode: 'device', ...start }
}

/** Keeps asking whether the player has entered the code, until they have or the code has expired. */
async function waitForApproval(
  flow: LoginFlow,
  ask: () => Promise<Reply>,
  { intervalMs, expiresAt }: { intervalMs: number; expiresAt: number },
): Promise<void> {
  let waitMs = intervalMs
  while (Date.now() < expiresAt) {
    await sleep(waitMs, flow.signal)
    const answer = await ask().catch(error => {
      const code = oauthErrorCode(error)
      if (code === '') throw error
      return code
    })
    if (typeof answer !== 'string') {
      await finishFlow(flow, async () => answer)
      return
    }
    switch (answer) {
      case 'authorization_pending':
        break
      case 'slow_down':
        waitMs += SLOW_DOWN_MS
        break
      case 'expired_token':
        updateFlow(flow, { status: 'expired', error: EXPIRED })
        return
      case 'authorization_declined':
      case 'access_denied':
        updateFlow(flow, { status: 'declined', error: DECLINED })
        return
      default:
        throw new Error(`Microsoft refused the sign-in (${answer}). Try again.`)
    }
  }
  updateFlow(flow, { status: 'expired', error: EXPIRED })
}

/** Explains to the player why Microsoft gave no code or token. */
function explained(error: unknown): unknown {
  const status = statusOf(error)
  if (error instanceof HttpError && (status === 400 || status === 401)) {
    return new Error(describeTokenError(error), { cause: error })
  }
  return error
}
