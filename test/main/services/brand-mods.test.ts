/*
 * Checks which server mods end up in an instance's mods folder before a game starts, and what the
 * launcher tells the game through its inbox file. A sync chooses between the packaged jars and the
 * releases that a local server plays, then installs, replaces or removes files to match the game
 * version, the loader and the player's choice. Releases pass through a cache, whose copies and
 * recorded state have to survive damage, restarts and a service that is down. The events of both
 * services are collected in one list, so their order can be compared too.
 */
import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { after, beforeEach, test } from 'node:test'
import { fileURLToPath } from 'node:url'
import * as serverMods from '#app/main/services/brand-mods/index.js'
import * as brandPayloads from '#app/main/services/brand-payloads.js'
import * as instances from '#app/main/services/instances.js'
import { paths } from '#app/main/services/paths.js'
import * as stats from '#app/main/services/stats/index.js'
import { dropConnections } from '#app/main/util/http/index.js'
import type { LoaderRecord } from '#app/shared/records/loader.js'
import type { BrandModsEvent, ReleaseEvent } from '#app/shared/records/server-mods.js'
import { remove, removeOnceClosed } from '../../remove.js'
import { until } from '../../until.js'
import { startWorld } from '../../world/file-server.js'
import { jar } from '../../world/jar.js'
import { bodyOf, type PublishedMod, playReleases, RELEASES } from '../../world/release-channel.js'
import { startLibrary } from './mods/mods-folder.js'

const ASSETS = fileURLToPath(new URL('../../../../app/assets/mods', import.meta.url))
const BRAND = 'pelto-brand-1.0.0+mc1.21.4.jar'
const QUESTS = 'pelto-quests-1.0.0+mc1.21.4.jar'

const { emptyInstance } = startLibrary()
const world = await startWorld()
const events: (BrandModsEvent | ReleaseEvent)[] = []
serverMods.on(event => events.push(event))
brandPayloads.on(event => events.push(event))
after(() => world.close())
// The recorded state and the cache are deleted before init runs, so that it can't read what an
// earlier test left behind. The list of releases gets its own 404 next to the pattern, because
// several tests set that exact route. The events are emptied in place, since the listeners above
// keep adding to this array.
beforeEach(async () => {
  rmSync(paths.files.brandMods, { force: true })
  rmSync(paths.files.brandPayloads, { force: true })
  await removeOnceClosed(paths.cache)
  serverMods.init()
  brandPayloads.init()
  world.route(`${RELEASES}/*`, { status: 404 })
  world.route(`${RELEASES}/v1/server-mods`, { status: 404 })
  events.length = 0
})

/** An instance with Fabric and its API installed, as after the first steps of a launch. */
function fabricInstance(gameVersion: string): { id: string; dir: string } {
  const { id, dir } = emptyInstance()
  const apiFile = 'fabric-api-1.jar'
  const loader: LoaderRecord = {
    type: 'fabric',
    version: '1',
    profile: 'p',
    gameVersion,
    apiFile,
    apiGameVersion: gameVersion,
    at: 0,
  }
  instances.update(id, { version: gameVersion, loader })
  mkdirSync(dir, { recursive: true })
  // An empty jar will do, but the file has to exist: a sync removes the server mods when the API
  // recorded for the loader isn't in the folder.
  writeFileSync(join(dir, apiFile), jar({}))
  return { id, dir }
}

function named(type: string): (BrandModsEvent | ReleaseEvent)[] {
  return events.filter(event => event.type === type)
}

test('the packaged mods match the index, with one of each for every game version', () => {
  const { jars } = JSON.parse(readFileSync(join(ASSETS, 'index.json'), 'utf8'))
  // Two mods for each of 20 game versions make 40 jars. With index.json, the folder has 41 files.
  assert.equal(jars.length, 40)
  for (const { file, sha1, size, modId, mc } of jars) {
    const body = readFileSync(join(ASSETS, file))
    // A jar that was built again without updating the index would show up here, and the message
    // names it.
    assert.deepEqual([createHash('sha1').update(body).digest('hex'), body.length], [sha1, size], file)
    assert.equal(file, `${modId}-1.0.0+mc${mc}.jar`)
  }
  assert.deepEqual(readdirSync(ASSETS).length, 41)
  assert.equal(serverMods.packagedVersions().length, 20)
})

test("an instance gets the mods of its game version, and the player's own mods are never touched", async () => {
  const { id, dir } = fabricInstance('1.21.4')
  // Only its name is like that of a server mod.
  const own = 'pelto-quests-of-my-own.jar'
  writeFileSync(join(dir, own), jar({ 'fabric.mod.json': '{"schemaVersion":1,"id":"treasures"}' }))
  // Three leftovers that a sync has to deal with: an older version, a copy that was switched off,
  // and a current file with other contents.
  writeFileSync(join(dir, 'pelto-brand-0.9.jar'), 'old')
  writeFileSync(join(dir, `${BRAND}.disabled`), 'switched off by hand')
  writeFileSync(join(dir, QUESTS), 'changed by the player')
  const result = await serverMods.sync(id)
  // The two removed files are the older version and the switched-off copy. The quests file is
  // replaced under its own name, so it counts as refreshed and not as installed.
  assert.deepEqual([result.installed, result.refreshed, result.removed], [[BRAND], [QUESTS], 2])
  const there = ['fabric-api-1.jar', BRAND, own, QUESTS]
  assert.deepEqual(readdirSync(dir).sort(), there.sort())
  assert.deepEqual(readFileSync(join(dir, QUESTS)), readFileSync(join(ASSETS, QUESTS)))
  // Whatever a sync removes or overwrites is kept as a backup. Only the part before ".jar" is
  // compared, as more may follow it in the name of a backup.
  const kept = readdirSync(join(paths.backups, 'mods', 'server-mods')).map(name => name.split('.jar')[0])
  assert.deepEqual(kept.sort(), ['pelto-brand-0.9', 'pelto-brand-1.0.0+mc1.21.4', QUESTS.slice(0, -4)])
  // A second run finds everything in place and installs nothing.
  assert.deepEqual((await serverMods.sync(id)).installed, [])
  // After a power cut, a file can have its full size and no contents.
  writeFileSync(join(dir, BRAND), Buffer.alloc(readFileSync(join(dir, BRAND)).length))
  // The size is right, so only a comparison of the contents can notice the damage.
  assert.deepEqual((await serverMods.sync(id)).refreshed, [BRAND])

  serverMods.disable('It crashed.')
  // Starting the service again shows that the switch is stored and doesn't just live in memory.
  serverMods.init()
  assert.equal((await serverMods.sync(id)).removed, 2)
  assert.deepEqual(readdirSync(dir), ['fabric-api-1.jar', own])
  serverMods.enable()
  // Three runs came before the switch was turned off, but only two are announced, as one of them
  // had nothing to do. The run that cleared the folder afterwards adds no event of its own.
  assert.deepEqual(
    events.map(({ type }) => type),
    ['synced', 'synced', 'switched-off', 'switched-on'],
    'the player is told',
  )
  assert.equal((await serverMods.sync(id)).installed?.length, 2)
  const api = join(dir, 'fabric-api-1.jar')
  renameSync(api, `${api}.away`)
  assert.equal((await serverMods.sync(id)).removed, 2, 'without it, they would keep the game from starting')
  renameSync(`${api}.away`, api)
  assert.equal((await serverMods.sync(id)).installed?.length, 2)
  // A missing loader ends the test here, which also tells TypeScript that the value below isn't
  // null.
  const loader = instances.requireInstance(id).loader ?? assert.fail()
  instances.update(id, { loader: { ...loader, type: 'quilt' } })
  assert.equal((await serverMods.sync(id)).removed, 2)
  instances.update(id, { version: '1.8.9', loader: null })
  assert.equal((await serverMods.sync(id)).reason, 'There are no server mods for Minecraft 1.8.9.')
  // After all these changes, the player's own file and the API are still there. Only the server
  // mods came and went.
  assert.deepEqual(readdirSync(dir), ['fabric-api-1.jar', own])
})

test('a banned client is switched off before the game starts, however it got there', async () => {
  const { id, dir } = fabricInstance('1.21.4')
  // The first sync puts the server mods in place, so the second one has to look at the other files
  // even though its own are complete.
  await serverMods.sync(id)
  writeFileSync(join(dir, 'aristois.jar'), 'a client')
  await serverMods.sync(id)
  // The file is renamed and not deleted, so it is still there for the player.
  assert.ok(readdirSync(dir).includes('aristois.jar.disabled'))
})

test("the game starts even if the mods folder isn't writable", async () => {
  const { id, dir } = emptyInstance()
  instances.update(id, { version: '1.21.4' })
  remove(dir)
  // With a file where the folder should be, neither listing nor writing can work. The sync must
  // report that it was skipped instead of throwing, which would stop the launch.
  writeFileSync(dir, 'a file in the way')
  assert.ok((await serverMods.sync(id)).skipped)
  serverMods.disable()
  assert.equal((await serverMods.sync(id)).removed, 0)
})

test('a published build replaces the packaged one if it fits and is complete', async () => {
  // The newest release comes first in the list. The digest given for the brand mod doesn't match
  // its contents, so it must not be installed although it fits every game version.
  const quests: PublishedMod = { modId: 'pelto-quests', id: 'q2', mcVersions: ['1.21.4'] }
  const older: PublishedMod = { modId: 'pelto-quests', id: 'q1', mcVersions: ['1.21.4'] }
  const wrong: PublishedMod = { modId: 'pelto-brand', id: 'b2', mcVersions: ['*'], sha256: 'a'.repeat(64) }
  playReleases(world, [quests, older, wrong])
  const { id, dir } = fabricInstance('1.21.4')
  const other = fabricInstance('1.21.5')
  // If the service didn't answer the last time, there is only a short wait.
  await brandPayloads.refresh()
  // Both instances are synced at the same time and share one cache. The releases of the quests mod
  // are for 1.21.4 only, so the instance with 1.21.5 gets the packaged jars.
  const [synced] = await Promise.all([serverMods.sync(id), serverMods.sync(other.id)])
  assert.deepEqual(synced.installed, ['pelto-quests-q2.jar', BRAND])
  assert.deepEqual(readFileSync(join(dir, 'pelto-quests-q2.jar')), bodyOf(quests))
  assert.deepEqual(
    readdirSync(other.dir).filter(name => name.startsWith('pelto-')),
    ['pelto-brand-1.0.0+mc1.21.5.jar', 'pelto-quests-1.0.0+mc1.21.5.jar'],
  )
  assert.equal(named('release-delivered').length, 1)

  // The disk has damaged the stored copy, and the other release comes without a digest.
  const copy = join(paths.cache, 'server-mods', 'q2-pelto-quests-q2.jar')
  // The copy keeps its size but now consists of zeros, so only its digest gives it away. It has to
  // be downloaded again before it is used.
  writeFileSync(copy, Buffer.alloc(bodyOf(quests).length))
  playReleases(world, [quests, older, { ...wrong, sha256: '' }])
  // As long as this file is in the folder, the sync has no need for the damaged copy.
  rmSync(join(dir, 'pelto-quests-q2.jar'))
  await serverMods.sync(id)
  assert.deepEqual(readFileSync(join(dir, 'pelto-quests-q2.jar')), bodyOf(quests))
  // A release without a digest can't be checked, so it is passed over just like one with a wrong
  // digest.
  assert.ok(!readdirSync(dir).includes('pelto-brand-b2.jar'))

  // The player's choice wins over the newest release, so q2 has to leave the folder when q1
  // arrives.
  brandPayloads.pin('pelto-quests', 'q1')
  assert.throws(() => brandPayloads.pin('pelto-quests', 'q9'), /no longer offered/)
  await serverMods.sync(id)
  assert.ok(readdirSync(dir).includes('pelto-quests-q1.jar'))
  assert.ok(!readdirSync(dir).includes('pelto-quests-q2.jar'))

  // Even a new launcher without the service uses what was published last.
  world.route(`${RELEASES}/v1/server-mods`, { status: 404 })
  world.route(`${RELEASES}/files/*`, { status: 500 })
  const stored = JSON.parse(readFileSync(paths.files.brandPayloads, 'utf8'))
  // One cache entry and the list of mods are made invalid. The start has to drop just these and
  // keep the rest, which is why the two jars q1 and q2 are still counted.
  const damaged = { cache: { ...stored.cache, b1: null }, manifest: { mods: { 'pelto-brand': 0 } } }
  writeFileSync(paths.files.brandPayloads, JSON.stringify({ ...stored, ...damaged }))
  brandPayloads.init()
  assert.deepEqual([brandPayloads.status().mods, brandPayloads.status().cachedJars], [[], 2])
  rmSync(join(dir, 'pelto-quests-q1.jar'))
  // The service can supply neither the list nor the file, so this comes from the cache, and the
  // choice of q1 is still in force after the restart.
  assert.deepEqual((await serverMods.sync(id)).installed, ['pelto-quests-q1.jar'])

  // A service that doesn't respond doesn't delay the launch either.
  world.route(`${RELEASES}/v1/server-mods`, { breaks: { how: 'stall' } })
  const started = Date.now()
  // Nothing was skipped: the sync ran to its end with what it already had, within the ten seconds
  // checked next.
  assert.equal((await serverMods.sync(id)).skipped, undefined)
  assert(Date.now() - started < 10_000)

  assert.deepEqual(brandPayloads.prune(), { pruned: 0 }, 'both the chosen and the newest one are needed')
  brandPayloads.pin('pelto-quests', null)
  // Once the choice is withdrawn, only the newest release is needed, so q1 is deleted and q2
  // stays.
  assert.deepEqual(brandPayloads.prune(), { pruned: 1 })
  assert.deepEqual(
    readdirSync(join(paths.cache, 'server-mods')).map(name => basename(name)),
    ['q2-pelto-quests-q2.jar'],
  )
})

test('after each start, the launcher looks for releases, and announces them once, unless the player has chosen them', async t => {
  const quests: PublishedMod = { modId: 'pelto-quests', id: 'n2', mcVersions: ['1.21.4'] }
  const brand: PublishedMod = { modId: 'pelto-brand', id: 'n3', mcVersions: ['1.21.4'] }
  const published = [quests, { ...quests, id: 'n1' }, brand]
  playReleases(world, published)
  // Passes the delay of refreshSoon at once. The real timers are back before the request is
  // answered, so its own time limits behave as usual.
  const start = () => {
    t.mock.timers.enable({ apis: ['setTimeout'] })
    brandPayloads.refreshSoon()
    t.mock.timers.tick(4000)
    t.mock.timers.reset()
  }
  // Makes one row for each mod: the chosen release, the one in use, then each release on offer and
  // whether it is stored on this computer.
  const shown = () =>
    brandPayloads.status().mods.map(({ pinned, current, options }) => {
      return [pinned, current?.id, ...options.map(({ id, local }) => `${id} ${local}`)]
    })
  const news = () => named('release-delivered').map(event => 'releaseId' in event && event.releaseId)
  // With the mods switched off, a start must not ask the service. The one request counted below is
  // that of the explicit refresh, which asks anyway.
  const asked = world.count(`${RELEASES}/v1/server-mods`)
  serverMods.disable()
  start()
  await brandPayloads.refresh({ mc: '1.8.9' })
  assert.equal(world.count(`${RELEASES}/v1/server-mods`), asked + 1, 'nobody needs releases without the mods')
  serverMods.enable()
  start()
  await until(() => news().length === 2)
  // Only the newest release of each mod is downloaded in advance. The older n1 is offered but not
  // stored.
  assert.deepEqual(shown(), [
    [null, 'n3', 'n3 true'],
    [null, 'n2', 'n2 true', 'n1 false'],
  ])

  brandPayloads.pin('pelto-brand', 'n3')
  brandPayloads.pin('pelto-quests', 'n1')
  brandPayloads.init()
  // Choosing n1 makes it worth having, so this refresh downloads it, and it is now marked as
  // stored.
  await brandPayloads.refresh()
  assert.deepEqual(shown(), [
    ['n3', 'n3', 'n3 true'],
    ['n1', 'n1', 'n2 true', 'n1 true'],
  ])
  brandPayloads.pin('pelto-brand', null)
  // As after "Clear cache".
  await removeOnceClosed(paths.cache)
  await brandPayloads.refresh()
  // The brand release had to be downloaded again for the empty cache, but that is no news. What
  // was announced is remembered apart from the files.
  assert.deepEqual(news(), ['n3', 'n2'])

  playReleases(world, [...published.slice(0, 2), { ...brand, id: 'n4' }])
  await brandPayloads.refresh()
  serverMods.disable()
  start()
  // The names begin with the id of the release, here two characters long. What stays is n1, which
  // the player has chosen, and n4, the newest of the other mod, while n2 and n3 are gone.
  const kept = readdirSync(join(paths.cache, 'server-mods')).map(name => name.slice(0, 2))
  assert.deepEqual(kept.sort(), ['n1', 'n4'])
})

test('if the file server hangs, the game starts soon, with the newest release that the instance has', async () => {
  const old: PublishedMod = { modId: 'pelto-quests', id: 'h1', mcVersions: ['1.21.5'] }
  playReleases(world, [old])
  const { id, dir } = fabricInstance('1.21.5')
  // There was no refresh before this, so the sync itself fetches the release and puts it straight
  // into the folder. An announcement for a later game would make no sense then.
  await serverMods.sync(id)
  assert.equal(named('release-delivered').length, 0, 'the game gets it right now')

  // As after "Clear cache".
  await removeOnceClosed(paths.cache)
  playReleases(world, [{ ...old, id: 'h2' }, old])
  // The pattern and the two exact routes all have to hang, or one of the files could still be
  // downloaded.
  world.route(`${RELEASES}/files/*`, { breaks: { how: 'stall' } })
  for (const file of ['h1', 'h2']) world.route(`${RELEASES}/files/${file}`, { breaks: { how: 'stall' } })
  const before = readdirSync(dir)
  assert.ok(before.includes('pelto-quests-h1.jar'))
  // Measures how long a launch is held up. Each time, the folder must stay as it was: h1 is no
  // longer the newest release, but it must not be exchanged for the packaged jar.
  const waitOfGame = async () => {
    const started = performance.now()
    await serverMods.sync(id)
    assert.deepEqual(readdirSync(dir), before)
    return performance.now() - started
  }
  // The wait must end before the downloads themselves give up, so the launch can't simply be
  // waiting for them.
  assert.ok((await waitOfGame()) < 25_000, 'the files are only given up after half a minute')
  // The first game waits for five seconds. On a busy computer, the next one may need some time for itself.
  await until(async () => (await waitOfGame()) < 5000, 15_000)
  // Otherwise, the downloads would go on.
  for (const file of ['*', 'h1', 'h2']) world.route(`${RELEASES}/files/${file}`, { status: 404 })
  // The routes answer with 404 by now, so a request that is repeated after this fails at once and
  // doesn't hang again.
  dropConnections()
})

test('after a change of version and back, the newest release returns although it can’t be downloaded', async () => {
  playReleases(world, [{ modId: 'pelto-quests', id: 'k1', mcVersions: ['1.21.4'] }])
  const { id, dir } = fabricInstance('1.21.4')
  await serverMods.sync(id)
  // The loader is remembered, because the next step clears it and the way back needs the same
  // record.
  const { loader } = instances.requireInstance(id)
  instances.update(id, { version: '1.8.9', loader: null })
  assert.equal((await serverMods.sync(id)).removed, 2)

  // As after "Clear cache".
  await removeOnceClosed(paths.cache)
  world.route(`${RELEASES}/files/k1`, { status: 404 })
  instances.update(id, { version: '1.21.4', loader })
  // Neither the cache nor the service can supply k1 now, so the jar has to come from another copy
  // on this computer. The packaged quests jar must not take its place.
  await serverMods.sync(id)
  assert.deepEqual(readdirSync(dir), ['fabric-api-1.jar', BRAND, 'pelto-quests-k1.jar'])
})

const MIXIN = 'Mixin apply failed'
/**
 * The name has 12 characters, so 3987 dots put its start 3999 characters before the failure, which
 * is still near enough. With one dot more it is 4000, and the mod is no longer blamed. Upper and
 * lower case don't matter, and a class in the mod's package counts like its name. Lists of the
 * loaded mods name each of them in every crash, so such lines prove nothing.
 */
const BLAMED: [why: string, text: string, blamed: string | null][] = [
  ['its mixin fails', `${MIXIN} pelto-quests.mixins.json:Hud -> net.minecraft.Gui`, 'pelto-quests'],
  ['its class fails', `at pelto.brand.Hook\n${MIXIN.toLowerCase()}`, 'pelto-brand'],
  ['it is named far from the failure', `pelto-quests${'.'.repeat(3988)}${MIXIN}`, null],
  ['it is named just near enough', `pelto-quests${'.'.repeat(3987)}${MIXIN}`, 'pelto-quests'],
  ['nothing has failed', 'pelto-quests is ready', null],
  [
    'it is only listed at the start',
    `Loading 2 mods:\n\t- pelto-brand 1.0.0\n\t- lamps 2\n${MIXIN} lamps`,
    null,
  ],
  ['it is only listed in the report', `${MIXIN} lamps\n\t\tpelto-brand: Pelto Brand 1.0.0`, null],
]
for (const [why, text, blamed] of BLAMED) {
  test(`${blamed ?? 'no server mod'} is blamed for a crash when ${why}`, () => {
    assert.equal(serverMods.blameFor(text), blamed)
  })
}

test('a badge waits for a game with a server mod, and is sent to it only once', t => {
  // The inbox is looked after at intervals while a game runs, so the test can let that time pass
  // at once.
  t.mock.timers.enable({ apis: ['setInterval'] })
  stats.init()
  // Reaching this number unlocks a badge. As the instance has no server mod yet, nothing could
  // show it, so it isn't published but waits.
  stats.recordPeak('mods', 10)
  stats.evaluate()
  const { id, dir } = emptyInstance()
  assert.equal(serverMods.publishBadges(id).published, 0)
  mkdirSync(dir, { recursive: true })
  writeFileSync(join(dir, BRAND), '')
  // A game that ends at once, or crashes while it loads, has shown nothing, so the next one gets it again.
  let first = ''
  for (const [playedMs, hasCrashed] of [
    [900, false],
    [60_000, true],
    [60_000, false],
  ] as const) {
    // A start writes the waiting badges into the inbox. Only the end of the game decides whether
    // they count as shown, so the first two rounds leave the badge waiting and the third one
    // settles it.
    serverMods.startLive(id)
    serverMods.stopLive(playedMs, hasCrashed)
    const inbox = readFileSync(serverMods.inboxPath(id), 'utf8')
    assert.match(inbox, /^badge\t/)
    first ||= inbox
    assert.equal(inbox, first, 'no badge is shown twice')
  }
  // Even the short game of 900 milliseconds can't bring the badge back, since an earlier game has
  // already shown it.
  for (const playedMs of [900, 60_000]) {
    serverMods.startLive(id)
    assert.equal(readFileSync(serverMods.inboxPath(id), 'utf8'), '', 'the last game has shown all')
    serverMods.stopLive(playedMs)
  }
  // This badge is unlocked after the start, so the start can't have written it. It gets into the
  // inbox when the next interval comes round.
  serverMods.startLive(id)
  stats.recordPeak('mods', 25)
  stats.evaluate()
  t.mock.timers.tick(30_000)
  assert.match(readFileSync(serverMods.inboxPath(id), 'utf8'), /^badge\t/, 'while the game runs')
  serverMods.stopLive()
  assert.equal(serverMods.publishBadges(id).published, 0)
  // This badge is unlocked after the end of the game. If the interval were still running, it would
  // have sent the badge by now and nothing would be left to publish.
  stats.recordPeak('mods', 1000)
  stats.evaluate()
  t.mock.timers.tick(60_000)
  assert.notEqual(serverMods.publishBadges(id).published, 0, 'nothing is sent once the game has ended')
})

test('an unlocked badge is sent to the game as a single line, whatever its texts contain', () => {
  const { id } = emptyInstance()
  const file = serverMods.inboxPath(id)
  serverMods.resetInbox(id)
  // Tabs separate the fields and line breaks the entries, so either one in a text would break the
  // format. Each run of them becomes one space, the ends are trimmed, and the 200 characters of
  // the detail are cut to 160.
  serverMods.appendUnlock(id, { title: ' A\tB\r\nC ', detail: 'x'.repeat(200) })
  // Nothing remains of this title once it is trimmed, so no entry is written, and the file still
  // holds a single line.
  serverMods.appendUnlock(id, { kind: 'badge', title: ' \n' })
  assert.equal(readFileSync(file, 'utf8'), `unlock\tA B C\t${'x'.repeat(160)}\n`)
  serverMods.resetInbox(id)
  assert.equal(readFileSync(file, 'utf8'), '')
})
