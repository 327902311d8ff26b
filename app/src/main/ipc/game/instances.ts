import { existsSync } from 'node:fs'
import type { InstanceChangeResult, InstanceView } from '../../../shared/records/instances.js'
import * as instances from '../../services/instances.js'
import * as modBisect from '../../services/mod-bisect.js'
import * as mods from '../../services/mods/index.js'
import { define } from '../registry.js'
import { requireSelectedInstance } from './instance-list.js'

define('instances:list', instances.listing)

define('instances:create', ({ payload }) => changed(instances.create(payload)))

define('instances:update', ({ id, patch }) => changed(instances.update(id, patch)))

define('instances:files', ({ id }) => instances.filesOf(id))

define('instances:leftover', ({ name }) => instances.leftoverOf(name))

define('instances:remove', async ({ id, deleteFiles }) => {
  const wasWatched = mods.unwatch(id)
  const isSearched = modBisect.status()?.instanceId === id
  const endSearch = () => {
    // Its mods are partly off now, and the folder may stay, or belong to other instances as well.
    if (modBisect.busy(id) && existsSync(instances.modsPath(id))) modBisect.cancel()
  }
  await instances.remove(id, deleteFiles === true, endSearch).catch(error => {
    if (wasWatched) mods.watch(id)
    throw error
  })
  // An instance that gets this id again has nothing to do with it.
  if (isSearched) modBisect.clear()
  return changed(requireSelectedInstance())
})

define('instances:select', ({ id }) => {
  instances.select(id)
  return { instance: changed(requireSelectedInstance()).instance, id }
})

function changed(instance: InstanceView): InstanceChangeResult {
  return { instance, list: instances.list() }
}
