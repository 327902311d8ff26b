/*
 * Checks the launcher's dealings with the operating system: short paths, waking from sleep, and
 * opening addresses and folders. For the opening tests, PATH is narrowed to a temporary folder in
 * which small shell scripts play the system's programs and write their arguments to one shared
 * file. Reading that file shows which program ran last and with what, and its absence shows that
 * none ran.
 */
import assert from 'node:assert/strict'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, describe, test } from 'node:test'
import { onResume } from '#app/platform/power.js'
import { openAddress, openFolder, shortPath, showInFolder } from '#app/platform/system.js'
import { remove } from '../remove.js'

const folder = mkdtempSync(join(tmpdir(), 'system-'))
const told = join(folder, 'told')
const path = process.env.PATH

/**
 * Writes a script that records its own path and then each argument on a line of its own, replacing
 * the last record, and exits with the given code. It needs only the shell's own printf, because
 * PATH holds nothing but this folder.
 */
function install(name: string, code: number): void {
  const program = join(folder, name)
  writeFileSync(program, `#!/bin/sh\nprintf '%s\\n' "$0" "$@" >"${told}"\nexit ${code}\n`)
  chmodSync(program, 0o755)
}

test('a path has a form that Java understands in every language', () => {
  const strange = join(folder, 'Аня Жук')
  mkdirSync(strange)
  const short = shortPath(strange)
  assert.ok(existsSync(short))
  // Only Windows is expected to give a form in plain ASCII; elsewhere the Cyrillic letters stay. A
  // path that doesn't exist comes back unchanged.
  assert.equal(/^[ -~]+$/.test(short), process.platform === 'win32')
  assert.equal(shortPath(join(folder, 'gone Ж')), join(folder, 'gone Ж'))
})

test('the launcher notices that the computer has slept, but not that it was busy', t => {
  let now = Date.now()
  // The clock and the timer are moved separately. The timer advances 2 seconds each round while
  // the clock may jump further: 9 seconds counts as a busy computer, an hour as sleep. The count
  // adds up, so it stays at 1 in the last round.
  t.mock.method(Date, 'now', () => now)
  t.mock.timers.enable({ apis: ['setInterval'] })
  let told = 0
  t.after(
    onResume(() => {
      told += 1
    }),
  )
  for (const [passedMs, expected] of [
    [2000, 0],
    [9000, 0],
    [3_600_000, 1],
    [2000, 1],
  ] as const) {
    now += passedMs
    t.mock.timers.tick(2000)
    assert.equal(told, expected)
  }
})

describe('opening with the system', {
  skip: process.platform === 'linux' ? false : 'the stand-in programs are for Linux',
}, () => {
  before(() => {
    process.env.PATH = folder
  })

  after(() => {
    process.env.PATH = path
    remove(folder)
  })

  test('an address is passed to the opener as one argument, and a failure is reported', async () => {
    install('xdg-open', 0)
    await openAddress('https://example.org/a?b=1&c="$(x)"')
    // The first line is the script's path. The quotes arrive encoded as %22, and $(x) arrives as
    // it was, so no shell has run it.
    assert.deepEqual(readFileSync(told, 'utf8').trim().split('\n').slice(1), [
      'https://example.org/a?b=1&c=%22$(x)%22',
    ])
    install('xdg-open', 3)
    await assert.rejects(openAddress('https://example.org/'))
    // With the opener gone, starting it fails, which must reject just as a bad exit code does.
    rmSync(join(folder, 'xdg-open'))
    await assert.rejects(openAddress('https://example.org/'))
  })

  test('the opener never gets anything that looks like an option', async () => {
    install('xdg-open', 0)
    // Removes the record of the test before, so that a missing file proves no program was started.
    rmSync(told, { force: true })
    await assert.rejects(openAddress('--version'))
    await assert.rejects(openFolder('-missing'))
    assert.equal(existsSync(told), false)
  })

  test('a file’s folder opens even if the file manager can’t select the file', async () => {
    const saved = join(folder, 'my, file.txt')
    writeFileSync(saved, '')
    install('xdg-open', 0)
    install('dbus-send', 0)
    await showInFolder(saved)
    // The comma must be encoded, because dbus-send separates the items of an array with commas.
    assert.match(readFileSync(told, 'utf8'), /array:string:file:.*\/my%2C%20file\.txt\n/)
    install('dbus-send', 1)
    await showInFolder(saved)
    // The failing dbus-send wrote its record first, and xdg-open then replaced it, so the fallback
    // ran last and got the folder, not the file.
    assert.equal(readFileSync(told, 'utf8'), `${join(folder, 'xdg-open')}\n${folder}\n`)
  })
})
