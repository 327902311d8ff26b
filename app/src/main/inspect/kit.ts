/** Small tools that the phases and checks of the inspection share. */
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from '../../platform/index.js'
import type { PageId } from '../../shared/records/shell.js'
import { messageOf } from '../util/errors.js'
import { AT_REST } from './scripts/page.js'
import type { CheckResult, Evaluate, InspectionRun, Pause, Reading } from './types.js'

/** Only a page that hangs takes longer. */
const EVALUATION_LIMIT_MS = 60_000

/** In the order in which they are visited. */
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

/** The pages in `PELTO_INSPECT_PAGES`, or all. */
export function selectedPages(): PageId[] {
  const wanted = namesIn(process.env.PELTO_INSPECT_PAGES)
  return PAGES.filter(page => wanted.length === 0 || wanted.includes(page))
}

/** Splits a list at its commas. */
export function namesIn(text = ''): string[] {
  return text
    .split(',')
    .map(name => name.trim())
    .filter(name => name !== '')
}

export const pauseMs: Pause = ms => sleep(ms)

/**
 * Waits for some time, and then until the page has stopped moving, because a busy computer draws more slowly.
 */
export function pauseFor(evaluate: Evaluate): Pause {
  return async ms => {
    await sleep(ms)
    await evaluate(AT_REST)
  }
}

/**
 * Runs scripts in the page. Never rejects, and never waits longer than the limit: a later result is dropped.
 */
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

/** Whether this is a failure of the evaluator and not a result. */
export function isFailed(reading: unknown): boolean {
  const { __timeout, __error } = Object(reading)
  return __timeout === true || __error !== undefined
}

/** Adds a warning if a page script returned nothing, so that this isn't taken for a good result. */
export function warnWithout(reading: unknown, what: string, run: Pick<InspectionRun, 'warnings'>): void {
  if (!reading || isFailed(reading)) run.warnings.push(`${what} could not be measured`)
}

/** The fields of a reading; empty if there is no usable one. */
export function fieldsOf(reading: unknown): Reading {
  return isFailed(reading) ? {} : Object(reading)
}

/** Adds the result of a check to the report, and its problems to the failures. */
export function addResult(run: InspectionRun, key: string, result: CheckResult): void {
  const { measured, problems = [] } = result
  run.report[key] = result
  run.failures.push(...problems)
  if (measured === false && problems.length === 0) run.warnings.push(`${key}: could not be measured`)
}

export function roundTenth(value: number): number {
  return Math.round(value * 10) / 10
}
