/*
 * Checks that a launch is refused with E_AWAY when the game folder or its worlds have vanished
 * since the last game, as with a drive that isn't connected. Each case first plays normally, so
 * that there is something to miss, and then empties, renames or swaps folders.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import * as instances from '#app/main/services/instances.js'
import * as launch from '#app/main/services/minecraft/launch/launch.js'
import { paths } from '#app/main/services/paths.js'
import { playBriefly, preparePlay } from '../../play.js'

const { root } = await preparePlay()

test('the player is asked before an instance opens without any of the files that it had', async () => {
  const { id } = instances.create({ name: 'Not mounted', version: '1.16.5' })
  const chosen = join(root, 'other drive')
  mkdirSync(chosen)
  for (const folder of [paths.instance(id), chosen]) {
    // The override is set only in the second round, so the same steps check the default folder and
    // then a chosen one.
    if (folder === chosen) instances.update(id, { gameDirOverride: chosen })
    await playBriefly({ instanceId: id })
    rmSync(folder, { recursive: true })
    mkdirSync(folder)
    await assert.rejects(launch.launch({ instanceId: id }), {
      code: 'E_AWAY',
      message: new RegExp(`empty now: .*${basename(folder)}\\.`),
    })
    await playBriefly({ instanceId: id, risksWorlds: true })
    await playBriefly({ instanceId: id })
  }
})

test('the player is asked before a folder opens without the worlds that were there, unless they have deleted them', async t => {
  const { id } = instances.create({ name: 'Away', version: '1.16.5' })
  const play = () => playBriefly({ instanceId: id })
  const saves = join(instances.gamePath(id), 'saves')
  const level = join(saves, 'Home', 'level.dat')
  mkdirSync(join(saves, 'Home'), { recursive: true })
  writeFileSync(level, '')
  await play()

  renameSync(saves, `${saves} on another drive`)
  mkdirSync(saves)
  await assert.rejects(play(), { code: 'E_AWAY', message: /there were worlds in .*Now there are none/ })
  // The empty folder has to go first, because the worlds return under its name.
  rmSync(saves, { recursive: true })
  renameSync(`${saves} on another drive`, saves)

  t.after(() => instances.shareFolder(''))
  // A new shared folder hides the worlds without touching them, hence the different message.
  instances.shareFolder(mkdtempSync(join(root, 'one for all ')))
  await assert.rejects(play(), { code: 'E_AWAY', message: /all still in .*away/ })
  instances.shareFolder('')

  // Home itself stays, but without its level.dat it no longer counts as a world that is missing.
  rmSync(level)
  await play()
})
