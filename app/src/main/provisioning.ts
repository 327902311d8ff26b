/** Installs Java runtimes from the command line, without a window: `--install-java` or `--install-java=21,17`. */
import { join } from 'node:path'
import { installRuntime } from './services/java.js'
import { paths } from './services/paths.js'
import { messageOf } from './util/errors.js'
import { writeWhole } from './util/files.js'
import { logger } from './util/logger.js'

interface Outcome {
  /** Java versions downloaded by this run. */
  installed: number[]
  /** Complete before. */
  present: number[]
  failed: { major: number; reason: string }[]
}

const FLAG = '--install-java'
const DEFAULT_MAJORS: readonly number[] = [21]
const NEEDED_BY = new Map([
  [21, 'Minecraft 1.20.5 to 1.21'],
  [17, 'Minecraft 1.17 to 1.20.4'],
  [8, 'Minecraft 1.16 and older'],
])

const OLDEST = 8
const NEWEST = 30
const REPORT_EVERY_MS = 2000

const log = logger.scope('provisioning')

/** The Java versions that the command line asks for, newest first; null for an ordinary start. */
export function parse(args: readonly string[]): number[] | null {
  const values: string[] = []
  for (const [index, argument] of args.entries()) {
    if (!argument.startsWith(FLAG)) continue
    const next = args[index + 1] ?? ''
    const value = argument.slice(FLAG.length).replace(/^=/, '') || (/^[\d,.]+$/.test(next) ? next : '')
    if (value !== '') values.push(value)
  }
  if (values.length === 0) return args.includes(FLAG) ? [...DEFAULT_MAJORS] : null
  const majors = values
    .join(',')
    .split(',')
    .map(text => Number.parseInt(text, 10))
  return [...new Set(majors)]
    .filter(major => major >= OLDEST && major <= NEWEST)
    .sort((one, other) => other - one)
}

/** Installs one runtime after the other; false when one failed, which doesn't stop the rest. */
export async function run(majors: readonly number[]): Promise<boolean> {
  const outcome: Outcome = { installed: [], present: [], failed: [] }
  console.log(`Java runtimes to install: ${majors.map(labelFor).join(', ') || 'none'}`)
  for (const major of majors) await provide(major, outcome)
  const { installed, present, failed } = outcome
  const remark = failed.length === 0 ? '' : ' Start the same command again to try once more.'
  console.log(
    `Done: ${installed.length} installed, ${present.length} already there, ${failed.length} failed.${remark}`,
  )
  await leaveMarker(majors, outcome)
  return failed.length === 0
}

function labelFor(major: number): string {
  const game = NEEDED_BY.get(major)
  return `Java ${major}${game ? ` (${game})` : ''}`
}

async function provide(major: number, outcome: Outcome): Promise<void> {
  let downloaded = false
  let files = 0
  let lastLine = 0
  try {
    const { path } = await installRuntime(major, progress => {
      if (progress.phase !== 'download') return
      downloaded = true
      if (Number(progress.percent) >= 100) files += 1
      const now = Date.now()
      if (now - lastLine <= REPORT_EVERY_MS) return
      lastLine = now
      console.log(`Java ${major}: ${files} of its files finished …`)
    })
    outcome[downloaded ? 'installed' : 'present'].push(major)
    console.log(
      downloaded ? `Java ${major} is installed -> ${path}` : `Java ${major} was there already: ${path}`,
    )
  } catch (error) {
    const reason = messageOf(error)
    outcome.failed.push({ major, reason })
    console.log(`Java ${major} failed: ${reason}`)
    log.error(`Java ${major} could not be installed`, { reason })
  }
}

async function leaveMarker(majors: readonly number[], outcome: Outcome): Promise<void> {
  const marker = { requested: majors, ...outcome, at: Date.now() }
  try {
    await writeWhole(join(paths.runtimes, 'provisioned.json'), `${JSON.stringify(marker, null, 2)}\n`)
  } catch (error) {
    log.warn('The outcome could not be written down', { reason: messageOf(error) })
  }
}
