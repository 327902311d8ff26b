/** Reads how the page's controls look at rest and while hovered, without moving the pointer. */
import type { Inspector, Page } from '../../platform/index.js'
import { CAPTURE_SELECTOR, END_CAPTURE, FIND_CONTROLS, READ_STYLES } from './scripts/hover.js'

/** Computed styles. `READ_STYLES` decides which. */
export type ControlStyle = Record<string, string | undefined>
export type StyleSnapshot = Record<string, ControlStyle>

export interface HoverCapture {
  keys: string[]
  rest: StyleSnapshot
  hovered: StyleSnapshot
}

/** Needs an attached connection that has access to documents and styles. Rejects if any step fails. */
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
  // Elements get new ids when they are requested again. This releases everything that still counts as hovered
  // under an old id.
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
