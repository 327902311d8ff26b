import assert from 'node:assert/strict'
import fs, {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, delimiter, join } from 'node:path'
import { after, before, beforeEach, describe, it } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { gzipSync } from 'node:zlib'
import * as accounts from '#app/main/services/accounts/index.js'
import { upsertAccount } from '#app/main/services/accounts/store.js'
import * as serverMods from '#app/main/services/brand-mods/index.js'
import * as serverModReleases from '#app/main/services/brand-payloads.js'
import { lastRisks } from '#app/main/services/instance-recovery.js'
import * as instances from '#app/main/services/instances.js'
import * as java from '#app/main/services/java/index.js'
import * as jobs from '#app/main/services/jobs.js'
import * as launch from '#app/main/services/minecraft/launch/launch.js'
import { modsOf, noteMods } from '#app/main/services/minecraft/launch/world-mods.js'
import * as modBisect from '#app/main/services/mod-bisect.js'
import * as mods from '#app/main/services/mods/index.js'
import { paths } from '#app/main/services/paths.js'
import { isManagedName } from '#app/main/services/server-mod-names.js'
import * as settings from '#app/main/services/settings.js'
import * as stats from '#app/main/services/stats/index.js'
import * as nbt from '#app/main/util/nbt.js'
import { APP } from '#app/shared/constants.js'
import type { InstancePatch } from '#app/shared/records/instances.js'
import type { GameStoppedEvent, LaunchEvent, LaunchRequest } from '#app/shared/records/launch.js'
import { removeOnceClosed } from '../../../../remove.js'
import { replace } from '../../../../replace.js'
import { signedIn } from '../../../../signed-in.js'
import { until } from '../../../../until.js'
import { startWorld } from '../../../../world/file-server.js'
import { type GameServices, playGame } from '../../../../world/game-services.js'
import { jar } from '../../../../world/jar.js'
import { playJava } from '../../../../world/java-services.js'
import { compileGame, howStarted, order } from '../../../../world/stand-in-game/game.js'

const TOKEN = 'eyJhbGciOiJIUzI1NiJ9.eyJwbGF5ZXIiOjF9.c2lnbmF0dXJl'
const ANNA = signedIn('0123456789abcdef0123456789abcdef', {
  uuid: '01234567-89ab-cdef-0123-456789abcdef',
  name: 'Anna',
  accessToken: TOKEN,
  xuid: '2535',
})

/** Newer than any Java on this computer, so that the launcher has to install it. */
const JAVA = { component: 'java-runtime-delta', majorVersion: 99 }

const root = mkdtempSync(join(tmpdir(), 'pelto spiele für anna '))
const world = await startWorld()
const events: LaunchEvent[] = []
const installs: string[] = []
let services: GameServices

before(async () => {
  settings.init(join(root, 'data'))
  instances.init()
  accounts.init()
  stats.init()
  serverMods.init()
  serverModReleases.init()
  modBisect.init()
  launch.init()
  const game = compileGame()
  services = playGame(world, { versions: ['1.21.11', '1.16.5', '1.8.9', '1.6.4'], clientFiles: game.classes })
  const library = services.files.library('org.apache.logging.log4j:log4j-core:2.0-beta9')
  const jar = library.downloads.artifact
  assert.ok(jar)
  world.route(jar.url, { body: services.files.get(jar.url) })
  for (const old of ['1.8.9', '1.6.4'] as const)
    services.publish(old, { libraries: [library], javaVersion: JAVA })
  services.publish('1.16.5', { javaVersion: JAVA })
  services.publish('1.21.11', { javaVersion: JAVA })
  const runtimes = playJava(world)
  runtimes.publish(JAVA.component, '99.0.1', {
    'bin/java': runtimes.file('bin/java', game.javaProgram('99.0.1'), true),
  })
  launch.on(event => events.push(event))
  jobs.on(event => installs.push(`${event.type} ${event.phase}`))
})
beforeEach(() => {
  events.length = 0
  serverMods.enable()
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

function states(): string[] {
  return events.flatMap(event => (event.type === 'status' ? event.state : []))
}

async function ending(): Promise<GameStoppedEvent> {
  return new Promise(resolve => {
    const check = () => {
      const end = events.find(event => event.type === 'status' && event.state === 'stopped')
      if (end?.type === 'status' && end.state === 'stopped') resolve(end)
      else setTimeout(check, 10)
    }
    check()
  })
}

async function stop(): Promise<void> {
  launch.kill()
  while (launch.status().running) await sleep(10)
  // The times of files are some milliseconds behind the clock, and worlds from now on aren't that game's.
  await sleep(20)
}

/** A mod that adds a block. */
function boatsOf(version: string): Buffer {
  return jar({
    'fabric.mod.json': JSON.stringify({ schemaVersion: 1, id: 'boats', name: 'Boats', version }),
    'assets/boats/blockstates/oar.json': '{}',
  })
}

describe('Play', () => {
  it('reports what is missing, and starts only one game at a time', async () => {
    const { id } = instances.create({ name: 'Empty' })
    settings.patch({ minecraft: { instanceId: 'on-another-computer' } })
    const refused: [object, RegExp][] = [
      [{ instanceId: id }, /No game version is chosen/],
      [{ instanceId: '', version: '1.99' }, /1\.99/],
    ]
    await assert.rejects(launch.launch({ instanceId: 'gone' }), /doesn’t exist any more/)
    for (const [request, message] of refused) {
      events.length = 0
      await assert.rejects(launch.launch(request), message)
      const [, end] = events.filter(event => event.type === 'status')
      assert.match(String(end?.state === 'failed' && end.error), message)
      assert.deepEqual(launch.status(), { running: false })
    }
    accounts.remove(ANNA.id)
    await assert.rejects(launch.launch({ version: '1.8.9' }), /Sign in/)
    const [first, second] = await Promise.allSettled([launch.launch({ version: '1.8.9' }), launch.launch()])
    assert.match(String(first.status === 'rejected' && first.reason), /Sign in/)
    assert.match(String(second.status === 'rejected' && second.reason), /already being started/)
  })

  it("starts the demo of an old version on a server, protected from other players' chat messages", async () => {
    serverMods.disable()
    accounts.remove(ANNA.id)
    const { id } = instances.create({ name: 'Old', version: '1.8.9' })
    const game = instances.gamePath(id)
    settings.patch({ minecraft: { demo: true, fullscreen: true } })
    instances.update(id, { autoConnect: 'play.example.org:25570', resolution: { width: 800 } })
    order(
      game,
      'out <log4j:Event logger="a.B" timestamp="0" level="WARN" thread="Client thread">',
      'out   <log4j:Message><![CDATA[Nobody is home]]></log4j:Message>',
      'out </log4j:Event>',
      'exit 0',
    )

    const result = await launch.launch({ instanceId: id })
    assert.deepEqual([result.versionId, result.demo], ['1.8.9', true])
    const started = await howStarted(game)
    assert.deepEqual(started.game, [
      ...['--username', 'Player', '--version', '1.8.9', '--gameDir', game, '--assetsDir', paths.assets],
      ...['--assetIndex', '1.8', '--uuid', '', '--accessToken', '', '--userProperties', '{}'],
      ...['--userType', 'legacy', '--width', '800', '--height', '720', '--demo'],
      ...['--server', 'play.example.org', '--port', '25570'],
    ])
    await ending()
    const configuration = join(paths.assets, 'log_configs', 'client-1.7.xml')
    assert.ok(started.jvm.includes(`-Dlog4j.configurationFile=${configuration}`))
    assert.ok(existsSync(configuration))
    assert.ok(started.jvm.includes(`-Djava.library.path=${paths.instanceNatives(id)}`))
    assert.match(
      readFileSync(result.captureFile, 'utf8'),
      /^\[[\d:]{8}\] \[Client thread\/WARN\]: Nobody is home$/m,
    )
    assert.equal(readFileSync(join(game, 'options.txt'), 'utf8'), 'fullscreen:true\n')
  })

  it('starts another version without a loader, and mends a missing one', async () => {
    const { id } = instances.create({ name: 'Modded', version: '1.21.11' })
    const loader = { type: 'fabric', version: '0.1', gameVersion: '1.21.11', profile: 'lost', at: 0 }
    instances.update(id, { loader })
    settings.patch({ minecraft: { autoConnect: 'play.example.org' } })
    const plain = await launch.launch({ instanceId: id, version: '1.16.5', demo: true })
    assert.deepEqual([plain.versionId, plain.demo, plain.demoIgnored], ['1.16.5', false, true])
    assert.deepEqual((await howStarted(instances.gamePath(id))).game.slice(-2), [
      '--server',
      'play.example.org',
    ])
    await stop()

    const mended = await launch.launch({ instanceId: id })
    assert.equal(mended.versionId, 'fabric-loader-0.19.1-1.21.11')
    assert.deepEqual((await howStarted(instances.gamePath(id))).game.slice(-2), [
      '--quickPlayMultiplayer',
      'play.example.org',
    ])
    await stop()
  })

  it('never opens worlds without the mods that they need', async () => {
    serverMods.disable()
    const { id } = instances.create({ name: 'Own mods', version: '1.16.5' })
    writeFileSync(join(instances.modsPath(id), 'map.jar'), 'a map')
    const loaders = 'https://meta.fabricmc.net/v2/versions/loader/1.16.5'
    const answers: [object, object][] = [
      [{ status: 503 }, { message: /can’t be downloaded now/ }],
      [{ body: 'Please sign in to this network' }, { message: /can’t be downloaded now/ }],
      [{ body: [] }, { message: /no Fabric loader for version 1.16.5 yet/, code: 'E_VERSION' }],
    ]
    for (const [answer, refusal] of answers) {
      world.route(loaders, answer)
      await assert.rejects(launch.launch({ instanceId: id }), refusal)
    }
    await assert.rejects(launch.launch({ instanceId: id, version: '1.21.11' }), { code: 'E_VERSION' })
    const folder = instances.modsPath(id)
    fs.renameSync(folder, `${folder} aside`)
    writeFileSync(folder, 'a damaged disk')
    await assert.rejects(launch.launch({ instanceId: id }), /mods in .* can’t be read/)
    rmSync(folder)
    fs.renameSync(`${folder} aside`, folder)
    if (process.platform !== 'win32') {
      const link = join(folder, 'linked.jar')
      fs.symlinkSync(join(root, 'no drive', 'linked.jar'), link)
      await assert.rejects(launch.launch({ instanceId: id }), /linked\.jar.* Connect their drive/)
      rmSync(link)
    }
    instances.update(id, { version: '1.21.11' })
    if (process.platform !== 'win32') {
      const link = join(folder, 'late.jar')
      const stopListening = launch.on(event => {
        if (event.type === 'status' && event.state === 'running') fs.symlinkSync(join(root, 'no drive'), link)
      })
      await assert.rejects(launch.launch({ instanceId: id }), /late\.jar.* Connect their drive/)
      stopListening()
      rmSync(link)
      await until(() => !launch.status().running)
    }
    const boats = boatsOf('1')
    writeFileSync(join(folder, 'boats-1.jar'), boats)
    const saves = join(instances.gamePath(id), 'saves')
    fs.mkdirSync(join(saves, 'Old'), { recursive: true })
    assert.equal((await launch.launch({ instanceId: id })).versionId, 'fabric-loader-0.19.1-1.21.11')
    writeFileSync(join(saves, 'Old', 'level.dat'), '')
    await stop()
    fs.renameSync(folder, `${folder} aside`)
    fs.mkdirSync(folder)
    // A repair has already put this there.
    writeFileSync(join(folder, 'fabric-api-1.jar'), '')
    await assert.rejects(launch.launch({ instanceId: id }), {
      code: 'E_WORLDS',
      message: /“Old”.*You don’t have these: Boats\./,
    })
    rmSync(folder, { recursive: true })
    fs.renameSync(`${folder} aside`, folder)
    const stopRemoving = launch.on(event => {
      if (event.type === 'status' && event.state === 'running') rmSync(join(folder, 'boats-1.jar'))
    })
    await assert.rejects(
      launch.launch({ instanceId: id }),
      { code: 'E_WORLDS' },
      'it went while the game opened',
    )
    stopRemoving()
    await until(() => !launch.status().running)
    rmSync(join(saves, 'Old', 'needed-mods.json'))
    writeFileSync(join(folder, 'map.jar'), 'a map')
    const forged = jar({
      'META-INF/mods.toml': '[[mods]]\nmodId="trains"\ndisplayName="Trains"\nversion="1"',
      'assets/trains/blockstates/rail.json': '{}',
    })
    writeFileSync(join(folder, 'trains.jar'), forged)
    await assert.rejects(launch.launch({ instanceId: id }), {
      code: 'E_WORLDS',
      message: /aren’t made for Fabric.* Trains\./,
    })
    const play = async (risksWorlds = false) => {
      await launch.launch({ instanceId: id, risksWorlds })
      await stop()
    }
    await play(true)
    await play()
    const more = join(saves, 'From a friend')
    fs.mkdirSync(more)
    writeFileSync(join(more, 'level.dat'), '')
    await assert.rejects(
      play(),
      { code: 'E_WORLDS' },
      'the player hasn’t agreed to lose anything in this world',
    )
    rmSync(more, { recursive: true })
    await play()
    rmSync(join(folder, 'trains.jar'))
    await play()
    writeFileSync(join(folder, 'trains.jar'), forged)
    await assert.rejects(play(), { code: 'E_WORLDS' }, 'they may still need it')
    rmSync(join(folder, 'trains.jar'))
    writeFileSync(join(folder, 'wurstclient.jar'), boats)
    await assert.rejects(launch.launch({ instanceId: id }), {
      code: 'E_WORLDS',
      message: /aren’t allowed on the servers: Boats\./,
    })
    rmSync(join(folder, 'wurstclient.jar.disabled'))
    rmSync(join(saves, 'Old'), { recursive: true })
    // There never was a loader for this one, so the player decides.
    world.route('https://meta.fabricmc.net/v2/versions/loader/1.8.9', { body: [] })
    instances.update(id, { version: '1.8.9' })
    const { versionId, withoutMods } = await launch.launch({ instanceId: id })
    assert.equal(versionId, '1.8.9')
    assert.match(String(withoutMods), /no Fabric loader for version 1.8.9\./)
    await stop()
    fs.mkdirSync(join(instances.gamePath(id), 'saves', 'Forged'))
    writeFileSync(join(instances.gamePath(id), 'saves', 'Forged', 'level.dat'), '')
    writeFileSync(join(folder, 'boats.jar'), boats)
    await assert.rejects(launch.launch({ instanceId: id }), {
      code: 'E_WORLDS',
      message: /without your mods/,
    })
    await launch.launch({ instanceId: id, risksWorlds: true })
    await stop()
  })

  it('asks before worlds open without a mod that is off, and again once there are others', async t => {
    serverMods.disable()
    const { id } = instances.create({ name: 'Half read', version: '1.21.11' })
    const game = instances.gamePath(id)
    const home = join(game, 'saves', 'Home')
    const play = async (request: LaunchRequest = {}, ...worlds: string[]) => {
      await launch.launch({ instanceId: id, ...request })
      for (const name of worlds) {
        fs.mkdirSync(join(game, 'saves', name), { recursive: true })
        writeFileSync(join(game, 'saves', name, 'level.dat'), '')
      }
      await stop()
    }
    writeFileSync(join(game, 'mods', 'boats.jar'), boatsOf('2'))
    const carts = { 'fabric.mod.json': '{"schemaVersion":1,"id":"carts","name":"Carts"}' }
    writeFileSync(
      join(game, 'mods', 'carts.jar'),
      jar({ ...carts, 'assets/carts/blockstates/rail.json': '{}' }),
    )
    await play({}, 'Home')
    // As after a search for a broken mod, or an advice about a crash.
    await mods.setEnabled(id, 'boats.jar', false)
    await assert.rejects(play(), { code: 'E_WORLDS', message: /“Home”.*are off: Boats\./ })
    await play({ risksWorlds: true }, 'Made without boats')
    await play()
    await mods.setEnabled(id, 'carts.jar', false)
    await assert.rejects(play(), { code: 'E_WORLDS', message: /“Made without boats”, “Home”.*Carts/ })
    await mods.setEnabled(id, 'carts.jar', true)
    for (const name of ['map.jar', 'lamp.jar']) writeFileSync(join(game, 'mods', name), jar({}))
    const noted = () => [
      readFileSync(join(paths.instance(id), 'last-game.json'), 'utf8'),
      modsOf(home)?.mods.map(({ name }) => name),
    ]
    const before = noted()
    await modBisect.start(id)
    const round = { searchRound: true }
    await assert.rejects(play(round), { code: 'E_WORLDS', message: /“Home”.* now, .* mods that are off/ })
    await play({ ...round, risksWorlds: true }, 'Home')
    await play(round)
    modBisect.cancel()
    assert.deepEqual(noted(), before, 'a round of a search is no game with all mods')
    await play()
    fs.cpSync(home, join(game, 'saves', 'From a friend'), { recursive: true })
    await assert.rejects(play(), { code: 'E_WORLDS', message: /“From a friend”.*Boats/ })
    rmSync(join(game, 'saves', 'From a friend'), { recursive: true })
    await mods.setEnabled(id, 'boats.jar', true)
    await play()
    // A friend's older version, for which the player switches off the newer one.
    const friends = join(root, 'boats-1.jar')
    writeFileSync(friends, boatsOf('1'))
    await mods.install(id, [friends])
    await mods.setEnabled(id, 'boats.jar', false)
    await assert.rejects(play(), { code: 'E_WORLDS', message: /are off: Boats 2\./ })
    await mods.remove(id, 'boats.jar.disabled')
    await assert.rejects(play(), { code: 'E_WORLDS', message: /what only newer versions .* Boats 2\./ })
    await play({ risksWorlds: true }, 'Home')
    // As for an update.
    await mods.remove(id, 'boats-1.jar')
    const sister = instances.create({ name: 'In the same folder', version: '1.21.11' })
    instances.update(sister.id, { gameDirOverride: game })
    for (const instanceId of [sister.id, id]) {
      await assert.rejects(play({ instanceId }), { code: 'E_WORLDS', message: /removed these: Boats\./ })
    }
    instances.update(sister.id, { gameDirOverride: '' })
    await play({ risksWorlds: true })
    // Whoever has thrown it away confirms that once, on another day.
    let now = Date.now()
    t.mock.method(Date, 'now', () => now)
    const confirmTomorrow = async () => {
      now += 24 * 3_600_000
      await assert.rejects(play(), {
        code: 'E_WORLDS',
        message: /asked again for two months/,
      })
      await play({ risksWorlds: true })
      now += 24 * 3_600_000
      await play()
    }
    await confirmTomorrow()
    // The world was never opened without it, and nobody remembers the mod.
    now += 60 * 24 * 3_600_000
    await confirmTomorrow()
    const brought = join(game, 'saves', 'Brought')
    mkdirSync(brought)
    writeFileSync(join(brought, 'level.dat'), '')
    const trains = { id: 'trains', name: 'Trains', version: '1', file: 'trains.jar' }
    noteMods(brought, { gameVersion: '1.21.11', mods: [trains], savedAt: 0 })
    const both = { code: 'E_WORLDS', message: /may have added there.* Trains.*If you open “Home” now/s }
    await assert.rejects(play(), both, 'who only reads of one takes the other for safe')
    await play({ risksWorlds: true })
    await confirmTomorrow()
  })

  it('asks before a player goes on as another one, and loses their own things', async () => {
    serverMods.disable()
    const { id } = instances.create({ name: 'Two players', version: '1.21.11' })
    const tower = join(instances.gamePath(id), 'saves', 'Tower')
    mkdirSync(join(tower, 'playerdata'), { recursive: true })
    const save = (player: string) => {
      const parts = player.replaceAll('-', '').match(/.{8}/g) ?? []
      const value = Int32Array.from(parts, part => Number.parseInt(part, 16))
      const body = nbt.compound([['UUID', { type: nbt.TAG.INT_ARRAY, value }]])
      const data = nbt.compound([['Player', body]])
      writeFileSync(join(tower, 'level.dat'), gzipSync(nbt.write({ root: nbt.compound([['Data', data]]) })))
    }
    const play = async (inGame = () => {}) => {
      await launch.launch({ instanceId: id })
      inGame()
      await stop()
    }
    const question = { code: 'E_WORLDS', message: /Another player had “Tower” open last/ }
    const own = join(tower, 'playerdata', `${ANNA.uuid}.dat`)
    save('f'.repeat(32))
    await play()
    writeFileSync(own, '')
    await assert.rejects(play(), question)
    save(ANNA.uuid)
    await play(() => save(ANNA.uuid))
    save('f'.repeat(32))
    await play()
    const later = Date.now() / 1000 + 3600
    fs.utimesSync(own, later, later)
    await assert.rejects(play(), question, 'she was a guest there since')
    save(ANNA.uuid)
    const sword = nbt.compound([
      ['id', nbt.string('minecraft:netherite_sword')],
      ['Count', { type: nbt.TAG.BYTE, value: 1 }],
    ])
    // Not in a pocket, but in a hand.
    const things = nbt.compound([['equipment', nbt.compound([['offhand', sword]])]])
    writeFileSync(own, gzipSync(nbt.write({ root: things })))
    await assert.rejects(play(), { code: 'E_WORLDS', message: /You’ve played “Tower” on a server/ })
  })

  it('asks before a new version of the game can’t read what is in the chests of mods', async t => {
    serverMods.disable()
    const { id } = instances.create({ name: 'Storage', version: '1.21.11' })
    const save = (name: string, pack: string) => {
      const world = join(instances.gamePath(id), 'saves', name)
      mkdirSync(world, { recursive: true })
      const packs = nbt.compound([['Enabled', nbt.list(nbt.TAG.STRING, ['vanilla', pack].map(nbt.string))]])
      const version = nbt.compound([['Name', nbt.string('1.20.4')]])
      const data = nbt.compound([
        ['DataPacks', packs],
        ['Version', version],
      ])
      writeFileSync(join(world, 'level.dat'), gzipSync(nbt.write({ root: nbt.compound([['Data', data]]) })))
    }
    writeFileSync(join(instances.modsPath(id), 'boats.jar'), boatsOf('2'))
    save('Plain', 'file/quests.zip')
    await launch.launch({ instanceId: id })
    await stop()
    save('Factory', 'fabric')
    await launch.launch({ instanceId: id })
    await stop()
    const boats = { id: 'boats', name: 'Boats', version: '2', file: 'boats.jar' }
    const factory = join(instances.gamePath(id), 'saves', 'Factory')
    const never = { id: 'trains', name: 'Trains', version: '1', file: 'trains.jar' }
    noteMods(factory, { gameVersion: '1.20.4', mods: [boats, never], savedAt: 1 })
    const question = { code: 'E_WORLDS', message: /If you open “Factory” in 1\.21\.11, chests and backpacks/ }
    await mods.setEnabled(id, 'boats.jar', false)
    await assert.rejects(launch.launch({ instanceId: id }), question)
    await launch.launch({ instanceId: id, risksWorlds: true })
    await stop()
    await mods.setEnabled(id, 'boats.jar.disabled', true)
    await assert.rejects(launch.launch({ instanceId: id }), question, 'it seems to be safe now')
    noteMods(factory, { gameVersion: '1.20.4', mods: [boats], savedAt: 1 })
    await launch.launch({ instanceId: id, risksWorlds: true })
    await stop()
    events.length = 0
    const later = Date.now() + 2 * 3_600_000
    t.mock.method(Date, 'now', () => later)
    await launch.launch({ instanceId: id })
    await stop()
    assert.match(JSON.stringify(events), /"reminder":"If you open “Factory” in 1\.21\.11/)
  })

  it('asks about mods that the player has chosen for worlds from another launcher, and that aren’t in the game', async () => {
    serverMods.disable()
    const { id } = instances.create({ name: 'From elsewhere', version: '1.21.11' })
    const game = instances.gamePath(id)
    // Only to see whether it works.
    await launch.launch({ instanceId: id })
    await stop()
    writeFileSync(join(game, 'mods', 'boats.jar.disabled'), boatsOf('2'))
    mkdirSync(join(game, 'saves', 'Home'), { recursive: true })
    writeFileSync(join(game, 'saves', 'Home', 'level.dat'), '')
    await assert.rejects(launch.launch({ instanceId: id }), { code: 'E_WORLDS', message: /are off: Boats\./ })
    await mods.setEnabled(id, 'boats.jar.disabled', true)
    const arriving = mods.whileArriving(id, [], () => mods.install(id, [join(root, 'boats-1.jar')]))
    await assert.rejects(launch.launch({ instanceId: id }), /still being installed/)
    await arriving
    // As a launcher leaves it that was closed during an install.
    writeFileSync(join(game, 'missing-mods.json'), JSON.stringify({ Lamps: Date.now() }))
    const message = /“Home”.*never installed: Lamps\./
    await assert.rejects(launch.launch({ instanceId: id }), { code: 'E_WORLDS', message })
    await mods.whileArriving(id, ['Lamps'], async () => {})
    await launch.launch({ instanceId: id })
    await stop()
  })

  it('asks again on another day, until the player says that their worlds have nothing to lose', async t => {
    serverMods.disable()
    const { id } = instances.create({ name: 'Server evening', version: '1.21.11' })
    const home = join(instances.gamePath(id), 'saves', 'Home')
    fs.mkdirSync(home, { recursive: true })
    let reminder: string | undefined
    const stopListening = launch.on(event => {
      if (event.type === 'status' && event.state === 'starting') ({ reminder } = event)
    })
    t.after(stopListening)
    const play = async (request: LaunchRequest = {}, opensHome = false) => {
      reminder = undefined
      await launch.launch({ instanceId: id, ...request })
      if (opensHome) writeFileSync(join(home, 'level.dat'), '')
      await stop()
      return reminder
    }
    const now = Date.now()
    const sleepFor = (hours: number) => t.mock.method(Date, 'now', () => now + hours * 3_600_000)
    writeFileSync(join(instances.modsPath(id), 'boats.jar'), boatsOf('1'))
    await play({}, true)
    rmSync(join(instances.modsPath(id), 'boats.jar'))
    await assert.rejects(play(), { code: 'E_WORLDS' })
    await play({ risksWorlds: true })
    const noted = () => lastRisks(id).map(([part]) => part.split(' ')[1])
    assert.deepEqual(noted(), ['Boats', 'Home', '1.21.11'], 'nor does the next launcher ask on this evening')
    assert.match(String(await play()), /open “Home” now/)
    sleepFor(3)
    await assert.rejects(play(), { code: 'E_WORLDS', message: /Boats/ }, 'after lunch')
    for (const hours of [12, 36, 60]) {
      sleepFor(hours)
      await assert.rejects(
        play(),
        { code: 'E_WORLDS', message: /Boats.*as long as you go on playing/s },
        'on a server',
      )
      await play({ risksWorlds: true })
    }
    const time = nbt.compound([['Time', { type: nbt.TAG.LONG, value: 9000n }]])
    writeFileSync(join(home, 'level.dat'), gzipSync(nbt.write({ root: nbt.compound([['Data', time]]) })))
    sleepFor(84)
    const last = { code: 'E_WORLDS', message: /about this again/ }
    await assert.rejects(play(), last, 'it was only a test world')
    assert.equal(await play({ risksWorlds: true, risksForGood: true }), undefined)
    sleepFor(1000)
    assert.ok(
      lastRisks(id).every(([, until]) => until > Date.now()),
      'the next launcher knows it, too',
    )
    upsertAccount({ ...ANNA, id: 'ben', name: 'Ben' })
    accounts.setActive('ben')
    await assert.rejects(play(), { code: 'E_WORLDS' }, 'nobody has told Anna’s brother')
    accounts.remove('ben')
    assert.equal(await play(), undefined)
    instances.update(id, { version: '1.16.5' })
    await play()
    const { id: neighbour } = instances.create({ name: 'Same worlds', version: '1.21.11' })
    instances.update(neighbour, { gameDirOverride: instances.gamePath(id) })
    writeFileSync(join(instances.modsPath(id), 'boats.jar'), boatsOf('1'))
    await play({ instanceId: neighbour })
    rmSync(join(instances.modsPath(id), 'boats.jar'))
    await assert.rejects(play(), { code: 'E_WORLDS' }, 'their worlds have boats again')
  })

  it('opens no worlds of newer versions or other loaders without a question if that destroys them', async () => {
    serverMods.disable()
    const { id } = instances.create({ name: 'Way back', version: '1.8.9' })
    const save = (name: string, members: [string, nbt.NbtTag][], more: [string, nbt.NbtTag][] = []) => {
      const world = join(instances.gamePath(id), 'saves', name)
      fs.mkdirSync(world, { recursive: true })
      const root = nbt.compound([['Data', nbt.compound(members)], ...more])
      writeFileSync(join(world, 'level.dat'), gzipSync(nbt.write({ root })))
    }
    save('Old', [['LevelName', nbt.string('Old')]])
    await launch.launch({ instanceId: id })
    await stop()
    save('New', [['Version', nbt.compound([['Name', nbt.string('26.2')]])]])
    await assert.rejects(launch.launch({ instanceId: id }), { code: 'E_WORLDS', message: /: “New”\./ })
    for (const risksWorlds of [true, false]) {
      await launch.launch({ instanceId: id, risksWorlds })
      await stop()
    }
    save('Newer', [['Version', nbt.compound([['Name', nbt.string('26.2')]])]])
    await assert.rejects(launch.launch({ instanceId: id }), { code: 'E_WORLDS', message: /“Newer”/ })
    for (const name of ['New', 'Newer'])
      rmSync(join(instances.gamePath(id), 'saves', name), { recursive: true })
    save('Old, with a border', [['BorderSize', nbt.string('wide')]])
    await launch.launch({ instanceId: id })
    await stop()
    instances.update(id, { version: '1.6.4' })
    await assert.rejects(launch.launch({ instanceId: id }), {
      code: 'E_WORLDS',
      message: /: “Old, with a border”\./,
    })
    instances.update(id, { version: '1.16.5' })
    await launch.launch({ instanceId: id })
    await stop()
    save('Forged', [], [['fml', nbt.compound()]])
    await assert.rejects(launch.launch({ instanceId: id }), {
      code: 'E_WORLDS',
      message: /Forge .* “Forged”/,
    })
    save('Forged', [])
    await launch.launch({ instanceId: id })
    await stop()
  })

  it('asks before worlds from another computer open in a version that nobody has chosen for them', async t => {
    serverMods.disable()
    const { id } = instances.create({ name: 'New computer', version: '1.21.11' })
    mkdirSync(join(instances.gamePath(id), 'saves', 'Home'))
    writeFileSync(join(instances.gamePath(id), 'saves', 'Home', 'level.dat'), '')
    const note = { instance: { id, version: '1.16.5', created: 1 } }
    writeFileSync(join(paths.instance(id), 'last-game.json'), JSON.stringify(note))
    const play = async (request: LaunchRequest = {}) => {
      await launch.launch({ instanceId: id, ...request })
      await stop()
    }
    await assert.rejects(play(), { code: 'E_WORLDS', message: /Choose 1\.16\.5 for “Home”/ })
    instances.update(id, { version: '1.16.5' })
    await play()
    instances.update(id, { version: '1.21.11' })
    await play()

    // The instances begin to share a folder.
    const { id: first } = instances.create({ name: 'First', version: '1.16.5' })
    const noted = nbt.compound([['Version', nbt.compound([['Name', nbt.string('1.16.5')]])]])
    const castle = join(instances.gamePath(first), 'saves', 'Castle')
    mkdirSync(castle)
    writeFileSync(join(castle, 'level.dat'), gzipSync(nbt.write({ root: nbt.compound([['Data', noted]]) })))
    instances.update(id, { gameDirOverride: instances.gamePath(first) })
    const question = { code: 'E_WORLDS', message: /Choose 1\.16\.5 for “Castle”/ }
    await assert.rejects(play(), question)
    await play({ risksWorlds: true })
    await play()
    t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 24 * 3_600_000 })
    await assert.rejects(play(), question, 'it was a server evening')
    await play({ risksWorlds: true })
    writeFileSync(join(castle, 'level.dat'), '')
    t.mock.timers.setTime(Date.now() + 24 * 3_600_000)
    await play()
  })

  it('asks once in an evening what an old version costs the worlds of a newer one in the same folder', async t => {
    serverMods.disable()
    world.route('https://meta.fabricmc.net/v2/versions/loader/1.8.9', { body: [] })
    const { id: current } = instances.create({ name: 'Current', version: '1.21.11' })
    const { id: old } = instances.create({ name: 'Fights', version: '1.8.9' })
    const gameDirOverride = instances.gamePath(current)
    instances.update(old, { gameDirOverride })
    const save = (name: string, version = '1.21.11', hours = 0n) => {
      const folder = join(gameDirOverride, 'saves', name)
      fs.mkdirSync(folder, { recursive: true })
      const noted = nbt.compound([['Name', nbt.string(version)]])
      const time = { type: nbt.TAG.LONG, value: hours * 72_000n }
      const data = nbt.compound([['Time', time], ...(version ? [['Version', noted] as const] : [])])
      const root = nbt.compound([['Data', data]])
      writeFileSync(join(folder, 'level.dat'), gzipSync(nbt.write({ root })))
    }
    const play = async (instanceId: string, request: LaunchRequest = {}, inGame = () => {}) => {
      await launch.launch({ instanceId, ...request })
      inGame()
      await stop()
    }
    save('Home')
    writeFileSync(join(gameDirOverride, 'mods', 'boats.jar'), boatsOf('1'))
    await assert.rejects(play(old), { code: 'E_WORLDS', message: /“Home”(?!.* your mods)/s })
    save('Old', '')
    await assert.rejects(play(old), { code: 'E_WORLDS', message: /“Home”.* without your mods/s })
    await play(old, { risksWorlds: true, risksForGood: true })
    await play(current)
    await play(old)
    await play(current, {}, () => save('New'))
    await assert.rejects(play(old), { code: 'E_WORLDS', message: /“New”/ }, 'nobody has asked about this one')
    rmSync(join(gameDirOverride, 'saves', 'New'), { recursive: true })
    t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 24 * 3_600_000 })
    await play(old)
    save('Home', '1.21.11', 20n)
    await assert.rejects(play(old), { code: 'E_WORLDS', message: /“Home”/ }, 'much more is at risk')
  })

  it('opens no worlds in a version that the next launcher won’t know', async () => {
    serverMods.disable()
    const { id } = instances.create({ name: 'Unsaved', version: '1.16.5' })
    instances.flush()
    const list = paths.files.instances
    fs.renameSync(list, `${list} aside`)
    // Nothing can take the place of a folder.
    fs.mkdirSync(list)
    instances.update(id, { version: '1.21.11' })
    await assert.rejects(launch.launch({ instanceId: id }), /can’t save which version/)
    fs.rmdirSync(list)
    await launch.launch({ instanceId: id })
    assert.match(readFileSync(list, 'utf8'), /"version": "1\.21\.11"/)
    await stop()
  })

  it('opens no worlds in a version or folder that the player gives up at the last moment', async () => {
    serverMods.disable()
    const { id } = instances.create({ name: 'Second thoughts', version: '1.16.5' })
    const changes: [InstancePatch, RegExp][] = [
      [{ version: '1.21.11' }, /another game version/],
      [{ gameDirOverride: mkdtempSync(join(root, 'other ')) }, /another game folder/],
    ]
    for (const [change, reason] of changes) {
      const stopListening = launch.on(event => {
        if (event.type === 'status' && event.state === 'starting') instances.update(id, change)
      })
      await assert.rejects(launch.launch({ instanceId: id }), reason)
      stopListening()
    }
  })

  it('starts no game in an empty folder if its drive goes at the last moment', async () => {
    serverMods.disable()
    const { id } = instances.create({ name: 'On a stick', version: '1.16.5' })
    const stick = mkdtempSync(join(root, 'stick '))
    const gameDirOverride = join(stick, 'game')
    fs.mkdirSync(gameDirOverride)
    instances.update(id, { gameDirOverride })
    settings.patch({ minecraft: { fullscreen: true } })
    const moments = [
      (event: LaunchEvent) => event.type === 'status' && event.state === 'starting',
      (event: LaunchEvent) => event.type === 'progress',
    ]
    for (const isNow of moments) {
      const stopListening = launch.on(event => {
        if (isNow(event)) rmSync(gameDirOverride, { recursive: true, force: true })
      })
      await assert.rejects(launch.launch({ instanceId: id }), /game folder .* is missing\. Connect its drive/)
      stopListening()
      assert.deepEqual(readdirSync(stick), [])
      fs.mkdirSync(gameDirOverride)
    }
  })

  it('asks before an instance opens without any of the files that it had', async () => {
    serverMods.disable()
    const { id } = instances.create({ name: 'Not mounted', version: '1.16.5' })
    const chosen = join(root, 'other drive')
    fs.mkdirSync(chosen)
    for (const folder of [paths.instance(id), chosen]) {
      if (folder === chosen) instances.update(id, { gameDirOverride: chosen })
      await launch.launch({ instanceId: id })
      await stop()
      rmSync(folder, { recursive: true })
      fs.mkdirSync(folder)
      await assert.rejects(launch.launch({ instanceId: id }), {
        code: 'E_AWAY',
        message: new RegExp(`empty now: .*${basename(folder)}\\.`),
      })
      await launch.launch({ instanceId: id, risksWorlds: true })
      await stop()
      await launch.launch({ instanceId: id })
      await stop()
    }
  })

  it('asks before it opens a folder without the worlds that were there, unless the player has deleted them', async t => {
    serverMods.disable()
    const { id } = instances.create({ name: 'Away', version: '1.16.5' })
    const play = async () => {
      await launch.launch({ instanceId: id })
      await stop()
    }
    const saves = join(instances.gamePath(id), 'saves')
    const level = join(saves, 'Home', 'level.dat')
    fs.mkdirSync(join(saves, 'Home'), { recursive: true })
    writeFileSync(level, '')
    await play()

    fs.renameSync(saves, `${saves} on another drive`)
    fs.mkdirSync(saves)
    await assert.rejects(play(), { code: 'E_AWAY', message: /there were worlds in .*Now there are none/ })
    rmSync(saves, { recursive: true })
    fs.renameSync(`${saves} on another drive`, saves)

    t.after(() => instances.shareFolder(''))
    instances.shareFolder(mkdtempSync(join(root, 'one for all ')))
    await assert.rejects(play(), { code: 'E_AWAY', message: /all still in .*away/ })
    instances.shareFolder('')

    rmSync(level)
    await play()
  })

  it('starts with half of the mods only if the player knows that a search has switched off the others', async t => {
    serverMods.disable()
    const { id } = instances.create({ name: 'Searched', version: '1.21.11' })
    const { id: neighbour } = instances.create({ name: 'Neighbour', version: '1.21.11' })
    instances.update(neighbour, { gameDirOverride: instances.gamePath(id) })
    for (const name of ['map.jar', 'lamp.jar']) writeFileSync(join(instances.modsPath(id), name), jar({}))
    await modBisect.start(id)
    for (const instanceId of [id, neighbour]) {
      await assert.rejects(launch.launch({ instanceId }), { code: 'E_SEARCH', message: /in Searched/ })
    }
    const { versionId } = await launch.launch({ instanceId: id, searchRound: true })
    assert.equal(versionId, 'fabric-loader-0.19.1-1.21.11', 'the mods that are off will be needed again')
    await stop()
    await launch.launch({ instanceId: id })
    await stop()

    const rename = fs.renameSync
    replace(t, fs, 'renameSync', (from: string, to: string) => {
      if (basename(to) === 'lamp.jar') throw new Error('Another program uses it')
      rename(from, to)
    })
    modBisect.cancel()
    await assert.rejects(launch.launch({ instanceId: id }), /lamp\.jar.*your worlds would lose/)
  })

  it('never starts a game that lacks a file', async () => {
    serverMods.disable()
    const { id } = instances.create({ name: 'Incomplete', version: '1.8.9' })
    const library = services.files.library('org.apache.logging.log4j:log4j-core:2.0-beta9')
    const { path = '', url = '' } = library.downloads.artifact ?? {}
    rmSync(join(paths.libraries, path), { force: true })
    world.route(url, { status: 404 })
    await assert.rejects(launch.launch({ instanceId: id }), /1 file of the game could not be downloaded/)
    assert.deepEqual(states(), ['preparing', 'failed'])
    world.route(url, { body: services.files.get(url) })
  })

  it('follows what the player changes while it is being prepared', async () => {
    serverMods.disable()
    const { id } = instances.create({ name: 'Undecided', version: '1.16.5' })
    const elsewhere = mkdtempSync(join(root, 'elsewhere '))
    upsertAccount({ ...ANNA, id: 'ben', name: 'Ben' })
    accounts.setActive(ANNA.id)
    // Each while the game is prepared once more because of the one before.
    const changes = [
      () => accounts.setActive('ben'),
      () => instances.update(id, { gameDirOverride: elsewhere }),
      () => instances.update(id, { resolution: { width: 900 } }),
      () => instances.update(id, { memory: 1536 }),
      // The download took an hour, and the old token no longer lets the player join a server.
      () => {
        upsertAccount({ ...ANNA, id: 'ben', name: 'Ben', accessToken: 'renewed' })
        const now = performance.now.bind(performance)
        performance.now = () => now() + 3_600_000
      },
    ]
    const change = jobs.on(({ instanceId, phase }) => {
      if (instanceId === id && phase === 'done') changes.shift()?.()
    })
    await launch.launch({ instanceId: id, version: '1.16.5' })
    change()
    const { jvm, game } = await howStarted(elsewhere)
    const given = (option: string) => game[game.indexOf(option) + 1]
    assert.deepEqual([game[1], given('--width'), given('--accessToken')], ['Ben', '900', 'renewed'])
    assert.ok(jvm.includes('-Xmx1536M'))
    await stop()
    accounts.remove('ben')

    const giveUp = jobs.on(({ instanceId, phase }) => {
      if (instanceId !== id || phase !== 'done') return
      giveUp()
      instances.update(id, { version: '1.8.9' })
    })
    await assert.rejects(launch.launch({ instanceId: id, version: '1.16.5' }), /chosen another game version/)
  })

  it('uses another Java if the last one was removed', async () => {
    serverMods.disable()
    const { id } = instances.create({ name: 'New Java', version: '1.16.5' })
    const { java: first } = await launch.prepare({ instanceId: id })
    rmSync(paths.runtimes, { recursive: true, force: true })
    assert.ok(first.java && !existsSync(first.java.path))
    await launch.launch({ instanceId: id })
    await stop()
  })

  it("doesn't start the game if the launcher was closed meanwhile", async () => {
    serverMods.disable()
    const { id } = instances.create({ name: 'Too late', version: '1.16.5' })
    const launched = launch.launch({ instanceId: id })
    await Promise.all([launch.shutdown(), assert.rejects(launched, /cancelled/)])
    assert.deepEqual(states(), ['preparing', 'failed'])
    await assert.rejects(launch.launch({ instanceId: id }), /cancelled/, 'the page may ask late')
    launch.init()

    events.length = 0
    // The last moment before the game's process exists.
    const quit = launch.on(event => {
      if (event.type === 'status' && event.state === 'starting') void launch.shutdown()
    })
    await assert.rejects(launch.launch({ instanceId: id }), /cancelled/)
    quit()
    launch.init()
    assert.deepEqual(states(), ['preparing', 'starting', 'failed'])
  })

  it('installs Java, Fabric and the game, starts it correctly, and later also offline', async () => {
    rmSync(paths.runtimes, { recursive: true, force: true })
    const { id } = instances.create({ name: 'Anna’s world', version: '1.21.11' })
    const game = instances.gamePath(id)
    settings.patch({
      // biome-ignore lint/suspicious/noTemplateCurlyInString: the game's own placeholder
      java: { maxMemoryMb: 2048, customArgs: '-Dmotto="up and away" -Dhome=${game_directory}' },
    })

    const launched = launch.launch({ instanceId: id })
    await assert.rejects(instances.remove(id), /being installed or started/)
    const result = await launched
    const profile = 'fabric-loader-0.19.1-1.21.11'
    assert.deepEqual([result.versionId, result.demo, result.demoIgnored], [profile, false, false])
    assert.equal('ok' in result.loader && result.loader.ok, true)
    assert.deepEqual(states(), ['preparing', 'starting', 'running'])
    assert.ok(events.some(event => event.type === 'progress' && event.label.endsWith('1.21.11')))
    assert.ok(installs.includes('java java'), 'the player sees why it takes longer')
    assert.equal(installs.at(-1), 'versionInstall done')
    assert.ok(readdirSync(instances.modsPath(id)).some(isManagedName), 'the server mods are there')

    const started = await howStarted(game)
    assert.equal(started.manifest, id)
    assert.deepEqual(started.game, [
      ...['--username', 'Anna', '--version', profile, '--gameDir', game, '--assetsDir', paths.assets],
      ...['--assetIndex', '29', '--uuid', ANNA.id, '--accessToken', TOKEN, '--versionType', 'release'],
      ...['--width', '1280', '--height', '720'],
    ])
    assert.deepEqual(started.jvm, [
      ...['-Xms1024M', '-Xmx2048M'],
      ...(process.platform === 'darwin' ? [] : ['-Dfile.encoding=UTF-8']),
      ...['-XX:-OmitStackTraceInFastThrow', '-Dsun.rmi.dgc.server.gcInterval=2147483646'],
      `-Djava.library.path=${paths.instanceNatives(id)}`,
      ...['-Dminecraft.launcher.brand=PeltoLauncher', `-Dminecraft.launcher.version=${APP.version}`],
      '-DFabricMcEmu= net.minecraft.client.main.Main ',
      ...['-Dmotto=up and away', `-Dhome=${game}`],
    ])
    const jars = started.classpath.split(delimiter)
    assert.deepEqual(
      jars.filter(jar => !existsSync(jar)),
      [],
    )
    for (const name of ['fabric-loader-0.19.1', 'intermediary-1.21.11', 'lwjgl-3.3.3', profile]) {
      assert.equal(jars.filter(jar => basename(jar) === `${name}.jar`).length, 1, name)
    }
    assert.ok(!existsSync(join(game, 'options.txt')), 'the game greets a new player')

    await stop()
    events.length = 0
    const api = join(instances.modsPath(id), 'fabric-api-0.140.2+1.21.11.jar')
    rmSync(api)
    order(game, 'err java.lang.OutOfMemoryError: Java heap space', 'exit 255')
    await launch.launch({ instanceId: id })
    assert.equal((await ending()).crashed, true)
    assert.ok(existsSync(api), 'most mods need it')
    await howStarted(game)

    events.length = 0
    rmSync(join(game, 'orders.txt'))
    await world.close()
    java.invalidate()
    const offline = await launch.launch({ instanceId: id })
    assert.equal(offline.versionId, profile)
    assert.deepEqual(await howStarted(game), started)
    await stop()
    assert.equal(instances.get(id)?.launchCount, 3)
    assert.ok(!JSON.stringify([result, offline, events]).includes(TOKEN))
  })
})
