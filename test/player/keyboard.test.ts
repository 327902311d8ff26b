/**
 * From the first start to a running game, and a mod off and on, with the keyboard alone. Nothing is found by its looks:
 * only by the names and messages that a screen reader gets.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { type Launcher, startLauncher } from '../launcher.js'
import { remove } from '../remove.js'
import { until } from '../until.js'
import { startWorld } from '../world/file-server.js'
import { jar } from '../world/jar.js'
import { playWholeGame } from '../world/whole-game.js'

/** More than there are controls on any page. */
const MOST_TABS = 120

/** Notes every text that appears in a part of the page that is read out by itself. */
const LISTEN = `{
  globalThis.heard = ''
  const LIVE = '[role="status"], [role="alert"], [aria-live="polite"]'
  new MutationObserver(changes => {
    for (const { target } of changes) {
      const part = (target instanceof Element ? target : target.parentElement)?.closest(LIVE)
      if (part?.checkVisibility()) heard += part.textContent + '\\n'
    }
  }).observe(document.body, { subtree: true, childList: true, characterData: true })
}`

const folder = mkdtempSync(join(tmpdir(), 'pelto-keyboard-'))
const world = await startWorld()
let launcher: Launcher

before(async () => {
  playWholeGame(world)
  launcher = await startLauncher({ settings: { general: { wizardCompleted: false } } })
  await launcher.evaluate(LISTEN)
})
after(async () => {
  await launcher.stop()
  await world.close()
  remove(folder)
})

/** What a screen reader says of the control with the focus, such as “Kite switch true”. */
const focused = () =>
  launcher.run(async ({ windows }) => {
    const inspector = windows.all()[0]?.page.inspect()
    await inspector?.attach()
    const { result } = Object(
      await inspector?.send('Runtime.evaluate', { expression: 'document.activeElement' }),
    )
    const { objectId } = Object(result)
    const reply = await inspector?.send('Accessibility.getPartialAXTree', { objectId, fetchRelatives: false })
    await inspector?.detach()
    const { name, role, properties = [] } = Object(Object(reply).nodes[0])
    const checked = properties.find((property: { name: string }) => property.name === 'checked')
    return [name?.value, role?.value, checked?.value.value].filter(Boolean).join(' ')
  })

/** Presses Tab until this control has the focus. */
async function tabTo(control: string): Promise<void> {
  const passed: string[] = []
  for (let now = await focused(); now !== control; now = await focused()) {
    assert(passed.length < MOST_TABS, `Tab never came to “${control}”, only to ${passed.join(', ')}`)
    passed.push(now)
    await launcher.press('Tab')
  }
}

const focusIsOn = (control: string) =>
  until(async () => (await focused()) === control).catch(async () =>
    assert.fail(`The focus is on “${await focused()}”, not on “${control}”`),
  )

/** Waits for a message, and forgets the earlier ones. */
async function hears(text: string): Promise<void> {
  await launcher.waitFor(`heard.includes(${JSON.stringify(text)}) && !(heard = '')`)
}

test('a new player gets to a running game without a mouse, and hears what happens', async () => {
  await focusIsOn('Continue button')
  // Tab mustn't reach the page behind the first steps.
  assert.equal(await launcher.evaluate(`document.getElementById('shell').inert`), true)
  await launcher.press('Enter')
  await hears('Servers know you by your account')
  await focusIsOn('Sign in with Microsoft button')
  for (const news of ['Choose a game version', 'How much memory?', 'Choose your look', '26.2']) {
    await tabTo('Continue button')
    await launcher.press('Enter')
    await hears(news)
    if (news.includes('version')) await launcher.waitFor(`document.querySelector('.version-row')`)
  }
  await tabTo('Start playing button')
  await launcher.press('Enter')
  await focusIsOn('Play the demo of Pelto SMP button')
  await launcher.press('Enter')
  await focusIsOn('Sign in button')
  await tabTo('Play the demo button')
  await launcher.press('Enter')
  await hears('Getting the game ready')
  await hears('The game is running')
  await focusIsOn('Stop the game button')

  await launcher.press('Enter')
  await focusIsOn('Keep playing button')
  await tabTo('Stop the game button')
  await launcher.press('Enter')
  await hears('The game has ended')
  await focusIsOn('Play the demo of Pelto SMP button')
})

test('a mod is switched off and on and removed without a mouse', async () => {
  const kite = join(folder, 'kite.jar')
  writeFileSync(kite, jar({ 'fabric.mod.json': JSON.stringify({ id: 'kite', name: 'Kite', version: '1' }) }))
  await launcher.ask('mods:install', { paths: [kite] })
  await launcher.press('Control+3')
  await focusIsOn('Mods region')
  await launcher.waitFor(`document.querySelector('.mod-card')`)
  await tabTo('Kite switch true')
  await launcher.press(' ')
  await hears('Switched off')
  await focusIsOn('Kite switch false')
  await tabTo('Off button')
  await launcher.press('Enter')
  await tabTo('Kite switch false')
  await launcher.press(' ')
  await hears('Switched on')
  // It is no longer among the mods that are listed.
  await focusIsOn('Show all mods button')
  await launcher.press('Enter')

  await tabTo('More for Kite button')
  await launcher.press('Enter')
  await focusIsOn('Switch off menuitem')
  await launcher.press('ArrowUp')
  assert.equal(await focused(), 'Remove… menuitem')
  await launcher.press('Enter')
  await focusIsOn('Keep it button')
  await tabTo('Remove button')
  await launcher.press('Enter')
  await hears('Mod removed')
  assert.notEqual(await launcher.evaluate('document.activeElement.tagName'), 'BODY')
})
