import { store } from '../app/state.js'

/**
 * One part of a page. News arrive several times a second while the pointer may be on a button, so the elements
 * of a region stay and `render` writes only what has changed.
 */
export interface Region {
  readonly node: HTMLElement
  /** The paths of the page's state that it shows. */
  readonly watches: readonly string[]
  render(): void
  destroy?(): void
}

/** Draws the regions, now and after every change of what they show. Returns the function that ends that. */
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
