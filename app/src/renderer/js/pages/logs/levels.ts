/** Finds out how serious a line is from its words, since games and mods write their levels in many forms. */
import type { LineFilter } from './state.js'

type Level = 'error' | 'warn' | 'debug' | 'info'

const ERROR = /error|fatal|exception|severe/i
const WARN = /warn/i
const DEBUG = /debug|trace/i

export const FILTERS: Readonly<Record<LineFilter, (text: string) => boolean>> = {
  all: () => true,
  errors: text => ERROR.test(text),
  warnings: text => WARN.test(text),
  other: text => !ERROR.test(text) && !WARN.test(text),
}

export function lineLevel(text: string): Level {
  if (ERROR.test(text)) return 'error'
  if (WARN.test(text)) return 'warn'
  return DEBUG.test(text) ? 'debug' : 'info'
}
