import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { judgePage, MARKER } from '#app/main/smoke/index.js'
import { runLauncher } from '../launcher.js'

test('a launcher that starts as it should says so in one line and leaves nothing behind', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'pelto-smoke-'))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  // What a run left that was killed.
  const left = join(folder, `pelto-launcher-check-${process.getuid?.() ?? 0}`)
  mkdirSync(left)
  writeFileSync(join(left, 'settings.json'), '{"general":{"startPage":"logs"}}')
  const env = { PELTO_SMOKE: '1', PELTO_SMOKE_MS: '6000', TMPDIR: folder, TEMP: folder }
  const { code, output } = await runLauncher({ env })
  const line = output.split('\n').find(text => text.startsWith(`${MARKER} `)) ?? ''
  const { ok, failures, detail } = JSON.parse(line.slice(MARKER.length))
  assert.deepEqual([ok, failures, code], [true, [], 0])
  assert.equal(detail.page, 'home')
  assert.deepEqual(readdirSync(folder), [])
})

test('whatever the window lacks is named', () => {
  const good = {
    title: 'PeltoLauncher',
    titleBar: true,
    titleBarButtons: 5,
    sidebar: true,
    sidebarItems: 8,
    started: true,
    pages: 1,
    heading: true,
  }
  assert.deepEqual(judgePage(good), [])
  const cases: [Record<string, unknown>, RegExp][] = [
    [{ title: 'Untitled' }, /title: Untitled/],
    [{ titleBar: false }, /title bar is missing/],
    [{ titleBarButtons: 3 }, /title bar: 3/],
    [{ sidebar: false }, /navigation is missing/],
    [{ sidebarItems: 4 }, /navigation: 4/],
    [{ started: false, splash: 'Waking', boot: { stage: 'bridge' } }, /it shows: Waking, at: bridge/],
    [{ pages: 2 }, /2 pages/],
    [{ heading: false }, /no heading/],
  ]
  for (const [change, expected] of cases) {
    const [problem = '', ...others] = judgePage({ ...good, ...change })
    assert.match(problem, expected)
    assert.deepEqual(others, [])
  }
  assert.equal(judgePage({}).length, 6)
})
