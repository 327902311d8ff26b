/** Installs, checks and runtime downloads as the page shows them, from the events of each. */
import type { DownloadEvent, JobPhase } from '../../../shared/records/versions.js'
import { patch, store } from './state.js'

type Timer = ReturnType<typeof setTimeout>

/** The loader and the Java of a launch come without an id. */
const LAUNCH_JOB = 'launch'
/** How long an ended job stays to be read, in ms. */
const LINGER: Partial<Record<JobPhase, number>> = { done: 6000, cancelled: 8000, error: 15_000 }
/** A job that says nothing for so long waits for a server or a disk. In ms. */
const PATIENCE = 8000
const SWEEP_INTERVAL = 2000 // ms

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
  if (before && LINGER[before.phase] && !linger) remove(key)
  patch({ downloads: { [key]: { ...event, at: Date.now(), ...(before?.waits && { waits: false }) } } })
  if (linger)
    removals.set(
      key,
      setTimeout(() => remove(key), linger),
    )
}

function sweep(): void {
  const { downloads, play } = store.state
  // Its steps have no last word: they end with the launch.
  if (downloads[LAUNCH_JOB] && !removals.has(LAUNCH_JOB) && play.state !== 'preparing') remove(LAUNCH_JOB)
  for (const [key, { at, waits, phase }] of Object.entries(store.state.downloads)) {
    if (!waits && !LINGER[phase] && Date.now() - at > PATIENCE)
      patch({ downloads: { [key]: { waits: true } } })
  }
}

function remove(key: string): void {
  removals.delete(key)
  const { [key]: _, ...rest } = store.state.downloads
  // A patch only ever adds: the old record has to go first.
  patch({ downloads: null })
  patch({ downloads: rest })
}
