/*
 * Checks that the limit of 200 ms still ends a silent request while garbage is collected every 10
 * ms.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { withLimit } from '#app/main/services/accounts/requests.js'

test('a sign-in without an answer ends in time, even if memory is freed meanwhile', {
  timeout: 20_000,
}, async t => {
  // V8 adds `gc` only to contexts created after the flag is set, so it is taken from a new one.
  setFlagsFromString('--expose-gc')
  const freeing = setInterval(runInNewContext('gc'), 10)
  t.after(() => clearInterval(freeing))
  const silence = withLimit(200, new AbortController().signal, signal => {
    return new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)))
  })
  await assert.rejects(silence, /^Error: Signing in took too long/)
})
