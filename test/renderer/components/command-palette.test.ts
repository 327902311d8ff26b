/*
 * Drives the command palette of a running launcher by keyboard and mouse, and checks what it
 * lists, runs and closes. The constants are source texts of expressions that are evaluated inside
 * the launcher, so each use reads the page afresh and waitFor() can repeat them. All tests share
 * one launcher, and each test that opens the palette ends with it closed, so that the next
 * Control+k opens it again.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { type Launcher, startLauncher } from '../../launcher.js'

/**
 * The name is taken from the second child of a row. The rows are in the order of their rank, so
 * index 0 is the best match.
 */
const ROWS = `[...document.querySelectorAll('.palette__item')].map(row => row.firstElementChild.nextElementSibling.innerText)`
const OPEN = `${ROWS}.length > 0`
/**
 * A page that is still arriving or already leaving doesn't count, so a wait for this can't end in
 * the middle of a change of pages.
 */
const PAGE = 'document.querySelector(".page[data-settled]:not([data-state=exiting])")?.dataset.page'

let launcher: Launcher
before(async () => {
  launcher = await startLauncher({ settings: { general: { wizardCompleted: true } } })
  await launcher.waitFor(`${PAGE} === 'home'`)
})
after(() => launcher.stop())

test('a few letters find a command, and Enter runs it', async () => {
  await launcher.press('Control+k')
  await launcher.waitFor(OPEN)
  await launcher.type('read log crash')
  await launcher.waitFor(`${ROWS}[0] === 'Find out why the game crashed'`)
  // Its letters are in many names, but only one command is about it.
  await launcher.press('Control+a')
  await launcher.type('sound')
  await launcher.waitFor(`${ROWS}.slice(0, 2).includes('Notifications settings')`)
  // Selects the old query, so that the next text replaces it and isn't added to it.
  await launcher.press('Control+a')
  await launcher.type('instances')
  await launcher.waitFor(`${ROWS}[0] === 'Instances'`)
  await launcher.press('Enter')
  await launcher.waitFor(`${PAGE} === 'instances' && !document.querySelector('.palette')`)
})

test('Up goes from the first row to the last visible one, and Escape closes only the palette', async () => {
  await launcher.press('Control+k')
  await launcher.waitFor(OPEN)
  await launcher.press('ArrowUp')
  // Elements can't be handed over to the test, so they are compared in the page and only the
  // result comes back.
  assert.equal(
    await launcher.evaluate(`document.querySelector('.palette__item[data-active=true]') ===
      [...document.querySelectorAll('.palette__item')].at(-1)`),
    true,
  )
  await launcher.press('Escape')
  await launcher.waitFor(`document.getElementById('paletteLayer').hidden`)
})

test('Escape closes the palette before the form below it, wherever the player has clicked', async () => {
  await launcher.press('Control+k')
  await launcher.waitFor(OPEN)
  await launcher.type('add server')
  await launcher.press('Enter')
  // The form has to have the focus before the address is typed, or the letters could go elsewhere.
  await launcher.waitFor(`document.activeElement.closest('.modal')`)
  await launcher.type('play.example.com')
  await launcher.press('Control+k')
  await launcher.waitFor(OPEN)
  // This takes the focus out of the search field, and Escape still has to reach the palette first.
  await launcher.click('.palette__foot')
  await launcher.press('Escape')
  await launcher.waitFor(`!document.querySelector('.palette')`)
  // A form that is closing doesn't match, so the value also proves that the first Escape left the
  // form open.
  const typed = `document.querySelector('.modal:not([data-leaving]) .input')?.value`
  assert.equal(await launcher.evaluate(typed), 'play.example.com')
  await launcher.press('Escape')
  await launcher.waitFor(`!document.querySelector('.modal')`)
})

test('a switch says what it will do, and does it', async () => {
  // The order matters: the launcher starts with parallax on, and the second round finds it off
  // because of the first.
  for (const [label, value] of [
    ['Switch off parallax', 0],
    ['Switch on parallax', 0.45],
  ] as const) {
    await launcher.press('Control+k')
    await launcher.waitFor(OPEN)
    await launcher.type('parallax')
    await launcher.waitFor(`${ROWS}[0] === '${label}'`)
    await launcher.press('Enter')
    await launcher.waitFor('!document.querySelector(".palette")')
    const { settings } = await launcher.ask('settings:getAll')
    assert.equal(settings.appearance.parallax, value)
  }
})

test('letters that are adjacent or at the beginning of words count most', async () => {
  const scores = await launcher.evaluate(`import('/page.js').then(({ palette }) =>
    [['open settings', 'set'], ['open settings', 'open'], ['logs', 'x']].map(([text, query]) => palette.score(text, [...query])))`)
  // Four adjacent letters at the start of the text beat three at the start of its second word.
  // There is no x in “logs”, which gives -1.
  assert.deepEqual(scores, [11.175, 27.175, -1])
})
