/*
 * Checks two things that have to agree: the version in the code with the package's, and the form
 * of a client id with the set of sign-in endpoints.
 */
import assert from 'node:assert/strict'
import { readFile } from 'node:fs/promises'
import { test } from 'node:test'
import { APP, MS_OAUTH, msEndpoints } from '#app/shared/constants.js'

test('the launcher’s version is the one in its package', async () => {
  const manifest: { version?: unknown } = JSON.parse(
    await readFile(new URL('../../../package.json', import.meta.url), 'utf8'),
  )
  assert.equal(manifest.version, APP.version)
})

test('a client id that looks like a GUID uses Entra, and every other one the live endpoints', () => {
  // Only the beginning counts: eight hexadecimal digits, a hyphen, four more and a hyphen.
  // `1234567-` is one digit short, and `g` isn't a hexadecimal digit.
  const cases: [id: unknown, set: unknown][] = [
    ['12345678-90ab-anything', MS_OAUTH.entra],
    ['ABCDEF01-2345-', MS_OAUTH.entra],
    [MS_OAUTH.clientId, MS_OAUTH.entra],
    ['0000000012345678', MS_OAUTH.live],
    ['1234567-90ab-cdef', MS_OAUTH.live],
    ['1234567g-90ab-cdef', MS_OAUTH.live],
    ['', MS_OAUTH.live],
    [undefined, MS_OAUTH.live],
  ]
  for (const [id, set] of cases) assert.equal(msEndpoints(id), set, String(id))
})
