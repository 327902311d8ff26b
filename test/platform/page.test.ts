/*
 * Opens one real window and checks what its page can and can't do. Scripts run in the page through
 * `evaluate`, and input and crashes come from the inspector. What comes back is collected on this
 * side in `refused` and `asked`, and in the page in `events`. All tests share the window and run
 * in order, so each has to leave behind a loaded page, and those that change the zoom, the focus
 * or the address put them back.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, beforeEach, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import * as messages from '#app/platform/messages.js'
import type { DesktopWindow, Inspector, Page, RequestEvent } from '#app/platform/types.js'
import { remove } from '../remove.js'
import { home, openHome, prepare } from './fixtures/page.js'

const folder = mkdtempSync(join(tmpdir(), 'page-'))
/**
 * The listeners are registered once and keep these arrays, so they are emptied in place between
 * tests and never replaced.
 */
const refused: string[] = []
const asked: unknown[] = []
let window: DesktopWindow
let page: Page
let inspector: Inspector

before(async () => {
  // Comes before the window opens, since the page is loaded from what is prepared here.
  prepare(folder)
  window = await openHome()
  page = window.page
  inspector = page.inspect()
  await inspector.attach()
  page.on('navigationRefused', url => refused.push(`navigation ${url}`))
  page.on('windowRefused', url => refused.push(`window ${url}`))
  page.on('downloadRefused', name => refused.push(`download ${name}`))
  page.on('permissionRefused', name => refused.push(`permission ${name}`))
  // Only the first argument goes back, but all of them are noted, so a test can compare both
  // directions.
  messages.handle('echo', (_event: RequestEvent, ...args: unknown[]) => {
    asked.push(...args)
    return args[0]
  })
})

beforeEach(async () => {
  refused.length = 0
  asked.length = 0
  // This fails if the page has no `events`, so a test must not end on another document.
  await page.evaluate('events.length = 0')
})

after(async () => {
  // Listens before closing, so that the event can't be missed. The folder may go only once the
  // window is gone.
  const closed = new Promise<void>(resolve => window.on('closed', resolve))
  window.close()
  await closed
  remove(folder)
})

/** Waits until a script in the page returns a true value. */
async function until(script: string): Promise<unknown> {
  // Tries for at least a minute (3000 × 20 ms). The value itself is returned, so a script such as
  // `ready && events` both waits and delivers.
  for (let tries = 0; tries < 3000; tries++) {
    // The page may be loading the next document.
    const value = await page.evaluate(script).catch(() => undefined)
    if (value) return value
    await sleep(20)
  }
  assert.fail(`Never true: ${script}`)
}

test('a page with app addresses loads completely, and its bridge exists before its first script', async () => {
  assert.equal(await page.evaluate('firstLook'), 'object')
  // An image that failed to load would have a width of 0. The color below shows in the same way
  // that the style sheet has arrived.
  assert.equal(await page.evaluate('image.naturalWidth'), 7)
  assert.equal(await page.evaluate('getComputedStyle(bar).backgroundColor'), 'rgb(170, 50, 50)')
  assert.equal(page.url(), home)
  // Nothing that leads to the back end is left in a place where the page could find it.
  assert.equal(
    await page.evaluate('Object.getOwnPropertyNames(window).filter(name => /pelto/i.test(name)).join()'),
    'pelto',
  )
})

test('requests can carry more than JSON, with app addresses on both sides', async () => {
  const answer = await page.evaluate(`(async () => {
    const sent = { when: new Date(7), bytes: new Uint8Array([1, 2]), missing: undefined, url: image.src }
    const back = await pelto.invoke('echo', [sent, 'one\\napp://launcher/x'])
    return [back.when.getTime(), back.bytes[1], 'missing' in back, back.url === image.src]
  })()`)
  assert.deepEqual(answer, [7, 2, true, true])
  assert.deepEqual(asked, [
    { when: new Date(7), bytes: new Uint8Array([1, 2]), missing: undefined, url: 'app://assets/dot.svg' },
    'one\napp://launcher/x',
  ])
})

test('a request fails with the handler’s message, or if it has no handler', async () => {
  messages.handle('broken', () => Promise.reject(new Error('no luck')))
  // The handler itself succeeds, but it returns a function, which no message can carry.
  messages.handle('unsendable', () => () => 1)
  // A request that succeeds against expectation yields "answered", which then shows up in the
  // failed comparison.
  const failure = (channel: string) =>
    page.evaluate(`pelto.invoke('${channel}', []).then(() => 'answered', error => error.message)`)
  assert.equal(await failure('broken'), 'no luck')
  assert.match(String(await failure('unsendable')), /can’t be sent/)
  assert.match(String(await failure('nowhere')), /nowhere/)
  // Here the sender learns of it at once, through an exception.
  assert.throws(() => page.send('event', () => 1), TypeError)
})

test('5,000 events arrive in order, even if the page reloads or crashes', async () => {
  // The upper end is left out: `numbers(5, 8)` is 5, 6, 7.
  const numbers = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => from + index)
  const push = (from: number, to: number) => {
    for (const number of numbers(from, to)) page.send('event', number)
  }
  // Nobody else stops listening with it.
  await page.evaluate(`{ const other = () => {}; pelto.on('event', other); pelto.off('event', other) }`)
  push(0, 5000)
  // A lost event would let this wait in vain, and a doubled or misplaced one would make the lists
  // differ.
  assert.deepEqual(await until('events.length >= 5000 && events'), numbers(0, 5000))

  // The events are sent right after the reload begins, so the new document must get all 300. It
  // may not have its `events` yet, hence the `?.` below.
  page.reload()
  push(5000, 5300)
  assert.deepEqual(await until('window.events?.at(-1) === 5299 && events'), numbers(5000, 5300))

  // The page reloads itself after 20 ms, while the loop takes at least 60 ms (30 pauses of 2 ms),
  // so the reload falls among the events.
  await page.evaluate('setTimeout(() => location.reload(), 20)')
  for (let number = 0; number < 300; number++) {
    page.send('event', number)
    if (number % 10 === 0) await sleep(2)
  }
  // The old document received some of them, and the new one continues without a gap.
  const rest = await until('window.events?.at(-1) === 299 && events')
  assert.ok(Array.isArray(rest))
  // If the new document has 180 events, they must be 120 to 299.
  assert.deepEqual(rest, numbers(300 - rest.length, 300))

  // Listens before the crash. The command’s own failure is ignored, because the page that should
  // answer it is gone.
  const gone = new Promise<string>(resolve => page.on('gone', resolve))
  inspector.send('Page.crash').catch(() => {})
  await gone
  // Sent while there is no living page, so they have to wait for the reload.
  push(0, 100)
  page.reload()
  assert.deepEqual(await until('window.events?.length >= 100 && events'), numbers(0, 100))
})

test('the page’s own handler gets the path of a dropped or chosen file', async () => {
  const [file, jar, directory] = ['a b.txt', 'mod.jar', 'folder'].map(name => join(folder, name))
  // For the compiler, the elements could be undefined; this narrows their types.
  assert.ok(file && jar && directory)
  writeFileSync(file, 'a')
  writeFileSync(jar, 'b')
  mkdirSync(directory)
  // A browser permits a drop only where `dragover` was canceled, which the last listener does.
  await page.evaluate(`{
    window.found = []
    const look = files => found.push([...files].map(file => pelto.getPathForFile(file)))
    zone.addEventListener('drop', event => { event.preventDefault(); look(event.dataTransfer.files) })
    picker.addEventListener('change', () => look(picker.files))
    addEventListener('dragover', event => event.preventDefault())
  }`)
  const data = { items: [], files: [file, jar, directory], dragOperationsMask: 1 }
  // A drop counts only after the pointer has entered and moved over the target, so the order is
  // that of a real drag.
  for (const type of ['dragEnter', 'dragOver', 'drop']) {
    await inspector.send('Input.dispatchDragEvent', { type, x: 100, y: 200, data })
  }
  // `splice(0)` returns the finds and empties the list, so the next check can't see them again.
  assert.deepEqual(await until('found.length && found.splice(0)'), [[file, jar, directory]])

  const picker = await inspector.send('Runtime.evaluate', { expression: 'picker' })
  // `Object` makes the unknown answer readable without a cast. The object id is the inspector’s
  // handle to the element in the page.
  const { result } = Object(picker)
  await inspector.send('DOM.setFileInputFiles', { files: [jar], objectId: result.objectId })
  assert.deepEqual(await until('found.length && found.splice(0)'), [[jar]])
  // A file that a script has made has no path, and neither has a value that isn't a file. The
  // result is undefined, not an exception.
  const unknown = `[new File(['x'], 'made.txt'), 'text', null].map(pelto.getPathForFile).every(path => path === undefined)`
  assert.equal(await page.evaluate(unknown), true)
})

test('neither a frame nor a page from another host can use the bridge', async () => {
  // The listener is added before the frame, whose message could come as soon as it loads. Each
  // frame is removed before the next one is tried.
  const seen = await page.evaluate(`(async () => {
    const seen = []
    for (const src of ['app://assets/frame.html', 'app://launcher/frame.html']) {
      const frame = document.createElement('iframe')
      frame.src = src
      const told = new Promise(resolve => addEventListener('message', event => resolve(event.data), { once: true }))
      document.body.append(frame)
      seen.push(await told)
      frame.remove()
    }
    return seen
  })()`)
  assert.deepEqual(seen, [[], ['undefined']])
  await page.evaluate(`location.href = 'app://assets/frame.html'`)
  // A refused navigation gives nothing to wait for, so a fixed pause has to do before the address
  // is checked.
  await sleep(200)
  assert.equal(page.url(), home)
})

test('the back end survives any message that a script of the page sends', async () => {
  // In order: a text that can't be parsed, a number that can't be converted, a name whose
  // `toString` can't be called, coordinates of mixed types, and arrays nested 100,000 deep.
  const forged = [
    'no JSON',
    '{"$":["bigint","x"]}',
    '{"type":"refused","what":"navigation","name":{"toString":1}}',
    '{"type":"grip","phase":"move","edges":{},"x":"1","y":1}',
    `{"type":"invoke","id":1,"channel":"echo","args":[${'['.repeat(100_000)}${']'.repeat(100_000)}]}`,
  ]
  for (const text of forged) {
    // For a single call, the page’s `JSON.stringify` returns the prepared text. The outer
    // `JSON.stringify` runs on this side and makes a string literal of it.
    await page.evaluate(`{
      const { stringify } = JSON
      JSON.stringify = () => ${JSON.stringify(text)}
      pelto.invoke('echo', [1]).catch(() => {})
      JSON.stringify = stringify
    }`)
  }
  // An ordinary request still gets its answer. The message about a refused navigation must not
  // have reached the listeners, either.
  assert.equal(await page.evaluate(`pelto.invoke('echo', ['still there'])`), 'still there')
  assert.deepEqual(refused, [])
})

test('the page can’t navigate away, open windows, save files or get permissions', async () => {
  const attempts: [script: string, expected: RegExp][] = [
    [`location.href = 'https://example.invalid/p?q=1'`, /^navigation https:\/\/example\.invalid\/p\?q=1$/],
    [`location.href = 'mailto:a@example.invalid'`, /^navigation mailto:/],
    [`location.href = 'about:blank'`, /^navigation about:blank$/],
    [`location.href = URL.createObjectURL(new Blob(['x'], { type: 'text/html' }))`, /^navigation blob:/],
    [`window.open('https://example.invalid/w')`, /^window https:\/\/example\.invalid\/w$/],
    [`window.popup = window.open('app://launcher/index.html')`, /^window app:\/\/launcher\/index\.html$/],
    [
      `Object.assign(document.createElement('a'), { href: 'https://example.invalid/t', target: '_blank' }).click()`,
      /^window https:\/\/example\.invalid\/t$/,
    ],
    [
      `Object.assign(document.createElement('a'), { href: 'data:,x', download: 'b.txt' }).click()`,
      /^download b\.txt$/,
    ],
    [`navigator.geolocation.getCurrentPosition(() => {}, () => {})`, /^permission geolocation$/],
  ]
  for (const [script, expected] of attempts) {
    await page.evaluate(`{ ${script} }`)
    // Waits up to about 10 seconds for the first report, because refusals arrive some time after
    // the script has run.
    for (let tries = 0; tries < 500 && refused.length === 0; tries++) await sleep(20)
    // One attempt must be reported once, and as one kind: a link that opens a window, for example,
    // must not count as a navigation, too.
    const [first, ...more] = refused.splice(0)
    assert.match(first ?? 'nothing refused', expected, script)
    assert.deepEqual(more, [], script)
  }
  assert.equal(page.url(), home)
  // `window.open` returned null, which `join` turns into nothing, hence the comma at the end.
  assert.equal(await page.evaluate('[location.href, typeof pelto, popup].join()'), `${home},object,`)
  const { targetInfos } = Object(await inspector.send('Target.getTargets'))
  // Asks the browser itself, which would also list a page that was opened without any notice here.
  assert.equal(targetInfos.filter(({ type }: { type: string }) => type === 'page').length, 1)
})

test('the page gets the browser’s own key combinations, and can use them itself', async () => {
  // Notes whether the event arrived with its default still intact, then cancels it as a page with
  // its own search would.
  await page.evaluate(`seen = [], addEventListener('keydown', event => {
    const untouched = !event.defaultPrevented
    event.preventDefault()
    seen.push([event.key, untouched, event.defaultPrevented].join(' '))
  }, { once: true })`)
  const press = async (key: string, code: string) => {
    // The fourth character of the code is the letter: `KeyF` gives 70, which is also the key’s
    // number on Windows. The modifier 2 is Ctrl.
    const details = { key, code, modifiers: 2, windowsVirtualKeyCode: code.charCodeAt(3) }
    for (const type of ['rawKeyDown', 'keyUp']) {
      await inspector.send('Input.dispatchKeyEvent', { type, ...details })
    }
  }
  await press('f', 'KeyF')
  assert.equal(await until('seen[0]'), 'f true true')
  // On a Russian keyboard, these would close the window and load the page again.
  await page.evaluate('globalThis.before = true')
  await press('ц', 'KeyW')
  await press('к', 'KeyR')
  // A reload would have dropped the variable, and a closed window couldn't answer.
  assert.equal(await page.evaluate('globalThis.before'), true)
  // None of them may bring up the browser’s own menu, load the page again or leave it.
  const browsers = await page.evaluate(`[
    new MouseEvent('contextmenu', { bubbles: true, cancelable: true }),
    ...[{ key: 'F5' }, { key: 'ArrowLeft', altKey: true }, { key: 'ArrowLeft' }, { key: 'F10', shiftKey: true }]
      .map(keys => new KeyboardEvent('keydown', { ...keys, bubbles: true, cancelable: true })),
  ].map(event => !bar.dispatchEvent(event))`)
  // `dispatchEvent` returns false if the event was canceled, so true means canceled here. The
  // menu, F5 and Alt+Left are caught, but a plain arrow key and Shift+F10 are left to the page.
  assert.deepEqual(browsers, [true, true, true, false, false])
})

test('a load that is replaced by a newer one still settles', async () => {
  const overtaken = page.load(`${home}?1`)
  await page.load(`${home}?2`)
  // Either outcome will do. A promise that never settled would keep the test waiting here.
  await Promise.allSettled([overtaken])
  assert.equal(page.url(), `${home}?2`)
  // The refused address must leave the current page in place.
  await assert.rejects(page.load('https://example.invalid/'))
  assert.equal(page.url(), `${home}?2`)
  const reloaded = page.load(`${home}?3`)
  // The reload comes while `?3` is still loading, and must not bring back `?2`.
  page.reload()
  await Promise.allSettled([reloaded])
  await until(`location.search === '?3'`)
  // Later tests expect this address. The history still has one entry after all these loads, so
  // each of them replaced the one before.
  await page.load(home)
  assert.equal(await page.evaluate('history.length'), 1, 'a mouse with a back button leads nowhere')
})

test('the page can copy texts', async () => {
  // A page may write to the clipboard only while it has the focus, which a window in a test may
  // lack. It is switched off again for the tests that follow.
  await inspector.send('Emulation.setFocusEmulationEnabled', { enabled: true })
  assert.equal(await page.evaluate(`navigator.clipboard.writeText('snow').then(() => 'copied')`), 'copied')
  await inspector.send('Emulation.setFocusEmulationEnabled', { enabled: false })
})

test('zooming changes the page’s layout, and is kept after a reload', async () => {
  page.setZoom(1.25)
  assert.equal(page.zoom(), 1.25)
  // The page of 1000 × 700 is laid out in fewer, larger pixels: 1000 / 1.25 = 800 and 700 / 1.25 =
  // 560.
  assert.equal(await until('innerWidth === 800 && innerHeight'), 560)
  await page.load(home)
  assert.equal(await page.evaluate('innerWidth'), 800)
  // The pictures below count on the full 1000 × 700.
  page.setZoom(1)
  assert.ok(await until('innerWidth === 1000'))
})

test('a picture can show all of the page, a part of it, or a smaller copy', async () => {
  const whole = await page.capture()
  assert.deepEqual([whole.width, whole.height], [1000, 700])
  // Each pixel takes four bytes: red, green, blue and opacity. Row 20, column 500 starts at 4 ×
  // (20 × 1000 + 500) = 82,000, which lies within the colored bar.
  const at = 4 * (20 * whole.width + 500)
  assert.deepEqual([...whole.pixels().subarray(at, at + 4)], [170, 50, 50, 255])
  // The clip is given in the page’s pixels and scaled afterwards: 50 × 20 becomes 25 × 10. Its
  // first pixel shows the bar only if the offset is respected.
  const part = await page.capture({ clip: { x: 400, y: 10, width: 50, height: 20 }, scale: 0.5 })
  assert.deepEqual([part.width, part.height], [25, 10])
  assert.deepEqual([...part.pixels().subarray(0, 4)], [170, 50, 50, 255])
  const half = await page.capture({ scale: 0.5 })
  assert.deepEqual([half.width, half.height], [500, 350])
})
