/*
 * Checks how `dispatch` turns a request into a reply: who may send one, which refusal comes first,
 * and what becomes of results and thrown values. Everything runs in the process of the test,
 * without a launcher. Handlers and the error count belong to the imported module and are thus
 * shared by all tests here, so a test defines its handler right before it dispatches, and errors
 * are compared with an earlier count.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { coverage, define, dispatch } from '#app/main/ipc/registry.js'
import { JsonStore } from '#app/main/services/json-store.js'
import type { RequestEvent } from '#app/platform/types.js'
import type { IpcReply } from '#app/shared/channels.js'
import { remove } from '../../remove.js'

const page: RequestEvent = { frame: { url: 'app://launcher/index.html', parent: null }, page: null }
const stranger: RequestEvent = { frame: { url: 'https://example.org/', parent: null }, page: null }

/** Returns the reply to a request whose handler runs `work`. */
function replyTo(work: () => unknown): Promise<IpcReply> {
  // Replaces the handler of the test before. The single argument is there because a request
  // without it would be refused before `work` runs.
  define('shell:command', work)
  return dispatch('shell:command', page, ['any'])
}

test('a handler gets the arguments by name', async () => {
  define('shell:command', args => args)
  // Arguments are sent as a list and named by position: the first becomes `id`, the second
  // `payload`.
  const reply = await dispatch('shell:command', page, ['relaunch', { fast: true }])
  assert.deepEqual(reply, { ok: true, data: { id: 'relaunch', payload: { fast: true } } })
})

test('a reply is sent only once everything that the request changed is on the disk', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'pelto-registry-'))
  t.after(() => remove(folder))
  const store = new JsonStore({ file: join(folder, 'snow.json'), defaults: { depth: 0 } })
  store.load()
  // `void` hides the result of `patch`, so the handler returns nothing that could be waited for.
  // The file is read right after the reply and must already contain 3, not the default 0.
  await replyTo(() => void store.patch({ depth: 3 }))
  assert.equal(JSON.parse(readFileSync(join(folder, 'snow.json'), 'utf8')).depth, 3)
})

test('if a handler returns nothing, the reply is null', async () => {
  assert.deepEqual(await replyTo(() => undefined), { ok: true, data: null })
})

test('an untrusted sender is refused before anything else is checked', async () => {
  let ran = false
  define('shell:command', () => {
    ran = true
  })
  // These arguments are wrong as well. If they were checked first, the code would be
  // `E_VALIDATION`.
  const reply = await dispatch('shell:command', stranger, [1, 2, 3, 4])
  assert.equal(!reply.ok && reply.code, 'E_UNTRUSTED_SENDER')
  assert.equal(ran, false)
})

test('a request without a handler says so, whatever its arguments', async () => {
  // Makes sure that nothing has defined this handler, otherwise the code below would be another
  // one.
  assert(coverage().missing.includes('scan:run'))
  const reply = await dispatch('scan:run', page, [1, 2, 3])
  assert.equal(!reply.ok && reply.code, 'E_NO_HANDLER')
})

test("a failing handler counts as an error of the launcher, but wrong arguments don't", async () => {
  const before = coverage().stats.errors
  define('shell:command', () => {
    throw new Error('The folder is gone.')
  })
  // The required `id` is missing, so the handler, which would throw, isn't even called.
  const refused = await dispatch('shell:command', page, [])
  assert.equal(!refused.ok && refused.code, 'E_VALIDATION')
  assert.equal(coverage().stats.errors, before)
  const failed = await dispatch('shell:command', page, ['any'])
  assert.deepEqual(failed, { ok: false, code: 'E_INTERNAL', message: 'The folder is gone.' })
  assert.equal(coverage().stats.errors, before + 1)
})

const FULL = 'The disk is full. Free some space and try again.'
/**
 * Each row has a name, the thrown value, and the code and message that the page gets. Code 0 must
 * survive although it is falsy. `ENOSPC` keeps its code but gets a readable message. The reason of
 * an aborted signal has the number 20 as its own `code`, which is replaced by `E_CANCELLED`.
 */
const thrown: [string, unknown, string | number, string][] = [
  ['an error with a code', Object.assign(new Error('No.'), { code: 'E_AUTH' }), 'E_AUTH', 'No.'],
  ['an error whose code is 0', Object.assign(new Error('No.'), { code: 0 }), 0, 'No.'],
  ['a full disk', Object.assign(new Error('ENOSPC'), { code: 'ENOSPC' }), 'ENOSPC', FULL],
  ['a text', 'Out of snow.', 'E_INTERNAL', 'Out of snow.'],
  ['nothing', undefined, 'E_INTERNAL', 'Something went wrong.'],
  ["the system's own cancellation", AbortSignal.abort().reason, 'E_CANCELLED', 'This operation was aborted'],
]

for (const [name, value, code, message] of thrown) {
  test(`the page learns what went wrong from ${name}`, async () => {
    // `Promise.reject` passes on any value unchanged, even `undefined`.
    const reply = await replyTo(() => Promise.reject(value))
    assert.deepEqual(reply, { ok: false, code, message })
  })
}

test("anything that can't be sent to the page is left out of the reply", async () => {
  const shared = { deep: 1 }
  // Functions can't be cloned. As a member, one disappears; in a list, it becomes null, so that 3
  // keeps its index 2. In such a cleaned copy, an object that occurs a second time is left out
  // too, hence there is no `second`.
  const reply = await replyTo(() => ({
    name: 'a',
    close: () => {},
    list: [1, () => {}, 3],
    at: new Date(5),
    first: shared,
    second: shared,
  }))
  assert.deepEqual(reply, {
    ok: true,
    data: { name: 'a', list: [1, null, 3], at: new Date(5), first: { deep: 1 } },
  })
})

test("a reply that can be sent isn't changed, not even its shared parts", async () => {
  const shared = { deep: 1 }
  const result = { first: shared, second: shared, bytes: new Uint8Array([1]) }
  const reply = await replyTo(() => result)
  // Strict `equal` compares identity: the handler's own object is in the reply, not a copy.
  assert.equal(reply.ok && reply.data, result)
})

test('defining a handler for an unknown request throws', () => {
  // The types don't accept an unknown name. The wider type and `Reflect.apply` leave the check to
  // the run time.
  const name: string = 'files:delete'
  assert.throws(() => Reflect.apply(define, null, [name, () => null]), /"files:delete"/)
})
