/**
 * The assistant answers on every page, remembers the conversation, and can be asked again after a failure.
 */
import assert from 'node:assert/strict'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { MOJANG } from '#app/shared/constants.js'
import { type Launcher, startLauncher } from '../launcher.js'
import { remove } from '../remove.js'
import { playChat } from '../world/chat.js'
import { startWorld } from '../world/file-server.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-talk-'))
const world = await startWorld()
const chat = await playChat()
let launcher: Launcher

before(async () => {
  // The launcher uses this address to check whether it is online.
  world.route(MOJANG.versionManifest, () => ({ body: {} }))
  launcher = await startLauncher({
    settings: { general: { wizardCompleted: true } },
    env: { PELTO_AI_ENDPOINT: chat.endpoint },
  })
  await launcher.waitFor('!document.getElementById("boot")')
})
after(async () => {
  // The launcher stops first, so that it asks nothing more of the two servers while they close.
  await launcher.stop()
  chat.close()
  await world.close()
  remove(folder)
})

test('questions are answered in order, a failed one can be repeated, and the conversation is kept when the panel closes', async () => {
  // The tags are there on purpose. The check below looks for them as plain text, so an answer
  // inserted as HTML would fail it.
  chat.answer = 'Most often it runs short of <b>memory</b>.'
  await launcher.click('.assistant__bubble')
  await launcher.click('.assistant__starters .btn')
  await launcher.reads('.assistant__msg--assistant', 'short of <b>memory</b>.')

  // Array.from calls the function once per slot, which gives six failures. What is left of them
  // has to be cleared before the question is repeated below.
  chat.next = Array.from({ length: 6 }, () => 500)
  await launcher.type('Is 8 GB better?')
  await launcher.press('Enter')
  await launcher.waitFor(`document.querySelector('.assistant__msg--error .btn')`, 30_000)
  // This draft must survive the retry, the closing and the reopening of the panel. It is looked
  // for again at the end.
  await launcher.type('Half typed')
  // Input methods end a word like this.
  await launcher.evaluate(
    `void document.activeElement.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', isComposing: true }))`,
  )
  chat.next = []
  chat.answer = 'No, 4 GB are enough.'
  await launcher.click('.assistant__msg--error .btn')
  await launcher.reads('.assistant__msg--assistant', '4 GB are enough')
  // Two questions and two answers make four. An Enter that sent the draft, or an error left
  // standing beside its answer, would make more.
  assert.equal(await launcher.evaluate(`document.querySelectorAll('.assistant__msg').length`), 4)
  const last = chat.asked.at(-1)?.text ?? ''
  // The pattern fixes the order: the page, the first question, its answer, then the repeated
  // question. The backslashes match quotes that are escaped inside JSON.
  assert.match(last, /page \\"home\\".*stutter.*short of.*8 GB better/)

  await launcher.press('Escape')
  await launcher.waitFor(
    `getComputedStyle(document.querySelector('.assistant__panel')).visibility === 'hidden'`,
  )
  await launcher.press('Control+i')
  assert.equal(await launcher.waitFor('document.activeElement.value'), 'Half typed')
  assert.equal(await launcher.evaluate(`document.querySelectorAll('.assistant__msg').length`), 4)
})

test('long answers and a new start leave the assistant free for the next question', async () => {
  // This types into whatever has the focus, so the input has to be focused before it is called.
  const ask = async (question: string) => {
    await launcher.type(question)
    await launcher.press('Enter')
  }
  const lastAnswer = `[...document.querySelectorAll('.assistant__msg')].at(-1)?.textContent`
  await launcher.click('[aria-label="Start over"]')
  // Both tests share one launcher, and the draft of the first would otherwise stand in front of
  // the next question.
  await launcher.evaluate(`document.querySelector('.assistant__input').value = ''`)
  for (const number of ['First', 'Second', 'Third']) {
    // Twelve characters 1500 times make 18,000 per answer, so the conversation grows past 50,000.
    // Only the number in front tells one answer from the next.
    chat.answer = `${number}. ${'It depends. '.repeat(1500)}`
    await launcher.click('.assistant__input')
    await ask('What about memory?')
    await launcher.waitFor(`${lastAnswer}?.startsWith('${number}')`, 10_000)
  }
  chat.answer = 'Yes.'
  // Nothing waits for this answer, so the new start comes while the question may still be open. If
  // its answer turned up later, the count at the end would not be 2.
  await ask('Never mind this')
  await launcher.click('[aria-label="Start over"]')
  await launcher.click('.assistant__input')
  await ask('Can I ask again?')
  await launcher.waitFor(`${lastAnswer} === 'Yes.'`, 10_000)
  assert.equal(await launcher.evaluate(`document.querySelectorAll('.assistant__msg').length`), 2)
})
