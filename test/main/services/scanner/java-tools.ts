/** Creates classes and jars with Java's own tools. */
import { execFileSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** The compiler has finished before better machine code or more threads for its memory would pay off. */
const QUICKLY = ['-J-XX:TieredStopAtLevel=1', '-J-XX:+UseSerialGC']
const FOR_JAVA_8 = ['-nowarn', '-Xlint:-options', '--release', '8']

/** Compiles classes, each named after its file, and returns their folder. */
export function compile(folder: string, sources: Record<string, string>, ...options: string[]): string {
  const work = mkdtempSync(join(folder, 'classes-'))
  const files = Object.entries(sources).map(([name, text]) => {
    const file = join(work, 'src', name)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, text)
    return file
  })
  const classes = join(work, 'out')
  execFileSync('javac', [...QUICKLY, ...FOR_JAVA_8, ...options, '-d', classes, ...files])
  return classes
}

/** Creates a jar from everything in a folder, and from more files. */
export function jarOf(classes: string, more: Record<string, string | Buffer> = {}): Buffer {
  const work = mkdtempSync(`${classes}-`)
  cpSync(classes, work, { recursive: true })
  for (const [name, content] of Object.entries(more)) {
    mkdirSync(dirname(join(work, name)), { recursive: true })
    writeFileSync(join(work, name), content)
  }
  const path = `${work}.jar`
  execFileSync('jar', ['cfM', path, '-C', work, '.'])
  return readFileSync(path)
}

export function classFilesIn(classes: string): string[] {
  return readdirSync(classes, { recursive: true, encoding: 'utf8' })
    .filter(name => name.endsWith('.class'))
    .map(name => join(classes, name))
}
