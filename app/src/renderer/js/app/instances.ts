/** Instance actions and labels that the sidebar, the pages and the dialogs share. */
import type { InstanceView } from '../../../shared/records/instances.js'
import { esc, formatCount } from '../core/dom.js'
import * as toast from '../core/toast.js'
import type { PageId, PageParams } from './context.js'
import { go } from './router.js'
import { attempt, getApi, settings, store } from './state.js'

const DEFAULT_MEMORY = 4096 // MB

/**
 * Makes an instance the one that Play starts. The back end then tells every page. False when it refused, which
 * the player has been told.
 */
export async function selectInstance({ id, name }: Pick<InstanceView, 'id' | 'name'>): Promise<boolean> {
  const api = getApi()
  if (!api || id === store.state.instances.selectedId) return true
  const { ok } = await attempt(api.instances.select({ id }), { title: 'The instance wasn’t switched' })
  if (ok) toast.info('Selected instance', esc(name))
  return ok
}

/** Opens a page for an instance. The pages only know the selected one, so it becomes that. */
export async function openFor(
  instance: Pick<InstanceView, 'id' | 'name'> | undefined,
  page: PageId,
  params?: PageParams,
): Promise<void> {
  if (!instance || (await selectInstance(instance))) await go(page, params)
}

export function versionText({ version }: Pick<InstanceView, 'version'>): string {
  return version ? `MC ${version}` : 'No version yet'
}

export function modsText({ modCount = 0 }: Partial<InstanceView>): string {
  return formatCount(modCount, 'mod')
}

/** In MB. An instance without a choice of its own follows the settings. */
export function memoryOf({ memory }: Pick<InstanceView, 'memory'>): number {
  return memory ?? settings('java.maxMemoryMb', DEFAULT_MEMORY)
}
