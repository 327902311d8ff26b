import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Launcher, startLauncher } from '../../launcher.js'
import { removeOnceClosed } from '../../remove.js'
import { until } from '../../until.js'
import { playDiscord, type StandInDiscord } from '../../world/discord.js'
import { startWorld } from '../../world/file-server.js'
import { type GameServices, playGame } from '../../world/game-services.js'
import { javaScript, playJava } from '../../world/java-services.js'
import { compileGame, howStarted, order, writeExecutable } from '../../world/stand-in-game/game.js'

const VERSION = '1.21.11'
const folder = mkdtempSync(join(tmpdir(), 'pelto-game-requests-'))
const world = await startWorld()
const discordPrefix =
  process.platform === 'win32' ? String.raw`\\?\pipe\pelto-game-` : join(folder, 'discord-ipc-')
let discord: StandInDiscord
let services: GameServices
/**
 * Not a constant, because the test of play time kills the launcher and puts a second one here.
 */
let launcher: Launcher

// The order matters: the services have to answer and accounts.json has to exist before the
// launcher starts, since it gets its accounts from that file.
before(async () => {
  const game = compileGame()
  services = playGame(world, { versions: [VERSION, '1.16.5'], clientFiles: game.classes })
  const runtimes = playJava(world)
  runtimes.publish('java-runtime-delta', '21.0.7', {
    'bin/java': runtimes.file('bin/java', game.javaProgram('21.0.7'), true),
  })
  const dataDir = join(folder, 'data')
  mkdirSync(dataDir)
  // The tokens share the words “token of”, so one search through everything the page was told
  // finds a leak of either.
  const records = ['Anna', 'Ben'].map(name => ({
    id: name,
    uuid: name,
    name,
    accessToken: `token of ${name}`,
  }))
  writeFileSync(join(dataDir, 'accounts.json'), JSON.stringify({ records }))
  discord = await playDiscord(`${discordPrefix}0`, '1')
  launcher = await start()
})
// The launcher goes first, as it still uses Discord and the file server, and the folder last, when
// nothing should hold its files open. The last test has stopped the launcher by then, so stopping
// it twice has to work.
after(async () => {
  await launcher.stop()
  await discord.close()
  await world.close()
  await removeOnceClosed(folder)
})

/**
 * Uses the same data folder at each call, so a launcher started later finds the accounts,
 * instances and running game of the one before.
 */
function start(): Promise<Launcher> {
  const env = { PELTO_DISCORD_CLIENT_ID: '1', PELTO_DISCORD_IPC_PREFIX: discordPrefix }
  return startLauncher({ dataDir: join(folder, 'data'), env })
}
/**
 * Looks up the launcher at each call. It isn't set yet when this line runs, and a reference kept
 * from an earlier launcher would talk to a dead process.
 */
const ask: Launcher['ask'] = (channel, ...args) => launcher.ask(channel, ...args)

/** All phases of a job, without repetitions. */
function phasesOf(jobId: string): unknown[] {
  const phases = launcher
    .told('event:download')
    .flatMap(event => (event.jobId === jobId ? [event.phase] : []))
  // Only neighbours are compared: download, download, done becomes download, done, but a phase
  // that comes back later is listed again. Tests can therefore check the order without knowing how
  // many progress events there were.
  return phases.filter((phase, index) => phase !== phases[index - 1])
}

/**
 * An event about the state may carry only some of its parts, so this takes the latest one that has
 * instances. Object() turns a missing value into an empty object, and the result is then undefined
 * instead of an error.
 */
function shownSelection(): unknown {
  return Object(launcher.told('event:state').findLast(({ instances }) => instances)?.instances).selectedId
}

test('accounts are chosen and removed, and the page never gets a token', async () => {
  assert.equal((await ask('accounts:setActive', 'Ben')).active?.name, 'Ben')
  assert.equal(
    Object(launcher.told('event:state').findLast(({ accounts }) => accounts)?.accounts).activeId,
    'Ben',
  )
  // Ben was the active account, so his removal has to make the remaining one active.
  assert.equal((await ask('accounts:remove', 'Ben')).activeId, 'Anna')
  const { accounts } = await ask('shell:state')
  assert.deepEqual(
    accounts.accounts.map(({ name }) => name),
    ['Anna'],
  )
  assert.doesNotMatch(JSON.stringify([accounts, launcher.events]), /token of/)
  const { accounts: left, active } = await ask('accounts:remove', 'Anna')
  assert.deepEqual([left, active], [[], null])
  // Nobody is signed in from here on. The launches below count on that: they run as a demo, and
  // one without it must be refused.
  await assert.rejects(ask('accounts:remove', 'Anna'), /no longer/)
})

test('instances are created, changed, selected and removed, and the page always shows the right one as selected', async () => {
  const { selectedId: first } = await ask('instances:list')
  const { instance, list } = await ask('instances:create', { name: 'Second' })
  // A new instance is selected at once, and changing the first one afterwards must not move the
  // selection back.
  assert.deepEqual([list.length, shownSelection()], [2, instance.id])

  const { instance: renamed } = await ask('instances:update', first, { name: 'First' })
  assert.deepEqual([renamed.name, shownSelection()], ['First', instance.id])
  assert.equal((await ask('instances:select', first)).instance.id, first)
  assert.equal(shownSelection(), first)

  // The selection is also a setting, so a change made through the settings must reach the list of
  // instances and the page too.
  await ask('settings:patch', { minecraft: { instanceId: instance.id } })
  assert.equal((await ask('instances:list')).selectedId, instance.id)
  assert.equal(shownSelection(), instance.id)

  const files = join(launcher.dataDir, 'instances', instance.id)
  assert.equal((await ask('instances:remove', instance.id)).instance.id, first)
  assert(existsSync(files), 'the files stay unless the player wants them gone')
  await assert.rejects(ask('instances:remove', first, true), /only instance/)
  // The jar appears while the launcher is running, and the message uses the new name, which shows
  // that the mods folder is being watched. The jar is taken away again so that later launches
  // don't find it.
  const added = join(launcher.dataDir, 'instances', String(first), 'game', 'mods', 'boats.jar')
  writeFileSync(added, 'a mod')
  await until(() => launcher.told('event:toast').some(({ message }) => message === '1 mod in First.'))
  rmSync(added)
  await assert.rejects(ask('instances:select', instance.id))
})

test('a game folder outside the launcher can be opened once it belongs to an instance', async () => {
  const gameDirOverride = join(folder, 'elsewhere')
  mkdirSync(gameDirOverride)
  // The same missing path is asked for twice. First it is refused because it belongs to no
  // instance, and after the update only because nothing is there. As it doesn't exist, the test
  // never opens a real window.
  await assert.rejects(ask('app:openPath', join(gameDirOverride, 'gone')), /doesn’t belong/)
  const { selectedId } = await ask('instances:list')
  await ask('instances:update', selectedId, { gameDirOverride })
  await assert.rejects(ask('app:openPath', join(gameDirOverride, 'gone')), /no longer there/)
  // Later tests look for the game inside the launcher's data folder, so the override must not
  // stay.
  await ask('instances:update', selectedId, { gameDirOverride: '' })
})

test('a picture is recognised by its content and stored only once', async () => {
  // Builds the start of a PNG: its signature, a chunk length of 13, the name IHDR, then the same
  // four bytes as width and height. The bytes 00 00 0f 00 give 3840 by 3840 points, and 00 00 59
  // d8 give 23000 by 23000. Latin-1 keeps one byte per character, where UTF-8 would make two of
  // \x89.
  const png = (size: string) => Buffer.from(`\x89PNG\r\n\x1a\n\0\0\0\rIHDR${size.repeat(2)}`, 'latin1')
  const cases: [string, string | Buffer, string | null][] = [
    ['photo.jpg', png('\0\0\x0f\0'), 'png'],
    ['sticker.png', `RIFF0000WEBPVP8X${'\0'.repeat(14)}`, 'webp'],
    ['short.png', Buffer.from('\x89PNG\r\n\x1a\n000', 'latin1'), null],
    // A file of 85 KB can hold this many points.
    ['bomb.png', png('\0\0\x59\xd8'), null],
    ['page.gif', '<svg onload="alert(1)"/>', null],
    ['huge.gif', Buffer.alloc(8 * 1024 * 1024 + 1, 'GIF89a'), null],
  ]
  // Names and contents disagree on purpose: photo.jpg holds a PNG and sticker.png a WebP. Refused
  // are a PNG that ends before its size, one with too many points, an SVG named as a GIF, and a
  // file one byte above 8 MiB.
  for (const [name, content, type] of cases) {
    const openFile = join(folder, name)
    writeFileSync(openFile, content)
    launcher.answerDialogs({ openFile })
    if (type === null) await assert.rejects(ask('instances:pickIcon'), /picture/, name)
    else {
      const picked = await ask('instances:pickIcon')
      assert.match(picked.url ?? '', new RegExp(`^app://branding/[0-9a-f]{40}\\.${type}$`))
      // Picking the same file again must give the same address. Two accepted files picked twice
      // make four picks, but only two files in the folder.
      assert.deepEqual(await ask('instances:pickIcon'), { url: picked.url, name })
    }
  }
  assert.equal(readdirSync(join(launcher.dataDir, 'branding')).length, 2)
  // Without a file to answer with, the dialog counts as closed, which is an ordinary answer and
  // not an error.
  launcher.answerDialogs({})
  assert.deepEqual(await ask('instances:pickIcon'), { url: null })
})

test('choosing another version drops the loader, and choosing the same one keeps it', async () => {
  const { selectedId } = await ask('instances:list')
  // Without a version this channel only makes suggestions; with one it changes the instance. The
  // check for versions tells the two kinds of answer apart for the compiler as well.
  const suggestions = await ask('versions:pick')
  assert('versions' in suggestions)
  assert.deepEqual([suggestions.suggested, suggestions.versions.length], [VERSION, 2])
  assert.equal((await ask('versions:search', '1.16')).total, 1)

  await ask('versions:pick', '1.16.5')
  const shown = launcher.told('event:state').findLast(({ settings }) => settings)?.settings
  assert.equal(
    Object(shown).minecraft.version,
    '1.16.5',
    'the page is told when choosing a version changes a setting',
  )
  const { result, status } = await ask('loader:install')
  assert.deepEqual([result.gameVersion, status.installed], ['1.16.5', true])
  // Reads the loader from the instance itself, not from what is on the disk. The two differ below:
  // after the change to the pre-release the instance has no loader, while its profile is still
  // listed as installed.
  const loaderOf = async () => (await ask('versions:installed', selectedId)).loader?.profile ?? null
  await ask('versions:pick', '1.16.5')
  assert.equal(await loaderOf(), result.profile)
  // Old pre-releases have names like this one.
  await ask('versions:pick', '1.14 Pre-Release 1')
  assert.equal(await loaderOf(), null)
  // An unknown instance gets the answer for the selected one instead of an error. No game has been
  // downloaded yet, so the list of games is empty and nothing is ready.
  const { installed, games, version, ready } = await ask('versions:installed', 'no such instance')
  assert.deepEqual([installed, games, version, ready], [[result.profile], [], '1.14 Pre-Release 1', false])
  assert.equal((await ask('settings:getAll')).settings.minecraft.version, '1.14 Pre-Release 1')

  const { instance: other } = await ask('instances:create', { name: 'Other' })
  // Creating an instance selects it, so the first one is selected again. Only then does the next
  // pick show that a version can be set for an instance that isn't selected, without touching the
  // one that is.
  await ask('instances:select', selectedId ?? '')
  await ask('versions:pick', '1.16.5', other.id)
  const versionOf = async (id: string | null) => (await ask('versions:installed', id ?? '')).version
  assert.deepEqual([await versionOf(selectedId), await versionOf(other.id)], [version, '1.16.5'])
  await ask('instances:remove', other.id)
})

test('an install can be cancelled, then done, then checked', async () => {
  await ask('versions:pick', VERSION)
  const address = services.files.addresses().find(url => url.includes('/lwjgl-glfw/'))
  assert(address)
  // One library never finishes downloading, which holds the install in its download phase for as
  // long as the test needs it there.
  world.route(address, { breaks: { how: 'stall' } })

  const cancelled = ask('versions:install', {})
  const running = await until(() => launcher.told('event:download').find(({ phase }) => phase === 'download'))
  const jobId = String(running.jobId)
  assert.equal(running.cancellable, true)
  const joined = ask('versions:install', {})
  // The expectation is attached at once and awaited later. Otherwise the launch could fail during
  // the cancelling with nobody handling it, and Node would report an unhandled rejection.
  const launched = assert.rejects(ask('play:launch', { demo: true }), { code: 'E_CANCELLED' })
  // Gives the launch time to get under way, because the recheck is refused only while a game is
  // being started.
  await sleep(1000)
  await assert.rejects(ask('versions:install', { recheck: true }), /being started/)
  assert.equal((await ask('versions:cancel', 'install_other')).cancelled, false)
  assert.equal((await ask('versions:cancel', jobId)).cancelled, true)
  assert.equal((await ask('versions:cancel', jobId)).cancelled, false)
  // A cancelled install is a normal result for everyone waiting for it, with the same job. Only
  // the launch fails, since it can't go on without the files.
  for (const wish of [cancelled, joined]) {
    assert.deepEqual(await wish, { jobId, summary: { cancelled: true, version: VERSION } })
  }
  await launched
  // Java has start events of its own, which don't count here. A single start for two installs and
  // a launch proves that they shared one job.
  const starts = launcher
    .told('event:download')
    .filter(({ phase, type }) => phase === 'start' && type !== 'java')
  assert.deepEqual(
    starts.map(event => event.jobId),
    [jobId],
    'whoever wants the same joins it',
  )
  assert.deepEqual(phasesOf(jobId).at(-1), 'cancelled')

  world.route(address, () => ({ body: services.files.get(address) }))
  const done = await ask('versions:install', {})
  assert(!done.summary.cancelled)
  assert.deepEqual(done.summary.failed, [])
  assert.deepEqual(phasesOf(done.jobId).slice(0, 3), ['plan', 'start', 'download'])
  assert.equal(phasesOf(done.jobId).at(-1), 'done')
  const { ready, games } = await ask('versions:installed')
  assert.deepEqual([ready, new Set(games)], [true, new Set([VERSION])])

  // Two checks at once: the first goes through and the second is refused instead of being queued.
  const checks = await Promise.allSettled([ask('versions:verify'), ask('versions:verify')])
  assert.deepEqual(
    checks.map(check => (check.status === 'fulfilled' ? check.value.healthy : 'refused')),
    [true, 'refused'],
  )
  const { jarId } = await ask('versions:verify')
  assert.notEqual(jarId, VERSION, 'the launch has begun with Fabric, which is checked as well')
  writeFileSync(join(launcher.dataDir, 'versions', jarId, `${jarId}.jar`), 'damaged')
  const objects = join(launcher.dataDir, 'assets', 'objects')
  const sound = readdirSync(objects, { recursive: true, encoding: 'utf8' })
    .map(name => join(objects, name))
    .find(path => statSync(path).isFile())
  assert(sound)
  // Zeros of the same length leave the size of the file right, so only a look at its content finds
  // the damage. With the jar above, that makes two broken files.
  writeFileSync(sound, Buffer.alloc(statSync(sound).size))
  assert.equal((await ask('versions:verify')).corrupt.count, 2)
  const last = launcher.told('event:download').at(-1)
  assert.deepEqual([last?.phase, Object(last?.summary).broken], ['done', 2])
  // Only a repair looks into every file, also if an install is running already.
  await Promise.all([ask('versions:install', {}), ask('versions:install', { recheck: true })])
  assert.equal((await ask('versions:verify')).healthy, true)
})

test('a failed install is reported once, and the next one can start', async () => {
  for (const attempt of [1, 2]) {
    await assert.rejects(ask('versions:install', { version: 'never heard of' }))
    // Counts over the whole run, so this also shows that the cancelled install above wasn't
    // reported as an error.
    const failures = launcher.told('event:download').filter(({ phase }) => phase === 'error')
    assert.equal(failures.length, attempt)
    assert(failures.at(-1)?.message)
  }
  await assert.rejects(ask('versions:install', { version: '' }), /No version/)
})

test('only a program that answers like Java can be chosen', async () => {
  const openFile = writeExecutable(join(folder, 'java'), '#!/bin/sh\necho hello\n')
  launcher.answerDialogs({ openFile })
  await assert.rejects(ask('java:browse'), /not a Java/)
  await assert.rejects(ask('java:validate', openFile), /not a Java/)
  // A refused program must not end up in the settings.
  assert.equal((await ask('settings:getAll')).settings.java.javaPath, '')

  // The same path now answers as Java 99. It is used although the version needs 21, because the
  // player's own choice comes first.
  writeExecutable(openFile, javaScript('99.0.1'))
  assert.equal((await ask('java:browse')).java?.major, 99)
  const { javas, resolution, requiredFor } = await ask('java:detect')
  assert(javas.some(({ path }) => path === openFile))
  assert.deepEqual([resolution.java?.path, resolution.requiredMajor, requiredFor], [openFile, 21, VERSION])
  // Takes the choice back, as the program is only a script that answers like Java and the launches
  // below need one that runs the game.
  await ask('settings:patch', { java: { javaPath: '', autoDetect: true } })
})

test('a Java runtime is installed with progress', async () => {
  const { java } = await ask('java:installRuntime', 21)
  assert('major' in java)
  assert.equal(java.major, 21)
  assert.deepEqual([phasesOf('runtime')[0], phasesOf('runtime').at(-1)], ['java', 'done'])
  await assert.rejects(ask('java:installRuntime', 7), /at least 8/)
})

test('the demo runs without an account until it is stopped, and a crash is reported', async () => {
  const { selectedId } = await ask('instances:list')
  // Silent messages are about the mods folder, and others about badges.
  const toasts = () => launcher.told('event:toast').filter(({ silent, kind }) => !silent && kind !== 'badge')
  const game = join(launcher.dataDir, 'instances', String(selectedId), 'game')
  await assert.rejects(ask('play:launch'), /Sign in/)
  const { server } = await ask('servers:add', { payload: { address: '192.168.178.20' } })
  await ask('servers:quickConnect', server.id)
  // Searches everything Discord was shown so far, not just the latest, so a state that was soon
  // replaced still counts. An activity can be null when nothing is shown.
  const friendsSee = (state: string) => until(() => discord.activities.some(shown => shown?.state === state))

  const started = await ask('play:launch', { demo: true })
  assert.deepEqual([started.instanceId, started.demo], [selectedId, true])
  // The server has no name yet, so friends see the name of the instance and not the address. Once
  // it is called Friends, the second launch shows that.
  await friendsSee('First')
  assert((await howStarted(game)).game.includes('--demo'))
  assert.equal((await ask('play:status')).running, true)
  await assert.rejects(ask('play:launch', { demo: true }), /already running/)
  await assert.rejects(ask('versions:install', {}), /Its game is running/)
  assert.equal((await ask('play:kill')).killed, true)
  const states = () => launcher.told('event:gameState').map(({ state }) => state)
  await until(() => (states().at(-1) === 'stopped' ? true : undefined))
  // The last four states belong to this launch alone. Being stopped by the player is no crash,
  // hence no message below.
  assert.deepEqual(states().slice(-4), ['preparing', 'starting', 'running', 'stopped'])
  assert.equal((await ask('play:kill')).killed, false)
  assert.deepEqual(toasts(), [])

  order(game, 'err java.lang.OutOfMemoryError: no room for the sky', 'exit 1')
  await ask('servers:update', server.id, { name: 'Friends' })
  await ask('play:launch', { demo: true })
  await friendsSee('On Friends')
  const toast = await until(() => toasts()[0])
  assert.equal(toast.kind, 'error')
  const { list } = await ask('instances:list')
  // Only the two launches that got going count, not those refused for the missing account or the
  // running game.
  assert.equal(list[0]?.launchCount, 2)
  assert.equal(toasts().length, 1)
  await launcher.click('.toast[data-kind="error"] .btn')
  const dialog = await launcher.waitFor(`document.querySelector('[data-dialog="crash-report"]')?.innerText`)
  assert.match(String(dialog), /ran out of memory[\s\S]*no room for the sky[\s\S]*Give the game more memory/)

  await ask('servers:remove', server.id)
  assert(!JSON.stringify(discord.activities).includes('192.168'), 'friends never see an address')
  await ask('settings:patch', { general: { discordRichPresence: false } })
  await until(() => discord.activities.at(-1) === null)
})

test('after a start that fails at the last moment, neither the page nor Discord shows a running game', async () => {
  const { selectedId } = await ask('instances:list')
  const logs = join(launcher.dataDir, 'instances', String(selectedId), 'game', 'logs')
  rmSync(logs, { recursive: true, force: true })
  // A file where the game needs a folder makes the launch fail after its preparations, when the
  // page has already been told that it is starting. It is removed below so that later launches
  // work.
  writeFileSync(logs, 'no folder')
  await assert.rejects(ask('play:launch', { demo: true }))
  rmSync(logs)
  const states = launcher.told('event:gameState').map(({ state }) => state)
  assert.deepEqual(states.slice(-2), ['starting', 'failed'])
  await launcher.waitFor(`document.querySelector('.play__button').dataset.state === 'idle'`)
  // Discord was switched off in the test before, so this asks what the launcher wants to show
  // instead of waiting for an activity.
  assert.match(String((await ask('discord:status')).presence.wanted), /^page:/)
})

test('every page is told the number of saved servers, and when the network goes down', async () => {
  await ask('servers:add', { payload: { address: 'play.example' } })
  await until(() => launcher.told('event:state').some(({ servers }) => Object(servers).count === 1))
  // Ends with the network up again, which later tests need.
  for (const isOnline of [false, true]) {
    world.setOnline(isOnline)
    await ask('net:check')
    await until(() => launcher.told('event:net').at(-1)?.online === isOnline)
  }
})

test('play time counts to the end, even if the game outlives its launcher', async () => {
  const before = (await ask('shell:state')).stats.totalPlaytimeMs
  const { selectedId } = await ask('instances:list')
  const game = join(launcher.dataDir, 'instances', String(selectedId), 'game')
  // Ten minutes are far more than the test takes, so the game can't end by itself while the
  // launcher is replaced.
  order(game, 'wait 600000')
  await ask('play:launch', { demo: true })
  await until(async () => (await ask('play:status')).running)
  const started = Date.now()
  // Unlike stop(), this leaves the game running. The new launcher has to find it and go on
  // counting.
  await launcher.kill()
  launcher = await start()
  await until(async () => (await ask('play:status')).running)
  // Measured from after the game was seen running until before it is stopped, so it is at most the
  // real play time, and the launcher must have counted at least as much.
  const playedMs = Date.now() - started
  await ask('play:kill')
  await until(async () => !(await ask('play:status')).running)
  const counted = (await ask('shell:state')).stats.totalPlaytimeMs - before
  assert(counted >= playedMs, `${counted} ms of ${playedMs} ms`)
})

test('a game ends with its launcher', async () => {
  const { pid } = await ask('play:launch', { demo: true })
  await launcher.stop()
  // Signal 0 sends nothing and only asks whether the process exists, so an error means that the
  // game is gone.
  assert.throws(() => process.kill(pid, 0))
})
