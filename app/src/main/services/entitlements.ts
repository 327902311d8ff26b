/**
 * Whether this installation belongs to an administrator of the network, who may change more settings. The
 * launcher's own service decides; the flag changes no rights anywhere else.
 */
import { application } from '../../platform/index.js'
import { APP } from '../../shared/constants.js'
import type { EntitlementContext, EntitlementSnapshot } from '../../shared/records/accounts.js'
import { messageOf } from '../util/errors.js'
import { Listeners } from '../util/listeners.js'
import { logger } from '../util/logger.js'
import * as service from './network-service/index.js'
import * as settings from './settings.js'
import { launcherId } from './telemetry/index.js'

const log = logger.scope('entitlements')
const listeners = new Listeners<EntitlementSnapshot>('entitlements')
let state: Omit<EntitlementSnapshot, 'dev'> = {
  admin: false,
  source: 'none',
  reason: 'Not checked yet.',
  checkedAt: 0,
  api: '',
}
/** Checks are numbered. One that answers after a later one counts no more. */
let begun = 0
let applied = 0

/** Subscribes to the result of every check, even if nothing has changed. */
export const on = listeners.add

export function snapshot(): EntitlementSnapshot {
  return { ...state, dev: state.source === 'override' }
}

export function context(): EntitlementContext {
  return { ...snapshot(), launcherId: launcherId(), baseUrl: settings.apiBase() }
}

/** Never rejects. If the check fails, the flag keeps its value. */
export async function refresh(): Promise<EntitlementSnapshot> {
  const api = settings.apiBase()
  begun += 1
  const number = begun
  const result = await check(api)
  if (number < applied) return snapshot()
  applied = number
  state = { ...state, ...result, api, checkedAt: Date.now() }
  const news = snapshot()
  listeners.emit(news)
  return news
}

async function check(
  api: string,
): Promise<Pick<EntitlementSnapshot, 'source' | 'reason'> & { admin?: boolean }> {
  if (process.env.PELTO_ADMIN === '1' && !application.isPackaged()) {
    return { admin: true, source: 'override', reason: 'PELTO_ADMIN makes this working copy an admin one.' }
  }
  try {
    const body = { launcherId: launcherId(), version: APP.version, platform: process.platform }
    const { admin, reason } = await service.isAdmin(body)
    const usual = admin ? 'This is an admin installation.' : 'This is an ordinary installation.'
    return { admin, source: 'service', reason: reason ?? usual }
  } catch (error) {
    log.info(`The admin flag could not be checked: ${messageOf(error)}`)
    return { source: 'failed', reason: `No answer from ${api}: ${messageOf(error)}` }
  }
}
