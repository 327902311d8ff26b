/** A long session with everything in it, and a check of what the launcher has sent to each service. */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { API } from '#app/shared/constants.js'
import { type Launcher, runLauncher, startLauncher } from '../launcher.js'
import { crashReport, trace } from '../main/services/crash-analyzer/game-logs.js'
import { remove } from '../remove.js'
import { until } from '../until.js'
import { playDiscord } from '../world/discord.js'
import { startWorld } from '../world/file-server.js'
import { jar } from '../world/jar.js'
import { playSignIn } from '../world/sign-in.js'
import { type Order, order } from '../world/stand-in-game/game.js'
import { playWholeGame } from '../world/whole-game.js'

/**
 * One minute is the limit for steps that wait for a sign-in, an install, a game or an answer.
 */
const LIMIT_MS = 60_000
/**
 * The button matches only while it is idle and not busy, so a click waits until a press would
 * start a game.
 */
const PLAY = '.play__button[data-state="idle"]:not([data-busy="true"])'
const DISCORD_APP = '123456789012345678'

const folder = mkdtempSync(join(tmpdir(), 'pelto-evening-'))
/**
 * The folder name contains a surname that PRIVATE lists as well. The data folder of the first test
 * lies inside it, so a full path in a request would be noticed.
 */
const home = join(folder, 'Astrid Lindqvist')
const world = await startWorld()
const signIn = playSignIn(world)
const [player] = signIn.players
const discord = await playDiscord(join(folder, 'discord-0'), DISCORD_APP)
let launcher: Launcher | undefined

playWholeGame(world)
// The order of the checks matters: reports and the model list have their own answers, and whatever
// else is asked here gets a chat answer. That last one serves both the log verdict and the
// assistant.
world.route(`${API.defaultBase}/*`, ({ path }) => {
  if (path.includes('/v1/reports/')) return { status: 204 }
  if (path.endsWith('/ai/models')) {
    // Prices are strings in this list. Zero for both directions makes the model a free one.
    const pricing = { prompt: '0', completion: '0' }
    return { body: { data: [{ id: 'any/small:free', context_length: 8000, pricing }] } }
  }
  return { body: { choices: [{ message: { content: 'VERDICT: Update the lantern.' } }] } }
})

after(async () => {
  await launcher?.stop()
  await discord.close()
  await world.close()
  remove(folder)
})

/** Only the services for signing in may receive these. */
const ACCOUNT = [player.name, player.id, player.email]
/**
 * Names ending in .example are reserved, so this can't be the address of a real server.
 */
const SERVER = 'smp.lindqvist.example'
/** No service may receive these. */
const PRIVATE = [
  'Lindqvist',
  SERVER,
  '192.168.178.20',
  'BenTheBuilder',
  'Sotnos',
  'frozen lake',
  'Saltkrokan',
  '-7241.5',
  `"hostName":"${hostname()}"`,
]

test('the services get nothing that the player hasn’t agreed to', async () => {
  // Sharing of logs and mods is switched on while naming the account is off. With sharing off,
  // little would be sent and the search would prove little.
  launcher = await startLauncher({
    dataDir: join(home, 'PeltoLauncher'),
    settings: {
      general: { wizardCompleted: true },
      minecraft: { closeLauncherOnLaunch: true },
      // Whoever has just pressed Play is told all the same why no game opens.
      notifications: { doNotDisturb: true },
      advanced: { discordClientId: DISCORD_APP },
      privacy: {
        identifyAccount: false,
        anonymiseHostName: true,
        shareLauncherLogs: true,
        shareModList: true,
      },
    },
    env: { PELTO_DISCORD_IPC_PREFIX: join(folder, 'discord-') },
  })
  await launcher.ask('accounts:beginLogin')
  await signIn.page.signIn(player)
  // The sign-in goes on in the background after the page has been filled in. The game must not
  // start before the account is active.
  await launcher.waitFor(`pelto.invoke('accounts:list').then(({ active }) => active)`, LIMIT_MS)

  const { selectedId, list } = await launcher.ask('instances:list')
  const game = list[0]?.gameDir ?? ''
  // The port is not the usual 25565, so it has to be written out. The log line below gives the
  // same address with a comma, as in smp.lindqvist.example, 25570.
  const address = `${SERVER}:25570`
  await launcher.ask('servers:add', { address, name: 'Our evenings' })
  await launcher.ask('instances:update', selectedId, { version: '26.2', autoConnect: address })
  // The orders for the game are written before its first start, so the folder may not exist yet.
  mkdirSync(game, { recursive: true })
  // The report holds the same private things in several forms: in a player's entry, in the level
  // name, in the message and in a path. The position -7241.50 still contains the -7241.5 that is
  // searched for.
  const report = crashReport(
    'Ticking entity',
    trace(
      `java.lang.IllegalStateException: LocalPlayer['${player.name}'/12, l='ServerLevel[Saltkrokan]', x=-7241.50, y=64.00, z=9.10] is lost, says BenTheBuilder of Saltkrokan to Sotnos`,
      ['dev.lantern.Glow.on'],
    ),
    `\tAll players: 2 total; [LocalPlayer['BenTheBuilder'/13, l='ServerLevel[Saltkrokan]', x=-7241.50, y=64.00, z=9.10]]
\tLevel name: Saltkrokan
\tMod File: ${game}/mods/lantern.jar`,
  )
  // The 200 quiet lines push the joining player far away from the error. An excerpt around the
  // error would hold the name without the line that explains it.
  const lines = [
    // Only this line shows that it's a name, long before the error.
    '[19:00:00] [Render thread/INFO]: Sotnos joined the game',
    ...Array<string>(200).fill(
      '[19:30:00] [Render thread/INFO]: Nothing happens in this quiet valley, hour after hour',
    ),
    `[20:00:00] [Render thread/INFO]: Connecting to ${address.replace(':', ', ')}`,
    `[20:00:01] [Server thread/INFO]: BenTheBuilder[/192.168.178.20:25570] logged in with entity id 13 at ([Saltkrokan]-7241.5, 64.0, 9.1)`,
    '[20:00:02] [Render thread/INFO]: [CHAT] <BenTheBuilder> meet me at the frozen lake',
    `[20:00:03] [Render thread/ERROR]: Can't save ${game}/saves/Saltkrokan/level.dat`,
    `[20:00:04] [Render thread/ERROR]: Connection refused: ${address}`,
    ...report.split('\n'),
  ]
  order(game, ...lines.map((line): Order => `out ${line}`), 'exit 1')
  // Until the page knows the account, Play offers the demo.
  await launcher.reads('.play__sub', 'MC 26.2', LIMIT_MS)
  // This mark lives only as long as the page. A window that was closed and opened again has a new
  // page without it, which the check after the crash relies on.
  await launcher.evaluate('globalThis.before = true')
  await launcher.click(PLAY)
  await launcher.reads('.toast', 'The game has crashed', LIMIT_MS)
  assert.equal(await launcher.evaluate('globalThis.before'), undefined, 'the window was closed for the game')
  await launcher.pressInMessage('What to try')
  // The next step looks for its button only once and would throw on undefined, so the dialog has
  // to be there first.
  await launcher.waitFor(`document.querySelector('.modal:not([data-leaving]) .modal__foot')`)
  await launcher.evaluate(
    `[...document.querySelectorAll('.modal .btn')].find(node => node.innerText === 'Open the log').click()`,
  )
  // The verdict on the log is a request of its own. Waiting for it makes sure that it is among
  // those searched below.
  await launcher.waitFor(`document.querySelector('.scan-ai[data-state="ready"]')`, LIMIT_MS)
  await launcher.press('Control+i')
  await launcher.type('Why did my lantern crash?')
  await launcher.press('Enter')
  await launcher.reads('.assistant__msg--assistant', 'Update the lantern', LIMIT_MS)
  // The launcher is stopped before the search, so what it sends while quitting is included.
  await launcher.stop()

  // Findings are collected instead of failing at the first one, so a failure lists each secret
  // together with the place that received it.
  const found: string[] = []
  const search = (place: string, text: string, secrets: readonly string[]) => {
    const told = secrets.filter(secret => text.toLowerCase().includes(secret.toLowerCase()))
    found.push(...told.map(secret => `${place} was told ${secret}`))
  }
  const requests = world.requests.map(({ method, path, query, headers, body }) => {
    const text = [path, query, JSON.stringify(headers), body].join(' ')
    const isSignIn = /^\/(?:login|[a-z.]*auth\.xboxlive|api\.minecraftservices|textures)\b/.test(path)
    // The services for signing in need the account and its tokens, but still none of the private
    // details. The others may receive neither.
    const secrets = isSignIn ? PRIVATE : [...PRIVATE, ...ACCOUNT, ...signIn.ledger.secrets]
    search(`${method} ${path}`, text, secrets)
    return text
  })
  // Discord is reached over its own connection, so its messages are not among the requests and are
  // searched separately.
  search('Discord', JSON.stringify(discord.activities), [...PRIVATE, ...ACCOUNT])
  assert.deepEqual(found, [])
  // A search through nothing would pass as well. These three texts prove that the log, the crash
  // and the question were really sent.
  for (const sent of ['"launcherLog":[', 'dev.lantern.Glow', 'Why did my lantern crash?']) {
    assert(
      requests.some(text => text.includes(sent)),
      `the search had ${sent} to look through`,
    )
  }
  // The name the player gave the server may be shown, while its address may not.
  for (const seen of ['On Our evenings', 'Reading the log'])
    assert(
      discord.activities.some(activity => [activity?.state, activity?.details].includes(seen)),
      seen,
    )
})

test('what happens while the window is closed is told once there is one again', async () => {
  // The folder outlives the restarts below, which is how a crash noted by one run can be told by
  // the next.
  const dataDir = join(folder, 'PeltoLauncher')
  const game = join(dataDir, 'instances', 'pelto-smp', 'game')
  const options = {
    dataDir,
    settings: {
      general: { wizardCompleted: true, closeToTray: true },
      advanced: { discordClientId: DISCORD_APP },
    },
    env: { PELTO_DISCORD_IPC_PREFIX: join(folder, 'discord-') },
  }
  mkdirSync(join(game, 'mods'), { recursive: true })
  const records = [{ id: 'Anna', uuid: 'Anna', name: 'Anna', accessToken: 'token of Anna' }]
  // The account is written before the launcher starts, so this test needs no sign-in and Play
  // doesn't offer the demo.
  writeFileSync(join(dataDir, 'accounts.json'), JSON.stringify({ records }))
  // The three seconds leave time to close the window while the game is still running.
  order(game, 'wait 3000', 'err java.lang.OutOfMemoryError: Java heap space', 'exit 1')
  launcher = await startLauncher(options)
  // Without a name of its own, a server is listed by its address.
  await launcher.ask('servers:add', { address: SERVER })
  await launcher.ask('instances:update', 'pelto-smp', { version: '26.2', autoConnect: SERVER })
  await launcher.reads('.play__sub', 'MC 26.2')
  discord.activities.length = 0
  await launcher.click(PLAY)
  await launcher.reads('.play__label', 'Stop', LIMIT_MS)
  await until(() => discord.activities.some(activity => String(activity?.details).startsWith('Playing')))
  assert(!JSON.stringify(discord.activities).includes(SERVER))
  // With closeToTray set, this closes only the window. The launcher goes on, notices the crash and
  // writes it down.
  await launcher.click('[aria-label="Close"]')
  await until(() => readFileSync(join(dataDir, 'launches.json'), 'utf8').includes('crash'))
  await until(() => discord.activities.at(-1) === null)
  await launcher.stop()
  launcher = await startLauncher(options)
  await launcher.reads('.toast', 'The game has crashed', LIMIT_MS)
  const notes = join(dataDir, 'launches.json')
  // Once told, the crash must leave the notes, or it would be told again at each start. A missing
  // file counts too, and is checked first because reading it would throw.
  await until(() => !existsSync(notes) || !readFileSync(notes, 'utf8').includes('crash'))

  writeFileSync(join(game, 'mods', 'lamp.jar'), jar({}))
  await until(() => launcher?.told('event:toast').some(({ title }) => title === 'Mods folder changed'))
  await launcher.ask('instances:update', 'pelto-smp', { loader: null })
  // Without these folders the next start has to fetch the game and its loader again, which leads
  // it to the route below.
  for (const place of ['versions', 'libraries']) remove(join(dataDir, place))
  // The loader's service holds its answer until this is true, and then fails. That keeps the start
  // in preparation while the window is closed and opened again.
  let isBack = false
  world.route('https://meta.fabricmc.net/v2/versions/loader/26.2', async () => {
    await until(() => isBack, LIMIT_MS)
    return { status: 503 }
  })
  await launcher.click(PLAY)
  await launcher.reads('.play__sub', 'Getting ready…')
  await launcher.click('[aria-label="Close"]')
  // The variable keeps the first launcher, so the lines below read the window of the one that is
  // still preparing the game.
  await runLauncher(options)
  await launcher.reads('.play__sub', 'Getting ready…')
  isBack = true
  await launcher.reads('.toast', 'Pelto SMP didn’t start', LIMIT_MS)
  // A cleared activity and none at all both become null here, so either one ends the wait.
  const activity = () => JSON.stringify(discord.activities.at(-1) ?? null)
  await until(() => !activity().includes('Playing'))
})
