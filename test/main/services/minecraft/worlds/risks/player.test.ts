/*
 * Plays a world named Tower under changing owners and checks when the launch is refused with
 * E_WORLDS. The level file says who had the world open last, while the player's own file in
 * playerdata shows that they have been in it before. Each step builds on the state that the
 * earlier launches left behind, so their order matters.
 */
import assert from 'node:assert/strict'
import { mkdirSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { gzipSync } from 'node:zlib'
import * as instances from '#app/main/services/instances.js'
import * as nbt from '#app/main/util/nbt.js'
import { ANNA, playBriefly, preparePlay, saveLevel } from '../../play.js'

await preparePlay()

test('the player is asked before they go on as another one, and lose their own things', async () => {
  const { id } = instances.create({ name: 'Two players', version: '1.21.11' })
  const tower = join(instances.gamePath(id), 'saves', 'Tower')
  mkdirSync(join(tower, 'playerdata'), { recursive: true })
  const save = (player: string) => {
    const parts = player.replaceAll('-', '').match(/.{8}/g) ?? []
    // A UUID is stored as four signed 32-bit numbers. Int32Array wraps what is too large, so eight
    // times f, parsed as 4294967295, becomes -1.
    const value = Int32Array.from(parts, part => Number.parseInt(part, 16))
    saveLevel(tower, { Player: nbt.compound([['UUID', { type: nbt.TAG.INT_ARRAY, value }]]) })
  }
  const play = (inGame?: () => void) => playBriefly({ instanceId: id }, inGame)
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
  // utimesSync takes seconds, not milliseconds. An hour ahead makes the file newer than the last
  // launch.
  const later = Date.now() / 1000 + 3600
  utimesSync(own, later, later)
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
