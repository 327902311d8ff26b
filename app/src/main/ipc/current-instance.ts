import * as instances from '../services/instances.js'
import * as settings from '../services/settings.js'

/** The instance meant by requests without an id. If the stored one is gone, no other takes its place. */
export function currentInstanceId(): string {
  const id = settings.all().minecraft.instanceId || instances.selected()?.id
  if (!id) throw new Error('There is no instance yet. Create one first.')
  if (!instances.get(id)) throw new Error('The selected instance no longer exists. Choose another one.')
  return id
}
