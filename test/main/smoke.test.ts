/*
 * Runs the real launcher in its self-check mode and reads the verdict that it prints, then tests
 * the function that judges the window on made-up descriptions of a page. The first test confines
 * the run to a temporary folder of its own, so whatever the launcher leaves behind can be seen
 * there at the end.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import { judgePage, MARKER } from '#app/main/smoke/index.js'
import { runLauncher } from '../launcher.js'
import { remove } from '../remove.js'

test('a launcher that starts correctly prints one line, leaves no files behind and touches no data of the player', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'pelto-smoke-'))
  t.after(() => remove(folder))
  // What a killed run has left.
  const left = join(folder, `pelto-launcher-check-${process.getuid?.() ?? 0}`)
  mkdirSync(left)
  // These settings would open the page “logs”. The expected “home” therefore proves that the check
  // didn't start from the remains of an earlier run.
  writeFileSync(join(left, 'settings.json'), '{"general":{"startPage":"logs"}}')
  const check = async (startMs: number) => {
    // Systems differ in which variable names the temporary folder, so both point to the one that
    // is inspected below.
    const env = { PELTO_SMOKE: '1', PELTO_SMOKE_MS: String(startMs), TMPDIR: folder, TEMP: folder }
    // The data of the player. The check must not even create its folder.
    const { code, output } = await runLauncher({ dataDir: join(folder, 'own'), env })
    // Other output may surround the verdict. If it is missing, the empty text makes JSON.parse
    // throw, and the test fails.
    const line = output.split('\n').find(text => text.startsWith(`${MARKER} `)) ?? ''
    const { ok, failures, detail } = JSON.parse(line.slice(MARKER.length))
    return [ok, failures, code, detail.page]
  }
  const sound = [true, [], 0, 'home']
  // A busy computer needs more time for the same start.
  const isSound = isDeepStrictEqual(await check(3000), sound)
  // Only the second, far more patient attempt can fail the test.
  if (!isSound) assert.deepEqual(await check(60_000), sound)
  // Empty means that the old remains are gone too, and that “own” was never created.
  assert.deepEqual(readdirSync(folder), [])
})

test('everything that the window lacks is listed', () => {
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
    // Each case spoils one thing in a good page, so exactly one problem may be reported, without
    // any that merely follow from it.
    const [problem = '', ...others] = judgePage({ ...good, ...change })
    assert.match(problem, expected)
    assert.deepEqual(others, [])
  }
  // An empty description yields six problems, fewer than the eight cases above, so some missing
  // values aren't reported separately.
  assert.equal(judgePage({}).length, 6)
})
