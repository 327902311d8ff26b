/*
 * Installs whole game versions from an imitated network into real folders and then disturbs them:
 * files are damaged, cut short or deleted, requests fail, installs are cancelled, replaced or
 * killed. The usual pattern is a first install, one disturbance and a second install, whose
 * summary, request count and files show what was repaired and what was left alone. Game files and
 * libraries are shared between instances, while each instance has its own natives folder with a
 * record, natives.json. The world is shared by all tests, so those that take it offline or change
 * settings or PATH put that back.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  existsSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { test } from 'node:test'
import * as instances from '#app/main/services/instances.js'
import * as java from '#app/main/services/java/index.js'
import * as jobs from '#app/main/services/jobs.js'
import { installFabric } from '#app/main/services/minecraft/install/fabric.js'
import {
  type InstallEvent,
  type InstallOptions,
  install,
  removeVersion,
} from '#app/main/services/minecraft/install/installer.js'
import { installVersion } from '#app/main/services/minecraft/install/installs.js'
import { isInstalled } from '#app/main/services/minecraft/install/verifier.js'
import { paths } from '#app/main/services/paths.js'
import * as settings from '#app/main/services/settings.js'
import type { InstallSummary } from '#app/shared/records/versions.js'
import { until } from '../../../../until.js'
import { nativeFile, startGameWorld } from '../game-world.js'

/**
 * The child process in the test of killed installs gets this through --import. A full address
 * doesn't depend on the folder in which the child starts.
 */
const NAMES = new URL('../../../../world/names.js', import.meta.url).href
const { world, restart } = await startGameWorld()

/**
 * A cancelled result has no summary, so this narrows the type for the checks that follow. Tests
 * that expect a rejection or a cancellation call install directly.
 */
async function installed(id: string, version: string, options?: InstallOptions): Promise<InstallSummary> {
  const result = await install(id, version, options)
  assert.ok(!result.cancelled)
  return result
}

/**
 * Slashes and sorting make the lists comparable between systems. Folders are listed too, which is
 * why “java” appears as an entry of its own.
 */
function nativesOf(id: string): string[] {
  const files = readdirSync(paths.instanceNatives(id), { recursive: true, encoding: 'utf8' })
  return files.map(name => name.replaceAll('\\', '/')).sort()
}

test('a version is installed once; the second time no request is sent and nothing is written', async () => {
  const { id } = restart({ versions: ['26.2'], assets: 300 })
  const events: InstallEvent[] = []
  const first = await installed(id, '26.2', { onProgress: event => events.push(event) })
  // Nothing was there before, so the number of downloads equals the number of files.
  assert.deepEqual([first.failed, first.downloaded, first.assetIndex], [[], first.files, '32'])
  // A Set keeps the order of first appearance: the many repeated events shrink to one for each
  // phase, and the order of the phases is still checked.
  assert.deepEqual(
    [...new Set(events.map(({ phase }) => phase))],
    ['plan', 'start', 'download', 'natives', 'assets-index', 'profile', 'done'],
  )
  // This version has its libraries in a subfolder “java”; 1.20.4, tested further down, has them
  // directly in the natives folder.
  assert.deepEqual(nativesOf(id), [
    'java',
    `java/${nativeFile('lwjgl-glfw')}`,
    `java/${nativeFile('lwjgl-openal')}`,
    `java/${nativeFile('lwjgl')}`,
    'natives.json',
  ])
  assert.equal(await isInstalled(id, '26.2'), true)

  const native = join(paths.instanceNatives(id), 'java', nativeFile('lwjgl'))
  const before = statSync(native).mtimeMs
  world.requests.length = 0
  const second = await installed(id, '26.2')
  assert.deepEqual([second.fetched, second.natives.extracted, world.requests.length], [0, 0, 0])
  assert.equal(second.reused, second.files)
  // The date would change even if the same bytes were written again.
  assert.equal(statSync(native).mtimeMs, before)
})

test('offline, a version starts with the list of assets that another version has left', async () => {
  const { id } = restart({ versions: ['1.20.4'], assets: 5 })
  await installed(id, '1.20.4')
  const list = join(paths.assets, 'indexes', '12.json')
  // The added space leaves the JSON valid but changes its size and digest, so the file no longer
  // matches what 1.20.4 asks for. Offline it must do all the same.
  writeFileSync(list, `${readFileSync(list, 'utf8')} `)
  world.setOnline(false)
  try {
    assert.deepEqual((await installed(id, '1.20.4')).failed, [])
  } finally {
    // In a finally block, because the tests that follow use the same world and would otherwise be
    // offline too.
    world.setOnline(true)
  }
})

test("a changed file is checked again even if its size and date are the same, and all others aren't", async () => {
  const { id } = restart({ versions: ['1.20.4'] })
  await installed(id, '1.20.4')
  const jar = join(paths.versions, '1.20.4/1.20.4.jar')
  const whole = readFileSync(jar)
  const { atime, mtime } = statSync(jar)
  writeFileSync(jar, Buffer.alloc(whole.length, 'x'))
  // With length and dates as before, a check of only those two would take the jar for whole.
  utimesSync(jar, atime, mtime)
  const { fetched, files, reused } = await installed(id, '1.20.4')
  // One file is fetched, and all files but one are reused, so suspicion of the jar doesn't spread
  // to the rest.
  assert.deepEqual([fetched, files - reused], [1, 1])
  assert.deepEqual(readFileSync(jar), whole)
})

test('a game that was installed with a mod loader can also start without it and offline', async () => {
  const { id } = restart({ versions: ['1.20.4'] })
  const { profile } = await installFabric(id, { gameVersion: '1.20.4' })
  await installed(id, profile)
  // The install of the profile has to have fetched everything that its parent version needs.
  world.requests.length = 0
  await installed(id, '1.20.4')
  assert.equal(world.requests.length, 0)
})

test('a new version replaces the native libraries, and a damaged one is restored', async () => {
  const { id } = restart({ versions: ['1.21.11', '1.20.4', '1.8.9'] })
  const library = join(paths.instanceNatives(id), nativeFile('lwjgl'))
  await installed(id, '1.8.9')
  // Without natives.json, which is the record and not a library.
  const oldNatives = nativesOf(id).length - 1
  // The player has started the game during a long download.
  instances.protectRunning(playing => playing === id)
  // Refused before the old libraries are cleared: the next install still finds and clears all of
  // them.
  await assert.rejects(install(id, '1.20.4'), /has been started meanwhile/)
  instances.protectRunning(() => false)
  const { natives } = await installed(id, '1.20.4')
  assert.deepEqual([natives.cleared, natives.extracted], [oldNatives, 3])
  assert.deepEqual(nativesOf(id), [
    ...['lwjgl-glfw', 'lwjgl-openal', 'lwjgl'].map(nativeFile),
    'natives.json',
  ])
  assert.match(readFileSync(library, 'utf8'), /3\.3\.2/)

  // A newer build of the library has files with the same names.
  await installed(id, '1.21.11')
  assert.match(readFileSync(library, 'utf8'), /3\.3\.3/)
  const whole = readFileSync(library, 'utf8')
  // One copy is empty, the other lacks its last nine characters. Neither may pass for the library
  // just because a file with that name exists.
  for (const left of ['', whole.slice(0, -9)]) {
    writeFileSync(library, left)
    await installed(id, '1.21.11')
    assert.equal(readFileSync(library, 'utf8'), whole)
  }
})

test('old versions find their assets by name', async () => {
  const { id } = restart({ versions: ['1.6.4', 'b1.7.3'] })
  const sound = 'minecraft/sounds/group1/sound1.ogg'
  // 1.6.4 reads its named copies from a folder that is shared, b1.7.3 from “resources” in the game
  // folder of the instance. Each place is filled separately, hence twelve copies both times.
  assert.equal((await installed(id, '1.6.4')).legacyAssets, 12)
  assert.match(readFileSync(join(paths.assets, 'virtual/legacy', sound), 'utf8'), /^sound 1 /)
  assert.equal((await installed(id, 'b1.7.3')).legacyAssets, 12)
  assert.match(readFileSync(join(instances.gamePath(id), 'resources', sound), 'utf8'), /^sound 1 /)
  // The copies are already there, so a second install makes none.
  assert.equal((await installed(id, 'b1.7.3')).legacyAssets, 0)
})

test('a repair replaces all damaged files, even unpacked and copied ones', async () => {
  const { id } = restart({ versions: ['1.6.4'] })
  await installed(id, '1.6.4')
  // One file of each kind: unpacked from a jar, copied under its name, and downloaded.
  const damaged = [
    join(paths.instanceNatives(id), nativeFile('lwjgl')),
    join(paths.assets, 'virtual/legacy/minecraft/sounds/group1/sound1.ogg'),
    join(paths.versions, '1.6.4/1.6.4.jar'),
  ]
  // In latin1 each byte becomes one character, so binary files can be compared as strings without
  // loss.
  const whole = damaged.map(file => readFileSync(file, 'latin1'))
  for (const file of damaged) writeFileSync(file, 'damaged')
  // Earlier launchers noted no digests.
  const record = join(paths.instanceNatives(id), 'natives.json')
  // Without digests the record can't tell what the unpacked library should be, so the repair has
  // to manage without it.
  writeFileSync(record, JSON.stringify({ ...JSON.parse(readFileSync(record, 'utf8')), digests: {} }))
  await installed(id, '1.6.4', { recheck: true })
  assert.deepEqual(
    damaged.map(file => readFileSync(file, 'latin1')),
    whole,
  )
})

test("a missing library is reported, and the version doesn't count as installed", async () => {
  const { id, game } = restart({ versions: ['1.20.4'] })
  const broken = [...game.files.addresses()].find(address => address.endsWith('part-2-1.1204.jar')) ?? ''
  const logging = [...game.files.addresses()].find(address => address.endsWith('client-1.12.xml')) ?? ''
  world.route(broken, { status: 404 })
  world.route(logging, { status: 404 })
  const { failed, optionalFailed } = await installed(id, '1.20.4')
  // The library counts as a failure, but the logging file only as an optional one. The install
  // itself ends normally, and the caller has to look at failed.
  assert.deepEqual([failed.map(({ dest }) => basename(dest)), optionalFailed], [['part-2-1.1204.jar'], 1])
  assert.equal(await isInstalled(id, '1.20.4'), false)

  world.route(broken, () => ({ body: game.files.get(broken) }))
  assert.deepEqual((await installed(id, '1.20.4')).failed, [])
  assert.equal(await isInstalled(id, '1.20.4'), true)
})

test('native libraries that were missing or damaged are unpacked by the next install', async () => {
  const { id, game } = restart({ versions: ['1.8.9'] })
  const end = process.platform === 'win32' ? 'natives-windows.jar' : 'natives-linux.jar'
  const address = [...game.files.addresses()].find(name => name.endsWith(end)) ?? ''
  world.route(address, { status: 404 })
  assert.equal((await installed(id, '1.8.9')).failed.length, 1)
  const some = nativesOf(id)
  world.route(address, () => ({ body: game.files.get(address) }))
  await installed(id, '1.8.9')
  const all = nativesOf(id)
  // The version is the same as before, so the install must not conclude from that alone that its
  // natives are complete.
  assert.ok(all.length > some.length)

  const name = basename(new URL(address).pathname)
  const found = readdirSync(paths.libraries, { recursive: true, encoding: 'utf8' })
  const library = join(paths.libraries, found.find(file => basename(file) === name) ?? '')
  // The size stays the same, and the installs below skip the checksums, so the damage comes to
  // light only when the jar is unpacked.
  writeFileSync(library, Buffer.alloc(statSync(library).size, 'x'))
  // A new instance has no natives yet, so the shared jar really has to be opened.
  const other = instances.create({ name: 'Other' }).id
  await assert.rejects(install(other, '1.8.9', { verifyChecksums: false }), /was damaged/)
  // The first attempt fails but doesn't block the next one, which gets by with a whole jar
  // although checksums are still off.
  await installed(other, '1.8.9', { verifyChecksums: false })
  assert.deepEqual(nativesOf(other), all)
})

test('if an antivirus deletes a new file, the player learns that, and the next install brings it back', async () => {
  const { id } = restart({ versions: ['1.20.4'] })
  // A function, since the folder is searched once before the deletion and again after the repair.
  const library = () =>
    readdirSync(paths.libraries, { recursive: true, encoding: 'utf8' }).find(name =>
      /part-2.*\.jar$/.test(name),
    )
  // This phase comes after the download, so the file disappears when it has already been written
  // and only a late look can notice the loss.
  const deletes = (event: InstallEvent) =>
    event.phase === 'assets-index' && rmSync(join(paths.libraries, library() ?? ''))
  await assert.rejects(install(id, '1.20.4', { onProgress: deletes }), /deleted part-2.*antivirus/)
  assert.equal(await isInstalled(id, '1.20.4'), false)
  await installed(id, '1.20.4')
  assert.ok(library())
})

test('a list of assets is downloaded again if it is damaged or was updated', async () => {
  const { id } = restart({ versions: ['1.20.4'] })
  await installed(id, '1.20.4')
  const index = join(paths.assets, 'indexes/12.json')
  const good = readFileSync(index, 'utf8')
  // Still valid JSON with one name changed, so parsing it reveals nothing; it has to be compared
  // with what the version expects.
  writeFileSync(index, good.replace('sound1.ogg', 'other.ogg'))
  await installed(id, '1.20.4')
  assert.equal(readFileSync(index, 'utf8'), good)
})

test("assets and native libraries can't be written outside their folders", async () => {
  const { id, game } = restart({ versions: ['1.6.4'] })
  const { url } = game.files.documentOf('1.6.4')
  const document = JSON.parse(String(game.files.get(url)))
  const index = JSON.parse(String(game.files.get(document.assetIndex.url)))
  const [object] = Object.values(index.objects)
  // The first entry has a good hash under a name that leads out of the folder, the second a good
  // name with a hash that does.
  const objects = { '../../../outside.ogg': object, 'bad.ogg': { hash: '../../../../outside', size: 3 } }
  const evil = game.files.add(
    'https://piston-meta.mojang.com/evil.json',
    Buffer.from(JSON.stringify({ virtual: true, objects })),
  )
  world.route(evil.url, { body: game.files.get(evil.url) })
  // Spreading evil gives the version the details of the new list, so the list itself is accepted
  // and only its entries are at issue.
  game.publish('1.6.4', { assetIndex: { id: 'evil', ...evil } })
  const { files, legacyAssets } = await installed(id, '1.6.4')
  assert.equal(legacyAssets, 0)
  // The bad entries are left out, and the rest of the version is installed nevertheless.
  assert.ok(files > 0)
  const everything = readdirSync(dirname(paths.assets), { recursive: true, encoding: 'utf8' })
  assert.deepEqual(
    everything.filter(name => name.includes('outside')),
    [],
  )
})

test("a cancelled install doesn't change the old version", async () => {
  const { id } = restart({ versions: ['1.20.4', '1.8.9'], assets: 200 })
  await installed(id, '1.8.9')
  const before = nativesOf(id)
  // All three phases come before the natives are exchanged, so the unpacked libraries of 1.8.9
  // must be unchanged afterwards.
  for (const phase of ['plan', 'start', 'download'] as const) {
    // A new one for each round, because an aborted signal stays aborted.
    const stop = new AbortController()
    const result = await install(id, '1.20.4', {
      signal: stop.signal,
      onProgress: event => event.phase === phase && stop.abort(),
    })
    assert.deepEqual(result, { cancelled: true, version: '1.20.4' })
  }
  assert.deepEqual([nativesOf(id), await isInstalled(id, '1.20.4')], [before, false])
  await installed(id, '1.20.4')
  assert.equal(await isInstalled(id, '1.20.4'), true)
})

test("an install follows the player's settings, and one for another version takes its place", async () => {
  const { id, game } = restart({ versions: ['1.20.4', '1.8.9'], assets: 20 })
  instances.create({ name: 'Other' })
  const addresses = [...game.files.addresses()]
  const sounds = addresses.filter(address => address.includes('resources.download'))
  // Each sound answers its first request with 503 and the next with its content, so an install
  // gets through only if it tries again.
  for (const sound of sounds) world.route(sound, [{ status: 503 }, { body: game.files.get(sound) }])
  settings.patch({ downloads: { retries: 0 } })
  const refused = 'the player wants no second attempt, and nobody waits for the other files'
  await assert.rejects(installVersion(id, '1.20.4'), /can’t be downloaded at the moment/, refused)
  // With the usual number of attempts back, a 503 no longer ends the install.
  settings.resetAll()
  await installVersion(id, '1.20.4')
  const jar = join(paths.versions, '1.20.4/1.20.4.jar')
  const whole = readFileSync(jar)
  // Zeros of the same length: the size is right, but the content isn't.
  writeFileSync(jar, Buffer.alloc(whole.length))
  await installVersion(id, '1.20.4')
  assert.deepEqual(readFileSync(jar), whole)

  const library = addresses.find(address => address.endsWith('part-2-1.189.jar')) ?? ''
  // The reply never ends, which keeps this install busy until something else stops it.
  world.route(library, { breaks: { how: 'stall' } })
  const replaced = installVersion(id, '1.8.9')
  // Without this wait, the steps below could come before the download has begun and would prove
  // nothing.
  await until(() => world.count(library) > 0)
  await assert.rejects(instances.remove(id), /being installed/)
  await installVersion(id, '1.20.4')
  // The replaced install resolves with a cancelled summary instead of rejecting, so its caller
  // needs no error handling for this.
  assert.equal((await replaced).summary.cancelled, true)
})

test('on a metered connection, games and Java are not downloaded if the player wants that, but start', {
  skip: process.platform !== 'linux' && 'plays the part of a Linux program',
}, async t => {
  const { id } = restart({ versions: ['1.20.4', '1.8.9'] })
  await installVersion(id, '1.20.4')
  const { PATH } = process.env
  const folder = dirname(paths.assets)
  writeFileSync(join(folder, 'busctl'), '#!/bin/sh\necho u 1\n', { mode: 0o755 })
  // The folder comes first in PATH, so this script is found before the system's own busctl.
  process.env.PATH = `${folder}:${PATH}`
  settings.patch({ downloads: { pauseOnMetered: true } })
  // The job would go on waiting for another connection. Cancelling it as soon as it says so ends
  // the wait, and the cancelled results below show that it got there.
  const giveUp = jobs.on(({ jobId, label }) => {
    if (label?.startsWith('Waiting for a connection')) jobs.cancelJob(String(jobId))
  })
  // Runs even if a check fails, so that no later test sees the changed PATH or settings.
  t.after(() => {
    giveUp()
    process.env.PATH = PATH
    settings.resetAll()
  })
  assert.equal((await installVersion(id, '1.8.9')).summary.cancelled, true)
  await assert.rejects(java.installAsJob(17), { code: 'E_CANCELLED' })
  // This version is complete, so there is nothing to wait for.
  assert.ok(!(await installVersion(id, '1.20.4')).summary.cancelled)
})

test('incomplete files are downloaded again, even without checksums', async () => {
  const { id } = restart({ versions: ['1.20.4'], assets: 400 })
  await installed(id, '1.20.4')
  const files = readdirSync(dirname(paths.assets), { recursive: true, encoding: 'utf8' })
  const asset = files.find(name => /objects[\\/]..[\\/]\w+$/.test(name)) ?? ''
  const library = files.find(name => name.endsWith('part-2-1.1204.jar')) ?? ''
  const torn = [asset, library].map(name => join(dirname(paths.assets), name))
  const sizes = torn.map(file => statSync(file).size)
  // Four rounds: empty files and files of one byte, each with and without checksums. The length
  // alone has to give them away.
  for (const verifyChecksums of [true, false]) {
    for (const length of [0, 1]) {
      for (const file of torn) truncateSync(file, length)
      world.requests.length = 0
      await installed(id, '1.20.4', { verifyChecksums })
      // One request for each torn file; the other assets and libraries aren't fetched again.
      assert.equal(world.requests.length, 2)
      assert.deepEqual(
        torn.map(file => statSync(file).size),
        sizes,
      )
    }
  }
})

test('if an install is killed at any moment, the next one completes it', async () => {
  const { id } = restart({ versions: ['1.20.4', '1.8.9'], assets: 400 })
  await installed(id, '1.8.9')
  const data = dirname(paths.assets)
  // A separate process, because SIGKILL leaves no chance to clean up and would end the tests as
  // well. In the download phase it waits for one completed file, so that a half-finished state is
  // left behind.
  const script = `
    const { paths } = await import('#app/main/services/paths.js')
    const instances = await import('#app/main/services/instances.js')
    const { install } = await import('#app/main/services/minecraft/install/installer.js')
    const [data, id, moment] = process.argv.slice(1)
    paths.init(data)
    instances.init()
    let events = 0
    await install(id, '1.20.4', {
      onProgress: event => {
        events += 1
        if (event.phase === moment && (event.phase !== 'download' || event.files.completed > 0)) process.kill(process.pid, 'SIGKILL')
      },
    })`
  for (const moment of ['download', 'natives', 'assets-index', 'profile']) {
    // With -e there is no script path in process.argv, so the script finds its three values right
    // after the program's path.
    const arguments_ = [`--import=${NAMES}`, '--input-type=module', '-e', script, data, id, moment]
    const child = spawn(process.execPath, arguments_, { stdio: ['ignore', 'inherit', 'inherit'] })
    // Windows has no signals: the process ends with code 1 there, and elsewhere with the signal
    // and no code.
    const killed = process.platform === 'win32' ? [1, null] : [null, 'SIGKILL']
    assert.deepEqual(await once(child, 'exit'), killed, moment)
    // Holds even for a kill in the last phase before “done”: a version counts as installed only
    // when everything is finished.
    assert.equal(await isInstalled(id, '1.20.4'), false)
    // The old version must not use files that the killed install has left in the natives folder.
    await installed(id, '1.8.9')
    assert.match(readFileSync(join(paths.instanceNatives(id), nativeFile('lwjgl')), 'utf8'), /2\.9\.4/)
  }
  // After four killed attempts, their remains must not stand in the way of a complete install.
  const { failed } = await installed(id, '1.20.4')
  assert.deepEqual([failed, await isInstalled(id, '1.20.4')], [[], true])
})

test('only a version can be removed, and only from its instance', async () => {
  const { id } = restart({ versions: ['1.20.4'] })
  await installed(id, '1.20.4')
  // An empty name and the dots would mean a folder itself or its parent, the others contain
  // separators. The version must survive all five, as the next step still removes it.
  for (const wrong of ['', '.', '..', '../natives', 'a\\b']) await assert.rejects(removeVersion(id, wrong))
  const { removed } = await removeVersion(id, '1.20.4')
  assert.deepEqual([basename(removed), existsSync(removed)], ['1.20.4', false])
  // Only the folder in the instance is gone; the jar in the shared folder stays for other
  // instances.
  assert.ok(existsSync(join(paths.versions, '1.20.4/1.20.4.jar')))
})

test('if the disk refuses a file, the player reads what to do', async () => {
  const { id } = restart({ versions: ['1.20.4'] })
  // A file stands where the folder should be, so creating the folder fails on any system. The
  // message must name the obstacle and say what to do about it.
  writeFileSync(paths.instanceNatives(id), 'no folder')
  await assert.rejects(install(id, '1.20.4'), /“natives” in .* Rename it, then try again/)
})
