/** What the early script and the back end say to each other. */
import type { Versions } from '../types.js'

/** Written into the early script when it is installed. */
export interface PageSetup {
  /** The page's own origin as the browser sees it. */
  origin: string
  /** Global function that carries texts to the back end; taken away before the page can see it. */
  sender: string
  /** Global under which the receiving function waits for the back end to fetch it. */
  receiver: string
  bridgeGlobal: string
  /** The window has no frame: the page moves and resizes it. */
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

/** The pointer holds the title bar or an edge of the window. Positions are on the screen. */
export interface WindowGrip {
  type: 'grip'
  phase: 'start' | 'move' | 'end' | 'double'
  /** Letters of the edges that are held: n, s, e, w; none for the title bar. */
  edges: string
  x: number
  y: number
}

/**
 * One message to the page: a push on a channel, or the answer to the request of that number, which is a text
 * when the request failed. The value was made by `encode`; the flag tells that it is plain JSON.
 */
export type ToPage = [
  kind: 'push' | 'answer' | 'failure',
  key: string | number,
  plain: boolean,
  value: unknown,
]
