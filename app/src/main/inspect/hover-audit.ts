/**
 * Checks that controls change when they are hovered, smoothly and only in ways that fit the launcher's look.
 */
import type { Inspector, Page } from '../../platform/index.js'
import { messageOf } from '../util/errors.js'
import { shortLabel } from './displacement.js'
import { type ControlStyle, captureHoverStates, type HoverCapture, isTransparent } from './hover-capture.js'
import { auditThemeHover, type ThemeHover } from './hover-contrast.js'
import { END_CAPTURE, GROUP, REFERENCE_CONTROL } from './scripts/hover.js'

/**
 * Exists only for controls with at least one change; the others are listed in `inert`.
 */
export interface HoverEntry {
  control: string
  /** For each aspect of the look, its value at rest and while hovered. */
  changes: Record<string, [string | undefined, string | undefined]>
}

/**
 * If `available` is false, only `reason` and a `controls` count of 0 come with it, so readers must
 * allow for the missing lists.
 */
export interface HoverAudit {
  available: boolean
  reason?: string
  controls: number
  entries?: HoverEntry[]
  /** Controls that don't change when they are hovered. */
  inert?: string[]
  themes?: ThemeHover[]
  problems?: string[]
}

/** Aspects of a control's look, each with the properties that may animate its change. */
const HOVER_FAMILIES: readonly [family: string, properties: readonly string[]][] = [
  ['background', ['background-color', 'background', 'background-image']],
  ['gradient', ['background-image', 'background']],
  ['backgroundSize', ['background-size', 'background']],
  ['backgroundPosition', ['background-position', 'background']],
  ['border', ['border-color', 'border', 'border-top-color', 'border-width']],
  ['color', ['color']],
  ['transform', ['transform']],
  ['shadow', ['box-shadow']],
  ['filter', ['filter']],
  ['opacity', ['opacity']],
  ['textDecoration', ['text-decoration', 'text-decoration-color']],
  ['sheen', ['background']],
  ['sheenOpacity', ['opacity']],
]
/**
 * These two families are checked against `sheenTransitions`, the rest against `transitions`.
 */
const SHEEN = ['sheen', 'sheenOpacity']
const GROUP_MUST_CHANGE = ['background', 'color', 'sheen']
const REFERENCE_MUST_NOT_CHANGE = ['border', 'transform', 'shadow', 'textDecoration']
const REFERENCE_MUST_CHANGE = ['background', 'gradient', 'filter', 'opacity']

/**
 * Measures every control once in the current theme, then lets `auditThemeHover` repeat the capture
 * in each theme. The connection is left attached, since the caller may go on using it. A failed
 * attachment or first capture makes the audit unavailable, while a failure in the themes only adds
 * a problem.
 */
export async function auditHoverChanges(
  page: Page,
  connection: Inspector = page.inspect(),
): Promise<HoverAudit> {
  let capture: HoverCapture
  try {
    await connection.attach()
    await connection.send('DOM.enable')
    await connection.send('CSS.enable')
  } catch (error) {
    return { available: false, reason: messageOf(error), controls: 0 }
  }
  try {
    capture = await captureHoverStates(page, connection)
  } catch (error) {
    // `captureHoverStates` may have rejected before it reached its own `END_CAPTURE`, so the
    // script is run here.
    await page.evaluate(END_CAPTURE)
    return { available: false, reason: messageOf(error), controls: 0 }
  }
  const audit = judgeHover(capture)
  let themes: ThemeHover[] = []
  try {
    const contrast = await auditThemeHover(page, connection)
    themes = contrast.themes
    // `audit.problems` is the same array that is returned below, so problems added here or in the
    // catch block reach the caller.
    audit.problems.push(...contrast.problems)
  } catch (error) {
    audit.problems.push(`Hovering could not be tried in every theme: ${messageOf(error)}`)
  }
  const { entries, inert, problems } = audit
  return { available: true, controls: capture.keys.length, entries, inert, themes, problems }
}

export function judgeHover({ keys, rest, hovered }: HoverCapture) {
  const entries: HoverEntry[] = []
  const inert: string[] = []
  const problems: string[] = []
  for (const control of keys) {
    // A control missing from a snapshot is treated as one without any styles, so the comparisons
    // below still work.
    const before = rest[control] ?? {}
    const after = hovered[control] ?? {}
    const edgeShown = hasVisibleEdge(before) || hasVisibleEdge(after)
    // A border that can't be seen in either state doesn't count as a change, for example a new
    // border colour at a width of 0px.
    const changed = HOVER_FAMILIES.filter(
      ([family]) => before[family] !== after[family] && (family !== 'border' || edgeShown),
    )
    if (changed.length === 0) {
      inert.push(control)
      continue
    }
    const changes = Object.fromEntries(
      changed.map(([family]): [string, HoverEntry['changes'][string]] => [
        family,
        [before[family], after[family]],
      ]),
    )
    entries.push({ control, changes })
    if (before.picture && !after.picture) {
      problems.push(`${control}: hovered, it loses its background picture (${shortLabel(before.picture)})`)
    }
    const [blur, hoveredBlur] = [shadowBlur(before.shadow), shadowBlur(after.shadow)]
    // Only a growing blur is a problem: 4px to 12px is reported, 12px to 4px is not.
    if (before.shadow !== after.shadow && hoveredBlur > blur) {
      problems.push(`${control}: hovered, its shadow blurs from ${blur} to ${hoveredBlur}px`)
    }
    // A border in a transparent colour is no edge yet. If a 1px transparent border gains a colour,
    // the edge counts as new although its width stays the same.
    const hadEdge = hasVisibleEdge(before) && !isTransparent(before.edgeColour)
    if (!hadEdge && hasVisibleEdge(after) && !isTransparent(after.edgeColour)) {
      problems.push(`${control}: hovered, it suddenly has an edge (${after.edgeColour})`)
    }
    for (const [family, properties] of changed) {
      const list = SHEEN.includes(family) ? before.sheenTransitions : before.transitions
      const names = (list || 'none').split(',').map(name => name.trim())
      // One matching name is enough, and names must match exactly. A changed `background` passes
      // with `color, background-color` or `all`, but jumps with `color` alone. An empty or missing
      // list is read as `none`.
      if (names.some(name => name === 'all' || properties.includes(name))) continue
      problems.push(`${control}: hovered, its ${family} jumps (it has transitions for: ${list})`)
    }
  }
  problems.push(...judgeKinds(entries))
  return { entries, inert, problems }
}

function judgeKinds(entries: HoverEntry[]): string[] {
  const problems: string[] = []
  for (const { control, changes } of entries) {
    // The space after `GROUP` keeps out controls whose names merely begin with the same letters.
    if (control.startsWith(`${GROUP} `) && !GROUP_MUST_CHANGE.some(family => family in changes)) {
      problems.push(`${control}: hovered, neither its background nor its text changes`)
    }
  }
  const reference = entries.find(({ control }) => control === REFERENCE_CONTROL)
  // Without an entry for the reference control, the two tests below have nothing to judge.
  if (!reference) return problems
  const wrong = REFERENCE_MUST_NOT_CHANGE.filter(family => family in reference.changes)
  if (wrong.length > 0) problems.push(`The primary button (${wrong.join(', ')}) changes what it must keep`)
  // One of these aspects is enough, unlike the list above, where each one counts against the
  // button.
  if (!REFERENCE_MUST_CHANGE.some(family => family in reference.changes)) {
    problems.push('The hovered primary button keeps its colour')
  }
  return problems
}

/**
 * A missing width parses to NaN, which is not greater than 0, so it means no edge. The colour
 * isn't considered; callers test transparency themselves.
 */
export function hasVisibleEdge(style: ControlStyle | undefined): boolean {
  return style !== undefined && style.edgeStyle !== 'none' && Number.parseFloat(style.edgeWidth ?? '') > 0
}

/** The largest blur radius in a list of shadows, in pixels. */
export function shadowBlur(value: unknown): number {
  // The split ignores commas inside brackets, so a colour stays with its shadow. The third pixel
  // length is the blur: `rgba(0, 0, 0, 0.4) 0px 4px 12px 0px, rgb(1, 2, 3) 0px 1px 2px` gives 12
  // and 2, and the result is 12. A shadow with fewer lengths counts as 0.
  const text = String(value ?? '')
  if (text === '' || text === 'none') return 0
  const radii = text
    .split(/,(?![^(]*\))/)
    .map(shadow => Number.parseFloat(shadow.match(/-?[\d.]+px/g)?.[2] ?? '0'))
  return Math.max(0, ...radii)
}
