/*
 * Follows messages from one page to the next. What was handed over but not confirmed is sent
 * again, while answers to the closed page’s requests are dropped.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { Outbox } from '#app/platform/outbox.js'

test('what a page hasn’t received when it closes goes to the next one, but for answers to its own requests', async () => {
  const outbox = new Outbox()
  const [old, next] = [{ name: 'old' }, { name: 'next' }]
  outbox.open(old)
  // This promise never settles, so the first batch leaves but is never confirmed.
  outbox.connect(old, () => new Promise(() => {}))
  outbox.push('event', 'under way')
  outbox.answer(old, 1, 'answer', 'under way, too')
  // Lets that batch leave, so that the next event has to wait behind it.
  await setImmediate()
  outbox.push('event', 'waiting')

  const received: unknown[] = []
  outbox.open(next)
  outbox.answer(old, 2, 'answer', 'late')
  outbox.connect(next, async batch =>
    received.push(...JSON.parse(batch).map((message: []) => message.at(-1))),
  )
  await setImmediate()
  assert.deepEqual(received, ['under way', 'waiting'])

  // Another page should have replaced this one, but couldn't be loaded.
  outbox.hold()
  outbox.push('event', 'held back')
  await setImmediate()
  outbox.release()
  outbox.push('event', 'later')
  await setImmediate()
  assert.deepEqual(received, ['under way', 'waiting', 'held back', 'later'])
})

test('a message that is so long that the browser would hang is refused', () => {
  assert.throws(() => new Outbox().push('event', 'x'.repeat(16_000_001)), RangeError)
})
