/** Small tools that the phases and checks of the inspection share. */
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from '../../platform/index.js'
import type { PageId } from '../../shared/records/shell.js'
import { messageOf } from '../util/errors.js'
import { AT_REST } from './scripts/page.js'
import type { CheckResult, Evaluate, InspectionRun, Pause, Reading } from './types.js'

/** Only a page that hangs needs longer. */
const EVALUATION_LIMIT_MS = 60_000

/** In walking order. */
export const PAGES: readonly PageId[] = [
  'home',
  'instances',
  'mods',
  'servers',
  'scanner',
  'logs',
  'settings',
  'profile',
]

export const dwellByPage: Partial<Record<string, number>> = { mods: 2600, logs: 900, home: 900 }

/** What `PELTO_INSPECT_PAGES` names, or all. */
export function selectedPages(): PageId[] {
  const wanted = namesIn(process.env.PELTO_INSPECT_PAGES)
  return PAGES.filter(page => wanted.length === 0 || wanted.includes(page))
}

/** The parts of a list with commas. */
export function namesIn(text = ''): string[] {
  return text
    .split(',')
    .map(name => name.trim())
    .filter(name => name !== '')
}

export const pauseMs: Pause = ms => sleep(ms)

/** Also waits until the page is at rest: on a busy computer it draws later than usual. */
export function pauseFor(evaluate: Evaluate): Pause {
  return async ms => {
    await sleep(ms)
    await evaluate(AT_REST)
  }
}

/** Never fails, and never waits longer than the limit: a value that comes later is dropped. */
export function evaluatorOf(page: Page): Evaluate {
  return async (script, limitMs = EVALUATION_LIMIT_MS) => {
    let timer: NodeJS.Timeout | undefined
    const limit = new Promise(resolve => {
      timer = setTimeout(() => resolve({ __timeout: true }), limitMs)
      timer.unref()
    })
    try {
      return await Promise.race([page.evaluate(script), limit])
    } catch (error) {
      return { __error: messageOf(error) }
    } finally {
      clearTimeout(timer)
    }
  }
}

/** True for what the evaluator gives in place of a value. */
export function isFailed(reading: unknown): boolean {
  const { __timeout, __error } = Object(reading)
  return __timeout === true || __error !== undefined
}

/** Leaves a warning when a page script has given nothing, so that nobody takes silence for a good result. */
export function warnWithout(reading: unknown, what: string, run: Pick<InspectionRun, 'warnings'>): void {
  if (!reading || isFailed(reading)) run.warnings.push(`${what} could not be measured`)
}

/** A reading's fields; none when there is no usable reading. */
export function fieldsOf(reading: unknown): Reading {
  return isFailed(reading) ? {} : Object(reading)
}

/** Files a check's record and adds what it found to the failures. */
export function file(run: InspectionRun, key: string, result: CheckResult): void {
  const { measured, problems = [] } = result
  run.report[key] = result
  run.failures.push(...problems)
  if (measured === false && problems.length === 0) run.warnings.push(`${key}: could not be measured`)
}

export function roundTenth(value: number): number {
  return Math.round(value * 10) / 10
}
