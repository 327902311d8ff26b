/**
 * A running game also shows worlds that the player brings only now, and opens them without the mods or the version that
 * they need.
 */
import { basename, join } from 'node:path'
import { listFolder } from '../../../util/files.js'
import { logger } from '../../../util/logger.js'
import { bornAt, isForged, isNewerThan } from '../../instance-recovery.js'
import { worldsIn } from '../../instance-removal.js'
import * as instances from '../../instances.js'
import * as mods from '../../mods/index.js'
import * as fabric from '../install/fabric.js'
import { missingAmong, strangeMods } from './last-mods.js'
import type { NotedGame } from './launch-notes.js'
import { someOf } from './refusals.js'
import { modsOf } from './world-mods.js'

const LOOK_MS = 2000

const log = logger.scope('launch')

/** Tells the player about each such world, once, until the game has ended. */
export async function watchArrivals({
  instanceId,
  startedAt,
  folder = instances.gamePath(instanceId),
  releaseTime,
  ended,
}: Pick<NotedGame, 'instanceId' | 'startedAt' | 'folder' | 'releaseTime'> & {
  ended: Promise<unknown>
}): Promise<void> {
  const saves = join(folder, 'saves')
  const released = Date.parse(releaseTime ?? '')
  // An earlier launcher may have started the game. A large world that is still being copied isn't one yet.
  const known = new Set(
    worldsIn(folder)
      .filter(world => bornAt(world) <= startedAt)
      .map(world => markOf(basename(world))),
  )
  // The game calls every first world the same, so one can take the place of another.
  function markOf(name: string): string {
    return `${name} ${bornAt(join(saves, name))}`
  }
  let timer: NodeJS.Timeout | undefined
  const stop = () => clearInterval(timer)
  // Those that arrive later aren't in the game.
  const { mods: listed } = await mods.list(instanceId)
  const passedOver = await mods.passedOver(listed)
  const loaded = listed.filter(mod => !passedOver.has(mod))
  const mayHaveForge = fabric.plan(instances.requireInstance(instanceId)).foreign
  timer = setInterval(() => {
    for (const name of listFolder(saves)) {
      const mark = markOf(name)
      if (known.has(mark)) continue
      if (!mayHaveForge && isForged(join(saves, name))) {
        known.add(mark)
        mods.tell({ type: 'needed', instanceId, world: name, missing: null })
        continue
      }
      if (isNewerThan(released, join(saves, name))) {
        known.add(mark)
        mods.tell({ type: 'tooNew', instanceId, world: name })
        continue
      }
      const strange = strangeMods(join(saves, name), loaded, startedAt)
      if (strange.length > 0) {
        known.add(mark)
        mods.tell({ type: 'needed', instanceId, world: name, missing: someOf([...new Set(strange)]) })
        continue
      }
      // The game's own new worlds have no list, and that of a large one may still be on its way.
      const needed = modsOf(join(saves, name))
      if (!needed) continue
      known.add(mark)
      const missing = missingAmong([...needed.mods, ...needed.removed], loaded).map(mod => mod.name)
      if (missing.length === 0) continue
      log.info(`A world has arrived without mods that it needs: ${missing.length}`)
      mods.tell({ type: 'needed', instanceId, world: name, missing: someOf([...new Set(missing)]) })
    }
  }, LOOK_MS).unref()
  ended.then(stop, stop)
}
