/** The messages between the early script and the back end. */
import type { Versions } from '../types.js'

/** Written into the early script when it is installed. */
export interface PageSetup {
  /** The page's own origin as the browser sees it. */
  origin: string
  /** Global function that sends texts to the back end. It is deleted before the page can see it. */
  sender: string
  /** Global with the receiving function, until the back end has fetched it. */
  receiver: string
  bridgeGlobal: string
  /** The window has no frame, so the page handles moving and resizing. */
  frameless: boolean
  developerTools: boolean
  platform: string
  arch: string
  versions: Versions
}

export type ToBackEnd =
  | { type: 'connect' }
  | { type: 'drawn' }
  | { type: 'resized' }
  | { type: 'invoke'; id: number; channel: string; args: unknown[] }
  | { type: 'files'; id: number }
  | { type: 'refused'; what: 'navigation' | 'permission'; name: string }
  | { type: 'developerTools' }
  | WindowGrip

/** The player is dragging the title bar or an edge of the window. The position is on the screen. */
export interface WindowGrip {
  type: 'grip'
  phase: 'start' | 'move' | 'end' | 'double'
  /** The edges being dragged, as letters: n, s, e, w. Empty for the title bar. */
  edges: string
  x: number
  y: number
}

/**
 * A message to the page: an event on a channel, or the reply to a request with its number. If the request
 * failed, the value is the error's message. `encode` has written the value, and the flag says whether it is
 * plain JSON.
 */
export type ToPage = [
  kind: 'push' | 'answer' | 'failure',
  key: string | number,
  plain: boolean,
  value: unknown,
]
