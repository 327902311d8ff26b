import type { DiscordStatusReply } from '../../../shared/records/discord.js'
import * as mainWindow from '../../page/window.js'
import * as discord from '../../services/discord.js'
import * as presence from '../../services/presence/index.js'
import { define } from '../registry.js'

define('discord:status', discordStatus)
// Only addresses that the launcher opens anyway get to the player's browser.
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
