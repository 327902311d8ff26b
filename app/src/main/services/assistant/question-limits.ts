/** Limits the questions to the assistant, so that a free service stays free. */
import type { AssistantUsage } from '../../../shared/records/assistant.js'
import { amount } from '../../util/amount.js'
import { sleep } from '../../util/http/index.js'
import { JsonStore } from '../json-store.js'
import { paths } from '../paths.js'

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const DAY_MS = 24 * HOUR_MS
export const PER_HOUR = 20
export const PER_DAY = 80
export const MIN_GAP_MS = 1500
/** Maximum length of each message, including earlier ones and logs. */
export const MAX_CHARACTERS = 12_000

let store: JsonStore<{ calls: number[] }> | undefined

export function init(): void {
  if (store) return
  store = new JsonStore<{ calls: number[] }>({ file: paths.files.aiUsage, defaults: { calls: [] } })
  store.load()
}

export function usage(): AssistantUsage {
  const hour = Date.now() - HOUR_MS
  const calls = ofToday()
  return { lastHour: calls.filter(at => at > hour).length, lastDay: calls.length }
}

export function reset(): void {
  store?.patch({ calls: [] })
}

/** Counts a question, and waits if the last one was only a moment ago. Throws if there were too many. */
export async function take(): Promise<void> {
  const now = Date.now()
  const calls = ofToday()
  refuseMoreThan(PER_DAY, calls, DAY_MS, 'in the last 24 hours')
  refuseMoreThan(PER_HOUR, calls, HOUR_MS, 'in the last hour')
  // Saved before anything is sent, so that simultaneous questions can't exceed the limits.
  const turn = Math.max(now, (calls.at(-1) ?? 0) + MIN_GAP_MS)
  store?.patch({ calls: [...calls, turn] })
  if (turn > now) await sleep(turn - now)
}

function refuseMoreThan(most: number, calls: readonly number[], within: number, when: string): void {
  const oldest = calls.at(-most)
  const waitMs = (oldest ?? 0) + within - Date.now()
  if (oldest === undefined || waitMs <= 0) return
  const minutes = Math.ceil(waitMs / MINUTE_MS)
  const wait = minutes < 90 ? amount(minutes, 'minute') : amount(Math.ceil(waitMs / HOUR_MS), 'hour')
  throw new Error(`You’ve asked ${most} questions ${when}. You can ask again in ${wait}.`)
}

/** Leaves out questions that a wrong clock has dated in the future. */
function ofToday(): number[] {
  const now = Date.now()
  const calls = store?.data.calls ?? []
  return calls.filter(at => at > now - DAY_MS && at < now + MIN_GAP_MS * PER_HOUR)
}
