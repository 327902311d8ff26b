/*
 * Walks through the first-run setup in a page with prepared answers and checks the step shown, the
 * requests sent and how the setup ended. Answers have to be in place before the action that asks
 * for them. A text as an answer acts as a refusal, and channels listed in the second argument are
 * held until release() is called with their number, which lets a test act while a request is open.
 * Each test closes the setup again at its end, by skipping or finishing it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ClientState } from '#app/renderer/js/app/state.js'
import type { StorePatch } from '#app/renderer/js/core/store.js'
import { type Partly, partly } from '../../partly.js'
import { answer, INSTANCE, page, release, sent, texts, type } from '../app/ui/dialog-page.js'

/**
 * The snapshot stands first although the newest release is 26.2, so simply picking the first entry
 * would be noticed.
 */
const VERSIONS = {
  versions: ['26.3-snapshot-1', '26.2', '1.21.4'].map(id => ({
    id,
    type: /snap/.test(id) ? 'snapshot' : 'release',
  })),
  latest: { release: '26.2' },
}

/** Opens the setup. `ends` records how it was closed. */
const begin = (state: Partly<StorePatch<ClientState>> = {}) =>
  page.run(async state => {
    const { store } = await import('#app/renderer/js/app/state.js')
    const { open } = await import('#app/renderer/js/components/wizard/index.js')
    const accounts = { accounts: [], active: null }
    // The test's own state is spread last, so its accounts or instances replace these defaults as
    // a whole.
    store.patch({ shell: { firstRun: true }, accounts, settings: { minecraft: { version: '' } }, ...state })
    const ends: unknown[] = []
    Object.assign(globalThis, { ends })
    // The promise settles only when the setup is closed. Waiting for it here would block the test
    // before it could press anything, so the outcome is collected in the list.
    void open().then(({ completed }) => ends.push(completed))
  }, partly<StorePatch<ClientState>>(state))

const ends = () => page.run(() => Reflect.get(globalThis, 'ends'))

test('after a refused session the player stays on the step, and skipping meanwhile closes the setup once', async () => {
  await answer({ 'accounts:addSession': 'This session ran out.' }, ['accounts:addSession'])
  await begin()
  await page.clickButton('Continue')
  await type('.session .input', 'a-token')
  await page.clickButton('Continue')
  await release(0)
  assert.match(String(await texts('.wizard__head')), /Step 2 of 6/)
  assert.match(String(await texts('.session .notice')), /ran out/)

  await answer({ 'accounts:addSession': { account: { id: 'b', name: 'Alex' } } }, ['accounts:addSession'])
  await page.clickButton('Continue')
  await page.clickButton('Skip setup')
  // The setup is closed already when this second held request is answered. The account still
  // becomes the active one, but the end of the setup must not be recorded a second time.
  await release(1)
  assert.deepEqual(await ends(), [false])
  assert.equal((await sent('app:completeWizard')).length, 1)
  assert.deepEqual(await sent('accounts:setActive'), [['b']], 'the newest account plays')
  assert.deepEqual(await texts('.wizard'), [])
})

test('a second Microsoft window replaces the first', async () => {
  await begin()
  await page.clickButton('Continue')
  for (const flowId of ['first', 'second']) {
    await answer({ 'accounts:beginLogin': { flowId, mode: 'window', configured: true } })
    await page.clickButton('Sign in with Microsoft')
    await page.until('.signin__flow')
    await page.drawn()
  }
  // Only the flow that was replaced is cancelled; the second is still waiting at this point.
  assert.deepEqual(await sent('accounts:cancelLogin'), [['first']])
  await page.clickButton('Skip setup')
})

test('only an instance without a version gets the newest one, and a refused version isn’t kept', async () => {
  await answer({ 'versions:manifest': VERSIONS })
  const accounts = { accounts: [{ id: 'a', name: 'Alex' }] }
  await begin({ accounts })
  await page.until('.version-row[aria-pressed="true"]')
  assert.deepEqual(await texts('.version-row[aria-pressed="true"] > :first-child'), ['1.21.4'])
  assert.deepEqual(await sent('versions:pick'), [], 'an instance keeps the version that it has')
  await page.clickButton('Skip setup')

  await begin({ accounts, instances: { list: [{ ...INSTANCE, version: '' }] } })
  assert.match(
    String(await texts('.wizard__head')),
    /Step 3 of 6/,
    'a player who is signed in continues with the next step',
  )
  await page.until('.version-row[aria-pressed="true"]')
  // The instance has no version, so the newest release is picked without a click, not the snapshot
  // above it.
  assert.deepEqual(await sent('versions:pick'), [['26.2', null]])

  await answer({ 'versions:pick': 'The game is running.' })
  await page.clickButton('1.21.4')
  await page.until('.statusline__item--bad')
  assert.deepEqual(await texts('.version-row[aria-pressed="true"] > :first-child'), ['26.2'])
  // Three presses lead from step 3 to step 6, the last one.
  for (let step = 3; step < 6; step += 1) await page.clickButton('Continue')
  assert.equal((await texts('.wizard .kv dd'))[0], '26.2')
  await page.clickButton('Start playing')
  assert.deepEqual(await ends(), [true])
})

test('an instance that has worlds already only gets another version when the player goes on', async () => {
  await answer({ 'versions:manifest': VERSIONS })
  await begin({ accounts: { accounts: [{ id: 'a', name: 'Alex' }] } })
  assert.doesNotMatch(String(await texts('.wizard__head')), /newest/)
  await page.clickButton('26.2')
  assert.match(String(await texts('.wizard .statusline')), /changes 1\.21\.4 to 26\.2/)
  await page.clickButton('Skip setup')
  assert.deepEqual(await sent('versions:pick'), [], 'a look at the list costs no world')

  await begin({ accounts: { accounts: [{ id: 'a', name: 'Alex' }] } })
  await page.clickButton('26.2')
  await page.clickButton('Continue')
  // Pressing Continue is what sends the pick; the click before it only selected the row.
  assert.deepEqual(await sent('versions:pick'), [['26.2', null]])
  assert.match(String(await texts('.wizard__head')), /Step 4 of 6/)
  await page.clickButton('Skip setup')
})

test('worlds whose version was lost aren’t converted to the newest one', async () => {
  // The first two answers report worlds, in the instance's own folder or in one elsewhere. The
  // last two leave their number unknown, as a folder wasn't read or the request failed, and then
  // the setup has to assume that there may be some.
  const cases: [files: unknown, reason: RegExp][] = [
    [{ worlds: 1 }, /there are worlds already/],
    [{ worlds: 0, elsewhere: { folder: '/shared/game', worlds: 1 } }, /there are worlds already/],
    [{ worlds: 0, unread: '/stick/game' }, /there may be worlds/],
    ['The folder can’t be reached.', /there may be worlds/],
  ]
  for (const [files, reason] of cases) {
    await answer({ 'versions:manifest': VERSIONS, 'instances:files': files })
    await begin({
      accounts: { accounts: [{ id: 'a', name: 'Alex' }] },
      instances: { list: [{ ...INSTANCE, version: '' }] },
    })
    await page.until('.wizard .statusline__item--warn')
    assert.match(String(await texts('.wizard .statusline__item--warn')), reason)
    assert.deepEqual(await sent('versions:pick'), [])
    await page.clickButton('Skip setup')
  }
})

test('a version chosen while the launcher still looks for worlds needs no warning', async () => {
  await answer({ 'versions:manifest': VERSIONS, 'instances:files': { worlds: 1 } }, ['instances:files'])
  await begin({
    accounts: { accounts: [{ id: 'a', name: 'Alex' }] },
    instances: { list: [{ ...INSTANCE, version: '' }] },
  })
  await page.clickButton('1.21.4')
  // The answer about the worlds comes after the player's choice, so it must neither bring the
  // warning nor start another pick.
  await release(0)
  assert.deepEqual(await sent('versions:pick'), [['1.21.4', null]])
  assert.match(String(await texts('.wizard .statusline__item--ok')), /1\.21\.4/)
  await page.clickButton('Skip setup')
})
