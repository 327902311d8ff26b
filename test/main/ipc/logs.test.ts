/*
 * Checks what the page can do with the logs of a game: list, read, follow, empty, copy and analyse
 * them. The launcher really runs, but the log and the crash report are written by hand, and the
 * system's folder opener and the page's clipboard are replaced to see what reaches them. The tests
 * run in order on the same two files, and the name Annabel in them stands for the player who must
 * not appear in copied text.
 */
import assert from 'node:assert/strict'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { after, before, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Launcher, startLauncher } from '../../launcher.js'
import { removeOnceClosed } from '../../remove.js'
import { crashReport, trace } from '../services/crash-analyzer/game-logs.js'

const root = mkdtempSync(join(tmpdir(), 'pelto-log-requests-'))
const opened = join(root, 'opened')
let launcher: Launcher
let latest: string
let report: string

before(async () => {
  // Takes the place of the program with which the system opens folders.
  writeFileSync(join(root, 'xdg-open'), `#!/bin/sh\nprintf '%s\\n' "$@" >> '${opened}'\n`)
  chmodSync(join(root, 'xdg-open'), 0o755)
  // The folder comes first in PATH, so the launcher finds this xdg-open before the system's own.
  const env = { PATH: `${root}${delimiter}${process.env.PATH}` }
  launcher = await startLauncher({ dataDir: join(root, 'data'), env })
  const { list } = await launcher.ask('instances:list')
  const game = list[0]?.gameDir ?? ''
  latest = join(game, 'logs', 'latest.log')
  report = join(game, 'crash-reports', 'crash-1.txt')
  for (const folder of ['logs', 'crash-reports']) mkdirSync(join(game, folder), { recursive: true })
  // The lines go from 0 to 699. A read without a limit returns the last 500 of them, so 200 to
  // 699.
  writeFileSync(latest, Array.from({ length: 700 }, (_, index) => `line ${index}\n`).join(''))
  const error = trace('java.lang.IllegalStateException: Annabel is lost')
  writeFileSync(report, crashReport('Ticking entity', error, "\tAll players: [LocalPlayer['Annabel'/13]]"))
})
after(async () => {
  await launcher.stop()
  await removeOnceClosed(root)
})

test("the page reads the logs of the selected instance's game, and no other file", async () => {
  const { files } = await launcher.ask('logs:list')
  assert.ok([latest, report].every(path => files.some(file => file.path === path)))
  const { lines } = await launcher.ask('logs:read', latest)
  assert.deepEqual([lines.length, lines.at(-1)], [500, 'line 699'])
  writeFileSync(join(root, 'secret.log'), 'secret')
  // A path that isn't among the logs gives no error: the answer falls back to the crash report,
  // and the secret is never read.
  const other = await launcher.ask('logs:read', join(root, 'secret.log'), 10)
  assert.equal(other.file?.path, report)

  const { revealed } = await launcher.ask('logs:reveal')
  // The opener runs as a process of its own and may write after the request was answered, so its
  // file is waited for.
  while (!existsSync(opened)) await sleep(20)
  assert.equal(readFileSync(opened, 'utf8').trim(), revealed)
})

test("the page gets the last lines of the game's log, and then everything that is added", async () => {
  const told = () => launcher.told('event:gameLog').map(event => JSON.stringify(event))
  assert.equal((await launcher.ask('logs:liveStart')).file, latest)
  assert.ok(told().some(event => event.includes('"backlog"')))
  // Appends as a running game would. Replacing the content would test a restarted log instead.
  writeFileSync(latest, 'The world is ready\n', { flag: 'a' })
  while (!told().some(event => event.includes('The world is ready'))) await sleep(20)
  assert.deepEqual(await launcher.ask('logs:liveStop'), { tailing: false })

  // Neither a request without a file nor one for the report may touch the log.
  await launcher.ask('logs:clear')
  await launcher.ask('logs:clear', report)
  assert.notEqual(readFileSync(latest, 'utf8'), '', 'only the named file may be emptied')
  await launcher.ask('logs:clear', latest)
  assert.equal(readFileSync(latest, 'utf8'), '')
})

test('lines are copied without the player, the people they play with and their folders', async () => {
  // Keeps the copied text in the page, where the test can read it without the real clipboard.
  await launcher.evaluate('navigator.clipboard.writeText = async text => { globalThis.copied = text }')
  // Each name can be learnt from one line and has to vanish from the others too: the player from
  // the first, Benedict from his joining. Lee only appears as a folder of Windows users.
  const lines = [
    'Setting user: Annabel',
    'args [--username, Annabel, --uuid, 0123456789abcdef0123456789abcdef, --gameDir, C:\\Users\\Lee\\pack]',
    'Benedict joined the game',
    'Annabel: hello Benedict',
  ]
  await launcher.ask('logs:copyLines', lines.join('\n'))
  const text = String(await launcher.evaluate('copied'))
  assert.match(text, /^Setting user: \[name\]\n/)
  assert.doesNotMatch(text, /Annabel|Benedict|Lee|0123456789/)
  // Now the clipboard refuses as a browser does, and the player should get a sentence instead of
  // the browser's error.
  await launcher.evaluate(`navigator.clipboard.writeText = async () => {
    throw new DOMException('Write permission denied.', 'NotAllowedError')
  }`)
  await assert.rejects(launcher.ask('logs:copyLines', 'more'), {
    message: /^The clipboard can’t be used now/,
  })
})

test('a crash is analysed, and its report copied', async () => {
  const analysis = await launcher.ask('logs:analyse')
  assert.deepEqual([analysis.file, analysis.signature], [report, 'tick-loop-entity'])
  // The test before left a clipboard that refuses everything.
  await launcher.evaluate('navigator.clipboard.writeText = async text => { globalThis.copied = text }')
  // It is selected now, but its game hasn't crashed.
  await launcher.ask('instances:create', { payload: { name: 'Other' } })
  // The report must come from the analysis that is passed in, because the selected instance has
  // none.
  const { copied } = await launcher.ask('logs:copyReport', analysis)
  const text = String(await launcher.evaluate('copied'))
  assert.equal(text.length, copied)
  assert.match(text, /Verdict: Something in the world[\s\S]*What to try/)
  // The report quotes the error, but only the rest of the log shows that this is a name.
  assert.doesNotMatch(text, /Annabel/)
})
