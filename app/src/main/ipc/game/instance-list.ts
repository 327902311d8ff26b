import type { InstanceView } from '../../../shared/records/instances.js'
import * as instances from '../../services/instances.js'

export function requireSelectedInstance(): InstanceView {
  const instance = instances.selected()
  if (!instance) throw new Error('No instance is selected. Create one first.')
  return instance
}

/** The instance with this id, or the selected one if there is none. */
export function namedOrSelected(id: string | undefined): InstanceView {
  return (id ? instances.get(id) : null) ?? requireSelectedInstance()
}
