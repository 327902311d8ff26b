/**
 * Takes the place of Xbox Live: issues tokens for users and devices, and checks the signature of every
 * request.
 */
import { createPublicKey, type JsonWebKey, verify } from 'node:crypto'
import type { WorldRequest } from '../file-server.js'
import { demand, demandSame, type Ledger, type Player, Refusal, readJson, type Trouble } from './ledger.js'

const XBOX = 'http://auth.xboxlive.com'
const GAME = 'rp://api.minecraftservices.com/'
const DAY_S = 86_400
/** Requests that were signed earlier or later than this are refused. */
const CLOCK_TOLERANCE_MS = 60_000
const SECONDS_TO_1970 = 11_644_473_600n

const REFUSALS: Partial<Record<Trouble, number>> = {
  banned: 2148916227,
  'no-xbox-profile': 2148916233,
  country: 2148916235,
  'adult-check': 2148916236,
  child: 2148916238,
}

/**
 * Two paths lead to an XSTS token. One turns a Microsoft token into a user token and then
 * exchanges that. The other registers a device with a signed request, then sends its token and the
 * Microsoft token together in a second signed request. The grants in the ledger link the steps.
 */
export function playXbox(ledger: Ledger): void {
  ledger.route('https://user.auth.xboxlive.com/user/authenticate', request => {
    const { Properties, RelyingParty, TokenType } = readJson(request)
    demandSame(request.headers['x-xbl-contract-version'], '1', 'the contract version')
    // Object() turns missing Properties into an empty object, so the checks below report the
    // problem instead of the destructuring failing with a TypeError.
    const { AuthMethod, SiteName, RpsTicket } = Object(Properties)
    demandSame(
      [AuthMethod, SiteName, RelyingParty, TokenType],
      ['RPS', 'user.auth.xboxlive.com', XBOX, 'JWT'],
      'the user request',
    )
    demand(String(RpsTicket).startsWith('d='), 'the ticket has a wrong beginning')
    const { player } = holder(ledger, String(RpsTicket).slice(2))
    return { body: tokenReply(ledger.grant('xbox-user-token', DAY_S, { player }), player) }
  })

  ledger.route('https://xsts.auth.xboxlive.com/xsts/authorize', request => {
    const { Properties, RelyingParty, TokenType } = readJson(request)
    const { SandboxId, UserTokens } = Object(Properties)
    demandSame([SandboxId, RelyingParty, TokenType], ['RETAIL', GAME, 'JWT'], 'the request')
    demand(Array.isArray(UserTokens) && UserTokens.length === 1, 'there must be one user token')
    const user = ledger.find('xbox-user-token', UserTokens[0])
    demand(user?.player, 'the user token is not known')
    // Trouble shows up here and not when the user token is issued, so a banned player still passes
    // the first step.
    refuseTrouble(user.player)
    return { body: tokenReply(ledger.grant('xsts-token', DAY_S, { player: user.player }), user.player) }
  })

  ledger.route('https://device.auth.xboxlive.com/device/authenticate', request => {
    const { Properties, RelyingParty, TokenType } = readJson(request)
    const { DeviceType, Id, AuthMethod, ProofKey } = Object(Properties)
    demandSame(request.headers['x-xbl-contract-version'], '1', 'the contract version')
    demandSame(
      [DeviceType, AuthMethod, RelyingParty, TokenType],
      ['Win32', 'ProofOfPossession', XBOX, 'JWT'],
      'the device request',
    )
    demand(/^\{[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}\}$/.test(Id), `the device id is ${Id}`)
    checkSignature(ledger, request, '/device/authenticate', ProofKey)
    // Kept as JSON text, which the sisu route compares with the key it receives. The launcher must
    // therefore send the members in the same order both times.
    const Token = ledger.grant('device-token', DAY_S, { key: JSON.stringify(ProofKey) })
    return { body: { Token, DisplayClaims: { xdi: { did: 'D7F85481DBEA7789', dcs: '0' } } } }
  })

  ledger.route('https://sisu.xboxlive.com/authorize', request => {
    const { Sandbox, UseModernGamertag, AppId, AccessToken, DeviceToken, ProofKey, RelyingParty } =
      readJson(request)
    // The signature proves only that the sender holds the key sent along. The comparison with the
    // device grant below ties that key to the device token.
    checkSignature(ledger, request, '/authorize', ProofKey)
    demandSame([Sandbox, UseModernGamertag, RelyingParty], ['RETAIL', true, GAME], 'the request')
    const device = ledger.find('device-token', DeviceToken)
    demandSame(device?.key, JSON.stringify(ProofKey), 'the key of the device')
    demand(String(AccessToken).startsWith('t='), 'the access token has a wrong beginning')
    const { player, clientId } = holder(ledger, String(AccessToken).slice(2))
    demandSame(AppId, clientId, 'the application')
    refuseTrouble(player)
    const token = ledger.grant('xsts-token', DAY_S, { player })
    return { body: { AuthorizationToken: tokenReply(token, player, '2535400000000042'), Sandbox } }
  })
}

/**
 * Fourteen hex digits are 56 bits, more than a number holds exactly, hence the BigInt. An id that
 * begins with twelve zeros and then 10 gives '16'.
 */
export function userHash({ id }: Player): string {
  return String(BigInt(`0x${id.slice(0, 14)}`))
}

function holder(ledger: Ledger, token: string): { player: Player; clientId: unknown } {
  const grant = ledger.find('microsoft-token', token)
  demand(grant?.player, 'the Microsoft token is not known')
  return { player: grant.player, clientId: grant.clientId }
}

function tokenReply(Token: string, player: Player, xid?: string): object {
  return { Token, DisplayClaims: { xui: [{ ...(xid ? { xid } : {}), uhs: userHash(player) }] } }
}

function refuseTrouble({ trouble }: Player): void {
  if (trouble === 'outage') throw new Refusal({ status: 503 })
  // An outage has no number in the table, so it is handled above. Without trouble, or without a
  // number for it, the function returns and the request goes on.
  const number = trouble && REFUSALS[trouble]
  if (!number) return
  // Sometimes the number is only in a header.
  throw new Refusal(
    trouble === 'country'
      ? { status: 401, headers: { 'x-err': String(number) } }
      : {
          status: 401,
          body: { Identity: '0', XErr: number, Message: '', Redirect: 'https://start.example' },
        },
  )
}

/**
 * The header decodes to 76 bytes: 4 for the version, 8 for the time and 64 for the signature. The
 * first two parts are also signed, along with the path, the authorization header and the body.
 */
function checkSignature(ledger: Ledger, request: WorldRequest, path: string, proofKey: unknown): void {
  const key: JsonWebKey = Object(proofKey)
  const { kty, alg, crv, use } = key
  demandSame([kty, alg, crv, use], ['EC', 'ES256', 'P-256', 'sig'], 'the kind of key')
  const header = Buffer.from(String(request.headers.signature), 'base64')
  demandSame([header.length, header.readUInt32BE()], [76, 1], 'length and version of the signature')
  // The time counts steps of 100 ns from the year 1601. For example, 116444736010000000 becomes
  // 11644473601 seconds, then 1 second after 1970, then 1000 ms. The division drops fractions of a
  // second.
  const time = Number(header.readBigUInt64BE(4) / 10_000_000n - SECONDS_TO_1970) * 1000
  const late = Math.abs(time - ledger.now())
  demand(late < CLOCK_TOLERANCE_MS, `the request was signed ${late} ms off`)
  const zero = Buffer.alloc(1)
  // A zero byte ends each field, and a missing authorization header still leaves its zero. The
  // body goes in as the bytes received, because JSON that was parsed and written again could
  // differ.
  const content = Buffer.concat([
    header.subarray(0, 4),
    zero,
    header.subarray(4, 12),
    zero,
    Buffer.from(`POST\0${path}\0${request.headers.authorization ?? ''}\0`),
    request.body,
    zero,
  ])
  const publicKey = createPublicKey({ key, format: 'jwk' })
  // The signature is the two 32-byte numbers side by side, not the DER form that verify expects by
  // default.
  const valid = verify('sha256', content, { key: publicKey, dsaEncoding: 'ieee-p1363' }, header.subarray(12))
  demand(valid, 'the signature is not of this request')
}
