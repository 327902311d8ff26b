/** A player's first evening with the launcher: everything but the game itself. */
import { chmodSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { after, test } from 'node:test'
import { remove } from '../remove.js'
import { startWorld } from '../world/file-server.js'
import { startGameServer } from '../world/game-server.js'
import { playNetworkService } from '../world/network-service.js'
import { playSignIn } from '../world/sign-in.js'
import { playWholeGame } from '../world/whole-game.js'
import { START } from './names.js'
import { LINUX, Story } from './told.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-told-'))
const world = await startWorld()
playWholeGame(world)
playNetworkService(world)
const signIn = playSignIn(world)
const friends = await startGameServer({
  status: { version: { name: '26.2' }, players: { online: 14, max: 33 }, description: 'Warm lanterns' },
})
const quiet = await startGameServer({ status: { players: { online: 0, max: 5 }, description: 'Snow' } })
after(async () => {
  for (const server of [friends, quiet]) await server.close()
  await world.close()
  remove(folder)
})

test('the first evening goes as written', LINUX, async () => {
  // Takes the place of the program with which the system opens addresses and folders.
  const bin = join(folder, 'bin')
  mkdirSync(bin)
  writeFileSync(join(bin, 'xdg-open'), '#!/bin/sh\n')
  chmodSync(join(bin, 'xdg-open'), 0o755)
  const [alex, sam] = signIn.players
  signIn.ledger.clockAheadMs = START - Date.now()

  const story = new Story('first-evening', {
    dataDir: join(folder, 'data'),
    world,
    names: { '<test>': folder, '<port 1>': friends.port, '<port 2>': quiet.port },
    env: { PATH: `${bin}${delimiter}${process.env.PATH}` },
  })
  await story.begin()
  await story.ask('app:info')
  await story.ask('settings:getAll')
  await story.ask('settings:patch', {
    appearance: { theme: 'aurora', zoom: 1.1 },
    java: { maxMemoryMb: 5120 },
  })
  await story.ask('settings:patch', { advanced: { logLevel: 'debug' } })
  await story.ask('app:completeWizard')

  await story.ask('accounts:addSession', story.name('<session of Alex>', signIn.game.tokenFor(alex)))
  await story.ask('accounts:addSession', story.name('<session of Sam>', signIn.game.tokenFor(sam)))
  await story.ask('accounts:addSession', 'no token')
  await story.ask('accounts:setActive', sam.id)
  await story.ask('accounts:profile', alex.id)
  await story.ask('accounts:list')

  await story.ask('servers:add', { address: `127.0.0.1:${friends.port}`, name: 'Friends' })
  await story.ask('servers:add', { address: `127.0.0.1:${quiet.port}`, name: 'Snow' })
  await story.ask('servers:add', { address: `127.0.0.1:${quiet.port}` })
  await story.ask('servers:list')
  await story.ask('servers:search', 'calm')
  await story.ask('servers:pingAll')

  await story.ask('instances:create', { name: 'Lanterns' })
  await story.ask('instances:update', 'lanterns', { name: 'Warm lanterns' })
  await story.ask('telemetry:announcements')
  await story.ask('telemetry:health')
  await story.stored()
  await story.end()
})
