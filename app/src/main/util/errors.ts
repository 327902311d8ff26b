import type { FailureCode } from '../../shared/failures.js'

/** An error with a code by which the pages recognise it. */
export class CodedError extends Error {
  readonly code: FailureCode

  constructor(code: FailureCode, message: string, options?: ErrorOptions) {
    super(message, options)
    this.code = code
  }
}

/** The text of whatever was thrown. */
export function messageOf(error: unknown): string {
  if (error instanceof Error && error.message !== '') return error.message
  try {
    return String(error)
  } catch {
    return 'An error without a text.'
  }
}

/** What was thrown, as an error. */
export function asError(thrown: unknown): Error {
  return thrown instanceof Error ? thrown : new Error(messageOf(thrown))
}

export function stackOf(error: unknown): string | undefined {
  return error instanceof Error ? error.stack : undefined
}

/** The system's code for a failed file operation, such as `ENOENT`. */
export function codeOf(error: unknown): unknown {
  return typeof error === 'object' && error !== null && 'code' in error ? error.code : undefined
}
