/** Sends messages to the pages, and checks that a request really comes from one of them. */
import { type RequestEvent, windows } from '../../platform/index.js'
import type { EventChannel, Events } from '../../shared/channels.js'
import { APP } from '../../shared/constants.js'
import type { StatePatch } from '../../shared/records/shell.js'
import { messageOf } from '../util/errors.js'
import { logger } from '../util/logger.js'

const log = logger.scope('push')
/** Toasts that wait for the next page; null while there is a page to show them. */
let held: (() => void)[] | null = []

/** True only for the top frame of the launcher's own page. */
export function isTrustedSender(event: RequestEvent): boolean {
  try {
    const { frame, page } = event
    const address = frame ? frame.url : (page?.url() ?? '')
    // The slash matters: `app://launcher.example` begins with the origin too.
    const own = address === APP.origin || address.startsWith(`${APP.origin}/`)
    return own && !frame?.parent
  } catch (error) {
    log.warn(`The sender of a request could not be examined: ${messageOf(error)}`)
    return false
  }
}

/** Until `releaseToasts`, toasts wait for the next page. */
export function holdToasts(): void {
  held ??= []
}

/** Call it once a page is ready for messages. */
export function releaseToasts(): void {
  const toasts = held ?? []
  held = null
  for (const show of toasts) show()
}

/** Runs an action once there is a page that shows toasts. */
export function onceShown(action: () => void): void {
  if (held) held.push(action)
  else action()
}

/** Sends an event to every open page. Never throws. */
export function send<C extends EventChannel>(channel: C, payload: Events[C]): void {
  if (held && channel === 'event:toast') {
    onceShown(() => send(channel, payload))
    return
  }
  for (const window of windows.all()) {
    if (window.isDestroyed()) continue
    try {
      window.page.send(channel, payload)
    } catch (error) {
      log.warn(`${channel} could not be sent to a page: ${messageOf(error)}`)
    }
  }
}

/** Sends the pages those parts of the state that have changed. */
export function pushState(patch: StatePatch): void {
  send('event:state', patch)
}

/** Returns a listener that passes a service's events on to the pages, converted by `map` if given. */
export function forward<C extends EventChannel>(channel: C): (value: Events[C]) => void
export function forward<C extends EventChannel, T>(
  channel: C,
  map: (value: T) => Events[C],
): (value: T) => void
export function forward<C extends EventChannel>(
  channel: C,
  map: (value: Events[C]) => Events[C] = value => value,
): (value: Events[C]) => void {
  return value => {
    try {
      send(channel, map(value))
    } catch (error) {
      log.warn(`An event for ${channel} was dropped: ${messageOf(error)}`)
    }
  }
}
