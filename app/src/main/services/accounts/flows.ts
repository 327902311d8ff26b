/** Sign-ins in progress. The pages follow each by its events, which never contain a secret. */
import type { LoginMode, PublicAccount, PublicLoginFlow } from '../../../shared/records/accounts.js'
import { messageOf } from '../../util/errors.js'
import { logger } from '../../util/logger.js'
import { completeSignIn } from './profile.js'
import { type Reply, textOrEmpty, withLimit } from './requests.js'
import { emit, noteSignIn } from './store.js'
import { acquireXboxTokens } from './token-chain.js'

export interface LoginFlow {
  view: PublicLoginFlow
  /** Aborted when the sign-in is cancelled. */
  signal: AbortSignal
}

/** Limit for everything from Microsoft's reply to the stored account: about six requests. */
const EXCHANGE_MS = 90_000

const log = logger.scope('accounts')
const flows = new Map<string, LoginFlow & { cancel(): void }>()

export function startFlow(mode: LoginMode, values: Partial<PublicLoginFlow>): LoginFlow {
  const startedAt = Date.now()
  let number = startedAt
  while (flows.has(idOf(number))) number += 1
  const controller = new AbortController()
  const flow = {
    view: { id: idOf(number), mode, status: 'starting', cancelled: false, startedAt, ...values } as const,
    signal: controller.signal,
    cancel: () => controller.abort(),
  }
  flows.set(flow.view.id, flow)
  return flow
}

/** Changes the sign-in and sends its current state to the pages. */
export function updateFlow(flow: LoginFlow, values: Partial<PublicLoginFlow>): void {
  flow.view = { ...flow.view, ...values }
  emit({ type: 'login-flow', flowId: flow.view.id, ...flow.view })
}

export function endFlow({ view }: LoginFlow): void {
  flows.delete(view.id)
}

/** Turns Microsoft's reply into a stored account, unless the player cancels before that. */
export async function finishFlow(
  flow: LoginFlow,
  getTokens: (signal: AbortSignal) => Promise<Reply>,
): Promise<PublicAccount> {
  const account = await withLimit(EXCHANGE_MS, flow.signal, async signal => {
    updateFlow(flow, { status: 'exchanging' })
    const tokens = await getTokens(signal)
    const accessToken = textOrEmpty(tokens.access_token)
    if (!accessToken) throw new Error('Microsoft didn’t confirm the sign-in. Try again.')
    const xbox = await acquireXboxTokens(accessToken, signal)
    updateFlow(flow, { status: 'finishing' })
    return completeSignIn(tokens, xbox, { signal, isWanted: () => !flow.signal.aborted })
  })
  noteSignIn(account.id)
  updateFlow(flow, { status: 'done', account, name: account.name })
  return account
}

export function failFlow(flow: LoginFlow, error: unknown): void {
  const words = messageOf(error)
  log.warn(`A sign-in failed: ${words}`)
  updateFlow(flow, { status: 'error', error: words })
}

export function cancelLogin(flowId: string): { cancelled: boolean } {
  const flow = flows.get(flowId)
  if (!flow) return { cancelled: false }
  flows.delete(flowId)
  flow.view = { ...flow.view, cancelled: true }
  emit({ type: 'login-flow', flowId, status: 'cancelled' })
  flow.cancel()
  return { cancelled: true }
}

export function cancelAll(): void {
  for (const id of [...flows.keys()]) cancelLogin(id)
}

function idOf(number: number): string {
  return `login-${number.toString(36)}`
}
