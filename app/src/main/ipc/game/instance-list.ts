import type { InstanceView } from '../../../shared/records/instances.js'
import * as instances from '../../services/instances.js'

export function requireSelectedInstance(): InstanceView {
  const instance = instances.selected()
  if (!instance) throw new Error('No instance is selected. Create one first.')
  return instance
}

/** An id that no longer exists means the selected instance, too. */
export function namedOrSelected(id: string | undefined): InstanceView {
  return (id ? instances.get(id) : null) ?? requireSelectedInstance()
}
