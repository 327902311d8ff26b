/*
 * Tests how version lists and version documents are fetched, stored and refreshed, and how
 * documents that build on each other are merged. Requests go to the file server `world`, whose
 * routes and request log the tests change and read, while `game` supplies what is published there.
 * Before each test the four versions are published again, the log is emptied and the data folder
 * is a new one, so no stored file carries over. Only the mocked date runs on from test to test, so
 * time is counted in ticks from a test's own first request.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { after, beforeEach, mock, test } from 'node:test'
import * as manifest from '#app/main/services/minecraft/install/manifest.js'
import { paths } from '#app/main/services/paths.js'
import { removeOnceClosed } from '../../../../remove.js'
import { startWorld } from '../../../../world/file-server.js'
import { MANIFEST_URL, playGame } from '../../../../world/game-services.js'

const MINUTE = 60_000

const root = mkdtempSync(join(tmpdir(), 'pelto-manifest-'))
const world = await startWorld()
// Only `Date` is mocked. It stands still until a test ticks it, while timeouts and
// `performance.now()` keep running in real time.
mock.timers.enable({ apis: ['Date'], now: Date.parse('2026-12-31') })
let game = playGame(world)

beforeEach(() => {
  game = playGame(world, { versions: ['26.2', '1.20.4', '1.8.9', 'b1.7.3'] })
  world.requests.length = 0
  paths.init(mkdtempSync(join(root, 'data-')))
})
after(async () => {
  await world.close()
  await removeOnceClosed(root)
})

/** Saves a document where the launcher looks for it before downloading. */
function store(id: string, document: object): { localDirs: string[] } {
  const path = manifest.documentPath(paths.versions, id)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, JSON.stringify({ id, ...document }))
  // All documents go into one folder, so the options from a single call also cover documents that
  // are stored later.
  return { localDirs: [paths.versions] }
}

test('the list of versions is requested every five minutes at most, and downloaded only if it has changed', async () => {
  const first = await manifest.listVersions()
  assert.deepEqual(
    first.versions.map(({ id, type, latestKind }) => [id, type, latestKind]),
    [
      ['26.2', 'release', 'release'],
      ['1.20.4', 'release', null],
      ['1.8.9', 'release', null],
      ['b1.7.3', 'old_beta', null],
    ],
  )
  mock.timers.tick(4 * MINUTE)
  const second = await manifest.listVersions()
  assert.deepEqual([second.cached, second.stale], [true, false])
  assert.equal(world.count(MANIFEST_URL), 1)

  // `true` skips the five-minute wait but still sends the stored tag. The unchanged list therefore
  // counts as cached, although a second request was made.
  const forced = await manifest.listVersions(true)
  assert.ok(world.requests.at(-1)?.headers['if-none-match'])
  assert.deepEqual([forced.cached, forced.stale, forced.versions.length], [true, false, 4])

  game.publish('1.8.9', { type: 'snapshot' })
  // Six minutes are over the limit even when counted from the forced request, so a third request
  // follows without `true` and brings the new digest of 1.8.9, at index 2.
  mock.timers.tick(6 * MINUTE)
  assert.notEqual((await manifest.listVersions()).versions[2]?.sha1, first.versions[2]?.sha1)
  assert.equal(world.count(MANIFEST_URL), 3)
})

test('without a usable reply, the last list of versions is used', async () => {
  // An error status, a page that isn't JSON, and JSON without `versions`. With nothing stored,
  // each of them has to end in an error.
  const answers = [{ status: 404 }, { body: '<html>Sign in to the hotel network</html>' }, { body: {} }]
  for (const answer of answers) {
    world.route(MANIFEST_URL, answer)
    await assert.rejects(manifest.getManifest(true), /list of game versions can’t be loaded/)
  }
  playGame(world, { versions: ['1.20.4'] })
  const { fetchedAt } = await manifest.getManifest()
  mock.timers.tick(MINUTE)
  for (const answer of answers) {
    world.route(MANIFEST_URL, answer)
    const old = await manifest.getManifest(true)
    assert.deepEqual([old.cached, old.stale, old.versions[0]?.id], [true, true, '1.20.4'])
    assert.ok(old.error)
  }
  const asked = world.requests.length
  // The list is now five minutes old, but the last failed attempt was only four minutes ago, so no
  // request is sent. If failed attempts moved `fetchedAt`, the list would look younger than it is.
  mock.timers.tick(4 * MINUTE)
  const later = await manifest.getManifest()
  assert.deepEqual([later.stale, later.fetchedAt], [true, fetchedAt], 'its age is the real one')
  assert.equal(world.requests.length, asked)

  // A name server that is silent takes half a minute.
  mock.timers.tick(2 * MINUTE)
  // Six minutes after the last attempt a request is due again, and this one gets no answer. The
  // old list must be returned long before the request would end by itself, which is measured in
  // real time.
  world.route(MANIFEST_URL, { breaks: { how: 'stall' } })
  const started = performance.now()
  assert.equal((await manifest.getManifest()).stale, true)
  assert.ok(performance.now() - started < 8000)
})

test("if the stored list is lost, it is downloaded again, even though it hasn't changed", async () => {
  await manifest.getManifest()
  // The file is cut off and can't be parsed. If the tag of the lost list were still sent, the
  // reply could be that nothing has changed, with no body to restore the four versions from.
  writeFileSync(join(paths.meta, 'version_manifest.json'), '{"versions": [')
  assert.equal((await manifest.getManifest(true)).versions.length, 4)
})

test('versions are found by part of their name or by a regular expression', async () => {
  const ids = async (query: string) => (await manifest.searchVersions(query)).versions.map(({ id }) => id)
  assert.deepEqual(await ids(' B1 '), ['b1.7.3'])
  // The anchor keeps out b1.7.3, where `1.7.` only follows the first letter.
  assert.deepEqual(await ids('^1\\.\\d+\\.'), ['1.20.4', '1.8.9'])
  assert.equal((await ids('')).length, 4)
  await assert.rejects(manifest.searchVersions('^('), SyntaxError)
})

test('a damaged version document is refused and not saved', async () => {
  const { url } = game.files.documentOf('1.20.4')
  // This is valid JSON with the right id, so parsing it and comparing the id isn't enough to
  // refuse it.
  world.route(url, { body: { id: '1.20.4', mainClass: 'evil.Main' } })
  await assert.rejects(manifest.getVersionJson('1.20.4'), /1\.20\.4 is damaged/)

  world.route(url, { body: game.files.get(url) })
  assert.equal((await manifest.getVersionJson('1.20.4')).mainClass, 'net.minecraft.client.main.Main')
  assert.equal((await manifest.getVersionJson('1.20.4')).cached, true)
  // One request for the refused document and one for the good one. The last call was answered from
  // storage.
  assert.equal(world.count(url), 2)
})

test('an updated version document is downloaded again, and the old one is used until then', async () => {
  await manifest.getVersionJson('1.20.4')
  const { url } = game.publish('1.20.4', { mainClass: 'patched.Main' })
  // Brings in the new address and digest. Without `true` the list would still count as fresh, and
  // the stored document as current.
  await manifest.getManifest(true)
  world.route(url, { status: 404 })
  assert.equal((await manifest.getVersionJson('1.20.4')).mainClass, 'net.minecraft.client.main.Main')
  world.route(url, { body: game.files.get(url) })
  assert.equal((await manifest.getVersionJson('1.20.4')).mainClass, 'patched.Main')
})

test('a version that has just been published can be installed, though the list is not old yet', async () => {
  playGame(world, { versions: ['1.20.4'] })
  await manifest.getManifest()
  playGame(world, { versions: ['26.2', '1.20.4'] })
  // No time has passed, so the list isn't due, but it lacks 26.2. An unknown id has to cause a new
  // request before it is rejected.
  assert.equal((await manifest.getVersionJson('26.2')).id, '26.2')
})

test("names of versions may contain spaces, but can't lead out of a folder", async () => {
  const id = '1.14 Pre-Release 5'
  const address = 'https://piston-meta.mojang.com/v1/packages/ab/pre.json'
  world.route(MANIFEST_URL, { body: { versions: [{ id, url: address }] } })
  world.route(address, { body: { id } })
  assert.equal((await manifest.resolveVersion(id)).id, id)
  assert.equal(manifest.instanceVersionDir('home', id), join(paths.instanceVersions('home'), id))
  // Slashes are removed and dots stay, so `../../x` becomes the single folder name `....x`.
  assert.equal(manifest.documentPath('/v', '../../x'), join('/v', '....x', '....x.json'))
  // Without slashes and outer spaces, these are empty or only dots, which would mean the folder
  // itself or its parent.
  for (const bad of ['', '..', '/', ' . ']) {
    await assert.rejects(manifest.getVersionJson(bad), /no valid id/)
  }
  await assert.rejects(manifest.getVersionJson('1.99'), /"1\.99" is not a known version/)
})

test('a version may be based on seven others, and a circle causes an error', async () => {
  const options = store('link0', { mainClass: 'root.Main' })
  // link7 needs eight documents, down to link0, which is the most allowed. link8 would need nine.
  for (let link = 1; link <= 8; link += 1) store(`link${link}`, { inheritsFrom: `link${link - 1}` })
  const { chain, mainClass } = await manifest.resolveVersion('link7', options)
  assert.deepEqual([chain.length, chain[0], mainClass], [8, 'link0', 'root.Main'])

  store('here', { inheritsFrom: 'there' })
  store('there', { inheritsFrom: 'here' })
  for (const id of ['link8', 'here']) {
    await assert.rejects(manifest.resolveVersion(id, options), /builds on too many other versions/)
  }
  // A document that names itself is not treated as a circle: the reference is ignored.
  store('itself', { inheritsFrom: 'itself' })
  assert.deepEqual((await manifest.resolveVersion('itself', options)).chain, ['itself'])
})

test("a loader's libraries replace the game's, whose release counts, and one document may list a library twice", async () => {
  const mac = [{ action: 'allow', os: { name: 'osx' } }]
  store('base', {
    releaseTime: '2015-12-09',
    libraries: [
      { name: 'org.lwjgl:lwjgl:3.2.1', rules: mac },
      { name: 'org.lwjgl:lwjgl:3.2.2' },
      { name: 'org.ow2.asm:asm:9.3' },
      { name: 'com.example:other:1' },
      { name: 'nameless' },
    ],
  })
  const options = store('loader', {
    inheritsFrom: 'base',
    releaseTime: '2026-01-02',
    libraries: [
      { name: 'net.example:loader:1' },
      { name: 'org.ow2.asm:asm:9.9' },
      { name: 'com.example:other:1:extra' },
    ],
  })
  const { libraries, gameReleaseTime } = await manifest.resolveVersion('loader', options)
  assert.equal(gameReleaseTime, '2015-12-09')
  // Both lwjgl entries stay because they come from the same document. asm 9.9 takes the position
  // of 9.3, while `other:1:extra` has a classifier, so it counts as a different library and is
  // added at the end. `nameless` has no coordinate and is dropped.
  assert.deepEqual(
    libraries.map(({ name }) => name),
    [
      'org.lwjgl:lwjgl:3.2.1',
      'org.lwjgl:lwjgl:3.2.2',
      'org.ow2.asm:asm:9.9',
      'com.example:other:1',
      'net.example:loader:1',
      'com.example:other:1:extra',
    ],
  )
})

test('after clearing the cache, the saved version document works like the original', async () => {
  for (const id of game.files.versions) {
    const original = await manifest.resolveVersion(id)
    const options = store(id, original)
    // The saved result is already merged, so resolving it a second time, with the stored list
    // gone, must neither lose nor add anything.
    rmSync(paths.meta, { recursive: true })
    assert.deepEqual(await manifest.resolveVersion(id, options), original)
  }
})
