import type { InstanceView } from '../../../shared/records/instances.js'
import { esc } from '../core/dom.js'
import * as toast from '../core/toast.js'
import { attempt, getApi, store } from './state.js'

/**
 * Makes an instance the one that Play starts. The back end then tells every page. False when it refused, which
 * the player has been told.
 */
export async function selectInstance({ id, name }: Pick<InstanceView, 'id' | 'name'>): Promise<boolean> {
  const api = getApi()
  if (!api || id === store.state.instances.selectedId) return true
  const { ok } = await attempt(api.instances.select({ id }), { title: 'The instance wasn’t switched' })
  if (ok) toast.info('Playing next', esc(name))
  return ok
}
