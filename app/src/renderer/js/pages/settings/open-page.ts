/** What sections can request from the settings page that shows them. */
import type { PageContext } from '../../app/context.js'

export interface OpenPage {
  readonly context: PageContext
  /** Redraws the open section or the search results. */
  redrawSection(): void
}

let open: OpenPage | null = null
let context: PageContext | undefined

/** Returns a function that clears the page, unless another one has been set since. */
export function setOpenPage(page: OpenPage): () => void {
  open = page
  context = page.context
  return () => {
    if (open === page) open = null
  }
}

/** Call this when something that a section shows has changed. Does nothing once the page has closed. */
export function redrawSection(): void {
  open?.redrawSection()
}

/** Something that was begun on the page may still need this after the page has closed. */
export function pageContext(): PageContext {
  if (!context) throw new Error('The settings have not been opened yet')
  return context
}
