import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { test } from 'node:test'
import { findBrowser } from '#app/platform/find-browser.js'
import { remove } from '../remove.js'

test('the chosen browser is used, or else the first on the search path', () => {
  const folder = mkdtempSync(join(tmpdir(), 'find-browser-'))
  const extension = process.platform === 'win32' ? '.exe' : ''
  const [edge, chromium, own] = ['a/microsoft-edge', 'b/chromium', 'c/mine'].map(name => {
    const path = join(folder, name) + extension
    mkdirSync(join(path, '..'))
    writeFileSync(path, '', { mode: 0o755 })
    return path
  })
  const search = ['a', 'b', 'c'].map(name => join(folder, name)).join(delimiter)
  const cases: [named: string | undefined, expected: string | undefined][] = [
    [undefined, chromium],
    ['', chromium],
    [own, own],
    ['mine', own],
    ['microsoft-edge', edge],
    [join(folder, 'missing'), undefined],
    [folder, undefined],
  ]
  const before = { ...process.env }
  try {
    process.env.PATH = search
    for (const [named, expected] of cases) {
      if (named === undefined) delete process.env.PELTO_BROWSER
      else process.env.PELTO_BROWSER = named
      assert.equal(findBrowser(), expected, named)
    }
  } finally {
    process.env = before
    remove(folder)
  }
})
