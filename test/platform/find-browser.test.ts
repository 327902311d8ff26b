/*
 * Checks which browser program gets picked: first with real, empty executables in a temporary
 * folder, then with a faked file system for each operating system, and last over several imitated
 * starts in which one browser after another is refused. The tests steer the code through
 * environment variables and `process.platform`, so a hook puts both back after each test. Modules
 * that are loaded once keep their state, which is why the last test loads one of them anew for
 * each start.
 */
import assert from 'node:assert/strict'
import fs, { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterEach, test } from 'node:test'
import { findBrowser, installedBrowsers } from '#app/platform/find-browser.js'
import { setDataFolder } from '#app/platform/folders.js'
import { remove } from '../remove.js'
import { unixOnly } from '../unix-only.js'

/**
 * A copy, because the tests change `process.env` in place. The hook assigns another copy of it
 * each time, so that no test can alter the saved values.
 */
const before = { ...process.env }
const { platform } = process

afterEach(() => {
  process.env = { ...before }
  // The property is read-only, so an assignment would fail where a new definition works.
  Object.defineProperty(process, 'platform', { value: platform })
})

test('the chosen browser is used, or else the first on the search path', t => {
  const folder = mkdtempSync(join(tmpdir(), 'find-browser-'))
  t.after(() => remove(folder))
  const extension = process.platform === 'win32' ? '.exe' : ''
  // Each program gets a folder of its own, so that the order of the search path can matter.
  // Without the mode, Unix wouldn't count the files as executable.
  const [edge, chromium, own] = ['a/microsoft-edge', 'b/chromium', 'c/mine'].map(name => {
    const path = join(folder, name) + extension
    mkdirSync(join(path, '..'))
    writeFileSync(path, '', { mode: 0o755 })
    return path
  })
  const search = ['a', 'b', 'c'].map(name => join(folder, name)).join(delimiter)
  // Edge’s folder comes first in the search path, but Chromium wins if nothing is named. A named
  // browser can be a full path or a bare name. If it is missing, or is a folder, the result is
  // undefined and not another browser.
  const cases: [named: string | undefined, expected: string | undefined][] = [
    [undefined, chromium],
    ['', chromium],
    [own, own],
    ['mine', own],
    ['microsoft-edge', edge],
    [join(folder, 'missing'), undefined],
    [folder, undefined],
  ]
  process.env.PATH = search
  for (const [named, expected] of cases) {
    // Assigning undefined would store the text "undefined" as the browser’s name.
    if (named === undefined) delete process.env.PELTO_BROWSER
    else process.env.PELTO_BROWSER = named
    assert.equal(findBrowser(), expected, named)
  }
})

test('every system has its own places for browsers', {
  skip: unixOnly('compares paths with slashes'),
}, t => {
  let installed: string[] = []
  const isThere = (path: unknown) => installed.includes(String(path))
  t.mock.method(fs, 'accessSync', (path: unknown) => {
    if (!isThere(path)) throw new Error('ENOENT')
  })
  t.mock.method(fs, 'statSync', (path: unknown) => ({ isFile: () => isThere(path) }))
  // Named imports of a built-in module keep the old functions until they are synchronized. That is
  // needed again after the mocks are restored, in that order.
  syncBuiltinESMExports()
  t.after(() => {
    t.mock.restoreAll()
    syncBuiltinESMExports()
  })
  delete process.env.PELTO_BROWSER
  Object.assign(process.env, {
    PATH: '/usr/bin',
    HOME: '/home/me',
    LOCALAPPDATA: 'C:/Me',
    ProgramFiles: 'C:/All',
  })

  const chrome = 'Google Chrome.app/Contents/MacOS/Google Chrome'
  // A browser that is there under two paths is found once: `/usr/bin/chromium` gives way to
  // `/usr/lib/chromium/chromium`. The last case lists Edge first but expects Chrome first, so the
  // order of the result isn't that of the files.
  const cases: [system: string, installed: string[], found: string[]][] = [
    ['linux', ['/usr/bin/chromium', '/usr/lib/chromium/chromium'], ['/usr/lib/chromium/chromium']],
    [
      'linux',
      ['/usr/bin/chromium', '/usr/bin/microsoft-edge'],
      ['/usr/bin/chromium', '/usr/bin/microsoft-edge'],
    ],
    ['linux', ['/usr/bin/chromium-browser', '/snap/bin/chromium'], ['/snap/bin/chromium']],
    ['linux', ['/opt/google/chrome/chrome'], ['/opt/google/chrome/chrome']],
    ['darwin', [`/Applications/${chrome}`], [`/Applications/${chrome}`]],
    ['darwin', [`/home/me/Applications/${chrome}`], [`/home/me/Applications/${chrome}`]],
    [
      'win32',
      ['C:/All/Microsoft\\Edge\\Application\\msedge.exe', 'C:/Me/Google\\Chrome\\Application\\chrome.exe'],
      ['C:/Me/Google\\Chrome\\Application\\chrome.exe', 'C:/All/Microsoft\\Edge\\Application\\msedge.exe'],
    ],
  ]
  for (const [system, there, found] of cases) {
    installed = there
    Object.defineProperty(process, 'platform', { value: system })
    assert.deepEqual(installedBrowsers(), found)
  }
})

test('a browser that has refused is passed over, also by later starts, until all have', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'find-browser-'))
  t.after(() => remove(folder))
  setDataFolder(folder)
  delete process.env.PELTO_BROWSER
  process.env.PATH = folder
  const extension = process.platform === 'win32' ? '.exe' : ''
  for (const name of ['chromium', 'chrome'])
    writeFileSync(join(folder, name + extension), '', { mode: 0o755 })
  // It can hold more than the two files above if the machine has browsers in fixed places, so the
  // checks below count with its length.
  const installed = installedBrowsers()
  // A different query makes a different module address, so the module runs again with fresh
  // variables. What it imports itself stays loaded.
  const nextStart = (number: number): Promise<typeof import('#app/platform/choose-browser.js')> =>
    import(`${import.meta.resolve('#app/platform/choose-browser.js')}?${number}`)

  const tried: unknown[] = []
  // There is one round more than there are browsers. With two, A is passed over (true), then B,
  // after which none is left (false), and the third round begins with A again.
  for (let number = 0; number <= installed.length; number++) {
    const { chosenBrowser, passOver } = await nextStart(number)
    const program = chosenBrowser() ?? ''
    tried.push([program, passOver(program)])
  }
  const all = installed.map((program, at) => [program, at < installed.length - 1])
  assert.deepEqual(tried, [...all, [installed[0], true]])
})
