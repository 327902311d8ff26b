import assert from 'node:assert/strict'
import fs, { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { basename, delimiter, join } from 'node:path'
import { describe, it } from 'node:test'
import * as accounts from '#app/main/services/accounts/index.js'
import { upsertAccount } from '#app/main/services/accounts/store.js'
import * as serverMods from '#app/main/services/brand-mods/index.js'
import * as instances from '#app/main/services/instances.js'
import * as java from '#app/main/services/java/index.js'
import * as jobs from '#app/main/services/jobs.js'
import * as launch from '#app/main/services/minecraft/launch/launch.js'
import * as modBisect from '#app/main/services/mod-bisect.js'
import { paths } from '#app/main/services/paths.js'
import { isManagedName } from '#app/main/services/server-mod-names.js'
import * as settings from '#app/main/services/settings.js'
import { APP } from '#app/shared/constants.js'
import type { InstancePatch } from '#app/shared/records/instances.js'
import type { GameStoppedEvent, LaunchEvent } from '#app/shared/records/launch.js'
import { replace } from '../../../../replace.js'
import { jar } from '../../../../world/jar.js'
import { howStarted, order } from '../../../../world/stand-in-game/game.js'
import { ANNA, playBriefly, preparePlay, stop, TOKEN } from '../play.js'

const { root, world, events, services } = await preparePlay({ withServerMods: true })
const installs: string[] = []
jobs.on(event => installs.push(`${event.type} ${event.phase}`))

function states(): string[] {
  return events.flatMap(event => (event.type === 'status' ? event.state : []))
}

async function ending(): Promise<GameStoppedEvent> {
  return new Promise(resolve => {
    const check = () => {
      const end = events.find(event => event.type === 'status' && event.state === 'stopped')
      if (end?.type === 'status' && end.state === 'stopped') resolve(end)
      else setTimeout(check, 10)
    }
    check()
  })
}

describe('Play', () => {
  it('reports what is missing, and starts only one game at a time', async () => {
    const { id } = instances.create({ name: 'Empty' })
    settings.patch({ minecraft: { instanceId: 'on-another-computer' } })
    const refused: [object, RegExp][] = [
      [{ instanceId: id }, /No game version is chosen/],
      [{ instanceId: '', version: '1.99' }, /1\.99/],
    ]
    await assert.rejects(launch.launch({ instanceId: 'gone' }), /doesn’t exist any more/)
    for (const [request, message] of refused) {
      events.length = 0
      await assert.rejects(launch.launch(request), message)
      const [, end] = events.filter(event => event.type === 'status')
      assert.match(String(end?.state === 'failed' && end.error), message)
      assert.deepEqual(launch.status(), { running: false })
    }
    accounts.remove(ANNA.id)
    await assert.rejects(launch.launch({ version: '1.8.9' }), /Sign in/)
    const [first, second] = await Promise.allSettled([launch.launch({ version: '1.8.9' }), launch.launch()])
    assert.match(String(first.status === 'rejected' && first.reason), /Sign in/)
    assert.match(String(second.status === 'rejected' && second.reason), /already being started/)
  })

  it("starts the demo of an old version on a server, protected from other players' chat messages", async () => {
    serverMods.disable()
    accounts.remove(ANNA.id)
    const { id } = instances.create({ name: 'Old', version: '1.8.9' })
    const game = instances.gamePath(id)
    settings.patch({ minecraft: { demo: true, fullscreen: true } })
    instances.update(id, { autoConnect: 'play.example.org:25570', resolution: { width: 800 } })
    order(
      game,
      'out <log4j:Event logger="a.B" timestamp="0" level="WARN" thread="Client thread">',
      'out   <log4j:Message><![CDATA[Nobody is home]]></log4j:Message>',
      'out </log4j:Event>',
      'exit 0',
    )

    const result = await launch.launch({ instanceId: id })
    assert.deepEqual([result.versionId, result.demo], ['1.8.9', true])
    const started = await howStarted(game)
    assert.deepEqual(started.game, [
      ...['--username', 'Player', '--version', '1.8.9', '--gameDir', game, '--assetsDir', paths.assets],
      ...['--assetIndex', '1.8', '--uuid', '', '--accessToken', '', '--userProperties', '{}'],
      ...['--userType', 'legacy', '--width', '800', '--height', '720', '--demo'],
      ...['--server', 'play.example.org', '--port', '25570'],
    ])
    await ending()
    const configuration = join(paths.assets, 'log_configs', 'client-1.7.xml')
    assert.ok(started.jvm.includes(`-Dlog4j.configurationFile=${configuration}`))
    assert.ok(existsSync(configuration))
    assert.ok(started.jvm.includes(`-Djava.library.path=${paths.instanceNatives(id)}`))
    assert.match(
      readFileSync(result.captureFile, 'utf8'),
      /^\[[\d:]{8}\] \[Client thread\/WARN\]: Nobody is home$/m,
    )
    assert.equal(readFileSync(join(game, 'options.txt'), 'utf8'), 'fullscreen:true\n')
  })

  it('starts another version without a loader, and mends a missing one', async () => {
    const { id } = instances.create({ name: 'Modded', version: '1.21.11' })
    const loader = { type: 'fabric', version: '0.1', gameVersion: '1.21.11', profile: 'lost', at: 0 }
    instances.update(id, { loader })
    settings.patch({ minecraft: { autoConnect: 'play.example.org' } })
    const plain = await launch.launch({ instanceId: id, version: '1.16.5', demo: true })
    assert.deepEqual([plain.versionId, plain.demo, plain.demoIgnored], ['1.16.5', false, true])
    assert.deepEqual((await howStarted(instances.gamePath(id))).game.slice(-2), [
      '--server',
      'play.example.org',
    ])
    await stop()

    const mended = await launch.launch({ instanceId: id })
    assert.equal(mended.versionId, 'fabric-loader-0.19.1-1.21.11')
    assert.deepEqual((await howStarted(instances.gamePath(id))).game.slice(-2), [
      '--quickPlayMultiplayer',
      'play.example.org',
    ])
    await stop()
  })

  it('opens no worlds in a version that the next launcher won’t know', async () => {
    serverMods.disable()
    const { id } = instances.create({ name: 'Unsaved', version: '1.16.5' })
    instances.flush()
    const list = paths.files.instances
    fs.renameSync(list, `${list} aside`)
    // Nothing can take the place of a folder.
    fs.mkdirSync(list)
    instances.update(id, { version: '1.21.11' })
    await assert.rejects(launch.launch({ instanceId: id }), /can’t save which version/)
    fs.rmdirSync(list)
    await launch.launch({ instanceId: id })
    assert.match(readFileSync(list, 'utf8'), /"version": "1\.21\.11"/)
    await stop()
  })

  it('opens no worlds in a version or folder that the player gives up at the last moment', async () => {
    serverMods.disable()
    const { id } = instances.create({ name: 'Second thoughts', version: '1.16.5' })
    const changes: [InstancePatch, RegExp][] = [
      [{ version: '1.21.11' }, /another game version/],
      [{ gameDirOverride: mkdtempSync(join(root, 'other ')) }, /another game folder/],
    ]
    for (const [change, reason] of changes) {
      const stopListening = launch.on(event => {
        if (event.type === 'status' && event.state === 'starting') instances.update(id, change)
      })
      await assert.rejects(launch.launch({ instanceId: id }), reason)
      stopListening()
    }
  })

  it('starts no game in an empty folder if its drive goes at the last moment', async () => {
    serverMods.disable()
    const { id } = instances.create({ name: 'On a stick', version: '1.16.5' })
    const stick = mkdtempSync(join(root, 'stick '))
    const gameDirOverride = join(stick, 'game')
    fs.mkdirSync(gameDirOverride)
    instances.update(id, { gameDirOverride })
    settings.patch({ minecraft: { fullscreen: true } })
    const moments = [
      (event: LaunchEvent) => event.type === 'status' && event.state === 'starting',
      (event: LaunchEvent) => event.type === 'progress',
    ]
    for (const isNow of moments) {
      const stopListening = launch.on(event => {
        if (isNow(event)) rmSync(gameDirOverride, { recursive: true, force: true })
      })
      await assert.rejects(launch.launch({ instanceId: id }), /game folder .* is missing\. Connect its drive/)
      stopListening()
      assert.deepEqual(readdirSync(stick), [])
      fs.mkdirSync(gameDirOverride)
    }
  })

  it('starts with half of the mods only if the player knows that a search has switched off the others', async t => {
    serverMods.disable()
    const { id } = instances.create({ name: 'Searched', version: '1.21.11' })
    const { id: neighbour } = instances.create({ name: 'Neighbour', version: '1.21.11' })
    instances.update(neighbour, { gameDirOverride: instances.gamePath(id) })
    for (const name of ['map.jar', 'lamp.jar']) writeFileSync(join(instances.modsPath(id), name), jar({}))
    await modBisect.start(id)
    for (const instanceId of [id, neighbour]) {
      await assert.rejects(launch.launch({ instanceId }), { code: 'E_SEARCH', message: /in Searched/ })
    }
    const { versionId } = await launch.launch({ instanceId: id, searchRound: true })
    assert.equal(versionId, 'fabric-loader-0.19.1-1.21.11', 'the mods that are off will be needed again')
    await stop()
    await playBriefly({ instanceId: id })

    const rename = fs.renameSync
    replace(t, fs, 'renameSync', (from: string, to: string) => {
      if (basename(to) === 'lamp.jar') throw new Error('Another program uses it')
      rename(from, to)
    })
    modBisect.cancel()
    await assert.rejects(launch.launch({ instanceId: id }), /lamp\.jar.*your worlds would lose/)
  })

  it('never starts a game that lacks a file', async () => {
    serverMods.disable()
    const { id } = instances.create({ name: 'Incomplete', version: '1.8.9' })
    const library = services().files.library('org.apache.logging.log4j:log4j-core:2.0-beta9')
    const { path = '', url = '' } = library.downloads.artifact ?? {}
    rmSync(join(paths.libraries, path), { force: true })
    world.route(url, { status: 404 })
    await assert.rejects(launch.launch({ instanceId: id }), /1 file of the game could not be downloaded/)
    assert.deepEqual(states(), ['preparing', 'failed'])
    world.route(url, { body: services().files.get(url) })
  })

  it('follows what the player changes while it is being prepared', async () => {
    serverMods.disable()
    const { id } = instances.create({ name: 'Undecided', version: '1.16.5' })
    const elsewhere = mkdtempSync(join(root, 'elsewhere '))
    upsertAccount({ ...ANNA, id: 'ben', name: 'Ben' })
    accounts.setActive(ANNA.id)
    // Each while the game is prepared once more because of the one before.
    const changes = [
      () => accounts.setActive('ben'),
      () => instances.update(id, { gameDirOverride: elsewhere }),
      () => instances.update(id, { resolution: { width: 900 } }),
      () => instances.update(id, { memory: 1536 }),
      // The download took an hour, and the old token no longer lets the player join a server.
      () => {
        upsertAccount({ ...ANNA, id: 'ben', name: 'Ben', accessToken: 'renewed' })
        const now = performance.now.bind(performance)
        performance.now = () => now() + 3_600_000
      },
    ]
    const change = jobs.on(({ instanceId, phase }) => {
      if (instanceId === id && phase === 'done') changes.shift()?.()
    })
    await launch.launch({ instanceId: id, version: '1.16.5' })
    change()
    const { jvm, game } = await howStarted(elsewhere)
    const given = (option: string) => game[game.indexOf(option) + 1]
    assert.deepEqual([game[1], given('--width'), given('--accessToken')], ['Ben', '900', 'renewed'])
    assert.ok(jvm.includes('-Xmx1536M'))
    await stop()
    accounts.remove('ben')

    const giveUp = jobs.on(({ instanceId, phase }) => {
      if (instanceId !== id || phase !== 'done') return
      giveUp()
      instances.update(id, { version: '1.8.9' })
    })
    await assert.rejects(launch.launch({ instanceId: id, version: '1.16.5' }), /chosen another game version/)
  })

  it('uses another Java if the last one was removed', async () => {
    serverMods.disable()
    const { id } = instances.create({ name: 'New Java', version: '1.16.5' })
    const { java: first } = await launch.prepare({ instanceId: id })
    rmSync(paths.runtimes, { recursive: true, force: true })
    assert.ok(first.java && !existsSync(first.java.path))
    await playBriefly({ instanceId: id })
  })

  it("doesn't start the game if the launcher was closed meanwhile", async () => {
    serverMods.disable()
    const { id } = instances.create({ name: 'Too late', version: '1.16.5' })
    const launched = launch.launch({ instanceId: id })
    await Promise.all([launch.shutdown(), assert.rejects(launched, /cancelled/)])
    assert.deepEqual(states(), ['preparing', 'failed'])
    await assert.rejects(launch.launch({ instanceId: id }), /cancelled/, 'the page may ask late')
    launch.init()

    events.length = 0
    // The last moment before the game's process exists.
    const quit = launch.on(event => {
      if (event.type === 'status' && event.state === 'starting') void launch.shutdown()
    })
    await assert.rejects(launch.launch({ instanceId: id }), /cancelled/)
    quit()
    launch.init()
    assert.deepEqual(states(), ['preparing', 'starting', 'failed'])
  })

  it('installs Java, Fabric and the game, starts it correctly, and later also offline', async () => {
    rmSync(paths.runtimes, { recursive: true, force: true })
    const { id } = instances.create({ name: 'Anna’s world', version: '1.21.11' })
    const game = instances.gamePath(id)
    settings.patch({
      // biome-ignore lint/suspicious/noTemplateCurlyInString: the game's own placeholder
      java: { maxMemoryMb: 2048, customArgs: '-Dmotto="up and away" -Dhome=${game_directory}' },
    })

    const launched = launch.launch({ instanceId: id })
    await assert.rejects(instances.remove(id), /being installed or started/)
    const result = await launched
    const profile = 'fabric-loader-0.19.1-1.21.11'
    assert.deepEqual([result.versionId, result.demo, result.demoIgnored], [profile, false, false])
    assert.equal('ok' in result.loader && result.loader.ok, true)
    assert.deepEqual(states(), ['preparing', 'starting', 'running'])
    assert.ok(events.some(event => event.type === 'progress' && event.label.endsWith('1.21.11')))
    assert.ok(installs.includes('java java'), 'the player sees why it takes longer')
    assert.equal(installs.at(-1), 'versionInstall done')
    assert.ok(readdirSync(instances.modsPath(id)).some(isManagedName), 'the server mods are there')

    const started = await howStarted(game)
    assert.equal(started.manifest, id)
    assert.deepEqual(started.game, [
      ...['--username', 'Anna', '--version', profile, '--gameDir', game, '--assetsDir', paths.assets],
      ...['--assetIndex', '29', '--uuid', ANNA.id, '--accessToken', TOKEN, '--versionType', 'release'],
      ...['--width', '1280', '--height', '720'],
    ])
    assert.deepEqual(started.jvm, [
      ...['-Xms1024M', '-Xmx2048M'],
      ...(process.platform === 'darwin' ? [] : ['-Dfile.encoding=UTF-8']),
      ...['-XX:-OmitStackTraceInFastThrow', '-Dsun.rmi.dgc.server.gcInterval=2147483646'],
      `-Djava.library.path=${paths.instanceNatives(id)}`,
      ...['-Dminecraft.launcher.brand=PeltoLauncher', `-Dminecraft.launcher.version=${APP.version}`],
      '-DFabricMcEmu= net.minecraft.client.main.Main ',
      ...['-Dmotto=up and away', `-Dhome=${game}`],
    ])
    const jars = started.classpath.split(delimiter)
    assert.deepEqual(
      jars.filter(jar => !existsSync(jar)),
      [],
    )
    for (const name of ['fabric-loader-0.19.1', 'intermediary-1.21.11', 'lwjgl-3.3.3', profile]) {
      assert.equal(jars.filter(jar => basename(jar) === `${name}.jar`).length, 1, name)
    }
    assert.ok(!existsSync(join(game, 'options.txt')), 'the game greets a new player')

    await stop()
    events.length = 0
    const api = join(instances.modsPath(id), 'fabric-api-0.140.2+1.21.11.jar')
    rmSync(api)
    order(game, 'err java.lang.OutOfMemoryError: Java heap space', 'exit 255')
    await launch.launch({ instanceId: id })
    assert.equal((await ending()).crashed, true)
    assert.ok(existsSync(api), 'most mods need it')
    await howStarted(game)

    events.length = 0
    rmSync(join(game, 'orders.txt'))
    await world.close()
    java.invalidate()
    const offline = await launch.launch({ instanceId: id })
    assert.equal(offline.versionId, profile)
    assert.deepEqual(await howStarted(game), started)
    await stop()
    assert.equal(instances.get(id)?.launchCount, 3)
    assert.ok(!JSON.stringify([result, offline, events]).includes(TOKEN))
  })
})
