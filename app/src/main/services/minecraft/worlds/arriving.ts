/**
 * A running game also shows worlds that the player brings only now, and opens them without the mods or the version that
 * they need.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { ModEvent } from '../../../../shared/records/mods.js'
import { messageOf } from '../../../util/errors.js'
import { bornAt } from '../../../util/file-times.js'
import { logger } from '../../../util/logger.js'
import { worldsIn } from '../../instance-removal.js'
import * as instances from '../../instances.js'
import * as mods from '../../mods/index.js'
import {
  isCopyOf,
  isForged,
  isHardlyPlayed,
  isNewerThan,
  LONGEST_COPY_MS,
  markOf,
  nameOfWorld,
  savedAt,
  wasOpenSince,
  writtenAt,
} from '../../world-data.js'
import { contentOf, modsInGame } from './game-mods.js'
import { type Lack, type MissingMod, missingIn } from './missing-mods.js'
import {
  modsOf,
  type NeededMod,
  openHereAt,
  readWorldMods,
  type WorldMods,
  wasOpenHereLast,
} from './mod-list.js'
import { stateOf, worldsNeeding } from './needed-mods.js'
import { noteOpenWorlds, type PlayedGame, wasReplaced } from './played.js'
import { playerRisk, returnRisk } from './risks/player.js'
import { someOf, worldNames } from './risks/wording.js'

interface WatchedGame extends PlayedGame {
  instanceId: string
  ended: Promise<unknown>
}

/** A world that loses something if it's opened, and when it was saved last before that. */
interface Losing {
  savedAt: number
  /** The names of mods, or null if the version of the game does the harm. */
  missing: string | null
}

const LOOK_MS = 2000
/** Most worlds are copied in this time. */
const COPIED_MS = 60 * 1000
/** What the player has chosen themselves, and what concerns only some blocks. */
const DECIDED: readonly Lack[] = ['removed', 'older', 'unfit']

const log = logger.scope('launch')

/** Tells the player about each such world, once, until the game has ended. */
export async function watchArrivals(game: WatchedGame): Promise<void> {
  const { instanceId, startedAt, folder = instances.gamePath(instanceId), releaseTime, isRound } = game
  const released = Date.parse(releaseTime ?? '')
  // An earlier launcher may have started the game. A large world that is still being copied isn't one yet.
  const all = worldsIn(folder)
  const judged = new Set(all.filter(world => bornAt(world) <= startedAt).map(markOf))
  /** Those of which a part may only come now, and the state in which they were judged last. */
  const incomplete = new Map(
    all
      .filter(world => writtenAt(world) > startedAt - LONGEST_COPY_MS)
      .filter(world => !wasOpenHereLast(world))
      .map(world => [markOf(world), stateOf(world)]),
  )
  // Those that arrive later aren't in the game.
  const inGame = await modsInGame(instanceId)
  // An earlier launcher may have started it, and the folder may have others since.
  const own = readWorldMods(game.mods)
  const missingNow = async (world: string) => {
    const missing = await missingIn(world, inGame)
    // Whoever looks for a broken mod is told to use copies of their worlds.
    const isForRound = isRound && worldsIn(folder).some(other => other !== world && isCopyOf(other, world))
    return missing.filter(
      ({ name, lack }) => !own?.mods.some(mod => mod.name === name) && !(isForRound && lack === 'off'),
    )
  }
  const losing = isRound ? new Map<string, Losing>() : await worldsLosing(folder, released, missingNow)

  /** What has arrived without its mods, or before them. Each message takes the place of the one before. */
  const lacking = new Map<string, readonly string[]>()
  const early = new Set<string>()

  /** Warns of a world that has arrived, or of which another part has. */
  async function lookForNew(world: string): Promise<void> {
    // Only its first files may be there.
    if (!existsSync(join(world, 'level.dat'))) return
    const mark = `${markOf(world)}${wasReplaced(game, world) ? ' replaced' : ''}`
    const before = incomplete.get(mark)
    const hasMore = before !== undefined && before !== stateOf(world) && !wasOpenSince(startedAt, world)
    if (judged.has(mark) && !hasMore) return
    judged.add(mark)
    if (hasMore) incomplete.set(mark, stateOf(world))
    const isNoted = modsOf(world) !== undefined
    const warning = await warningOf(world, isNoted)
    if (warning) {
      incomplete.delete(mark)
      mods.tell(warning)
    } else if (!isNoted || writtenAt(world) > Date.now() - COPIED_MS) {
      // The game's own new worlds have no list, and most files of a large one may still be on their way.
      judged.delete(mark)
    }
  }

  /** What the player has to know before they open this world. */
  async function warningOf(world: string, isNoted: boolean): Promise<ModEvent | undefined> {
    const about = { instanceId, world: nameOfWorld(world) }
    if (!inGame.isForeign && isForged(world)) return { type: 'needed', ...about, missing: null }
    if (isNewerThan(released, world)) return { type: 'tooNew', ...about }
    const isOwn = !isNoted && wasOpenSince(startedAt, world)
    const missing = isOwn ? [] : await missingNow(world)
    if (missing.length > 0) {
      log.info(`A world has arrived without mods that it needs: ${missing.length}`)
      const names = missing.map(({ name }) => name)
      if (!isNoted && missing.every(({ lack }) => lack !== 'strange')) {
        early.add(world)
        return { type: 'tooLate', instanceId, world: worldNames([...early]), added: someOf(names) }
      }
      lacking.set(world, names)
      if (!isRound) losing.set(markOf(world), { savedAt: savedAt(world), missing: someOf(names) })
      const [worlds, lacked] = [[...lacking.keys()], [...lacking.values()].flat()]
      return { type: 'needed', instanceId, world: worldNames(worlds), missing: someOf(lacked) }
    }
    const things = !wasOpenSince(startedAt, world) && (playerRisk([world]) || returnRisk([world]))
    return things ? { type: 'things', ...about, reason: things.reason } : undefined
  }

  /** They were asked about before the game, but may have played on a server since. */
  function lookForOpened(world: string): void {
    const found = losing.get(markOf(world))
    const saved = savedAt(world)
    if (!found || saved === 0 || saved === found.savedAt || wasReplaced(game, world)) return
    losing.delete(markOf(world))
    mods.tell({ type: 'opened', instanceId, world: nameOfWorld(world), missing: found.missing })
  }

  const lookForMods = watchMods(instanceId, own && own.mods.length > 0 ? own : contentOf(inGame))
  const timer = setInterval(() => {
    for (const world of worldsIn(folder)) {
      lookForNew(world).catch(error => log.warn(`A new world can’t be judged: ${messageOf(error)}`))
      lookForOpened(world)
    }
    // Players copy worlds and send them to friends while the game still shows its menu.
    noteOpenWorlds(game)
    lookForMods().catch(error => log.warn(`New mods can’t be judged: ${messageOf(error)}`))
  }, LOOK_MS).unref()
  const stop = () => clearInterval(timer)
  game.ended.then(stop, stop)
}

/** What the worlds would lose in this game for sure, before it has opened any. */
async function worldsLosing(
  folder: string,
  released: number,
  missingNow: (world: string) => Promise<MissingMod[]>,
): Promise<Map<string, Losing>> {
  const losing = new Map<string, Losing>()
  for (const world of worldsIn(folder).filter(world => !isHardlyPlayed(world))) {
    const about = { savedAt: savedAt(world) }
    if (isNewerThan(released, world)) {
      losing.set(markOf(world), { ...about, missing: null })
      continue
    }
    const hasTraces = openHereAt(world) > 0 || modsOf(world)?.hasTraces
    const isSure = ({ lack }: MissingMod) => hasTraces || lack === 'strange'
    const missing = (await missingNow(world))
      // Whoever has never opened it here has decided that for other worlds.
      .filter(mod => isSure(mod) && (openHereAt(world) === 0 || !DECIDED.includes(mod.lack)))
      // Whoever goes on after a first look has read it then.
      .filter(({ wasMissed }) => !wasMissed)
      .map(({ name }) => name)
    if (missing.length > 0) losing.set(markOf(world), { ...about, missing: someOf(missing) })
  }
  return losing
}

/**
 * Mods that come or are switched on during a game aren't in it, but the game already shows the worlds that need them. Returns
 * a function to call again and again.
 */
function watchMods(instanceId: string, inGame: WorldMods): () => Promise<void> {
  const ids = inGame.mods.map(({ id }) => id)
  let known = ''
  let { bytes } = mods.capacity(instanceId)
  let late: readonly NeededMod[] = []
  let told = ''

  async function findAdded(): Promise<void> {
    const files = mods.enabledFiles(instanceId).join('/')
    if (files === known) return
    // They may still be being copied.
    const before = bytes
    bytes = mods.capacity(instanceId).bytes
    if (bytes !== before) return
    known = files
    late = contentOf(await modsInGame(instanceId)).mods.filter(({ id }) => !ids.includes(id))
  }

  return async () => {
    await findAdded()
    // The worlds may come after their mods.
    const world = late.length === 0 ? '' : worldNames(worldsNeeding(instanceId, late))
    const added = someOf(late.map(({ name }) => name))
    if (world === '' || `${world} ${added}` === told) return
    told = `${world} ${added}`
    mods.tell({ type: 'tooLate', instanceId, world, added })
  }
}
