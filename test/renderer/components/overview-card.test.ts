/*
 * Checks how the assistant's explanations are parsed, shared between cards and shown when they
 * fail. show() adds two cards with the same key and a fake request, waits until none is loading,
 * and reports how often the request was made. The fake reads its reply from a global variable in
 * the page, so a test can change it between two attempts. Each test starts with an empty stage,
 * but answers are remembered by key, which is why the tests use different keys.
 */
import assert from 'node:assert/strict'
import { after, before, beforeEach, test } from 'node:test'
import { openPage, type TestPage } from '../browser.js'

let page: TestPage

declare global {
  /** How often the assistant was asked, and its reply: a text or, after an exclamation mark, an error. */
  var timesAsked: number
  var answerGiven: string
}

before(async () => {
  page = await openPage()
})
after(() => page.close())
beforeEach(() => page.run(() => document.getElementById('stage')?.replaceChildren()))

/** Adds a card about a subject, and returns the texts of all cards once they have loaded. */
const show = (key: string, answer: string, state = {}) =>
  page.run(
    async (key, answer, state) => {
      const { overviewCard } = await import('#app/renderer/js/components/overview-card.js')
      const { store } = await import('#app/renderer/js/app/state.js')
      store.patch(state)
      // Counting starts again with each call, so “asked” covers just the two new cards.
      globalThis.timesAsked = 0
      globalThis.answerGiven = answer
      const request = async () => {
        globalThis.timesAsked += 1
        // The reply comes a frame later, so the second card is added while the first one's
        // question is still open, and has to join it.
        await new Promise(requestAnimationFrame)
        if (globalThis.answerGiven.startsWith('!')) throw new Error(globalThis.answerGiven.slice(1))
        return globalThis.answerGiven
      }
      document.getElementById('stage')?.append(overviewCard({ key, request }), overviewCard({ key, request }))
      while (document.querySelector('.scan-ai__waiting')) await new Promise(requestAnimationFrame)
      // These are all cards on the stage, including those of earlier calls in the same test.
      const cards = [...document.querySelectorAll<HTMLElement>('.scan-ai')]
      return {
        asked: globalThis.timesAsked,
        states: cards.map(card => card.dataset.state),
        text: cards[0]?.textContent ?? '',
      }
    },
    key,
    answer,
    state,
  )

test('explanations are understood even if a model doesn’t follow the format exactly', async () => {
  // “1.5 MB” must keep its number, though “2)” is a list mark and goes. A hyphen within a line
  // isn't a bullet, and the line after NEXT is joined to it with a space. Without headings, the
  // first line is the verdict and the rest are reasons.
  const cases: [string, { verdict: string; why: string[]; next: string }][] = [
    [
      'VERDICT: It steals.\r\nWHY:\r\n- Sign-in - it reads it\n2) Sends it\n1.5 MB of junk\n**NEXT:** Delete it.\nNow.',
      {
        verdict: 'It steals.',
        why: ['Sign-in - it reads it', 'Sends it', '1.5 MB of junk'],
        next: 'Delete it. Now.',
      },
    ],
    ['Harmless.\nA map.', { verdict: 'Harmless.', why: ['A map.'], next: '' }],
    ['**verdict** Fine\nWhy • One\n* Two', { verdict: 'Fine', why: ['One', 'Two'], next: '' }],
    ['', { verdict: '', why: [], next: '' }],
  ]
  const found = await page.run(
    async texts => {
      const { parseOverview } = await import('#app/renderer/js/components/overview-card.js')
      // The results don't matter, only that they arrive. A pattern that tries every start and
      // every end would need about ten billion steps for 100,000 characters.
      for (const worst of [' ', '*', '- ', '1', 'why ']) parseOverview(worst.repeat(100_000))
      return texts.map(parseOverview)
    },
    cases.map(([text]) => text),
  )
  assert.deepEqual(
    found,
    cases.map(([, parts]) => parts),
  )
})

test('several cards about the same subject send only one question', async () => {
  const first = await show('a', 'VERDICT: <b>Bad</b>\nWHY:\n- Address - a bare one\nNEXT: Delete it.')
  assert.deepEqual([first.asked, first.states], [1, ['ready', 'ready']])
  // The markup is shown as text, and the “ - ” after the first words of a reason becomes a colon.
  assert.match(first.text, /<b>Bad<\/b>Address: a bare oneNext: Delete it\./)
  // The answer to the first question is used again, so “Other” is never requested.
  assert.equal((await show('a', 'Other')).asked, 0)
})

test('a card says if it has failed, is offline or is switched off, and can try again', async () => {
  const failed = await show('b', '!Too many questions.')
  assert.deepEqual([failed.asked, failed.states], [1, ['error', 'error']])
  assert.match(failed.text, /Too many questions\./)
  // The retry calls the same request function, which now finds a reply without the exclamation
  // mark.
  await page.run(() => {
    globalThis.answerGiven = 'Fine now'
  })
  await page.point('.scan-ai .btn', 'click')
  await page.until('.scan-ai[data-state="ready"]')

  const offline = await show('c', 'Never', { net: { online: false } })
  const off = await show('c', 'Never', { settings: { ai: { enabled: false } } })
  // Six cards are on the stage by now. The slice skips the two about “b”; then come the two added
  // offline and the two added with the assistant off. The connection is still missing for the last
  // two, so “off” takes precedence over the error.
  assert.deepEqual([offline.asked, off.asked, off.states.slice(2)], [0, 0, ['error', 'error', 'off', 'off']])
})
