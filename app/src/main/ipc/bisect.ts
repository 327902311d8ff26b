/** The requests about the search for a broken mod. */
import * as instances from '../services/instances.js'
import * as modBisect from '../services/mod-bisect.js'
import * as mods from '../services/mods/index.js'
import { currentInstanceId } from './current-instance.js'
import { define } from './registry.js'

define('mods:bisect', () => ({ run: modBisect.status() }))

define('mods:bisectStart', async ({ id }) => {
  const instanceId = id && instances.get(id) ? id : currentInstanceId()
  return counted(instanceId, await modBisect.start(instanceId))
})

define('mods:bisectReport', ({ crashed }) => {
  const run = modBisect.report(crashed)
  return counted(run?.instanceId, run)
})

define('mods:bisectCancel', () => {
  const run = modBisect.cancel()
  return counted(run?.instanceId, run)
})

define('mods:bisectClear', () => ({ run: modBisect.clear() }))

/** Lists the mods after a step of the search, so that the pages learn how many are on now. */
async function counted<T>(instanceId: string | undefined, run: T): Promise<{ run: T }> {
  if (instanceId) await mods.list(instanceId)
  return { run }
}
