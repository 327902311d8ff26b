/** Asks a Java executable what it is, by running it once. */
import { execFile } from 'node:child_process'
import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import type { JavaInstallation } from '../../../shared/records/java.js'
import { messageOf } from '../../util/errors.js'
import { logger } from '../../util/logger.js'
import { paths } from '../paths.js'

interface Output {
  stdout: string
  stderr: string
}

const ANSWER_MS = 12_000
/** A version text is a few hundred bytes, a query of the registry some thousand. */
const MAX_OUTPUT_BYTES = 256 * 1024
const VENDOR_LENGTH = 40
/** They make Java print more than its version, or wait for a debugger. */
const OPTION_VARIABLES = {
  JAVA_TOOL_OPTIONS: undefined,
  _JAVA_OPTIONS: undefined,
  JDK_JAVA_OPTIONS: undefined,
}

/** In this order: builds of a vendor call themselves OpenJDK as well. */
const VENDORS: readonly (readonly [RegExp, string])[] = [
  [/temurin|eclipse/i, 'Eclipse Temurin'],
  [/zulu|azul/i, 'Azul Zulu'],
  [/corretto|amazon/i, 'Amazon Corretto'],
  [/graalvm/i, 'GraalVM'],
  [/openjdk/i, 'OpenJDK'],
  [/java\(tm\)/i, 'Oracle Java'],
  [/microsoft/i, 'Microsoft'],
  [/adopt/i, 'AdoptOpenJDK'],
]

const log = logger.scope('java')

export const EXECUTABLE = process.platform === 'win32' ? 'java.exe' : 'java'

/** What kind of Java this file is; null for everything that doesn't answer like one. */
export async function probe(path: unknown): Promise<JavaInstallation | null> {
  if (typeof path !== 'string' || path === '') return null
  const isFile = await stat(path).then(
    status => status.isFile(),
    () => false,
  )
  if (!isFile) return null
  try {
    // The version alone doesn't say for which processor it was made.
    const { stdout, stderr } = await runProgram(path, ['-XshowSettings:properties', '-version'])
    return describe(path, `${stderr}\n${stdout}`)
  } catch (error) {
    log.warn(`${path} does not answer as a Java does`, { reason: messageOf(error) })
    return null
  }
}

/** The kind of Java that works with the native libraries for a processor. */
export function kindFor(processor: string): JavaInstallation['arch'] {
  if (processor === 'arm64') return 'ARM 64-bit'
  return ['ia32', 'x86', 'arm'].includes(processor) ? '32-bit' : '64-bit'
}

/**
 * Runs a program for at most twelve seconds. One that fails but has printed something counts as answered: some
 * builds of Java end with an error after they have told their version.
 */
export function runProgram(file: string, args: readonly string[]): Promise<Output> {
  return new Promise((resolve, reject) => {
    const options = {
      timeout: ANSWER_MS,
      // A program that hangs may not listen to anything milder.
      killSignal: 'SIGKILL',
      maxBuffer: MAX_OUTPUT_BYTES,
      windowsHide: true,
      cwd: homedir(),
      env: { ...process.env, ...OPTION_VARIABLES },
    } as const
    const child = execFile(file, args, options, (error, stdout, stderr) => {
      if (error && !stdout && !stderr) reject(error)
      else resolve({ stdout, stderr })
    })
    child.stdin?.end()
  })
}

function describe(path: string, output: string): JavaInstallation | null {
  const [, processor = ''] = /^ +os\.arch = (\S+)/m.exec(output) ?? []
  // The settings name other makers as well, if only in the paths of this computer.
  const banner = output.replace(/^(?:Property settings:| +.*)$/gm, '')
  const version = /version "([^"]+)"/.exec(banner)?.[1]
  if (version === undefined) return null
  const [first, second] = version.split(/[._+-]/).map(Number)
  // Up to Java 8 versions began with 1, as in 1.8.0_292.
  const major = first === 1 && second !== undefined ? second : first
  if (!major || !Number.isFinite(major)) return null
  return {
    path,
    version,
    major,
    vendor: vendorOf(banner),
    arch: architectureOf(processor || banner),
    bundled: paths.within(paths.runtimes, path) !== null,
    source: /LTS/i.test(banner) ? 'Long-term support' : 'Standard release',
  }
}

function vendorOf(banner: string): string {
  const known = VENDORS.find(([pattern]) => pattern.test(banner))
  if (known) return known[1]
  const line = banner.split(/\r?\n/).find(text => text.trim() !== '') ?? ''
  return line.slice(0, VENDOR_LENGTH) || 'Java'
}

function architectureOf(text: string): JavaInstallation['arch'] {
  if (/aarch64|arm64/i.test(text)) return 'ARM 64-bit'
  return /64/.test(text) ? '64-bit' : '32-bit'
}
