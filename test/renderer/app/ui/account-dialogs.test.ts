import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ClientState } from '#app/renderer/js/app/state.js'
import type { StorePatch } from '#app/renderer/js/core/store.js'
import type { LoginFlowEvent, PublicAccount } from '#app/shared/records/accounts.js'
import { type Partly, partly } from '../../../partly.js'
import { answer, INSTANCE, open, page, release, sent, sleep, texts, type } from './dialog-page.js'

declare global {
  /** Only comes when a test says so. */
  var latePicture: HTMLImageElement | undefined
}

const MICROSOFT = '.signin .btn--lg'
const ALEX = {
  id: 'a',
  name: 'Alex',
  uuid: '0a',
  source: 'microsoft',
  skins: [],
  activeSkin: null,
  avatar: null,
} satisfies Partly<PublicAccount>
const SAM = {
  ...ALEX,
  id: 's',
  name: 'Sam <b>',
  uuid: '05',
  source: 'session',
} satisfies Partly<PublicAccount>

const patch = (state: Partly<StorePatch<ClientState>>) =>
  page.run(async state => {
    const { store } = await import('#app/renderer/js/app/state.js')
    store.patch(state)
  }, partly<StorePatch<ClientState>>(state))

/** The page recognises each sign-in by its id. */
let flows = 0

async function begin(start: object = { mode: 'window' }, held: 'accounts:beginLogin'[] = []): Promise<void> {
  flows += 1
  await answer({ 'accounts:beginLogin': { flowId: `f${flows}`, configured: true, ...start } }, held)
  await page.clickButton('Sign in with Microsoft')
}

async function news(flow: Partial<LoginFlowEvent>): Promise<void> {
  await patch({ loginFlow: null })
  await patch({ loginFlow: { type: 'login-flow', flowId: `f${flows}`, ...flow } })
  await page.drawn()
}

test('whenever a sign-in fails, the player sees the reason and can try again', async () => {
  await open('signIn')
  const ends: [Partial<LoginFlowEvent>, RegExp][] = [
    [{ status: 'error', error: 'The account belongs to a child.' }, /belongs to a child/],
    [{ status: 'expired', error: 'The code has run out.' }, /run out/],
    [{ status: 'declined', error: 'Declined at Microsoft.' }, /Declined/],
    [{ status: 'cancelled', message: 'To sign in, open a page.' }, /was cancelled/],
    [{ status: 'error' }, /Try again/],
  ]
  for (const [flow, words] of ends) {
    await begin()
    await page.until('.signin__flow')
    await news({ ...flow, flowId: 'of another dialog' })
    assert.deepEqual(await texts('.notice'), [])
    await news({ status: 'exchanging' })
    assert.match(String(await texts('.signin__flow')), /You’re signed in/)
    await news(flow)
    assert.match(String(await texts('.notice')), words)
    assert.deepEqual(await texts('.signin__flow'), [])
  }
  await page.clickButton('Cancel')
  assert.deepEqual(await texts('.modal'), [])
})

test('a sign-in that fails before its request returns shows the error and no waiting state', async () => {
  await open('signIn')
  await begin({ mode: 'window' }, ['accounts:beginLogin'])
  await news({ status: 'error', error: 'The window was closed.' })
  await release(0)
  assert.match(String(await texts('.notice')), /window was closed/)
  assert.deepEqual(await texts('.signin__flow'), [])
})

test('a sign-in that takes long to begin can be cancelled without a trace', async () => {
  await open('signIn')
  await begin({ mode: 'window' }, ['accounts:beginLogin'])
  await page.clickButton('Cancel')
  assert.deepEqual(await texts('.modal'), [])
  await release(0)
  assert.deepEqual(await sent('accounts:cancelLogin'), [[`f${flows}`]])
})

test('only the window of the latest sign-in stays open', async () => {
  await open('signIn')
  await begin()
  await page.until('.signin__flow')
  await page.press('Escape')
  assert.deepEqual(await sent('accounts:cancelLogin'), [], 'the player can still finish it')
  await page.run(async () => {
    const { default: ui } = await import('#app/renderer/js/app/ui/index.js')
    void ui.signIn()
  })
  await begin()
  await page.until('.signin__flow')
  assert.deepEqual(await sent('accounts:cancelLogin'), [[`f${flows - 1}`]])
  await page.press('Escape')
})

test('a finished sign-in closes all dialogs and shows a message', async () => {
  await open('signIn')
  await begin({ mode: 'device', userCode: 'AB12' })
  await page.until('.signin__code')
  assert.deepEqual(await texts('.signin__code'), ['AB12'])
  await page.run(async () => {
    const { confirm } = await import('#app/renderer/js/core/modal.js')
    void confirm({ title: 'Above it' })
  })
  await news({ status: 'done', name: ALEX.name, account: partly<PublicAccount>(ALEX) })
  assert.deepEqual(await texts('.modal'), [])
  await page.until('.toast')
  assert.match(String(await texts('.toast')), /Signed in as Alex.*Alex plays when you press Play/s)
})

test('a session is sent once, without spaces around it, and can still be corrected', async () => {
  await answer({ 'accounts:addSession': 'This session ran out 3 hours ago.' }, ['accounts:addSession'])
  await open('signIn')
  await page.clickButton('Add')
  await type('.session .input', '  a-token\n ')
  await page.press('Enter')
  await page.press('Enter')
  await release(0)
  assert.deepEqual(await sent('accounts:addSession'), [['a-token']])
  assert.match(String(await texts('.session .notice')), /ran out 3 hours ago/)
  await type('.session .input', 'b')
  assert.deepEqual(await texts('.session .notice'), [])
})

test('Play offers to sign in again if nothing else helps', async () => {
  await answer({ 'play:launch': { code: 'E_ACCOUNT', message: 'Alex needs to sign in again.' } })
  await open('togglePlay')
  assert.deepEqual(await texts('.modal__body'), ['Alex needs to sign in again.'])
  await page.clickButton('Sign in again…')
  await page.until(MICROSOFT)
})

test('text that is far too long for a session is refused in plain words', async () => {
  await open('signIn')
  await type('.session .input', 'a'.repeat(5000))
  await page.press('Enter')
  await page.until('.session .notice')
  assert.match(String(await texts('.session .notice')), /too long for a game session/)
  assert.deepEqual(await sent('accounts:addSession'), [])
})

test('only another account can be switched to, and signing out asks about the right one', async () => {
  await patch({ accounts: { accounts: [ALEX, SAM], activeId: 'a', active: ALEX } })
  await open('accountSwitcher')
  await page.clickButton(SAM.name, '.modal')
  await page.clickButton(ALEX.name, '.modal')
  await page.clickButton('Switch')
  assert.deepEqual(await sent('accounts:setActive'), [])
  await sleep(250)

  await answer({ 'accounts:setActive': 'This account is no longer in the launcher.' })
  await open('accountSwitcher')
  await page.clickButton(SAM.name, '.modal')
  await page.clickButton('Switch')
  await page.until('.modal__error')
  assert.deepEqual(await sent('accounts:setActive'), [['s']])
  await page.press('Escape')
  await sleep(250)

  await page.run(async () => {
    const { default: ui } = await import('#app/renderer/js/app/ui/index.js')
    void ui.signOut?.('s')
  })
  assert.deepEqual(await texts('.modal h2'), ['Sign out Sam <b>?'])
  await page.clickButton('Sign out', '.modal')
  assert.deepEqual(await sent('accounts:remove'), [['s']])
})

test('choosing an earlier skin shows it, and fills in its address and its arms', async () => {
  const skinOf = (colour: string) =>
    `data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" width="64" height="64"><rect width="64" height="64" fill="${colour}"/></svg>`
  const skins = [
    { id: '1', state: 'ACTIVE', url: skinOf('red'), variant: 'CLASSIC' },
    { id: '2', state: 'INACTIVE', url: skinOf('blue'), variant: 'SLIM' },
  ]
  await page.run(() => {
    globalThis.Image = class extends Image {
      constructor() {
        super()
        if (globalThis.latePicture) return
        globalThis.latePicture = this
        this.addEventListener('load', event => event.isTrusted && event.stopImmediatePropagation())
      }
    }
  })
  const account = { ...ALEX, skins, activeSkin: skins[0] }
  // Somebody else plays.
  await patch({ accounts: { accounts: [account, SAM], activeId: 's', active: SAM } })
  await open('skinChanger', 'a')
  await page.clickButton('Slim')
  assert.deepEqual(await texts('.skin .select__value'), ['Slim'])
  const face = await page.run(async () => {
    const brush = document.querySelector<HTMLCanvasElement>('.skin canvas')?.getContext('2d')
    const frame = () => new Promise(requestAnimationFrame)
    const colour = () => [...(brush?.getImageData(40, 40, 1, 1).data ?? [])]
    while (!colour()[3]) await frame()
    await globalThis.latePicture?.decode()
    globalThis.latePicture?.dispatchEvent(new Event('load'))
    await frame()
    return colour()
  })
  assert.deepEqual(face, [0, 0, 255, 255], 'the picture of the skin before comes late')
  await page.clickButton('Wear this skin')
  const change = { url: skinOf('blue'), variant: 'slim' }
  assert.deepEqual(await sent('accounts:setSkin'), [[change, 'a']])
})

test('damaged files are counted and listed, and the real result of a repair is shown', async () => {
  const issue = (name: string) => ({
    name,
    file: `/games/${name}`,
    group: 'library',
    size: 1,
    reason: 'Missing.',
  })
  const issues = (prefix: string, count: number) =>
    Array.from({ length: count }, (_, index) => issue(`${prefix}${index}.jar`))
  const report = {
    version: '1.21.4',
    healthy: false,
    checked: 918,
    corrupt: { count: 4, sample: { items: issues('bad', 4), more: 0 } },
    missing: { count: 25, sample: { items: issues('gone', 20), more: 5 } },
    natives: { missing: 1, items: issues('native', 1), more: 0 },
    profile: true,
  }
  const failed = [{ file: 'a.jar', error: 'The server is down.' }]
  const done = { summary: { failed: [], fetched: 1, reused: 917 } }
  const ends: [object, object, RegExp][] = [
    [{ summary: { cancelled: true, version: '1.21.4' } }, report, /cancelled/],
    [
      { summary: { failed } },
      report,
      /Some files still need repair.*1 file couldn’t be downloaded. The server is down/,
    ],
    [done, { ...report, healthy: true }, /is repaired/],
    [done, report, /Some files still need repair.*30 files couldn’t be repaired/],
  ]
  for (const [reply, after, words] of ends) {
    await answer({ 'versions:verify': report, 'versions:install': reply })
    await open('checkFiles', INSTANCE)
    assert.deepEqual(await texts('.stat__value'), ['918', '4', '26'])
    const listed = await texts('.setting__title')
    assert.deepEqual(listed, ['bad0.jar', 'bad1.jar', 'bad2.jar', 'bad3.jar', 'gone0.jar', 'gone1.jar'])
    assert.match(String(await texts('.modal .note')), /24 files more/)
    await answer({ 'versions:verify': after })
    await page.clickButton('Repair')
    await sleep(250)
    assert.match(String(await texts('.toast__body')), words)
    await page.run(async () => (await import('#app/renderer/js/core/toast.js')).clear())
  }
  await answer({ 'versions:verify': { ...report, profile: false } })
  await open('checkFiles', INSTANCE)
  assert.match(String(await texts('.toast__body')), /isn’t installed/)
  assert.deepEqual(await texts('.modal'), [])
  const [asked] = await sent('versions:verify')
  assert.deepEqual(asked, ['own', null], 'the back end knows what the instance starts')
  assert.deepEqual((await sent('versions:install')).at(-1), [
    { instanceId: 'own', version: '1.21.4', recheck: true },
  ])
})
