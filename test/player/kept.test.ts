/** Everything that the launcher has confirmed is still there if it is killed at that moment. */
import assert from 'node:assert/strict'
import { type ChildProcess, spawn } from 'node:child_process'
import {
  appendFileSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  writeFileSync,
} from 'node:fs'
import { createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, afterEach, type TestContext, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import type { SettingsPatch } from '#app/shared/records/settings.js'
import { type Launcher, startLauncher } from '../launcher.js'
import { findProcesses } from '../processes.js'
import { remove } from '../remove.js'
import { until } from '../until.js'
import { startWorld } from '../world/file-server.js'
import { playSignIn } from '../world/sign-in.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-kept-'))
const dataDir = join(folder, 'data')
const SETUP_DONE = { general: { wizardCompleted: true } }
const world = await startWorld()
const signIn = playSignIn(world)
const [alex] = signIn.players
/** Accepts every connection and never answers, like a password store that waits for its own password. */
const callers: Socket[] = []
const silentStore = createServer(socket => callers.push(socket.resume())).listen(join(folder, 'bus'))
let launcher: Launcher

async function start(settings?: SettingsPatch): Promise<void> {
  launcher = await startLauncher({ dataDir, ...(settings && { settings }) })
}

afterEach(async () => {
  await launcher.stop()
  remove(dataDir)
})
after(async () => {
  for (const caller of callers) caller.destroy()
  silentStore.close()
  await world.close()
  remove(folder)
})

/** The content of a file at the moment when the page gets the reply. */
function storedAfter(request: string, file: string): Promise<string> {
  return launcher.run(
    async ({ windows }, [script, path]) => {
      await windows.all()[0]?.page.evaluate(script)
      return process.getBuiltinModule('node:fs').readFileSync(path, 'utf8')
    },
    [request, join(dataDir, file)] as const,
  )
}

/** Starts a program that counts as the running game of an earlier launcher, because it is called `java`. */
function leaveGame(t: TestContext, captureFile = ''): ChildProcess {
  copyFileSync('/bin/sleep', join(folder, 'java'))
  const game = spawn(join(folder, 'java'), ['600'])
  t.after(() => game.kill('SIGKILL'))
  mkdirSync(dataDir, { recursive: true })
  const about = { startedAt: Date.now(), instanceId: 'pelto-smp', versionId: '1.21', captureFile }
  writeFileSync(join(dataDir, 'launches.json'), JSON.stringify({ running: { pid: game.pid, ...about } }))
  return game
}

test('a request is confirmed only once its changes are on the disk', async () => {
  await start(SETUP_DONE)
  const token = signIn.game.tokenFor(alex)
  const steps: [request: string, file: string, holds: string | RegExp][] = [
    [`'accounts:addSession', '${token}'`, 'accounts.json', alex.name],
    [`'accounts:remove', '${alex.id}'`, 'accounts.json', /"records": \[\]/],
    [`'servers:add', { address: 'play.example.com' }`, 'servers.json', 'play.example.com'],
    [`'instances:create', { name: 'Second' }`, 'instances.json', 'Second'],
    [`'instances:remove', 'second', true`, 'instances.json', /"selected": "pelto-smp"/],
    [`'app:completeWizard'`, 'settings.json', /"wizardCompleted": true/],
    [`'ai:setKey', 'sk-0123456789abcdef0123'`, 'ai.json', /"id": "player"/],
  ]
  for (const [request, file, holds] of steps) {
    const stored = await storedAfter(`pelto.invoke(${request})`, file)
    assert.ok(
      typeof holds === 'string' ? stored.includes(holds) : holds.test(stored),
      `${request}: ${stored}`,
    )
  }
})

test('a password store that never answers blocks nothing, and nobody is signed out', async () => {
  await start(SETUP_DONE)
  // Used only from now on, because the browser wouldn't start without an answer.
  const useSilentStore = () =>
    launcher.run(
      (_, path) => {
        process.env.DBUS_SESSION_BUS_ADDRESS = `unix:path=${path}`
      },
      join(folder, 'bus'),
    )
  await useSilentStore()
  const request = `pelto.invoke('accounts:addSession', '${signIn.game.tokenFor(alex)}')`
  const signedIn = storedAfter(request, 'accounts.json')
  const caller = await until(() => callers[0])
  await launcher.ask('accounts:list')
  assert.equal(caller.closed, false, 'other requests are answered while the store is still being asked')
  assert.ok((await signedIn).includes(alex.name))
  await launcher.kill()

  await start()
  await useSilentStore()
  assert.equal((await launcher.ask('accounts:list')).active?.name, alex.name)
  assert.equal((await launcher.ask('accounts:refreshSkin')).account.name, alex.name, 'the token can be read')
})

test('a game that has outlived its launcher is watched, and the window stays open', {
  skip: process.platform === 'win32' && 'needs a program that sleeps',
}, async t => {
  const logs = join(dataDir, 'instances', 'pelto-smp', 'game', 'logs')
  mkdirSync(logs, { recursive: true })
  const game = leaveGame(t, join(logs, 'out.log'))
  await start({ ...SETUP_DONE, minecraft: { closeLauncherOnLaunch: true, showGameLog: false } })
  await launcher.waitFor(`pelto.invoke('play:status').then(({ running }) => running)`)
  await launcher.ask('logs:liveStart')
  const told = () => JSON.stringify(launcher.told('event:gameLog'))
  for (const end = Date.now() + 20_000; !told().includes('still here'); await sleep(100)) {
    assert.ok(Date.now() < end, told())
    appendFileSync(join(logs, 'latest.log'), 'still here\n')
  }
  appendFileSync(join(logs, 'latest.log'), 'Session ID is token:of-last-week\n')
  game.kill('SIGKILL')
  await launcher.waitFor(`pelto.invoke('play:status').then(({ running }) => !running)`)
  const isHidden = () => !readFileSync(join(logs, 'latest.log'), 'utf8').includes('of-last-week')
  for (const end = Date.now() + 20_000; !isHidden(); await sleep(50)) assert.ok(Date.now() < end)
})

test('quitting ends the game, and its play time is kept', {
  skip: process.platform === 'win32' && 'needs a program that sleeps',
}, async t => {
  const game = leaveGame(t)
  const hour = 3_600_000
  const open = { instanceId: 'pelto-smp', startedAt: Date.now() - hour, seenAt: Date.now(), playedMs: hour }
  writeFileSync(join(dataDir, 'stats.json'), JSON.stringify({ open }))
  await start(SETUP_DONE)
  await launcher.waitFor(`pelto.invoke('play:status').then(({ running }) => running)`)
  await launcher.stop()
  assert.equal(existsSync(join(dataDir, 'launches.json')), false)
  assert.ok(JSON.parse(readFileSync(join(dataDir, 'stats.json'), 'utf8')).totalPlaytimeMs >= hour)
  assert.equal(await until(() => game.signalCode), 'SIGTERM')
})

test('a change is kept if the player quits right after it, and whoever loses all settings still finds their worlds', async () => {
  const gameDir = join(folder, 'all games')
  mkdirSync(gameDir, { recursive: true })
  await start({ ...SETUP_DONE, minecraft: { gameDir } })
  const folders = async () => (await launcher.ask('instances:list')).list.map(({ gameDir }) => gameDir)
  await launcher.ask('settings:patch', { minecraft: { useInstanceGameDir: false } })
  assert.deepEqual(await folders(), [gameDir])
  await launcher.ask('settings:patch', { minecraft: { autoConnect: 'last.example' } })
  await launcher.run(({ application }) => {
    // The launcher waits 15 s for what never finishes saving.
    const { setTimeout } = globalThis
    const hurried = (action: () => void, ms?: number) => setTimeout(action, ms === 15_000 ? 500 : ms)
    globalThis.setTimeout = Object.assign(hurried, setTimeout)
    application.on('aboutToQuit', () => new Promise(() => {}))
  })
  assert.equal((await launcher.stop()).code, 0)
  assert.match(readFileSync(join(dataDir, 'settings.json'), 'utf8'), /last\.example/)
  writeFileSync(join(dataDir, 'settings.json'), '')
  await start()
  assert.deepEqual(await folders(), [gameDir])
})

test('a game goes on saving its world if the system closes the window first, as at a logout', {
  skip: process.platform !== 'linux' && 'finds the browser in /proc',
}, async t => {
  const game = leaveGame(t)
  await start(SETUP_DONE)
  await launcher.waitFor(`pelto.invoke('play:status').then(({ running }) => running)`)
  const isBrowser = (command: string) => command.includes(dataDir) && !command.includes('--type=')
  for (const id of findProcesses(isBrowser)) process.kill(id, 'SIGTERM')
  await launcher.ended
  assert.equal(game.signalCode, null)
})
