/*
 * Walks one instance through months of launches on a mocked clock, to check how long an agreement
 * to risk its worlds holds. Each step builds on what earlier launches have noted, so the steps
 * can't be reordered or run alone. A launch that is tried here either rejects with E_WORLDS, or
 * starts and may bring a reminder in its 'starting' event.
 */
import assert from 'node:assert/strict'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import * as accounts from '#app/main/services/accounts/index.js'
import { upsertAccount } from '#app/main/services/accounts/store.js'
import { lastRisks } from '#app/main/services/instance-recovery.js'
import * as instances from '#app/main/services/instances.js'
import * as launch from '#app/main/services/minecraft/launch/launch.js'
import * as nbt from '#app/main/util/nbt.js'
import type { LaunchRequest } from '#app/shared/records/launch.js'
import { ANNA, boatsOf, playBriefly, preparePlay, saveLevel } from '../../play.js'

await preparePlay()

test('who has agreed on two days is only reminded, until something changes', async t => {
  const { id } = instances.create({ name: 'Server evening', version: '1.21.11' })
  const home = join(instances.gamePath(id), 'saves', 'Home')
  mkdirSync(home, { recursive: true })
  let reminder: string | undefined
  const stopListening = launch.on(event => {
    if (event.type === 'status' && event.state === 'starting') ({ reminder } = event)
  })
  t.after(stopListening)
  const play = async (request: LaunchRequest = {}, opensHome = false) => {
    // The reminder only comes with an event, so without this reset a launch that brings none would
    // return the text of the one before.
    reminder = undefined
    await playBriefly({ instanceId: id, ...request }, () => {
      if (opensHome) writeFileSync(join(home, 'level.dat'), '')
    })
    return reminder
  }
  const now = Date.now()
  // Hours count from the one real time in now, not from the sleep before: sleepFor(12) after
  // sleepFor(3) means twelve hours after the start, not fifteen.
  const sleepFor = (hours: number) => t.mock.method(Date, 'now', () => now + hours * 3_600_000)
  writeFileSync(join(instances.modsPath(id), 'boats.jar'), boatsOf('1'))
  await play({}, true)
  rmSync(join(instances.modsPath(id), 'boats.jar'))
  await assert.rejects(play(), { code: 'E_WORLDS' })
  await play({ risksWorlds: true })
  const noted = () => lastRisks(id).map(([part]) => part.split(' ')[1])
  assert.deepEqual(noted(), ['Home', '1.21.11'], 'nor does the next launcher ask on this evening')
  assert.match(String(await play()), /open “Home” now/)
  sleepFor(3)
  await assert.rejects(play(), { code: 'E_WORLDS', message: /Boats/ }, 'after lunch')
  sleepFor(12)
  await assert.rejects(play(), { code: 'E_WORLDS', message: /Boats.*again for two months/s }, 'on a server')
  await play({ risksWorlds: true })
  sleepFor(36)
  assert.match(String(await play()), /open “Home” now.*: Boats\./)
  assert.equal(await play(), undefined, 'once in an evening')
  const reminders: (string | undefined)[] = []
  // Day 20 may still bring a reminder, so slice(1) drops it. The seven days from 21 to 27 must
  // then bring exactly one.
  for (const day of [20, 21, 22, 23, 24, 25, 26, 27]) {
    sleepFor(day * 24)
    reminders.push(await play())
  }
  assert.equal(reminders.slice(1).filter(Boolean).length, 1, 'later once in a week')
  saveLevel(home, { Time: { type: nbt.TAG.LONG, value: 9000n } })
  sleepFor(70 * 24)
  const last = { code: 'E_WORLDS', message: /about this again/ }
  await assert.rejects(play(), last, 'it was only a test world')
  assert.equal(await play({ risksWorlds: true, risksForGood: true }), undefined)
  sleepFor(100 * 24)
  // Date.now() is still mocked, so each noted end has to lie beyond day 100, not beyond today.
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
  // The neighbour plays in the same folder through its override. Its game with the boats ends even
  // the agreement for good that the first instance had.
  await play({ instanceId: neighbour })
  rmSync(join(instances.modsPath(id), 'boats.jar'))
  await assert.rejects(play(), { code: 'E_WORLDS' }, 'their worlds have boats again')
})
