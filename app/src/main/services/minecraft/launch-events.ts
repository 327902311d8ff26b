/** Who wants to know how a launch goes on, and the way to tell them. */
import type { LaunchEvent } from '../../../shared/records/launch.js'

type Listener = (event: LaunchEvent) => void

const listeners = new Set<Listener>()

/** Listeners are called in the middle of a launch, so they must not do slow work. */
export function on(listener: Listener): () => void {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}

export function emitLaunchEvent(event: LaunchEvent): void {
  for (const listener of listeners) {
    try {
      listener(event)
    } catch {
      // One listener's failure is no reason to stop the launch.
    }
  }
}
