/*
 * Drives one real browser window through moves, resizes, state changes and mouse input, and
 * finally closes it. Each step is checked twice: the window object must answer with the new state
 * at once, and the browser, asked through an inspector, must reach the same state a little later.
 * All tests share that window and the list of its events, so they run in order and put the window
 * back to the same place before the next one starts. The last test closes it, so nothing can
 * follow.
 */
import assert from 'node:assert/strict'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { addSwitch } from '#app/platform/engine.js'
import type { DesktopWindow, Inspector, Rectangle, WindowEvents } from '#app/platform/types.js'
import * as windows from '#app/platform/windows.js'
import { remove } from '../remove.js'
import { until } from '../until.js'
import { openHome, prepare } from './fixtures/page.js'

const folder = mkdtempSync(join(tmpdir(), 'window-'))
const events: string[] = []
/**
 * The most pixels by which each side of the real window may differ from what was asked.
 */
const ROUNDING = 2
/**
 * Odd numbers don't come out whole at a scale of 1.25: 201 becomes 251.25.
 */
const place = { x: 201, y: 101, width: 1001, height: 701 }
let window: DesktopWindow
let inspector: Inspector

before(async () => {
  prepare(folder)
  // With it the browser rounds, so the real window is never quite as it should be.
  addSwitch('screen-info', '{2000x1250 devicePixelRatio=1.25}')
  // Opened only after the folder and the switch are set, since a browser takes its switches when
  // it starts.
  window = await openHome(place)
  const names: (keyof WindowEvents)[] = ['resize', 'move', 'maximise', 'unmaximise', 'minimise', 'restore']
  for (const name of names) window.on(name, () => events.push(name))
  inspector = window.page.inspect()
  await inspector.attach()
})

after(() => remove(folder))

/** The state of the real window, as the browser reports it. */
async function real(): Promise<{ bounds: Rectangle; state: string }> {
  const { bounds } = Object(await inspector.send('Browser.getWindowForTarget'))
  const { left, top, width, height, windowState } = bounds
  return { bounds: { x: left, y: top, width, height }, state: windowState }
}

function isNear(one: Rectangle, other: Rectangle): boolean {
  const sides = ['x', 'y', 'width', 'height'] as const
  return sides.every(side => Math.abs(one[side] - other[side]) <= ROUNDING)
}

/**
 * Asks every 20 milliseconds, for about ten seconds. If the window never gets there, the closing
 * comparison fails and shows both the real and the expected state.
 */
async function untilReal(bounds: Rectangle, state = 'normal'): Promise<void> {
  for (let tries = 0; tries < 500; tries++) {
    const now = await real()
    if (now.state === state && isNear(now.bounds, bounds)) return
    await sleep(20)
  }
  assert.deepEqual(await real(), { bounds, state })
}

/** Waits until the window has emitted all these events, each once or more, and no others. */
async function untilTold(...expected: string[]): Promise<void> {
  // Repeated events count once and the names are sorted, so callers must list theirs in
  // alphabetical order.
  const told = () => [...new Set(events)].sort()
  for (let tries = 0; tries < 500 && told().length < expected.length; tries++) await sleep(20)
  assert.deepEqual(told(), expected)
  // Empties the shared list, so that the next call sees only newer events.
  events.length = 0
}

async function mouse(type: string, x: number, y: number, clickCount = 1): Promise<void> {
  // This is the set of buttons held down at that moment: none once the left one is released.
  const buttons = type === 'mouseReleased' ? 0 : 1
  await inspector.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', buttons, clickCount })
}

test('the window opens at the requested position', async () => {
  await untilReal(place)
  assert.deepEqual(window.bounds(), place)
  assert.deepEqual(windows.all(), [window])
})

test('every state is up to date right after a change, and the real window follows', async () => {
  // Forgets events from the opening of the window, which would spoil the first comparison.
  events.length = 0
  const next = { x: 50, y: 60, width: 1100, height: 800 }
  window.setBounds(next)
  assert.deepEqual(window.bounds(), next)
  await untilReal(next)
  await untilTold('move', 'resize')

  window.maximise()
  assert.equal(window.isMaximised(), true)
  // The screen of 2000 by 1250 at a scale of 1.25 measures 1600 by 1000 here.
  assert.deepEqual(window.bounds(), { x: 0, y: 0, width: 1600, height: 1000 })
  assert.deepEqual(window.normalBounds(), next)
  await untilReal({ x: 0, y: 0, width: 1600, height: 1000 }, 'maximized')
  window.minimise()
  // While minimised it doesn't count as maximised, yet it remembers that it was: restore() below
  // leads back to the maximised state, not to the normal one.
  assert.deepEqual([window.isMinimised(), window.isMaximised()], [true, false])
  while ((await real()).state !== 'minimized') await sleep(20)
  window.restore()
  assert.deepEqual([window.isMinimised(), window.isMaximised()], [false, true])
  await untilReal({ x: 0, y: 0, width: 1600, height: 1000 }, 'maximized')
  // Given while maximised, these bounds must win over the earlier normal ones: unmaximise() has to
  // lead to place, not to next.
  window.setBounds(place)
  await sleep(100)
  window.unmaximise()
  await untilReal(place)
  await untilTold('maximise', 'minimise', 'move', 'resize', 'restore', 'unmaximise')
})

test('it never gets smaller than its page allows', async () => {
  window.setBounds({ ...place, width: 500, height: 400 })
  // The width and height are raised to 940 by 620 at once, while the position stays as requested.
  assert.deepEqual(window.bounds(), { ...place, width: 940, height: 620 })
  window.setBounds(place)
  await untilReal(place)
})

test('the page’s title bar moves the window, also out of its maximised state, and a double click on it maximises', async () => {
  // Mouse positions count from the corner of the page. Going from 300, 20 to 340, 50 must move the
  // window by 40 and 30.
  await mouse('mousePressed', 300, 20)
  await mouse('mouseMoved', 340, 50)
  await mouse('mouseReleased', 340, 50)
  await untilReal({ ...place, x: place.x + 40, y: place.y + 30 })

  // Under a system frame, the page itself would maximise the window.
  await window.page.evaluate(`bar.addEventListener('dblclick', () => { globalThis.hasHeard = true })`)
  // A click count of 1 and then 2 is what the browser takes for a double click.
  for (const count of [1, 2]) {
    await mouse('mousePressed', 300, 20, count)
    await mouse('mouseReleased', 300, 20, count)
  }
  await untilReal({ x: 0, y: 0, width: 1600, height: 1000 }, 'maximized')
  // The page must not hear the double click, or both it and the window could act on it.
  assert.equal(await window.page.evaluate('globalThis.hasHeard'), undefined)
  assert.equal(window.isMaximised(), true)

  // It takes its old size again once it is really dragged, and hangs at the same part of its title bar.
  await mouse('mousePressed', 800, 20)
  // Three pixels are too few to count as a drag, so the window stays maximised.
  await mouse('mouseMoved', 803, 20)
  assert.equal(window.isMaximised(), true)
  await mouse('mouseMoved', 800, 60)
  await mouse('mouseReleased', 800, 60)
  // The pointer held the middle of the title bar, 800 of 1600. In the old width of 1001 the middle
  // is about 500, so the window starts at 800 - 500 = 300. It was held 20 pixels from the top, and
  // 60 - 20 = 40.
  await untilReal({ ...place, x: 300, y: 40 })
  window.setBounds(place)
  await untilReal(place)
})

test('pressing a control in the title bar doesn’t move the window', async () => {
  await window.page.evaluate('button.onclick = () => { window.clicked = true }')
  // The block's last expression is what the evaluation gives back: a point just inside the
  // button's corner.
  const middle = await window.page.evaluate(
    `{ const { x, y } = button.getBoundingClientRect(); [x + 5, y + 5] }`,
  )
  assert.ok(Array.isArray(middle))
  const [x, y] = middle
  await mouse('mousePressed', x, y)
  // A small move while pressed, which on the bar could start a drag. Here it must still end as a
  // click.
  await mouse('mouseMoved', x + 3, y)
  await mouse('mouseReleased', x + 3, y)
  assert.equal(await window.page.evaluate('window.clicked'), true)
  assert.deepEqual(window.bounds(), place)
})

test('the edges resize it, down to the smallest size', async () => {
  // The bottom right corner grows by 50 and 30. At the left edge, x falls by 40 and the width
  // grows by 40, so the right side stays put. Dragging the top edge down by 500 would leave a
  // height of 201, so it stops at 620: the top moves by 701 - 620 = 81, to 182, and the bottom
  // stays at 802.
  const edges: [at: [number, number], by: [number, number], expected: Rectangle][] = [
    [[998, 698], [50, 30], { ...place, width: 1051, height: 731 }],
    [[1, 300], [-40, 0], { ...place, x: 161, width: 1041 }],
    [[500, 1], [0, 500], { ...place, y: 182, height: 620 }],
  ]
  for (const [[x, y], [right, down], expected] of edges) {
    // The page follows the window a moment later, and finds its edges by its own size.
    await until(async () => {
      const [width, height] = Object(await window.page.evaluate('[innerWidth, innerHeight]'))
      // Uses the position of place on both sides, so only the page's size is compared.
      return isNear({ ...place, width, height }, place)
    })
    await mouse('mousePressed', x, y)
    await mouse('mouseMoved', x + right, y + down)
    await mouse('mouseReleased', x + right, y + down)
    await untilReal(expected)
    assert.deepEqual(window.bounds(), expected)
    window.setBounds(place)
    await untilReal(place)
  }
})

test('a window counts as closed immediately, and emits an event once it really is', async () => {
  const closed = new Promise<void>(resolve => window.on('closed', resolve))
  // This evaluation never finishes by itself, so closing the window must reject it. The handler is
  // attached before close(), or the rejection would go unhandled.
  const unanswered = assert.rejects(window.page.evaluate('new Promise(() => {})'))
  window.close()
  assert.equal(window.isDestroyed(), true)
  assert.deepEqual(windows.all(), [])
  // Calls on a closed window must do nothing rather than throw, even before the closed event has
  // come.
  window.maximise()
  window.page.send('event', 1)
  await closed
  await unanswered
  await assert.rejects(window.page.evaluate('1'))
})
