/*
 * Mounts the title bar with a fake API and checks the service's status, the double click and the
 * notifications. The two requests to the service stay open until a test settles them through
 * global functions in the page, so the test decides when a reply arrives. patch() and push()
 * change the page's state and wait for the drawing. Notifications stay in the store from one test
 * to the next.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { Announcement } from '#app/shared/records/telemetry.js'
import { until } from '../../until.js'
import { openPage, type TestPage } from '../browser.js'

let page: TestPage

declare global {
  /** Answers the latest question for the service's state, inside the browser. */
  var answer: (reply: object) => void
  /** Sends the server's news. */
  var announce: () => void
}

const text = (selector: string) =>
  page.run(selector => [...document.querySelectorAll(selector)].map(node => node.textContent), selector)
const patch = async (partial: object) => {
  await page.run(async partial => {
    const { store } = await import('#app/renderer/js/app/state.js')
    store.patch(partial)
  }, partial)
  await page.drawn()
}
const push = async (items: { id: string; title: string }[]) => {
  await page.run(async items => {
    const { pushNotification } = await import('#app/renderer/js/components/notifications.js')
    for (const item of items) pushNotification(item)
  }, items)
  await page.drawn()
}

before(async () => {
  page = await openPage({ width: 940, height: 620 })
  await page.run(async () => {
    const { mount } = await import('#app/renderer/js/components/titlebar.js')
    const notifications = await import('#app/renderer/js/components/notifications.js')
    const state = await import('#app/renderer/js/app/state.js')
    const header = document.createElement('header')
    header.className = 'titlebar'
    document.body.prepend(header)
    // The second announcement has no title, and isn't expected in the tray later.
    const announcements = [
      { id: 'x', title: 'Fireworks', message: '<i>Tonight</i>', at: Date.now() },
      { id: 'y', title: '', message: 'Nameless', at: Date.now() },
    ]
    const api = {
      telemetry: {
        // Answered by the test, as late as it likes.
        health: () =>
          new Promise<object>(resolve => {
            // Each new question replaces this function, so the test can settle only the latest
            // one.
            globalThis.answer = resolve
          }),
        announcements: () =>
          new Promise<{ announcements: Partial<Announcement>[] }>(resolve => {
            globalThis.announce = () => resolve({ announcements })
          }),
      },
      window: {
        toggleMaximize: async () => {
          // The title serves as a counter: one plus sign for each call.
          document.title += '+'
          return {}
        },
      },
    }
    const { partly } = await import('../../partly.js')
    state.bindApi(partly(api))
    mount(header, partly({ api, ui: { notifications, palette: {} }, go: async () => null }))
  })
})

after(() => page.close())

test('the search field doesn’t move, whatever the state of the service', async () => {
  const place = () =>
    page.run(() => {
      // The first three values are the position and width of the search field, and the fourth is
      // the text of the status, so one comparison covers both.
      const box = document.querySelector('.omni')?.getBoundingClientRect()
      return box && [box.x, box.y, box.width, document.querySelector('.pill--status')?.textContent]
    })
  const [x, y, width, first] = (await place()) ?? []
  assert.equal(first, 'Checking…')
  // The reply “yes” is truthy but not true, and must not count as reachable. With reports off, a
  // good reply makes no difference to the text.
  for (const [reply, mode, word] of [
    [{ reachable: true }, 'on', 'Pelto is up'],
    [{ reachable: 'yes' }, 'on', 'No answer from Pelto'],
    [{ reachable: true }, 'off', 'Reports off'],
  ] as const) {
    // The long version is there to take up room in the bar, which must not push the search field
    // aside.
    await patch({ settings: { privacy: { telemetry: mode } }, app: { version: '1.12.10-beta.3+linux' } })
    // The click asks for the state again, and the reply is given below.
    await page.point('.pill--status', 'click')
    await page.run(async reply => {
      globalThis.answer(reply)
      await new Promise(requestAnimationFrame)
    }, reply)
    assert.deepEqual(await place(), [x, y, width, word])
  }
})

test('a double click maximises the window, but not on the title bar’s buttons', async () => {
  await page.run(() => {
    // The second target is the icon inside a button, so the title bar has to look at the elements
    // around it too. The title and the bar itself count, the icon doesn't, which makes two plus
    // signs.
    for (const selector of ['.titlebar__title', '.winbtn--hub .ic', '.titlebar']) {
      document.querySelector(selector)?.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }))
    }
  })
  assert.equal(await page.run(() => document.title), '++')
  await patch({ shell: { maximized: true } })
  assert.equal(await page.run(() => document.querySelectorAll('[aria-label=Restore]').length), 1)
})

test('notifications are counted until the tray has been opened, and shown once', async () => {
  const unread = () =>
    page.run(() => {
      // A badge that is hidden has no width and counts as no number at all.
      const badge = document.querySelector<HTMLElement>('.badge.count')
      return badge?.offsetWidth ? badge.textContent : ''
    })
  assert.equal(await unread(), '')
  await push([
    { id: 'a', title: 'First' },
    { id: 'a', title: 'Again' },
    { id: 'b', title: 'Second' },
  ])
  // The same id was pushed twice and counts once, so three calls make 2.
  await until(async () => (await unread()) === '2')
  await page.point('.winbtn--hub', 'click')
  // The first text is the tray's heading. The newest notification comes next, and “First” wasn't
  // replaced by “Again”.
  assert.deepEqual(await text('.notification-tray strong'), ['Notifications', 'Second', 'First'])
  await page.run(() => new Promise(requestAnimationFrame))
  assert.equal(await unread(), '')

  // News from the server arrives while the tray is closed, then while it is open.
  await page.press('Escape')
  const announce = async () => {
    await page.run(() => globalThis.announce())
    await page.drawn()
  }
  await announce()
  assert.equal(await unread(), '')
  await page.point('.winbtn--hub', 'click')
  await announce()
  // The news was announced twice but is listed once, with its markup as text.
  assert.deepEqual(await text('.notification-tray__text > div'), ['<i>Tonight</i>'])
  // The player can see them already.
  assert.equal(await unread(), '')
  // A click outside the tray closes it, so the next notification is counted again.
  await page.point('#stage', 'click')
  assert.deepEqual(await text('.notification-tray'), [])

  await push([{ id: 'c', title: 'Third' }])
  await until(async () => (await unread()) === '1')
  await page.point('.winbtn--hub', 'click')
  await until(async () => (await unread()) === '')
  await page.point('.winbtn--hub', 'click')
})

test('the hundred and first notification replaces the oldest one', async () => {
  // The titles run from 0 to 100, which is one more than the store keeps.
  await push(Array.from({ length: 101 }, (_, index) => ({ id: `n${index}`, title: `${index}` })))
  const kept = await page.run(async () => {
    const { store } = await import('#app/renderer/js/app/state.js')
    return store.state.notifications?.map(({ title }) => title)
  })
  // The newest is first, so 100 leads and 1 is last: 0 has been dropped, and so have the
  // notifications of the test before.
  assert.deepEqual([kept?.length, kept?.[0], kept?.at(-1)], [100, '100', '1'])
})
