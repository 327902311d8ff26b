/*
 * Launches instances whose mods are missing, switched off, unreadable, removed or made for another
 * loader, and checks which launches are refused and in which words. Jars and worlds are mostly
 * written straight into the game folder, and a game that runs in between ties the worlds to the
 * mods it had. What a launch notes, and what the player agrees to with risksWorlds, carries over
 * to the next steps, so their order within a test matters.
 */
import assert from 'node:assert/strict'
import { cpSync, mkdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import * as instances from '#app/main/services/instances.js'
import * as launch from '#app/main/services/minecraft/launch/launch.js'
import { modsOf, noteMods } from '#app/main/services/minecraft/worlds/mod-list.js'
import * as modBisect from '#app/main/services/mod-bisect.js'
import * as mods from '#app/main/services/mods/index.js'
import { paths } from '#app/main/services/paths.js'
import type { LaunchRequest } from '#app/shared/records/launch.js'
import { until } from '../../../../../until.js'
import { jar } from '../../../../../world/jar.js'
import { boatsOf, playBriefly, preparePlay, stop } from '../../play.js'

const { root, world } = await preparePlay()

test('no game opens worlds without the mods that they need', async () => {
  const { id } = instances.create({ name: 'Own mods', version: '1.16.5' })
  writeFileSync(join(instances.modsPath(id), 'map.jar'), 'a map')
  const loaders = 'https://meta.fabricmc.net/v2/versions/loader/1.16.5'
  // Only the empty list says that there is no loader. A 503 or the sign-in page of a network says
  // nothing about that, so those two expect the message about the download.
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
  renameSync(folder, `${folder} aside`)
  // A file in place of the folder can't be listed, and that mustn't pass for an instance without
  // mods.
  writeFileSync(folder, 'a damaged disk')
  await assert.rejects(launch.launch({ instanceId: id }), /mods in .* can’t be read/)
  rmSync(folder)
  renameSync(`${folder} aside`, folder)
  // Windows needs a special right for creating symbolic links, so the cases with a dangling link
  // run only elsewhere.
  if (process.platform !== 'win32') {
    const link = join(folder, 'linked.jar')
    symlinkSync(join(root, 'no drive', 'linked.jar'), link)
    await assert.rejects(launch.launch({ instanceId: id }), /linked\.jar.* Connect their drive/)
    rmSync(link)
  }
  instances.update(id, { version: '1.21.11' })
  if (process.platform !== 'win32') {
    const link = join(folder, 'late.jar')
    // The link appears only once the game is reported as running, so no check before that can have
    // seen it. The launch has to look again at that point to reject.
    const stopListening = launch.on(event => {
      if (event.type === 'status' && event.state === 'running') symlinkSync(join(root, 'no drive'), link)
    })
    await assert.rejects(launch.launch({ instanceId: id }), /late\.jar.* Connect their drive/)
    stopListening()
    rmSync(link)
    // The rejected launch had already got as far as a running game, so the next one waits until
    // that is gone.
    await until(() => !launch.status().running)
  }
  const boats = boatsOf('1')
  writeFileSync(join(folder, 'boats-1.jar'), boats)
  const saves = join(instances.gamePath(id), 'saves')
  mkdirSync(join(saves, 'Old'), { recursive: true })
  assert.equal((await launch.launch({ instanceId: id })).versionId, 'fabric-loader-0.19.1-1.21.11')
  // Old becomes a world only while the game runs with Boats in the folder. That ties it to the
  // mod, so the launch after the folder is swapped can name both.
  writeFileSync(join(saves, 'Old', 'level.dat'), '')
  await stop()
  renameSync(folder, `${folder} aside`)
  mkdirSync(folder)
  // A repair has already put this there.
  writeFileSync(join(folder, 'fabric-api-1.jar'), '')
  await assert.rejects(launch.launch({ instanceId: id }), {
    code: 'E_WORLDS',
    message: /“Old”.*You don’t have these: Boats\./,
  })
  rmSync(folder, { recursive: true })
  renameSync(`${folder} aside`, folder)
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
  // Takes away the list that ties Old to the boats, which are gone from the folder by now, so that
  // they don't mix into the next case.
  rmSync(join(saves, 'Old', 'needed-mods.json'))
  writeFileSync(join(folder, 'map.jar'), 'a map')
  // The jar has the mods.toml of Forge and no fabric.mod.json, so Fabric doesn't load it as a mod.
  // Its blockstates entry shows that it adds a block, which a world could lose.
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
    await playBriefly({ instanceId: id, risksWorlds })
  }
  await play(true)
  await play()
  const more = join(saves, 'From a friend')
  mkdirSync(more)
  writeFileSync(join(more, 'level.dat'), '')
  await assert.rejects(
    play(),
    { code: 'E_WORLDS' },
    'the player hasn’t agreed to lose anything in this world',
  )
  rmSync(more, { recursive: true })
  await play()
  // Taking the jar away passes without a question, but putting it back asks again. After a launch
  // without it, the agreement from before no longer covers it.
  rmSync(join(folder, 'trains.jar'))
  await play()
  writeFileSync(join(folder, 'trains.jar'), forged)
  await assert.rejects(play(), { code: 'E_WORLDS' }, 'they may still need it')
  rmSync(join(folder, 'trains.jar'))
  // The contents are the same boats mod as before, so the file name alone has to trigger this
  // refusal, while the message names the mod inside.
  writeFileSync(join(folder, 'wurstclient.jar'), boats)
  await assert.rejects(launch.launch({ instanceId: id }), {
    code: 'E_WORLDS',
    message: /aren’t allowed on the servers: Boats\./,
  })
  // Without the force option rmSync throws when the file is missing, so this also proves that the
  // refused launch has renamed the jar.
  rmSync(join(folder, 'wurstclient.jar.disabled'))
  rmSync(join(saves, 'Old'), { recursive: true })
  // There never was a loader for this one, so the player decides.
  world.route('https://meta.fabricmc.net/v2/versions/loader/1.8.9', { body: [] })
  instances.update(id, { version: '1.8.9' })
  // The same empty list refused 1.16.5 above. Here the plain game starts, and withoutMods carries
  // the reason to the player.
  const { versionId, withoutMods } = await launch.launch({ instanceId: id })
  assert.equal(versionId, '1.8.9')
  assert.match(String(withoutMods), /no Fabric loader for version 1.8.9\./)
  await stop()
  mkdirSync(join(instances.gamePath(id), 'saves', 'Forged'))
  writeFileSync(join(instances.gamePath(id), 'saves', 'Forged', 'level.dat'), '')
  writeFileSync(join(folder, 'boats.jar'), boats)
  const needed = { id: 'boats', name: 'Boats', version: '1', file: 'boats.jar' }
  // Writes the list by hand, so that Forged needs Boats without a game having run with them. The
  // jar does lie in the folder, but without a loader it can't help, so the launch must still ask.
  noteMods(join(instances.gamePath(id), 'saves', 'Forged'), {
    gameVersion: '1.21.11',
    mods: [needed],
    savedAt: 1,
  })
  await assert.rejects(launch.launch({ instanceId: id }), {
    code: 'E_WORLDS',
    message: /without your mods/,
  })
  await playBriefly({ instanceId: id, risksWorlds: true })
})

test('the player is asked before worlds open without a mod that is off, and again once there are others', async t => {
  const { id } = instances.create({ name: 'Half read', version: '1.21.11' })
  const game = instances.gamePath(id)
  const home = join(game, 'saves', 'Home')
  // Worlds are written between the launch and the stop, so they belong to that very game and get
  // tied to the mods that were on in it.
  const play = async (request: LaunchRequest = {}, ...worlds: string[]) => {
    await launch.launch({ instanceId: id, ...request })
    for (const name of worlds) {
      mkdirSync(join(game, 'saves', name), { recursive: true })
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
  // The agreement was about Boats only, so the carts raise a new question. It names both worlds,
  // because both were saved while the carts were on.
  await assert.rejects(play(), { code: 'E_WORLDS', message: /“Made without boats”, “Home”.*Carts/ })
  await mods.setEnabled(id, 'carts.jar', true)
  for (const name of ['map.jar', 'lamp.jar']) writeFileSync(join(game, 'mods', name), jar({}))
  // Reads both places where a game leaves its mods: the record of the instance and the list in
  // Home. If a search round wrote to either, its reduced set of mods would pass for what the
  // worlds need.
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
  // The copy brings along the list of mods that lies in the world's folder, but not the agreement,
  // which was given for other worlds.
  cpSync(home, join(game, 'saves', 'From a friend'), { recursive: true })
  await assert.rejects(play(), { code: 'E_WORLDS', message: /“From a friend”.*Boats/ })
  rmSync(join(game, 'saves', 'From a friend'), { recursive: true })
  await mods.setEnabled(id, 'boats.jar', true)
  await play()
  // A friend's older version, for which the player switches off the newer one.
  const friends = join(root, 'boats-1.jar')
  writeFileSync(friends, boatsOf('1'))
  await mods.install(id, [friends])
  await mods.setEnabled(id, 'boats.jar', false)
  // Boats 1 is on at this point, so the name alone would mislead. The message has to add the
  // version that is off.
  await assert.rejects(play(), { code: 'E_WORLDS', message: /are off: Boats 2\./ })
  await mods.remove(id, 'boats.jar.disabled')
  // With the newer file gone there is nothing left to switch on, so the question turns to what the
  // older version can't keep.
  await assert.rejects(play(), { code: 'E_WORLDS', message: /what only newer versions .* Boats 2\./ })
  await play({ risksWorlds: true }, 'Home')
  // As for an update.
  await mods.remove(id, 'boats-1.jar')
  const sister = instances.create({ name: 'In the same folder', version: '1.21.11' })
  instances.update(sister.id, { gameDirOverride: game })
  // The mod was removed through one instance only, but both play in the same folder, so both have
  // to ask.
  for (const instanceId of [sister.id, id]) {
    await assert.rejects(play({ instanceId }), { code: 'E_WORLDS', message: /removed these: Boats\./ })
  }
  instances.update(sister.id, { gameDirOverride: '' })
  await play({ risksWorlds: true })
  // Whoever has thrown it away confirms that once, on another day.
  let now = Date.now()
  // The mock reads the variable on each call, so raising now is enough to move the clock.
  t.mock.method(Date, 'now', () => now)
  const confirmTomorrow = async () => {
    // Each call takes two days: on the first the launch is refused and then agreed to, on the
    // second it must pass without risksWorlds.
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
  // This launch comes 62 days after the last agreement: one day at the end of the first call, the
  // 60 above and one more at the start of this call. That is past the two months, so the question
  // returns.
  await confirmTomorrow()
  const brought = join(game, 'saves', 'Brought')
  mkdirSync(brought)
  writeFileSync(join(brought, 'level.dat'), '')
  const trains = { id: 'trains', name: 'Trains', version: '1', file: 'trains.jar' }
  // Trains are known only from this list; no game in this test ever had them.
  noteMods(brought, { gameVersion: '1.21.11', mods: [trains], savedAt: 0 })
  // The pattern fixes the order, first the mods noted for Brought and then what opening Home would
  // do. The s flag lets it match across line breaks.
  const both = { code: 'E_WORLDS', message: /may have added there.* Trains.*If you open “Home” now/s }
  await assert.rejects(play(), both, 'who only reads of one takes the other for safe')
  await play({ risksWorlds: true })
  await confirmTomorrow()
})

test('the player is asked about mods that they have chosen for worlds from another launcher, and that aren’t in the game', async () => {
  const { id } = instances.create({ name: 'From elsewhere', version: '1.21.11' })
  const game = instances.gamePath(id)
  // Only to see whether it works.
  await playBriefly({ instanceId: id })
  // The jar arrives switched off and the world has no list of its own, and the game before had
  // neither. The question can rest only on the mod that lies there unused.
  writeFileSync(join(game, 'mods', 'boats.jar.disabled'), boatsOf('2'))
  mkdirSync(join(game, 'saves', 'Home'), { recursive: true })
  writeFileSync(join(game, 'saves', 'Home', 'level.dat'), '')
  await assert.rejects(launch.launch({ instanceId: id }), { code: 'E_WORLDS', message: /are off: Boats\./ })
  await mods.setEnabled(id, 'boats.jar.disabled', true)
  // The install is awaited only after the launch, so the launch falls right into it. The jar was
  // written to the shared root by the test before, which therefore has to run first.
  const arriving = mods.whileArriving(id, [], () => mods.install(id, [join(root, 'boats-1.jar')]))
  await assert.rejects(launch.launch({ instanceId: id }), /still being installed/)
  await arriving
  // As a launcher leaves it that was closed during an install.
  writeFileSync(join(game, 'missing-mods.json'), JSON.stringify({ Lamps: Date.now() }))
  const message = /“Home”.*never installed: Lamps\./
  await assert.rejects(launch.launch({ instanceId: id }), { code: 'E_WORLDS', message })
  // An arrival that names Lamps and ends without an error clears the entry, although this callback
  // installs nothing. The last launch would be refused again otherwise.
  await mods.whileArriving(id, ['Lamps'], async () => {})
  await playBriefly({ instanceId: id })
})
