/** Finds out what a Java executable is by running it once. */
import { execFile } from 'node:child_process'
import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename } from 'node:path'
import { system } from '../../../platform/index.js'
import type { JavaInstallation } from '../../../shared/records/java.js'
import { messageOf } from '../../util/errors.js'
import { logger } from '../../util/logger.js'
import { paths } from '../paths.js'

interface Output {
  stdout: string
  stderr: string
}

const ANSWER_MS = 12_000
/**
 * The first start of a new Java can take a minute, while a virus scanner reads its files. It is worth the wait if
 * the player or the launcher wants this very one.
 */
export const FIRST_ANSWER_MS = 120_000
/** Enough for any answer: a version text has a few hundred bytes, a registry query some thousand. */
const MAX_OUTPUT_BYTES = 256 * 1024
const VENDOR_LENGTH = 40
/** Without these variables, which make Java print more than its version or wait for a debugger. */
const OPTION_VARIABLES = {
  JAVA_TOOL_OPTIONS: undefined,
  _JAVA_OPTIONS: undefined,
  JDK_JAVA_OPTIONS: undefined,
}

/** The order matters, because some vendors' builds also call themselves OpenJDK. */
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
/** A path may come from anywhere, even from somebody else's settings. No other program is ever started. */
const JAVA_NAME = process.platform === 'win32' ? /^javaw?\.exe$/i : /^java$/

/** Version, vendor and processor of a Java executable; null if it doesn't answer like one. */
export async function probe(path: unknown, patienceMs = ANSWER_MS): Promise<JavaInstallation | null> {
  if (typeof path !== 'string' || !JAVA_NAME.test(basename(path))) return null
  const isFile = await stat(path).then(
    status => status.isFile(),
    () => false,
  )
  if (!isFile) return null
  try {
    // The version alone doesn't show which processor it was built for.
    const { stdout, stderr } = await runProgram(path, ['-XshowSettings:properties', '-version'], patienceMs)
    return describe(path, `${stderr}\n${stdout}`)
  } catch (error) {
    log.warn(`${path} does not answer like a Java`, { reason: messageOf(error) })
    return null
  }
}

/** The kind of Java that can load native libraries for this processor. */
export function kindFor(processor: string): JavaInstallation['arch'] {
  if (processor === 'arm64') return 'ARM 64-bit'
  return ['ia32', 'x86', 'arm'].includes(processor) ? '32-bit' : '64-bit'
}

/**
 * Runs a program for a limited time. A program that fails still counts if it has printed something:
 * some builds of Java end with an error after printing their version.
 */
export function runProgram(file: string, args: readonly string[], patienceMs = ANSWER_MS): Promise<Output> {
  return new Promise((resolve, reject) => {
    const options = {
      timeout: patienceMs,
      // A program that hangs may ignore milder signals.
      killSignal: 'SIGKILL',
      maxBuffer: MAX_OUTPUT_BYTES,
      windowsHide: true,
      cwd: homedir(),
      env: { ...process.env, ...OPTION_VARIABLES },
    } as const
    // Java finds its own files only by this form of its path.
    const child = execFile(system.shortPath(file), args, options, (error, stdout, stderr) => {
      if (error && !stdout && !stderr) reject(error)
      else resolve({ stdout, stderr })
    })
    child.stdin?.end()
  })
}

function describe(path: string, output: string): JavaInstallation | null {
  const [, processor = ''] = /^ +os\.arch = (\S+)/m.exec(output) ?? []
  // Other lines may name other vendors, if only in paths on this computer.
  const banner = output.replace(/^(?:Property settings:| +.*)$/gm, '')
  const version = /version "([^"]+)"/.exec(banner)?.[1]
  if (version === undefined) return null
  const [first, second] = version.split(/[._+-]/).map(Number)
  // Versions up to Java 8 begin with 1, as in 1.8.0_292.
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
