/*
 * Real world folders are written into the saves folder of a fresh instance while watchArrivals
 * watches it, and the events that this raises are checked. Each test first subscribes with mods.on
 * and collects the events it cares about in told. The promise ended settles once told is long
 * enough, and it goes to watchArrivals as well as to the test, so the watch lasts until the
 * expected events are there. Worlds written before the call are those the game starts with, and
 * later ones are arrivals. Where a test must show that nothing is told, it sleeps past a look of
 * the watcher instead.
 */
import assert from 'node:assert/strict'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { gzipSync } from 'node:zlib'
import * as accounts from '#app/main/services/accounts/index.js'
import { upsertAccount } from '#app/main/services/accounts/store.js'
import * as instances from '#app/main/services/instances.js'
import { watchArrivals } from '#app/main/services/minecraft/worlds/arriving.js'
import { noteMods } from '#app/main/services/minecraft/worlds/mod-list.js'
import * as mods from '#app/main/services/mods/index.js'
import { savedAt } from '#app/main/services/world-data.js'
import * as nbt from '#app/main/util/nbt.js'
import type { ModEvent } from '#app/shared/records/mods.js'
import { signedIn } from '../../../../signed-in.js'
import { until } from '../../../../until.js'
import { jar } from '../../../../world/jar.js'
import { startLibrary } from '../../mods/mods-folder.js'

const { emptyInstance } = startLibrary()

test('the player is warned of newer worlds that arrive in an old game, also under the name of another or slowly', async () => {
  const { id } = emptyInstance()
  const [world, slow] = ['New World', 'Large'].map(name => join(instances.gamePath(id), 'saves', name))
  assert.ok(world && slow)
  // Without extra data the Data compound stays empty, so such a world names no version of the
  // game.
  const save = (world: string, ...data: [string, nbt.NbtTag][]) => {
    mkdirSync(world, { recursive: true })
    const root = nbt.compound([['Data', nbt.compound(data)]])
    writeFileSync(join(world, 'level.dat'), gzipSync(nbt.write({ root })))
  }
  // Both worlds begin in a state that gives no reason to warn: one has a level.dat without a
  // version, the other has a region folder but no level.dat yet.
  save(world)
  mkdirSync(join(slow, 'region'), { recursive: true })
  const told: ModEvent[] = []
  // The comparison guards the push, so events of other types never reach told or count towards its
  // length.
  const stopListening = mods.on(event => event.type === 'tooNew' && told.push(event))
  const ended = until(() => told.length > 1)
  const startedAt = Date.now()
  await watchArrivals({ instanceId: id, startedAt, releaseTime: '2015-12-09T00:00:00Z', ended })
  // The folder goes away and comes back under the same name with a newer version inside, so
  // remembering names alone would not reveal the new world.
  rmSync(world, { recursive: true })
  await sleep(20)
  for (const name of [world, slow]) save(name, ['Version', nbt.compound([['Name', nbt.string('26.2')]])])
  await ended
  stopListening()
  const about = { type: 'tooNew', instanceId: id }
  // Sets are compared because the two worlds may be reported in either order.
  assert.deepEqual(
    new Set(told),
    new Set([
      { ...about, world: '“New World”' },
      { ...about, world: '“Large”' },
    ]),
  )
})

test('the player is warned of worlds whose mods come during the game', async () => {
  const { id, dir } = emptyInstance()
  const saves = join(instances.gamePath(id), 'saves')
  // An empty level.dat is enough here, as what these worlds need comes from their lists or from
  // the lack of one.
  const bring = (name: string) => {
    mkdirSync(join(saves, name), { recursive: true })
    writeFileSync(join(saves, name, 'level.dat'), '')
  }
  bring('Home')
  const needed = { id: 'boats', name: 'Boats', version: '', file: 'boats.jar' }
  // Harbour is known to need boats, and the other world is known to need nothing. Home has no list
  // at all, so nothing rules out that it needs a mod.
  for (const [name, list] of [
    ['Harbour', [needed]],
    ['Played here', []],
  ] as const) {
    bring(name)
    // The time is read back after level.dat was written, so the list belongs to exactly this save
    // of the world.
    noteMods(join(saves, name), { gameVersion: '', mods: [...list], savedAt: savedAt(join(saves, name)) })
  }
  const told: ModEvent[] = []
  const stopListening = mods.on(event => event.type === 'tooLate' && told.push(event))
  const ended = until(() => told.length > 1)
  await watchArrivals({ instanceId: id, startedAt: Date.now(), ended })
  const boats = { 'fabric.mod.json': '{"schemaVersion":1,"id":"boats","name":"Boats"}' }
  writeFileSync(join(dir, 'boats.jar'), jar({ ...boats, 'assets/boats/blockstates/boat.json': '{}' }))
  // Castle must not be there before the first warning, or that would name three worlds and no
  // second one would have to follow.
  await until(() => told.length > 0)
  bring('Castle')
  await ended
  stopListening()
  // The worlds come as one text in no fixed order, so they are split and sorted before the
  // comparison.
  const named = told.map(event => event.type === 'tooLate' && [event.added, event.world.split(', ').sort()])
  // The second warning repeats the earlier worlds along with Castle. The world with the empty list
  // is in neither.
  assert.deepEqual(named, [
    ['Boats', ['“Harbour”', '“Home”']],
    ['Boats', ['“Castle”', '“Harbour”', '“Home”']],
  ])
})

test('while the player looks for a broken mod, nobody warns of the copies of worlds that they make for that', async () => {
  const { id, dir } = emptyInstance()
  const bring = (name: string, mod: string) => {
    const world = join(instances.gamePath(id), 'saves', name)
    mkdirSync(world, { recursive: true })
    // A copy keeps the name of its original inside: the folder “Home copy” holds the LevelName
    // “Home”, while for the other worlds both names are equal.
    const data = nbt.compound([['LevelName', nbt.string(name.replace(' copy', ''))]])
    writeFileSync(join(world, 'level.dat'), gzipSync(nbt.write({ root: nbt.compound([['Data', data]]) })))
    const mods = [{ id: mod, name: mod, version: '', file: `${mod}.jar` }]
    noteMods(world, { gameVersion: '', mods, savedAt: savedAt(world) })
  }
  // The mod is off, so Home and its copy both lack boats, and only the search for a broken mod can
  // keep the copy from being reported.
  writeFileSync(
    join(dir, 'boats.jar.disabled'),
    jar({ 'fabric.mod.json': '{"schemaVersion":1,"id":"boats"}' }),
  )
  bring('Home', 'boats')
  const told: ModEvent[] = []
  const stopListening = mods.on(event => event.type === 'needed' && told.push(event))
  const ended = until(() => told.length > 0)
  await watchArrivals({ instanceId: id, startedAt: Date.now(), isRound: true, ended })
  await sleep(20)
  bring('Home copy', 'boats')
  // The launcher looks every two seconds.
  await sleep(2500)
  // This world is no copy of one that was there, so it is reported even during the search. Its
  // event also ends the watch.
  bring('From a friend', 'trains')
  await ended
  stopListening()
  // The whole list is compared, so an event about the copy would make this fail.
  assert.deepEqual(told, [{ type: 'needed', instanceId: id, world: '“From a friend”', missing: 'trains' }])
})

test('a world is judged again if a part of it arrives only after the game has started', async () => {
  const { id } = emptyInstance()
  const mill = join(instances.gamePath(id), 'saves', 'Mill')
  const bring = (file: string, content: nbt.NbtCompound) => {
    mkdirSync(dirname(join(mill, file)), { recursive: true })
    writeFileSync(join(mill, file), gzipSync(nbt.write({ root: content })))
  }
  bring('level.dat', nbt.compound([['Data', nbt.compound([['LevelName', nbt.string('Mill')]])]]))
  const told: ModEvent[] = []
  // Any event that names a world counts, whatever its type, so that the empty list further down
  // excludes each kind of warning.
  const stopListening = mods.on(event => 'world' in event && told.push(event))
  const ended = until(() => told.length > 0)
  await sleep(20)
  await watchArrivals({ instanceId: id, startedAt: Date.now(), ended })
  await sleep(2500)
  // More than one look has passed, and level.dat alone names no mod.
  assert.deepEqual(told, [])
  // The part before the colon tells the mod, so “furniture:chair” leads to the missing mod
  // “furniture”.
  const chair = nbt.compound([
    ['id', nbt.string('furniture:chair')],
    ['count', { type: nbt.TAG.INT, value: 1 }],
  ])
  bring('playerdata/a.dat', nbt.compound([['Inventory', nbt.list(nbt.TAG.COMPOUND, [chair])]]))
  await ended
  stopListening()
  assert.deepEqual(told, [{ type: 'needed', instanceId: id, world: '“Mill”', missing: 'furniture' }])
})

test('whoever was a guest in a world that arrives now is told that they would lose their things', async () => {
  accounts.init()
  // The UUID in level.dat below is four integers of -1, which is 128 set bits or 32 times the
  // digit f. The last player was therefore the friend, not the account that is signed in here.
  const [own, friend] = ['0'.repeat(32), 'f'.repeat(32)]
  upsertAccount(signedIn(own))
  const { id } = emptyInstance()
  const tower = join(instances.gamePath(id), 'saves', 'Tower')
  const told: ModEvent[] = []
  const stopListening = mods.on(event => event.type === 'things' && told.push(event))
  const ended = until(() => told.length > 0)
  await watchArrivals({ instanceId: id, startedAt: Date.now(), ended })
  mkdirSync(join(tower, 'playerdata'), { recursive: true })
  const player = nbt.compound([
    ['UUID', { type: nbt.TAG.INT_ARRAY, value: Int32Array.from([-1, -1, -1, -1]) }],
  ])
  const data = nbt.compound([
    ['LastPlayed', { type: nbt.TAG.LONG, value: 1000n }],
    ['Player', player],
  ])
  writeFileSync(join(tower, 'level.dat'), gzipSync(nbt.write({ root: nbt.compound([['Data', data]]) })))
  // The launcher looks every two seconds, and the rest of the world is still on its way.
  await sleep(2500)
  // The files are empty, so it is their names that tell who has played in this world.
  for (const name of [own, friend]) writeFileSync(join(tower, 'playerdata', `${name}.dat`), '')
  await ended
  stopListening()
  // The account is taken out again so that it doesn't stay for tests that run later in this
  // process.
  accounts.remove(own)
  // An event of another type gives an empty text, which can't match, so the narrowing hides no
  // wrong result.
  assert.match(told[0]?.type === 'things' ? told[0].reason : '', /^Another player had “Tower” open last/)
})

test('the player is told as soon as they open a world that loses something in this game', async () => {
  const { id } = emptyInstance()
  const save = (name: string, savedAt: number) => {
    const world = join(instances.gamePath(id), 'saves', name)
    mkdirSync(world, { recursive: true })
    const played: [string, nbt.NbtTag] = ['LastPlayed', { type: nbt.TAG.LONG, value: BigInt(savedAt) }]
    const root = nbt.compound([['Data', nbt.compound([played])]])
    writeFileSync(join(world, 'level.dat'), gzipSync(nbt.write({ root })))
    return world
  }
  const boats = { id: 'boats', name: 'Boats', version: '1', file: 'boats.jar' }
  // Both worlds carry a list for the save of time 1000, but just one of the lists has a mod in it.
  for (const [name, needed] of [
    ['Harbour', [boats]],
    ['Castle', []],
  ] as const)
    noteMods(save(name, 1000), { gameVersion: '', mods: [...needed], savedAt: 1000 })
  const told: ModEvent[] = []
  const stopListening = mods.on(event => event.type === 'opened' && told.push(event))
  const ended = until(() => told.length > 0)
  const startedAt = Date.now()
  await watchArrivals({ instanceId: id, startedAt, ended })
  // A LastPlayed after the start of the game looks like a save by the running game, which means
  // that the world is open. Castle is saved first, and it must stay unmentioned because it loses
  // nothing.
  for (const name of ['Castle', 'Harbour']) save(name, startedAt + 1000)
  await ended
  stopListening()
  assert.deepEqual(told, [{ type: 'opened', instanceId: id, world: '“Harbour”', missing: 'Boats' }])
})

test('a world that arrives during a game is judged only once the file that names it is there', async () => {
  const { id } = emptyInstance()
  const harbour = join(instances.gamePath(id), 'saves', 'Harbour')
  const told: ModEvent[] = []
  const stopListening = mods.on(event => event.type === 'needed' && told.push(event))
  const ended = until(() => told.length > 0)
  await watchArrivals({ instanceId: id, startedAt: Date.now(), ended })
  mkdirSync(harbour, { recursive: true })
  const boats = { id: 'boats', name: 'Boats', version: '1', file: 'boats.jar' }
  // The list of mods arrives first, and a look of the watcher passes before level.dat follows.
  noteMods(harbour, { gameVersion: '', mods: [boats], savedAt: 1000 })
  // The launcher looks every two seconds.
  await sleep(2500)
  writeFileSync(join(harbour, 'level.dat'), '')
  await ended
  stopListening()
  assert.deepEqual(told, [{ type: 'needed', instanceId: id, world: '“Harbour”', missing: 'Boats' }])
})
