import type { Inspector } from '../../../platform/index.js'
import type { Pause } from '../types.js'

/** Longer than any hover transition may take. */
const HOVER_MS = 460

/** Reads the page while everything that the selector finds is hovered; the pointer stays where it is. */
export async function hoverAll(
  connection: Inspector,
  selector: string,
  read: () => Promise<unknown>,
  pause: Pause,
): Promise<{ value: unknown; count: number }> {
  const { root } = Object(await connection.send('DOM.getDocument', { depth: 1 }))
  const found = Object(await connection.send('DOM.querySelectorAll', { nodeId: root.nodeId, selector }))
  const nodeIds: number[] = found.nodeIds ?? []
  for (const nodeId of nodeIds) {
    await connection.send('CSS.forcePseudoState', { nodeId, forcedPseudoClasses: ['hover'] })
  }
  await pause(HOVER_MS)
  const value = await read()
  for (const nodeId of nodeIds) {
    await connection.send('CSS.forcePseudoState', { nodeId, forcedPseudoClasses: [] }).catch(() => {})
  }
  return { value, count: nodeIds.length }
}
