/*
 * Checks what is stored about the launcher's interface: its starts, the window's bounds and the
 * last page. The tests share one state in a temporary folder and depend on their order, as the
 * first one expects exactly one start in that folder.
 */
import assert from 'node:assert/strict'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, describe, it } from 'node:test'
import { paths } from '#app/main/services/paths.js'
import * as uiState from '#app/main/services/ui-state.js'
import { removeOnceClosed } from '../../remove.js'

describe('what the launcher remembers of its interface', () => {
  let folder: string

  before(() => {
    folder = mkdtempSync(join(tmpdir(), 'pelto-state-'))
    // Flushing before the state is open must not throw, whereas reading it then does.
    uiState.flush()
    assert.throws(() => uiState.get(), /not open/)
    paths.init(folder)
    uiState.init()
  })
  after(async () => {
    uiState.flush()
    await removeOnceClosed(folder)
  })

  it('counts the starts and keeps the time of the first', () => {
    const { firstRunAt, sessionCount } = uiState.get()
    assert.equal(sessionCount, 1)
    assert.ok(firstRunAt > 0)
    uiState.flush()
    uiState.init()
    assert.equal(uiState.get().sessionCount, 2)
    assert.equal(uiState.get().firstRunAt, firstRunAt)
    uiState.reset()
    // A reset spares the time of the first start, but not the count of starts.
    assert.deepEqual(uiState.get(), { ...uiState.DEFAULTS, firstRunAt })
  })

  it("restores the window's position only if its corner is still on a screen", () => {
    const screen = { x: 0, y: 0, width: 800, height: 600 }
    // The corner decides, not the overlap: at x -500 a window 1000 wide still reaches 500 into the
    // screen, yet loses its place.
    const cases: [x: number, y: number, kept: boolean][] = [
      [-500, 200, false],
      [-119, 200, true],
      [750, 550, true],
      [800, 0, false],
      [100, -80, false],
    ]
    for (const [x, y, kept] of cases) {
      // Fractions are rounded, not cut off: -118.8 comes back as -119.
      uiState.saveWindowBounds({ x: x + 0.2, y, width: 1000.4, height: 700 }, false)
      const expected = {
        width: 1000,
        height: 700,
        maximized: false,
        ...(kept ? { x, y } : { x: null, y: null }),
      }
      assert.deepEqual(uiState.windowBounds([screen]), expected)
    }
    // Without bounds the flag isn't taken over either, so the window still counts as not
    // maximized.
    uiState.saveWindowBounds(undefined, true)
    assert.equal(uiState.windowBounds([screen]).maximized, false)
  })

  it('remembers the last page and ignores unknown ones', () => {
    uiState.setLastPage('p'.repeat(40))
    for (const page of ['', 5, null]) uiState.setLastPage(page)
    assert.equal(uiState.get().lastPage, 'p'.repeat(32))
  })
})
