/** Small jobs for the launcher itself that several places offer. All reject with the reason when they fail. */
import { esc, formatBytes } from '../core/dom.js'
import * as toast from '../core/toast.js'
import type { Context } from './context.js'

/** It counts as failed when some of it could not be cleared. */
export async function clearCaches({ api }: Pick<Context, 'api'>): Promise<void> {
  const { cleared, errors } = await api.diag.clearCache()
  if (errors.length > 0) throw new Error(`Not everything could be cleared: ${errors.join(', ')}`)
  toast.success('Cache cleared', `${formatBytes(cleared)} are free again.`)
}

export async function writeReport({ api }: Pick<Context, 'api'>): Promise<void> {
  const { file } = await api.diag.report()
  toast.success('Report written', esc(file), {
    actions: [{ id: 'revealReport', label: 'Show it', path: file }],
  })
}

/** Opens an address in the player's own browser. */
export async function openLink({ api }: Pick<Context, 'api'>, url: string): Promise<void> {
  const result = await api.app.openExternal({ url })
  if (!result.opened) throw new Error(result.reason)
}
