/*
 * Checks what the launcher reads from a world's level.dat: its name, the time of its last game,
 * traces of mods, the game version and the seed. Each test writes small worlds with save() and
 * passes their folders to the functions under test. A world holds just the members that its case
 * needs, so the cases also show what is concluded when the others are absent.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { gzipSync } from 'node:zlib'
import {
  isCopyOf,
  isForged,
  isPlain,
  nameOfWorld,
  savedAt,
  wasPlayedAfter,
} from '#app/main/services/world-data.js'
import * as nbt from '#app/main/util/nbt.js'
import { remove } from '../../remove.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-worlds-'))
after(() => remove(folder))

/** A world that was saved long ago. */
function save(name: string, members: [string, nbt.NbtTag][], minute = 0): string {
  const world = join(folder, name)
  const file = join(world, 'level.dat')
  mkdirSync(world, { recursive: true })
  // The file is laid out as the game does it: compressed with gzip, with everything inside a
  // compound called Data.
  const root = nbt.compound([['Data', nbt.compound(members)]])
  writeFileSync(file, gzipSync(nbt.write({ root })))
  // utimesSync counts in seconds, so minute 2 becomes 120. Setting the time by hand keeps two
  // quick saves of one world distinguishable, whatever the clock says.
  utimesSync(file, minute * 60, minute * 60)
  return world
}

test('a world has the name that the game shows, and its folder only if that is another one', () => {
  // Formatting codes are removed before the comparison, so “§cColours§r” equals its folder
  // “Colours”, which is then not repeated. An empty name gives way to that of the folder.
  const cases: [folder: string, name: string, expected: string][] = [
    ['New World', 'Castle', '“Castle” (folder “New World”)'],
    ['Home', 'Home', '“Home”'],
    ['Colours', '§cColours§r', '“Colours”'],
    ['Empty', '', '“Empty”'],
  ]
  for (const [folder, name, expected] of cases)
    assert.equal(nameOfWorld(save(folder, [['LevelName', nbt.string(name)]])), expected)
  // A folder that doesn't exist still gets a name and raises no error.
  assert.equal(nameOfWorld(join(folder, 'Gone')), '“Gone”')
})

test('what is known about a world is that of its last game', () => {
  const at = (value: bigint): [string, nbt.NbtTag][] => [['LastPlayed', { type: nbt.TAG.LONG, value }]]
  assert.equal(savedAt(save('Played', at(5n), 1)), 5)
  // The same folder is saved again with another time, so an answer remembered from the first save
  // would be wrong here.
  assert.equal(savedAt(save('Played', at(6n), 2)), 6)
})

test('a world tells whether mods were there, and whether a much newer version has saved it', () => {
  const packs = (...names: string[]): [string, nbt.NbtTag][] => [
    ['DataPacks', nbt.compound([['Enabled', nbt.list(nbt.TAG.STRING, names.map(nbt.string))]])],
  ]
  // Packs from files don't count as mods, while “fabric” does. An empty list proves nothing, so
  // that world isn't called plain.
  const cases: [folder: string, packs: string[], expected: boolean][] = [
    ['Map', ['vanilla', 'file/quests.zip'], true],
    ['Modded', ['vanilla', 'fabric'], false],
    ['Long ago', [], false],
  ]
  for (const [folder, names, expected] of cases)
    assert.equal(isPlain(save(folder, packs(...names))), expected)
  const openedBy = (...brands: string[]): [string, nbt.NbtTag][] => [
    ['ServerBrands', nbt.list(nbt.TAG.STRING, brands.map(nbt.string))],
  ]
  assert.equal(isForged(save('Neo', openedBy('vanilla', 'neoforge'))), true)
  // Once fabric is among the brands, an earlier neoforge no longer makes the world a forged one.
  assert.equal(isForged(save('Moved', openedBy('neoforge', 'fabric'))), false)
  const home = save('Newer', [['Version', nbt.compound([['Name', nbt.string('1.21.11')]])]])
  // The world was saved by 1.21.11. For 1.20.4 that is much newer, for 1.21.10 it is only a later
  // patch, 26.2 is newer itself, and the snapshot 25w14a has no number to compare.
  const releases = ['1.20.4', '1.21.10', '26.2', '25w14a']
  assert.deepEqual(
    releases.filter(release => wasPlayedAfter(release, home)),
    ['1.20.4'],
  )
})

test('a world with the name of another one is a copy of it only if it has the same landscape', () => {
  const world = (folder: string, members: [string, nbt.NbtTag][]) =>
    save(folder, [['LevelName', nbt.string('New World')], ...members])
  const long = (value: bigint): nbt.NbtTag => ({ type: nbt.TAG.LONG, value })
  const now = (seed: bigint): [string, nbt.NbtTag][] => [
    ['WorldGenSettings', nbt.compound([['seed', long(seed)]])],
  ]
  const home = world('New World', now(5n))
  // Only a seed that is known to differ rules out a copy: 6 against 5 does, under the newer or the
  // older key, but a world without a seed still passes.
  const cases: [members: [string, nbt.NbtTag][], expected: boolean][] = [
    [now(5n), true],
    [now(6n), false],
    [[['RandomSeed', long(6n)]], false],
    [[], true],
  ]
  for (const [index, [members, expected]] of cases.entries())
    assert.equal(isCopyOf(home, world(`New World (${index})`, members)), expected)
})
