/*
 * Runs shared actions in the page and plays the player's part in their dialogs. Each case first
 * sets the back end's reply with `answer`, then starts the action, clicks a button of the dialog,
 * and compares the requests sent or the texts shown.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { BulkToggleResult } from '#app/shared/records/mods.js'
import { answer, page, sent, sleep, texts } from './ui/dialog-page.js'

test('Java options from a file, which can start any program, are used only if the player agrees', async () => {
  const javaOptions = { 'java.customArgs': '-XX:OnError=calc' }
  await answer({ 'settings:import': { imported: 0, javaOptions, wantsMore: false } })
  await page.run(async () => {
    const router = await import('#app/renderer/js/app/router.js')
    const { settings } = await import('#app/renderer/js/app/state.js')
    const { partly } = await import('../../partly.js')
    // Reads the setting once, when the page is mounted. The new text at the end therefore shows
    // that the page was mounted again after the import.
    const mount = (host: HTMLElement) => {
      host.textContent = `Options: ${settings('java.customArgs')}`
      return {}
    }
    router.register(partly({ id: 'settings', mount }))
    await router.go('settings')
  })
  // Refusing comes first, while no patch has been sent, so the empty list is a real check. In the
  // second row, the outer list holds the requests and the inner one the arguments of a request;
  // the dotted key has become a nested object.
  for (const [choice, saved] of [
    ['Leave them out', []],
    ['Use them', [[{ java: { customArgs: '-XX:OnError=calc' } }]]],
  ] as const) {
    await page.run(async () => {
      const { importSettings } = await import('#app/renderer/js/app/common-actions.js')
      const { context } = await import('#app/renderer/js/app/ui/current.js')
      // Not awaited, since the action goes on only after the click below.
      void importSettings(context())
    })
    // Skips a dialog that is still fading out, such as the one from the round before.
    await page.until('.modal:not([data-leaving])')
    await page.clickButton(choice)
    await sleep(250)
    assert.deepEqual(await sent('settings:patch'), saved)
  }
  const open = '[data-page="settings"]:not([data-state="exiting"])'
  assert.deepEqual(await texts(open), ['Options: -XX:OnError=calc'], 'the open page shows what is new')
})

test('after all mods were switched, the player learns which ones weren’t, and why', async () => {
  const done: BulkToggleResult = { changed: 0, blocked: 0, blockedNames: [], failed: [] }
  // Six names, of which four are shown, so the message ends with "2 more". The first looks like
  // markup and must appear as plain text.
  const cheats = ['A <b>', 'B', 'C', 'D', 'E', 'F']
  const failed = [{ name: 'Moss', reason: 'Another program uses it.' }]
  // Title and text of a message stand together without a space, as `texts` returns them. If a mod
  // failed, that becomes the title, and the number of switched mods moves into the text.
  const cases: [boolean, BulkToggleResult, string][] = [
    [true, done, 'Nothing to switchThere’s no mod here that is off.'],
    [false, { ...done, changed: 3 }, '3 mods switched off'],
    [
      true,
      { ...done, changed: 1, blocked: 6, blockedNames: cheats },
      '1 mod switched on6 stayed off: A <b>, B, C, D and 2 more.',
    ],
    [false, { ...done, failed }, 'Couldn’t switch off 1 modAnother program uses it.'],
    [
      true,
      { ...done, changed: 2, failed },
      'Couldn’t switch on 1 mod2 mods switched on. Another program uses it.',
    ],
  ]
  for (const [enabled, reply, message] of cases) {
    await answer({ 'mods:setEnabledBulk': reply })
    await page.run(async enabled => {
      const { clear } = await import('#app/renderer/js/core/toast.js')
      const { switchAllMods } = await import('#app/renderer/js/app/common-actions.js')
      const { context } = await import('#app/renderer/js/app/ui/current.js')
      // Removes the message of the previous case, as exactly one is expected below.
      clear()
      void switchAllMods(context(), enabled)
    }, enabled)
    await page.clickButton(`Switch ${enabled ? 'on' : 'off'} all`)
    await sleep(250)
    assert.deepEqual(await texts('.toast__body'), [message])
    // Requests add up over the cases, so the last one belongs to this case.
    assert.deepEqual((await sent('mods:setEnabledBulk')).at(-1), [enabled, 'own'])
  }
})
