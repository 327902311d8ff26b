/**
 * Notices if mods disappear between two games: with a drive that isn't connected, or because a virus scanner has taken
 * one for malware. The game would open all the same, and worlds would lose what these mods have added.
 */
import { lastGame, type PlayedMod } from '../../instance-recovery.js'
import { worldsIn } from '../../instance-removal.js'
import * as instances from '../../instances.js'
import * as mods from '../../mods/index.js'

/** The mods that this instance's worlds will need once they were open in the next game. */
export async function neededMods(instanceId: string): Promise<PlayedMod[]> {
  const listed = (await mods.list(instanceId)).mods
  return listed
    .filter(({ enabled, addsContent }) => enabled && addsContent)
    .map(({ modId, displayName, baseName }) => ({ id: modId ?? '', name: displayName, file: baseName }))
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
 * switched them off.
 */
export async function missingMods(instanceId: string): Promise<string[]> {
  const before = lastGameOf(instanceId).mods
  if (before.length === 0) return []
  const listed = (await mods.list(instanceId)).mods
  const names = new Set(listed.map(({ fileName }) => fileName))
  // Another version of a mod may have another file name. If that is off, it's because of the version that is gone.
  const loaded = new Set(
    listed.filter(({ enabled }) => enabled).flatMap(({ modId, provides = [] }) => [modId, ...provides]),
  )
  return before
    .filter(({ id, file }) => !loaded.has(id) && !mods.formsOf(file).some(name => names.has(name)))
    .map(({ name }) => name)
}
