/**
 * What the replacements for Microsoft, Xbox Live and the game services share: the players, and all tokens and
 * codes that were issued.
 */
import { randomBytes } from 'node:crypto'
import type { Answer, World, WorldRequest } from '../file-server.js'

/** Reasons for which a service refuses a player, or can't answer right now. */
export type Trouble =
  'no-xbox-profile' | 'country' | 'adult-check' | 'child' | 'banned' | 'not-approved' | 'no-game' | 'outage'

export interface Player {
  email: string
  password: string
  /** Id of the game profile. */
  id: string
  name: string
  trouble?: Trouble
}

/** Secrets that must never be found outside the launcher's encrypted store. */
export type Kind =
  | 'code'
  | 'device-code'
  | 'microsoft-token'
  | 'refresh-token'
  | 'device-token'
  | 'xbox-user-token'
  | 'xsts-token'
  | 'game-token'

export interface Grant {
  player?: Player
  clientId?: string
  /** In ms since the epoch, by the services' clock. */
  expiresAt: number
  [more: string]: unknown
}

export class Refusal extends Error {
  readonly answer: Answer
  constructor(answer: Answer, mistake = '') {
    super(mistake)
    this.answer = answer
  }
}

export class Ledger {
  readonly players: Player[]
  /** How far the services' clock is ahead of this computer's. */
  clockAheadMs = 0
  /** Every secret that was issued so far. */
  readonly secrets: string[] = []
  /** Requests that the real services would have refused. */
  readonly mistakes: string[] = []
  readonly #grants = new Map<string, Grant & { kind: Kind }>()
  readonly #world: World

  constructor(world: World, players: Player[]) {
    this.#world = world
    this.players = players
  }

  now(): number {
    return Date.now() + this.clockAheadMs
  }

  /**
   * Issues a secret that is valid for so many seconds. `text` is only needed if the token itself has to
   * contain something.
   */
  grant(kind: Kind, seconds: number, details: Omit<Grant, 'expiresAt'> = {}, text = randomToken()): string {
    this.secrets.push(text)
    this.#grants.set(text, { ...details, kind, expiresAt: this.now() + seconds * 1000 })
    return text
  }

  /** Undefined if the text was never issued, is of another kind, or has expired. */
  find(kind: Kind, text: unknown): Grant | undefined {
    const grant = this.#grants.get(String(text))
    return grant?.kind === kind && grant.expiresAt > this.now() ? grant : undefined
  }

  revoke(text: string): void {
    this.#grants.delete(text)
  }

  revokeAll(kind: Kind): void {
    for (const [text, grant] of this.#grants) if (grant.kind === kind) this.#grants.delete(text)
  }

  /** Sets the reply for an outside address. If the handler throws a refusal, that is the reply. */
  route(address: string, handler: (request: WorldRequest) => Answer | Promise<Answer>): void {
    this.#world.route(address, async request => {
      const answer = await attempt(() => handler(request), address, this.mistakes)
      return { ...answer, headers: { date: new Date(this.now()).toUTCString(), ...answer.headers } }
    })
  }
}

/** The JSON body of a request that declares it as JSON. */
export function readJson({ method, headers, body }: WorldRequest): Record<string, unknown> {
  demand(method === 'POST', `${method} in place of POST`)
  demand(headers['content-type'] === 'application/json', `content-type ${headers['content-type']}`)
  demand(headers.accept === 'application/json', `accept ${headers.accept}`)
  return Object(JSON.parse(String(body)))
}

/** Refuses the request with an empty 400, as the services do if they don't understand it. */
export function demand(condition: unknown, mistake: string): asserts condition {
  if (!condition) throw new Refusal({ status: 400 }, mistake)
}

/** Like `demand`, for a whole value. */
export function demandSame(found: unknown, expected: unknown, what: string): void {
  const [one, other] = [JSON.stringify(found), JSON.stringify(expected)]
  demand(one === other, `${what} is ${one}, not ${other}`)
}

export function randomToken(): string {
  return `M.C5_${randomBytes(96).toString('base64url')}`
}

/** A token whose middle part can be read. */
export function readableToken(claims: object): string {
  const part = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url')
  return `${part({ alg: 'RS256', typ: 'JWT' })}.${part(claims)}.${randomBytes(64).toString('base64url')}`
}

async function attempt(
  handle: () => Answer | Promise<Answer>,
  address: string,
  mistakes: string[],
): Promise<Answer> {
  try {
    return await handle()
  } catch (error) {
    if (!(error instanceof Refusal)) mistakes.push(`${address}: ${error}`)
    else if (error.message) mistakes.push(`${address}: ${error.message}`)
    return error instanceof Refusal ? error.answer : { status: 400 }
  }
}
