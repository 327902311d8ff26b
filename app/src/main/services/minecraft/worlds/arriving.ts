/**
 * A running game also shows worlds that the player brings only now, and opens them without the mods or the version that
 * they need.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { ModEvent } from '../../../../shared/records/mods.js'
import { messageOf } from '../../../util/errors.js'
import { bornAt } from '../../../util/file-times.js'
import { listFolder } from '../../../util/files.js'
import { logger } from '../../../util/logger.js'
import { worldsIn } from '../../instance-removal.js'
import * as instances from '../../instances.js'
import * as mods from '../../mods/index.js'
import {
  isCopyOf,
  isForged,
  isHardlyPlayed,
  isNewerThan,
  markOf,
  nameOfWorld,
  savedAt,
  wasOpenSince,
  writtenAt,
} from '../../world-data.js'
import * as fabric from '../install/fabric.js'
import { contentOf, type GameMods, modsInGame } from './game-mods.js'
import { type Lack, missingIn } from './missing-mods.js'
import { modsOf, type NeededMod, readWorldMods, type WorldMods } from './mod-list.js'
import { stateOf, worldsNeeding } from './needed-mods.js'
import { noteOpenWorlds, type PlayedGame, wasReplaced } from './played.js'
import { playerRisk, returnRisk } from './risks/player.js'
import { someOf, worldNames } from './risks/wording.js'

type WatchedGame = { instanceId: string; ended: Promise<unknown> } & PlayedGame

/** A world that loses something if it's opened, and when it was saved last before that. */
interface Losing {
  savedAt: number
  missing: string | null
}

const LOOK_MS = 2000
/** Most worlds are copied in this time. */
const COPIED_MS = 60 * 1000
const LONGEST_COPY_MS = 60 * COPIED_MS
/** What the player has chosen themselves, and what concerns only some blocks. */
const DECIDED: readonly Lack[] = ['removed', 'older', 'unfit']

const log = logger.scope('launch')

/** Tells the player about each such world, once, until the game has ended. */
export async function watchArrivals(game: WatchedGame): Promise<void> {
  const { instanceId, startedAt, folder = instances.gamePath(instanceId), releaseTime, ended } = game
  const saves = join(folder, 'saves')
  const released = Date.parse(releaseTime ?? '')
  // An earlier launcher may have started the game. A large world that is still being copied isn't one yet.
  const all = worldsIn(folder)
  const known = new Set(all.filter(world => bornAt(world) <= startedAt).map(markOf))
  /** Those of which a part may only come now, and the state in which they were judged last. */
  const incomplete = new Map(
    all
      .filter(world => writtenAt(world) > startedAt - LONGEST_COPY_MS)
      .filter(world => modsOf(world)?.savedAt !== savedAt(world))
      .map(world => [markOf(world), stateOf(world)]),
  )
  // Those that arrive later aren't in the game.
  const inGame = await modsInGame(instanceId)
  const mayHaveForge = fabric.plan(instances.requireInstance(instanceId)).foreign

  // After a restart of the launcher, the folder may have others.
  const loaded = readWorldMods(game.mods)?.mods.map(({ name }) => name) ?? []
  const losing = game.isRound
    ? new Map<string, Losing>()
    : await worldsLosing(folder, inGame, released, loaded)

  /** What has arrived without its mods, or before them. Each message takes the place of the one before. */
  const lacking: string[] = []
  const lacked = new Set<string>()
  const early: string[] = []

  /** They were asked about before the game, but may have played on a server since. */
  function lookForOpened(world: string): void {
    const found = losing.get(markOf(world))
    const saved = savedAt(world)
    if (!found || saved === 0 || saved === found.savedAt || wasReplaced(game, world)) return
    losing.delete(markOf(world))
    mods.tell({ type: 'opened', instanceId, world: nameOfWorld(world), missing: found.missing })
  }

  async function look(name: string): Promise<void> {
    const world = join(saves, name)
    const mark = `${markOf(world)}${wasReplaced(game, world) ? ' replaced' : ''}`
    const before = incomplete.get(mark)
    const hasMore = before !== undefined && before !== stateOf(world) && !wasOpenSince(startedAt, world)
    if (known.has(mark) && !hasMore) return
    known.add(mark)
    if (hasMore) incomplete.set(mark, stateOf(world))
    const tell = (event: ModEvent) => {
      incomplete.delete(mark)
      mods.tell(event)
    }
    if (!mayHaveForge && isForged(world)) {
      tell({ type: 'needed', instanceId, world: nameOfWorld(world), missing: null })
      return
    }
    if (isNewerThan(released, world)) {
      tell({ type: 'tooNew', instanceId, world: nameOfWorld(world) })
      return
    }
    const isNoted = modsOf(world) !== undefined
    const isOwn = !isNoted && wasOpenSince(startedAt, world)
    const lacks =
      isOwn || !existsSync(join(world, 'level.dat'))
        ? []
        : (await missingIn(world, inGame)).filter(({ name }) => !loaded.includes(name))
    // Whoever looks for a broken mod is told to use copies of their worlds.
    const isForRound =
      game.isRound && worldsIn(folder).some(other => other !== world && isCopyOf(other, world))
    const missing = isForRound ? lacks.filter(({ lack }) => lack !== 'off') : lacks
    if (missing.length > 0) {
      log.info(`A world has arrived without mods that it needs: ${missing.length}`)
      const names = someOf([...new Set(missing.map(mod => mod.name))])
      if (isNoted || missing.some(({ lack }) => lack === 'strange')) {
        lacking.push(world)
        for (const { name } of missing) lacked.add(name)
        if (!game.isRound) losing.set(markOf(world), { savedAt: savedAt(world), missing: names })
        tell({ type: 'needed', instanceId, world: worldNames(lacking), missing: someOf([...lacked]) })
      } else {
        early.push(world)
        tell({ type: 'tooLate', instanceId, world: worldNames(early), added: names })
      }
      return
    }
    const things = !wasOpenSince(startedAt, world) && (playerRisk([world]) || returnRisk([world]))
    if (things) {
      tell({ type: 'things', instanceId, world: nameOfWorld(world), reason: things.reason })
    } else if (!isNoted || writtenAt(world) > Date.now() - COPIED_MS) {
      // The game's own new worlds have no list, and most files of a large one may still be on their way.
      known.delete(mark)
    }
  }

  // An earlier launcher may have started the game, before some of the mods came.
  const own = readWorldMods(game.mods)
  const lookForMods = watchMods(instanceId, own && own.mods.length > 0 ? own : contentOf(inGame))
  const timer = setInterval(() => {
    for (const name of listFolder(saves))
      look(name).catch(error => log.warn(`A new world can’t be judged: ${messageOf(error)}`))
    for (const world of losing.size > 0 ? worldsIn(folder) : []) lookForOpened(world)
    // Players copy worlds and send them to friends while the game still shows its menu.
    noteOpenWorlds(game)
    lookForMods().catch(error => log.warn(`New mods can’t be judged: ${messageOf(error)}`))
  }, LOOK_MS).unref()
  const stop = () => clearInterval(timer)
  ended.then(stop, stop)
}

/** What the worlds would lose in this game for sure, before it has opened any. */
async function worldsLosing(
  folder: string,
  inGame: GameMods,
  released: number,
  loaded: readonly string[],
): Promise<Map<string, Losing>> {
  const losing = new Map<string, Losing>()
  for (const world of worldsIn(folder).filter(world => !isHardlyPlayed(world))) {
    const about = { savedAt: savedAt(world) }
    const { savedAt: openHere = 0, hasTraces = false } = modsOf(world) ?? {}
    if (isNewerThan(released, world)) losing.set(markOf(world), { ...about, missing: null })
    else {
      const lacks = (await missingIn(world, inGame))
        // Whoever goes on after a first look has read it then.
        .filter(
          ({ lack, wasMissed }) =>
            !wasMissed && (openHere > 0 || hasTraces || lack === 'strange') && !DECIDED.includes(lack),
        )
        .map(({ name }) => name)
        .filter(name => !loaded.includes(name))
      if (lacks.length > 0) losing.set(markOf(world), { ...about, missing: someOf([...new Set(lacks)]) })
    }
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
