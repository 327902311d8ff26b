/*
 * Launches instances in versions or with mods that don't suit their worlds, and checks which
 * launches are refused with E_WORLDS and which worlds the question names. The tests write level
 * files and notes about mods, then alternate between refused launches, launches with consent
 * (risksWorlds) and launches without it. Consent is remembered between launches, so the steps
 * within a test can't be reordered. Where its duration matters, the clock is mocked and moved on.
 */
import assert from 'node:assert/strict'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import * as instances from '#app/main/services/instances.js'
import * as launch from '#app/main/services/minecraft/launch/launch.js'
import { noteMods } from '#app/main/services/minecraft/worlds/mod-list.js'
import * as mods from '#app/main/services/mods/index.js'
import { paths } from '#app/main/services/paths.js'
import * as nbt from '#app/main/util/nbt.js'
import type { LaunchRequest } from '#app/shared/records/launch.js'
import { boatsOf, playBriefly, preparePlay, savedIn, saveLevel } from '../../play.js'

const { world, events } = await preparePlay()

test('the player is asked before a new version of the game can’t read what is in the chests of mods', async t => {
  const { id } = instances.create({ name: 'Storage', version: '1.21.11' })
  const save = (name: string, pack: string) => {
    const enabled = nbt.list(nbt.TAG.STRING, ['vanilla', pack].map(nbt.string))
    const world = join(instances.gamePath(id), 'saves', name)
    saveLevel(world, { DataPacks: nbt.compound([['Enabled', enabled]]), ...savedIn('1.20.4') })
  }
  writeFileSync(join(instances.modsPath(id), 'boats.jar'), boatsOf('2'))
  save('Plain', 'file/quests.zip')
  await playBriefly({ instanceId: id })
  save('Factory', 'fabric')
  await playBriefly({ instanceId: id })
  const boats = { id: 'boats', name: 'Boats', version: '2', file: 'boats.jar' }
  const factory = join(instances.gamePath(id), 'saves', 'Factory')
  // This mod is in no mods folder here, so the question stays even after boats.jar is switched on
  // again.
  const never = { id: 'trains', name: 'Trains', version: '1', file: 'trains.jar' }
  noteMods(factory, { gameVersion: '1.20.4', mods: [boats, never], savedAt: 1 })
  const question = { code: 'E_WORLDS', message: /If you open “Factory” in 1\.21\.11, chests and backpacks/ }
  await mods.setEnabled(id, 'boats.jar', false)
  await assert.rejects(launch.launch({ instanceId: id }), question)
  await playBriefly({ instanceId: id, risksWorlds: true })
  await mods.setEnabled(id, 'boats.jar.disabled', true)
  await assert.rejects(launch.launch({ instanceId: id }), question, 'it seems to be safe now')
  noteMods(factory, { gameVersion: '1.20.4', mods: [boats], savedAt: 1 })
  await playBriefly({ instanceId: id, risksWorlds: true })
  // The array is emptied in place, because new events arrive in the one that preparePlay returned.
  events.length = 0
  // Two hours on, the launch goes through unasked, but its events carry the same text as a
  // reminder.
  const later = Date.now() + 2 * 3_600_000
  t.mock.method(Date, 'now', () => later)
  await playBriefly({ instanceId: id })
  assert.match(JSON.stringify(events), /"reminder":"If you open “Factory” in 1\.21\.11/)
})

test('no worlds of newer versions or other loaders open without a question if that destroys them', async () => {
  const { id } = instances.create({ name: 'Way back', version: '1.8.9' })
  const save = (name: string, ...noted: [Record<string, nbt.NbtTag>, Record<string, nbt.NbtTag>?]) =>
    saveLevel(join(instances.gamePath(id), 'saves', name), ...noted)
  save('Old', { LevelName: nbt.string('Old') })
  await playBriefly({ instanceId: id })
  save('New', savedIn('26.2'))
  // The colon and the full stop around the name make sure that “Old” isn't listed as well.
  await assert.rejects(launch.launch({ instanceId: id }), { code: 'E_WORLDS', message: /: “New”\./ })
  // The consent of the first pass still covers the second, which gives none. It doesn't extend to
  // the world that is saved next.
  for (const risksWorlds of [true, false]) await playBriefly({ instanceId: id, risksWorlds })
  save('Newer', savedIn('26.2'))
  await assert.rejects(launch.launch({ instanceId: id }), { code: 'E_WORLDS', message: /“Newer”/ })
  for (const name of ['New', 'Newer'])
    rmSync(join(instances.gamePath(id), 'saves', name), { recursive: true })
  // This world opens in 1.8.9 and is refused in 1.6.4. “Old” has no BorderSize, so the question
  // must not name it there.
  save('Old, with a border', { BorderSize: nbt.string('wide') })
  await playBriefly({ instanceId: id })
  instances.update(id, { version: '1.6.4' })
  await assert.rejects(launch.launch({ instanceId: id }), {
    code: 'E_WORLDS',
    message: /: “Old, with a border”\./,
  })
  instances.update(id, { version: '1.16.5' })
  await playBriefly({ instanceId: id })
  // The fml tag is enough for the question, even as a compound without entries. Once the level is
  // saved without it, the world opens.
  save('Forged', {}, { fml: nbt.compound() })
  await assert.rejects(launch.launch({ instanceId: id }), {
    code: 'E_WORLDS',
    message: /Forge .* “Forged”/,
  })
  save('Forged', {})
  await playBriefly({ instanceId: id })
})

test('the player is asked before worlds from another computer open in a version that nobody has chosen for them', async t => {
  const { id } = instances.create({ name: 'New computer', version: '1.21.11' })
  mkdirSync(join(instances.gamePath(id), 'saves', 'Home'))
  writeFileSync(join(instances.gamePath(id), 'saves', 'Home', 'level.dat'), '')
  const note = { instance: { id, version: '1.16.5', created: 1 } }
  // The 1.16.5 in the question comes from this note, as the instance itself is set to 1.21.11.
  writeFileSync(join(paths.instance(id), 'last-game.json'), JSON.stringify(note))
  const play = (request: LaunchRequest = {}) => playBriefly({ instanceId: id, ...request })
  await assert.rejects(play(), { code: 'E_WORLDS', message: /Choose 1\.16\.5 for “Home”/ })
  instances.update(id, { version: '1.16.5' })
  await play()
  // After a game in the suggested version, going up to 1.21.11 raises no question any more.
  instances.update(id, { version: '1.21.11' })
  await play()

  // The instances begin to share a folder.
  const { id: first } = instances.create({ name: 'First', version: '1.16.5' })
  const castle = join(instances.gamePath(first), 'saves', 'Castle')
  saveLevel(castle, savedIn('1.16.5'))
  instances.update(id, { gameDirOverride: instances.gamePath(first) })
  const question = { code: 'E_WORLDS', message: /Choose 1\.16\.5 for “Castle”/ }
  await assert.rejects(play(), question)
  await play({ risksWorlds: true })
  await play()
  // The consent from above still held for the next launch, but it doesn't hold for one a day
  // later.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 24 * 3_600_000 })
  await assert.rejects(play(), question, 'it was a server evening')
  await play({ risksWorlds: true })
  writeFileSync(join(castle, 'level.dat'), '')
  // Date.now() returns the mocked time here, so this is one more day after the previous jump.
  t.mock.timers.setTime(Date.now() + 24 * 3_600_000)
  await play()
})

test('the player is asked once in an evening what an old version costs the worlds of a newer one in the same folder', async t => {
  world.route('https://meta.fabricmc.net/v2/versions/loader/1.8.9', { body: [] })
  const { id: current } = instances.create({ name: 'Current', version: '1.21.11' })
  const { id: old } = instances.create({ name: 'Fights', version: '1.8.9' })
  const gameDirOverride = instances.gamePath(current)
  instances.update(old, { gameDirOverride })
  const save = (name: string, version = '1.21.11', hours = 0n) => {
    // The game counts 20 ticks a second, which makes 72,000 an hour: 20 hours are stored as
    // 1,440,000.
    const time = { Time: { type: nbt.TAG.LONG, value: hours * 72_000n } }
    saveLevel(join(gameDirOverride, 'saves', name), { ...time, ...(version && savedIn(version)) })
  }
  const play = (instanceId: string, request: LaunchRequest = {}, inGame?: () => void) =>
    playBriefly({ instanceId, ...request }, inGame)
  save('Home')
  writeFileSync(join(gameDirOverride, 'mods', 'boats.jar'), boatsOf('1'))
  // The lookahead rejects a text that goes on to mention the player's mods. With the s flag, the
  // dot also crosses line breaks.
  await assert.rejects(play(old), { code: 'E_WORLDS', message: /“Home”(?!.* your mods)/s })
  save('Old', '')
  const boats = { id: 'boats', name: 'Boats', version: '1', file: 'boats.jar' }
  // This note gives a world a mod that it could lose, which adds the words about mods to the
  // question.
  noteMods(join(gameDirOverride, 'saves', 'Old'), { gameVersion: '1.21.11', mods: [boats], savedAt: 1 })
  await assert.rejects(play(old), { code: 'E_WORLDS', message: /“Home”.* without your mods/s })
  // Consent with risksForGood outlasts a game in the newer version and, further down, a whole day.
  // It covers neither “New”, which is saved after it, nor “Home” once that has 20 hours of play in
  // it.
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
