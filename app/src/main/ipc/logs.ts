/** The requests about the logs of the selected instance's game. */
import { existsSync } from 'node:fs'
import { dirname } from 'node:path'
import { clipboard, system } from '../../platform/index.js'
import { send } from '../page/push.js'
import { namesIn } from '../services/crash-analyzer/index.js'
import * as logs from '../services/logs/index.js'
import { withoutPersonalData } from '../services/personal-data.js'
import { logger } from '../util/logger.js'
import { currentInstanceId } from './current-instance.js'
import { define } from './registry.js'

/** Lines sent to a page when it starts to follow the game's output. */
const BACKLOG = 600

const log = logger.scope('ipc')

define('logs:list', async () => ({ files: await logs.listFiles(currentInstanceId()) }))

define('logs:read', ({ file, lines }) => logs.read(currentInstanceId(), file, lines))

define('logs:liveStart', () => {
  const reply = logs.startTail(currentInstanceId())
  send('event:gameLog', { type: 'backlog', lines: logs.recent(BACKLOG) })
  return reply
})

define('logs:liveStop', logs.stopTail)

define('logs:clear', ({ file }) => (file ? logs.clear(currentInstanceId(), file) : logs.clear()))

define('logs:reveal', async () => {
  const folder = dirname(logs.currentLog(currentInstanceId()))
  if (!existsSync(folder)) {
    throw new Error(
      'There’s no log folder. The game makes it when it first starts. If you’ve moved the game’s folder or its drive, bring it back.',
    )
  }
  await system.openFolder(folder)
  return { revealed: folder }
})

define('logs:analyse', async ({ file }) => {
  const analysis = await logs.analyse(currentInstanceId(), file)
  log.info(`A log was analysed: ${analysis.title}`, { suspects: analysis.suspects.length })
  return analysis
})

define('logs:copyLines', ({ text }) => copyForOthers(text))

define('logs:copyReport', async ({ analysis }) => {
  // The game of another instance may have crashed.
  const { file, meta: { instanceId } = { instanceId: currentInstanceId() } } = analysis
  return copyForOthers(logs.shareText(analysis), await logs.analysedText(instanceId, file))
})

/** Players post what they copy here. Its `source` shows which of its words are names. */
async function copyForOthers(text: string, source = text): Promise<{ copied: number }> {
  const clean = withoutPersonalData(text, namesIn(source))
  await clipboard.writeText(clean)
  return { copied: clean.length }
}
