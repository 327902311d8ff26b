import type { InstanceList, InstanceView } from '../../../shared/records/instances.js'
import { pushState } from '../../push.js'
import * as instances from '../../services/instances.js'

export function instanceList(): InstanceList {
  return {
    list: instances.list(),
    selectedId: instances.selected()?.id ?? null,
    lastPlayedId: instances.lastPlayed()?.id ?? null,
  }
}

/** After every change. The selection is always the back end's own, whichever instance was changed. */
export function pushInstances(): InstanceList {
  const current = instanceList()
  pushState({ instances: current })
  return current
}

export function requireSelectedInstance(): InstanceView {
  const instance = instances.selected()
  if (!instance) throw new Error('No instance is selected. Create one first.')
  return instance
}

/** An id that no longer exists means the selected instance, too. */
export function namedOrSelected(id: string | undefined): InstanceView {
  return (id ? instances.get(id) : null) ?? requireSelectedInstance()
}
