/*
 * Answers the requests that list, create, change, remove and select instances. Most changes reply
 * through changed, which adds the whole list to the instance.
 */
import type { InstanceChangeResult, InstanceView } from '../../../shared/records/instances.js'
import * as instances from '../../services/instances.js'
import * as mods from '../../services/mods/index.js'
import { define } from '../registry.js'
import { requireSelectedInstance } from './instance-list.js'

define('instances:list', instances.listing)

define('instances:create', ({ payload }) => changed(instances.create(payload)))

define('instances:update', ({ id, patch }) => changed(instances.update(id, patch)))

define('instances:files', ({ id }) => instances.filesOf(id))

define('instances:leftover', ({ name }) => instances.leftoverOf(name))

define('instances:remove', async ({ id, deleteFiles }) => {
  // Watching stops before files may be deleted. If the removal fails, it resumes where it was on
  // before, and the error still reaches the page.
  const wasWatched = mods.unwatch(id)
  await instances.remove(id, deleteFiles === true).catch(error => {
    if (wasWatched) mods.watch(id)
    throw error
  })
  // The removed instance is gone, so the reply holds the one that is selected now.
  return changed(requireSelectedInstance())
})

define('instances:select', ({ id }) => {
  instances.select(id)
  return { instance: changed(requireSelectedInstance()).instance, id }
})

/**
 * The argument is evaluated before the call, so the list read here already includes the change.
 */
function changed(instance: InstanceView): InstanceChangeResult {
  return { instance, list: instances.list() }
}
