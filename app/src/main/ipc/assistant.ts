/** The requests about the assistant. No answer ever holds a key. */
import * as assistant from '../services/assistant/index.js'
import { namesIn } from '../services/crash-analyzer/index.js'
import * as logs from '../services/logs/index.js'
import { logger } from '../util/logger.js'
import { currentInstanceId } from './current-instance.js'
import { define } from './registry.js'

/**
 * Limits only the list in the reply. Of 75 models the page gets the first 60, and `total` still
 * says 75.
 */
const MODELS_SHOWN = 60

const log = logger.scope('ai')

// Unlocking has to finish first, because the status is read right after it.
define('ai:status', async () => {
  await assistant.unlock()
  return { status: assistant.status() }
})
define('ai:chat', async request => ({ result: await assistant.chat(request) }))
// The status is read after the key was set, so the reply describes the new state. The log line
// mentions the event without the key.
define('ai:setKey', ({ key }) => {
  const hint = assistant.setKey(key)
  log.info('The player has set their own key')
  return { status: assistant.status(), key: hint }
})
define('ai:clearKey', () => {
  assistant.clearKey()
  log.info("The player's own key was removed")
  return { status: assistant.status() }
})
// Only a real `true` forces; a missing value counts as false.
define('ai:models', async ({ force }) => {
  await assistant.unlock()
  const models = await assistant.models(force === true)
  return { models: models.slice(0, MODELS_SHOWN), total: models.length }
})
define('ai:test', async () => ({ result: await assistant.test() }))
define('ai:resetUsage', () => {
  assistant.resetUsage()
  log.info('The count of questions was reset')
  return { status: assistant.status() }
})
define('ai:explainScan', async ({ id }) => ({ result: await assistant.explainScan({ id }) }))
define('ai:previewScan', ({ id }) => ({ preview: assistant.previewScan({ id }) }))
define('ai:explainCrash', async ({ file, ...request }) => {
  // The file name is used up here. The assistant gets the names found in the analysed text
  // instead, along with the rest of the request.
  const names = namesIn(await logs.analysedText(currentInstanceId(), file))
  return { result: await assistant.explainCrash({ ...request, names }) }
})
