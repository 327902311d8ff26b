/*
 * Forces the hover state on the matching elements through the DevTools protocol, runs the caller's
 * script while it holds, and then lifts it again.
 */
import type { Inspector } from '../../../platform/index.js'
import { END_TRANSITIONS } from '../scripts/page.js'
import type { Evaluate } from '../types.js'

/**
 * Reads the page while everything that matches the selector counts as hovered. The real pointer doesn't move.
 */
export async function hoverAll(
  connection: Inspector,
  selector: string,
  script: string,
  evaluate: Evaluate,
): Promise<{ value: unknown; count: number }> {
  const { root } = Object(await connection.send('DOM.getDocument', { depth: 1 }))
  const found = Object(await connection.send('DOM.querySelectorAll', { nodeId: root.nodeId, selector }))
  const nodeIds: number[] = found.nodeIds ?? []
  for (const nodeId of nodeIds) {
    await connection.send('CSS.forcePseudoState', { nodeId, forcedPseudoClasses: ['hover'] })
  }
  await evaluate(END_TRANSITIONS)
  const value = await evaluate(script)
  // An empty list lifts the forced state. A node that can't be released is passed over, so that
  // the remaining ones still are.
  for (const nodeId of nodeIds) {
    await connection.send('CSS.forcePseudoState', { nodeId, forcedPseudoClasses: [] }).catch(() => {})
  }
  return { value, count: nodeIds.length }
}
