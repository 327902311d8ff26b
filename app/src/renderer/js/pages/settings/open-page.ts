/** What the sections may ask of the settings page that shows them. */
import type { PageContext } from '../../app/context.js'

export interface OpenPage {
  readonly context: PageContext
  /** Draws the open section anew, or the search results. */
  redrawSection(): void
}

let open: OpenPage | null = null

/** Returns the function that forgets it, unless another one is open by then. */
export function setOpenPage(page: OpenPage): () => void {
  open = page
  return () => {
    if (open === page) open = null
  }
}

/** For everything that has changed what a section shows. Does nothing once the page has been left. */
export function redrawSection(): void {
  open?.redrawSection()
}

export function pageContext(): PageContext {
  if (!open) throw new Error('The settings are not open')
  return open.context
}
