/*
 * Passes file actions on mods to the back end or the clipboard through attempt, each with its own
 * way of reporting: the folder actions supply a title for a failure, while copying shows a message
 * only when it has worked.
 */
import type { ListedMod } from '../../../../shared/records/mods.js'
import type { Context } from '../../app/context.js'
import { attempt } from '../../app/state.js'
import { esc } from '../../core/dom.js'
import * as toast from '../../core/toast.js'

export async function reveal({ fileName }: ListedMod, { api }: Context): Promise<void> {
  await attempt(api.mods.reveal({ id: fileName }), { title: 'Couldn’t show the file' })
}

export async function revealFolder({ api }: Context): Promise<void> {
  await attempt(api.mods.revealFolder(), { title: 'Couldn’t open the mods folder' })
}

export async function copyName(fileName: string): Promise<void> {
  const { ok } = await attempt(navigator.clipboard.writeText(fileName), { silent: true })
  if (ok) toast.success('Copied', esc(fileName))
}
