/*
 * Exercises the logger in three ways: in memory, with a real file, and in child processes that end
 * abruptly. A record passes the level filter, gets its number and its finished line, and then goes
 * to the memory, the listeners and the file. No failure on that way, be it a listener, a folder or
 * a closed terminal, may stop the program or the records after it.
 */
import assert from 'node:assert/strict'
import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { promisify } from 'node:util'
import { Logger, type LogRecord } from '#app/main/util/logger.js'

/**
 * Makes a new folder for one test and has it deleted with its contents when that test ends.
 */
async function temporaryFolder(t: TestContext): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'pelto-log-'))
  t.after(() => rm(folder, { recursive: true }))
  return folder
}

test('a line has time, level, scope, message and data', t => {
  // The clock stands still, so the whole line can be compared. Month 0 is January, and the 42
  // milliseconds must appear as .042.
  t.mock.timers.enable({ apis: ['Date'], now: Date.UTC(2026, 0, 31, 9, 5, 7, 42) })
  const log = new Logger()
  const circle: Record<string, unknown> = {}
  circle.self = circle
  const unprintable = '[value could not be written]'
  // The fourth value is what the record keeps as its data: the form that was written, not the
  // object that was passed. A date is therefore kept as its text, and a circle or a BigInt, which
  // JSON can't express, as the replacement text.
  const cases: [message: unknown, meta: unknown, end: string, kept?: unknown][] = [
    ['started', { n: 1 }, 'started {"n":1}', { n: 1 }],
    ['started', 'plainly', 'started plainly', 'plainly'],
    ['started', undefined, 'started'],
    [
      undefined,
      { at: new Date(0) },
      ' {"at":"1970-01-01T00:00:00.000Z"}',
      { at: '1970-01-01T00:00:00.000Z' },
    ],
    ['round', circle, `round ${unprintable}`, unprintable],
    ['large', 1n, `large ${unprintable}`, unprintable],
    [Object.create(null), undefined, unprintable],
  ]
  for (const [message, meta, end, kept] of cases) {
    log.scope('demo').info(message, meta)
    const [record] = log.recent(1)
    assert.equal(record?.line, `2026-01-31T09:05:07.042Z INFO  [demo] ${end}`)
    assert.deepEqual(record?.meta, kept)
    // Comparing the value alone can't tell an absent key from one that is undefined, so the key
    // itself is checked.
    assert.equal(record && 'meta' in record, meta !== undefined)
  }
})

test('only records of the chosen level are kept and numbered, up to 2000', t => {
  t.mock.method(console, 'error', () => undefined)
  const log = new Logger()
  // The methods are taken out of their object here, so they must work without "this".
  const { info, warn, error } = log.scope('ring')
  log.setLevel('warn')
  // An unknown level is ignored: "warn" stays in force, which drops the next info and keeps the
  // warning.
  log.setLevel('loud')
  info('dropped')
  warn('kept')
  log.setLevel('silent')
  error('dropped too')
  assert.deepEqual(
    log.recent().map(({ seq, message }) => [seq, message]),
    [[1, 'kept']],
  )
  log.setLevel('info')
  // These 2000 records and the one kept above make 2001, so number 1 falls out. The first here
  // gets number 2, because dropped records use up no numbers.
  for (let count = 2; count <= 2001; count += 1) info(count)
  const numbers = (count?: number) => log.recent(count).map(record => record.seq)
  assert.deepEqual([numbers(2000).at(0), numbers(2000).at(-1), numbers(3000).length], [2, 2001, 2000])
  // Without a count, the last 200 are returned: 1802 to 2001.
  assert.deepEqual([numbers().at(0), numbers().length], [1802, 200])
  assert.equal(log.text().split('\n').length, 2000)
})

test('a failing listener affects neither the log nor the other listeners', () => {
  const log = new Logger()
  const heard: LogRecord[] = []
  const listen = (record: LogRecord) => heard.push(record)
  // The bad listener is subscribed first, so an error that ended the round would keep the good one
  // from hearing anything.
  log.subscribe(() => {
    throw new Error('bad listener')
  })
  const stop = log.subscribe(listen)
  // Subscribing the same function again doesn't make it hear a record twice, and a single stop
  // ends it. Calling stop once more does no harm.
  log.subscribe(listen)
  log.scope('test').info('once')
  stop()
  stop()
  log.scope('test').info('unheard')
  assert.deepEqual(
    heard.map(({ message }) => message),
    ['once'],
  )
})

test('a log file of 2 MiB is renamed at the start, and a smaller one continued', async t => {
  const folder = await temporaryFolder(t)
  // The folder "new" doesn't exist yet, so init has to create it.
  const path = join(folder, 'new', 'launcher.log')
  const limit = 2 * 1024 * 1024
  // Plays one run of the launcher. What is logged after close must not reach the file, which the
  // exact patterns below would notice.
  const run = (message: string) => {
    const log = new Logger()
    log.init(path, 'info')
    log.scope('file').info(message)
    log.close()
    log.scope('file').info('after the end')
  }
  run('first')
  run('second')
  assert.match(await readFile(path, 'utf8'), /^\S+ INFO {2}\[file\] first\n\S+ INFO {2}\[file\] second\n$/)

  // One byte below the limit is still continued, and the added line takes the file over it. So the
  // next run finds a file that has to be renamed.
  await writeFile(path, Buffer.alloc(limit - 1, 'x'))
  run('continued')
  assert.ok((await stat(path)).size > limit)
  // An earlier renamed file is replaced: its 5 bytes give way to more than 2 MiB.
  await writeFile(`${path}.1`, 'older')
  run('fresh')
  assert.ok((await stat(`${path}.1`)).size > limit)
  assert.match(await readFile(path, 'utf8'), /^\S+ INFO {2}\[file\] fresh\n$/)
})

test('without a usable file, the log continues in memory', async t => {
  const said = t.mock.method(console, 'error', () => undefined)
  const folder = await temporaryFolder(t)
  await writeFile(join(folder, 'file'), '')
  const log = new Logger()
  // The parent of this path is a file, so no folder can be made there. The logger reports that
  // once and goes on without a file.
  log.init(join(folder, 'file', 'launcher.log'))
  log.scope('test').info('still here')
  assert.equal(log.recent().length, 1)
  assert.equal(said.mock.callCount(), 1)
  log.close()
})

test('the launcher outlives the terminal that started it', async () => {
  const script = `
    import { logger } from '#app/main/util/logger.js'
    let lines = 0
    setInterval(() => {
      logger.log('error', 'terminal', 'anybody there?')
      if ((lines += 1) === 10) process.exit(7)
    }, 10)`
  const child = spawn(process.execPath, ['--input-type=module', '--eval', script], {
    stdio: ['ignore', 'ignore', 'pipe'],
  })
  // Closing the reading end makes the child's later writes fail. If that error went unhandled, the
  // child would end with another code than the 7 of its tenth line.
  child.stderr.once('data', () => child.stderr.destroy())
  assert.deepEqual(await once(child, 'exit'), [7, null])
})

test('the last lines before a sudden exit are in the file', async t => {
  const path = join(await temporaryFolder(t), 'launcher.log')
  const script = `
    import { logger } from '#app/main/util/logger.js'
    logger.init(${JSON.stringify(path)}, 'info')
    logger.scope('crash').info('the reason')
    process.exit(1)`
  // process.exit doesn't wait for pending writes, so the line must have reached the file before
  // the call to info returns.
  const run = promisify(execFile)(process.execPath, ['--input-type=module', '--eval', script])
  await assert.rejects(run, { code: 1 })
  assert.match(await readFile(path, 'utf8'), /the reason\n$/)
})
