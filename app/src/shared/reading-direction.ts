/**
 * Removes the invisible characters that turn the reading direction. With them, a file name can look as if it had
 * another ending.
 */
export function withoutTurns(text: string): string {
  return text.replace(/[\u202a-\u202e\u2066-\u2069]/g, '')
}
