import * as instances from '../services/instances.js'
import * as settings from '../services/settings.js'

/** The instance that requests without an id are about. A stored id that is gone never turns into another one. */
export function currentInstanceId(): string {
  const id = settings.all().minecraft.instanceId || instances.selected()?.id
  if (!id) throw new Error('There is no instance yet. Create one first.')
  if (!instances.get(id)) throw new Error('The selected instance no longer exists. Choose another one.')
  return id
}
