/** The requests about the server network's own mods. */
import type { BrandStatus } from '../../shared/records/server-mods.js'
import * as serverMods from '../services/brand-mods/index.js'
import * as serverModReleases from '../services/brand-payloads.js'
import { define } from './registry.js'

define('brand:status', status)

define('brand:refresh', async () => {
  const refresh = await serverModReleases.refresh()
  return { ...status(), refresh }
})

define('brand:pin', ({ modId, releaseId }) => {
  serverModReleases.pin(modId, releaseId || null)
  return status()
})

define('brand:setEnabled', ({ enabled }) => {
  if (enabled) serverMods.enable()
  else serverMods.disable('You switched the server mods off.')
  return status()
})

function status(): BrandStatus {
  return { mods: serverMods.status(), payloads: serverModReleases.status() }
}
