/*
 * Gives the page its state, notes which page is shown and runs commands by their id. Commands
 * reuse the functions behind the matching requests, so clearing the cache, resetting or restarting
 * works the same either way. What a command returns, or the error it throws, becomes the answer.
 */
import { system } from '../../../platform/index.js'
import type { ShellCommand } from '../../../shared/records/shell.js'
import { releaseToasts } from '../../page/push.js'
import * as pageState from '../../page/state.js'
import * as logs from '../../services/logs/index.js'
import * as mods from '../../services/mods/index.js'
import { paths } from '../../services/paths.js'
import * as presence from '../../services/presence/index.js'
import * as telemetry from '../../services/telemetry/index.js'
import * as uiState from '../../services/ui-state.js'
import { currentInstanceId } from '../current-instance.js'
import { requireSelectedInstance } from '../game/instance-list.js'
import { define } from '../registry.js'
import { relaunchSoon } from './app.js'
import { clearCache } from './diagnostics.js'
import { resetAll } from './settings.js'

type Command = (payload: Record<string, unknown>) => unknown

/**
 * The type demands an entry for each `ShellCommand`. Payloads arrive unchecked, so an entry has to
 * test what it reads, as `analyse-log` does with `file`.
 */
const COMMANDS: Record<ShellCommand, Command> = {
  'refresh-mods': async () => {
    // Called for its effect; the list itself isn't sent.
    await mods.list(currentInstanceId())
    return { refreshed: true }
  },
  'analyse-log': ({ file }) =>
    logs.analyse(requireSelectedInstance().id, typeof file === 'string' ? file : undefined),
  'open-folder': async () => {
    const folder = paths.root ?? ''
    await system.openFolder(folder)
    return { revealed: folder }
  },
  'clear-cache': clearCache,
  'reset-settings': () => ({ settings: resetAll() }),
  'new-launcher-id': () => ({ launcherId: telemetry.regenerateId() }),
  relaunch: () => {
    relaunchSoon()
    return { relaunching: true }
  },
}

define('shell:state', pageState.snapshot)

define('shell:setPage', ({ page }) => {
  uiState.setLastPage(page)
  presence.setPage(page)
  // A page that is shown is ready for toasts.
  releaseToasts()
  return { page }
})

define('shell:command', ({ id, payload = {} }) => {
  // The map holds only the table's own entries. Indexing the object directly would also find
  // inherited names such as `constructor`.
  const command = new Map(Object.entries(COMMANDS)).get(id)
  if (!command) throw new Error(`The launcher knows no command "${id}".`)
  return command(payload)
})
