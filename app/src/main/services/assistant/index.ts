/** The helper inside the launcher: answers questions, and explains scans and crashes. */
import type {
  AssistantStatus,
  ChatRequest,
  ChatTurn,
  CompletionResult,
  ExplainCrashRequest,
  ExplanationResult,
  KeyHint,
  ScanPreview,
} from '../../../shared/records/assistant.js'
import { logger } from '../../util/logger.js'
import { crashExcerpt, namesIn } from '../crash-analyzer/index.js'
import { withoutPersonalData, withoutSecrets } from '../personal-data.js'
import * as scanner from '../scanner/index.js'
import * as settings from '../settings.js'
import { holdsCode, REFUSALS, screen } from './guard.js'
import * as keys from './keys.js'
import { chatPrompt, crashPrompt, scanPrompt } from './prompts.js'
import * as questionLimits from './question-limits.js'
import * as service from './service.js'

export { screen } from './guard.js'
export { hint as keyHint, unlock } from './keys.js'
export { models } from './service.js'

const CHAT_TOKENS = 500
const TEST_TOKENS = 200
const HISTORY_TURNS = 6
const TURN_LENGTH = 2000
const MIN_CRASH_LENGTH = 40

const log = logger.scope('ai')

export function init(): void {
  keys.init()
  questionLimits.init()
}

export function status(): AssistantStatus {
  const pooled = keys.all().length
  const keyless = service.isKeyless()
  return {
    configured: pooled > 0 || keyless,
    keys: { pooled, available: keys.available().length },
    model: settings.all().ai.model,
    enabled: isOn(),
    usage: questionLimits.usage(),
    limits: {
      perHour: questionLimits.PER_HOUR,
      perDay: questionLimits.PER_DAY,
      minGapMs: questionLimits.MIN_GAP_MS,
      maxPromptChars: questionLimits.MAX_CHARACTERS,
      maxTokens: service.MAX_TOKENS,
      timeoutMs: service.TIMEOUT_MS,
    },
    endpoint: service.endpoint(),
    keyless,
  }
}

export async function chat({ prompt, history, page }: ChatRequest): Promise<CompletionResult> {
  requireOn()
  const question = prompt.trim()
  if (question === '') throw new Error('Type a question first.')
  const screening = screen(question)
  if (screening.refuse) {
    log.info(`A question was declined: ${screening.reason}`)
    return {
      text: screening.reply,
      model: null,
      usage: null,
      characters: 0,
      attempts: 0,
      declined: screening.reason,
    }
  }
  const answer = await ask(
    [
      { role: 'system', content: chatPrompt(page) },
      ...(history ?? []).flatMap(readTurn).slice(-HISTORY_TURNS),
      { role: 'user', content: withoutSecrets(question) },
    ],
    { maxTokens: CHAT_TOKENS },
  )
  return holdsCode(answer.text)
    ? { ...answer, text: REFUSALS.codeInAnswer, declined: 'code-in-answer' }
    : answer
}

export function setKey(key: string): KeyHint | null {
  keys.set(key)
  return keys.hint()
}

export function clearKey(): KeyHint | null {
  keys.clear()
  return keys.hint()
}

export async function test(): Promise<CompletionResult> {
  requireOn()
  const messages = [{ role: 'user', content: 'Answer with the single word "ready".' }] as const
  return ask(messages, { maxTokens: TEST_TOKENS, temperature: 0 })
}

export function resetUsage(): { lastHour: number; lastDay: number } {
  questionLimits.reset()
  return questionLimits.usage()
}

export async function explainScan({ id }: { id: string }): Promise<ExplanationResult> {
  requireOn()
  const report = scanner.requireReport(id)
  if (!settings.all().ai.sendScanReports) {
    throw new Error('Sending scan reports to the assistant is switched off in the settings.')
  }
  const answer = await ask([{ role: 'user', content: scanPrompt(report) }])
  return { ...answer, subject: report.name || null }
}

/** Shows what would be sent, without sending it. */
export function previewScan({ id }: { id: string }): ScanPreview {
  const prompt = scanPrompt(scanner.requireReport(id))
  const { model, sendScanReports } = settings.all().ai
  return { prompt, characters: prompt.length, model, enabled: isOn(), sendScanReports }
}

export async function explainCrash(request: ExplainCrashRequest): Promise<ExplanationResult> {
  requireOn()
  const names = [...namesIn(request.log), ...(request.names ?? [])]
  const excerpt = crashExcerpt(request.log, text => withoutPersonalData(text, names))
  if (excerpt.length < MIN_CRASH_LENGTH)
    throw new Error('There is too little in this log to explain anything.')
  const answer = await ask([{ role: 'user', content: crashPrompt(excerpt, request) }])
  return { ...answer, subject: request.instance ?? null }
}

async function ask(
  messages: readonly service.Message[],
  options: Omit<service.Question, 'messages'> = {},
): Promise<CompletionResult> {
  await Promise.all([questionLimits.take(), keys.unlock()])
  const within = messages.map(({ role, content }) => ({
    role,
    content: keys.masked(content).slice(0, questionLimits.MAX_CHARACTERS),
  }))
  return service.complete({ messages: within, ...options })
}

function isOn(): boolean {
  return settings.all().ai.enabled !== false
}

function requireOn(): void {
  if (!isOn()) throw new Error('The assistant is switched off. Switch it on in the privacy settings.')
}

/** Every role but `assistant` counts as the player's, so that a page can't add instructions of its own. */
function readTurn({ role, content }: ChatTurn): service.Message[] {
  if (typeof content !== 'string' || content === '') return []
  return [
    {
      role: role === 'assistant' ? 'assistant' : 'user',
      content: withoutSecrets(content.slice(0, TURN_LENGTH)),
    },
  ]
}
