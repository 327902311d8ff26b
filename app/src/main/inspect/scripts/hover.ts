/** Page scripts that find out how controls look under the pointer. */
import { END_TRANSITIONS } from './page.js'

/**
 * Holds the key of a control while a capture lasts. `FIND_CONTROLS` writes it, `READ_STYLES` uses
 * it as the property name in its result, and `END_CAPTURE` takes it off.
 */
const MARK = 'data-inspect-hover'
/**
 * Matches a marked control whatever its key is.
 */
export const CAPTURE_SELECTOR = `[${MARK}]`
/** Keys of controls in the navigation begin with this. */
export const GROUP = 'nav'
/**
 * Goes to the first `.btn--primary` that gets a mark. A later one of another kind falls back to
 * its first class and its name, such as `btn Save`.
 */
export const REFERENCE_CONTROL = 'primary button'
/**
 * Every `.omni` would get this key, so a second one is skipped as a duplicate.
 */
export const SAMPLE_CONTROL = 'search'

/**
 * Matches come in document order, not in the order of this list, so the first visible control of a
 * kind is the one marked. The double quotes in it are why `FIND_CONTROLS` inserts it with
 * `JSON.stringify`.
 */
const CONTROLS =
  '.btn, .nav, .winbtn, .omni, .mark, .select--trigger, .account-chip, .chip, .card[role="button"]'

/**
 * Marks the visible controls with a key each, and returns the keys. Only one control of each kind is marked.
 */
export const FIND_CONTROLS = `(() => {
  document.querySelectorAll('${CAPTURE_SELECTOR}').forEach(node => node.removeAttribute('${MARK}'))
  const keys = []
  const kinds = new Set()
  for (const node of document.querySelectorAll(${JSON.stringify(CONTROLS)})) {
    const { width, height, top, bottom } = node.getBoundingClientRect()
    if (width < 2 || height < 2 || bottom <= 0 || top >= innerHeight) continue
    if (node.disabled || node.closest('[inert], [aria-disabled="true"], [data-state="exiting"]')) continue
    const name = (node.getAttribute('aria-label') ?? node.textContent ?? '').trim().replace(/\\s+/g, ' ').slice(0, 40)
    const kind = node.className + ' ' + (node.getAttribute('aria-current') ?? '')
    if (kinds.has(kind)) continue
    kinds.add(kind)
    let key = node.className.split(' ')[0] + ' ' + name
    if (node.matches('.omni')) key = '${SAMPLE_CONTROL}'
    else if (node.matches('.btn--primary') && !keys.includes('${REFERENCE_CONTROL}')) key = '${REFERENCE_CONTROL}'
    if (keys.includes(key)) continue
    keys.push(key)
    node.setAttribute('${MARK}', key)
  }
  return keys
})()`

/**
 * Needs the marks of `FIND_CONTROLS`, and gives an empty record without them. Transitions are
 * ended first, or the colours would be read halfway. CSS repeats a short list of durations, hence
 * the remainder in `moving`: `color, transform, opacity` with `0.2s, 0s` gives `color, opacity`.
 */
export const READ_STYLES = `(() => {
  ${END_TRANSITIONS}
  const moving = style => {
    const names = style.transitionProperty.split(',').map(name => name.trim())
    const times = style.transitionDuration.split(',').map(parseFloat)
    return names.filter((name, place) => times[place % times.length] > 0).join(', ')
  }
  const entries = [...document.querySelectorAll('${CAPTURE_SELECTOR}')].map(node => {
    const style = getComputedStyle(node)
    const sheen = getComputedStyle(node, '::after')
    const hasSheen = sheen.content !== 'none' && sheen.content !== 'normal'
    return [node.getAttribute('${MARK}'), {
      background: style.backgroundColor,
      gradient: style.backgroundImage,
      backgroundSize: style.backgroundSize,
      backgroundPosition: style.backgroundPosition,
      border: [style.borderTopWidth, style.borderTopStyle, style.borderTopColor].join(' '),
      color: style.color,
      transform: style.transform,
      shadow: style.boxShadow,
      filter: style.filter,
      opacity: style.opacity,
      textDecoration: style.textDecorationLine === 'none' ? 'none' : style.textDecorationLine + ' ' + style.textDecorationColor,
      sheen: hasSheen ? sheen.backgroundImage + ' ' + sheen.backgroundColor : '',
      sheenOpacity: hasSheen ? sheen.opacity : '',
      edgeStyle: style.borderTopStyle,
      edgeWidth: style.borderTopWidth,
      edgeColour: style.borderTopColor,
      transitions: moving(style),
      sheenTransitions: moving(sheen),
      picture: style.backgroundImage === 'none' ? '' : style.backgroundImage,
    }]
  })
  return Object.fromEntries(entries)
})()`

/** Removes all marks. */
export const END_CAPTURE = `document.querySelectorAll('${CAPTURE_SELECTOR}').forEach(node => node.removeAttribute('${MARK}'))`

/**
 * Gives undefined when the root element has no `data-theme`.
 */
export const READ_THEME = `document.documentElement.dataset.theme`
/**
 * Trimmed, because a custom property can keep the spaces around its value. Empty when it isn't
 * set.
 */
export const READ_ACCENT = `getComputedStyle(document.documentElement).getPropertyValue('--accent').trim()`

/** Changes only the look of the page, and saves nothing. Resolves once all colours have changed. */
export function themeSwitchScript(theme: string): string {
  // Waits at most 20 times 50 ms for the theme to arrive, then goes on without an error. Asking
  // for `dark` when it is already `dark` skips the wait and returns `changed: false`.
  return `(async () => {
    const { patch, settings } = await import('/page.js')
    const before = document.documentElement.dataset.theme ?? null
    patch({ settings: { appearance: { ...settings('appearance'), theme: ${JSON.stringify(theme)} } } })
    for (let tries = 0; tries < 20 && document.documentElement.dataset.theme !== ${JSON.stringify(theme)}; tries++) {
      await new Promise(done => setTimeout(done, 50))
    }
    ${END_TRANSITIONS}
    return { changed: before !== document.documentElement.dataset.theme, before }
  })()`
}
