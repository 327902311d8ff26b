/*
 * Passes the page's Discord requests to the service. The plain status also carries the presence
 * status. A refresh syncs the roles first and reads the status afterwards, so its reply shows the
 * state after the sync.
 */
import type { DiscordStatusReply } from '../../../shared/records/discord.js'
import * as mainWindow from '../../page/window.js'
import * as discord from '../../services/discord.js'
import * as presence from '../../services/presence/index.js'
import { define } from '../registry.js'

define('discord:status', discordStatus)
// `openExternal` opens only web and mail addresses.
define('discord:link', () => discord.link(mainWindow.openExternal))
define('discord:cancel', discord.cancel)
define('discord:unlink', discord.unlink)
define('discord:refresh', async () => {
  const result = await discord.syncRoles(discord.earned())
  return { ...result, status: discord.status() }
})

function discordStatus(): DiscordStatusReply {
  return { ...discord.status(), presence: presence.status() }
}
