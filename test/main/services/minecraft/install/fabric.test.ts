/*
 * Installs Fabric into instances against an imitated network and real folders, then checks which
 * loader profile and which API mod an instance ends up with. One world serves all tests, and each
 * test begins with restart, which hands out the id of an instance and the game whose loaders and
 * builds the test may change. Tests swap single replies with world.route, and empty world.requests
 * just before the step whose traffic they count. Where a jar could be left over or doubled, the
 * mods folder itself is read. Tests that change settings or listen for replaced API mods undo that
 * afterwards.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import * as instances from '#app/main/services/instances.js'
import * as fabric from '#app/main/services/minecraft/install/fabric.js'
import { onApiReplaced } from '#app/main/services/minecraft/install/fabric-api.js'
import { install } from '#app/main/services/minecraft/install/installer.js'
import { resolveVersion } from '#app/main/services/minecraft/install/manifest.js'
import { versionSearchDirs } from '#app/main/services/minecraft/install/plan.js'
import { setEnabledBulk } from '#app/main/services/mods/index.js'
import { paths } from '#app/main/services/paths.js'
import * as settings from '#app/main/services/settings.js'
import type { InstanceView } from '#app/shared/records/instances.js'
import type { DownloadMirror } from '#app/shared/records/settings.js'
import { remove } from '../../../../remove.js'
import { jar } from '../../../../world/jar.js'
import { startGameWorld } from '../game-world.js'

/**
 * With a game version appended, this is the address of its list of loaders; with a loader version
 * and /profile/json after that, it is the address of one profile.
 */
const LIST = 'https://meta.fabricmc.net/v2/versions/loader/'
/**
 * Routes name this address without a query, while a look into game.fabric adds game_versions as a
 * JSON array, for example ["1.20.4"].
 */
const CATALOGUE = 'https://api.modrinth.com/v2/project/fabric-api/version'

const MAKERS = 'https://maven.fabricmc.net/net/fabricmc/fabric-api/fabric-api/'

const { world, restart } = await startGameWorld()

/**
 * Asks the store again at each call, so a check after an install doesn't rest on a view that was
 * taken before it. An unknown id fails the test here instead of at a later property.
 */
function instance(id: string): InstanceView {
  const found = instances.get(id)
  assert.ok(found)
  return found
}

test('an instance gets the newest stable loader and the API mod only once', async () => {
  const { id, game } = restart({ versions: ['1.20.4'] })
  // The beta stands first in the list, so taking simply the first entry would give 0.20.0-beta.1.
  // The expected 0.19.1 shows that a stable loader is preferred.
  game.fabric.loaders.unshift({ version: '0.20.0-beta.1', stable: false })
  instances.update(id, { version: '1.20.4' })
  assert.equal(fabric.plan(instance(id)).needed, true)
  // As long as no loader is installed, the version to start is the plain game version and not a
  // profile.
  assert.equal(fabric.effectiveVersion(instance(id)), '1.20.4')

  const result = await fabric.installFabric(id)
  const profile = 'fabric-loader-0.19.1-1.20.4'
  const api = 'fabric-api-0.140.2+1.20.4.jar'
  assert.deepEqual([result.profile, result.libraries, result.api, result.apiSkipped], [profile, 4, api, null])
  // The exact listing also rules out a partial download or a second jar beside the API mod.
  assert.deepEqual(readdirSync(instances.modsPath(id)), [api])
  assert.deepEqual(fabric.status(instance(id)), {
    type: 'fabric',
    version: '0.19.1',
    gameVersion: '1.20.4',
    profile,
    installed: true,
    api,
    apiReady: true,
    ready: true,
  })
  assert.equal(fabric.plan(instance(id)).needed, false)
  // The profile inherits from the game version, so the chain has the parent first and the profile
  // last, and the main class is the one of the profile.
  const { chain, mainClass } = await resolveVersion(profile, { localDirs: versionSearchDirs(id) })
  assert.deepEqual(
    [chain, mainClass],
    [['1.20.4', profile], 'net.fabricmc.loader.impl.launch.knot.KnotClient'],
  )

  await install(id, profile)
  // Emptied only now that the game files are there: the count below covers just reconcileApi and
  // the second install, and both must do without the network.
  world.requests.length = 0
  assert.deepEqual(await fabric.reconcileApi(id), {
    ok: true,
    file: api,
    version: '0.140.2+1.20.4',
    unchanged: true,
  })
  const again = await install(id, profile)
  assert.ok(!again.cancelled && again.fetched === 0)
  assert.equal(world.requests.length, 0)
})

test('the API mod changes with the game version, and the old one stays until the new one is installed', async () => {
  const { id, game } = restart({ versions: ['1.21.11', '1.20.4'] })
  await fabric.installFabric(id, { gameVersion: '1.20.4' })
  const mods = instances.modsPath(id)
  // Neither a switched-off build nor another mod may be taken for the old API mod. Both are still
  // there after the change, and the result names only the enabled jar as removed.
  writeFileSync(join(mods, 'fabric-api-0.1.jar.disabled'), 'off')
  writeFileSync(join(mods, 'other.jar'), 'other')
  const old = 'fabric-api-0.140.2+1.20.4.jar'

  const [file] = JSON.parse(String(game.fabric.get(new URL(`${CATALOGUE}?game_versions=["1.21.11"]`))))[0]
    .files
  // Only the jar is damaged, while the catalogue still answers well. The failure therefore comes
  // after a build was chosen, which is the moment at which the old jar could be lost.
  world.route(file.url, { body: 'damaged' })
  const failed = await fabric.ensureFabricApi(id, '1.21.11')
  assert.equal(failed.ok, false)
  assert.ok(existsSync(join(mods, old)))
  assert.equal(fabric.apiReady(instance(id)), true)

  // The same address delivers the whole jar again, so this call differs from the failed one in
  // nothing else.
  world.route(file.url, () => ({ body: game.fabric.get(new URL(file.url)) }))
  const changed = await fabric.ensureFabricApi(id, '1.21.11')
  assert.deepEqual(changed.ok && changed.removed, [old])
  assert.deepEqual(readdirSync(mods).sort(), [
    'fabric-api-0.1.jar.disabled',
    'fabric-api-0.140.2+1.21.11.jar',
    'other.jar',
  ])
  // The replaced jar isn't deleted for good: one file lies in the backups, from which a return to
  // the earlier game version can be served.
  assert.equal(readdirSync(join(paths.backups, 'mods/fabric-api')).length, 1)
})

test('if the API mod was switched off with all others, it is switched back on and not downloaded again', async () => {
  const { id } = restart({ versions: ['1.20.4'] })
  await fabric.installFabric(id, { gameVersion: '1.20.4' })
  // Noted before the switch-off, so the comparison below also proves that the jar has its name
  // without “.disabled” again.
  const before = readdirSync(instances.modsPath(id))
  setEnabledBulk(id, false)
  world.requests.length = 0
  assert.equal((await fabric.reconcileApi(id)).ok, true)
  assert.deepEqual([readdirSync(instances.modsPath(id)), world.requests.length], [before, 0])
})

test('back at an earlier game version, its API mod returns without the catalogue', async () => {
  const { id } = restart({ versions: ['1.21.11', '1.20.4'] })
  const mods = instances.modsPath(id)
  // The order matters: the jar for 1.20.4 gets into the backups only when the one for 1.21.11
  // takes its place.
  for (const gameVersion of ['1.20.4', '1.21.11']) await fabric.installFabric(id, { gameVersion })
  // From here on the catalogue and its file server both refuse, so neither can supply the jar.
  world.route(CATALOGUE, { status: 503 })
  world.route('https://cdn.modrinth.com/data/P7dR8mSH/*', { status: 503 })
  // The loader is dropped together with the version. The install below names no game version and
  // has to take 1.20.4 from the instance.
  instances.update(id, { version: '1.20.4', loader: null })
  const api = 'fabric-api-0.140.2+1.20.4.jar'
  // A second backup for the same jar, with useless content. It must be passed over in favour of
  // the good one, so a matching name isn't enough.
  writeFileSync(join(paths.backups, 'mods/fabric-api', `${api}.0.bak`), 'damaged')
  await fabric.installFabric(id)
  assert.deepEqual([readdirSync(mods), fabric.apiReady(instance(id))], [[api], true])

  // As after a power cut.
  writeFileSync(join(mods, api), '')
  // The jar has the right name but no content, and that doesn't count as ready.
  assert.equal(fabric.apiReady(instance(id)), false)
  assert.equal((await fabric.reconcileApi(id)).ok, true)
  assert.equal(fabric.apiReady(instance(id)), true)
})

test('a build of the API mod that the player has chosen stays, and returns with its game version', async () => {
  const { id } = restart({ versions: ['1.20.4', '1.21.11'] })
  const mods = instances.modsPath(id)
  // Older than the 0.140.2 that an install would otherwise bring, so its name in the result shows
  // that the player's choice was kept and not updated.
  const chosen = 'fabric-api-0.139.0+1.20.4.jar'
  mkdirSync(mods, { recursive: true })
  writeFileSync(join(mods, chosen), jar({ 'fabric.mod.json': '{}' }))
  assert.equal((await fabric.installFabric(id, { gameVersion: '1.20.4' })).api, chosen)
  assert.deepEqual(readdirSync(mods), [chosen])
  // As after "Clear cache": the launcher still knows that it isn't the player's own build.
  remove(paths.meta)
  const told: string[] = []
  const stop = onApiReplaced(({ old }) => told.push(old))
  await fabric.installFabric(id, { gameVersion: '1.21.11' })
  stop()
  assert.deepEqual(told, [])
  // The way back to 1.20.4 brings 0.139.0 and not the newest build, so the choice is kept for each
  // game version.
  assert.equal((await fabric.installFabric(id, { gameVersion: '1.20.4' })).api, chosen)
  assert.deepEqual(readdirSync(mods), [chosen])

  // In this instance the same build is present but switched off. The install has to switch it on;
  // a second jar beside it would be doubled as soon as all mods are enabled.
  const off = instances.create().id
  writeFileSync(join(instances.modsPath(off), `${chosen}.disabled`), jar({ 'fabric.mod.json': '{}' }))
  await fabric.installFabric(off, { gameVersion: '1.20.4' })
  assert.deepEqual(
    readdirSync(instances.modsPath(off)),
    [chosen],
    'it isn’t there twice once all mods are on',
  )
})

test('a build that the catalogue doesn’t know is replaced, but not without a word', async () => {
  const { id } = restart({ versions: ['1.20.4'] })
  const mods = instances.modsPath(id)
  mkdirSync(mods, { recursive: true })
  // Both names begin with “fabric-api-”. The jar below states the id boats in its fabric.mod.json
  // and must stay, while this one states no id and is replaced.
  writeFileSync(join(mods, 'fabric-api-of-my-own.jar'), jar({ 'fabric.mod.json': '{}' }))
  writeFileSync(join(mods, 'fabric-api-boats.jar'), jar({ 'fabric.mod.json': '{"id":"boats"}' }))
  const told: string[] = []
  // Each notice adds two names, the old one first, so a list of exactly two names means exactly
  // one notice.
  const stop = onApiReplaced(({ old, installed }) => told.push(old, installed))
  await fabric.installFabric(id, { gameVersion: '1.20.4' })
  stop()
  assert.deepEqual(told, ['fabric-api-of-my-own.jar', 'fabric-api-0.140.2+1.20.4.jar'])
  assert.ok(existsSync(join(mods, 'fabric-api-boats.jar')), 'another mod with a name like that')
})

test('the API mod is downloaded from where the player wants, and then from its other source', async () => {
  const { id, game } = restart({ versions: ['1.20.4'] })
  const [{ files }] = JSON.parse(String(game.fabric.get(new URL(`${CATALOGUE}?game_versions=["1.20.4"]`))))
  const catalogue = new URL(files[0].url)
  // The plus sign is written as %2B both in the folder and in the file name, because the
  // comparison below uses the path just as it was requested.
  const makers = new URL(`${MAKERS}0.140.2%2B1.20.4/fabric-api-0.140.2%2B1.20.4.jar`)
  // With both sources refusing, an attempt goes through all the sources it may use, and their
  // order can be read from the requests.
  for (const { href } of [catalogue, makers]) world.route(href, { status: 404 })
  // “official” has no second source. “auto” must come last, as it is the only round that succeeds
  // and leaves a jar in the mods folder.
  const sources: [DownloadMirror, URL[]][] = [
    ['fabric', [makers, catalogue]],
    ['official', [catalogue]],
    ['auto', [catalogue, makers]],
  ]
  for (const [mirror, expected] of sources) {
    settings.patch({ downloads: { mirror } })
    world.requests.length = 0
    // Only the second source of “auto” is repaired. The catalogue's address still answers 404, so
    // success proves the change of source.
    if (mirror === 'auto') world.route(makers.href, { body: game.fabric.get(catalogue) })
    assert.equal((await fabric.ensureFabricApi(id, '1.20.4')).ok, mirror === 'auto')
    // The log holds paths that begin with the host, hence the form of the expected values. The
    // filter drops the requests for the catalogue itself.
    const asked = world.requests.map(({ path }) => path).filter(path => path.endsWith('.jar'))
    assert.deepEqual(
      asked,
      expected.map(({ host, pathname }) => `/${host}${pathname}`),
    )
  }
  settings.resetAll()
})

test('no empty game folder replaces one whose drive is disconnected during a download', async t => {
  const { id, game } = restart({ versions: ['1.20.4'] })
  const drive = mkdtempSync(join(tmpdir(), 'pelto-drive-'))
  t.after(() => remove(drive))
  // The game folder lies one level below the folder that plays the drive, so that the latter
  // remains and can be searched after the former is gone.
  const gameDirOverride = join(drive, 'game')
  const list = game.fabric.get(new URL(`${CATALOGUE}?game_versions=["1.20.4"]`))
  const [{ files }] = JSON.parse(String(list))
  const jarOfApi = game.fabric.get(new URL(files[0].url))
  // Two moments of loss, during the jar's download and during the question to the catalogue. The
  // folder is made anew for each round.
  for (const [address, body] of [
    [files[0].url, jarOfApi],
    [CATALOGUE, list],
  ]) {
    mkdirSync(join(gameDirOverride, 'mods'), { recursive: true })
    instances.update(id, { gameDirOverride })
    // The folder vanishes while the request is being answered, and the answer itself is good. The
    // failure can thus only come from the missing folder, and the empty drive shows that nobody
    // made it again.
    world.route(address, () => {
      remove(gameDirOverride)
      return { body }
    })
    assert.equal((await fabric.ensureFabricApi(id, '1.20.4')).ok, false)
    assert.deepEqual(readdirSync(drive), [], address)
  }
})

test('the old API mod is removed if there is none for the game version, but not after a broken reply', async () => {
  const { id, game } = restart({ versions: ['1.20.4'] })
  await fabric.installFabric(id, { gameVersion: '1.20.4' })
  // Valid JSON, but not a list of builds. It doesn't prove that there is no build, so the jar has
  // to stay.
  world.route(CATALOGUE, { body: { error: 'maintenance' } })
  await fabric.ensureFabricApi(id, '1.20.4')
  assert.equal(fabric.apiJars(id).length, 1)

  game.fabric.apiBuilds = []
  // An empty list, in contrast, is a proper answer: there is no build for this version, and the
  // old jar goes.
  world.route(CATALOGUE, { body: [] })
  const none = await fabric.ensureFabricApi(id, '1.20.4')
  // A success would give an empty string here, which doesn't match, so this one line checks both
  // the failure and that its reason names the version.
  assert.match(none.ok ? '' : none.reason, /1\.20\.4/)
  assert.deepEqual([fabric.apiJars(id), fabric.apiReady(instance(id))], [[], false])
  assert.equal(instance(id).loader?.apiFile, null)
})

test("if a loader can't be downloaded, the old one stays", async () => {
  const { id } = restart({ versions: ['1.20.4', '1.8.9'] })
  await fabric.installFabric(id, { gameVersion: '1.20.4', loaderVersion: '0.18.4' })
  const before = instance(id).loader
  const profile = `${LIST}1.20.4/0.19.1/profile/json`
  const mainClass = 'net.fabricmc.loader.impl.launch.knot.KnotClient'
  // In turn: a refusal, no JSON, an id that would lead out of the versions folder, a main class
  // that isn't Fabric's, no main class, and a profile for another game version. After each, the
  // install must reject without touching the recorded loader.
  for (const answer of [
    { status: 404 },
    { body: 'no JSON' },
    { body: { id: '../../evil', mainClass, inheritsFrom: '1.20.4' } },
    { body: { id: 'fabric', mainClass: 'net.minecraft.client.main.Main', inheritsFrom: '1.20.4' } },
    { body: { id: 'fabric', inheritsFrom: '1.20.4' } },
    { body: { id: 'fabric', mainClass, inheritsFrom: '1.8.9' } },
  ]) {
    world.route(profile, answer)
    await assert.rejects(fabric.installFabric(id, { loaderVersion: '0.19.1' }))
  }
  await assert.rejects(fabric.installFabric(id, { gameVersion: '9.9' }), /9\.9/)
  await assert.rejects(fabric.installFabric('nobody'))
  assert.deepEqual(instance(id).loader, before)
})

test('if Fabric can’t be asked, a loader that another instance uses serves, but not a damaged one', async () => {
  const { id } = restart({ versions: ['1.21.11'] })
  await fabric.installFabric(id, { gameVersion: '1.21.11' })
  const profile = 'fabric-loader-0.19.1-1.21.11'
  // Puts the libraries on the disk, so that the other instance finds them there together with the
  // profile.
  await install(id, profile)
  const other = instances.create({ name: 'Other', version: '1.21.11' }).id
  world.route('https://meta.fabricmc.net/*', { status: 503 })
  world.route(`${LIST}1.21.11`, { status: 503 })
  assert.equal((await fabric.installFabric(other, { hurry: true })).profile, profile)
  assert.equal(fabric.status(instance(other)).ready, true)

  // One profile is empty, the other is valid JSON without a main class or an id. Both must count
  // as not installed.
  for (const damaged of ['', '{"inheritsFrom":"1.21.11"}']) {
    writeFileSync(fabric.profilePath(other, profile), damaged)
    assert.equal(fabric.plan(instance(other)).needed, true)
  }
  // Now the loader's own jar is empty as well, so the first instance can't help out. The error
  // must not be NoLoaderError, because Fabric does have a loader for this version and just can't
  // be reached.
  writeFileSync(join(paths.libraries, 'net/fabricmc/fabric-loader/0.19.1/fabric-loader-0.19.1.jar'), '')
  await assert.rejects(
    fabric.installFabric(other, { hurry: true }),
    error => !(error instanceof fabric.NoLoaderError),
  )
})

test('a version that has no loader yet differs from one that is older than Fabric', async () => {
  const { id, game } = restart({ versions: ['26.2', '1.8.9'] })
  game.fabric.loaders = []
  // The list for 1.8.9 can't even be read, yet the answer must be final, whereas the empty list
  // for 26.2 leaves the question open.
  world.route(`${LIST}1.8.9`, { status: 503 })
  for (const [gameVersion, isFinal] of [
    ['26.2', false],
    ['1.8.9', true],
  ] as const) {
    await assert.rejects(
      fabric.installFabric(id, { gameVersion }),
      error => error instanceof fabric.NoLoaderError && error.isFinal === isFinal,
    )
  }
})

test("if another game version was chosen meanwhile, a late loader doesn't bring back the old one", async () => {
  const { id } = restart({ versions: ['1.20.4', '1.21.11'] })
  instances.update(id, { version: '1.21.11' })
  // Deliberately not awaited: the next line changes the version while this install for 1.21.11 is
  // still under way.
  const installed = fabric.installFabric(id)
  instances.update(id, { version: '1.20.4', loader: null })
  await assert.rejects(installed, /another game version/)
  assert.equal(fabric.effectiveVersion(instance(id)), '1.20.4')
  // Fetching the API mod for another version mustn't alter the recorded game version either.
  await fabric.ensureFabricApi(id, '1.21.11')
  assert.equal(fabric.gameVersionOf(instance(id)), '1.20.4')
})

test('the list of loaders is requested once, and a version with odd characters in its name can start', async () => {
  const { id, game } = restart({ versions: ['1.20.4'] })
  // The only loader isn't stable, so it has to be accepted for want of a better one. Its plus sign
  // goes into the profile's name, which must still resolve.
  game.fabric.loaders = [{ version: '0.4.8+build.159', stable: false }]
  const list = await fabric.loaderVersions('1.20.4', { force: true })
  assert.deepEqual(list, [
    { version: '0.4.8+build.159', stable: false, maven: 'net.fabricmc:fabric-loader:0.4.8+build.159' },
  ])
  const { profile } = await fabric.installFabric(id, { gameVersion: '1.20.4' })
  // One request in total: the install uses the list that loaderVersions has fetched.
  assert.equal(world.count(`${LIST}1.20.4`), 1)
  assert.equal((await resolveVersion(profile, { localDirs: versionSearchDirs(id) })).chain.length, 2)
})

test("another mod loader isn't touched", () => {
  const { id } = restart()
  // The type has a capital F and so isn't the “fabric” that an install records. It counts as
  // foreign, and the reason ends with its name as written.
  const loader = { type: 'Fabric', version: '1', gameVersion: '1.20.4', profile: 'own', at: 1 }
  instances.update(id, { loader })
  const { needed, foreign, reason } = fabric.plan(instance(id))
  assert.deepEqual([needed, foreign, reason.endsWith(' Fabric')], [false, true, true])
  mkdirSync(join(paths.instanceVersions(id), 'own'), { recursive: true })
  writeFileSync(fabric.profilePath(id, 'own'), '{}')
  assert.equal(readFileSync(fabric.profilePath(id, 'own'), 'utf8'), '{}')
  // Even with a profile file in place, a foreign loader isn't reported as ready.
  assert.equal(fabric.status(instance(id)).ready, false)
})
