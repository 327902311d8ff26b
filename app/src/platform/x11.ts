/**
 * A small X11 client for what the browser can't be asked to do: keep its new window hidden until the page
 * is drawn, take the frame away, set a smallest size and keep a window above others.
 */

import type { Display, Rectangle, Unsubscribe } from './types.js'

export interface X11 {
  /**
   * Screen pixels for one unit of the bounds given to and reported by this module: the browser's device
   * scale factor. 1 until the caller knows better.
   */
  scale: number
  /**
   * Waits for the window that the browser opens with `--class=className` and holds it hidden before it was
   * ever seen. Call it before the browser starts, and start that with `--ozone-platform=x11`. Rejects when
   * no such window comes within 20 s.
   */
  adopt(className: string): Promise<X11Window>
  /** The screens with their places free of task bars. */
  workAreas(): Promise<Display[]>
  close(): void
}

/** Changes to a window that has gone are ignored. */
export interface X11Window {
  readonly id: number
  /** Shows the window; without `x` and `y` the window manager places it. */
  reveal(bounds: RevealBounds, maximised?: boolean): Promise<void>
  setFrameless(): void
  setMinimumSize(width: number, height: number): void
  setAbove(value: boolean): void
  /** `#rrggbb`, seen where the page has not painted yet. */
  setBackground(colour: string): void
  /** Keeps the window above its owner, which can't be used meanwhile. */
  setTransientFor(ownerId: number): void
  /**
   * Tells of every change of place, size or state (maximised, minimised), with the bounds on the screen.
   */
  onConfigure(listener: (bounds: Rectangle) => void): Unsubscribe
  /** In front of the others and with the keyboard, also from minimised. */
  raise(): void
}

export interface RevealBounds {
  x?: number
  y?: number
  width: number
  height: number
}

/** The connection shared by the whole program; undefined without an X display. */
export function connectX11(): Promise<X11 | undefined> {
  return Promise.resolve(undefined)
}
