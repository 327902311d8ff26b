import assert from 'node:assert/strict'
import { after, before, beforeEach, test } from 'node:test'
import type { PageDescriptor, PageId } from '#app/renderer/js/app/context.js'
import { openPage, type TestPage } from '../browser.js'

let page: TestPage

declare global {
  /** Events of the pages in these tests, recorded in the browser. */
  var told: string[]
  /** Lets the slow page finish loading. */
  var finish: () => void
  /** Lets the slow page fail that can't be built. */
  var fail: () => void
}

before(async () => {
  page = await openPage({ width: 700, height: 400 })
  await page.run(async () => {
    const router = await import('#app/renderer/js/app/router.js')
    const toast = await import('#app/renderer/js/core/toast.js')
    toast.init({ enabled: false })
    globalThis.told = []
    const add = (id: PageId, label: string, mount: PageDescriptor['mount']) =>
      router.register({ id, label, icon: '', title: label, keywords: '', mount })
    const tall = (host: HTMLElement) => {
      host.append(document.createElement('p'))
      // Like a list that the back end sends later.
      setTimeout(() => Object.assign(host.style, { height: '3000px' }), 20)
      return { destroy: () => globalThis.told.push('home ended') }
    }
    add('home', 'Home', tall)
    add('mods', 'Mods', () => {
      throw new Error('no mods')
    })
    add('servers', 'Servers', () => ({
      destroy() {
        throw new Error('still busy')
      },
    }))
    const late = { destroy: () => globalThis.told.push('logs ended') }
    add(
      'logs',
      'Logs',
      () => new Promise(resolve => Object.assign(globalThis, { finish: () => resolve(late) })),
    )
    add(
      'profile',
      'Profile',
      () =>
        new Promise((_, reject) => Object.assign(globalThis, { fail: () => reject(new Error('too late')) })),
    )
    const ui = { onPageChanged: (id: string) => globalThis.told.push(id) }
    const { partly } = await import('../../partly.js')
    router.init({ container: document.getElementById('stage'), context: partly({ ui }) })
  })
})

after(() => page.close())

beforeEach(() =>
  page.run(async () => {
    const router = await import('#app/renderer/js/app/router.js')
    await router.go('home', {}, { keepScroll: false })
    globalThis.told = []
  }),
)

/** The open pages, and the events since the test began. */
const outcome = () =>
  page.run(() => ({
    shown: [...document.querySelectorAll<HTMLElement>('.page:not([data-state="exiting"])')].map(
      node => node.dataset.page,
    ),
    told: globalThis.told,
  }))

test("if a page can't be opened, the home page opens with a message, and also at the next start", async () => {
  const reached = await page.run(async () => {
    const router = await import('#app/renderer/js/app/router.js')
    return (await router.go('mods'))?.id
  })
  assert.equal(reached, 'home')
  assert.deepEqual(await outcome(), { shown: ['home'], told: ['home ended', 'mods', 'home'] })
  assert.match(
    await page.run(() => document.getElementById('toasts')?.textContent ?? ''),
    /Couldn’t open Mods/,
  )
})

test('a page can be left even if closing it fails, and the next one gets the focus', async () => {
  await page.run(async () => {
    const router = await import('#app/renderer/js/app/router.js')
    const leave = async (id: PageId) => {
      const button = document.createElement('button')
      router.current()?.node.append(button)
      button.focus()
      await router.go(id)
    }
    await leave('servers')
    await leave('home')
  })
  assert.deepEqual((await outcome()).shown, ['home'])
  await page.until('.page[data-page="home"]:focus')
})

test('a page can be left while it is still being built, and is destroyed once it is ready', async () => {
  const answers = await page.run(async () => {
    const router = await import('#app/renderer/js/app/router.js')
    const slow = router.go('logs')
    const next = await router.go('servers')
    globalThis.finish()
    return [await slow, next?.id]
  })
  assert.deepEqual(answers, [null, 'servers'])
  assert.deepEqual(await outcome(), {
    shown: ['servers'],
    told: ['home ended', 'logs', 'servers', 'logs ended'],
  })
})

test('a page that fails once it was left doesn’t take the player away from the next one', async () => {
  const answer = await page.run(async () => {
    const router = await import('#app/renderer/js/app/router.js')
    const slow = router.go('profile')
    await router.go('servers')
    globalThis.fail()
    return slow
  })
  assert.equal(answer, null)
  assert.deepEqual((await outcome()).shown, ['servers'])
})

test('a page keeps its scroll position, and a reload also keeps its parameters', async () => {
  const places = await page.run(async () => {
    const router = await import('#app/renderer/js/app/router.js')
    const place = async () => {
      await new Promise(resolve => setTimeout(resolve, 100))
      return router.current()?.node.scrollTop
    }
    await place()
    router.current()?.node.scrollTo(0, 700)
    router.setParams('home', { section: 'badges' })
    // From a page that was left, but is still at work.
    router.setParams('servers', { section: 'survival' })
    await router.reload()
    const reloaded = [await place(), router.current()?.params.section]
    await router.go('servers')
    await router.go('home', { section: 'badges' })
    const returned = await place()
    await router.go('home', { section: 'storage' })
    const elsewhere = await place()
    await router.go('home', { section: 'badges' }, { keepScroll: false })
    return [...reloaded, returned, elsewhere, await place()]
  })
  assert.deepEqual(places, [700, 'badges', 700, 0, 0])
})

test('a page isn’t covered by the dialogs and menus of the last one', async () => {
  const layers = await page.run(async () => {
    const router = await import('#app/renderer/js/app/router.js')
    const modal = await import('#app/renderer/js/core/modal.js')
    const menu = await import('#app/renderer/js/core/contextmenu.js')
    modal.init(document.body)
    menu.init(document.body)
    void modal.open({ title: 'A report' })
    menu.open({ items: [{ label: 'Delete' }] })
    const open = () => [modal.isOpen(), menu.isOpen()]
    const before = open()
    await router.reload()
    const reloaded = open()
    await router.go('servers', {}, { keepDialogs: true })
    const kept = open()
    await router.go('home')
    return [before, reloaded, kept, open()]
  })
  assert.deepEqual(layers, [
    [true, true],
    [true, false],
    [true, false],
    [false, false],
  ])
})
