/** The requests about the logs of the selected instance's game. */
import { mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { clipboard, system } from '../../platform/index.js'
import { send } from '../push.js'
import * as logs from '../services/logs.js'
import { logger } from '../util/logger.js'
import { requireSelectedInstance } from './game/instance-list.js'
import { define } from './registry.js'

/** Lines that a page which begins to follow the game is given. */
const BACKLOG = 600

const log = logger.scope('ipc')

define('logs:list', async () => ({ files: await logs.listFiles(requireSelectedInstance().id) }))

define('logs:read', ({ file, lines }) => logs.read(requireSelectedInstance().id, file, lines))

define('logs:liveStart', () => {
  const reply = logs.startTail(requireSelectedInstance().id)
  send('event:gameLog', { type: 'backlog', lines: logs.recent(BACKLOG) })
  return reply
})

define('logs:liveStop', logs.stopTail)

define('logs:clear', ({ file }) => (file ? logs.clear(requireSelectedInstance().id, file) : logs.clear()))

define('logs:reveal', async () => {
  const folder = dirname(logs.currentLog(requireSelectedInstance().id))
  await mkdir(folder, { recursive: true })
  await system.openFolder(folder)
  return { revealed: folder }
})

define('logs:analyse', async ({ file }) => {
  const analysis = await logs.analyse(requireSelectedInstance().id, file)
  log.info(`A log was analysed: ${analysis.title}`, { suspects: analysis.suspects.length })
  return analysis
})

define('logs:copyReport', async ({ analysis }) => {
  const text = logs.shareText(analysis)
  await clipboard.writeText(text)
  return { copied: text.length }
})
