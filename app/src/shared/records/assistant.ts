export interface AssistantUsage {
  lastHour: number
  lastDay: number
}

export interface AssistantLimits {
  perHour: number
  perDay: number
  minGapMs: number
  maxPromptChars: number
  maxTokens: number
  timeoutMs: number
}

export interface AssistantStatus {
  /** There is a key, or the service needs none. */
  configured: boolean
  /** `available` doesn't count keys that are paused after a refusal. */
  keys: { pooled: number; available: number }
  /** The model the player chose. */
  model: string | null
  enabled: boolean
  usage: AssistantUsage
  limits: AssistantLimits
  endpoint: string
  keyless: boolean
}

/** The only parts of a key that are ever shown. */
export interface KeyHint {
  set: true
  last4: string
  length: number
  looksValid: boolean
}

export interface ChatTurn {
  role: 'user' | 'assistant'
  content: string
}

export interface ChatRequest {
  prompt: string
  /** Oldest first. */
  history?: ChatTurn[] | null
  /** Id of the page the player is on. */
  page?: string | null
}

export interface ExplainCrashRequest {
  log: string
  /** Players and worlds that other parts of the same log name. */
  names?: string[]
  instance?: string | null
  version?: string | null
  exitCode?: number | null
}

/** Why the launcher replaced an answer. */
export type DeclineReason = 'code-request' | 'role-play' | 'code-in-answer'

export interface CompletionResult {
  text: string
  /** The model that answered; null if the launcher declined the question. */
  model: string | null
  /** Numbers of tokens, as reported by the chat service. */
  usage: Record<string, number> | null
  /** Length of the prompt. */
  characters: number
  /** Number of requests that were needed. */
  attempts: number
  declined?: DeclineReason
}

export interface ExplanationResult extends CompletionResult {
  /** Name of the scanned file, or the crashed instance. */
  subject: string | null
}

export interface ModelEntry {
  id: string
  name: string
  /** The model's limit, in tokens. */
  context: number
  description: string
  free: boolean
}

/** What would be sent to explain a scan report. */
export interface ScanPreview {
  prompt: string
  characters: number
  model: string | null
  enabled: boolean
  sendScanReports: boolean
}
