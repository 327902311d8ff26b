/** Entry point for the page's requests: `register` connects each one in the table to its handler. */
import { messages } from '../../platform/index.js'
import { INVOKE } from '../../shared/channels.js'
import { logger } from '../util/logger.js'
import { coverage, dispatch } from './registry.js'
// Each module defines the handlers of its areas as it loads.
import './accounts.js'
import './assistant.js'
import './bisect.js'
import './server-mods.js'
import './core/index.js'
import './game/index.js'
import './logs.js'
import './mods.js'
import './servers.js'
import './scan.js'

export { coverage, define, type Handler, type HandlerContext, type IpcCoverage } from './registry.js'
export { ValidationError, validate } from './validate.js'

const log = logger.scope('ipc')

export function register(): { registered: number; declared: number; missing: string[] } {
  for (const channel of Object.keys(INVOKE)) {
    messages.handle(channel, (event, ...args) => dispatch(channel, event, args))
  }
  const { declared, implemented, missing } = coverage()
  log.info(`${implemented.length}/${declared.length} requests have a handler`)
  if (missing.length > 0) log.info(`Without a handler: ${missing.join(', ')}`)
  return { registered: implemented.length, declared: declared.length, missing }
}
