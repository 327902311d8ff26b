import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { gzipSync } from 'node:zlib'
import { nameOfWorld, savedAt } from '#app/main/services/world-data.js'
import * as nbt from '#app/main/util/nbt.js'
import { remove } from '../../remove.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-worlds-'))
after(() => remove(folder))

/** A world that was saved long ago. */
function save(name: string, members: [string, nbt.NbtTag][], minute = 0): string {
  const world = join(folder, name)
  const file = join(world, 'level.dat')
  mkdirSync(world, { recursive: true })
  const root = nbt.compound([['Data', nbt.compound(members)]])
  writeFileSync(file, gzipSync(nbt.write({ root })))
  utimesSync(file, minute * 60, minute * 60)
  return world
}

test('a world has the name that the game shows, and its folder only if that is another one', () => {
  const cases: [folder: string, name: string, expected: string][] = [
    ['New World', 'Castle', '“Castle” (folder “New World”)'],
    ['Home', 'Home', '“Home”'],
    ['Colours', '§cColours§r', '“Colours”'],
    ['Empty', '', '“Empty”'],
  ]
  for (const [folder, name, expected] of cases)
    assert.equal(nameOfWorld(save(folder, [['LevelName', nbt.string(name)]])), expected)
  assert.equal(nameOfWorld(join(folder, 'Gone')), '“Gone”')
})

test('what is known about a world is that of its last game', () => {
  const at = (value: bigint): [string, nbt.NbtTag][] => [['LastPlayed', { type: nbt.TAG.LONG, value }]]
  assert.equal(savedAt(save('Played', at(5n), 1)), 5)
  assert.equal(savedAt(save('Played', at(6n), 2)), 6)
})
