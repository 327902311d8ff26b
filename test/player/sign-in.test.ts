/** Each way of signing in, from a first start to a game that knows who plays, and what stays behind on the way. */
import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, afterEach, before, beforeEach, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import type { LoginFlowEvent } from '#app/shared/records/accounts.js'
import { type Launcher, startLauncher } from '../launcher.js'
import { startWorld } from '../world/file-server.js'
import { GAME_ORIGINS, playGame } from '../world/game-services.js'
import { playJava } from '../world/java-services.js'
import { type Player, playSignIn } from '../world/sign-in.js'
import { compileGame, howStarted, order } from '../world/stand-in-game/game.js'

const LIMIT_MS = 60_000
const COPIED = 'meet me at the frozen lake'

const folder = mkdtempSync(join(tmpdir(), 'pelto-sign-in-'))
const world = await startWorld()
const signIn = playSignIn(world)
const { ledger, players } = signIn
const [alex, sam] = players
let launcher: Launcher

before(() => {
  const game = compileGame()
  playGame(world, { versions: ['26.2'], clientFiles: game.classes })
  const runtimes = playJava(world)
  runtimes.publish('java-runtime-epsilon', '25.0.1', {
    'bin/java': runtimes.file('bin/java', game.javaProgram('25.0.1'), true),
  })
})
after(async () => {
  await world.close()
  rmSync(folder, { recursive: true, force: true })
})

beforeEach(async () => {
  const routes = JSON.parse(readFileSync(await world.writeRoutes(folder, GAME_ORIGINS), 'utf8'))
  launcher = await startLauncher({
    routes: { ...routes, ...signIn.routes },
    // Without a session bus the launcher can't reach the tester's own store of secrets.
    env: { DBUS_SESSION_BUS_ADDRESS: 'disabled:' },
  })
})
afterEach(async () => {
  await launcher.stop()
  signIn.microsoft.isPageDown = false
  signIn.game.tokenLifetime = 86_400
  assert.deepEqual(ledger.mistakes.splice(0), [], 'the real services would have understood everything')
})

const gameFolder = () => join(launcher.dataDir, 'instances', 'pelto-smp', 'game')

/** The first launch installs it. */
async function chooseVersion(): Promise<void> {
  const { selectedId } = await launcher.ask('instances:list')
  await launcher.ask('instances:update', selectedId, { version: '26.2' })
}

/** Starts the game and gives the token that it got. */
async function playAs({ id, name }: Player): Promise<string> {
  await launcher.ask('play:launch')
  const { game } = await howStarted(gameFolder())
  const after = (option: string) => game[game.indexOf(option) + 1]
  assert.deepEqual([after('--username'), after('--uuid')], [name, id])
  const token = after('--accessToken') ?? ''
  assert.equal(ledger.find('game-token', token)?.player?.id, id)
  return token
}

const gameEnds = () => launcher.waitFor(`pelto.invoke('play:status').then(({ running }) => !running)`)

/** What the page was told last about a sign-in that has ended. */
async function endOfSignIn(): Promise<LoginFlowEvent> {
  for (let waited = 0; waited < LIMIT_MS; waited += 20) {
    const flow = launcher.events.findLast(({ name }) => name === 'event:loginFlow')?.detail
    const { status } = Object(flow)
    if (flow && !['waiting', 'exchanging', 'finishing'].includes(status)) return Object(flow)
    await sleep(20)
  }
  throw new Error('The sign-in never ended')
}

/** What the clipboard holds, pasted into a field as the player would. */
async function pasted(): Promise<unknown> {
  await launcher.evaluate(`{
    const field = document.body.appendChild(document.createElement('textarea'))
    field.id = 'pasted'
    field.focus()
  }`)
  await launcher.run(async ({ windows }) => {
    const inspector = windows.all()[0]?.page.inspect()
    await inspector?.attach()
    await inspector?.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'v', commands: ['paste'] })
    await inspector?.detach()
  })
  return launcher.evaluate(`document.getElementById('pasted').value`)
}

/** Where in a text a secret can be seen, or a good part of one. */
function findSecrets(place: string, text: string): string[] {
  const parts = ledger.secrets.flatMap(secret => [secret.slice(-40), secret.slice(60, 100)]).filter(Boolean)
  return parts.filter(part => text.includes(part)).map(part => `${place} holds ${part}`)
}

/** Of all processes but the game's own. */
function findInProcesses(): string[] {
  if (!existsSync('/proc/self/cmdline')) return []
  return readdirSync('/proc').flatMap(pid => {
    if (!/^\d+$/.test(pid)) return []
    try {
      const started = readFileSync(`/proc/${pid}/cmdline`, 'utf8')
      return started.includes('net.minecraft.client.main.Main') ? [] : findSecrets(`process ${pid}`, started)
    } catch {
      return []
    }
  })
}

function findInFiles(): string[] {
  return readdirSync(launcher.dataDir, { recursive: true, withFileTypes: true }).flatMap(entry => {
    if (!entry.isFile()) return []
    const path = join(entry.parentPath, entry.name)
    try {
      return findSecrets(path, readFileSync(path, 'latin1'))
    } catch {
      // The browser takes its files away by itself.
      return []
    }
  })
}

test('signed in through the window, played, crashed and quit: no token is left anywhere', async () => {
  await chooseVersion()
  await launcher.run(({ clipboard }, text) => clipboard.writeText(text), COPIED)
  // So short that the launch needs another one.
  signIn.game.tokenLifetime = 30
  const { mode } = await launcher.ask('accounts:beginLogin')
  assert.equal(mode, 'window')

  const reach = await signIn.page.run(`(async () => {
    const outcome = work => Promise.resolve().then(work).then(() => 'reached', () => 'refused')
    const load = address => new Promise((resolve, reject) => {
      const picture = new Image()
      picture.onload = resolve
      picture.onerror = reject
      picture.src = address
    })
    return {
      globals: Object.keys(window).filter(name => /pelto|launcher|bridge|invoke/i.test(name)),
      opener: window.opener === null && window.parent === window,
      requests: await Promise.all([
        outcome(() => fetch('app://launcher/index.html')),
        outcome(() => fetch('https://launcher.app.localhost/index.html')),
        outcome(() => load('app://assets/launcher_mark.png')),
        outcome(() => load('https://assets.app.localhost/launcher_mark.png')),
        outcome(() => fetch('file:///etc/hostname')),
      ]),
      cookies: document.cookie,
    }
  })()`)
  assert.deepEqual(reach, { globals: [], opener: true, requests: Array(5).fill('refused'), cookies: '' })

  await signIn.page.signIn(alex)
  const found = findInProcesses()
  const { status, name, error } = await endOfSignIn()
  assert.deepEqual([status, name, error], ['done', alex.name, undefined])

  signIn.game.tokenLifetime = 86_400
  const token = await playAs(alex)
  found.push(...findInProcesses())
  await launcher.ask('play:kill')
  await gameEnds()
  order(
    gameFolder(),
    `out Session ID is token:${token}:${alex.id}`,
    `err Error: --accessToken ${token}`,
    'exit 1',
  )
  await launcher.ask('play:launch').catch(problem => {
    found.push(...findSecrets('an error', String(problem)))
  })
  await howStarted(gameFolder())
  await gameEnds()
  rmSync(join(gameFolder(), 'orders.txt'))
  assert.equal(await pasted(), COPIED, 'the clipboard still holds what the player copied')
  const runs = join(gameFolder(), 'logs', 'launcher')
  const captured = readdirSync(runs).map(name => readFileSync(join(runs, name), 'utf8'))
  assert.match(
    captured.join(),
    /Session ID is \[hidden\]/,
    'what the game printed is kept, but for the token',
  )

  const files = findInFiles()
  await launcher.run(({ application }) => application.quit()).catch(() => {})
  const { output } = await launcher.ended
  found.push(...files, ...findSecrets('the terminal', output), ...findInFiles())
  found.push(...findSecrets('the page', JSON.stringify(launcher.events)))
  assert.deepEqual(found, [])
  const stored = readFileSync(join(launcher.dataDir, 'accounts.json'), 'utf8')
  assert(stored.includes(alex.name), 'the search had something to look through')
  assert(findSecrets('a text', `x${token}`).length > 0, 'the search finds a token where there is one')
})

test('a launcher that is killed during a sign-in leaves nobody signed in at Microsoft', async () => {
  const sessions = join(launcher.dataDir, 'browser', 'throw-away')
  await launcher.ask('accounts:beginLogin')
  await signIn.page.run(`document.cookie = 'signed-in=yes; max-age=1000'`)
  assert.equal(readdirSync(sessions).length, 1)
  await launcher
    .run(({ application }) => {
      application.relaunch()
      application.exit(0)
    })
    .catch(() => {})
  await launcher.restarted()
  for (let waited = 0; readdirSync(sessions).length > 0; waited += 50) {
    assert(waited < LIMIT_MS, 'the session of the sign-in is still there')
    await sleep(50)
  }
})

test('where no sign-in page can be shown, a code does it', async () => {
  await chooseVersion()
  signIn.microsoft.isPageDown = true
  const start = await launcher.ask('accounts:beginLogin')
  assert(start.mode === 'device')
  signIn.microsoft.enterCode(start.userCode, sam)
  assert.equal((await endOfSignIn()).status, 'done')
  await playAs(sam)
})

test('a pasted session plays, and the game always starts with the account that is shown', async () => {
  await chooseVersion()
  await launcher.ask('accounts:addSession', `"accessToken": "${signIn.game.tokenFor(alex)}",`)
  const { accounts } = await launcher.ask('accounts:addSession', signIn.game.tokenFor(sam))
  assert.equal(accounts.active?.name, alex.name)
  await playAs(alex)
  await launcher.ask('play:kill')
  await gameEnds()
  assert.equal((await launcher.ask('accounts:setActive', sam.id)).active?.name, sam.name)
  await playAs(sam)
})
