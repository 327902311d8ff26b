/*
 * Checks that a launch is refused when worlds would get an older version of a mod than in the last
 * game, or none. `modded` returns an instance whose `play` first asks `refuseMissingMods` and then
 * notes the mods for the next round, so each `play` is compared with the one before. The tests add
 * or replace jars between these calls.
 */
import assert from 'node:assert/strict'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import * as accounts from '#app/main/services/accounts/index.js'
import { noteLastGame } from '#app/main/services/instance-recovery.js'
import * as instances from '#app/main/services/instances.js'
import { neededMods } from '#app/main/services/minecraft/launch/last-mods.js'
import { refuseMissingMods } from '#app/main/services/minecraft/launch/refusals.js'
import { jar } from '../../../../world/jar.js'
import { fabricMod, startLibrary } from '../../mods/mods-folder.js'

const { emptyInstance } = startLibrary()
accounts.init()

/** An instance with a world, and with these versions of mods that add something to it. */
function modded() {
  const { id, dir } = emptyInstance()
  const world = join(instances.gamePath(id), 'saves', 'Home')
  mkdirSync(world, { recursive: true })
  writeFileSync(join(world, 'level.dat'), 'Home')
  return {
    dir,
    // The version is part of the file name, so two versions of a mod can lie side by side.
    add(mod: string, version: string, depends = {}) {
      const content = { [`assets/${mod}/blockstates/part.json`]: '{}' }
      writeFileSync(join(dir, `${mod}-${version}.jar`), fabricMod(mod, { version, depends }, content))
    },
    async play() {
      // This throws before anything is noted, so a refused game doesn't become the last one.
      await refuseMissingMods(id, {})
      noteLastGame({
        instance: instances.requireInstance(id),
        sharedFolder: null,
        modsFolder: instances.modsPath(id),
        mods: await neededMods(id),
        hadWorlds: true,
        risks: {},
      })
    },
  }
}

test('no world loses a newer mod unasked because the loader takes an older version for another one', async () => {
  const { add, play } = modded()
  add('boats', '6.0.0')
  await play()
  add('boats', '0.5.1')
  // Sails takes any version from 0.5 on, so 6.0.0 still fits and the older jar does no harm.
  add('sails', '1', { boats: '>=0.5' })
  await play()
  // Oars accepts only 0.5.x, which forces 0.5.1 although the last game had 6.0.0.
  add('oars', '1', { boats: '0.5.x' })
  await assert.rejects(play, { message: /too new for others.*: boats 6\.0\.0\. Switch off oars / })

  const next = modded()
  next.add('boats', '6.0.0')
  next.add('boats', '0.5.1')
  next.add('oars', '1', { boats: '0.5.x' })
  await next.play()
  // The newer one has never been in a game.
  await next.play()
})

test('a jar that is no mod any more isn’t taken for the one that worlds need', async () => {
  const { dir, add, play } = modded()
  add('boats', '2')
  await play()
  // The player has packed the folder, not what is in it.
  writeFileSync(join(dir, 'boats-2.jar'), jar({ 'boats/fabric.mod.json': '{"id":"boats"}' }))
  await assert.rejects(play, { message: /are gone or were never in .*: boats\./ })
})
