/*
 * Opens the version picker with three answers about an instance's files and counts the visible
 * notes: one if there are worlds in the instance or elsewhere, otherwise none.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { answer, INSTANCE, open, page, sleep, texts } from './dialog-page.js'

test('whoever brings worlds to a new instance also reads that there is no way back to an older version', async () => {
  const instance = { ...INSTANCE, lastPlayed: 0 }
  const elsewhere = { folder: '/games', worlds: 1 }
  for (const [files, isWarned] of [
    [{ worlds: 0, elsewhere: null }, false],
    [{ worlds: 2, elsewhere: null }, true],
    [{ worlds: 0, elsewhere }, true],
  ] as const) {
    await answer({ 'instances:files': files })
    await open('versionPicker', { instance })
    await sleep(60)
    // The selector skips hidden notes, so one that is present but not shown counts as none.
    assert.equal((await texts('.modal .note:not([hidden])')).length, isWarned ? 1 : 0)
    await page.press('Escape')
    await sleep(600)
  }
})
