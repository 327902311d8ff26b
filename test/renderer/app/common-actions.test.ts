import assert from 'node:assert/strict'
import { test } from 'node:test'
import { answer, page, sent, sleep } from './ui/dialog-page.js'

test('Java options from a file, which can start any program, are used only if the player agrees', async () => {
  const javaOptions = { 'java.customArgs': '-XX:OnError=calc' }
  await answer({ 'settings:import': { imported: 0, javaOptions, wantsMore: false } })
  for (const [choice, saved] of [
    ['Leave them out', []],
    ['Use them', [[{ java: { customArgs: '-XX:OnError=calc' } }]]],
  ] as const) {
    await page.run(async () => {
      const { importSettings } = await import('#app/renderer/js/app/common-actions.js')
      const { context } = await import('#app/renderer/js/app/ui/current.js')
      void importSettings(context())
    })
    await page.until('.modal:not([data-leaving])')
    await page.clickButton(choice)
    await sleep(250)
    assert.deepEqual(await sent('settings:patch'), saved)
  }
})
