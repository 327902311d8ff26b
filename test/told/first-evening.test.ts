/** A player's first evening with the launcher: everything but the game itself. */
import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { remove } from '../remove.js'
import { startWorld } from '../world/file-server.js'
import { startGameServer } from '../world/game-server.js'
import { playNetworkService } from '../world/network-service.js'
import { playSignIn } from '../world/sign-in.js'
import { playWholeGame } from '../world/whole-game.js'
import { START } from './names.js'
import { LINUX, Story } from './told.js'

/**
 * Takes one launcher through a single long evening: settings, sign-in and accounts, servers,
 * reports, linking and chat, window and files, then a restart. Before the test is registered, the
 * top level starts the world, sets up the game, the network service and the sign-in in it, and
 * starts two game servers; the after hook takes them down. Later steps build on what earlier ones
 * left, such as accounts, the ids of added servers and the exported file, so moving a step can
 * change the answers that follow.
 */
const folder = mkdtempSync(join(tmpdir(), 'pelto-told-'))
const world = await startWorld({ staysConnected: true })
playWholeGame(world)
const service = playNetworkService(world)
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
  const [alex, sam] = signIn.players
  // START minus the real time: added to the real clock it gives START. An hour before START it is
  // 3,600,000, and after START it is negative.
  signIn.ledger.clockAheadMs = START - Date.now()

  const story = new Story('first-evening', {
    dataDir: join(folder, 'data'),
    world,
    varies: ['data', 'bytes'],
    names: { '<test>': folder, '<port 1>': friends.port, '<port 2>': quiet.port },
    env: { PELTO_DISCORD_CLIENT_ID: '1' },
  })
  await story.begin()
  const { launcher } = story
  await story.ask('app:info')
  await story.ask('app:channels')
  await story.ask('settings:getAll')
  await story.ask('settings:patch', {
    appearance: { theme: 'aurora', zoom: 1.1 },
    java: { maxMemoryMb: 5120 },
  })
  await story.ask('settings:patch', { advanced: { logLevel: 'debug' } })
  await story.ask('app:completeWizard')

  await story.ask('accounts:beginLogin')
  await signIn.page.signIn(alex)
  // some() looks through the events told so far, so a 'done' that came before this check still
  // counts.
  await story.sees('Alex signs in', () =>
    launcher.told('event:loginFlow').some(({ status }) => status === 'done'),
  )
  // Real time went by during the sign-in. If that took two seconds, the old difference would by
  // now lead to START plus two seconds, so it is taken anew before Sam's token is made.
  signIn.ledger.clockAheadMs = START - Date.now()
  await story.ask('accounts:addSession', story.name('<session of Sam>', signIn.game.tokenFor(sam)))
  await story.ask('accounts:addSession', 'no token')
  await story.ask('accounts:setActive', sam.id)
  await story.ask('accounts:profile', alex.id)
  await story.ask('accounts:setSkin', { variant: 'slim', url: 'https://example.com/skins/fox' })
  await story.ask('accounts:setSkin', { url: 'https://example.com/skins/broken' }, alex.id)
  await story.ask('accounts:refreshSkin', alex.id)
  await story.ask('accounts:list')

  const { server: first } =
    (await story.ask('servers:add', { address: `127.0.0.1:${friends.port}`, name: 'Friends' })) ?? {}
  const { server: second } =
    (await story.ask('servers:add', { address: `127.0.0.1:${quiet.port}`, name: 'Snow' })) ?? {}
  await story.ask('servers:add', { address: `127.0.0.1:${quiet.port}` })
  await story.ask('servers:update', second?.id, {
    name: 'Deep snow',
    favourite: true,
    tags: ['calm'],
    note: 'Bring a coat',
  })
  await story.ask('servers:list')
  await story.ask('servers:search', 'calm')
  await story.ask('servers:ping', first?.id)
  await story.ask('servers:ping', null, `127.0.0.1:${quiet.port}`)
  await story.ask('servers:ping', 'nobody')
  await story.ask('servers:quickConnect', first?.id)
  await story.ask('servers:pingAll')
  await story.ask('servers:remove', first?.id)

  await story.ask('stats:badges')
  await story.ask('telemetry:announcements')
  await story.ask('telemetry:announcements')
  await story.ask('telemetry:versionPolicy')
  await story.ask('telemetry:preview', 'crash')
  await story.ask('telemetry:report', 'discord', { discordUsername: 'alex' })
  // Switched off between two reports: 'discord' is asked for under the earlier setting, 'session'
  // under this one.
  await story.ask('settings:patch', { privacy: { telemetry: 'off' } })
  await story.ask('telemetry:report', 'session')
  await story.ask('telemetry:preview', 'session')
  await story.ask('telemetry:health')
  await story.ask('updater:check')
  await story.ask('updater:download')
  await story.ask('updater:install')
  await story.ask('entitlements:refresh')
  await story.ask('net:status')
  // The check and the announcements below meet a world that is offline. It has to be back before
  // the Discord steps, whose service is played by the same world.
  world.setOnline(false)
  await story.ask('net:check')
  await story.ask('telemetry:announcements', true)
  world.setOnline(true)
  await story.ask('net:check')

  await story.ask('discord:status')
  await story.ask('discord:refresh')
  await story.ask('discord:link')
  await story.ask('discord:link')
  await story.ask('discord:cancel')
  await story.ask('discord:link')
  // Changed between the last link request and the refresh below, so the refresh meets a service
  // whose link is finished, while the link requests above were made before that.
  service.link = { status: 'linked', user: { id: '8001', username: 'alex_lights', avatar: 'a1' } }
  await story.waits()
  await story.ask('discord:refresh')
  await story.ask('discord:unlink')

  await story.ask('ai:status')
  await story.ask('ai:models')
  await story.ask('ai:chat', 'Why does it stutter?', [{ role: 'user', content: 'Hello' }], 'mods')
  await story.ask('ai:setKey', 'sk-0123456789abcdef0123')
  await story.ask('ai:test')
  await story.ask('ai:resetUsage')
  await story.ask('ai:clearKey')

  await story.ask('shell:setPage', 'servers')
  await story.ask('shell:command', 'dance')
  await story.ask('wallpaper:next')
  await story.ask('wallpaper:rescan')
  await story.ask('window:minimize')
  await story.ask('window:toggleMaximize')
  await story.ask('window:setAlwaysOnTop', true)
  await story.ask('window:setZoom', 1.25)
  await story.ask('window:setZoom', 9)
  await story.ask('app:openExternal', 'https://example.com/rules')
  await story.ask('app:openExternal', 'file:///etc/passwd')
  await story.ask('app:openPath', join(launcher.dataDir, 'logs'))
  // The parent of the data folder, and so outside it, unlike the logs above.
  await story.ask('app:openPath', folder)

  const saved = join(folder, 'settings.json')
  // One path answers both dialogs, so the import reads what the export wrote. In between, 'java'
  // is reset and the settings are replaced, which leaves the import something to bring back:
  // '-Dfast=1' is set before the export and is not in the replacement.
  launcher.answerDialogs({ saveFile: saved, openFile: saved })
  await story.ask('settings:patch', {
    java: { customArgs: '-Dfast=1' },
    minecraft: { customJvmArgs: '-Dsame=1' },
    performance: { lowMemoryMode: true },
  })
  await story.ask('settings:export')
  await story.shows('The saved file', () => readFileSync(saved, 'utf8'))
  await story.ask('settings:resetSection', 'java')
  await story.ask('settings:replace', {
    general: { startPage: 'mods' },
    minecraft: { customJvmArgs: '-Dsame=1' },
  })
  await story.ask('settings:import')
  await story.ask('settings:resetAll')
  await story.ask('diag:logWrite', 'warn', 'home', 'The page says hello')
  await story.ask('diag:cacheSize')
  await story.ask('diag:clearCache')
  await story.ask('diag:report')
  await story.stored()
  await story.restart()
  // Sam was set active near the start and no later step chooses another account, so this removes
  // the one that was last set active.
  await story.ask('accounts:remove', sam.id)
  await story.stored()
  await story.end()
})
