/*
 * Small sequences of games are played out on disk, and after each step the tests ask which mods
 * the worlds would lack in the next game. What a world needs is kept in its own folder, so each
 * step builds on the earlier ones and their order matters. The helpers put jars into the mods
 * folder, write level.dat files and imitate a game by noting the mods, saving the opened worlds
 * and recording them. The answer comes back as texts such as “boats: gone”, where the second part
 * is the reason. Later tests also write regions and player files, from which needs are found by
 * searching the world itself.
 */
import assert from 'node:assert/strict'
import {
  cpSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { deflateSync, gzipSync } from 'node:zlib'
import * as accounts from '#app/main/services/accounts/index.js'
import { worldsIn } from '#app/main/services/instance-removal.js'
import * as instances from '#app/main/services/instances.js'
import { refuseMissingMods } from '#app/main/services/minecraft/launch/refusals.js'
import { watchArrivals } from '#app/main/services/minecraft/worlds/arriving.js'
import { contentOf, modsInGame, otherMods } from '#app/main/services/minecraft/worlds/game-mods.js'
import { missingIn } from '#app/main/services/minecraft/worlds/missing-mods.js'
import { modsOf, noteMods } from '#app/main/services/minecraft/worlds/mod-list.js'
import {
  noteBroughtWorlds,
  noteOpenWorlds,
  stillNeedsNewer,
} from '#app/main/services/minecraft/worlds/played.js'
import { forgetUnusedMods, noteSeenMods } from '#app/main/services/minecraft/worlds/seen-mods.js'
import * as mods from '#app/main/services/mods/index.js'
import { paths } from '#app/main/services/paths.js'
import { markOf, savedAt } from '#app/main/services/world-data.js'
import * as nbt from '#app/main/util/nbt.js'
import type { ModEvent } from '#app/shared/records/mods.js'
import { until } from '../../../../until.js'
import { jar } from '../../../../world/jar.js'
import { fabricMod, startLibrary } from '../../mods/mods-folder.js'

/** A busy computer takes this long. */
const LATER_MS = 1000

const { emptyInstance } = startLibrary()
accounts.init()

/** Adds a mod with a block. */
function add(dir: string, id: string, version = '1', more = {}): void {
  // The blockstate is what marks the jar as a mod that adds something to worlds. Tests that call
  // fabricMod without such content get a mod whose jar gives no hint of that.
  const content = { [`assets/${id}/blockstates/part.json`]: '{}' }
  writeFileSync(join(dir, `${id}-${version}.jar`), fabricMod(id, { version, ...more }, content))
}

/** What a game has saved, and the mod whose data pack was on. */
function level(savedAt: number, mod = 'better_boats', ticks?: number, seed?: bigint): Buffer {
  // Of these packs just the last can name a mod that is missed. With “minecraft” as the mod it
  // becomes “minecraft:more”, and the save then names none.
  const packs = ['vanilla', 'fabric', 'file/mine:1.zip', `${mod}:more`].map(nbt.string)
  const enabled = nbt.compound([['Enabled', nbt.list(nbt.TAG.STRING, packs)]])
  // The play time and the seed are left out unless given, because a save without them is a case of
  // its own. The check is for undefined, so 0 ticks are still written.
  const data = nbt.compound([
    ['DataPacks', enabled],
    ['LastPlayed', { type: nbt.TAG.LONG, value: BigInt(savedAt) }],
    ...(ticks === undefined ? [] : [['Time', { type: nbt.TAG.LONG, value: BigInt(ticks) }] as const]),
    ...(seed === undefined ? [] : [['RandomSeed', { type: nbt.TAG.LONG, value: seed }] as const]),
  ])
  return gzipSync(nbt.write({ root: nbt.compound([['Data', data]]) }))
}

function pathOf(id: string, world: string): string {
  return join(instances.gamePath(id), 'saves', world)
}

/** Another launcher's worlds have no list of mods. */
function bring(id: string, world: string, saved = level(0, 'minecraft')): string {
  mkdirSync(pathOf(id, world), { recursive: true })
  // This replaces level.dat alone. A list of mods or regions already in the folder stay, as when
  // files are copied over a world.
  writeFileSync(join(pathOf(id, world), 'level.dat'), saved)
  return pathOf(id, world)
}

/** As the running game does, some time after it has changed the folder. */
function save(id: string, world: string): void {
  mkdirSync(pathOf(id, world), { recursive: true })
  bring(id, world, level(Date.now() + LATER_MS, 'minecraft'))
}

/** A game that opens these worlds, or makes them. */
async function play(
  id: string,
  opened: readonly string[],
  meanwhile = () => {},
  isRound = false,
): Promise<void> {
  const folder = instances.gamePath(id)
  // Taken before anything happens, so that worlds which are put there meanwhile have no entry, and
  // those which are overwritten show a different time.
  const savedBefore = Object.fromEntries(worldsIn(folder).map(world => [markOf(world), savedAt(world)]))
  // The mods are read before meanwhile runs, since a game goes on with the mods it was started
  // with.
  const inGame = await modsInGame(id)
  const startedAt = Date.now()
  meanwhile()
  // In a round of the search for a broken mod, worlds that were merely lying there don't get the
  // mods of that round.
  if (!isRound) await noteBroughtWorlds(id, inGame)
  // The clock of some disks is a little behind.
  await sleep(20)
  for (const world of opened) save(id, world)
  noteOpenWorlds({ folder, startedAt, mods: contentOf(inGame), savedBefore, isRound })
}

/** Returns a function that lets the next day begin. */
function followClock(t: TestContext): () => void {
  // The real function is kept before it is replaced, or the mock would call itself without end.
  // The mock ends with the test.
  const { now } = Date
  let shift = 0
  t.mock.method(Date, 'now', () => now() + shift)
  return () => (shift += 24 * 3_600_000)
}

/** Until Home was played for so many minutes in all. Returns what it misses in the next game. */
async function playHomeUntil(id: string, minutes: number): Promise<string[]> {
  const folder = instances.gamePath(id)
  const home = pathOf(id, 'Home')
  // The start and the mods are fixed before Home is saved again, in the same order as in play.
  const game = { folder, startedAt: Date.now(), mods: contentOf(await modsInGame(id)) }
  const before = { [markOf(home)]: savedAt(home) }
  await sleep(20)
  // The game counts 20 ticks a second, so 600 minutes become 600 * 60 * 20 = 720,000 ticks.
  bring(id, 'Home', level(Date.now() + LATER_MS, 'minecraft', minutes * 60 * 20))
  noteOpenWorlds({ ...game, savedBefore: before })
  // This looks at the mods folder as it still is, so a mod that was there during this play is not
  // among the results.
  return missing(id)
}

/** What the player's worlds would miss in the next game. */
async function missing(id: string): Promise<string[]> {
  const inGame = await modsInGame(id)
  const found = await Promise.all(worldsIn(instances.gamePath(id)).map(world => missingIn(world, inGame)))
  // Two worlds that lack the same mod for the same reason give one text, so a result doesn't tell
  // how many worlds are affected.
  return [...new Set(found.flat().map(({ name, lack }) => `${name}: ${lack}`))]
}

test('a world needs the mods of the last game in which it was open', async () => {
  const { id, dir } = emptyInstance()
  add(dir, 'boats')
  await play(id, ['Home', 'Town'])
  add(dir, 'trains')
  // On a server.
  await play(id, [])
  rmSync(join(dir, 'trains-1.jar'))
  // Trains were there just for a game in which no world was open, so no world took them over, and
  // boats are still installed.
  assert.deepEqual(await missing(id), [], 'no world has any')
  rmSync(join(dir, 'boats-1.jar'))
  const away = join(instances.gamePath(id), 'put away')
  // The copy is made while the list in Home still names boats, and it keeps that list after Home
  // itself has been opened without them.
  cpSync(pathOf(id, 'Home'), away, { recursive: true })
  await play(id, ['Home', 'New'])
  assert.deepEqual(await missing(id), ['boats: gone'], 'Town still has boats')
  rmSync(pathOf(id, 'Town'), { recursive: true })
  assert.deepEqual(await missing(id), [], 'the player has opened Home without them')
  await play(id, [], () => renameSync(away, pathOf(id, 'Home again')))
  assert.deepEqual(await missing(id), ['boats: gone'], 'a backup')
  add(dir, 'boats')
  assert.deepEqual(await missing(id), [])
  // Saves carry a time that lies LATER_MS ahead of the clock. After this wait, the removal comes
  // later than the last of them.
  await sleep(LATER_MS)
  // A mod that is taken out through the service is “removed”, while a jar that is deleted behind
  // its back, as elsewhere with rmSync, is “gone”.
  await mods.remove(id, 'boats-1.jar')
  assert.deepEqual(await missing(id), ['boats: removed'])
  add(dir, 'boats', '0.9')
  renameSync(join(dir, 'boats-0.9.jar'), join(dir, 'boats-0.9.jar.disabled'))
  assert.deepEqual(await missing(id), ['boats: off'], 'that was an update, and the player goes back')
  rmSync(join(dir, 'boats-0.9.jar.disabled'))
  // Installing and playing with the mod again overrides the earlier removal, so its next
  // disappearance counts as “gone” and not as “removed”.
  add(dir, 'boats')
  await play(id, ['Home again'])
  rmSync(join(dir, 'boats-1.jar'))
  assert.deepEqual(await missing(id), ['boats: gone'], 'it was back meanwhile')
})

test('a world from another launcher needs all mods that come until it’s open here', async () => {
  const { id, dir } = emptyInstance()
  // This world has no list, and nobody opens it in the next games. The mods of each of those games
  // are added to its needs, as it may have come for any of them.
  bring(id, 'Home')
  await play(id, [])
  add(dir, 'boats')
  await play(id, [])
  add(dir, 'trains')
  await play(id, [])
  for (const name of ['boats-1.jar', 'trains-1.jar']) rmSync(join(dir, name))
  assert.deepEqual(await missing(id), ['boats: gone', 'trains: gone'])
  // Opening the world settles the matter: it is now a world of a game without mods.
  await play(id, ['Home'])
  assert.deepEqual(await missing(id), [])
})

test('a world may need mods that lie where the game doesn’t look, even if it was copied over one that was played here', async () => {
  const { id, dir } = emptyInstance()
  await play(id, ['New World'])
  // The time inside lies 90 seconds back, before the save that the game has just made, so this
  // level.dat can't be from that game.
  bring(id, 'New World', level(Date.now() - 90_000, 'minecraft'))
  add(dir, 'boats')
  await mods.setEnabled(id, 'boats-1.jar', false)
  // The loader doesn't look into a mods folder inside the mods folder. Such a jar is reported by
  // its file name instead of its id.
  mkdirSync(join(dir, 'mods'))
  add(join(dir, 'mods'), 'trains')
  assert.deepEqual(await missing(id), ['boats: off', 'trains-1.jar: misplaced'])
})

test('a short look into a world without a mod doesn’t end its need for that', async t => {
  const nextDay = followClock(t)
  const { id, dir } = emptyInstance()
  add(dir, 'boats')
  await play(id, ['Home'])
  await mods.remove(id, 'boats-1.jar')
  // The save from play has no play time, so these 600 minutes are just the point from which later
  // play without boats is measured.
  assert.deepEqual(await playHomeUntil(id, 600), ['boats: removed'])
  assert.deepEqual(await playHomeUntil(id, 610), ['boats: removed'])
  // Ten minutes without boats were too few, but 640 - 600 = 40 minutes are enough to end the need.
  assert.deepEqual(await playHomeUntil(id, 640), [], 'the player has removed it and goes on')
  add(dir, 'carts')
  await playHomeUntil(id, 680)
  rmSync(join(dir, 'carts-1.jar'))
  // Carts were there from minute 640 to 680. On the same day, 739 - 680 = 59 minutes without them
  // don't end the need, although 40 did for boats.
  assert.deepEqual(
    await playHomeUntil(id, 739),
    ['carts: gone'],
    'they may have been elsewhere in this world',
  )
  nextDay()
  // On another day the need ends, at 779 - 680 = 99 minutes without carts.
  assert.deepEqual(await playHomeUntil(id, 779), [])
  add(dir, 'trains')
  // The play time stays at 779, so the world was never really played with trains and takes on no
  // need for them.
  await playHomeUntil(id, 779)
  rmSync(join(dir, 'trains-1.jar'))
  assert.deepEqual(await missing(id), [], 'trains have crashed the game while it opened the world')
})

test('a short look with an older release of a mod doesn’t end a world’s need for the newer one', async () => {
  const { id, dir } = emptyInstance()
  add(dir, 'boats', '3')
  await playHomeUntil(id, 600)
  rmSync(join(dir, 'boats-3.jar'))
  add(dir, 'boats', '2')
  // The version is part of the text because boats are installed, just not in a release as new as
  // the one the world had.
  assert.deepEqual(await missing(id), ['boats 3: gone'])
  assert.deepEqual(await playHomeUntil(id, 610), ['boats 3: gone'])
})

test('a short look into a world from another launcher doesn’t end its need for mods that were never here', async t => {
  const nextDay = followClock(t)
  // This save has an fml entry and no Data at all. It shows that Forge was used, but not which
  // mods.
  const forged = gzipSync(nbt.write({ root: nbt.compound([['fml', nbt.compound()]]) }))
  for (const [saved, needed] of [
    [level(0, 'carts', 0), 'carts: strange'] as const,
    [forged, 'Forge: forged'] as const,
  ]) {
    const { id } = emptyInstance()
    bring(id, 'Home', saved)
    await play(id, [])
    assert.deepEqual(await playHomeUntil(id, 1), [needed])
    await play(id, [])
    // Two minutes are still a short look, even though games without this world lie in between.
    assert.deepEqual(await playHomeUntil(id, 2), [needed])
    nextDay()
    // It takes both another day and more than a few minutes of play until the world counts as one
    // that does without.
    assert.deepEqual(await playHomeUntil(id, 40), [])
  }
})

test('a short look into a world with an old version of the game doesn’t make it a world of that version', async t => {
  const nextDay = followClock(t)
  const { id } = emptyInstance()
  instances.update(id, { version: '26.2' })
  await play(id, ['Home'])
  await playHomeUntil(id, 60)
  instances.update(id, { version: '1.8.9' })
  // The argument is the version that would be played now, and the answer tells whether the world
  // still belongs to a newer one.
  const isNewer = (here: string) => stillNeedsNewer(here, pathOf(id, 'Home'))
  assert.deepEqual(await playHomeUntil(id, 61), [])
  // After one minute in 1.8.9 the world still counts as one of 26.2. It is newer than the first,
  // but not newer than 26.2 itself.
  assert.deepEqual([isNewer('1.8.9'), isNewer('26.2')], [true, false])
  nextDay()
  // This makes 140 - 60 = 80 minutes in the old version, the last of them on another day, which is
  // enough to turn the world into one of 1.8.9.
  await playHomeUntil(id, 140)
  assert.equal(isNewer('1.8.9'), false)
})

test('an older release is missed if it takes over in the next version of the game', async () => {
  const { id, dir } = emptyInstance()
  instances.update(id, { version: '26.2' })
  add(dir, 'boats', '1.5', { depends: { minecraft: '>=26.1' } })
  // In 26.2 both releases fit and the world is played with 2.1. In 26.3 this one drops out and 1.5
  // would take over, which is older than what the world has had.
  add(dir, 'boats', '2.1', { depends: { minecraft: '26.2' } })
  await play(id, ['Home'])
  instances.update(id, { version: '26.3' })
  assert.deepEqual(await missing(id), ['boats 2.1: unfit'])
  // Its number is also lower than 2.1, but it is made for 26.3 alone. Numbers of releases for
  // different versions of the game can't be compared, so nothing is missed.
  add(dir, 'boats', '2.0-beta', { depends: { minecraft: '26.3' } })
  rmSync(join(dir, 'boats-1.5.jar'))
  assert.deepEqual(await missing(id), [], 'numbered anew')
})

test('the mods of a world are known wherever the player brings it', async () => {
  const [old, next] = [emptyInstance(), emptyInstance()]
  add(old.dir, 'boats')
  await play(old.id, ['Home'])
  // The name of a world is no proof that it is the same one. This world has no list, so the needs
  // of the other Home must not be applied to it.
  bring(next.id, 'Home')
  assert.deepEqual(await missing(next.id), [], 'another with the same name')
  rmSync(pathOf(next.id, 'Home'), { recursive: true })
  // The whole folder is copied, and with it the list of mods, so the needs are known under another
  // name and in another instance.
  cpSync(pathOf(old.id, 'Home'), pathOf(next.id, 'Village'), { recursive: true })
  assert.deepEqual(await missing(next.id), ['boats: gone'])
  instances.shareFolder(instances.gamePath(next.id))
  assert.deepEqual(await missing(old.id), ['boats: gone'], 'now all play in this folder')
  instances.shareFolder('')

  const list = join(pathOf(next.id, 'Village'), 'needed-mods.json')
  const known = readFileSync(list, 'utf8')
  // In turn: no JSON at all, a number in place of the list, entries of the wrong shape, and
  // brackets that are never closed. The answer must be an empty list each time, not an error.
  for (const strange of ['', '{"mods":7}', '{"mods":[null,{"id":1}]}', '['.repeat(50_000)]) {
    writeFileSync(list, strange)
    assert.deepEqual(await missing(next.id), [], 'a stranger’s')
  }
  // The name grows to 5 + 4 * 20,000 = 80,005 characters, and 60 of them may remain in the answer.
  // The replacement relies on the space after the colon in the saved file.
  writeFileSync(list, known.replace('"name": "boats"', `"name": "boats${' now'.repeat(20_000)}"`))
  assert.equal((await missing(next.id)).join().length, 60 + ': gone'.length)
})

test('neither a search for a broken mod nor a wrong clock takes anything from what worlds need', async () => {
  const { id, dir } = emptyInstance()
  add(dir, 'boats')
  await play(id, ['Home'])
  const nextYear = Date.now() + 366 * 24 * 3_600_000
  bring(id, 'Home', level(nextYear, 'minecraft'))
  const later = new Date(nextYear)
  // The time inside the save and that of the file both lie a year ahead, as a wrong clock would
  // leave them.
  utimesSync(join(pathOf(id, 'Home'), 'level.dat'), later, later)
  rmSync(join(dir, 'boats-1.jar'))
  // Home seems to be saved after the start of this game although the game never opens it. It must
  // not be taken for a world that was played without boats.
  await play(id, [])
  assert.deepEqual(await missing(id), ['boats: gone'])
  add(dir, 'trains')
  // A round may add to what a world needs but never take away: Home gains trains and keeps boats,
  // although boats are absent in this round.
  await play(id, ['Home', 'Round 1'], () => {}, true)
  rmSync(join(dir, 'trains-1.jar'))
  assert.deepEqual(await missing(id), ['boats: gone', 'trains: gone'])
  add(dir, 'carts')
  // The world that was made in a round is treated alike, so it ends up with trains from the first
  // round and carts from the second.
  await play(id, ['Round 1'], () => {}, true)
  rmSync(join(dir, 'carts-1.jar'))
  rmSync(pathOf(id, 'Home'), { recursive: true })
  assert.deepEqual(await missing(id), ['trains: gone', 'carts: gone'], 'the player has built on there')
})

test('worlds that come from other launchers need the mods that come with them, and those of the launcher that had them last', async () => {
  const { id, dir } = emptyInstance()
  bring(id, 'Old')
  add(dir, 'boats')
  await play(id, ['Home'])
  add(dir, 'trains')
  await play(id, [])
  for (const mod of ['boats', 'trains']) rmSync(join(dir, `${mod}-1.jar`))
  // Home is opened without the mods and no longer needs them, so what is still missed below comes
  // from the old world alone.
  await play(id, ['Home'])
  assert.deepEqual(await missing(id), ['boats: gone', 'trains: gone'], 'nobody has opened the old world yet')
  rmSync(pathOf(id, 'Old'), { recursive: true })
  assert.deepEqual(await missing(id), [])
  // A friend has built on with another launcher, which leaves the list as it is.
  await sleep(20)
  // The list in the folder is now older than the save beside it, so what level.dat names counts
  // instead of the list.
  bring(id, 'Home', level(Date.now(), 'carts'))
  assert.deepEqual(await missing(id), ['carts: strange'])

  // During a game, the player copies the friend's files over their own.
  add(dir, 'trains')
  await play(id, [])
  // Opening Home here makes it a world of this launcher again, and the friend's carts are no
  // longer asked for.
  await play(id, ['Home'])
  assert.deepEqual(await missing(id), [])
  add(dir, 'lamps')
  // The friend's save is 90 seconds old when it lands on top of Home. The world then needs the
  // mods of the game in which it came as well as those that the save names.
  await play(id, [], () => bring(id, 'Home', level(Date.now() - 90_000, 'carts')))
  for (const mod of ['lamps', 'trains']) rmSync(join(dir, `${mod}-1.jar`))
  assert.deepEqual((await missing(id)).sort(), ['carts: strange', 'lamps: gone', 'trains: gone'])
})

test('a mod is there if the game has it in any form that knows what the world has', async () => {
  const { id, dir } = emptyInstance()
  add(dir, 'boats', '2.0')
  await play(id, ['Home'])
  const parts = { 'META-INF/jars/boats.jar': fabricMod('boats') }
  const pack = fabricMod('ships', { jars: [{ file: 'META-INF/jars/boats.jar' }] }, parts)
  // The world was last open with boats 2.0. A version in the expected text means that a release of
  // boats is installed which doesn't do, while a bare name means that there is none. An unreadable
  // jar under the known file name is given the benefit of the doubt. In the last case 2.0 is
  // present, but oars accepts just 1.x, so the loader would choose the older one.
  const cases: [reason: string, files: Record<string, Buffer | string>, expected: string[]][] = [
    ['a newer version', { 'new.jar': fabricMod('boats', { version: '2.1' }) }, []],
    ['an older one', { 'old.jar': fabricMod('boats', { version: '1.9' }) }, ['boats 2.0: gone']],
    ['it has another id now', { 'new.jar': fabricMod('ships', { provides: ['boats'] }) }, []],
    ['it is part of another mod now', { 'ships.jar': pack }, []],
    ['a click', { 'boats-2.0.jar.disabled': fabricMod('boats', { version: '2.0' }) }, ['boats: off']],
    ['another program is busy with it', { 'boats-2.0.jar': 'PK' }, []],
    ['the loader skips it', { 'BOATS.JAR': fabricMod('boats', { version: '2.0' }) }, ['boats: gone']],
    ['another mod has its name', { 'boats-2.0.jar': fabricMod('lamps') }, ['boats: gone']],
    // The player has packed the folder, not what is in it.
    [
      'it is no mod',
      { 'boats-2.0.jar': jar({ 'boats/fabric.mod.json': '{"id":"boats"}' }) },
      ['boats: gone'],
    ],
    [
      'both versions, and a mod that wants the old one',
      {
        'new.jar': fabricMod('boats', { version: '2.0' }, { 'assets/boats/blockstates/part.json': '{}' }),
        'old.jar': fabricMod('boats', { version: '1.0' }),
        'oars.jar': fabricMod('oars', { depends: { boats: '1.x' } }),
      },
      ['boats 2.0: outdated'],
    ],
  ]
  for (const [reason, files, expected] of cases) {
    // The folder is emptied before each case. No game is played in between, so the world goes on
    // needing exactly boats 2.0.
    for (const name of readdirSync(dir)) rmSync(join(dir, name))
    for (const [name, content] of Object.entries(files)) writeFileSync(join(dir, name), content)
    assert.deepEqual(await missing(id), expected, reason)
  }
  instances.update(id, { version: '26.2' })
  for (const name of readdirSync(dir)) rmSync(join(dir, name))
  // In the version of the game in which the world was saved, 0.3 would be older than 2.0 and thus
  // be missed.
  add(dir, 'boats', '0.3')
  assert.deepEqual(await missing(id), [], 'releases for other versions of the game are numbered anew')
})

test('the player is told of worlds that arrive during a game without their mods', async () => {
  const [modded, other] = [emptyInstance(), emptyInstance()]
  add(modded.dir, 'boats')
  await play(modded.id, ['Made'])
  const made = pathOf(modded.id, 'Made')
  const told: ModEvent[] = []
  const stopListening = mods.on(event => event.type === 'needed' && told.push(event))
  // One event is for the Forge world, and two are for the others, since the later of them repeats
  // the earlier world.
  const ended = until(() => told.length > 2)
  const startedAt = Date.now()
  // The mods of the game are settled once this has returned. That is why boats, installed right
  // after it, are still missing for the world that arrives.
  await watchArrivals({ instanceId: other.id, startedAt, ended })
  // The player installs the mod too late for this game.
  add(other.dir, 'boats')
  // This save bears a time after the present one, as the running game's saves do, so the world
  // counts as the game's own and is not reported.
  save(other.id, 'The game’s own')
  // A friend has just left it.
  const justLeft = level(Date.now())
  await sleep(20)
  cpSync(made, pathOf(other.id, 'Now'), { recursive: true })
  // The save shows that mods were used but names none, so the event has null in place of their
  // names.
  bring(other.id, 'Old factory', gzipSync(nbt.write({ root: nbt.compound([['fml', nbt.compound()]]) })))
  bring(other.id, 'Harbour', justLeft)
  await ended
  stopListening()
  const texts = told.map(event => (event.type === 'needed' ? [event.world, event.missing] : []))
  assert.deepEqual(
    texts.find(([, missing]) => missing === null),
    ['“Old factory”', null],
  )
  // Which of the two is judged first is left to chance.
  const [worlds = '', missing = ''] = texts.findLast(([, missing]) => missing !== null) ?? []
  assert.deepEqual(worlds?.split(', ').sort(), ['“Harbour”', '“Now”'])
  assert.deepEqual(missing?.split(', ').sort(), ['better_boats', 'boats'])
})

test('a world that arrives during a game goes on needing the mods that nobody has asked about', async () => {
  const [friend, own] = [emptyInstance(), emptyInstance()]
  add(friend.dir, 'boats')
  add(own.dir, 'carts')
  await play(friend.id, ['Harbour'])
  // Harbour arrives after the start of the game and is then opened in it without boats. That
  // opening doesn't end the need, because the player was never asked. Carts are added as a mod of
  // this game.
  await play(own.id, ['Harbour'], () =>
    cpSync(pathOf(friend.id, 'Harbour'), pathOf(own.id, 'Harbour'), { recursive: true }),
  )
  rmSync(join(own.dir, 'carts-1.jar'))
  assert.deepEqual(await missing(own.id), ['carts: gone', 'boats: gone'])
})

test('a friend’s world may take the place of the player’s own during a game', async () => {
  const { id } = emptyInstance()
  // The save is ten minutes old and therefore lies before the games below, so its time alone
  // doesn't show that it has just come.
  const minutesAgo = level(Date.now() - 600_000, 'carts')
  // The first pass replaces the whole folder. The second leaves the player's own list of mods
  // beside the friend's level.dat, and that list must then no longer count.
  for (const isMerged of [false, true]) {
    await play(id, ['Home'])
    await play(id, [], () => {
      // File managers also put it into the folder that is there.
      if (!isMerged) rmSync(pathOf(id, 'Home'), { recursive: true })
      bring(id, 'Home', minutesAgo)
    })
    assert.deepEqual(await missing(id), ['carts: strange'])
  }
})

test('a world from another launcher opens without the mods that it names only if the player agrees', async () => {
  const { id, dir } = emptyInstance()
  // A function and not a promise, so that each check below asks anew with the mods that are
  // installed by then.
  const ask = () => refuseMissingMods(id, {})
  bring(id, 'Harbour', level(0))
  const question = { code: 'E_WORLDS', message: /“Harbour”.*better_boats\./ }
  await assert.rejects(ask, question)
  add(dir, 'carts')
  await play(id, [])
  await assert.rejects(ask, question, 'it was never open here')
  const inner = { 'META-INF/jars/boats.jar': fabricMod('better_boats') }
  const jars = [{ file: 'META-INF/jars/boats.jar' }]
  // The mod is inside another jar here, and that satisfies the question as well.
  writeFileSync(join(dir, 'ships.jar'), fabricMod('ships', { jars }, inner))
  await ask()
  bring(id, 'Station', level(0, 'trains'))
  await assert.rejects(ask, { code: 'E_WORLDS', message: /“Station”.*trains\./ })
  rmSync(pathOf(id, 'Station'), { recursive: true })
  rmSync(join(dir, 'ships.jar'))
  // The save names “better_boats” and this mod calls itself “better-boats”. The two spellings
  // count as the same mod.
  writeFileSync(join(dir, 'boats.jar'), fabricMod('better-boats'))
  await ask()
  // The world is now one of this launcher, and its new save names no mod. The mod's jar shows
  // nothing that it adds to worlds, so its removal leads to no question.
  await play(id, ['Harbour'])
  rmSync(join(dir, 'boats.jar'))
  await ask()
})

test('who has agreed to play without a mod isn’t asked about worlds that were made without it', async () => {
  const [friend, own] = [emptyInstance(), emptyInstance()]
  for (const { id, dir } of [friend, own]) {
    add(dir, 'boats')
    // The world is named after its instance, so the two worlds stay distinct when one is copied to
    // the other player.
    await play(id, [id])
  }
  rmSync(join(own.dir, 'boats-1.jar'))
  await assert.rejects(refuseMissingMods(own.id, {}), { code: 'E_WORLDS' })
  // The consent covers the worlds that are there now and those made without boats later, but not
  // one that comes from elsewhere with a need for boats.
  await refuseMissingMods(own.id, { risksWorlds: true, risksForGood: true })
  await play(own.id, ['New'])
  await refuseMissingMods(own.id, {})
  cpSync(pathOf(friend.id, friend.id), pathOf(own.id, 'Harbour'), { recursive: true })
  await assert.rejects(refuseMissingMods(own.id, {}), { code: 'E_WORLDS', message: /“Harbour”/ })
})

test('who gets some of their mods back is asked about the others, even if they have agreed to play without any', async t => {
  const { id, dir } = emptyInstance()
  for (const name of ['boats', 'carts']) add(dir, name)
  await play(id, ['Home'])
  for (const name of ['boats', 'carts']) rmSync(join(dir, `${name}-1.jar`))
  await assert.rejects(refuseMissingMods(id, {}), { code: 'E_WORLDS', message: /these: boats, carts\./ })
  // This consent is given for now, not for good. It still holds in the next start, where one of
  // the two mods is back.
  await refuseMissingMods(id, { risksWorlds: true })
  add(dir, 'boats')
  // Whoever looks for a broken mod starts the game again and again.
  await refuseMissingMods(id, {})
  // After 40 minutes the question returns. It names carts alone, since boats are installed again.
  const later = Date.now() + 40 * 60_000
  t.mock.method(Date, 'now', () => later)
  await assert.rejects(refuseMissingMods(id, {}), { code: 'E_WORLDS', message: /these: carts\./ })
})

/** A region with one chunk that the last game has saved, and in which this block is. */
function region(block: string): Buffer {
  const palette = nbt.list(nbt.TAG.COMPOUND, [nbt.compound([['Name', nbt.string(block)]])])
  const chunk = deflateSync(nbt.write({ root: nbt.compound([['palette', palette]]) }))
  // Three sectors of 4096 bytes: the table of positions, the table of times, and the chunk itself.
  const file = Buffer.alloc(3 * 4096)
  // Byte 40 is entry 10 of four bytes each, so this is the chunk at x = 10 and z = 0. The value
  // says that it begins at sector 2 and takes up one sector.
  file.writeUInt32BE((2 << 8) | 1, 40)
  // The highest possible time makes the chunk count as saved after the start of whichever game is
  // examined.
  file.writeUInt32BE(0xffffffff, 4096 + 40)
  // The length includes the byte for the kind of compression that follows it, hence the 1. The
  // value 2 in that byte means zlib, which is what deflateSync writes.
  file.writeUInt32BE(chunk.length + 1, 2 * 4096)
  file[2 * 4096 + 4] = 2
  chunk.copy(file, 2 * 4096 + 5)
  return file
}

/** As if somebody had built there so many hours from now. */
function build(world: string, block: string, hours = 1): void {
  const file = join(world, 'region', 'r.0.0.mca')
  // File times are set in seconds, while Date.now() gives milliseconds. Negative hours lie in the
  // past.
  const time = Date.now() / 1000 + hours * 3600
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, region(block))
  utimesSync(file, time, time)
}

test('a world needs a mod whose blocks are there, even if nothing in its jar tells of them', async () => {
  const { id, dir } = emptyInstance()
  // Neither jar holds a block or anything else that would show up in a world. What sets the two
  // apart is found in the regions alone.
  for (const name of ['fences', 'minimap']) writeFileSync(join(dir, `${name}.jar`), fabricMod(name))
  const folder = instances.gamePath(id)
  // The start is taken before the world is saved, so the regions written further down count as
  // changed in this game.
  const startedAt = Date.now()
  await play(id, ['Home'])
  mkdirSync(join(pathOf(id, 'Home'), 'dimensions', 'minecraft', 'overworld', 'region'), { recursive: true })
  const regions = join(pathOf(id, 'Home'), 'dimensions', 'minecraft', 'overworld', 'region')
  // The mod is the part before the colon, “fences”, although the rest of the name mentions
  // minecraft as well.
  writeFileSync(join(regions, 'r.0.0.mca'), region('fences:minecraft/oak_fence'))
  // A region that can't be read must not stop the search or hide what was found in the other one.
  writeFileSync(join(regions, 'r.0.1.mca'), 'damaged')
  await noteSeenMods({ folder, startedAt, versionId: '1.20.4', otherMods: otherMods(await modsInGame(id)) })
  // As an update of it.
  writeFileSync(join(dir, 'fences.jar'), fabricMod('fences', { version: '1' }, { news: 'Thinner fences' }))
  // The world is played once more with the updated jar, and what was seen with the earlier release
  // must carry over to it.
  await play(id, ['Home'])
  for (const name of ['fences', 'minimap']) rmSync(join(dir, `${name}.jar`))
  assert.deepEqual(await missing(id), ['fences: gone'])
})

/** What a game saves of a player. */
function player(list: string, item: readonly (readonly [string, number])[]): Buffer {
  const members = item.map(([name, value]) => [name, { type: nbt.TAG.INT, value }] as const)
  const things = nbt.list(nbt.TAG.COMPOUND, [nbt.compound(members)])
  return gzipSync(nbt.write({ root: nbt.compound([[list, things]]) }))
}

/** What a game saves of the goals that a player has reached, with more of the first kind. */
function goals(first: string, ...others: string[]): Buffer {
  // From “goals:first” come five goals, that one and first1 to first4. Names in others stand
  // alone, so in the test below “faster” has just two, one of them a recipe, and isn't needed for
  // them.
  const names = [first, ...[1, 2, 3, 4].map(number => first + number), ...others]
  return Buffer.from(JSON.stringify({ ...Object.fromEntries(names.map(name => [name, {}])), DataVersion: 1 }))
}

/** A compiled mixin for this class of the game, in which another one is named, too. */
function mixin(changed: string): Buffer {
  // A class file stores its numbers in two bytes, the higher one first. The text entries below
  // give their length in characters, which fits as long as the names are plain ASCII.
  const u2 = (...numbers: number[]) => numbers.flatMap(number => [number >> 8, number & 0xff])
  const text = (value: string) => [1, ...u2(value.length), ...Buffer.from(value)]
  // These become the constants 5, 6 and 7: the type of the annotation, the name of its member, and
  // the class that is changed.
  const annotation = ['Lorg/spongepowered/asm/mixin/Mixin;', 'value', `Lnet/minecraft/${changed};`].flatMap(
    text,
  )
  // These are the constants 1 to 4. The last one mentions class_1730 without being the target, so
  // whoever searches the file for that text alone would take each of these mixins for a change to
  // that class.
  const names = [
    text('Change'),
    [7, ...u2(1)],
    text('RuntimeInvisibleAnnotations'),
    text('Lnet/minecraft/class_1730;'),
  ]
  // One annotation of type 5 with one member named by constant 6. Its value is an array, “[”, of
  // one class, “c”, given by constant 7.
  const values = [...u2(1, 5, 1, 6), 0x5b, ...u2(1), 0x63, ...u2(7)]
  // The header announces 8 constants, one more than the 7 there are, as the format demands. The
  // class has no fields or methods and a single attribute, named by constant 3, whose length is
  // written as two numbers to fill four bytes.
  return Buffer.from([
    ...[0xca, 0xfe, 0xba, 0xbe, ...u2(0, 65, 8), ...names.flat(), ...annotation],
    ...[...u2(0, 2, 2, 0, 0, 0, 1, 3, 0, values.length), ...values],
  ])
}

/** A mod that changes a class of the game. */
function changing(id: string, changed: string, list = 'mixins'): Buffer {
  // The configuration gives a package and a name relative to it, so “parts.Change” in
  // “com.example” must lie at com/example/parts/Change.class. The name of the list decides whether
  // the mixin applies in general or to the client alone.
  return fabricMod(
    id,
    { mixins: [`${id}.mixins.json`] },
    {
      [`${id}.mixins.json`]: JSON.stringify({ package: 'com.example', [list]: ['parts.Change'] }),
      'com/example/parts/Change.class': mixin(changed),
    },
  )
}

test('a world needs the mod without which its players or places would lose something of the game’s own', async () => {
  // The slot is an ordinary one, and just the count is more than the game itself allows.
  const stacks = player('Inventory', [
    ['Slot', 3],
    ['count', 5000],
  ])
  // Each case pairs a mod with saved data that would be lost without it. An ender chest has the
  // slots 0 to 26, so slot 40 needs the mod that changes its class. Keys and goals point to a mod
  // by the part before the colon, or by a folder of that name in the jar, as with “thousand”. The
  // copper chest bears the game's own name but isn't in the jar of the game below.
  const cases: [name: string, mod: Buffer, file: string, saved: Buffer][] = [
    ['chests', changing('chests', 'class_1730'), 'playerdata/a.dat', player('EnderItems', [['Slot', 40]])],
    ['pockets', changing('pockets', 'class_1661'), 'players/data/a.dat', player('Inventory', [['Slot', 50]])],
    ['shapes', fabricMod('shapes'), 'playerdata/a.dat', player('shapes:unlocked', [['Slot', 1]])],
    [
      'goals',
      fabricMod('goals'),
      'advancements/a.json',
      goals('goals:first', 'faster:recipes/map', 'faster:run'),
    ],
    [
      'mr_pack',
      fabricMod('mr_pack', {}, { 'data/thousand/advancement/first.json': '{}' }),
      'players/advancements/a.json',
      goals('thousand:first'),
    ],
    ['stacks', changing('stacks', 'class_1799'), 'playerdata/a.dat', stacks],
    [
      'backport',
      fabricMod('backport', {}, { 'assets/minecraft/blockstates/copper_chest.json': '{}' }),
      'region/r.0.0.mca',
      region('minecraft:copper_chest'),
    ],
  ]
  const gameJar = join(paths.versions, '1.20.4', '1.20.4.jar')
  mkdirSync(dirname(gameJar), { recursive: true })
  // The game's own blocks are read from this jar, so stone belongs to the game and a copper chest
  // does not.
  writeFileSync(gameJar, jar({ 'assets/minecraft/blockstates/stone.json': '{}' }))
  for (const [name, mod, file, saved] of cases) {
    const { id, dir } = emptyInstance()
    writeFileSync(join(dir, `${name}.jar`), mod)
    // This mod changes the same class as the one in the first case, but on the client alone, so it
    // must not be named as needed.
    writeFileSync(join(dir, 'preview.jar'), changing('preview', 'class_1730', 'client'))
    // A folder that is named like a region has to be passed over without ending the search.
    mkdirSync(join(pathOf(id, 'Home'), 'region', 'r.7.7.mca'), { recursive: true })
    writeFileSync(
      join(dir, 'stones.jar'),
      fabricMod('stones', {}, { 'assets/minecraft/blockstates/stone.json': '{}' }),
    )
    // It changes a class that has nothing to do with the saved data, even though its compiled
    // mixin mentions class_1730.
    writeFileSync(join(dir, 'faster.jar'), changing('faster', 'class_1937'))
    const startedAt = Date.now()
    await play(id, ['Home'])
    const path = join(pathOf(id, 'Home'), file)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, saved)
    const game = { folder: instances.gamePath(id), startedAt, versionId: '1.20.4' }
    await noteSeenMods({ ...game, otherMods: otherMods(await modsInGame(id)) })
    // All jars are deleted, so any mod that was wrongly noted as needed would appear beside the
    // expected one.
    for (const file of readdirSync(dir)) rmSync(join(dir, file))
    assert.deepEqual(await missing(id), [`${name}: gone`])
  }
})

test('the home of a player is searched for mods, however far they have travelled since', async () => {
  const { id } = emptyInstance()
  const saved = Date.now() - 100 * 3_600_000
  const home = bring(id, 'Home', level(saved, 'minecraft'))
  for (const folder of ['region', 'playerdata']) mkdirSync(join(home, folder))
  // The time of the file and that of its chunk are set alike, to so many hours before the world
  // was last saved.
  const put = (name: string, block: string, hoursAgo: number) => {
    const at = (saved - hoursAgo * 3_600_000) / 1000
    const file = region(block)
    file.writeUInt32BE(Math.floor(at), 4096 + 40)
    writeFileSync(join(home, 'region', name), file)
    utimesSync(join(home, 'region', name), at, at)
  }
  // The region with the chair is 89 hours older than the seven that follow. Without a hint that
  // somebody lives there, the search doesn't get to it, and the first result is empty.
  put('r.-2.3.mca', 'furniture:oak_chair', 90)
  for (const x of [4, 5, 6, 7, 8, 9, 10]) put(`r.${x}.0.mca`, 'minecraft:stone', 1)
  assert.deepEqual(await missing(id), [])
  // The region has one chunk, the eleventh in its first row.
  const pos = { type: nbt.TAG.INT_ARRAY, value: Int32Array.from([(-2 * 32 + 10) * 16, 64, 3 * 512]) }
  // The position is x = (-64 + 10) * 16 = -864 and z = 1536. That is chunk -54, 96, which lies in
  // region -2, 3 as the chunk 10, 0 that region() writes.
  const player = nbt.compound([['respawn', nbt.compound([['pos', pos]])]])
  writeFileSync(join(home, 'playerdata', 'a.dat'), gzipSync(nbt.write({ root: player })))
  assert.deepEqual(await missing(id), ['furniture: strange'])
})

test('the blocks of a world from another launcher and what its players carry tell which mods it needs', async () => {
  const { id, dir } = emptyInstance()
  const regions = join(bring(id, 'Mill'), 'region')
  mkdirSync(regions)
  writeFileSync(join(regions, 'r.0.0.mca'), region('furniture:oak_chair'))
  // Nothing in level.dat names this mod, so it can have been found just through the block in the
  // region.
  assert.deepEqual(await missing(id), ['furniture: strange'])
  // Not every mod calls its blocks after itself.
  writeFileSync(
    join(dir, 'chairs.jar'),
    fabricMod('chairs', {}, { 'assets/furniture/blockstates/oak_chair.json': '{}' }),
  )
  assert.deepEqual(await missing(id), [])
  const players = join(bring(id, 'Travels'), 'playerdata')
  mkdirSync(players)
  const backpack = nbt.compound([
    ['id', nbt.string('packs:backpack')],
    ['count', { type: nbt.TAG.INT, value: 1 }],
  ])
  // It has an id but no count, so it is no item. Other things in player files have ids as well,
  // and “heroes” must not appear in the result.
  const strength = nbt.compound([['id', nbt.string('heroes:strength')]])
  const carried = nbt.compound([['Inventory', nbt.list(nbt.TAG.COMPOUND, [backpack, strength])]])
  writeFileSync(join(players, 'a.dat'), gzipSync(nbt.write({ root: carried })))
  assert.deepEqual(await missing(id), ['packs: strange'])
})

test('a world is searched again once all of it has arrived, and after it was away', async () => {
  const { id } = emptyInstance()
  const later = Date.now() + 3_600_000
  const mill = bring(id, 'Mill')
  await play(id, ['Home'])
  // At this point the world has been looked at and found to need nothing. That result must not
  // stand once more of it arrives.
  assert.deepEqual(await missing(id), [])
  // The region gets a time an hour ahead, so it is newer than the search that has just been made.
  build(mill, 'furniture:oak_chair')
  assert.deepEqual(await missing(id), ['furniture: strange'])
  rmSync(mill, { recursive: true })
  // A different Home now lies in the place of the one that was played here, with the same path but
  // a later save.
  build(bring(id, 'Home', level(later, 'minecraft')), 'trains:rail')
  assert.deepEqual(await missing(id), ['trains: strange'])
  // A game that doesn't open the world leaves the result of the search as it was.
  await play(id, [])
  assert.deepEqual(await missing(id), ['trains: strange'])
})

test('an old world that is copied over a new one of the same name needs its own mods', async () => {
  const { id } = emptyInstance()
  // Newer versions keep the seed elsewhere, and only the play time tells.
  for (const seeds of [[1n, 2n], []]) {
    rmSync(pathOf(id, 'New World'), { recursive: true, force: true })
    // 9,000 ticks are seven and a half minutes of play, and the old world below has 900,000, which
    // is twelve and a half hours.
    const fresh = level(Date.now() + LATER_MS, 'minecraft', 9000, seeds[0])
    await play(id, [], () => bring(id, 'New World', fresh))
    assert.deepEqual(await missing(id), [])
    // The save dates from long ago and the region from an hour ago, both before the game. Times
    // therefore don't reveal the exchange, and the seed or the play time must.
    build(bring(id, 'New World', level(1000, 'minecraft', 900_000, seeds[1])), 'furniture:oak_chair', -1)
    assert.deepEqual(await missing(id), ['furniture: strange'])
  }
})

test('a world needs a mod that it has had for minutes only if something of that is there', async () => {
  const { id, dir } = emptyInstance()
  const startedAt = Date.now()
  await playHomeUntil(id, 600)
  add(dir, 'dragons')
  // The world has had dragons for 605 - 600 = 5 minutes, which is too short to assume that
  // something of them was left there.
  await playHomeUntil(id, 605)
  rmSync(join(dir, 'dragons-1.jar'))
  assert.deepEqual(await missing(id), [])
  add(dir, 'dragons')
  await playHomeUntil(id, 610)
  mkdirSync(join(pathOf(id, 'Home'), 'region'))
  writeFileSync(join(pathOf(id, 'Home'), 'region', 'r.0.0.mca'), region('dragons:egg'))
  const inGame = await modsInGame(id)
  const game = { folder: instances.gamePath(id), startedAt, versionId: '1.20.4' }
  // This time the search finds a dragon egg, and such a find makes the mod needed however short
  // the play with it was.
  await noteSeenMods({ ...game, mods: contentOf(inGame), otherMods: otherMods(inGame) })
  rmSync(join(dir, 'dragons-1.jar'))
  assert.deepEqual(await missing(id), ['dragons: gone'])
})

test('a world that no longer tells how long it was played needs what it has had since', async () => {
  const { id, dir } = emptyInstance()
  await playHomeUntil(id, 600)
  add(dir, 'dragons')
  // This save has no play time, so the time with dragons can't be measured. In doubt the mod
  // counts as needed.
  await play(id, ['Home'])
  rmSync(join(dir, 'dragons-1.jar'))
  assert.deepEqual(await missing(id), ['dragons: gone'])
})

test('nobody is warned of a mod that is off or removed if nothing of it is in the world', async t => {
  const { id, dir } = emptyInstance()
  for (const name of ['boats', 'carts', 'dragons', 'tool-belt']) add(dir, name)
  // The mod changes a dimension of the game itself, and no entry in the world would bear its name.
  // Finding nothing of it thus proves nothing.
  const higher = { 'data/minecraft/dimension_type/overworld.json': '{}' }
  writeFileSync(
    join(dir, 'sky-1.jar'),
    fabricMod('sky', {}, { ...higher, 'assets/sky/blockstates/a.json': '' }),
  )
  await playHomeUntil(id, 600)
  cpSync(pathOf(id, 'Home'), pathOf(id, 'Damaged'), { recursive: true })
  // In the second world the compressed bytes of the chunk are overwritten with zeros while its
  // header stays. What can't be read may hold anything, so no need may be dropped there.
  for (const [world, chunk] of [
    ['Home', region('dragons:egg')],
    ['Damaged', region('dragons:egg').fill(0, 2 * 4096 + 5)],
  ] as const) {
    mkdirSync(join(pathOf(id, world), 'region'))
    writeFileSync(join(pathOf(id, world), 'region', 'r.0.0.mca'), chunk)
  }
  // A mod's own pockets needn't have a name like its things.
  mkdirSync(join(pathOf(id, 'Home'), 'playerdata'))
  // The names in the save are “Toolbelt” and “ToolBelt”, while the mod's id is “tool-belt”.
  // Capitals and hyphens must not matter in the comparison.
  const belt = nbt.compound([['ToolBelt', nbt.compound()]])
  const player = gzipSync(nbt.write({ root: nbt.compound([['Toolbelt', belt]]) }))
  writeFileSync(join(pathOf(id, 'Home'), 'playerdata', 'a.dat'), player)
  for (const name of ['boats', 'sky', 'tool-belt']) await mods.remove(id, `${name}-1.jar`)
  for (const name of ['carts', 'dragons']) await mods.setEnabled(id, `${name}-1.jar`, false)
  // Until then, a part of the worlds could still be missing.
  const tomorrow = Date.now() + 24 * 3_600_000
  const clock = t.mock.method(Date, 'now', () => tomorrow)
  await forgetUnusedMods(id, worldsIn(instances.gamePath(id)), { longestMs: 1000 })
  // The clock goes back before the next games, whose saves take their times from it.
  clock.mock.restore()
  const inGame = await modsInGame(id)
  // The result is per world here, unlike in missing(), because the two worlds must come to
  // different answers.
  const missed = async (world: string) =>
    (await missingIn(pathOf(id, world), inGame)).map(({ name }) => name).sort()
  assert.deepEqual(await missed('Home'), ['dragons', 'sky', 'tool-belt'], 'what sky adds has no name')
  assert.deepEqual(await missed('Damaged'), ['boats', 'carts', 'dragons', 'sky', 'tool-belt'])

  for (const name of ['boats', 'carts']) add(dir, name)
  // An hour of play with boats and carts, from minute 600 to 660, makes both needed again,
  // although the search had cleared them before.
  await playHomeUntil(id, 660)
  for (const name of ['boats', 'carts']) rmSync(join(dir, `${name}-1.jar`))
  assert.deepEqual(
    await missed('Home'),
    ['boats', 'carts', 'dragons', 'sky', 'tool-belt'],
    'they may have been used since',
  )
})

test('the list of a stranger’s world names no file outside the mods folder', () => {
  const { id } = emptyInstance()
  const home = bring(id, 'Home')
  // The path would lead out of the mods folder. Just its last part may come back from the list.
  const boats = { id: 'boats', name: 'Boats', version: '1', file: '../../../boats.jar' }
  noteMods(home, { gameVersion: '26.2', mods: [boats], savedAt: 0 })
  assert.deepEqual(
    modsOf(home)?.mods.map(({ file }) => file),
    ['boats.jar'],
  )
})
