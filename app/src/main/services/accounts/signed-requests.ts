/**
 * Signs in to Xbox Live with a client id that belongs to the game itself. The launcher acts as a device
 * with its own key pair, and signs every request with it.
 */
import { generateKeyPairSync, type KeyObject, randomUUID, sign } from 'node:crypto'
import { MS_OAUTH } from '../../../shared/constants.js'
import { HttpError } from '../../util/http/index.js'
import { logger } from '../../util/logger.js'
import { isPlainObject } from '../../util/objects.js'
import * as clock from './clock.js'
import { ask, parseReply, type Reply, textOrEmpty } from './requests.js'

export interface XboxTokens {
  xstsToken: string
  /** User hash. */
  uhs: string
  /** Xbox user id. */
  xuid: string | null
}

export interface SigningKey {
  privateKey: KeyObject
  /** The public key as a JSON Web Key. */
  proofKey: Record<'kty' | 'alg' | 'crv' | 'use' | 'x' | 'y', string>
}

export interface SignedParts {
  method: string
  /** The path, including its query. */
  path: string
  body?: string
  authorization?: string
  timestamp: bigint
}

export const XBOX_RELYING_PARTY = 'http://auth.xboxlive.com'
export const GAME_RELYING_PARTY = 'rp://api.minecraftservices.com/'
export const SANDBOX = 'RETAIL'
export const TOKEN_TYPE = 'JWT'

const DEVICE_TYPE = 'Win32'
const POLICY_VERSION = 1
/** Seconds between 1601, where these time stamps begin, and 1970. */
const EPOCH_DISTANCE_S = 11_644_473_600n
const STAMPS_PER_SECOND = 10_000_000n

const log = logger.scope('accounts')

/** Each call registers a new device and forgets it afterwards. */
export async function acquireTitleXboxTokens(
  microsoftToken: string,
  clientId: string,
  signal?: AbortSignal,
): Promise<XboxTokens> {
  const started = performance.now()
  const key = createProofKey()
  const device = await signedPost(
    MS_OAUTH.xblDevice,
    {
      Properties: {
        DeviceType: DEVICE_TYPE,
        Id: `{${randomUUID()}}`,
        AuthMethod: 'ProofOfPossession',
        ProofKey: key.proofKey,
      },
      RelyingParty: XBOX_RELYING_PARTY,
      TokenType: TOKEN_TYPE,
    },
    key,
    { headers: { 'x-xbl-contract-version': '1' }, signal },
  )
  const deviceToken = textOrEmpty(device.Token)
  if (!deviceToken) throw new Error('Xbox Live didn’t accept this computer. Try again in a few minutes.')
  const reply = await signedPost(
    MS_OAUTH.sisu,
    {
      Sandbox: SANDBOX,
      UseModernGamertag: true,
      AppId: clientId,
      AccessToken: `t=${microsoftToken}`,
      DeviceToken: deviceToken,
      ProofKey: key.proofKey,
      RelyingParty: GAME_RELYING_PARTY,
    },
    key,
    { signal },
  )
  const authorization = isPlainObject(reply.AuthorizationToken) ? reply.AuthorizationToken : {}
  const xstsToken = textOrEmpty(authorization.Token)
  const { uhs, xuid } = firstUser(authorization)
  if (!xstsToken || !uhs) throw new Error('Xbox Live didn’t let you in. Try again in a few minutes.')
  log.info(`Xbox Live has answered after ${Math.round(performance.now() - started)} ms`)
  return { xstsToken, uhs, xuid }
}

export function createProofKey(): SigningKey {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  const { x = '', y = '' } = publicKey.export({ format: 'jwk' })
  return { privateKey, proofKey: { kty: 'EC', alg: 'ES256', crv: 'P-256', use: 'sig', x, y } }
}

/** Time in steps of 100 ns since 1601, rounded to whole seconds. */
export function windowsTimestamp(ms: number): bigint {
  return (BigInt(Math.floor(ms / 1000)) + EPOCH_DISTANCE_S) * STAMPS_PER_SECOND
}

/** The bytes that are signed. */
export function signedContent(parts: SignedParts): Buffer {
  const { method, path, authorization = '', body = '', timestamp } = parts
  const end = Buffer.alloc(1)
  const texts = [method, path, authorization, body].flatMap(text => [Buffer.from(text), end])
  return Buffer.concat([versionBytes(), end, timeBytes(timestamp), end, ...texts])
}

export function signatureHeader(privateKey: KeyObject, parts: SignedParts): string {
  const signature = sign('sha256', signedContent(parts), { key: privateKey, dsaEncoding: 'ieee-p1363' })
  return Buffer.concat([versionBytes(), timeBytes(parts.timestamp), signature]).toString('base64')
}

/** The number with which Xbox Live gives its reason for a refusal; 0 if there is none. */
export function xboxErrorCode(error: unknown): number {
  if (!(error instanceof HttpError)) return 0
  // Some refusals have no body.
  return Number(parseReply(error.body).XErr ?? error.headers['x-err']) || 0
}

/** The user that an Xbox Live token belongs to. */
export function firstUser({ DisplayClaims: claims }: Reply): { uhs: string; xuid: string | null } {
  const users = isPlainObject(claims) && Array.isArray(claims.xui) ? claims.xui : []
  const user = isPlainObject(users[0]) ? users[0] : {}
  return { uhs: textOrEmpty(user.uhs), xuid: textOrEmpty(user.xid) || null }
}

function signedPost(
  url: string,
  content: object,
  { privateKey }: SigningKey,
  { headers, signal }: { headers?: Record<string, string>; signal: AbortSignal | undefined },
): Promise<Reply> {
  const body = JSON.stringify(content)
  const { pathname, search } = new URL(url)
  const timestamp = windowsTimestamp(clock.now())
  const signature = signatureHeader(privateKey, {
    method: 'POST',
    path: pathname + search,
    body,
    timestamp,
  })
  return ask(url, {
    method: 'POST',
    body,
    headers: { 'content-type': 'application/json', ...headers, signature },
    retries: 1,
    ...(signal ? { signal } : {}),
  })
}

function versionBytes(): Buffer {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32BE(POLICY_VERSION)
  return bytes
}

function timeBytes(timestamp: bigint): Buffer {
  const bytes = Buffer.alloc(8)
  bytes.writeBigUInt64BE(timestamp)
  return bytes
}
