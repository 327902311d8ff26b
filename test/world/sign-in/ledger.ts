/** What the stand-ins for Microsoft, Xbox Live and the game services know together: who exists, and who holds what. */
import { randomBytes } from 'node:crypto'
import type { Answer, World, WorldRequest } from '../file-server.js'

/** What a service has against a player. */
export type Trouble =
  'no-xbox-profile' | 'country' | 'adult-check' | 'child' | 'banned' | 'not-approved' | 'no-game'

export interface Player {
  email: string
  password: string
  /** Of the game profile. */
  id: string
  name: string
  trouble?: Trouble
}

/** Everything that must never be seen outside the launcher's sealed store. */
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
  /** ms since the epoch, by the services' clock. */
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
  /** Every secret handed out so far. */
  readonly secrets: string[] = []
  /** What a program did that the real services would not have understood. */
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

  /** Seconds of validity; `text` where the token itself has to say something. */
  grant(kind: Kind, seconds: number, details: Omit<Grant, 'expiresAt'> = {}, text = randomToken()): string {
    this.secrets.push(text)
    this.#grants.set(text, { ...details, kind, expiresAt: this.now() + seconds * 1000 })
    return text
  }

  /** Undefined for what was never handed out, is something else, or has run out. */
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

  /** Answers for an outside address; what the handler throws as a refusal is the answer then. */
  route(address: string, handler: (request: WorldRequest) => Answer | Promise<Answer>): void {
    this.#world.route(address, async request => {
      const answer = await attempt(() => handler(request), address, this.mistakes)
      return { ...answer, headers: { date: new Date(this.now()).toUTCString(), ...answer.headers } }
    })
  }
}

/** The JSON body of a request that says it is one. */
export function readJson({ method, headers, body }: WorldRequest): Record<string, unknown> {
  demand(method === 'POST', `${method} in place of POST`)
  demand(headers['content-type'] === 'application/json', `content-type ${headers['content-type']}`)
  demand(headers.accept === 'application/json', `accept ${headers.accept}`)
  return Object(JSON.parse(String(body)))
}

/** Ends the request with an empty 400, as the services answer what they don't understand. */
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
