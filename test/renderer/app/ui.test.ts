import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { openPage, type TestPage } from '../browser.js'

let page: TestPage

before(async () => {
  page = await openPage()
  await page.run(async () => {
    // The page's modules need the bridge when they are loaded.
    Object.assign(globalThis, { pelto: { env: {} } })
    const modal = await import('#app/renderer/js/core/modal.js')
    const menu = await import('#app/renderer/js/core/contextmenu.js')
    modal.init()
    menu.init()
  })
})

after(() => page.close())

test('each call closes one kind of layer, beginning at the top, but no dialog that needs an answer', async () => {
  const closed = await page.run(async () => {
    const { default: ui } = await import('#app/renderer/js/app/ui/index.js')
    const modal = await import('#app/renderer/js/core/modal.js')
    const menu = await import('#app/renderer/js/core/contextmenu.js')
    const open = () => [...document.querySelectorAll('.modal:not([data-leaving]) h2')].map(h => h.textContent)
    void modal.open({ title: 'Must be answered', dismissible: false })
    void modal.open({ title: 'First' })
    void modal.open({ title: 'Second' })
    menu.open({ items: [{ label: 'Copy' }] })
    return [ui.closeTopLayer(), menu.isOpen(), open().length, ui.closeTopLayer(), open(), ui.closeTopLayer()]
  })
  assert.deepEqual(closed, [true, false, 3, true, ['Must be answered'], false])
})

test('the time until a moment is written in the largest unit that fits', async () => {
  const minute = 60_000
  const cases: [offset: number, long: string, short: string][] = [
    [89_900, 'in a moment', 'now'],
    [90_900, 'in 1 minute', '1m'],
    [-10.5 * minute, 'in 10 minutes', '10m'],
    [59.5 * minute, 'in 59 minutes', '59m'],
    [60.5 * minute, 'in 1 hour', '1h'],
    [24 * 60.5 * minute, 'in 1 day', '1d'],
  ]
  const told = await page.run(
    async offsets => {
      const { expiryLabel } = await import('#app/renderer/js/app/ui/index.js')
      return offsets.map(offset => [expiryLabel(Date.now() + offset), expiryLabel(Date.now() + offset, true)])
    },
    cases.map(([offset]) => offset),
  )
  assert.deepEqual(
    told,
    cases.map(([, long, short]) => [long, short]),
  )
})
