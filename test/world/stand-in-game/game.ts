/**
 * A small Java program in place of the game. It is compiled once for the client jars of the world, and a file
 * tells it what to do.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  chmodSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { join, relative, sep } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { javaScript } from '../java-services.js'

/** What the game does after its start. Without any order, it waits until it is stopped. */
export type Order =
  | `out ${string}`
  | `err ${string}`
  | `wait ${number}`
  /** Prints so many megabytes of log lines. */
  | `flood ${number}`
  | 'ignore-stop'
  | `exit ${number}`

export interface StartedGame {
  /** Options of the Java runtime, without the class path. */
  jvm: string[]
  classpath: string
  game: string[]
  /** The id that the launcher passes in the environment. */
  manifest: string
}

export interface StandInGame {
  /** False if a script replaces the game, because there is no Java compiler. */
  isJava: boolean
  /** Classes for the client jars. */
  classes: Record<string, Buffer>
  /** Text of an executable that reports this version of Java and runs the game. */
  javaProgram(version: string): string
}

/** A busy computer can take this long to start Java. */
const START_LIMIT_MS = 120_000

const SOURCES = fileURLToPath(new URL('../../../world/stand-in-game/java', import.meta.url))
const SCRIPT = fileURLToPath(new URL('without-java.js', import.meta.url))

export function compileGame(): StandInGame {
  const java = findJava()
  if (!java) {
    console.log('This computer has no Java compiler: a script plays the game instead.')
    const run = `exec '${process.execPath}' '${SCRIPT}' "$@"`
    return { isJava: false, classes: {}, javaProgram: version => javaScript(version, run) }
  }
  const folder = keptClasses()
  if (!existsSync(folder)) compileInto(folder)
  const classes = filesBelow(folder).map(file => [
    relative(folder, file).split(sep).join('/'),
    readFileSync(file),
  ])
  return {
    isJava: true,
    classes: Object.fromEntries(classes),
    javaProgram: version => javaScript(version, `exec '${java}' "$@"`),
  }
}

/**
 * The folder for the compiled classes. They are kept next to the compiled tests until their sources change.
 */
function keptClasses(): string {
  const digest = createHash('sha1')
  for (const file of filesBelow(SOURCES)) digest.update(readFileSync(file))
  return fileURLToPath(new URL(`classes-${digest.digest('hex')}`, import.meta.url))
}

function compileInto(folder: string): void {
  const target = mkdtempSync(`${folder}-`)
  const options = ['-nowarn', '-Xlint:-options', '--release', '8', '-d', target]
  execFileSync('javac', [...options, ...filesBelow(SOURCES)])
  try {
    renameSync(target, folder)
  } catch {
    // Another test file has already compiled them.
    rmSync(target, { recursive: true })
  }
}

export function writeExecutable(path: string, text: string): string {
  writeFileSync(path, text)
  chmodSync(path, 0o755)
  return path
}

export function order(gameFolder: string, ...orders: Order[]): void {
  writeFileSync(join(gameFolder, 'orders.txt'), orders.map(line => `${line}\n`).join(''))
}

/** Waits until the game has reported how it was started, and returns that once. */
export async function howStarted(gameFolder: string): Promise<StartedGame> {
  const file = join(gameFolder, 'started.txt')
  for (
    let waited = 0;
    !existsSync(file) || !/^manifest .*\n/m.test(readFileSync(file, 'utf8'));
    waited += 20
  ) {
    if (waited > START_LIMIT_MS) throw new Error(`No game was started in ${gameFolder}`)
    await sleep(20)
  }
  const lines = readFileSync(file, 'utf8').trimEnd().split('\n')
  rmSync(file)
  const of = (kind: string) =>
    lines.filter(line => line.startsWith(`${kind} `)).map(line => line.slice(kind.length + 1))
  return {
    jvm: of('jvm'),
    classpath: of('classpath').join(),
    game: of('game'),
    manifest: of('manifest').join(),
  }
}

function findJava(): string | null {
  try {
    if (!existsSync(keptClasses())) execFileSync('javac', ['-version'], { stdio: 'ignore' })
    return execFileSync('which', ['java'], { encoding: 'utf8' }).trim()
  } catch {
    return null
  }
}

function filesBelow(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true, recursive: true })
    .filter(entry => entry.isFile())
    .map(entry => join(entry.parentPath, entry.name))
}
