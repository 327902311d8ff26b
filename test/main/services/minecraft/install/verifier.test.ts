import assert from 'node:assert/strict'
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import * as instances from '#app/main/services/instances.js'
import { installRuntime, runtimeFolder } from '#app/main/services/java/index.js'
import { installFabric } from '#app/main/services/minecraft/install/fabric.js'
import { install } from '#app/main/services/minecraft/install/installer.js'
import { documentPath } from '#app/main/services/minecraft/install/manifest.js'
import { isInstalled, verify } from '#app/main/services/minecraft/install/verifier.js'
import { paths } from '#app/main/services/paths.js'
import { unixOnly } from '../../../../unix-only.js'
import { playJava } from '../../../../world/java-services.js'
import { nativeFile, startGameWorld } from '../game-world.js'

const { world, restart } = await startGameWorld()

test('an intact version is healthy, and every broken file is listed until an install repairs it', async () => {
  const { id } = restart({ versions: ['1.20.4'], assets: 200 })
  await install(id, '1.20.4')
  world.requests.length = 0
  const progress: number[] = []
  const good = await verify(id, '1.20.4', { onProgress: ({ files }) => progress.push(files.completed) })
  assert.deepEqual(
    [good.healthy, good.intact, good.installed, good.bytesToFetch],
    [true, good.checked, true, 0],
  )
  assert.deepEqual([good.natives.expected, good.natives.missing], [3, 0])
  assert.deepEqual([progress.length, progress[0], progress.at(-1)], [4, 0, good.checked])
  assert.equal(world.requests.length, 0)

  rmSync(join(paths.instanceNatives(id), nativeFile('lwjgl')))
  assert.equal((await verify(id, '1.20.4')).healthy, false)
  const library = join(paths.libraries, 'com/example/game/part-1/1.1204/part-1-1.1204.jar')
  const client = join(paths.versions, '1.20.4/1.20.4.jar')
  writeFileSync(library, 'as long as it likes')
  writeFileSync(client, '')
  rmSync(join(paths.assets, 'objects'), { recursive: true })
  writeFileSync(join(paths.instanceNatives(id), nativeFile('lwjgl-glfw')), 'damaged')
  const bad = await verify(id, '1.20.4')
  assert.deepEqual(
    [bad.healthy, bad.missing.count, bad.corrupt.count, bad.natives.missing],
    [false, 181, 2, 1],
  )
  assert.deepEqual([bad.missing.sample.items.length, bad.missing.sample.more], [20, 161])
  assert.equal(bad.missing.sample.items[0]?.file, client)
  assert.equal(bad.corrupt.sample.items[0]?.file, library)
  assert.equal(bad.bytesToFetch, bad.missing.bytes + bad.corrupt.bytes)

  await install(id, '1.20.4', { recheck: true })
  assert.equal((await verify(id, '1.20.4')).healthy, true)
})

test('an asset with the right size and the wrong bytes is found, and repaired by a thorough install', async () => {
  const { id } = restart({ versions: ['1.20.4'], assets: 10, assetBytes: 64 })
  await install(id, '1.20.4')
  const objects = join(paths.assets, 'objects')
  const [name = ''] = readdirSync(objects, { recursive: true, encoding: 'utf8' }).filter(path =>
    /[\\/]/.test(path),
  )
  const victim = join(objects, name)
  writeFileSync(victim, Buffer.alloc(64))
  const { healthy, corrupt } = await verify(id, '1.20.4')
  assert.deepEqual([healthy, corrupt.sample.items.map(({ file }) => file)], [false, [victim]])
  await install(id, '1.20.4', { recheck: true, verifyChecksums: false })
  assert.equal((await verify(id, '1.20.4')).healthy, true)
})

test('a damaged loader is found and repaired, though no digest of it is published', async () => {
  const { id } = restart({ versions: ['1.20.4'] })
  instances.update(id, { version: '1.20.4' })
  const { profile } = await installFabric(id)
  await install(id, profile)
  const loader = join(paths.libraries, 'net/fabricmc/fabric-loader/0.19.1/fabric-loader-0.19.1.jar')
  // After a power cut, a file can have its full size and no contents.
  writeFileSync(loader, Buffer.alloc(readFileSync(loader).length))
  const { corrupt } = await verify(id, profile)
  assert.deepEqual(
    corrupt.sample.items.map(({ file }) => file),
    [loader],
  )
  await install(id, profile)
  assert.equal((await verify(id, profile)).healthy, true)
})

test('a damaged Java and an empty Fabric API are found and repaired, too', {
  skip: unixOnly('its Java is a shell script'),
}, async () => {
  const { id } = restart({ versions: ['1.20.4'] })
  playJava(world)
  instances.update(id, { version: '1.20.4' })
  const { profile, api } = await installFabric(id)
  await install(id, profile)
  await installRuntime(17)
  const modules = join(runtimeFolder('java-runtime-gamma'), 'lib', 'modules')
  writeFileSync(modules, 'ALL the modules')
  const jar = join(instances.modsPath(id), api ?? '')
  writeFileSync(jar, '')
  const { corrupt, missing } = await verify(id, profile)
  assert.deepEqual(
    [corrupt, missing].map(({ sample }) => sample.items.map(({ file }) => file)),
    [[modules], [jar]],
  )
  const repaired = await install(id, profile, { recheck: true })
  assert.equal(!repaired.cancelled && repaired.fetched, 1)
  assert.equal((await verify(id, profile)).healthy, true)
})

test('a version without its saved document does not count as installed', async () => {
  const { id } = restart({ versions: ['1.20.4'] })
  await install(id, '1.20.4')
  writeFileSync(documentPath(paths.instanceVersions(id), '1.20.4'), '{ cut off')
  assert.equal(await isInstalled(id, '1.20.4'), false)
  rmSync(documentPath(paths.instanceVersions(id), '1.20.4'))
  const { profile, healthy, installed, missing } = await verify(id, '1.20.4')
  assert.deepEqual([profile, healthy, installed, missing.count], [false, false, false, 0])
  assert.equal(await isInstalled(id, '..'), false)
  await install(id, '1.20.4')
  assert.equal(await isInstalled(id, '1.20.4'), true)
  rmSync(join(paths.versions, '1.20.4/1.20.4.jar'))
  assert.equal(await isInstalled(id, '1.20.4'), false)
})
