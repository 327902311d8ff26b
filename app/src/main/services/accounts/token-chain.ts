/**
 * From a Microsoft token to one of the game services, by way of Xbox Live. Each refusal says why in plain
 * words.
 */
import { MS_OAUTH } from '../../../shared/constants.js'
import { CancelledError, HttpError } from '../../util/http/index.js'
import { logger } from '../../util/logger.js'
import { maskTokens } from '../../util/mask-tokens.js'
import { requireMsClientId, usesLauncherApp } from './client-id.js'
import { parseReply, post, type Reply, statusOf, textOrEmpty } from './requests.js'
import {
  acquireTitleXboxTokens,
  firstUser,
  GAME_RELYING_PARTY,
  SANDBOX,
  TOKEN_TYPE,
  XBOX_RELYING_PARTY,
  type XboxTokens,
  xboxErrorCode,
} from './signed-requests.js'

/** The person who signs in, as named by Microsoft. */
export interface IdTokenClaims {
  email: string
  name: string | null
}

const LOGGED_BODY_CHARACTERS = 400
const CONTRACT = { 'x-xbl-contract-version': '1' }

const ADULT_CHECK =
  'Xbox Live needs an adult’s permission. Sign in at xbox.com, follow the steps there, then try again.'
const XBOX_REFUSALS = new Map([
  [
    2148916227,
    'Xbox has banned this Microsoft account, so it can’t play online. You can ask about it at enforcement.xbox.com.',
  ],
  [
    2148916233,
    'This Microsoft account has no Xbox profile yet. Create one at xbox.com (it’s free), then sign in again.',
  ],
  [2148916235, 'Xbox Live isn’t available in the country of this account, so it can’t sign in to the game.'],
  [2148916236, ADULT_CHECK],
  [2148916237, ADULT_CHECK],
  [
    2148916238,
    'This account belongs to a child. An adult has to add it to their Microsoft family at account.microsoft.com/family first.',
  ],
])

const log = logger.scope('accounts')

export async function acquireXboxTokens(microsoftToken: string, signal?: AbortSignal): Promise<XboxTokens> {
  if (!usesLauncherApp()) return acquireUserXboxTokens(microsoftToken, signal)
  try {
    return await acquireTitleXboxTokens(microsoftToken, requireMsClientId(), signal)
  } catch (error) {
    const code = xboxErrorCode(error)
    throw code ? new Error(describeXstsError(code), { cause: error }) : error
  }
}

/** For client ids of applications that are registered with Microsoft. */
async function acquireUserXboxTokens(microsoftToken: string, signal?: AbortSignal): Promise<XboxTokens> {
  const options = { headers: CONTRACT, ...(signal ? { signal } : {}) }
  const user = await post(
    MS_OAUTH.xbl,
    {
      Properties: {
        AuthMethod: 'RPS',
        SiteName: 'user.auth.xboxlive.com',
        RpsTicket: `d=${microsoftToken}`,
      },
      RelyingParty: XBOX_RELYING_PARTY,
      TokenType: TOKEN_TYPE,
    },
    options,
  )
  const userToken = textOrEmpty(user.Token)
  const { uhs } = firstUser(user)
  if (!userToken || !uhs) throw new Error('Xbox Live doesn’t know this account. Try again in a few minutes.')
  const xsts = await post(
    MS_OAUTH.xsts,
    {
      Properties: { SandboxId: SANDBOX, UserTokens: [userToken] },
      RelyingParty: GAME_RELYING_PARTY,
      TokenType: TOKEN_TYPE,
    },
    options,
  ).catch(error => {
    // A lost connection doesn't mean that the account was refused.
    const refused = error instanceof HttpError && [400, 401, 403].includes(error.status ?? 0)
    throw refused ? new Error(describeXstsError(xboxErrorCode(error)), { cause: error }) : error
  })
  const xstsToken = textOrEmpty(xsts.Token)
  if (!xstsToken) throw new Error(describeXstsError(Number(xsts.XErr)))
  return { xstsToken, uhs, xuid: firstUser(xsts).xuid }
}

/**
 * The reply has the token for the game and how long it lasts. `user` is only used to name the player in an
 * error.
 */
export async function loginMinecraft(
  { xstsToken, uhs }: XboxTokens,
  user: IdTokenClaims | null,
  signal?: AbortSignal,
): Promise<Reply> {
  const identity = `XBL3.0 x=${uhs};${xstsToken}`
  const options = signal ? { signal } : {}
  const login = usesLauncherApp()
    ? post(MS_OAUTH.mcLauncherLogin, { platform: 'PC_LAUNCHER', xtoken: identity }, options)
    : post(MS_OAUTH.mcLogin, { identityToken: identity }, options)
  const reply = await login.catch(error => {
    if (error instanceof CancelledError || statusOf(error) !== 403) throw error
    const body = error instanceof HttpError ? (error.body ?? '') : ''
    log.warn(`The game services refused a sign-in: 403 ${maskTokens(body.slice(0, LOGGED_BODY_CHARACTERS))}`)
    const who = user ? `the account of ${user.name ?? user.email}` : 'this account'
    const refusal = `Minecraft didn’t accept ${who}. Check at minecraft.net that it owns the game, then sign in again.`
    throw new Error(describeMinecraftRefusal(body) ?? refusal, { cause: error })
  })
  if (!textOrEmpty(reply.access_token)) {
    throw new Error('Minecraft’s sign-in isn’t working right now. Try again in a few minutes.')
  }
  return reply
}

/** Explains why Xbox Live refused an account, by its error number. */
export function describeXstsError(code: unknown): string {
  return (
    XBOX_REFUSALS.get(Number(code)) ??
    'Xbox Live refused this account. Sign in at xbox.com to see what it needs, then try again.'
  )
}

/** Explains a refusal of the launcher's own application; null if that isn't the reason. */
export function describeMinecraftRefusal(body: unknown): string | null {
  if (!/invalid app registration/i.test(String(body ?? ''))) return null
  return usesLauncherApp()
    ? 'The game services don’t accept the application id that is set in the advanced settings. Clear it there, then sign in again.'
    : 'The game services haven’t approved this launcher yet. Sign in with a game session instead.'
}

/** Explains why Microsoft gave no token. */
export function describeTokenError({ body }: HttpError): string {
  const { error, error_description: description } = parseReply(body)
  const text = `${textOrEmpty(error)} ${textOrEmpty(description)}`
  const session = 'Sign in with a game session instead.'
  if (/AADSTS70002|marked as 'mobile'/i.test(text)) {
    return `This launcher isn’t set up for signing in with a code. ${session}`
  }
  if (/AADSTS700016|not found in the directory/i.test(text)) {
    return `Microsoft doesn’t know this launcher yet. ${session}`
  }
  if (/AADSTS65001|consent/i.test(text)) {
    return 'Microsoft needs your permission for the launcher. Sign in again and choose Yes when it asks.'
  }
  const [code] = /AADSTS\d+/.exec(text) ?? []
  return code
    ? `Microsoft refused the sign-in (${code}). Try again, or sign in with a game session.`
    : 'The sign-in at Microsoft didn’t work. Try again.'
}
