/*
 * Lists, searches and picks game versions, and tells which ones an instance has installed. A pick
 * changes the instance first, then the settings, and then fits the mods to the new version. What
 * is installed is read from the instance's folder of versions, and each entry is checked before it
 * counts as a game.
 */
import { readdir } from 'node:fs/promises'
import type { InstanceRecord } from '../../../shared/records/instances.js'
import type {
  InstalledVersions,
  VersionPicked,
  VersionSuggestions,
} from '../../../shared/records/versions.js'
import { gameOf } from '../../../shared/version-name.js'
import * as instances from '../../services/instances.js'
import { presentVersion } from '../../services/minecraft/install/fabric.js'
import { listVersions, searchVersions } from '../../services/minecraft/install/manifest.js'
import { isInstalled } from '../../services/minecraft/install/verifier.js'
import * as mods from '../../services/mods/index.js'
import { paths } from '../../services/paths.js'
import * as settings from '../../services/settings.js'
import { messageOf } from '../../util/errors.js'
import { logger } from '../../util/logger.js'
import { define } from '../registry.js'
import { namedOrSelected, requireSelectedInstance } from './instance-list.js'

const SUGGESTIONS = 60

const log = logger.scope('versions')

define('versions:manifest', async ({ force = false }) => {
  const listing = await listVersions(force)
  if (force) log.info(`The list of versions was loaded again: ${listing.versions.length} versions`)
  return listing
})

define('versions:search', ({ query, force = false }) => searchVersions(query, force))

// One request with two answers: with an id it changes an instance, without one it just suggests
// versions.
define('versions:pick', ({ id, instanceId }) => (id ? pick(id, instanceId) : suggest()))

define('versions:installed', ({ id }) => installed(id))

async function suggest(): Promise<VersionSuggestions> {
  // Called for its error alone: without a selected instance there is nothing to suggest a version
  // for.
  requireSelectedInstance()
  const { latest, versions } = await listVersions()
  // Keeps the first 60 in the order of the listing. If there is no latest release, the suggestion
  // is null.
  return { suggested: latest.release ?? null, latest, versions: versions.slice(0, SUGGESTIONS) }
}

async function pick(version: string, instanceId: string | undefined): Promise<VersionPicked> {
  // A given id doesn't fall back to the selected instance here, as it would with namedOrSelected,
  // so the version can't land on another instance.
  const instance = instanceId ? instances.requireInstance(instanceId) : requireSelectedInstance()
  instances.update(instance.id, { version })
  settings.patch({ minecraft: { version, lastVersion: version } })
  // Awaited, so that the reply comes after the mods were handled. A failure is only logged,
  // because the new version is already stored.
  await mods
    .fitToGame(instance.id, instance.version)
    .catch(error => log.warn(`Some mods are still on that can't run in ${version}: ${messageOf(error)}`))
  // Fetched again, so that the reply holds the new version.
  return { instance: instances.requireInstance(instance.id) }
}

async function installed(id: string | undefined): Promise<InstalledVersions> {
  const instance = namedOrSelected(id)
  const { id: instanceId, version, loader } = instance
  // A folder that is absent or can't be read counts as one without versions.
  const entries = await readdir(paths.instanceVersions(instanceId), { withFileTypes: true }).catch(() => [])
  const names = entries.filter(entry => entry.isDirectory()).map(({ name }) => name)
  // The results keep the order of the names, which the index below relies on: for a, b and c with
  // true, false and true, the games come from a and c.
  const present = await Promise.all(names.map(name => isInstalled(instanceId, name)))
  // The installed list holds every folder, complete or not. An instance without a version isn't
  // ready, and isReady isn't asked about it.
  return {
    installed: names,
    games: names.filter((_, index) => present[index]).map(gameOf),
    instanceId,
    version,
    loader,
    ready: version !== '' && (await isReady(instance)),
  }
}

/** Whether the game is installed: alone, or as part of its mod loader if the instance has one. */
async function isReady(instance: InstanceRecord): Promise<boolean> {
  const { id, version } = instance
  // The plain game is asked about first, and the present version only if that one isn't installed.
  // If there is no present version, an empty name is passed instead of null.
  return (await isInstalled(id, version)) || isInstalled(id, presentVersion(instance) ?? '')
}
