/*
 * Plays the launcher that comes after one that has exited without its game. The games are Node
 * scripts in real processes: `leaving-launcher.js` starts one on a data folder and exits, and
 * `findLeft` then initialises the services here on the same folder. From there `launch.init` has
 * to find the running or ended game by what is on disk. The tests share that folder and the state
 * of the services, so their order matters.
 */
import assert from 'node:assert/strict'
import { execFile, spawnSync } from 'node:child_process'
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import * as serverMods from '#app/main/services/brand-mods/index.js'
import * as instances from '#app/main/services/instances.js'
import { lastGameEnded, startGame } from '#app/main/services/minecraft/launch/game-process.js'
import * as launch from '#app/main/services/minecraft/launch/launch.js'
import { forgetGame, notedGame } from '#app/main/services/minecraft/launch/launch-notes.js'
import { paths } from '#app/main/services/paths.js'
import * as settings from '#app/main/services/settings.js'
import * as stats from '#app/main/services/stats/index.js'
import { saveAll } from '#app/main/services/store-file.js'
import { isRunning } from '#app/main/util/files.js'
import { removeOnceClosed } from '../../../../remove.js'
import { unixOnly } from '../../../../unix-only.js'
import { until } from '../../../../until.js'
import { specFor } from './spec.js'

const root = mkdtempSync(join(tmpdir(), 'pelto-left-game-'))
const java = join(root, process.platform === 'win32' ? 'java.exe' : 'java')
copyFileSync(process.execPath, java)
after(async () => {
  await launch.shutdown()
  settings.get().flush()
  instances.flush()
  await removeOnceClosed(root)
})

const leavingLauncher = fileURLToPath(new URL('leaving-launcher.js', import.meta.url))
const noSignals = unixOnly('needs signals')
/** The process of a game that hangs while it saves its world. Begun here, because it gets time for that. */
const hanging = noSignals ? undefined : quitWithHangingGame()

/**
 * Resolves once that launcher has exited, with the process it printed. It has a data folder of its
 * own, so it can run beside the tests that use `data`.
 */
async function quitWithHangingGame(): Promise<number> {
  // The lock comes last, because the launcher waits for it before it ends the game: by then the
  // game already ignores SIGTERM and `level.dat` exists. The interval keeps the process alive.
  const game = `process.on('SIGTERM', () => {}); setInterval(() => {}, 60_000); fs.mkdirSync('saves/Home', { recursive: true })
    for (const name of ['level.dat', 'session.lock']) fs.writeFileSync('saves/Home/' + name, '')`
  const args = [leavingLauncher, join(root, 'hanging'), java, '-e', game]
  const { stdout } = await promisify(execFile)(process.execPath, args, {
    env: { ...process.env, HANGS: '1' },
  })
  return Number(stdout)
}

/** Starts a game in a launcher that exits without it, and then most of this one. Returns the game's instance. */
function findLeft(game: string): { id: string; gameDir: string } {
  const data = join(root, 'data')
  // What this process still holds in memory goes to disk first, since the other launcher uses the
  // same folder. The inits below then load what that one has left.
  saveAll()
  const args = [leavingLauncher, data, java, '-e', game]
  const { status, stderr } = spawnSync(process.execPath, args, { encoding: 'utf8' })
  assert.equal(status, 0, stderr)
  settings.init(data)
  instances.init()
  stats.init()
  serverMods.init()
  return instances.selected() ?? { id: '', gameDir: '' }
}

test('a game goes on without its launcher, and the next one finds it and cleans up after it', async () => {
  const { id, gameDir } = findLeft('setTimeout(() => {}, 600_000)')
  launch.init()
  assert.ok(instances.isPlaying(id), 'nothing is deleted before that is known')
  await assert.rejects(lastGameEnded(), /still running/, 'and nothing is started')
  await until(() => launch.status().running)
  await assert.rejects(launch.launch({ instanceId: id }), /already running/)
  const earlier = { instanceId: id, captureFile: 'run-1.log' }
  launch.noteCrash(earlier)
  assert.deepEqual(await launch.untoldCrash(), earlier, 'as long as no page has shown it')
  launch.noteCrash(undefined)
  // The game before it can take longer to clean up after.
  forgetGame(process.pid)
  // The process given to `forgetGame` is this launcher's, not the game's, so the game's note has
  // to stay.
  assert.equal(notedGame()?.instanceId, id)

  mkdirSync(join(gameDir, 'logs'), { recursive: true })
  const written = join(gameDir, 'logs', 'latest.log')
  writeFileSync(written, '[Client thread/INFO]: (Session ID is token:secret-of-the-player:0123)\n')
  // Its logs stay where they are.
  instances.update(id, { gameDirOverride: join(root, 'elsewhere') })
  launch.kill()
  // The vanished note is the sign that the cleanup is over, so the log, the count and the playtime
  // are checked only after it.
  await until(() => !existsSync(paths.files.launches))
  assert.deepEqual(launch.status(), { running: false })
  assert.doesNotMatch(readFileSync(written, 'utf8'), /secret/)
  const { launchCount, playtimeMs = 0 } = instances.get(id) ?? {}
  assert.deepEqual([launchCount, playtimeMs > 0], [1, true])
})

test('the next launcher knows from its logs whether a left game has crashed', async () => {
  const ends: [boolean, string][] = []
  const stop = launch.on(event => {
    if (event.type === 'status' && event.state === 'stopped') ends.push([event.crashed, event.captureFile])
  })
  for (const [line, crashed] of [
    ['[20:10:01] [Render thread/ERROR]: Reported exception thrown!', true],
    ['[20:10:01] [Render thread/INFO]: Stopping!', false],
  ] as const) {
    // Both rounds exit with 1, so only the line in the log can tell a crash from a normal end.
    const endsWithLog = `setInterval(() => fs.existsSync('logs/latest.log') && process.exit(1), 50)`
    const { gameDir } = findLeft(endsWithLog)
    launch.init()
    await until(() => launch.status().running)
    const written = join(gameDir, 'logs', 'latest.log')
    // The game exits as soon as it sees the log, so the text is written under another name and the
    // log appears complete.
    writeFileSync(`${written}.new`, `${line}\n`)
    renameSync(`${written}.new`, written)
    await until(() => ends.length > 0)
    // Emptying the list makes the next round wait for its own end.
    const [end] = ends.splice(0)
    assert.equal(end?.[0], crashed)
    if (crashed) assert.equal(end?.[1], written)
  }
  stop()
})

test('a crash while no launcher is running is told by the next one', async () => {
  const crashes = `fs.writeFileSync('logs/latest.log', '[20:10:01] [Render thread/ERROR]: Reported exception thrown!')`
  const { id, gameDir } = findLeft(
    `setInterval(() => { if (fs.existsSync('now')) { ${crashes}; process.exit(1) } }, 50)`,
  )
  // The game crashes only once this file exists, and `findLeft` returns after its launcher has
  // exited, so no launcher is there to see it.
  writeFileSync(join(gameDir, 'now'), '')
  const { running } = JSON.parse(readFileSync(paths.files.launches, 'utf8'))
  // Without this wait, `init` could still find the game running, which is the case of the tests
  // above.
  await until(() => !isRunning(running.pid))
  launch.init()
  let crash: unknown
  launch.untoldCrash().then(found => {
    crash = found
  })
  await until(() => crash)
  assert.deepEqual(crash, { instanceId: id, captureFile: join(gameDir, 'logs', 'latest.log') })
})

test('a game that hangs while its launcher quits is ended later', { skip: noSignals }, async t => {
  const pid = await hanging
  assert.ok(pid)
  // If the wait below fails, the game would outlive the tests, as it ignores SIGTERM.
  t.after(() => isRunning(pid) && process.kill(pid, 'SIGKILL'))
  await until(() => !isRunning(pid))
})

const skip = process.platform !== 'win32' && 'Only Windows ends programs with such codes'
test('a game that a driver crashes at once has crashed, and one that Windows logs out has not', {
  skip,
}, async () => {
  // The games start in this process here, with the services that `findLeft` has initialised in the
  // tests above.
  serverMods.disable()
  const ends: boolean[] = []
  launch.on(event => event.type === 'status' && event.state === 'stopped' && ends.push(event.crashed))
  for (const code of ['0xc0000005', '0xc000013a']) {
    const instance = instances.create({ name: code, version: '1.21.11' })
    await startGame(specFor(instance, java, ['-e', `process.exit(${code})`]))
    // One game has to stop before the next starts, so that `ends` has their results in the order
    // of the codes.
    await until(() => !launch.status().running)
  }
  assert.deepEqual(ends, [true, false])
})
