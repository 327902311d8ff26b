/*
 * Opens the mod browser with prepared replies, loads a second batch, and installs a mod whose
 * dependency can't be had. Each reply is set before the step that asks for it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { answer, INSTANCE, page, sent, sleep, texts } from '../app/ui/dialog-page.js'

const hit = (id: string) => ({
  id,
  title: `Mod ${id}`,
  description: '',
  author: '',
  icon: null,
  downloads: 0,
  updated: 0,
  categories: [],
  installed: false,
})

test('more mods appear below the first ones, and a mod that lacks another one says so', async () => {
  const titles = () => texts('.mod-hit__title strong')
  // Two hits of a total of three leave one for “Show more”.
  await answer({ 'mods:browse': { hits: [hit('a'), hit('b')], total: 3, loader: 'fabric' } })
  await page.run(async instance => {
    const { context } = await import('#app/renderer/js/app/ui/current.js')
    const { store } = await import('#app/renderer/js/app/state.js')
    const { openModBrowser } = await import('#app/renderer/js/pages/mods/browser.js')
    const { partly } = await import('../../partly.js')
    store.patch(partly({ instances: { list: [{ ...instance, sharesWith: [] }] } }))
    void openModBrowser(partly({ ...context(), store }))
  }, INSTANCE)
  await sleep(60)
  assert.deepEqual(await titles(), ['Mod a', 'Mod b'])
  // This reply holds only the new mod, so the first two must be kept by the page.
  await answer({ 'mods:browse': { hits: [hit('c')], total: 3, loader: 'fabric' } })
  await page.clickButton('Show more')
  await sleep(60)
  assert.deepEqual(await titles(), ['Mod a', 'Mod b', 'Mod c'])
  // The offset is the number of mods already listed, 2, and not the number of a batch.
  assert.deepEqual((await sent('mods:browse')).at(-1), [{ query: '', offset: 2 }])

  const failed = [{ source: 'Rope', reason: 'No version fits.' }]
  // The mod itself is installed while its dependency failed, so the message has to name both.
  const reply = {
    installed: [{}],
    failed,
    flagged: [],
    duplicates: [],
    switchedOn: [],
    projects: ['a'],
    others: { switchedOff: [], stillOn: [] },
  }
  await answer({ 'mods:installProject': reply })
  await page.clickButton('Install Mod a')
  await sleep(60)
  assert.equal((await texts('.toast__message')).at(-1), 'Mod a also needs Rope. No version fits.')
})
