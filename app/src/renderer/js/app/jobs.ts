/** Collects the events of installs, checks and runtime downloads into the jobs that the page shows. */
import type { DownloadEvent, JobPhase } from '../../../shared/records/versions.js'
import { patch, store } from './state.js'

type Timer = ReturnType<typeof setTimeout>

/** Key for the loader and Java downloads of a launch, which come without an id. */
const LAUNCH_JOB = 'launch'
/** How long a finished job stays on screen, in ms. */
const LINGER: Partial<Record<JobPhase, number>> = { done: 6000, cancelled: 8000, error: 15_000 }
/** After this many ms without an event, a job is probably waiting for a server or a disk. */
const PATIENCE = 8000
const SWEEP_INTERVAL = 2000 // ms

const removals = new Map<string, Timer>()
let sweeper: Timer | undefined

/** Marks silent jobs and removes the steps of a launch when it is over. Returns a function that stops this. */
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
  const last = store.state.downloads[key]
  clearTimeout(removals.get(key))
  removals.delete(key)
  // Launches and runtimes reuse their key, so a new job must not inherit anything from the last one.
  if (last && LINGER[last.phase] && !linger) remove(key)
  const before = store.state.downloads[key]
  const record = {
    // Otherwise, "Reading the version" would still stand there while the next step is at work.
    ...(before && before.phase !== event.phase && { label: null }),
    ...event,
    at: Date.now(),
    ...(before?.waits && { waits: false }),
  }
  patch({ downloads: { [key]: record } })
  if (linger)
    removals.set(
      key,
      setTimeout(() => remove(key), linger),
    )
}

function sweep(): void {
  const { downloads, play } = store.state
  // The steps of a launch send no final event: they end with the launch.
  if (downloads[LAUNCH_JOB] && !removals.has(LAUNCH_JOB) && play.state !== 'preparing') remove(LAUNCH_JOB)
  for (const [key, { at, waits, phase }] of Object.entries(store.state.downloads)) {
    if (!waits && !LINGER[phase] && Date.now() - at > PATIENCE)
      patch({ downloads: { [key]: { waits: true } } })
  }
}

function remove(key: string): void {
  removals.delete(key)
  const { [key]: _, ...rest } = store.state.downloads
  // Patches only merge, so the old record has to be cleared first.
  patch({ downloads: null })
  patch({ downloads: rest })
}
