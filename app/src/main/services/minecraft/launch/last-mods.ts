/**
 * Notices if mods disappear between two games: with a drive that isn't connected, or because a virus scanner has taken
 * one for malware. The game would open all the same, and worlds would lose what these mods have added.
 */
import type { ListedMod, ModLoaderId } from '../../../../shared/records/mods.js'
import { lastGame, type PlayedMod } from '../../instance-recovery.js'
import { worldsIn } from '../../instance-removal.js'
import * as instances from '../../instances.js'
import * as mods from '../../mods/index.js'
import { compareVersions } from '../../mods/version-ranges.js'
import * as fabric from '../install/fabric.js'

const OTHER_LOADERS: ReadonlySet<ModLoaderId> = new Set(['forge', 'neoforge', 'quilt'])

/** The mods that this instance's worlds will need once they were open in the next game. */
export async function neededMods(instanceId: string): Promise<PlayedMod[]> {
  const listed = (await mods.list(instanceId)).mods
  return listed
    .filter(mod => mod.enabled && mod.addsContent && !isIgnored(instanceId, mod))
    .map(({ modId, displayName, version, baseName }) => ({
      id: modId ?? '',
      name: displayName,
      version: version ?? '',
      file: baseName,
    }))
}

/** Whether the instance's loader leaves out this mod without a word, because it's made for another one. */
export function isIgnored(instanceId: string, { enabled, loader }: ListedMod): boolean {
  return enabled && OTHER_LOADERS.has(loader) && !fabric.plan(instances.requireInstance(instanceId)).foreign
}

/** Whether there are worlds, or were in the last game: their drive may come back while the next one runs. */
export function mayHaveWorlds(instanceId: string): boolean {
  return worldsIn(instances.gamePath(instanceId)).length > 0 || lastGameOf(instanceId).hadWorlds
}

function lastGameOf(instanceId: string): ReturnType<typeof lastGame> {
  const { sharesWith } = instances.requireInstance(instanceId)
  return lastGame(instances.modsPath(instanceId), [instanceId, ...sharesWith])
}

/**
 * The names of the mods that the last game had and the next one wouldn't, unless the player has removed them or
 * switched them off. An older version of a mod doesn't know what the newer one has added.
 */
export async function missingMods(instanceId: string): Promise<string[]> {
  const before = lastGameOf(instanceId).mods
  if (before.length === 0) return []
  const listed = (await mods.list(instanceId)).mods
  const missing = before.flatMap(({ id, name, version, file }) => {
    const forms = mods.formsOf(file)
    const older = listed.filter(mod => isLoaded(mod) && mod.modId === id && isOlder(mod, version))
    // Another version of a mod may have another file name. If that is off, it's because of the version that is gone.
    const isThere = listed
      .filter(mod => !older.includes(mod))
      .some(
        mod =>
          (forms.includes(mod.fileName) && !isAnother(mod, id)) ||
          (isLoaded(mod) && (mod.modId === id || mod.provides?.includes(id) === true)),
      )
    if (isThere) return []
    return older.length > 0 ? `${name} ${version}` : name
  })
  return [...new Set(missing)]
}

/** The loader reads no other spelling of the ending. */
function isLoaded({ enabled, fileName }: ListedMod): boolean {
  return enabled && fileName.endsWith('.jar')
}

/** Whether this file has become another mod, although it may have kept its name. */
function isAnother({ enabled, modId }: ListedMod, id: string): boolean {
  return enabled && Boolean(modId && id) && modId !== id
}

function isOlder(mod: ListedMod, version: string): boolean {
  return Boolean(mod.version && version) && compareVersions(mod.version ?? '', version) < 0
}
