import { store } from '../app/state.js'

/**
 * One part of a page. Updates arrive several times a second, perhaps while the pointer is on a button, so
 * the elements stay and `render` writes only what has changed.
 */
export interface Region {
  readonly node: HTMLElement
  /** The paths in the store that it shows. */
  readonly watches: readonly string[]
  render(): void
  destroy?(): void
}

/** Draws the regions, now and after every change to their paths. Returns a function that stops this. */
export function keepCurrent(regions: readonly Region[]): () => void {
  const stops = regions.map(({ watches, render }) => {
    render()
    return store.subscribe(watches, render)
  })
  return () => {
    for (const stop of stops) stop()
    for (const region of regions) region.destroy?.()
  }
}
