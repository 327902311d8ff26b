/** How the controls of the page look at rest and under the pointer, without a pointer being moved. */
import type { Inspector, Page } from '../../platform/index.js'
import { CAPTURE_SELECTOR, END_CAPTURE, FIND_CONTROLS, READ_STYLES } from './scripts/hover.js'

/** As the page computes it; which names there are is up to `READ_STYLES`. */
export type ControlStyle = Record<string, string | undefined>
export type StyleSnapshot = Record<string, ControlStyle>

export interface HoverCapture {
  keys: string[]
  rest: StyleSnapshot
  hovered: StyleSnapshot
}

/** The connection is attached, and knows documents and styles. Fails with the first step that does. */
export async function captureHoverStates(page: Page, connection: Inspector): Promise<HoverCapture> {
  const keys = await page.evaluate(FIND_CONTROLS)
  const rest = snapshot(await page.evaluate(READ_STYLES))
  const { root } = Object(await connection.send('DOM.getDocument', { depth: 1 }))
  const found = await connection.send('DOM.querySelectorAll', {
    nodeId: root.nodeId,
    selector: CAPTURE_SELECTOR,
  })
  for (const nodeId of Object(found).nodeIds) {
    await connection.send('CSS.forcePseudoState', { nodeId, forcedPseudoClasses: ['hover'] })
  }
  const hovered = snapshot(await page.evaluate(READ_STYLES))
  await page.evaluate(END_CAPTURE)
  // Nodes asked for a second time get new ids: this lets go of all that are still hovered under old ones.
  await connection.send('CSS.disable')
  await connection.send('CSS.enable')
  return { keys: Array.isArray(keys) ? keys.map(String) : [], rest, hovered }
}

export function isTransparent(value: unknown): boolean {
  return /rgba\(\s*0,\s*0,\s*0,\s*0\s*\)/.test(String(value || ''))
}

function snapshot(value: unknown): StyleSnapshot {
  return Object(value)
}
