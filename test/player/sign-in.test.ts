/**
 * Every way of signing in, from a first start to a game that knows the player, and everything that must not
 * be left behind.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, afterEach, before, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { MS_OAUTH } from '#app/shared/constants.js'
import { type Launcher, type LauncherOptions, startLauncher } from '../launcher.js'
import { remove } from '../remove.js'
import { until } from '../until.js'
import { startWorld } from '../world/file-server.js'
import { type Player, playSignIn } from '../world/sign-in.js'
import { howStarted, order } from '../world/stand-in-game/game.js'
import { playWholeGame } from '../world/whole-game.js'

/**
 * Takes a launcher through signing in by window, by code and by pasted session, and reads from the
 * arguments of the game which player it got. The services in `world` answer the launcher, while
 * `ledger` knows which tokens they gave out and which requests were wrong. `findSecrets` looks for
 * those tokens in processes, files and output. After a test the launcher is stopped, its data
 * deleted and the services put back, so the next one begins with a first start.
 */
const LIMIT_MS = 60_000
const PLAY = '.play__button[data-state="idle"]:not([data-busy="true"])'
/** What the launcher is being told when the computer falls asleep. */
const SLEEPING = 'https://api.modrinth.com/v2/asleep'
const COPIED = 'meet me at the frozen lake'

const folder = mkdtempSync(join(tmpdir(), 'pelto-sign-in-'))
const world = await startWorld()
const signIn = playSignIn(world)
const { ledger, players } = signIn
const [alex, sam] = players
let launcher: Launcher

before(() => {
  playWholeGame(world)
})
after(async () => {
  await world.close()
  remove(folder)
})

// The launcher has to stop before its folder is deleted. The two values after that are changed by
// tests, and would otherwise carry over into the next one.
afterEach(async () => {
  await launcher.stop()
  rmSync(join(folder, 'data'), { recursive: true, force: true })
  signIn.microsoft.isPageDown = false
  signIn.game.tokenLifetime = 86_400
  // `splice(0)` empties the list while reading it, so a mistake is counted against one test and
  // not against those that follow.
  assert.deepEqual(ledger.mistakes.splice(0), [], 'the real services would have accepted every request')
})

/** Before a test's first start, there is no data folder yet. */
async function start(options: LauncherOptions = {}): Promise<void> {
  launcher = await startLauncher({
    ...options,
    dataDir: join(folder, 'data'),
  })
}

const gameFolder = () => join(launcher.dataDir, 'instances', 'pelto-smp', 'game')

const reads = (selector: string, text: string) => launcher.reads(selector, text, LIMIT_MS)

/** Goes through the setup after the account step, with one click for each step. */
async function takeLastSteps(): Promise<void> {
  for (const [title, text] of [
    ['Choose a game version', 'has 26.2 now'],
    ['How much memory?', ' found'],
    ['Choose your look', 'Frost'],
    ['Ready to play', '26.2'],
  ] as const) {
    // The heading is awaited before the click, because three of the steps share a button called
    // `Continue` and a quick second click could hit the step before.
    await reads('.wizard__head', title)
    await reads('.wizard__body', text)
    await launcher.clickButton(title === 'Ready to play' ? 'Start playing' : 'Continue')
  }
}

/** Clicks Play and returns the token that the game got. */
async function playAs({ id, name }: Player): Promise<string> {
  await launcher.click(PLAY)
  const { game } = await howStarted(gameFolder())
  const after = (option: string) => game[game.indexOf(option) + 1]
  assert.deepEqual([after('--username'), after('--uuid')], [name, id])
  assert(!game.includes('--demo'))
  const token = after('--accessToken') ?? ''
  // The token must be one that the services gave to this player; a made-up one or one of somebody
  // else fails here.
  assert.equal(ledger.find('game-token', token)?.player?.id, id)
  return token
}

const gameEnds = () => launcher.waitFor(`pelto.invoke('play:status').then(({ running }) => !running)`)

/** Pastes the clipboard into a field, as the player would, and returns the text. */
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

/** Where a text contains a secret, or a large part of one. */
function findSecrets(place: string, text: string): string[] {
  // Two pieces of each secret are looked for, so one that was cut short can still be noticed: its
  // last 40 characters, and those from 60 to 99. For a secret of 50 characters the second piece is
  // empty and is removed, as an empty text would be found everywhere.
  const parts = ledger.secrets.flatMap(secret => [secret.slice(-40), secret.slice(60, 100)]).filter(Boolean)
  return parts.filter(part => text.includes(part)).map(part => `${place} holds ${part}`)
}

/** Searches all processes except the game itself. */
function findInProcesses(): string[] {
  if (!existsSync('/proc/self/cmdline')) return []
  return readdirSync('/proc').flatMap(pid => {
    if (!/^\d+$/.test(pid)) return []
    try {
      const started = readFileSync(`/proc/${pid}/cmdline`, 'utf8')
      // The game gets its token as an argument and is left out. A process that ends between the
      // listing and the reading throws, and counts as holding nothing.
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
      // `latin1` gives one character for each byte, so tokens can be found in binary files too.
      return findSecrets(path, readFileSync(path, 'latin1'))
    } catch {
      // The browser deletes its files by itself.
      return []
    }
  })
}

test('a new player signs in, plays, crashes and quits, and no token is left anywhere', async () => {
  // Its files are searched, and only a complete browser keeps a history.
  await start({ windows: true })
  await launcher.run(({ clipboard }, text) => clipboard.writeText(text), COPIED)
  // So short that the launch needs a new one.
  signIn.game.tokenLifetime = 30
  await reads('.wizard__head', 'Welcome')
  await launcher.clickButton('Continue')
  await launcher.clickButton('Sign in with Microsoft')

  // Tries from inside the sign-in page what a web page must not be able to do. `outcome` turns any
  // result into `reached` or `refused`, even if the call throws at once. Pictures are tried beside
  // `fetch`, since a page may show pictures from places whose content it can't read.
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
  await reads('.wizard', `${alex.name} plays when you press Play.`)
  await launcher.clickButton('Continue')
  await takeLastSteps()

  signIn.game.tokenLifetime = 86_400
  const token = await playAs(alex)
  found.push(...findInProcesses())
  await launcher.ask('play:kill')
  await gameEnds()
  // In its next run the game prints the token in two forms and fails, so the token could reach the
  // error message and the saved log.
  order(
    gameFolder(),
    `out Session ID is token:${token}:${alex.id}`,
    `err Error: --accessToken ${token}`,
    'exit 1',
  )
  // The last launch is over only a moment after its game.
  const outcome = await launcher.waitFor(`pelto.invoke('play:launch').then(
    () => 'started',
    ({ message }) => !message.includes('already being started') && message,
  )`)
  found.push(...findSecrets('an error', String(outcome)))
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

  // The files are searched while the launcher runs and again after it has quit, as some may exist
  // at only one of these times.
  const files = findInFiles()
  await launcher.run(({ application }) => application.quit()).catch(() => {})
  const { output } = await launcher.ended
  found.push(...files, ...findSecrets('the terminal', output), ...findInFiles())
  found.push(...findSecrets('the page', JSON.stringify(launcher.events)))
  assert.deepEqual(found, [])
  // An empty list of findings also comes from a search that sees nothing. These checks show that
  // the account file was there to read and that a token in a text is found.
  const stored = readFileSync(join(launcher.dataDir, 'accounts.json'), 'utf8')
  assert(stored.includes(alex.name), 'the search had something to look through')
  assert(findSecrets('a text', `x${token}`).length > 0, 'the search finds a token where there is one')
})

test('a launcher that is killed during a sign-in leaves nobody signed in at Microsoft', async () => {
  await start()
  const sessions = join(launcher.dataDir, 'browser', 'throw-away')
  await launcher.ask('accounts:beginLogin')
  // With `max-age` this is more than a cookie for the session, so the browser may write it to
  // disk, where it has to be deleted.
  await signIn.page.run(`document.cookie = 'signed-in=yes; max-age=1000'`)
  assert.equal(readdirSync(sessions).length, 1)
  await launcher
    .run(({ application }) => {
      application.relaunch()
      application.exit(0)
    })
    .catch(() => {})
  await launcher.restarted()
  // The new launcher may clear the folder a little later, so this looks every 50 ms and gives up
  // after about 60 seconds, which is 1200 rounds.
  for (let waited = 0; readdirSync(sessions).length > 0; waited += 50) {
    assert(waited < LIMIT_MS, 'the session of the sign-in is still there')
    await sleep(50)
  }
})

test('if no sign-in page can be shown, the player signs in with a code, even while the launcher is minimised', async () => {
  await start({ windows: true })
  signIn.microsoft.isPageDown = true
  await launcher.clickButton('Skip setup')
  const { selectedId } = await launcher.ask('instances:list')
  await launcher.ask('instances:update', selectedId, { version: '26.2' })
  await launcher.click(PLAY)
  await reads('.modal', 'Play without an account?')
  await launcher.clickButton('Sign in', '.modal')
  await launcher.clickButton('Sign in with Microsoft')
  const code = await launcher.waitFor(`document.querySelector('.signin__code')?.innerText`, LIMIT_MS)
  await launcher.run(({ windows }) => windows.all()[0]?.minimise())
  signIn.microsoft.enterCode(String(code), sam)
  await launcher.waitFor(`pelto.invoke('accounts:list').then(({ active }) => active)`, LIMIT_MS)
  await launcher.run(({ windows }) => windows.all()[0]?.restore())
  await launcher.waitFor(`!document.querySelector('.modal')`)

  // While the computer sleeps, the sign-in runs out, and the connections die.
  world.route(SLEEPING, [{ breaks: { how: 'stall' } }, {}])
  // Not awaited, since the first answer stalls. The request runs in the main process through the
  // launcher's own client, and can succeed only by a new attempt, which gets the second answer.
  const answered = launcher.run(async ({ application }, address) => {
    const { send } = await import(`${application.applicationFolder()}/dist/program/main-util-http-client.js`)
    return (await send(address, { headers: {} })).statusCode
  }, SLEEPING)
  await until(() => world.count(SLEEPING) > 0)
  const renewals = () => world.count(MS_OAUTH.entra.token)
  const before = renewals()
  // The clock jumps two days ahead and goes on from there, as the old `now` is still called inside
  // the new one.
  await launcher.run(() => {
    const { now } = Date
    Date.now = () => now() + 2 * 86_400_000
  })
  await until(() => renewals() > before)
  // If no answer comes within 60 seconds, the race gives `nothing` and the check fails instead of
  // hanging. With `ref: false` the timer doesn't keep the test process running.
  assert.equal(await Promise.race([answered, sleep(LIMIT_MS, 'nothing', { ref: false })]), 200)
  await playAs(sam)
})

test('pasted sessions play, and the game always starts with the account that is shown', async () => {
  // A complete browser could keep what is typed.
  await start({ windows: true })
  await launcher.clickButton('Continue')
  await launcher.click('.session .switch')
  await launcher.click('.session .input')
  // The text is a piece of JSON, with name, quotes and comma, and the launcher has to find the
  // token inside. Further down, the bare token is typed.
  await launcher.type(`"accessToken": "${signIn.game.tokenFor(alex)}",`)
  await launcher.clickButton('Continue')
  await takeLastSteps()
  await playAs(alex)
  await launcher.ask('play:kill')
  await gameEnds()

  await launcher.press('Control+k')
  await launcher.type('switch account')
  await reads('.palette', 'Switch account')
  await launcher.press('Enter')
  await launcher.clickButton('Add an account…')
  await launcher.click('.session .input')
  await launcher.type(signIn.game.tokenFor(sam))
  await launcher.press('Enter')
  await launcher.waitFor(`!document.querySelector('.modal')`)
  // Adding an account must not switch to it: the first one stays active until the player chooses.
  assert.equal((await launcher.ask('accounts:list')).active?.name, alex.name)

  await launcher.press('Control+k')
  await launcher.type('switch account')
  await reads('.palette', 'Switch account')
  await launcher.press('Enter')
  await launcher.clickButton(sam.name, '.modal')
  await launcher.clickButton('Switch')
  await reads('.account-chip__name', sam.name)
  await playAs(sam)
  await launcher.run(({ application }) => application.quit()).catch(() => {})
  await launcher.ended
  assert.deepEqual(findInFiles(), [])
})

test('after quitting in the middle of the setup, everything is as it was', async () => {
  await start()
  // Quits in the regular way and expects code 0. The three starts of this test share one data
  // folder, which `afterEach` deletes only at the end.
  const quit = async () => {
    await launcher.run(({ application }) => application.quit()).catch(() => {})
    assert.equal((await launcher.ended).code, 0)
  }
  await launcher.click('.wizard .switch')
  await launcher.clickButton('Continue')
  await launcher.clickButton('Sign in with Microsoft')
  await reads('.signin', 'Finish in the Microsoft window')
  await quit()

  await start()
  await reads('.wizard__head', 'Welcome')
  assert.equal(await launcher.evaluate(`document.querySelector('.wizard .switch').ariaChecked`), 'false')
  await launcher.clickButton('Continue')
  await launcher.click('.session .input')
  await launcher.type(signIn.game.tokenFor(sam))
  await launcher.clickButton('Continue')
  await reads('.wizard__body', 'has 26.2 now')
  await launcher.clickButton('Continue')
  await launcher.evaluate(`document.querySelector('.wizard .range').focus()`)
  await launcher.press('ArrowRight')
  await quit()

  await start()
  // The last quit came at the step for the memory, but the setup goes on one step earlier, with
  // the version still chosen. The account step is not asked again.
  await reads('.wizard__head', 'Choose a game version')
  await launcher.waitFor(
    `document.querySelector('.version-row[aria-pressed="true"]')?.innerText.includes('26.2')`,
  )
  await launcher.clickButton('Continue')
  // This is the value after the one press of the arrow key, so it was kept without `Continue`.
  await reads('.wizard .range-value', '4.5 GB')
  assert.equal((await launcher.ask('accounts:list')).active?.name, sam.name)
})
