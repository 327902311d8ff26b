/** Somebody opens the launcher again who has used it for weeks. */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import type { SignedInAccount } from '#app/main/services/accounts/store.js'
import { memberOf, parseJson } from '#app/main/util/json.js'
import { API, MS_OAUTH } from '#app/shared/constants.js'
import { fabricMod } from '../main/services/mods/mods-folder.js'
import { remove } from '../remove.js'
import { signedIn } from '../signed-in.js'
import { type Answer, startWorld } from '../world/file-server.js'
import { startGameServer } from '../world/game-server.js'
import { playNetworkService } from '../world/network-service.js'
import { DIRECTORY_CLIENT, type Player, playSignIn } from '../world/sign-in.js'
import { howStarted } from '../world/stand-in-game/game.js'
import { playWholeGame } from '../world/whole-game.js'
import { START } from './names.js'
import { LINUX, Story } from './told.js'
import { writeUsedFolder } from './used-folder.js'

/**
 * Starts a launcher on a data folder written beforehand and follows it through a month: accounts
 * whose tokens have run out, instances that play in a shared folder, games that are started and
 * killed, and services that fail for a moment. The three answers here take a service's place
 * during a single step, and the same request is mostly made again afterwards to show how the
 * launcher goes on. Players, tokens and the used folder must be ready before the story begins.
 */
const BUSY: Answer = { status: 503 }
const CUT: Answer = { breaks: { how: 'close' } }
const NONSENSE: Answer = { body: '<html>Welcome to our hotel</html>' }

const folder = mkdtempSync(join(tmpdir(), 'pelto-told-'))
/** Where two of the instances play. */
const together = join(folder, 'Our worlds')
const world = await startWorld({ staysConnected: true })
const lighthouse = await startGameServer({
  status: { version: { name: '26.2' }, players: { online: 3, max: 20 }, description: 'Calm sea' },
})
const mill = await startGameServer({ status: { players: { online: 1, max: 4 }, description: 'Flour' } })
after(async () => {
  for (const server of [lighthouse, mill]) await server.close()
  await world.close()
  remove(folder)
})

const put = (name: string, content: Buffer) => {
  writeFileSync(join(folder, name), content)
  return join(folder, name)
}

/** What the game was told, and whose token it has. */
async function startIn(game: string): Promise<string> {
  // Each word that starts with 'eyJ', which is how the base64 text of a JSON object with a
  // lower-case first key begins, gives way to its owner, so no raw token gets into the story.
  // ownerOf takes the part between the first two dots, decodes it and reads its 'sub'.
  const { jvm, game: options } = await howStarted(game)
  const ownerOf = (token: string) =>
    `the token of ${memberOf(parseJson(Buffer.from(token.split('.')[1] ?? '', 'base64')), 'sub')}`
  return [
    ...[...jvm, ...options].map(word => (word.startsWith('eyJ') ? ownerOf(word) : word)),
    readFileSync(join(game, 'options.txt'), 'utf8').trim(),
  ].join('\n')
}

test('a launcher that was used for weeks goes on as written', LINUX, async () => {
  const { files } = playWholeGame(world, ['26.2', '1.21.11'])
  playNetworkService(world)
  const { players, ledger, game } = playSignIn(world)
  ledger.clockAheadMs = START - Date.now()
  const [alex, sam] = players
  const kim = {
    email: 'kim@example.com',
    password: 'lantern',
    id: 'c1d2e3f40a1b34571aa42ec932a5b0f0',
    name: 'KimAtSea',
  }
  players.push(kim)
  // An account whose access tokens ran out a minute before START, but whose refresh token is
  // granted for 90 days, well beyond the 31 days that the story lasts. The name may differ from
  // the player's: Kim is stored as 'KimOnLand' but is called 'KimAtSea' by now.
  const renewable = (player: Player, name = player.name) =>
    signedIn(player.id, {
      name,
      accessToken: game.tokenFor(player),
      refreshToken: ledger.grant('refresh-token', 90 * 86_400, { player, clientId: DIRECTORY_CLIENT }),
      tokenExpiresAt: START - 60_000,
      msTokenExpiresAt: START - 60_000,
      lastLogin: START - 2 * 86_400_000,
    })
  // The nulls have to follow the spread, or the values from renewable() would win: a session has
  // nothing to be renewed with.
  const session: SignedInAccount = {
    ...renewable(sam),
    refreshToken: null,
    tokenExpiresAt: null,
    msTokenExpiresAt: null,
    source: 'session',
  }

  const dataDir = join(folder, 'data')
  await writeUsedFolder(dataDir, {
    together,
    accounts: [renewable(alex), session, renewable(kim, 'KimOnLand')],
    signedOut: sam.id,
    ports: [lighthouse.port, mill.port],
  })

  const story = new Story('long-since', {
    dataDir,
    world,
    names: { '<test>': folder, '<port 1>': lighthouse.port, '<port 2>': mill.port },
    varies: ['javas'],
  })
  // These are downloaded at once, and so in any order.
  for (const address of files.addresses()) {
    // Names numbers unknown digests in the order they turn up, which would change with the
    // downloads. An address with 40 hex digits before '/client.jar' gives that digest a name with
    // 'client.jar' in it; one that doesn't match yields an empty array and is skipped.
    const [, digest, file] = /piston-.*\/([0-9a-f]{40})\/(.+)$/.exec(address) ?? []
    if (digest) story.name(`<digest of ${file}>`, digest)
  }
  await story.begin()
  /** The next one works again. */
  const fails = async (address: string, answer: Answer, act: () => Promise<unknown>) => {
    world.interrupt(address, answer)
    // Awaited, so that the failure stays in place until the step has its answer; the call below
    // then lifts it.
    await act()
    world.interrupt(address)
  }

  await story.ask('accounts:profile', sam.id)
  await fails(MS_OAUTH.mcProfile, BUSY, () => story.ask('accounts:refreshSkin', sam.id))
  await story.ask('accounts:refreshSkin', sam.id)
  // Kim's token has run out, so a new one is needed, and the address that grants it breaks off.
  // Setting Kim active afterwards meets a working address.
  await fails(MS_OAUTH.entra.token, CUT, () => story.ask('accounts:refreshSkin', kim.id))
  await story.ask('accounts:setActive', kim.id)

  await story.ask('instances:select', 'old-days')
  await story.ask('mods:install', { paths: [put('oars.jar', fabricMod('oars', { name: 'Oars' }))] })
  await story.waits()
  // The jar was installed while 'old-days' was selected, but is switched off through 'castles'.
  await story.ask('mods:setEnabled', 'oars.jar', false, 'castles')
  await story.ask('mods:list')
  await story.ask('mods:bisect', 'castles')
  await story.ask('mods:bisect', 'pelto-smp')

  const { servers: [first, second] = [] } = (await story.ask('servers:list')) ?? {}
  await story.ask('servers:quickConnect', second?.id)
  await story.ask('servers:update', first?.id, { address: 'light.example.com', port: 2555 })
  await story.ask('servers:remove', second?.id)

  await story.ask('play:launch', { instanceId: 'pelto-smp' })
  await story.ask('play:launch', {})
  await story.shows('How the game was started', () => startIn(together))
  await story.pass(45)
  await story.ask('play:kill')

  await story.pass(24 * 60)
  await story.ask('play:launch', { instanceId: 'castles' })
  await story.shows('How the game was started', () => startIn(together))
  await story.pass(15)
  await story.ask('play:kill')

  // With this the clock is 31 days and an hour past START: 45 minutes, a day, 15 minutes and 30
  // days. timeOf() in names.ts writes times as dates up to 33 days from START, so a pass two days
  // longer would leave bare numbers in the story.
  await story.pass(30 * 24 * 60)
  await story.restart()
  await story.ask('accounts:setActive', alex.id)
  await story.ask('instances:remove', 'castles', true)

  const service = (route: string) => API.defaultBase + route
  const { announcements, serverSearch, health, entitlements } = API.routes
  await fails(service(announcements), NONSENSE, () => story.ask('telemetry:announcements', true))
  await story.ask('telemetry:announcements', true)
  await fails(service(serverSearch), CUT, () => story.ask('servers:search', 'redstone'))
  await story.ask('servers:search', 'redstone')
  await fails(service(health), BUSY, () => story.ask('telemetry:health'))
  await story.ask('telemetry:health')
  await fails(service(entitlements), CUT, () => story.ask('entitlements:refresh'))
  await story.ask('entitlements:refresh')
  await fails(service('/discord/link'), BUSY, () => story.ask('discord:link'))
  await story.ask('discord:link')
  await story.ask('settings:resetSection', 'minecraft')
  await story.ask('settings:resetAll')
  await story.ask('stats:reset')
  await story.stored()
  await story.end()
})
