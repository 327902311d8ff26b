/**
 * Each world has a list of the mods that it needs in its own folder. Players bring worlds to other instances and
 * computers and give them to friends, and the game opens them there without these mods, too.
 */
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { withoutTurns } from '../../../../shared/reading-direction.js'
import { messageOf } from '../../../util/errors.js'
import { writeWhole } from '../../../util/files.js'
import { listOf, memberOf, numberOf, parseJson } from '../../../util/json.js'
import { logger } from '../../../util/logger.js'
import { type PlayedMod, readPlayedMod } from '../../instance-recovery.js'

export interface WorldMods {
  /** When the instance was created in which the world was played last. Those of other computers have other times. */
  player: number
  mods: PlayedMod[]
  /** The player has removed these, and not opened the world since. It has lost nothing, so others need them. */
  removed: PlayedMod[]
}

const FILE = 'needed-mods.json'
/** The world may be a stranger's. */
const MAX_BYTES = 256 * 1024
/** The player reads these. */
const TEXT_LENGTH = 60

const log = logger.scope('launch')

/** Undefined if nobody has noted anything. */
export function modsOf(world: string): WorldMods | undefined {
  const file = join(world, FILE)
  try {
    const status = statSync(file)
    if (!status.isFile() || status.size > MAX_BYTES) return undefined
    const note = parseJson(readFileSync(file))
    const [mods, removed = []] = ['mods', 'removed'].map(name =>
      listOf(memberOf(note, name), readPlayedMod)?.map(withShortTexts),
    )
    return mods && { player: numberOf(memberOf(note, 'player')) ?? 0, mods, removed }
  } catch {
    return undefined
  }
}

function withShortTexts(mod: PlayedMod): PlayedMod {
  return { ...mod, name: shortened(mod.name), version: shortened(mod.version) }
}

function shortened(text: string): string {
  return withoutTurns(text).slice(0, TEXT_LENGTH)
}

export async function noteMods(world: string, mods: WorldMods): Promise<void> {
  try {
    await writeWhole(join(world, FILE), JSON.stringify(mods, null, 2))
  } catch (error) {
    // Players write-protect single worlds.
    log.warn(`The mods of a world could not be noted: ${messageOf(error)}`)
  }
}
