/*
 * Checks which release of a mod is on after an installation, a change of the game's version or a
 * switch by the player. Tests write small mod files into an instance's folder, call the mods
 * service and read the folder again, where the ending `.jar` means on and `.jar.disabled` means
 * off. Steps within a loop build on the folder that the step before has left.
 */
import assert from 'node:assert/strict'
import fs, { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import * as instances from '#app/main/services/instances.js'
import * as mods from '#app/main/services/mods/index.js'
import { replace } from '../../../replace.js'
import { fabricMod, startLibrary } from './mods-folder.js'

const { emptyInstance } = startLibrary()

/** Adds a mod in several releases, each for other versions of the game. */
function addReleases(dir: string, id: string, games: Record<string, string>, files = {}): void {
  // Each key is a release and its value the game versions it accepts, so `{ 1: '1.21.11' }` for
  // `oars` writes `oars-1.jar`.
  for (const [version, minecraft] of Object.entries(games)) {
    writeFileSync(
      join(dir, `${id}-${version}.jar`),
      fabricMod(id, { version, depends: { minecraft } }, files),
    )
  }
}

/**
 * Reads the old version before the update overwrites it, since `fitToGame` needs to know where the
 * instance comes from.
 */
async function changeVersion(id: string, version: string): Promise<void> {
  const before = instances.requireInstance(id).version
  instances.update(id, { version })
  await mods.fitToGame(id, before)
}

/** The files of mods that are on. */
function modsOn(dir: string): string[] {
  return readdirSync(dir).filter(name => name.endsWith('.jar'))
}

test('a new version replaces what can’t run in this game, and the player decides about the rest', async () => {
  const { id, dir } = emptyInstance()
  instances.update(id, { version: '1.21.11' })
  const everyGame = ['1.21', '1.21.1', '1.21.2', '1.21.3', '1.21.4', '1.21.5', '1.21.11']
  // `own` is what the new release accepts, `other` what the one already there accepts, and the
  // game is 1.21.11. Only `gone` is switched off: its old release can't run and its new one can.
  // In `useless` the new release can't run either, so the old one stays.
  const cases: [name: string, own: unknown, other: unknown][] = [
    ['gone', '1.21.11', '1.21.4'],
    ['asked', '>=1.21.11', '>=1.21'],
    ['listed', '1.21.11', everyGame],
    ['useless', '1.20', '1.21.4'],
    ['worlds', '1.21.11', '1.21.4'],
    ['library', '1.21.11', '>=1.21'],
  ]
  for (const [name, own, other] of cases) {
    writeFileSync(
      join(dir, `${name}-new.jar`),
      fabricMod(name, { version: '2', depends: { minecraft: own } }),
    )
    writeFileSync(join(dir, `${name}.jar`), fabricMod(name, { depends: { minecraft: other } }))
  }
  const newer = { version: '3', depends: { minecraft: '1.21.4' } }
  // Overwrites the file from the loop with release 3, which has a block state. It can't run in
  // 1.21.11, yet it stays on and is reported as `worlds3`.
  writeFileSync(join(dir, 'worlds.jar'), fabricMod('worlds', newer, { 'assets/a/blockstates/lamp.json': '' }))
  const installed = cases.map(([name]) => `${name}-new.jar`)
  const replace = async () => {
    // The last argument leaves out `library-new.jar`, and so `library1` appears in neither list
    // although its old release stays on.
    const { switchedOff, stillOn } = await mods.replaceOthers(id, installed, installed.slice(0, -1))
    return [switchedOff, stillOn].map(list => list.map(({ displayName, version }) => displayName + version))
  }
  // Shares the folder but plays 1.21.4, where `gone.jar` can run, so nothing may be switched off
  // until the override is cleared.
  const sharer = instances.create({ name: 'Old', version: '1.21.4' })
  instances.update(sharer.id, { gameDirOverride: instances.gamePath(id) })
  assert.deepEqual(await replace(), [[], []], 'the other instance needs them')
  instances.update(sharer.id, { gameDirOverride: '' })
  assert.deepEqual(await replace(), [['gone1'], ['asked1', 'listed1', 'useless1', 'worlds3']])
  const off = () => readdirSync(dir).filter(name => name.endsWith('.disabled'))
  assert.deepEqual(off(), ['gone.jar.disabled'])

  // In 1.20 neither release of `gone` can run, so the files stay as the step to 1.21.4 left them.
  for (const [version, expected] of [
    ['1.21.4', 'gone-new.jar.disabled'],
    ['1.20', 'gone-new.jar.disabled'],
    ['1.21.11', 'gone.jar.disabled'],
  ] as const) {
    await changeVersion(id, version)
    assert.deepEqual(off(), [expected], 'who returns to an earlier version of the game has its mods')
  }
})

test('worlds get an older version of a mod only on the way back to an earlier version of the game', async () => {
  const { id, dir } = emptyInstance()
  const lamp = { 'assets/lamps/blockstates/lamp.json': '' }
  const strict = { version: '2', depends: { minecraft: '1.21.11' } }
  writeFileSync(join(dir, 'lamps-2.jar'), fabricMod('lamps', strict, lamp))
  writeFileSync(
    join(dir, 'lamps-1.jar.disabled'),
    fabricMod('lamps', { depends: { minecraft: '>=1.20' } }, lamp),
  )
  // Both steps count as coming from 1.21.11. `lamps-1` could run in 26.2 too, but that is a later
  // version, so `lamps-2` stays on; 1.21.4 is earlier, and the swap happens.
  for (const [version, on] of [
    ['26.2', 'lamps-2.jar'],
    ['1.21.4', 'lamps-1.jar'],
  ] as const) {
    instances.update(id, { version })
    await mods.fitToGame(id, '1.21.11')
    assert.deepEqual(modsOn(dir), [on])
  }
})

test('a newer release that the player has given up stays off, whatever they switch or try', async t => {
  const { id, dir } = emptyInstance()
  addReleases(dir, 'oars', { 1: '1.21.11', 2: '1.21.11', 3: '26.2' })
  instances.update(id, { version: '1.21.11' })
  for (const name of ['oars-2.jar', 'oars-3.jar']) await mods.setEnabled(id, name, false)
  // Keeps the real function for the replacement to call, which would otherwise call itself.
  const { statSync } = fs
  // That was yesterday.
  replace(t, fs, 'statSync', (path: string, options?: fs.StatSyncOptions) => {
    const status = statSync(path, options)
    return /oars-[23]/.test(path) ? Object.assign(status ?? {}, { ctimeMs: 0 }) : status
  })
  // In 26.2 only release 3 can run, so it comes on although it was switched off. Back in 1.21.11
  // releases 1 and 2 both fit, and the older one wins because the player gave up the newer.
  for (const [version, expected] of [
    ['26.2', 'oars-3.jar'],
    ['1.21.11', 'oars-1.jar'],
  ] as const) {
    await changeVersion(id, version)
    assert.deepEqual(modsOn(dir), [expected])
  }
  for (const enabled of [true, false, true]) await mods.setEnabledBulk(id, enabled)
  assert.deepEqual(modsOn(dir), ['oars-1.jar'])
})

test('a newer release that can’t run in an old version of the game is back after it', async () => {
  const { id, dir } = emptyInstance()
  addReleases(dir, 'farm', { 1: '>=1.20', 2: '>=26.1' }, { 'assets/farm/blockstates/crop.json': '' })
  await mods.setEnabled(id, 'farm-1.jar', false)
  instances.update(id, { version: '26.2' })
  // `farm-1` could run in 26.2 as well, but `farm-2` was switched off by the change of version and
  // not by the player, so it returns.
  for (const [version, on] of [
    ['1.21.11', 'farm-1.jar'],
    ['26.2', 'farm-2.jar'],
  ] as const) {
    await changeVersion(id, version)
    assert.deepEqual(modsOn(dir), [on])
  }
})

test('of a mod that is there for several versions of the game, worlds only need the release that can run', async () => {
  const { id, dir } = emptyInstance()
  addReleases(dir, 'boats', { 2: '1.21.11', 3: '26.3' }, { 'assets/boats/blockstates/boat.json': '' })
  const { mods: listed } = await mods.list(id)
  // `releasesForOthers` gives the releases to leave out. In 1.20 neither can run, and both are
  // kept.
  const releasesFor = async (game: string) => {
    const others = await mods.releasesForOthers(game, listed)
    return listed.filter(mod => !others.has(mod)).map(({ version }) => version)
  }
  assert.deepEqual(
    [await releasesFor('1.21.11'), await releasesFor('26.3'), await releasesFor('1.20')],
    [['2'], ['3'], ['2', '3']],
  )
  instances.update(id, { version: '26.3' })
  const switchAll = async (enabled: boolean) => {
    await mods.setEnabledBulk(id, enabled)
    return readdirSync(dir).sort()
  }
  // Switching off takes both releases, while switching on brings back only the one for 26.3.
  assert.deepEqual(await switchAll(false), ['boats-2.jar.disabled', 'boats-3.jar.disabled'])
  assert.deepEqual(await switchAll(true), ['boats-2.jar.disabled', 'boats-3.jar'])
})
