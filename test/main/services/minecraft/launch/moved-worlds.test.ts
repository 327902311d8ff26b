/*
 * Checks that the mods a world needs are still known after its folder is copied, renamed, moved or
 * brought from another launcher. No game runs: `note` takes the steps around a game in their
 * order, and the tests change `saves` and the mods between those calls or, through `inGame`, in
 * the middle of one. What is known then shows in `missingMods` and `removedMods`, or in whether a
 * refusal rejects. `shareFolder` changes where all instances play, so a test that sets it has to
 * reset it for the next.
 */
import assert from 'node:assert/strict'
import { cpSync, mkdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { gzipSync } from 'node:zlib'
import * as accounts from '#app/main/services/accounts/index.js'
import { noteLastGame } from '#app/main/services/instance-recovery.js'
import { worldsIn } from '#app/main/services/instance-removal.js'
import * as instances from '#app/main/services/instances.js'
import { watchArrivals } from '#app/main/services/minecraft/launch/arriving-worlds.js'
import {
  missingMods,
  neededMods,
  noteNewWorlds,
  noteWorlds,
  passOnMods,
  removedMods,
} from '#app/main/services/minecraft/launch/last-mods.js'
import { refuseMissingMods, refuseRisks } from '#app/main/services/minecraft/launch/refusals.js'
import * as mods from '#app/main/services/mods/index.js'
import { paths } from '#app/main/services/paths.js'
import * as nbt from '#app/main/util/nbt.js'
import type { ModEvent } from '#app/shared/records/mods.js'
import { until } from '../../../../until.js'
import { fabricMod, startLibrary } from '../../mods/mods-folder.js'
import { specFor } from './spec.js'

const { emptyInstance } = startLibrary()
accounts.init()

/** As a game does. */
async function note(id: string, inGame: () => unknown = () => {}): Promise<void> {
  // The start is taken before anything else, so whatever `inGame` saves is later than it. Worlds
  // that were saved before and not touched since stay earlier.
  const start = { pid: 1, instanceId: id, versionId: '', captureFile: '', startedAt: Date.now() }
  const needed = await neededMods(id)
  // The worlds are noted before `inGame` can add or save any, and `noteNewWorlds` looks again
  // afterwards. If `inGame` ran before `noted` was awaited, a world made in the game could pass
  // for one that was there already.
  const noted = noteWorlds(id, needed)
  noteLastGame({
    instance: instances.requireInstance(id),
    sharedFolder: null,
    modsFolder: instances.modsPath(id),
    mods: needed,
    hadWorlds: worldsIn(instances.gamePath(id)).length > 0,
    risks: {},
  })
  await noted
  await inGame()
  await noteNewWorlds({ ...start, folder: instances.gamePath(id) })
}

/** As another launcher's game has saved it. */
function levelWithBoats(savedAt = 0, mod = 'better_boats'): Buffer {
  // Only the last entry names a mod: `better_boats:more` stands for `better_boats`. The others
  // have to be passed over, even `file/mine:1.zip`, which has a colon too but is a pack that the
  // player added as a file.
  const packs = ['vanilla', 'fabric', 'file/mine:1.zip', `${mod}:more`].map(nbt.string)
  const enabled = nbt.compound([['Enabled', nbt.list(nbt.TAG.STRING, packs)]])
  const data = nbt.compound([
    ['DataPacks', enabled],
    ['LastPlayed', { type: nbt.TAG.LONG, value: BigInt(savedAt) }],
  ])
  return gzipSync(nbt.write({ root: nbt.compound([['Data', data]]) }))
}

async function removeAll(id: string): Promise<void> {
  // Watching begins in the background, and Windows can't delete a watched folder.
  await until(() => mods.unwatch(id))
  await instances.remove(id, true)
}

test('the mods of a world are known wherever the player brings it', async () => {
  const [old, next] = [emptyInstance(), emptyInstance()]
  const saves = [old, next].map(({ id }) => join(instances.gamePath(id), 'saves'))
  const [from = '', to = ''] = saves
  for (const name of ['Home', 'Town']) {
    mkdirSync(join(from, name), { recursive: true })
    writeFileSync(join(from, name, 'level.dat'), name)
  }
  mkdirSync(to, { recursive: true })
  // The block state makes this a mod that adds something to worlds. Later jars without such a file
  // only have to be present under the right id.
  writeFileSync(
    join(old.dir, 'boats.jar'),
    fabricMod('boats', {}, { 'assets/boats/blockstates/oar.json': '{}' }),
  )
  // This leaves a `needed-mods.json` in each world's folder, which then travels with the folder.
  await note(old.id)
  // Lists the mods anew on each call, so it follows what the test has just changed on disk.
  const missing = async () => missingMods(next.id, (await mods.list(next.id)).mods).map(({ name }) => name)

  mkdirSync(join(to, 'Town'))
  // The old instance has a `Town` as well, but this one has other content and no list, so the name
  // alone must not link them.
  writeFileSync(join(to, 'Town', 'level.dat'), 'another with the same name')
  assert.deepEqual(await missing(), [])
  cpSync(join(from, 'Home'), join(to, 'Home'), { recursive: true })
  assert.deepEqual(await missing(), ['boats'], 'copied')
  renameSync(join(to, 'Home'), join(to, 'Home again'))
  assert.deepEqual(await missing(), ['boats'], 'and renamed')
  renameSync(join(to, 'Home again'), join(to, 'Home'))
  // With a changed `level.dat`, the content no longer matches the world that was noted, yet the
  // copy still needs its mods.
  writeFileSync(join(to, 'Home', 'level.dat'), 'played')
  assert.deepEqual(await missing(), ['boats'], 'and played elsewhere')
  rmSync(join(to, 'Home'), { recursive: true })
  assert.deepEqual(await missing(), [])
  renameSync(join(from, 'Town'), join(to, 'Village'))
  assert.deepEqual(await missing(), ['boats'], 'moved')
  const list = join(to, 'Village', 'needed-mods.json')
  const known = readFileSync(list, 'utf8')
  // These are an empty file, a `mods` that is no list, entries of the wrong type, and brackets
  // nested too deep for a valid list. Each has to count as no mods rather than make the check
  // throw.
  for (const strange of ['', '{"mods":7}', '{"mods":[null,{"id":1}]}', '['.repeat(50_000)]) {
    writeFileSync(list, strange)
    assert.deepEqual(await missing(), [], 'a stranger’s')
  }
  // The list comes with the world, so its text can have any length. This name has 5 + 4 × 20,000 =
  // 80,005 characters, and 60 of them are kept.
  writeFileSync(list, known.replace('"name": "boats"', `"name": "boats${' now'.repeat(20_000)}"`))
  assert.equal((await missing()).join().length, 60)
  writeFileSync(list, known)
  instances.shareFolder(instances.gamePath(next.id))
  assert.deepEqual(await missing(), ['boats'], 'now all play in this folder')
  // The old instance now plays in a folder without these worlds. Noting that game must not wipe
  // out what is known about `Village`.
  instances.shareFolder(join(instances.gamePath(next.id), 'shared'))
  await note(old.id)
  instances.shareFolder('')
  assert.deepEqual(await missing(), ['boats'], 'its instance has played elsewhere since')
  // This has to come before the removal, while the old instance still exists to pass its knowledge
  // on.
  passOnMods(old.id)
  await removeAll(old.id)
  assert.deepEqual(await missing(), ['boats'], 'the player has tidied up')
  // A game without the mod doesn't settle the matter here, since `Village` was not saved during
  // it.
  await note(next.id)
  assert.deepEqual(await missing(), ['boats'], 'they can still install it')
  renameSync(join(to, 'Village'), join(next.dir, 'Village'))
  assert.deepEqual(await missing(), [], 'nothing is at risk once it has gone')
  renameSync(join(next.dir, 'Village'), join(to, 'Village'))
  // A jar with the same id is enough, even without the block state.
  writeFileSync(join(next.dir, 'boats.jar'), fabricMod('boats'))
  assert.deepEqual(await missing(), [])
})

test('a world that was put away still needs the mods that the player has removed meanwhile', async () => {
  const { id, dir } = emptyInstance()
  const saves = join(instances.gamePath(id), 'saves')
  const away = join(instances.gamePath(id), 'put away')
  const install = async (version: string) => {
    const source = join(paths.temp, `boats-${version}.jar`)
    mkdirSync(paths.temp, { recursive: true })
    writeFileSync(source, fabricMod('boats', { version }, { 'assets/boats/blockstates/oar.json': '{}' }))
    await mods.install(id, [source])
  }
  const missing = async () => missingMods(id, (await mods.list(id)).mods).map(({ name }) => name)
  for (const name of ['Home', 'Town']) {
    mkdirSync(join(saves, name), { recursive: true })
    writeFileSync(join(saves, name, 'level.dat'), name)
  }
  await install('2.0')
  await note(id)
  // The copy is made after `note`, so it takes the need for boats 2.0 along. It lies outside
  // `saves`, so it doesn't count as a world until it is copied back.
  cpSync(join(saves, 'Home'), away, { recursive: true })

  await mods.remove(id, 'boats-2.0.jar')
  assert.deepEqual(await missing(), [], 'the player knows what that costs the worlds here')
  await install('1.0')
  // The version is named because boats is installed, but 1.0 is older than the 2.0 that the worlds
  // had.
  assert.deepEqual(await missing(), ['boats 2.0'], 'who removes a mod to update it expects no older one')
  await mods.remove(id, 'boats-1.0.jar')
  // `Home` has the same origin and is not asked about, since it was here when the player removed
  // the mod. The copy was not, so its need still counts.
  cpSync(away, join(saves, 'Back at once'), { recursive: true })
  assert.deepEqual(await missing(), ['boats'])
  rmSync(join(saves, 'Back at once'), { recursive: true })
  // Another game without boats passes before the copy returns, so the need can't come from the
  // last game's mods alone.
  await note(id)
  assert.deepEqual(await missing(), [])
  cpSync(away, join(saves, 'Home again'), { recursive: true })
  assert.deepEqual(await missing(), ['boats'])
  rmSync(join(saves, 'Home again'), { recursive: true })

  assert.deepEqual(await missing(), [])
  // A world that arrives during a game without boats has to keep its own list, and not get the
  // mods of that game.
  await note(id, () => cpSync(away, join(saves, 'During the game'), { recursive: true }))
  assert.deepEqual(await missing(), ['boats'])
  writeFileSync(join(dir, 'boats.jar'), fabricMod('boats', { version: '2.0' }))
  assert.deepEqual(await missing(), [])
})

test('the player is asked about removed mods, and others, too, until the world was open without them', async () => {
  const [own, friend] = [emptyInstance(), emptyInstance()]
  const [home, copy] = [own, friend].map(({ id }) => join(instances.gamePath(id), 'saves', 'Home'))
  const save = () => writeFileSync(join(home ?? '', 'level.dat'), 'Home')
  const removed = async () => removedMods(own.id, (await mods.list(own.id)).mods)
  // Copies the world again each time, so the friend sees what its folder says at that moment.
  const missingForFriend = async () => {
    cpSync(home ?? '', copy ?? '', { recursive: true })
    return missingMods(friend.id, (await mods.list(friend.id)).mods).map(({ name }) => name)
  }
  mkdirSync(home ?? '', { recursive: true })
  save()
  writeFileSync(
    join(own.dir, 'boats.jar'),
    fabricMod('boats', {}, { 'assets/boats/blockstates/oar.json': '{}' }),
  )
  await note(own.id)
  await mods.remove(own.id, 'boats.jar')
  // Neither game saves `Home`, so it has not been open without boats, and both players are still
  // asked.
  for (const evening of ['on a server', 'on the next day']) {
    await note(own.id)
    assert.deepEqual([await removed(), await missingForFriend()], [['boats'], ['boats']], evening)
  }
  await note(own.id, async () => {
    // The pause puts the save clearly after the start of the game, even where file times are
    // coarse. That save shows that the world was open without boats, which settles it for both.
    await sleep(20)
    save()
  })
  assert.deepEqual([await removed(), await missingForFriend()], [[], []])
})

test('a world that stays closed needs none of the mods that the player only tries on servers', async () => {
  const { id, dir } = emptyInstance()
  const home = join(instances.gamePath(id), 'saves', 'Home')
  const save = () => writeFileSync(join(home, 'level.dat'), 'Home')
  const removed = async () => removedMods(id, (await mods.list(id)).mods)
  const add = (mod: string) =>
    writeFileSync(
      join(dir, `${mod}.jar`),
      fabricMod(mod, {}, { [`assets/${mod}/blockstates/part.json`]: '{}' }),
    )
  add('boats')
  await note(id, () => {
    mkdirSync(home, { recursive: true })
    save()
  })
  add('trains')
  // `Home` is not saved in this game, so it has never been open with trains.
  await note(id)
  for (const mod of ['boats', 'trains']) await mods.remove(id, `${mod}.jar`)
  // Directly after the removal both are named, because the last game had both.
  assert.deepEqual(await removed(), ['boats', 'trains'])
  await note(id)
  // After a game without them only boats is left, the mod that `Home` was made with. Trains came
  // only from the game that left the world closed.
  assert.deepEqual(await removed(), ['boats'])
})

test('who is left in a folder knows the mods of a removed instance, and those of its own folder', async () => {
  const [old, next] = [emptyInstance(), emptyInstance()]
  const missing = async () => missingMods(next.id, (await mods.list(next.id)).mods).map(({ name }) => name)
  // The paths are asked for on each call, because `shareFolder` changes between the calls.
  const playWith = async (id: string, mod: string) => {
    const jar = join(instances.modsPath(id), `${mod}.jar`)
    mkdirSync(instances.modsPath(id), { recursive: true })
    writeFileSync(jar, fabricMod(mod, {}, { [`assets/${mod}/blockstates/part.json`]: '{}' }))
    await note(id)
    // The jar goes without `mods.remove`, which would count as the player's own decision and leave
    // nothing missing.
    rmSync(jar)
  }
  await playWith(next.id, 'carts')
  instances.shareFolder(join(instances.gamePath(next.id), 'shared'))
  await playWith(old.id, 'boats')
  // In the shared folder only its worlds matter: carts belongs to the folder that `next` has left
  // for now, and comes back with it below.
  assert.deepEqual(await missing(), ['boats'])
  passOnMods(old.id)
  await removeAll(old.id)
  assert.deepEqual(await missing(), ['boats'])
  instances.shareFolder('')
  assert.deepEqual(await missing(), ['carts'])
})

test('a folder that can’t be reached keeps no game from being noted', {
  skip: process.platform === 'win32',
}, async () => {
  const { id, dir } = emptyInstance()
  // A link that points to itself fails with an error when it is followed. It lies among the
  // instances' folders, so a search through them meets it.
  symlinkSync('endless', join(paths.instances, 'endless'))
  writeFileSync(join(dir, 'boats.jar'), fabricMod('boats', {}, { 'assets/boats/blockstates/oar.json': '{}' }))
  await note(id)
  rmSync(join(dir, 'boats.jar'))
  assert.deepEqual(
    missingMods(id, (await mods.list(id)).mods).map(({ name }) => name),
    ['boats'],
  )
})

test('worlds that are made or arrive during a game know their own mods', async () => {
  const [modded, other] = [emptyInstance(), emptyInstance()]
  const save = (id: string, name: string) => {
    const world = join(instances.gamePath(id), 'saves', name)
    mkdirSync(world, { recursive: true })
    writeFileSync(join(world, 'level.dat'), name)
    return world
  }
  const missing = async (id: string) => missingMods(id, (await mods.list(id)).mods).map(({ name }) => name)
  const add = (dir: string, id: string) =>
    writeFileSync(join(dir, `${id}.jar`), fabricMod(id, {}, { [`assets/${id}/blockstates/part.json`]: '{}' }))
  add(modded.dir, 'boats')
  let made = ''
  // `Made` doesn't exist when the game starts, so only the look after the game can give it the
  // need for boats.
  await note(modded.id, () => {
    made = save(modded.id, 'Made')
  })
  add(other.dir, 'carts')
  // Both worlds appear in the same game with carts. `Own` gets carts, which is installed, and
  // `Brought` keeps its own need for boats, so boats alone is missing.
  await note(other.id, () => {
    save(other.id, 'Own')
    cpSync(made, join(instances.gamePath(other.id), 'saves', 'Brought'), { recursive: true })
  })
  assert.deepEqual(await missing(other.id), ['boats'])

  const told: ModEvent[] = []
  const stopListening = mods.on(event => event.type === 'needed' && told.push(event))
  // Settles after the third event and thereby ends the watching. A world that is wrongly told
  // would take one of the three places and fail the comparison below.
  const ended = until(() => told.length > 2)
  // The worlds are written only after this has resolved, so they arrive while the folder is
  // watched.
  await watchArrivals({ instanceId: other.id, startedAt: Date.now(), ended })
  // The player installs the mod too late for this game.
  add(other.dir, 'boats')
  // This has no list and names no mods, as with a world that the game has just made, so nothing is
  // told about it.
  save(other.id, 'Another')
  cpSync(made, join(instances.gamePath(other.id), 'saves', 'Now'), { recursive: true })
  const level = join(save(other.id, 'Old factory'), 'level.dat')
  // An `fml` entry without a list of mods shows that the world had some, but not which, hence
  // `missing: null` below.
  writeFileSync(level, gzipSync(nbt.write({ root: nbt.compound([['fml', nbt.compound()]]) })))
  // Both of these name `better_boats`. This one was played after the start of the game and counts
  // as its own, while `Harbour` with its time of 0 comes from elsewhere and is told.
  writeFileSync(join(save(other.id, 'Made with packs'), 'level.dat'), levelWithBoats(Date.now() + 1000))
  writeFileSync(join(save(other.id, 'Harbour'), 'level.dat'), levelWithBoats())
  await ended
  stopListening()
  const about = { type: 'needed', instanceId: other.id }
  const expected = [
    { ...about, world: 'Now', missing: 'boats' },
    { ...about, world: 'Old factory', missing: null },
    { ...about, world: 'Harbour', missing: 'better_boats' },
  ]
  // The worlds are compared as sets because they can be noticed in any order.
  assert.deepEqual(new Set(told), new Set(expected))
  await mods.remove(modded.id, 'boats.jar')
  assert.deepEqual(await missing(modded.id), [], 'the player knows what that costs the worlds here')
})

test('a world that was brought during a game has more to lose than one that the game has made', async () => {
  const [friend, own] = [emptyInstance(), emptyInstance()]
  const boats = fabricMod('boats', {}, { 'assets/boats/blockstates/oar.json': '{}' })
  const make = (id: string, name: string) => () => {
    const world = join(instances.gamePath(id), 'saves', name)
    mkdirSync(world, { recursive: true })
    writeFileSync(join(world, 'level.dat'), name)
    return world
  }
  // A whole evening in the own instance: the notes around a game, then the launch in its
  // statistics.
  const play = async (inGame: () => unknown) => {
    await note(own.id, async () => {
      // Disks have a coarser clock.
      await sleep(20)
      inGame()
    })
    instances.recordLaunch(own.id, 1000, Date.now() + 1000)
  }
  writeFileSync(join(friend.dir, 'boats.jar'), boats)
  await note(friend.id, make(friend.id, 'Harbour'))
  writeFileSync(join(own.dir, 'boats.jar'), boats)
  await play(make(own.id, 'Home'))
  rmSync(join(own.dir, 'boats.jar'))
  await assert.rejects(refuseMissingMods(own.id, {}), { code: 'E_WORLDS' })
  // With both risks accepted, the same state that was refused above passes.
  await refuseMissingMods(own.id, { risksWorlds: true, risksForGood: true })
  await play(make(own.id, 'New'))
  // The player has played without boats by now, so `Home` is not asked about again, and `New` was
  // made without it.
  await refuseMissingMods(own.id, {})
  const [harbour = ''] = worldsIn(instances.gamePath(friend.id))
  // `Harbour` brings its need for boats from the friend, and a game without boats that merely
  // received it doesn't cancel that.
  await play(() => cpSync(harbour, join(instances.gamePath(own.id), 'saves', 'Harbour'), { recursive: true }))
  await assert.rejects(refuseMissingMods(own.id, {}), { code: 'E_WORLDS' })
})

test('a world from another launcher opens without the mods that it names only if the player agrees', async () => {
  const { id, dir } = emptyInstance()
  const world = join(instances.gamePath(id), 'saves', 'Harbour')
  const save = () => writeFileSync(join(world, 'level.dat'), levelWithBoats())
  const ask = () => refuseRisks(specFor(instances.requireInstance(id), '', []), {}, null)
  mkdirSync(world, { recursive: true })
  save()
  const question = { code: 'E_WORLDS', message: /“Harbour”.*such as better_boats\./ }
  await assert.rejects(ask, question)
  writeFileSync(
    join(dir, 'carts.jar'),
    fabricMod('carts', {}, { 'assets/carts/blockstates/rail.json': '{}' }),
  )
  // The pause keeps the time of `level.dat` before the start of the game, so the world counts as
  // not opened in it.
  await sleep(20)
  await note(id)
  await assert.rejects(ask, question, 'it was never open here')
  // The mod that the world names is only inside another jar. Mods that a jar brings along have to
  // count as installed, or the player would be asked for nothing.
  const inner = { 'META-INF/jars/boats.jar': fabricMod('better_boats') }
  writeFileSync(
    join(dir, 'ships.jar'),
    fabricMod('ships', { jars: [{ file: 'META-INF/jars/boats.jar' }] }, inner),
  )
  await ask()
  const station = join(instances.gamePath(id), 'saves', 'Station')
  mkdirSync(station)
  writeFileSync(join(station, 'level.dat'), levelWithBoats(0, 'trains'))
  // `ships.jar` still provides for `Harbour`, so the question is about `Station` alone.
  await assert.rejects(ask, { code: 'E_WORLDS', message: /worlds .*: “Station”\..*such as trains\./ })
  rmSync(station, { recursive: true })
  rmSync(join(dir, 'ships.jar'))
  // The world names `better_boats` and the mod's id is `better-boats`. The two spellings have to
  // match.
  writeFileSync(join(dir, 'boats.jar'), fabricMod('better-boats'))
  await ask()
  // Now the world is saved during a game here, so the packs it names no longer raise the question.
  // This jar has no block states either, so removing it leaves no need behind.
  await note(id, async () => {
    await sleep(20)
    save()
  })
  rmSync(join(dir, 'boats.jar'))
  await ask()
})

test('a first world doesn’t need the mods that the player has switched off before it', async () => {
  const { id, dir } = emptyInstance()
  const missing = async () => missingMods(id, (await mods.list(id)).mods).map(({ name }) => name)
  const make = (name: string) => () => {
    mkdirSync(join(instances.gamePath(id), 'saves', name), { recursive: true })
    writeFileSync(join(instances.gamePath(id), 'saves', name, 'level.dat'), name)
  }
  writeFileSync(join(dir, 'boats.jar'), fabricMod('boats', {}, { 'assets/boats/blockstates/oar.json': '{}' }))
  await note(id)
  // The last game had boats but no world, so switching it off puts nothing at risk.
  await mods.setEnabled(id, 'boats.jar', false)
  await note(id, make('Home'))
  assert.deepEqual(await missing(), [])
  await mods.setEnabled(id, 'boats.jar', true)
  // This time `Home` exists while boats is on, so the same switch leaves the mod missing.
  await note(id)
  await mods.setEnabled(id, 'boats.jar', false)
  assert.deepEqual(await missing(), ['boats'])
})
