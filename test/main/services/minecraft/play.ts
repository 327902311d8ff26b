/** Everything that a test needs to press Play: the launcher’s services, a player, and a game that can be installed. */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, beforeEach } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { gzipSync } from 'node:zlib'
import * as accounts from '#app/main/services/accounts/index.js'
import { upsertAccount } from '#app/main/services/accounts/store.js'
import * as serverMods from '#app/main/services/brand-mods/index.js'
import * as serverModReleases from '#app/main/services/brand-payloads.js'
import * as instances from '#app/main/services/instances.js'
import * as java from '#app/main/services/java/index.js'
import * as launch from '#app/main/services/minecraft/launch/launch.js'
import * as modBisect from '#app/main/services/mod-bisect.js'
import * as settings from '#app/main/services/settings.js'
import * as stats from '#app/main/services/stats/index.js'
import * as nbt from '#app/main/util/nbt.js'
import type { LaunchEvent, LaunchRequest } from '#app/shared/records/launch.js'
import { removeOnceClosed } from '../../../remove.js'
import { signedIn } from '../../../signed-in.js'
import { startWorld, type World } from '../../../world/file-server.js'
import { type GameServices, playGame } from '../../../world/game-services.js'
import { jar } from '../../../world/jar.js'
import { playJava } from '../../../world/java-services.js'
import { compileGame } from '../../../world/stand-in-game/game.js'

export interface Play {
  /** For whatever a test stores outside the launcher’s data. */
  root: string
  world: World
  /** Of the current test. */
  events: LaunchEvent[]
  services(): GameServices
}

export const TOKEN = 'eyJhbGciOiJIUzI1NiJ9.eyJwbGF5ZXIiOjF9.c2lnbmF0dXJl'
export const ANNA = signedIn('0123456789abcdef0123456789abcdef', {
  uuid: '01234567-89ab-cdef-0123-456789abcdef',
  name: 'Anna',
  accessToken: TOKEN,
  xuid: '2535',
})
/** Newer than any Java on this computer, so that the launcher has to install it. */
const JAVA = { component: 'java-runtime-delta', majorVersion: 99 }

/** For all tests of a file. They only get the network’s own mods with `withServerMods`. */
export async function preparePlay({ withServerMods = false } = {}): Promise<Play> {
  const root = mkdtempSync(join(tmpdir(), 'pelto spiele für anna '))
  const world = await startWorld()
  const events: LaunchEvent[] = []
  let services: GameServices | undefined

  before(() => {
    settings.init(join(root, 'data'))
    instances.init()
    accounts.init()
    stats.init()
    serverMods.init()
    serverModReleases.init()
    modBisect.init()
    launch.init()
    services = playVersions(world)
    launch.on(event => events.push(event))
  })
  beforeEach(() => {
    events.length = 0
    if (withServerMods) serverMods.enable()
    else serverMods.disable()
    upsertAccount(ANNA)
    settings.resetAll()
    java.invalidate()
  })
  after(async () => {
    await launch.shutdown()
    await world.close()
    settings.get().flush()
    instances.flush()
    await removeOnceClosed(root)
  })
  return {
    root,
    world,
    events,
    services: () => services ?? assert.fail('no test has started yet'),
  }
}

function playVersions(world: World): GameServices {
  const game = compileGame()
  const versions = ['1.21.11', '1.16.5', '1.8.9', '1.6.4'] as const
  const services = playGame(world, { versions: [...versions], clientFiles: game.classes })
  const library = services.files.library('org.apache.logging.log4j:log4j-core:2.0-beta9')
  const { artifact } = library.downloads
  assert.ok(artifact)
  world.route(artifact.url, { body: services.files.get(artifact.url) })
  for (const version of versions) {
    const isOld = version === '1.8.9' || version === '1.6.4'
    services.publish(version, { ...(isOld && { libraries: [library] }), javaVersion: JAVA })
  }
  const runtimes = playJava(world)
  runtimes.publish(JAVA.component, '99.0.1', {
    'bin/java': runtimes.file('bin/java', game.javaProgram('99.0.1'), true),
  })
  return services
}

/** Starts the game, does something meanwhile, and ends it. */
export async function playBriefly(request: LaunchRequest, inGame = () => {}): Promise<void> {
  await launch.launch(request)
  inGame()
  await stop()
}

export async function stop(): Promise<void> {
  launch.kill()
  while (launch.status().running) await sleep(10)
  // The times of files are some milliseconds behind the clock, and worlds from now on aren't that game's.
  await sleep(20)
}

/** A mod that adds a block. */
export function boatsOf(version: string): Buffer {
  return jar({
    'fabric.mod.json': JSON.stringify({ schemaVersion: 1, id: 'boats', name: 'Boats', version }),
    'assets/boats/blockstates/oar.json': '{}',
  })
}

/** Writes what a game notes about a world. `more` is what comes with a mod loader. */
export function saveLevel(
  world: string,
  data: Record<string, nbt.NbtTag>,
  more: Record<string, nbt.NbtTag> = {},
): void {
  const root = nbt.compound([['Data', nbt.compound(Object.entries(data))], ...Object.entries(more)])
  mkdirSync(world, { recursive: true })
  writeFileSync(join(world, 'level.dat'), gzipSync(nbt.write({ root })))
}

/** The version in which a world was saved, for `saveLevel`. */
export function savedIn(version: string): Record<string, nbt.NbtTag> {
  return { Version: nbt.compound([['Name', nbt.string(version)]]) }
}
