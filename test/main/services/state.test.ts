/*
 * Checks what the launcher keeps between starts: the number of sessions, the first start, the
 * window and the last page. One state is shared by the tests, and calling init() again plays the
 * next start.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, describe, it } from 'node:test'
import { paths } from '#app/main/services/paths.js'
import * as state from '#app/main/services/state.js'

describe('what the launcher remembers of its interface', () => {
  let folder: string

  before(() => {
    folder = mkdtempSync(join(tmpdir(), 'pelto-state-'))
    // Flushing before anything is open must do nothing, while reading must fail.
    state.flush()
    assert.throws(() => state.get(), /not open/)
    paths.init(folder)
    state.init()
  })
  after(() => {
    state.flush()
    rmSync(folder, { recursive: true, force: true })
  })

  it('counts the starts and keeps the time of the first', () => {
    const { firstRunAt, sessionCount } = state.get()
    assert.equal(sessionCount, 1)
    assert.ok(firstRunAt > 0)
    state.flush()
    state.init()
    assert.equal(state.get().sessionCount, 2)
    assert.equal(state.get().firstRunAt, firstRunAt)
    state.reset()
    assert.deepEqual(state.get(), { ...state.DEFAULTS, firstRunAt })
  })

  it("restores the window's position only if its corner is still on a screen", () => {
    const screen = { x: 0, y: 0, width: 800, height: 600 }
    // The limits aren't the edges themselves: -119 is kept, but -500 is not, although half of the
    // 1000 pixels would still show. The fractions test the rounding.
    const cases: [x: number, y: number, kept: boolean][] = [
      [-500, 200, false],
      [-119, 200, true],
      [750, 550, true],
      [800, 0, false],
      [100, -80, false],
    ]
    for (const [x, y, kept] of cases) {
      state.saveWindowBounds({ x: x + 0.2, y, width: 1000.4, height: 700 }, false)
      const expected = {
        width: 1000,
        height: 700,
        maximized: false,
        ...(kept ? { x, y } : { x: null, y: null }),
      }
      assert.deepEqual(state.windowBounds([screen]), expected)
    }
    // Without bounds nothing is stored, so “maximized” is still false from the last round.
    state.saveWindowBounds(undefined, true)
    assert.equal(state.windowBounds([screen]).maximized, false)
  })

  it('remembers the last page and ignores unknown ones', () => {
    state.setLastPage('p'.repeat(40))
    // Unusable pages leave the stored one, which was cut to 32 characters.
    for (const page of ['', 5, null]) state.setLastPage(page)
    assert.equal(state.get().lastPage, 'p'.repeat(32))
  })
})
