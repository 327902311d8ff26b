import type { Context } from '../context.js'

let remembered: Context | null = null

export function remember(context: Context): void {
  remembered = context
}

/** Lets dialogs open pages (`context().go`) and other dialogs (`context().ui`). */
export function context(): Context {
  if (!remembered) throw new Error('The page has not started yet')
  return remembered
}
