/** Checks that controls react to the pointer in every theme. */

import type { Inspector, Page } from '../../platform/index.js'
import { THEMES } from '../../shared/themes.js'
import { captureHoverStates, isTransparent } from './hover-capture.js'
import { READ_ACCENT, READ_THEME, SAMPLE_CONTROL, themeSwitchScript } from './scripts/hover.js'

/**
 * How one sample control looks in one theme. `changed` compares background and edge colour only,
 * so a hover that alters nothing but a gradient leaves it false.
 */
export interface ThemeHover {
  theme: string
  accent: unknown
  restBackground?: string
  hoverBackground?: string
  hoverEdge?: string
  changed: boolean
}

/** Restores the theme at the end. Rejects if any step fails. */
export async function auditThemeHover(
  page: Page,
  connection: Inspector,
): Promise<{ themes: ThemeHover[]; problems: string[] }> {
  // Read before the first switch, because the loop replaces the theme and the start value is
  // needed to restore it.
  const start = await page.evaluate(READ_THEME)
  const themes: ThemeHover[] = []
  const problems: string[] = []
  for (const { id: theme } of THEMES) {
    await page.evaluate(themeSwitchScript(theme))
    const { rest, hovered } = await captureHoverStates(page, connection)
    // If the sample control isn't found in either snapshot, both sides are empty, `changed` is
    // false and the theme is reported.
    const before = rest[SAMPLE_CONTROL] ?? {}
    const after = hovered[SAMPLE_CONTROL] ?? {}
    const record: ThemeHover = {
      theme,
      accent: await page.evaluate(READ_ACCENT),
      restBackground: before.background,
      hoverBackground: after.background,
      hoverEdge: after.edgeColour,
      changed: before.background !== after.background || before.edgeColour !== after.edgeColour,
    }
    themes.push(record)
    if (!record.changed) problems.push(`In the theme ${theme} the search field doesn’t answer the pointer`)
    // A transparent background colour is accepted if the gradient changes, because the gradient
    // then shows the hover.
    if (isTransparent(record.hoverBackground) && String(before.gradient) === String(after.gradient)) {
      problems.push(`In the theme ${theme} the hovered search field has no background`)
    }
  }
  await page.evaluate(themeSwitchScript(String(start)))
  const pairs = new Set(themes.map(({ hoverBackground, hoverEdge }) => `${hoverBackground}|${hoverEdge}`))
  // A single theme can only give one pair, so the comparison needs at least two. Three themes that
  // share one background and edge colour leave a set of size 1 and are reported.
  if (themes.length > 1 && pairs.size < 2)
    problems.push('The hovered search field looks the same in all themes')
  return { themes, problems }
}
