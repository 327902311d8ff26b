/*
 * Tells the state of an instance's mod loader and installs one. An id that is missing or unknown
 * means the selected instance.
 */
import * as instances from '../../services/instances.js'
import * as fabric from '../../services/minecraft/install/fabric.js'
import { define } from '../registry.js'
import { namedOrSelected } from './instance-list.js'

define('loader:status', ({ id }) => {
  const instance = namedOrSelected(id)
  return { status: fabric.status(instance), plan: fabric.plan(instance), instanceId: instance.id }
})

define('loader:install', async ({ id, loaderVersion }) => {
  const instance = namedOrSelected(id)
  const result = await instances.workIn(instance.id, () =>
    fabric.installFabric(instance.id, loaderVersion ? { loaderVersion } : {}),
  )
  // The instance is fetched again by its id, because the object from before the install may be out
  // of date.
  return { result, status: fabric.status(namedOrSelected(instance.id)) }
})
