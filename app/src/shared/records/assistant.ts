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
  /** `available` leaves out the keys that are cooling down. */
  keys: { pooled: number; available: number }
  /** The model the player chose. */
  model: string | null
  enabled: boolean
  usage: AssistantUsage
  limits: AssistantLimits
  endpoint: string
  keyless: boolean
}

/** All that is ever shown of a key. */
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
  instance?: string | null
  version?: string | null
  exitCode?: number | null
}

/** Why a question or its answer was replaced. */
export type DeclineReason = 'code-request' | 'role-play' | 'code-in-answer'

export interface CompletionResult {
  text: string
  /** The model that answered; null when the question was refused. */
  model: string | null
  /** Token counts as the chat service gives them. */
  usage: Record<string, number> | null
  /** Length of the prompt sent. */
  characters: number
  /** Requests it took. */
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
  /** Tokens. */
  context: number
  description: string
  free: boolean
}

/** What explaining a scan report would send. */
export interface ScanPreview {
  prompt: string
  characters: number
  model: string | null
  enabled: boolean
  sendScanReports: boolean
}
