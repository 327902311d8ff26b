/** Starts the real starter, with small scripts in place of whole versions. */
import assert from 'node:assert/strict'
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { chownSync, cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { fileURLToPath } from 'node:url'
import { isNewer, readVersions, spareVersion } from '#app/starter/versions.js'
import { findProcesses } from '../processes.js'
import { remove } from '../remove.js'
import { unixOnly } from '../unix-only.js'
import { until } from '../until.js'

const STARTER = fileURLToPath(new URL('.', import.meta.resolve('#app/starter/start.js')))

/** What a version does once it has noted that it runs. */
const BEHAVIOUR = {
  works: `works()`,
  fails: `process.exit(1)`,
  // On a slow computer, or while a virus scanner reads every file first.
  waits: `while (!existsSync(home + '/go')) await new Promise(done => setTimeout(done, 20))
  works()`,
  stays: `works()
  while (!existsSync(home + '/end')) await new Promise(done => setTimeout(done, 20))
  appendFileSync(home + '/diary', 'closed by the player\\n')`,
}

let home: string
let started: ChildProcess[]

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'starter-'))
  started = []
  // The starter takes the folder above its own as home, so a copy in here works on this test's
  // versions only.
  cpSync(STARTER, join(home, 'starter'), { recursive: true })
  writeFileSync(join(home, 'starter', 'package.json'), '{ "type": "module" }')
})

afterEach(() => {
  for (const child of started) child.kill('SIGKILL')
  remove(home)
})

/**
 * Writes a version that consists of one script. Its first line in the diary, such as `1.0.0 after
 * 2.0.0`, names itself and the version that was given up before it, or `none`. The five `..` lead
 * from `program` up to `home`.
 */
function install(version: string, behaviour: keyof typeof BEHAVIOUR): void {
  const folder = join(home, 'versions', version, 'app', 'dist', 'program')
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'package.json'), '{ "type": "module" }')
  const script = `import { appendFileSync, existsSync } from 'node:fs'
import { writeVersions } from '../../../../../starter/versions.js'
const home = ${JSON.stringify(home)}
appendFileSync(home + '/diary', '${version} after ' + (process.env.PELTO_FAILED_VERSION ?? 'none') + '\\n')
function works() {
  writeVersions(home, { current: '${version}', next: null, tries: 0, trying: null })
  appendFileSync(home + '/diary', '${version} works\\n')
  process.send?.('window')
}
${BEHAVIOUR[behaviour]}
`
  writeFileSync(join(folder, 'index.js'), script)
}

/**
 * Replaces the whole file, so earlier tries and a failed version are forgotten too.
 */
function choose(choice: object): void {
  writeFileSync(join(home, 'versions.json'), JSON.stringify(choice))
}

function start(options: string[] = []): ChildProcess {
  const child = spawn(process.execPath, [...options, join(home, 'starter', 'start.js')], { stdio: 'ignore' })
  started.push(child)
  return child
}

/**
 * An empty list until a version has written its first line, so tests can wait on its length.
 */
const diary = () =>
  existsSync(join(home, 'diary')) ? readFileSync(join(home, 'diary'), 'utf8').trim().split('\n') : []

for (const { what, choice } of [
  { what: 'a new version', choice: { current: '1.0.0', next: '2.0.0' } },
  { what: 'the current version', choice: { current: '2.0.0' } },
]) {
  test(`${what} isn't given up because the player clicks again while it starts`, async () => {
    install('1.0.0', 'works')
    install('2.0.0', 'waits')
    choose(choice)
    // Five clicks are more than the three starts after which a version is given up. Waiting for a
    // line after each makes sure that every click has reached the version before the next.
    for (let clicks = 1; clicks <= 5; clicks++) {
      start()
      await until(() => diary().length === clicks)
    }
    // Lets all the waiting scripts go on at once.
    writeFileSync(join(home, 'go'), '')
    await until(() => diary().includes('2.0.0 works'))
    assert.ok(
      diary().every(line => line.startsWith('2.0.0')),
      diary().join(),
    )
    assert.equal(readVersions(home).failed, null)
  })
}

test('a new version that fails is replaced at once, one that has worked before after three starts', async () => {
  install('1.0.0', 'works')
  install('2.0.0', 'fails')
  // The starter doesn't know `added`, but has to keep it whenever it writes the file.
  choose({ current: '1.0.0', next: '2.0.0', added: 'by a later version' })
  await once(start(), 'exit')
  assert.deepEqual(diary(), ['2.0.0 after none', '1.0.0 after 2.0.0', '1.0.0 works'])
  const { added } = JSON.parse(readFileSync(join(home, 'versions.json'), 'utf8'))
  assert.equal(added, 'by a later version')
  choose({ current: '2.0.0' })
  // The first three starts run 2.0.0 and fail. The fourth gives it up and goes to 1.0.0.
  // `slice(3)` skips the lines from the first half of the test.
  for (let starts = 0; starts < 4; starts++) await once(start(), 'exit')
  assert.deepEqual(diary().slice(3), [
    ...Array(3).fill('2.0.0 after none'),
    '1.0.0 after 2.0.0',
    '1.0.0 works',
  ])
})

test('a new version whose window is open goes on without the starter', async () => {
  install('1.0.0', 'works')
  install('2.0.0', 'stays')
  choose({ current: '1.0.0', next: '2.0.0' })
  // The starter ends with code 0 while the version still waits for the file `end`, which is only
  // written afterwards.
  assert.deepEqual(await once(start(), 'exit'), [0, null])
  writeFileSync(join(home, 'end'), '')
  await until(() => diary().includes('closed by the player'))
  assert.deepEqual(diary(), ['2.0.0 after none', '2.0.0 works', 'closed by the player'])
})

test('a new version that shows no window for minutes is ended and replaced', async () => {
  install('1.0.0', 'works')
  install('2.0.0', 'waits')
  choose({ current: '1.0.0', next: '2.0.0' })
  // Timers in the starter run 200 times as fast, so three minutes pass in 0.9 seconds. The option
  // applies to the starter's own process; the versions keep their normal pace.
  const quickly =
    'const wait = setTimeout; globalThis.setTimeout = (run, ms, ...all) => wait(run, ms / 200, ...all)'
  start(['--import', `data:text/javascript,${encodeURIComponent(quickly)}`])
  await until(() => diary().includes('1.0.0 works'))
  assert.ok(diary().includes('1.0.0 after 2.0.0'), 'it tells the player')
  if (process.platform !== 'linux') return
  // The scripts have `home` in their command line, so an empty list means that the hanging version
  // was really ended.
  await until(() => findProcesses(command => command.includes(home)).length === 0)
})

test('a start with sudo leaves no files that the player can’t replace', {
  skip: process.getuid?.() !== 0 && 'needs the rights of root',
}, async () => {
  install('1.0.0', 'fails')
  choose({ current: '1.0.0' })
  // Now the folder belongs to a user other than root, who runs the starter.
  chownSync(home, 1000, 1000)
  await once(start(), 'exit')
  assert.deepEqual(diary(), ['1.0.0 after none'])
  // The same text as `choose` wrote: not even the try was noted, since a file written by root
  // would be root's.
  assert.equal(readFileSync(join(home, 'versions.json'), 'utf8'), '{"current":"1.0.0"}')
  assert.ok(!existsSync(join(home, 'versions', '1.0.0', '.cache')))
})

test('versions are compared by their numbers, and a release comes after its pre-releases', () => {
  // Each version is compared with all six, itself included, and is newer only than those before
  // it. `beta.10` after `beta.2` shows that suffixes are compared by number, and `1.0` that
  // lengths may differ.
  const rising = ['0.9.12', '0.10.0-beta.2', '0.10.0-beta.10', '0.10.0', '0.10.1', '1.0']
  for (const [place, version] of rising.entries()) {
    install(version, 'works')
    for (const [other, than] of rising.entries()) {
      assert.equal(isNewer(version, than), place > other, `${version} and ${than}`)
    }
  }
  assert.equal(readVersions(home).current, '1.0', 'without a choice the newest starts')
  choose({ current: '1.0', failed: '0.10.1' })
  // 1.0 is the current version and 0.10.1 has failed, so the newest one left is 0.10.0, ahead of
  // its betas.
  assert.equal(spareVersion(home), '0.10.0')
})

test('players read what to do if parts of the launcher are missing', {
  skip: unixOnly('needs a script in place of PowerShell'),
}, async () => {
  const folder = join(home, 'System32', 'WindowsPowerShell', 'v1.0')
  mkdirSync(folder, { recursive: true })
  // The starter looks for PowerShell below `SystemRoot`, which is set to `home` further down. This
  // script then writes the message to a file instead of showing it.
  writeFileSync(join(folder, 'powershell.exe'), `#!/bin/sh\necho "$PELTO_TEXT" >'${home}/said'`, {
    mode: 0o755,
  })
  const boot = fileURLToPath(new URL('../../../scripts/package/boot.cjs', import.meta.url))
  for (const [script, advice] of [
    [boot, /^Unpack the whole archive first/],
    [join(home, 'starter', 'start.js'), /^This launcher is incomplete\. Unpack it again\./],
  ] as const) {
    const child = spawn(process.execPath, [script], {
      env: { ...process.env, SystemRoot: home },
      stdio: 'ignore',
    })
    // No version was installed here, so the starter has nothing to run and ends with code 1 after
    // its message.
    assert.deepEqual(await once(child, 'exit'), [1, null])
    assert.match(readFileSync(join(home, 'said'), 'utf8'), advice)
  }
})
