/*
 * Searches and installs mods through the modrinth service, against a local server that plays the
 * catalogue. playCatalogue sets which projects exist, instanceFor makes an instance to install
 * into, and the tests then compare the folder, the result and the recorded requests. Besides the
 * normal path, they cover dependencies that are already there in some form, instances that change
 * during a download, and answers that must be refused. The server and its list of requests are
 * shared, so counts are taken relative to a test's own start where earlier requests would disturb
 * them.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import * as instances from '#app/main/services/instances.js'
import * as modrinth from '#app/main/services/modrinth.js'
import * as mods from '#app/main/services/mods/index.js'
import { paths } from '#app/main/services/paths.js'
import * as settings from '#app/main/services/settings.js'
import { startWorld } from '../../world/file-server.js'
import { jar } from '../../world/jar.js'
import {
  CATALOGUE,
  CATALOGUE_FILES,
  type CatalogueMod,
  playCatalogue,
  TOO_MANY_REQUESTS,
} from '../../world/mod-catalogue.js'
import { fabricMod, startLibrary } from './mods/mods-folder.js'

const world = await startWorld()
const { emptyInstance } = startLibrary()
after(() => world.close())

const SEARCH = `${CATALOGUE}/v2/search`

/**
 * Without a type, the instance has no loader at all. Searches and installations then assume
 * Fabric, which some tests rely on.
 */
function instanceFor(version: string, type?: string): { id: string; dir: string } {
  const made = emptyInstance()
  instances.update(made.id, {
    version,
    loader: type ? { type, version: '1', gameVersion: version, profile: '', at: 0 } : null,
  })
  return made
}

test('a search finds mods that fit the instance, and sends a request only once a minute', async t => {
  playCatalogue(world, [
    { id: 'AAAA', title: 'Lamp' },
    { id: 'BBBB', title: 'Lamp for Quilt', loader: 'quilt' },
    { id: 'CCCC', title: 'Old Lamp', game: '1.20.1' },
  ])
  const { id } = instanceFor('1.21.11')
  // The spaces and the negative offset are normalized, which shows below: a search for “lamp”
  // without an offset is answered from the same cached result.
  const result = await modrinth.search(id, { query: ' lamp ', offset: -5 })
  const [hit, ...others] = result.hits
  assert.equal(others.length, 0)
  assert.deepEqual(
    [hit?.id, hit?.slug, hit?.title, hit?.description.length, hit?.categories.join(), hit?.updated],
    [
      'AAAA',
      'lamp',
      'Lamp',
      320,
      'adventure,decoration,magic,storage',
      Date.UTC(2026, 6, 23, 4, 22, 27, 486),
    ],
  )
  assert.deepEqual(
    [result.total, result.loader, result.loaderIsAssumed, result.cached],
    [1, 'fabric', true, false],
  )

  // The clock stands still from here on, so the minute passes only through tick. After exactly
  // 60,000 ms, the result has already expired.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() })
  assert.equal((await modrinth.search(id, { query: 'lamp' })).cached, true)
  assert.equal(world.count(SEARCH), 1)
  t.mock.timers.tick(60_000)
  assert.equal((await modrinth.search(id, { query: 'lamp' })).cached, false)

  // The offset is capped at 5000. This search has no query, so it is ordered by downloads instead
  // of relevance.
  const quilt = await modrinth.search(instanceFor('1.21.11', 'Quilt').id, { offset: 9999 })
  assert.deepEqual([quilt.loader, quilt.offset, quilt.total], ['quilt', 5000, 1])
  const orders = world.requests.flatMap(({ path, query }) =>
    path.endsWith('/search') ? [query.get('index')] : [],
  )
  assert.deepEqual(orders, ['relevance', 'relevance', 'downloads'])
})

test('after too many requests, the catalogue is asked again a little later', async () => {
  // The answers are given in turn: first the refusal, then a body whose hits are null, which has
  // to count as an empty list.
  world.route(SEARCH, [TOO_MANY_REQUESTS, { body: { hits: null } }])
  const { hits, total } = await modrinth.search(instanceFor('1.19').id, {})
  assert.deepEqual([hits, total], [[], 0])
})

test('a mod is installed with the mods that it needs, unless the instance has them already', async () => {
  const newer = { id: 'vTEST', version_type: 'alpha', version_number: '3.0-alpha.1' }
  // Main, Lib A and Lib B need each other in a circle, so the installation must remember what it
  // has already taken. The newer version of Main is an alpha and has to be passed over for 2.0.
  playCatalogue(world, [
    { id: 'MAIN', title: 'Main', requires: ['LIBA', 'HAVE', 'GONE', 'BANN'], newer },
    { id: 'LIBA', title: 'Lib A', requires: ['LIBB', 'MAIN'] },
    { id: 'LIBB', title: 'Lib B', requires: ['LIBA'] },
    { id: 'HAVE', title: 'Have' },
    { id: 'BANN', title: 'Aristois' },
  ])
  const { id, dir } = instanceFor('1.21.11', 'fabric')
  mkdirSync(dir, { recursive: true })
  // The file is switched off and has another id, but it provides “have”. So that project isn't
  // downloaded; the file is switched on instead.
  writeFileSync(join(dir, 'old.jar.disabled'), fabricMod('older', { provides: ['have'] }))
  const result = await modrinth.install(id, { projectId: 'MAIN' })
  const names = ['lib-a', 'lib-b', 'main'].map(name => `${name}-2.0+mc1.21.11.jar`)
  const banned = 'aristois-2.0+mc1.21.11.jar.disabled'
  // The old jar is needed, so it must stay.
  assert.deepEqual(readdirSync(dir).sort(), [banned, ...names, 'old.jar'])
  // The flagged mod is installed like the others, but switched off, and counts as blocked.
  assert.deepEqual([result.blocked, result.flagged.map(({ name }) => name)], [1, [banned]])
  assert.deepEqual(result.switchedOn, ['older'])
  assert.deepEqual(result.installed.map(({ name }) => name).sort(), [banned, ...names])
  assert.deepEqual(result.failed, [{ source: 'GONE', reason: 'This mod is no longer in the catalogue.' }])
  assert.deepEqual([result.project.id, result.version.number], ['MAIN', '2.0+mc1.21.11'])

  // The same version again adds nothing: it is reported as a duplicate, and its dependencies
  // aren't fetched a second time.
  const again = await modrinth.install(id, { projectId: 'MAIN', versionId: 'vMAIN' })
  assert.deepEqual([again.installed, again.duplicates.length], [[], 1])
  assert.equal(readdirSync(dir).length, 5)

  const marked = async (id: string) => {
    const { hits } = await modrinth.search(id)
    return hits.flatMap(({ id, installed }) => (installed ? id : [])).sort()
  }
  // HAVE is marked because of the old jar that provides it, and BANN although it is switched off.
  assert.deepEqual(await marked(id), ['BANN', 'HAVE', 'LIBA', 'LIBB', 'MAIN'])
  await mods.setEnabled(id, 'main-2.0+mc1.21.11.jar', false)
  await mods.remove(id, 'lib-b-2.0+mc1.21.11.jar')
  assert.deepEqual(await marked(id), ['BANN', 'HAVE', 'LIBA', 'MAIN'], 'it can be installed again')
  assert.deepEqual(await marked(instanceFor('1.21.11', 'fabric').id), [])
})

test('what a mod needs is installed in the version that fits, beside others and however many there are', async () => {
  const many = Array.from({ length: 30 }, (_, index) => `N${index}`)
  // A required entry such as LIBA is the id of a project, and one such as vPINN that of a single
  // version. Pinned and Not yet here are both made for 1.21, but only the one named by its version
  // is installed.
  playCatalogue(world, [
    {
      id: 'MAIN',
      title: 'Main',
      requires: ['LIBA', 'vPINN', 'SAME', 'FORG', 'LATE', 'vGEAR', 'ENOU', 'OLDE', ...many],
      jar: fabricMod('main', { depends: { enough: '>=1.5', older: '>=1.5' } }),
    },
    { id: 'ENOU', title: 'Enough' },
    { id: 'OLDE', title: 'Older' },
    { id: 'LIBA', title: 'Lib A' },
    { id: 'PINN', title: 'Pinned', game: '1.21' },
    { id: 'SAME', title: 'Same' },
    { id: 'FORG', title: 'Forged' },
    { id: 'LATE', title: 'Not yet here', game: '1.21' },
    { id: 'GEAR', title: 'Gears', jar: fabricMod('gears', { version: '2' }) },
    ...many.map(id => ({ id, title: id })),
  ])
  const { id, dir } = instanceFor('1.21.11', 'fabric')
  writeFileSync(join(dir, 'older.jar'), fabricMod('lib-a', { version: '1.0' }))
  // Main asks for 1.5 or newer, so this 1.9 is enough although the catalogue has 2.0. The file
  // too-old.jar with 1.4 is not.
  writeFileSync(join(dir, 'enough.jar'), fabricMod('enough', { version: '1.9' }))
  // The mod is already on in the right version, so this copy must stay off. That is why switchedOn
  // is empty below.
  const spare = fabricMod('enough', { version: '1.9', name: 'A spare copy' })
  writeFileSync(join(dir, 'spare.jar.disabled'), spare)
  writeFileSync(join(dir, 'too-old.jar'), fabricMod('older', { version: '1.4' }))
  const forThisGame = { version: '2.0', depends: { minecraft: '>=1.21' } }
  writeFileSync(join(dir, 'same.jar'), fabricMod('same', forThisGame))
  // The version would fit, but the file is for another game version, so it doesn't count as the
  // pinned mod.
  const forAnother = { version: '2.0', depends: { minecraft: '~1.20.1' } }
  writeFileSync(join(dir, 'another-game.jar'), fabricMod('pinned', forAnother))
  // A Forge mod can't serve an instance with Fabric, so “forged” is downloaded although a file
  // with this id and version exists.
  const forge = { 'META-INF/mods.toml': '[[mods]]\nmodId="forged"\nversion="2.0"' }
  writeFileSync(join(dir, 'for-forge.jar'), jar(forge))
  // The block states make this a mod that worlds can depend on. Main pins version 2, and going
  // back from 3 is refused and reported under failed, without stopping the rest.
  const blocks = { 'assets/gears/blockstates/gear.json': '{}' }
  writeFileSync(join(dir, 'gears.jar'), fabricMod('gears', { version: '3' }, blocks))
  const { installed, failed, switchedOn } = await modrinth.install(id, { projectId: 'MAIN' })
  assert.deepEqual(switchedOn, [])
  const names = installed.map(({ name }) => name.replace(/-2.0.*/, ''))
  assert.deepEqual(names.slice(0, 5), ['main', 'lib-a', 'pinned', 'forged', 'older'])
  // Five mods from the named ones plus the 30 numbered ones make 35.
  assert.equal(names.length, 5 + many.length)
  assert.deepEqual(failed, [
    { source: 'Not yet here', reason: 'There’s no version of this mod for Fabric and Minecraft 1.21.11.' },
    {
      source: 'Gears',
      reason:
        'It needs version 2, and you have 3. With the older one, your worlds lose what the newer one has added.',
    },
  ])
})

test('a download that ends after its instance was removed or changed is not installed', async () => {
  const body = fabricMod('slow')
  playCatalogue(world, [{ id: 'SLOW', title: 'Slow', jar: body }])
  const address = `${CATALOGUE_FILES}/data/SLOW/versions/vSLOW/slow-2.0%2Bmc1.21.11.jar`
  const cases: [RegExp, change: (id: string) => unknown][] = [
    [/another version now/, id => instances.update(id, { version: '1.20.1', loader: null })],
    // Windows deletes no folder in which a file is being written.
    [/doesn’t exist any more/, id => instances.remove(id, process.platform !== 'win32')],
  ]
  for (const [expected, change] of cases) {
    const { id, dir } = instanceFor('1.21.11', 'fabric')
    // The instance changes while the server is still preparing its answer, so the check must come
    // after the download, not just before it.
    world.route(address, async () => {
      await change(id)
      return { body }
    })
    await assert.rejects(modrinth.install(id, { projectId: 'SLOW' }), expected)
    assert.deepEqual(existsSync(dir) ? readdirSync(dir) : [], [])
  }
})

test('stored mods are downloaded only once for all instances', async () => {
  playCatalogue(world, [{ id: 'KEEP', title: 'Keep' }])
  settings.patch({ downloads: { keepInstallers: true } })
  // Earlier tests have left requests in this list, and the count of JARs at the end has to start
  // from zero.
  world.requests.length = 0
  for (const { id } of [instanceFor('1.21.11', 'fabric'), instanceFor('1.21.11', 'fabric')]) {
    const { installed } = await modrinth.install(id, { projectId: 'KEEP' })
    assert.equal(installed.length, 1)
  }
  settings.patch({ downloads: { keepInstallers: false } })
  assert.equal(world.requests.filter(({ path }) => path.endsWith('.jar')).length, 1)
})

test('unsafe or unsuitable files are refused, and leave nothing behind', async () => {
  // Each case changes one thing in an otherwise installable project, and the pattern shows which
  // check has to refuse it. For the wrong SHA-1, any message will do.
  const cases: [Partial<CatalogueMod>, RegExp][] = [
    [{ game: '1.20.1' }, /no version of this mod for Fabric and Minecraft 1\.21\.11/],
    [{ file: { hashes: { sha1: 'a'.repeat(40) } } }, /./],
    [{ file: { hashes: {} } }, /no checksum/],
    [{ file: { url: 'http://cdn.modrinth.com/a.jar' } }, /secure/],
    [{ file: { url: 'https://notmodrinth.com/a.jar' } }, /notmodrinth\.com/],
    [{ file: { url: 'a.jar' } }, /no valid address/],
    [{ version: { files: [{ url: 'https://cdn.modrinth.com/a.zip', filename: 'a.zip' }] } }, /no JAR/],
    [{ version: { id: '../../x' } }, /not the id of a version/],
    [{ jar: Buffer.from('no archive') }, /isn’t a working mod/],
  ]
  const { id, dir } = instanceFor('1.21.11')
  for (const [changes, expected] of cases) {
    playCatalogue(world, [{ id: 'MAIN', title: 'Main', ...changes }])
    await assert.rejects(modrinth.install(id, { projectId: 'MAIN' }), expected)
  }
  playCatalogue(world, [{ id: 'MAIN', title: 'Main' }])
  // From here to the comparison, the arguments themselves are wrong: malformed ids, no game
  // version, no such instance. They must be refused before anything is sent to the catalogue.
  const asked = world.requests.length
  for (const projectId of ['a/b', 'a.b', '', 'x'.repeat(65)]) {
    await assert.rejects(modrinth.install(id, { projectId }), /not the id of a project/)
  }
  await assert.rejects(modrinth.install(instanceFor('').id, { projectId: 'MAIN' }), /Choose a game version/)
  await assert.rejects(modrinth.install('none', { projectId: 'MAIN' }), /doesn’t exist any more/)
  assert.equal(world.requests.length, asked)
  await assert.rejects(modrinth.install(id, { projectId: 'MAIN', versionId: 'other' }), /isn’t made for/)
  // The refused installations must not leave a partial file in the mods folder or in the folder
  // for temporary files. The former may not even exist.
  assert.deepEqual(existsSync(dir) ? readdirSync(dir) : [], [])
  assert.deepEqual(readdirSync(paths.temp), [])
})
