/*
 * Checks what a start does about an `instance.lock` that is already there, and how
 * `tell-holder.js` reports whether the lock’s holder could be told. The tests write lock files by
 * hand, with a process id, an identity and a socket that fit the situation, and then look at the
 * result of `requestLock` and at the file. Some requests run in a process of their own, where
 * globals can be replaced before the modules load and where the exit can be observed.
 */
import assert from 'node:assert/strict'
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { fileURLToPath } from 'node:url'
import { setDataFolder } from '#app/platform/folders.js'
import { ANSWERS } from '#app/platform/holder-answers.js'
import { requestLock } from '#app/platform/lock.js'
import { identityOf } from '#app/platform/processes.js'
import { remove } from '../remove.js'
import { until } from '../until.js'

test('a launcher that can’t be told about a second start keeps its lock', t => {
  const folder = mkdtempSync(join(tmpdir(), 'lock-'))
  t.after(() => remove(folder))
  const file = join(folder, 'instance.lock')
  // Like one that runs as administrator: its socket is there, but this process may not use it.
  const socket = process.platform === 'win32' ? 'C:\\windows' : `${process.execPath}/socket`
  // The id and identity are those of this very process, so the holder counts as running although
  // its socket can't be used.
  writeFileSync(file, JSON.stringify({ pid: process.pid, identity: identityOf(process.pid), socket }))
  setDataFolder(folder)
  // The recording has to be in place before the lock is requested. Elsewhere there is nothing to
  // record, and the fixed `[1]` makes the last check hold.
  const answers = process.platform === 'win32' ? foregroundAnswers(t) : [1]
  assert.equal(requestLock(), 'silent')
  assert.ok(existsSync(file))
  assert.deepEqual(answers, [1], 'Windows lets the first launcher come to the front')
})

test('a lock that was left in the middle of a takeover is taken, and left to whoever takes it over next', t => {
  const folder = mkdtempSync(join(tmpdir(), 'lock-'))
  t.after(() => remove(folder))
  // `spawnSync` returns only after the process has ended, so this is an id that was in use a
  // moment ago and no longer is.
  const { pid } = spawnSync(process.execPath, ['--version'])
  writeFileSync(join(folder, 'instance.lock'), JSON.stringify({ pid, identity: 'ended', socket: '' }))
  mkdirSync(join(folder, 'instance.lock.takeover'))
  // The clock runs 20 times as fast, so a wait of 10 seconds that is measured with it takes half a
  // second. It is replaced before the imports, in case a module keeps the function when it loads.
  // Once the lock is taken, the script writes another holder into the file and exits.
  const script = `
    const now = performance.now.bind(performance)
    performance.now = () => now() * 20
    const { setDataFolder } = await import('#app/platform/folders.js')
    const { requestLock } = await import('#app/platform/lock.js')
    const [folder, file] = process.argv.slice(1)
    setDataFolder(folder)
    if (requestLock() !== 'ours') process.exit(1)
    process.getBuiltinModule('node:fs').writeFileSync(file, '{"pid":1,"identity":"other","socket":""}')
    process.exit()`
  const file = join(folder, 'instance.lock')
  // With `-e` there is no script path in `process.argv`, so the folder and the file come right
  // after the program.
  const args = ['--input-type=module', '-e', script, folder, file]
  const { status, stderr } = spawnSync(process.execPath, args, { encoding: 'utf8', timeout: 60_000 })
  assert.equal(status, 0, stderr)
  // Whatever runs at the exit must leave the file alone, as it names another holder by then.
  assert.ok(existsSync(file))
})

test('a lock is taken if its process id belongs to another program by now', t => {
  const folder = mkdtempSync(join(tmpdir(), 'lock-'))
  t.after(() => remove(folder))
  const socket = process.platform === 'win32' ? '\\\\.\\pipe\\pelto-gone' : join(folder, 'pelto-gone')
  // The process id is in use, by this test, but nobody listens at the socket.
  writeFileSync(join(folder, 'instance.lock'), JSON.stringify({ pid: process.pid, identity: '', socket }))
  // Only Linux would know by itself that it is another program.
  const script = `
    if (process.platform === 'linux') Object.defineProperty(process, 'platform', { value: 'darwin' })
    const { setDataFolder } = await import('#app/platform/folders.js')
    const { requestLock } = await import('#app/platform/lock.js')
    setDataFolder(process.argv[1])
    console.log(requestLock())
    process.exit()`
  const args = ['--input-type=module', '-e', script, folder]
  const { stdout, stderr } = spawnSync(process.execPath, args, { encoding: 'utf8', timeout: 60_000 })
  assert.equal(stdout, 'ours\n', stderr)
})

test('a launcher that hangs isn’t taken for one that comes to the front', async t => {
  // The process id keeps test runs at the same time from using the same socket. Windows needs the
  // pipe prefix, other systems a path.
  const name = `pelto-hangs-${process.pid}`
  const socket = process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : join(tmpdir(), name)
  const server = createServer().listen(socket)
  t.after(() => server.close())
  await once(server, 'listening')
  const program = fileURLToPath(import.meta.resolve('#app/platform/tell-holder.js'))
  // While this process waits, it can't answer.
  const { status } = spawnSync(process.execPath, [program, socket, '100', '2000'])
  assert.equal(status, ANSWERS.unreachable)
})

test('a launcher that is only starting learns of a second click, too', async t => {
  const name = `pelto-starts-${process.pid}`
  const socket = process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : join(tmpdir(), name)
  const program = fileURLToPath(import.meta.resolve('#app/platform/tell-holder.js'))
  // With it, the program says when it has tried in vain.
  const env = { ...process.env, NODE_DEBUG: 'net' }
  // Unlike above, this process must go on meanwhile, because it opens the socket later.
  const teller = spawn(process.execPath, [program, socket, '60000', '60000'], {
    env,
    stdio: ['ignore', 'ignore', 'pipe'],
  })
  // Listens from the start, so that an early exit isn't missed.
  const ended = once(teller, 'exit')
  let said = ''
  teller.stderr.on('data', text => {
    said += text
  })
  // The debug output mentions this once a connection has been given up. Only then does the server
  // start, so the program can succeed only by trying again.
  await until(() => said.includes('destroy'))
  const server = createServer(client => client.end()).listen(socket)
  t.after(() => server.close())
  // The two values are the exit code and the signal; null means that it ended by itself.
  assert.deepEqual(await ended, [ANSWERS.told, null])
})

/** What Windows answers whenever this process allows others to come to the front. */
function foregroundAnswers(t: TestContext): unknown[] {
  // `require` returns an object whose `load` can be replaced, which the namespace of an ES module
  // doesn't allow.
  const koffi: typeof import('koffi') = createRequire(import.meta.url)('koffi')
  // Loaded before the mock is set. Afterwards, this would be the replacement, which would call
  // itself without end.
  const user32 = koffi.load('user32.dll')
  const answers: unknown[] = []
  t.mock.method(koffi, 'load', () => ({
    func: (signature: string) => (process: number) => {
      // The real function is still called, so the behavior stays the same. Other functions pass
      // through without being recorded.
      const answer: unknown = user32.func(signature)(process)
      if (signature.includes('AllowSetForegroundWindow')) answers.push(answer)
      return answer
    },
  }))
  // Still empty here; it fills as the functions are called.
  return answers
}
