/** Whether the worlds of an instance are somewhere else than in the folder of its next game. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { knowsGame, missedWorlds, wasPlayedIn } from '../../../instance-recovery.js'
import { worldsIn } from '../../../instance-removal.js'
import * as instances from '../../../instances.js'
import { paths } from '../../../paths.js'
import type { Risk } from './agreed.js'
import { stakeOf } from './wording.js'

const LEFT_BY_GAMES = ['logs', 'options.txt']

/**
 * Whatever is missing in a folder, the launcher creates again. But if an instance that was played there has none of its
 * files, they are on a drive that isn't connected, or still on the way from a backup or another computer.
 */
export function folderRisk(instanceId: string): Risk | false {
  const { name, gameDir, gameDirOverride, lastPlayed, sharesWith } = instances.requireInstance(instanceId)
  const stake = stakeOf('folder', [gameDir], [])
  const isOwn = isInOwnFolder(instanceId)
  // The note about the last game is in the instance's folder, so it may have gone with its own game folder.
  const wasPlayed = isOwn
    ? lastPlayed > 0 && !knowsGame(instanceId)
    : wasPlayedIn(gameDir, [instanceId, ...sharesWith])
  if (worldsIn(gameDir).length > 0) return false
  if (wasPlayed && !LEFT_BY_GAMES.some(left => existsSync(join(gameDir, left)))) {
    return {
      reason: `You’ve played ${name} before, but its folder is empty now: ${isOwn ? paths.instance(instanceId) : gameDir}. Your worlds and mods aren’t there. If they’re on another drive, connect it, then start the launcher again.`,
      stake,
    }
  }
  const missed = missedWorlds(instanceId, gameDir)
  if (missed === undefined) return false
  const saves = paths.real(join(missed, 'saves'))
  const isBySetting = !gameDirOverride && [paths.sharedGame, paths.instanceGame(instanceId)].includes(missed)
  const advice = isBySetting
    ? 'To play in them, change “A folder for each instance” back in the settings.'
    : `To play in them, copy them into ${join(gameDir, 'saves')}.`
  const reason =
    missed === gameDir
      ? `When you played ${name} last, there were worlds in ${saves}. Now there are none. If they’re on another drive, connect it first.`
      : `${name} runs in another folder now, without your worlds. They’re all still in ${saves}. ${advice}`
  return { reason, stake }
}

export function isInOwnFolder(instanceId: string): boolean {
  return instances.gamePath(instanceId) === paths.instanceGame(instanceId)
}
