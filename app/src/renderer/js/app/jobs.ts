/** Installs, checks and runtime downloads as the page shows them, from the events of each. */
import type { DownloadEvent, JobPhase } from '../../../shared/records/versions.js'
import { patch, store } from './state.js'

type Timer = ReturnType<typeof setTimeout>

/** What a launch installs comes without an id. */
const LAUNCH_JOB = 'launch'
/** How long an ended job stays to be read, in ms. */
const LINGER: Partial<Record<JobPhase, number>> = { done: 6000, cancelled: 8000, error: 15_000 }
/** A job that says nothing for so long is gone, whatever became of it. In ms. */
const SILENCE_LIMIT = 30_000
const SWEEP_INTERVAL = 5000 // ms

const removals = new Map<string, Timer>()
let sweeper: Timer | undefined

/** Returns the function that stops the tidying. */
export function startTidying(): () => void {
  sweeper = setInterval(sweep, SWEEP_INTERVAL)
  return () => {
    clearInterval(sweeper)
    for (const timer of removals.values()) clearTimeout(timer)
    removals.clear()
  }
}

export function follow(event: DownloadEvent): void {
  const key = event.jobId ?? LAUNCH_JOB
  const linger = LINGER[event.phase]
  const before = store.state.downloads[key]
  clearTimeout(removals.get(key))
  removals.delete(key)
  // Launches and runtimes use one key again and again: a new one keeps nothing of the last.
  if (before && LINGER[before.phase] && !linger) remove([key])
  patch({ downloads: { [key]: { ...event, at: Date.now() } } })
  if (linger)
    removals.set(
      key,
      setTimeout(() => remove([key]), linger),
    )
}

function sweep(): void {
  const silent = Object.entries(store.state.downloads).filter(
    ([, job]) => Date.now() - job.at > SILENCE_LIMIT,
  )
  if (silent.length > 0) remove(silent.map(([key]) => key))
}

function remove(keys: readonly string[]): void {
  for (const key of keys) removals.delete(key)
  const rest = Object.entries(store.state.downloads).filter(([key]) => !keys.includes(key))
  // A patch only ever adds: the old record has to go first.
  patch({ downloads: null })
  patch({ downloads: Object.fromEntries(rest) })
}
