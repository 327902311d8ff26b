/*
 * Plays Discord on local sockets and checks which activities the launcher sends to it. The tests
 * share one presence service: the first sets the application id and shows that nothing is sent
 * while the feature is off, and the second follows one connection from the first page to the
 * shutdown. Activities add up in the played Discord, so the second test waits for their number to
 * reach 1, 4, 5, 6, 7 and 8 in turn. A step added in between shifts the later numbers.
 */
import assert from 'node:assert/strict'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, mock, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import * as accounts from '#app/main/services/accounts/index.js'
import * as instances from '#app/main/services/instances.js'
import * as presence from '#app/main/services/presence/index.js'
import * as settings from '#app/main/services/settings.js'
import { APP } from '#app/shared/constants.js'
import { removeOnceClosed } from '../../remove.js'
import { until } from '../../until.js'
import { playDiscord } from '../../world/discord.js'

const ID = '123456789012345678'
const folder = mkdtempSync(join(tmpdir(), 'pelto-presence-'))
/**
 * A digit is added to this to name one socket. Windows has named pipes, which don't lie in a
 * folder, so there the prefix itself is handed over; elsewhere the folder is enough.
 */
const prefix = process.platform === 'win32' ? String.raw`\\?\pipe\pelto-test-` : join(folder, 'discord-ipc-')
if (process.platform === 'win32') process.env.PELTO_DISCORD_IPC_PREFIX = prefix
else process.env.XDG_RUNTIME_DIR = folder
// The launcher looks for Discord every few seconds.
mock.timers.enable({ apis: ['setInterval'] })
settings.init(join(folder, 'data'))
accounts.init()
instances.init()
after(async () => {
  // Outside Windows the sockets lie in this folder, so the connection ends before the folder is
  // removed.
  await presence.shutdown()
  await removeOnceClosed(folder)
})

test("without an application id, or with the setting off, Discord isn't contacted", async () => {
  // `APP` is shared, so this lasts into the next test, where the id comes from the
  // `discordClientId` setting.
  APP.discordAppId = ''
  assert.deepEqual(presence.init().status.configured, false)
  settings.patch({ advanced: { discordClientId: ID }, general: { discordRichPresence: false } })
  const discord = await playDiscord(`${prefix}3`, ID)
  presence.setPage('mods')
  presence.reconfigure()
  // There is no event to wait for when nothing should happen; an unwanted contact gets 50 ms to
  // show itself. `setTimeout` isn't mocked, so this pause is real.
  await sleep(50)
  assert.deepEqual([discord.activities, presence.status().connected], [[], false])

  settings.patch({ general: { discordRichPresence: true } })
  assert.equal(presence.init().status.connecting, true)
  // Switched off while the connection is still being made: the attempt must end without an
  // activity having been sent.
  settings.patch({ general: { discordRichPresence: false } })
  await until(() => !presence.status().connecting)
  assert.deepEqual([discord.activities, presence.status().connected], [[], false])
  await discord.close()
})

test('friends see the open page, then the game, then the page that was opened meanwhile, then nothing', async t => {
  // The first socket belongs to a program that refuses this application.
  const stranger = await playDiscord(`${prefix}0`, 'other')
  const discord = await playDiscord(`${prefix}1`, ID)
  t.after(() => Promise.all([discord.close(), stranger.close()]))
  settings.patch({ general: { discordRichPresence: true } })
  presence.setPage('mods', { modCount: 1 })
  presence.reconfigure()
  await until(() => discord.activities.length === 1)
  assert.deepEqual([discord.activities[0]?.state, presence.status().showing], ['1 mod', 'page:mods'])

  const startedAt = Date.now()
  // These three calls follow one another without waiting. Together they add three activities, and
  // the page opened during the game shows up only once the game has ended.
  presence.setGame({
    server: 'Ä'.repeat(200),
    instanceName: 'Own',
    version: '1.21',
    loader: 'fabric',
    startedAt,
  })
  presence.setPage('servers')
  presence.setGame({ running: false })
  await until(() => discord.activities.length === 4)
  assert.deepEqual(
    discord.activities.map(({ details }) => details),
    [
      'Looking after the mods',
      'Playing Minecraft 1.21 (fabric)',
      'Playing Minecraft 1.21 (fabric)',
      'Looking for a server',
    ],
  )
  // The name is 200 letters of two bytes each, 400 bytes in UTF-8. The pattern leaves open how
  // much of it is sent; the empty list of refusals shows that the length was accepted.
  assert.match(String(discord.activities[1]?.state), /^On Ä+$/)
  assert.deepEqual(discord.refusals, [])

  presence.leavePage()
  await until(() => discord.activities.length === 5)
  assert.equal(discord.activities.at(-1), null, 'the launcher has no window now')
  presence.setPage('servers')
  await until(() => discord.activities.length === 6)

  const connections: boolean[] = []
  // `on` is called right away, and the function it returns removes the listener after the test.
  t.after(presence.on(({ connected }) => connections.push(connected)))
  discord.drop()
  await until(() => connections.at(-1) === false)
  // The player starts Discord again.
  await until(() => {
    // One tick may only start an attempt, and connecting takes real time, so the clock is moved on
    // until the connection stands.
    mock.timers.tick(15_000)
    return presence.status().connected
  })
  // The page is sent again without a new call of `setPage`, since Discord forgot it with the old
  // connection.
  await until(() => discord.activities.length === 7)
  // The shutdown must still deliver an empty activity, or friends would go on seeing the last
  // page.
  await presence.shutdown()
  await until(() => discord.activities.length === 8)
  assert.equal(discord.activities.at(-1), null)
})
