/** Talks to the chat service, in a format that many services share. */
import type { CompletionResult, ModelEntry } from '../../../shared/records/assistant.js'
import { messageOf } from '../../util/errors.js'
import { HttpError, request } from '../../util/http/index.js'
import { fieldsOf, listOf, memberOf, numberOf, parseJson, textOf } from '../../util/json.js'
import { logger } from '../../util/logger.js'
import { assistantAddress } from '../network-service/index.js'
import * as settings from '../settings.js'
import * as keys from './keys.js'

export interface Message {
  role: 'system' | 'user' | 'assistant'
  content: string
}

export interface Question {
  messages: readonly Message[]
  maxTokens?: number
  temperature?: number
}

export const MAX_TOKENS = 700
export const TIMEOUT_MS = 30_000
const MODELS_MS = 15_000
const MODELS_FRESH_MS = 6 * 3_600_000
const MODELS_TRIED = 3
const ATTEMPTS = 6
/** No further attempt begins after this time, because the player is waiting. */
const PATIENCE_MS = 45_000
/** Far longer than the answers that are asked for. */
const ANSWER_LENGTH = 20_000
/** Replies for which another key may work: the key is unknown, has no credit, or was used too often. */
const KEY_TROUBLE = new Set<unknown>([401, 402, 403, 429])
/** Models that are good at conversation. */
const PREFERRED: readonly string[] = [
  'meta-llama/llama-3.3-70b-instruct:free',
  'google/gemma-3-27b-it:free',
  'mistralai/mistral-small-3.1-24b-instruct:free',
]
const SPECIALISED = /cod(?:e|er)\b|vision|-vl\b|guard|math|embed|audio|image|uncensored/i

const log = logger.scope('ai')
let known: { at: number; models: ModelEntry[] } | undefined

export function endpoint(): string {
  const own = process.env.PELTO_AI_ENDPOINT?.trim().replace(/\/+$/, '')
  return own || assistantAddress()
}

/** The launcher's own service needs no key. */
export function isKeyless(): boolean {
  return keys.all().length === 0 && !/(^|\.)openrouter\.ai$/.test(hostOf(endpoint()))
}

/** The free models, the best for conversation first. */
export async function models(force = false): Promise<ModelEntry[]> {
  const age = known ? Date.now() - known.at : Number.POSITIVE_INFINITY
  if (known && !force && age >= 0 && age < MODELS_FRESH_MS) return known.models
  const reply = await ask('/models', undefined, keys.available()[0], MODELS_MS).catch(error => {
    // The network's owners needn't offer one.
    const isNone = error instanceof HttpError && error.status === 404
    throw isNone ? new Error('The assistant isn’t available at the moment.', { cause: error }) : error
  })
  const free = (listOf(fieldsOf(reply)?.data, readModel) ?? []).filter(({ free }) => free)
  if (free.length === 0) throw new Error('The chat service offers no free model right now. Try again later.')
  known = { at: Date.now(), models: free.sort(byFitness) }
  return known.models
}

/** Tries the models and keys one after the other. Throws if none of them answers. */
export async function complete(question: Question): Promise<CompletionResult> {
  const candidates = await candidateModels()
  const characters = question.messages.reduce((sum, { content }) => sum + content.length, 0)
  const started = performance.now()
  let attempts = 0
  let problem: unknown
  for (const model of candidates) {
    const tried: (string | undefined)[] = isKeyless() ? [undefined] : keys.available()
    for (const key of tried) {
      if (attempts >= ATTEMPTS || performance.now() - started > PATIENCE_MS) break
      attempts += 1
      try {
        const body = {
          model,
          messages: question.messages,
          max_tokens: question.maxTokens ?? MAX_TOKENS,
          temperature: question.temperature ?? 0.45,
        }
        const reply = await ask('/chat/completions', body, key, TIMEOUT_MS)
        const choice = listOf(fieldsOf(reply)?.choices, fieldsOf)?.[0]
        const text = textOf(memberOf(choice, 'message', 'content'))
          ?.slice(0, ANSWER_LENGTH)
          .trim()
        // Some failures come with a good status, and some models use up the whole answer for thinking.
        if (!text) throw new Error(textOf(memberOf(reply, 'error', 'message')) ?? 'The answer has no text.')
        return {
          text,
          model: textOf(memberOf(reply, 'model')) ?? model,
          usage: readUsage(reply),
          characters,
          attempts,
        }
      } catch (error) {
        problem = error
        if (key && error instanceof HttpError && KEY_TROUBLE.has(error.status)) keys.rest(key)
        log.debug(`${model} gave no answer: ${keys.masked(messageOf(error))}`)
      }
    }
  }
  if (!isKeyless() && keys.available().length === 0) {
    throw new Error('The chat service accepts none of the keys right now. Try again later.')
  }
  log.warn(`No model answered: ${keys.masked(messageOf(problem))}`)
  throw new Error('The assistant can’t be reached right now. Try again in a few minutes.', { cause: problem })
}

async function candidateModels(): Promise<string[]> {
  const chosen = settings.all().ai.model
  if (chosen) return [chosen]
  return (await models()).slice(0, MODELS_TRIED).map(({ id }) => id)
}

async function ask(route: string, body: unknown, key: string | undefined, timeout: number): Promise<unknown> {
  const address = endpoint() + route
  const reply = await request(address, {
    timeout,
    retries: 0,
    ...(body !== undefined && { method: 'POST', body }),
    ...(key && isSafe(address) && { auth: key }),
  })
  return parseJson(await reply.text())
}

/** Keys are sent only over secure connections, or to this computer. */
function isSafe(address: string): boolean {
  const { protocol, hostname } = new URL(address)
  return protocol === 'https:' || ['localhost', '127.0.0.1', '[::1]'].includes(hostname)
}

function hostOf(address: string): string {
  return URL.canParse(address) ? new URL(address).hostname : ''
}

function readModel(value: unknown): ModelEntry | undefined {
  const fields = fieldsOf(value)
  const id = textOf(fields?.id)
  const outputs = listOf(memberOf(fields, 'architecture', 'output_modalities'), textOf)
  const context = numberOf(fields?.context_length) ?? 0
  if (!fields || !id || context === 0 || (outputs && !outputs.includes('text'))) return undefined
  // Prices are texts, and "-1" means that the price varies.
  const free = ['prompt', 'completion'].every(part => Number(memberOf(fields, 'pricing', part) ?? -1) === 0)
  return { id, name: textOf(fields.name) ?? id, context, description: textOf(fields.description) ?? '', free }
}

function byFitness(one: ModelEntry, other: ModelEntry): number {
  return rank(one) - rank(other) || other.context - one.context || (one.id < other.id ? -1 : 1)
}

function rank({ id }: ModelEntry): number {
  const place = PREFERRED.indexOf(id)
  if (place >= 0) return place
  return PREFERRED.length + Number(SPECIALISED.test(id))
}

function readUsage(reply: unknown): Record<string, number> | null {
  const usage = fieldsOf(fieldsOf(reply)?.usage)
  if (!usage) return null
  return Object.fromEntries(
    Object.entries(usage).filter((entry): entry is [string, number] => typeof entry[1] === 'number'),
  )
}
