/** Installs Java runtimes from the command line, without a window: `--install-java` or `--install-java=21,17`. */
import { join } from 'node:path'
import { componentForMajor, installRuntime, runtimeFolder } from './services/java/index.js'
import { paths } from './services/paths.js'
import { messageOf } from './util/errors.js'
import { writeWhole } from './util/files.js'
import { logger } from './util/logger.js'

export interface ProvisionedRuntime {
  major: number
  /** The Java executable. */
  path: string
}

export interface ProvisionResult {
  /** Runtimes that this run has downloaded. */
  installed: ProvisionedRuntime[]
  /** Runtimes that were complete already. */
  present: ProvisionedRuntime[]
  failed: { major: number; reason: string }[]
  ok: boolean
}

type Write = (line: string) => void

export const FLAG = '--install-java'
export const DEFAULT_MAJORS: readonly number[] = [21]
export const LABELS = [
  { major: 21, component: componentForMajor(21), minecraft: 'Minecraft 1.20.5 to 1.21' },
  { major: 17, component: componentForMajor(17), minecraft: 'Minecraft 1.17 to 1.20.4' },
  { major: 8, component: componentForMajor(8), minecraft: 'Minecraft 1.16 and older' },
]

const OLDEST = 8
const NEWEST = 30
const REPORT_EVERY_MS = 2000

const log = logger.scope('provisioning')

/** The Java versions that the command line asks for, newest first; null if it doesn't ask for any. */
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

/** Installs the runtimes one after the other. One that fails doesn't stop the rest. */
export async function run(
  majors: readonly number[],
  { write = line => process.stdout.write(`${line}\n`) }: { write?: Write } = {},
): Promise<ProvisionResult> {
  const result: ProvisionResult = { installed: [], present: [], failed: [], ok: true }
  write(`Java runtimes to install: ${majors.map(labelFor).join(', ') || 'none'}`)
  for (const major of majors) await provide(major, result, write)
  const { installed, present, failed } = result
  result.ok = failed.length === 0
  const remark = result.ok ? '' : ' Start the same command again to try once more.'
  write(
    `Done: ${installed.length} installed, ${present.length} already there, ${failed.length} failed.${remark}`,
  )
  await leaveMarker(majors, result)
  return result
}

/** The folder of the runtime for a Java version, installed or not. */
export function rootFor(major: number): string {
  return runtimeFolder(componentForMajor(major))
}

export function labelFor(major: number): string {
  const known = LABELS.find(label => label.major === major)
  return `Java ${major}${known ? ` (${known.minecraft})` : ''}`
}

async function provide(major: number, result: ProvisionResult, write: Write): Promise<void> {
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
      write(`Java ${major}: ${files} of its files finished …`)
    })
    result[downloaded ? 'installed' : 'present'].push({ major, path })
    write(downloaded ? `Java ${major} is installed -> ${path}` : `Java ${major} was there already: ${path}`)
  } catch (error) {
    const reason = messageOf(error)
    result.failed.push({ major, reason })
    write(`Java ${major} failed: ${reason}`)
    log.error(`Java ${major} could not be installed`, { reason })
  }
}

async function leaveMarker(majors: readonly number[], result: ProvisionResult): Promise<void> {
  const marker = {
    requested: majors,
    installed: result.installed.map(({ major }) => major),
    present: result.present.map(({ major }) => major),
    failed: result.failed,
    at: Date.now(),
  }
  try {
    await writeWhole(join(paths.runtimes, 'provisioned.json'), `${JSON.stringify(marker, null, 2)}\n`)
  } catch (error) {
    log.warn('The outcome could not be written down', { reason: messageOf(error) })
  }
}
