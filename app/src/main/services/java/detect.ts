/** Finds the Java installations of this computer. */

import { readdirSync, realpathSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, isAbsolute, join } from 'node:path'
import { system } from '../../../platform/index.js'
import type { JavaInstallation } from '../../../shared/records/java.js'
import { amount } from '../../util/amount.js'
import { logger } from '../../util/logger.js'
import { mapLimit } from '../../util/pool.js'
import { paths } from '../paths.js'
import * as settings from '../settings.js'
import { EXECUTABLE, FIRST_ANSWER_MS, probe, runProgram } from './probe.js'
import { installedExecutable } from './runtime-folder.js'

const FRESH_MS = 120_000
/** At most this many checks at a time: each starts a Java, which takes a tenth of a second or more. */
const PROBES_AT_ONCE = 4
const HOME = homedir()

/** Each of these folders contains one folder per installation. */
const KNOWN_FOLDERS: Partial<Record<NodeJS.Platform, readonly string[]>> = {
  win32: [
    'C:\\Program Files\\Java',
    'C:\\Program Files\\Eclipse Adoptium',
    'C:\\Program Files\\Microsoft',
    'C:\\Program Files\\Zulu',
    'C:\\Program Files\\Amazon Corretto',
    'C:\\Program Files (x86)\\Java',
    ...(process.env.LOCALAPPDATA ? [join(process.env.LOCALAPPDATA, 'Programs', 'Eclipse Adoptium')] : []),
  ],
  darwin: ['/Library/Java/JavaVirtualMachines', join(HOME, 'Library', 'Java', 'JavaVirtualMachines')],
}
const OTHER_FOLDERS = [
  '/usr/lib/jvm',
  '/usr/lib64/jvm',
  '/usr/java',
  '/opt',
  '/opt/java',
  join(HOME, '.jdks'),
  join(HOME, '.sdkman', 'candidates', 'java'),
]
const REGISTRY_KEYS = ['Java Runtime Environment', 'Java Development Kit', 'JRE', 'JDK'].map(
  name => `HKLM\\SOFTWARE\\JavaSoft\\${name}`,
)

const log = logger.scope('java')
let cache: { at: number; javas: JavaInstallation[] } | null = null
/** How often `invalidate` was called: a search that began before the last call must not fill the cache. */
let round = 0

/**
 * Every Java that works: the launcher's own first, then the newest. The result is at most two minutes old, or
 * new with `force`.
 */
export async function detect(force = false): Promise<JavaInstallation[]> {
  const age = cache ? Date.now() - cache.at : -1
  if (!force && cache && age >= 0 && age < FRESH_MS) return cache.javas
  const started = round
  const found = new Map<string, JavaInstallation>()
  const candidates = withoutLinks([...javaCandidates(), ...(await registryCandidates())])
  const chosen = settings.all().java.javaPath
  const { results } = await mapLimit(candidates, PROBES_AT_ONCE, path => {
    return probe(path, path === chosen || isOwn(path) ? FIRST_ANSWER_MS : undefined)
  })
  for (const java of results) {
    if (!java) continue
    // The same version may be installed twice.
    const key = `${java.bundled}:${java.arch}:${java.version}`
    if (!found.has(key)) found.set(key, java)
  }
  const javas = [...found.values()].sort(
    (one, other) =>
      Number(other.bundled) - Number(one.bundled) ||
      other.major - one.major ||
      one.path.localeCompare(other.path),
  )
  if (started === round) cache = { at: Date.now(), javas }
  log.info(`Found ${amount(javas.length, 'Java installation')}`)
  return javas
}

/** Makes the next `detect` search again. */
export function invalidate(): void {
  cache = null
  round += 1
}

/** Whether a Java is in the folder of the launcher's own runtimes. */
export function isOwn(path: string): boolean {
  return paths.within(paths.runtimes, path) !== null
}

function* javaCandidates(): Generator<string> {
  const { JAVA_HOME, PELTO_JAVA_PATH, PATH = '' } = process.env
  const chosen = settings.all().java.javaPath
  if (chosen && !isOwn(chosen)) yield chosen
  if (JAVA_HOME) yield join(JAVA_HOME, 'bin', EXECUTABLE)
  if (PELTO_JAVA_PATH) yield PELTO_JAVA_PATH
  for (const folder of KNOWN_FOLDERS[process.platform] ?? OTHER_FOLDERS) {
    for (const installation of foldersIn(folder)) {
      yield join(installation, 'bin', EXECUTABLE)
      if (process.platform === 'darwin') yield join(installation, 'Contents', 'Home', 'bin', EXECUTABLE)
    }
  }
  for (const platform of foldersIn(paths.runtimes)) {
    for (const runtime of foldersIn(platform)) {
      const executable = installedExecutable(runtime)
      if (executable) yield executable
    }
  }
  for (const folder of PATH.split(delimiter)) {
    // Relative entries depend on where the launcher was started.
    if (isAbsolute(folder)) yield join(folder, EXECUTABLE)
  }
}

/** Usually several paths lead to the same program, and each Java takes a while to answer. */
function withoutLinks(candidates: string[]): Iterable<string> {
  const programs = new Map<string, string>()
  for (const path of candidates) {
    try {
      const program = realpathSync(path)
      if (!programs.has(program)) programs.set(program, path)
    } catch {
      // There is none.
    }
  }
  return programs.values()
}

async function registryCandidates(): Promise<string[]> {
  if (process.platform !== 'win32') return []
  const tool = system.windowsProgram('reg')
  const candidates: string[] = []
  for (const key of REGISTRY_KEYS) {
    const { stdout } = await runProgram(tool, ['query', key, '/s', '/v', 'JavaHome']).catch(() => ({
      stdout: '',
    }))
    for (const [, home = ''] of stdout.matchAll(/JavaHome\s+REG_SZ\s+(.+)/g)) {
      candidates.push(join(home.trim(), 'bin', EXECUTABLE))
    }
  }
  return candidates
}

function foldersIn(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
      .filter(entry => entry.isDirectory())
      .map(entry => join(folder, entry.name))
  } catch {
    return []
  }
}
