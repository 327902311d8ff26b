/**
 * Takes the place of Microsoft's identity platform: the page on which players sign in, and the endpoints for
 * codes and tokens.
 */
import { createHash, randomBytes, randomInt } from 'node:crypto'
import { type MicrosoftEndpoints, MS_OAUTH } from '#app/shared/constants.js'
import type { Answer, WorldRequest } from '../file-server.js'
import { demand, type Grant, type Ledger, type Player, Refusal, readableToken } from './ledger.js'

/** Client ids of an application that the network's owners could have registered, and of an older kind. */
export const DIRECTORY_CLIENT = MS_OAUTH.clientId
export const LIVE_CLIENT = '0000000040123456'

/**
 * A test changes these fields while the world runs. They are read when a request arrives, so a
 * change counts from the next request on, but a device code that was already issued keeps its
 * lifetime.
 */
export interface Microsoft {
  /** How long a code for another device is valid, in seconds. */
  codeLifetime: number
  /** Replies to the next polls, in place of the usual ones. */
  nextPolls: string[]
  /** No page can be shown, so the launcher has to use a code. */
  isPageDown: boolean
  /** Renewals bring no new refresh token, because the old one stays valid. */
  keepsRefreshTokens: boolean
  /** Changes the address on which the next sign-in in a page ends. */
  changeRedirect: ((address: URL) => void) | undefined
  /** What the player does on the page for codes. */
  enterCode(userCode: string, player: Player | 'declines'): void
}

/** The redirect addresses that each application has registered. */
const CLIENTS = new Map([
  [DIRECTORY_CLIENT, { endpoints: MS_OAUTH.entra, redirects: [MS_OAUTH.entra.redirectUri] }],
  [LIVE_CLIENT, { endpoints: MS_OAUTH.live, redirects: [MS_OAUTH.live.redirectUri] }],
])
/**
 * The Live reply with a device code sets this cookie, and the Live polls for that code must send
 * exactly this string as their whole cookie header.
 */
const COOKIE = 'uaid=8a1f0c'
const HOUR_S = 3600
const MONTHS_S = 90 * 86_400

/**
 * Registers three routes for each of the two endpoint sets and returns the object that steers
 * them. A player gets in by one of two paths: authorize grants a code after the form, or the
 * device route hands out a pair of codes and enterCode records the answer. Both end at the token
 * route.
 */
export function playMicrosoft(ledger: Ledger): Microsoft {
  const microsoft: Microsoft = {
    codeLifetime: 900,
    nextPolls: [],
    isPageDown: false,
    keepsRefreshTokens: false,
    changeRedirect: undefined,
    enterCode(userCode, player) {
      const request = waiting.get(userCode)
      if (!request) throw new Error(`Nobody waits for the code ${userCode}`)
      // The answer is written into the grant itself, where the next poll reads it. This relies on
      // the ledger handing out the same object whenever it finds this device code.
      Object.assign(request, player === 'declines' ? { declined: true } : { player })
    },
  }
  const waiting = new Map<string, Grant>()
  for (const endpoints of [MS_OAUTH.entra, MS_OAUTH.live]) {
    ledger.route(endpoints.authorize, request => authorize(ledger, microsoft, endpoints, request))
    ledger.route(endpoints.deviceCode, request => {
      const form = readForm(request)
      const client = checkClient(endpoints, form)
      demandForm(form, { response_type: endpoints.deviceCodeResponseType ?? null })
      const user_code = Array.from({ length: 8 }, () => 'BCDFGHJKLMNPQRSTVWXZ'[randomInt(20)]).join('')
      // The ledger keeps the grant for months, while the lifetime that the launcher is told goes
      // into endsAt. A late poll therefore still finds the grant and gets expired_token instead of
      // bad_verification_code.
      const device_code = ledger.grant('device-code', MONTHS_S, { clientId: form.get('client_id') ?? '' })
      const grant = ledger.find('device-code', device_code)
      if (grant) waiting.set(user_code, Object.assign(grant, { endsAt: ledger.now() + codeMs(microsoft) }))
      const isLive = client === MS_OAUTH.live
      const verification_uri = 'https://www.microsoft.com/link'
      return {
        headers: isLive ? { 'set-cookie': `${COOKIE}; domain=login.live.com; secure; httponly` } : {},
        body: {
          user_code,
          device_code,
          verification_uri,
          interval: 1,
          expires_in: microsoft.codeLifetime,
          ...(isLive ? {} : { message: `Open ${verification_uri} and enter the code ${user_code}.` }),
        },
      }
    })
    ledger.route(endpoints.token, request => token(ledger, microsoft, endpoints, request))
  }
  return microsoft
}

/**
 * GET and POST pass the same checks, because the form has no action and so posts to the page's own
 * address, query included. An unknown client or redirect address ends on an error page, since
 * there is no registered address to send the browser to.
 */
function authorize(
  ledger: Ledger,
  { changeRedirect, isPageDown }: Microsoft,
  endpoints: MicrosoftEndpoints,
  request: WorldRequest,
): Answer {
  if (isPageDown) return { breaks: { how: 'close' } }
  const { query } = request
  const client = CLIENTS.get(query.get('client_id') ?? '')
  if (client?.endpoints !== endpoints) {
    return errorPage('AADSTS700016: The application was not found in the directory.')
  }
  const redirect = query.get('redirect_uri') ?? ''
  if (!client.redirects.includes(redirect)) {
    return errorPage(
      'invalid_request: The provided value for the input parameter &#39;redirect_uri&#39; is not valid. The expected value is a URI which matches a redirect URI registered for this client application.',
    )
  }
  demandForm(query, {
    response_type: 'code',
    response_mode: 'query',
    scope: endpoints.scope,
    code_challenge_method: 'S256',
  })
  const challenge = query.get('code_challenge') ?? ''
  // A SHA-256 digest has 32 bytes, which base64url writes as 43 characters without padding. The
  // token route hashes the verifier and compares the result with this text.
  demand(/^[\w-]{43}$/.test(challenge), 'the challenge makes no sense')
  const state = query.get('state') ?? ''
  demand(state, 'there is no state')
  if (request.method === 'GET') return signInPage('')

  const form = new URLSearchParams(String(request.body))
  const target = new URL(redirect)
  if (form.has('decline')) {
    target.searchParams.set('error', 'access_denied')
    target.searchParams.set('error_description', 'The user has denied access to the scope requested.')
  } else {
    const player = ledger.players.find(
      ({ email, password }) => email === form.get('loginfmt') && password === form.get('passwd'),
    )
    if (!player) return signInPage('Your account or password is incorrect.')
    // Ties the code to this sign-in: the token route wants the same redirect address and client,
    // and a verifier that fits the challenge.
    const details = { player, challenge, redirect, clientId: query.get('client_id') ?? '' }
    target.searchParams.set('code', ledger.grant('code', 600, details))
  }
  target.searchParams.set('state', state)
  // Runs once the code or error and the state are in place, so the function can alter each of
  // them. It changes the URL object itself, from which the location header is then built.
  changeRedirect?.(target)
  return {
    status: 302,
    headers: { location: target.href, 'set-cookie': `signed-in=${form.get('loginfmt')}` },
  }
}

function token(
  ledger: Ledger,
  { nextPolls, keepsRefreshTokens }: Microsoft,
  endpoints: MicrosoftEndpoints,
  request: WorldRequest,
): Answer {
  const form = readForm(request)
  checkClient(endpoints, form)
  const clientId = form.get('client_id') ?? ''
  const used = (name: string) => form.get(name) ?? ''
  switch (used('grant_type')) {
    case 'authorization_code': {
      const code = ledger.find('code', used('code'))
      if (!code) throw refusal('invalid_grant', 'AADSTS54005: The code was already redeemed, or has expired.')
      // Revoked before the checks below, so a failed exchange uses up the code as well.
      ledger.revoke(used('code'))
      demandForm(form, { redirect_uri: String(code.redirect), client_id: String(code.clientId) })
      const proof = createHash('sha256').update(used('code_verifier')).digest('base64url')
      demand(proof === code.challenge, 'the verifier does not belong to the challenge')
      return tokens(ledger, endpoints, clientId, code.player)
    }
    case 'refresh_token': {
      const grant = ledger.find('refresh-token', used('refresh_token'))
      // Covers a token that the ledger doesn't find, where the left side is undefined, and one
      // that was issued to another client. It comes before the revocation, so another client's
      // attempt doesn't use up the token.
      if (grant?.clientId !== clientId) {
        throw refusal('invalid_grant', 'AADSTS70000: The grant is expired. The user must sign in again.')
      }
      // Each refresh token can be used only once, if a new one takes its place.
      if (!keepsRefreshTokens) ledger.revoke(used('refresh_token'))
      // The last argument must agree with the line above: a revoked token is replaced, and for a
      // kept one the reply has no refresh_token.
      return tokens(ledger, endpoints, clientId, grant.player, !keepsRefreshTokens)
    }
    case 'urn:ietf:params:oauth:grant-type:device_code': {
      if (endpoints === MS_OAUTH.live) demand(request.headers.cookie === COOKIE, 'the cookie is missing')
      const grant = ledger.find('device-code', used('device_code'))
      if (!grant) throw refusal('bad_verification_code', "The device_code wasn't recognized.")
      // Takes one prepared reply for each poll with a known device code, before expiry and the
      // player's answer are looked at. With ['slow_down'], the first poll gets slow_down whatever
      // the player did, and the second is judged as usual.
      const next = nextPolls.shift()
      if (next) throw refusal(next)
      if (Number(grant.endsAt) < ledger.now())
        throw refusal('expired_token', 'AADSTS70020: The code expired.')
      // Has to come before the check for a player: a declined grant has none, and would otherwise
      // stay pending until it expires.
      if (grant.declined) throw refusal('authorization_declined', 'The end user denied the request.')
      if (!grant.player) throw refusal('authorization_pending', 'AADSTS70016: Authorization is pending.')
      ledger.revoke(used('device_code'))
      return tokens(ledger, endpoints, clientId, grant.player)
    }
    default:
      throw refusal('unsupported_grant_type', 'AADSTS70003: The grant type is not supported.')
  }
}

function tokens(
  ledger: Ledger,
  { scope }: MicrosoftEndpoints,
  clientId: string,
  player?: Player,
  canRenew = true,
): Answer {
  demand(player, 'nobody has signed in')
  const details = { player, clientId }
  const isDirectory = clientId === DIRECTORY_CLIENT
  const claims = { preferred_username: player.email, name: `${player.name} at home`, aud: clientId }
  const idToken = readableToken(claims)
  // The id token doesn't come from ledger.grant, so it is added to the secrets here, and only for
  // the client whose reply contains it.
  if (isDirectory) ledger.secrets.push(idToken)
  return {
    body: {
      token_type: 'Bearer',
      scope,
      expires_in: HOUR_S,
      access_token: ledger.grant('microsoft-token', HOUR_S, details),
      ...(canRenew && { refresh_token: ledger.grant('refresh-token', MONTHS_S, details) }),
      ...(isDirectory ? { id_token: idToken } : {}),
    },
  }
}

function readForm({ method, headers, body }: WorldRequest): URLSearchParams {
  demand(method === 'POST', `${method} in place of POST`)
  demand(headers['content-type'] === 'application/x-www-form-urlencoded', `type ${headers['content-type']}`)
  return new URLSearchParams(String(body))
}

/**
 * Returns the very object that was passed in, so a caller can compare it by identity with
 * MS_OAUTH.live. The scope has to match as a whole string: the same scopes in another order are
 * refused.
 */
function checkClient(endpoints: MicrosoftEndpoints, form: URLSearchParams): MicrosoftEndpoints {
  const client = CLIENTS.get(form.get('client_id') ?? '')
  if (client?.endpoints !== endpoints) {
    throw refusal('unauthorized_client', 'AADSTS700016: The application was not found in the directory.')
  }
  if (form.get('scope') !== endpoints.scope) {
    throw refusal('invalid_scope', `AADSTS70011: The scope ${form.get('scope')} is not valid.`)
  }
  return client.endpoints
}

/**
 * An expected null means that the field must be absent, because URLSearchParams gives null for a
 * missing name. The device route uses this for response_type where the endpoints define none.
 */
function demandForm(form: URLSearchParams, expected: Record<string, string | null>): void {
  for (const [name, value] of Object.entries(expected)) {
    demand(form.get(name) === value, `${name} is ${form.get(name)}, not ${value}`)
  }
}

/**
 * Only builds the error, so the caller has to throw it. The trace line is added even without a
 * description, which then starts with the line break.
 */
function refusal(error: string, description = ''): Refusal {
  const correlation_id = randomBytes(8).toString('hex')
  const error_description = `${description}\r\nTrace ID: ${correlation_id}`
  return new Refusal({ status: 400, body: { error, error_description, correlation_id } })
}

/**
 * The ledger's clock runs in milliseconds: a lifetime of 900 gives 900,000.
 */
function codeMs({ codeLifetime }: Microsoft): number {
  return codeLifetime * 1000
}

function errorPage(text: string): Answer {
  return page(`<h1>We're unable to complete your request</h1><p>${text}</p>`)
}

/**
 * The script asks /sign-in-page for orders, which Visitor supplies, evaluates them in the global
 * scope and posts back the value or error with the order's id. A reply without an id means that
 * there is nothing to do, and a repeated id is skipped, so a page runs an order once. The browser
 * sends the name of the pressed button only, which is how authorize recognises a refusal.
 */
function signInPage(problem: string): Answer {
  return page(`
    <h1>Sign in</h1>
    <form method="post">
      <p role="alert">${problem}</p>
      <input name="loginfmt" type="email" aria-label="Email" />
      <input name="passwd" type="password" aria-label="Password" />
      <button name="decline" type="submit" value="1">No</button>
      <button name="accept" type="submit" value="1">Sign in</button>
    </form>
    <script>
      // Not every error that a script knows is one: AADSTS50058
      ;(async () => {
        let last
        while (!window.isLeaving) {
          const { id, script } = await (await fetch('/sign-in-page')).json()
          if (id === undefined || id === last) continue
          last = id
          let result
          try { result = { value: await (0, eval)(script) } } catch (error) { result = { error: String(error) } }
          await fetch('/sign-in-page', { method: 'POST', body: JSON.stringify({ ...result, id }) })
        }
      })()
    </script>`)
}

function page(body: string): Answer {
  const style = 'body { font: 16px sans-serif; margin: 40px } input { display: block; margin: 12px 0 }'
  return {
    headers: { 'content-type': 'text/html; charset=utf-8' },
    body: `<!doctype html><title>Sign in to your account</title><style>${style}</style>${body}`,
  }
}
