/** Instance actions and labels that the sidebar, the pages and the dialogs share. */
import type { InstanceView } from '../../../shared/records/instances.js'
import { esc, formatCount } from '../core/dom.js'
import * as toast from '../core/toast.js'
import type { PageId, PageParams } from './context.js'
import { go } from './router.js'
import { attempt, getApi, settings, store } from './state.js'

/**
 * Selects the instance that Play starts. The back end then updates every page. Returns false if it refused; the
 * player has been told why.
 */
export async function selectInstance({ id, name }: Pick<InstanceView, 'id' | 'name'>): Promise<boolean> {
  const api = getApi()
  if (!api || id === store.state.instances.selectedId) return true
  const { ok } = await attempt(api.instances.select({ id }), { title: 'Couldn’t switch instance' })
  if (ok) toast.info('Selected instance', esc(name))
  return ok
}

/** Opens a page for an instance. Pages only show the selected instance, so this selects it first. */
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

/** Memory in MB. An instance without its own value follows the settings. */
export function memoryOf({ memory }: Pick<InstanceView, 'memory'>): number {
  return memory ?? settings('java.maxMemoryMb')
}
