/** A script for a page that nobody looks at: nothing in it is drawn any more, but it stays as it is otherwise. */
export const UNDRAWN = `{
  const sheet = new CSSStyleSheet()
  sheet.replaceSync('html { opacity: 0 !important }')
  document.adoptedStyleSheets = [sheet]
}`
/** Shows the page again, for a picture of it. */
export const DRAWN = 'document.adoptedStyleSheets = []'
