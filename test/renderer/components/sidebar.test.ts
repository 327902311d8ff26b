/*
 * Mounts the sidebar in a page with a fake API and checks its notes, account, marker, instance
 * menu and narrow form. patch() changes the store and waits for the drawing, shown() reads texts,
 * and asked() reads a log of the calls that the sidebar made. The store and the log live as long
 * as the page, so the tests run in order and build on what earlier ones left behind. The last one
 * removes all instances.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { openPage, type TestPage } from '../browser.js'

let page: TestPage

const shown = (selector: string) =>
  page.run(selector => [...document.querySelectorAll(selector)].map(node => node.textContent), selector)
const asked = () => page.run(() => document.body.dataset.asked ?? '')

/** Merges values into the state, and waits until the page has been updated. */
const patch = async (partial: object) => {
  await page.run(async partial => {
    const { store } = await import('#app/renderer/js/app/state.js')
    store.patch(partial)
  }, partial)
  await page.drawn()
}

before(async () => {
  page = await openPage()
  await page.run(async () => {
    const { mount } = await import('#app/renderer/js/components/sidebar/index.js')
    const menu = await import('#app/renderer/js/core/contextmenu.js')
    const toast = await import('#app/renderer/js/core/toast.js')
    const { bindApi } = await import('#app/renderer/js/app/state.js')
    menu.init()
    toast.init()
    document.body.insertAdjacentHTML(
      'afterbegin',
      `<div id="shell" class="shell" data-collapsed="false" style="height: 700px">
        <aside id="sidebar" class="sidebar"></aside></div>`,
    )
    // Makes a function that adds its name and its input to the log. A call of select with the id
    // b, for example, adds select {"id":"b"}; to the end.
    const note = (word: string) => async (input?: unknown) => {
      document.body.dataset.asked = `${document.body.dataset.asked ?? ''}${word} ${JSON.stringify(input)};`
      return {}
    }
    const api = { instances: { select: note('select') }, accounts: { setActive: note('account') } }
    const { partly } = await import('../../partly.js')
    bindApi(partly(api))
    const sidebar = document.getElementById('sidebar')
    // The creator has to return nothing, so the reply of the logged call is awaited and then
    // dropped.
    if (sidebar)
      mount(
        sidebar,
        partly({ api, ui: { instanceCreator: async () => void (await note('create')()) }, go: note('go') }),
      )
  })
  const instance = { version: '1.21.4', loader: { type: 'fabric' }, modCount: 1 }
  // Two instances are the least that allow a choice, and the second name contains markup to show
  // that it is treated as text.
  await patch({
    instances: {
      list: [
        { ...instance, id: 'a', name: 'Home' },
        { ...instance, id: 'b', name: '<b>Old</b>' },
      ],
      selectedId: 'a',
    },
  })
})

after(() => page.close())

test('notes appear and disappear with what happens in the launcher', async () => {
  const notes = () => shown('.nav__meta')
  // These two notes stay at the end of the list throughout this test.
  const always = ['Not linked', 'Ctrl ,']
  assert.deepEqual(await notes(), ['2', ...always])
  await patch({
    stats: { streak: { current: 2 } },
    mods: { count: 1 },
    servers: { count: 0 },
    scanProgress: { phase: 'reading' },
    play: { running: true, instanceId: 'b' },
  })
  // The first entries are the two instances, the streak of 2 and the single mod. A count of 0
  // servers adds no note.
  assert.deepEqual(await notes(), ['2', '2', '1', 'Scanning', 'Live', ...always])
  // The game runs in instance b, but the card shows the selected a.
  assert.deepEqual(await shown('.instance-card__running'), [])
  // A scan is also over if there was a report already.
  await patch({
    stats: { streak: { current: 1 } },
    scanProgress: { phase: 'cached' },
    play: { instanceId: 'a' },
  })
  // A streak of 1 isn't worth a note, so one of the two 2s is gone. The patch didn't mention
  // “running”, which therefore stays true and keeps “Live”.
  assert.deepEqual(await notes(), ['2', '1', 'Live', ...always])
  assert.deepEqual(await shown('.instance-card__running'), ['Starting…'])
  // Leaves no running game to the tests that follow.
  await patch({ play: { running: false } })
})

test('the account says when the player has to sign in again, but not for a mere renewal', async () => {
  const account = { id: 'a', name: 'Alex', avatar: null, needsRefresh: true, needsSignIn: false }
  const show = (active: object) => patch({ accounts: { accounts: [active], activeId: 'a', active } })
  await show(account)
  assert.deepEqual(await shown('.account-chip__meta'), ['Renews on Play'])
  // needsRefresh is still true here, so the need to sign in takes precedence over the renewal.
  await show({ ...account, needsSignIn: true })
  assert.deepEqual(await shown('.account-chip__meta'), ['Sign in again'])
  await patch({ accounts: { accounts: [], activeId: null, active: null } })
})

test('a click reaches its button while the sidebar is being updated', async () => {
  // A browser sends a click to a button only if the press and the release both hit it. If the
  // patch in between replaced the button with a new one, the click would be lost.
  await page.point('.nav[aria-label^="Mods"]', 'press')
  await patch({ mods: { count: 7 }, instances: { lastPlayedId: 'b' } })
  await page.point('.nav[aria-label^="Mods"]', 'release')
  // The log may hold earlier calls, so only its end is compared.
  assert.match(await asked(), /go "mods";$/)
  assert.equal(await page.run(() => document.activeElement?.tagName), 'BODY', 'the new page gets the focus')
})

test('the marker is next to the open page, even in the footer', async () => {
  for (const id of ['servers', 'settings', 'profile']) {
    await patch({ shell: { page: id } })
    const off = await page.run(async () => {
      const marker = document.querySelector('.nav__marker')
      const item = document.querySelector('[aria-current="page"]')
      // The marker slides to its new place, and would be measured on the way without this wait.
      await Promise.all(marker?.getAnimations().map(({ finished }) => finished) ?? [])
      const [a, b] = [marker, item].map(node => node?.getBoundingClientRect())
      // The distance between the vertical centres: a marker at 100 with a height of 20 and an item
      // at 92 with a height of 36 both have theirs at 110, which gives 0. A missing element gives
      // null, which fails the test instead of passing as 0.
      return a && b ? Math.abs(a.y + a.height / 2 - b.y - b.height / 2) : null
    })
    // Less than one pixel is allowed, as positions in a layout can be fractions.
    assert.ok(off !== null && off < 1, `${id}: ${off}`)
  }
})

test('another instance is selected with one request, and its name isn’t shown as markup', async () => {
  const choose = async (label: string) => {
    await page.point('.instance-card > .btn', 'click')
    await page.clickButton(label, '.menu')
  }
  const before = await asked()
  // The dot marks the selected instance in the menu and is part of the label.
  await choose('● Home')
  assert.equal(await asked(), before, 'the selected one needs no request')
  await choose('<b>Old</b>')
  // The log has grown by exactly one entry, so nothing else was requested on the way.
  assert.equal(await asked(), `${before}select {"id":"b"};`)
  assert.deepEqual(await shown('.toast__message'), ['<b>Old</b>'])
})

test('in the narrow sidebar everything has a name, and the icons are in one line without text', async () => {
  await patch({ shell: { collapsed: true } })
  const rail = await page.run(async () => {
    const shell = document.getElementById('shell')
    // The shell around the sidebar was made by this test's setup, so its attribute is set by hand
    // in addition to the state.
    if (shell) shell.dataset.collapsed = 'true'
    await Promise.all(shell?.getAnimations().map(({ finished }) => finished) ?? [])
    const sidebar = document.getElementById('sidebar')
    const controls = [...(sidebar?.querySelectorAll<HTMLElement>('button, [role=button]') ?? [])]
    // The horizontal centres of the menu's icons, the avatar and the instance's icon. The largest
    // minus the smallest tells how far they are from one line.
    const centres = [...(sidebar?.querySelectorAll('.nav > .ic, .avatar, .instance-card__icon') ?? [])].map(
      node => {
        const box = node.getBoundingClientRect()
        return box.x + box.width / 2
      },
    )
    return {
      nameless: controls.filter(node => node.offsetWidth > 0 && !node.ariaLabel).map(node => node.className),
      spread: Math.max(...centres) - Math.min(...centres),
      // biome-ignore lint/performance/useDomNodeTextContent: only what is laid out counts here
      text: sidebar?.innerText.replace(/\s/g, ''),
    }
  })
  assert.deepEqual(rail.nameless, [])
  assert.ok(rail.spread < 1, `${rail.spread} px`)
  assert.equal(rail.text, '')
})

test('without an instance, there is a button to create the first one', async () => {
  // An earlier test set lastPlayedId, so it is cleared along with the list.
  await patch({ instances: { list: [], selectedId: null, lastPlayedId: null } })
  await page.point('.sidebar__full', 'click')
  assert.match(await asked(), /create/)
  assert.deepEqual(await shown('.instance-card'), [])
})
