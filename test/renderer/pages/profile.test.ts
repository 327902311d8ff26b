/*
 * Checks in a real browser page how a player's skin is turned into a figure, and how the account
 * card uses that drawing. The tests paint their own skins on a canvas, pass them on as data URLs
 * and read single pixels back. Drawing finishes some time after the call, so each test waits frame
 * by frame for an opaque pixel before it compares anything. The code inside page.run runs in the
 * page, which is why it imports its modules there and gets its values as arguments.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { openPage, type TestPage } from '../browser.js'

/**
 * One page serves all tests; it is set before the first and closed after the last.
 */
let page: TestPage

before(async () => {
  page = await openPage()
})
after(() => page.close())

/**
 * Draws a skin in which each pixel's colour gives its position: red for the column and green for the row
 * (times 3). Returns the pixel of the skin at each requested place of the figure; null if there is none.
 */
const figure = (size: [width: number, height: number], places: [x: number, y: number][]) =>
  page.run(
    async ([width, height], places) => {
      const { drawSkin } = await import('#app/renderer/js/pages/profile/skin.js')
      const skin = Object.assign(document.createElement('canvas'), { width, height })
      const paint = skin.getContext('2d')
      if (!paint) throw new Error('This browser draws nothing.')
      for (let x = 0; x < width; x += 1) {
        for (let y = 0; y < height; y += 1) {
          // This part of the outer layer is empty.
          if (x >= 44 && x < 48 && y < 16) continue
          // Column 63 gives 189, so every position of a 64-pixel skin fits into a colour value,
          // and dividing by 3 gives it back exactly.
          paint.fillStyle = `rgb(${x * 3} ${y * 3} 200)`
          paint.fillRect(x, y, 1, 1)
        }
      }
      const canvas = document.createElement('canvas')
      drawSkin(canvas, skin.toDataURL(), { scale: 2 })
      // Places are counted in skin pixels, and each covers 2 by 2 canvas pixels. The factor has to
      // match the scale given to drawSkin; the 1 picks a pixel inside that block.
      const pixel = (x: number, y: number) =>
        canvas.getContext('2d')?.getImageData(x * 2 + 1, y * 2 + 1, 1, 1).data
      // The skin is loaded from its URL asynchronously. This place lies below the head and between
      // the sleeves, where all three skin sizes used here leave something to see.
      while (!pixel(5, 9)?.[3]) await new Promise(requestAnimationFrame)
      const found = places.map(([x, y]) => {
        // Blue is skipped because it carries no position. A transparent pixel has an alpha of 0
        // and becomes null; without that check it would pass for column 0, row 0.
        const [red = 0, green = 0, , alpha] = pixel(x, y) ?? []
        return alpha ? [red / 3, green / 3] : null
      })
      return { size: [canvas.width, canvas.height], found }
    },
    size,
    places,
  )

test('a skin is drawn with its outer layer, and an old one with its right side mirrored', async () => {
  const places: [number, number][] = [
    [4, 0], // hat
    [8, 0], // head, where the hat has a hole
    [0, 8], // right sleeve
    [12, 8], // left sleeve
    [8, 20], // left trouser leg
    [0, 0], // beside the head
  ]
  const full = await figure([64, 64], places)
  // The figure is 16 by 32 skin pixels, doubled by the scale of 2.
  assert.deepEqual(full.size, [32, 64])
  // The second place falls into the hole of the hat, so the head at column 12 shows through
  // instead of column 44 of the outer layer.
  assert.deepEqual(full.found, [[40, 8], [12, 8], [44, 36], [52, 52], [4, 52], null])
  const old = await figure([64, 32], places)
  // With only 32 rows there are no separate left limbs, so the right ones are mirrored: the left
  // edge of the left sleeve shows 47, the last of columns 44 to 47, and that of the left leg shows
  // 7, the last of 4 to 7.
  assert.deepEqual(old.found, [[8, 8], [12, 8], [44, 20], [47, 20], [7, 20], null])
  const narrow = await figure([32, 64], places)
  // Whatever lies beyond column 31 is absent: the hat gives way to the head, both sleeves stay
  // empty, and the left trouser leg at column 4 remains.
  assert.deepEqual(narrow.found, [[8, 8], [12, 8], null, null, [4, 52], null])
})

test('an unreadable skin is replaced by a plain figure, and without a skin nothing is drawn', async () => {
  const colours = await page.run(async () => {
    const { drawSkin } = await import('#app/renderer/js/pages/profile/skin.js')
    const middle = (canvas: HTMLCanvasElement) =>
      canvas.getContext('2d')?.getImageData(canvas.width / 2, canvas.height / 2, 1, 1).data[3]
    const [broken, empty] = [document.createElement('canvas'), document.createElement('canvas')]
    drawSkin(broken, 'data:image/png;base64,AAAA')
    drawSkin(empty, '')
    // Only the broken skin is waited for, because the other canvas is expected to stay transparent
    // and would never end the loop.
    while (!middle(broken)) await new Promise(requestAnimationFrame)
    return [middle(broken), middle(empty), empty.width, empty.height]
  })
  // The second canvas has no pixel in its middle but still gets its size: 16 by 32 at the default
  // scale of 4.
  assert.deepEqual(colours, [255, 0, 64, 128])
})

test('the card of an account shows the skin of that account, and draws it anew only if it differs', async () => {
  const seen = await page.run(async () => {
    const { accountCard } = await import('#app/renderer/js/pages/profile/account-card.js')
    const { patch } = await import('#app/renderer/js/app/state.js')
    const { partly } = await import('../../partly.js')
    const skinOf = (colour: string) => {
      const skin = Object.assign(document.createElement('canvas'), { width: 64, height: 64 })
      const paint = skin.getContext('2d')
      if (paint) paint.fillStyle = colour
      paint?.fillRect(0, 0, 64, 64)
      return skin.toDataURL()
    }
    const { node, render } = accountCard(partly({}))
    const colourFor = async (name: string, colour: string) => {
      const active = { name, skins: [], activeSkin: { variant: 'SLIM', url: skinOf(colour) } }
      patch(partly({ accounts: { active } }))
      render()
      const canvas = node.querySelector('canvas')
      const middle = () => canvas?.getContext('2d')?.getImageData(32, 64, 1, 1).data ?? []
      // The first opaque pixel ends the wait. A canvas that still held the previous skin after
      // render would be read at once, and its old colour would fail the comparison.
      while (!middle()[3]) await new Promise(requestAnimationFrame)
      return { canvas, words: `${canvas?.ariaLabel}: ${[...middle()].join()}` }
    }
    const red = await colourFor('Aino', '#f00')
    const blue = await colourFor('Veikko', '#00f')
    const same = await colourFor('Veikko', '#00f')
    // The canvases are compared here, in the page they belong to: an unchanged skin has to keep
    // its element.
    return [red.words, blue.words, same.canvas === blue.canvas]
  })
  assert.deepEqual(seen, ['Skin of Aino: 255,0,0,255', 'Skin of Veikko: 0,0,255,255', true])
})
