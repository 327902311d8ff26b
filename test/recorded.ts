/**
 * Text files that say what the launcher shows and does. Tests compare them with what they see. After a wanted change,
 * `npm test -- --record` writes them anew.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'

export const isRecording = Boolean(process.env.PELTO_RECORD)

/** Empty if there is no such file yet. */
export function readRecord(file: string): string {
  return existsSync(file) ? readFileSync(file, 'utf8').replaceAll('\r\n', '\n') : ''
}

/** Fails with the lines that differ, or writes the file if that is wanted. */
export function compareWithRecord(file: string, text: string): void {
  if (isRecording && text === '') rmSync(file, { force: true })
  else if (isRecording) {
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, text)
  }
  if (isRecording) return
  const known = readRecord(file)
  if (known === text) return
  const changes = difference(known.split('\n'), text.split('\n'))
  assert.fail(`This isn’t what ${file} says. If you want it, run npm test -- --record\n${changes.join('\n')}`)
}

/** The lines that only one of them has, in their order. */
export function difference(before: readonly string[], after: readonly string[]): string[] {
  const common = Array.from({ length: before.length + 1 }, () => new Uint16Array(after.length + 1))
  for (let a = before.length - 1; a >= 0; a -= 1) {
    for (let b = after.length - 1; b >= 0; b -= 1) {
      const row = common[a]
      const next = common[a + 1]
      if (!row || !next) continue
      row[b] = before[a] === after[b] ? (next[b + 1] ?? 0) + 1 : Math.max(next[b] ?? 0, row[b + 1] ?? 0)
    }
  }
  const lines: string[] = []
  let a = 0
  let b = 0
  while (a < before.length || b < after.length) {
    if (a < before.length && b < after.length && before[a] === after[b]) {
      a += 1
      b += 1
    } else if (
      b >= after.length ||
      (a < before.length && (common[a + 1]?.[b] ?? 0) >= (common[a]?.[b + 1] ?? 0))
    ) {
      lines.push(`- ${before[a]}`)
      a += 1
    } else {
      lines.push(`+ ${after[b]}`)
      b += 1
    }
  }
  return lines
}
