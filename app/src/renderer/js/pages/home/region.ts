/**
 * One part of the home page. News arrive several times a second while the pointer may be on a button, so the
 * elements of a region stay and `render` writes only what has changed.
 */
export interface Region {
  readonly node: HTMLElement
  /** The paths of the page's state that it shows. */
  readonly watches: readonly string[]
  render(): void
  destroy?(): void
}
