/*
 * Checks that controls behind a net gate refuse to work offline and recover afterwards. Two gated
 * buttons are put on the page, and a click that gets through adds the button's id to the
 * document's title. connect() changes the connection in the store, and the tests then read the
 * tips, the title and the toasts.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { openPage, type TestPage } from '../browser.js'

let page: TestPage

before(async () => {
  page = await openPage()
  await page.run(async () => {
    const { netGate } = await import('#app/renderer/js/components/net-gate.js')
    const toast = await import('#app/renderer/js/core/toast.js')
    toast.init()
    const stage = document.getElementById('stage')
    if (!stage) throw new Error('No stage')
    stage.innerHTML = `
      <button id="own" class="btn" data-tip="Finds new mods"><span>Browse</span></button>
      <button id="plain" class="btn"><span>Ping</span></button>`
    for (const button of stage.querySelectorAll('button')) {
      button.addEventListener('click', () => {
        document.title += button.id
      })
      // The gate is added after the click listener, so it has to hold back a click even from a
      // listener that was there first.
      netGate(button, { label: 'The mod catalogue' })
    }
  })
})

after(() => page.close())

const connect = (online: boolean) =>
  page.run(async online => {
    const { store } = await import('#app/renderer/js/app/state.js')
    // Twice, as if the whole state were loaded again.
    for (const checkedAt of [1, 2]) {
      // In the second round the button already shows the offline tip. A gate that took this for
      // the button's own tip would bring back the wrong one later.
      store.patch({ net: { online, checkedAt } })
      store.replace({ ...store.state })
      await new Promise(done => requestAnimationFrame(done))
    }
  }, online)

const tips = () =>
  page.run(() =>
    Array.from(document.querySelectorAll<HTMLElement>('#stage .btn'), button => button.dataset.tip ?? ''),
  )

test('a control that needs the internet is blocked with a reason, and works again when it is back', async () => {
  const pressAll = async () => {
    await page.run(() => {
      document.title = ''
    })
    // The click lands on the text inside the button, and also gives the button the focus that
    // Enter and Space need. Three presses that get through make “ownownown”.
    await page.point('#own span', 'click')
    for (const key of ['Enter', 'Space']) await page.press(key)
    return page.run(() => document.title)
  }
  assert.equal(await pressAll(), 'ownownown')

  await connect(false)
  assert.deepEqual(await tips(), ['No internet connection', 'No internet connection'])
  assert.equal(await pressAll(), '')
  const refusals = await page.run(() =>
    Array.from(document.querySelectorAll('.toast__message'), message => message.textContent),
  )
  // Each of the three presses is answered, by keyboard as well as by mouse.
  assert.deepEqual(refusals, Array(3).fill('The mod catalogue needs an internet connection.'))

  await connect(true)
  // The second button had no tip before, and must not keep the offline one.
  assert.deepEqual(await tips(), ['Finds new mods', ''])
  assert.equal(await pressAll(), 'ownownown')
})
