/*
 * Opens one browser page for the file and lets loaded() judge three image sources there, where
 * Image exists.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { openPage } from '../browser.js'

const page = await openPage()
after(() => page.close())

test('a picture from outside is drawn only if it doesn’t fill the memory', async () => {
  const answers = await page.run(async () => {
    const { loaded } = await import('#app/renderer/js/core/picture.js')
    const isDrawn = async (source: string) => {
      const picture = new Image()
      picture.src = source
      return loaded(picture).then(
        () => true,
        () => false,
      )
    }
    const svg = (width: number) =>
      `data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="64"/>`
    // The two SVGs differ only in width, so size alone decides between them. The third can't be
    // decoded, and isDrawn turns its rejection into false.
    return Promise.all([svg(64), svg(23_000), 'data:image/png,no picture'].map(isDrawn))
  })
  assert.deepEqual(answers, [true, false, false])
})
