/*
 * Checks that version ids become names for players, and that file names lose the characters that
 * turn the reading direction.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { withoutTurns } from '#app/shared/reading-direction.js'
import { gameOf, versionName } from '#app/shared/version-name.js'

test('versions and files have names that a player understands', () => {
  // In a Fabric id, 0.19.1 is the loader's version; the game's is all that follows, including
  // `-pre1`.
  const versions = ['1.21', 'fabric-loader-0.19.1-1.21', 'fabric-loader-0.19.1-1.21-pre1', '24w14a'].map(
    id => [gameOf(id), versionName(id)],
  )
  assert.deepEqual(versions, [
    ['1.21', '1.21'],
    ['1.21', '1.21 with Fabric'],
    ['1.21-pre1', '1.21-pre1 with Fabric'],
    ['24w14a', '24w14a'],
  ])
  // Without this, they would look like `harmless.txt` and `harmless.png`.
  assert.deepEqual(['harmless\u202etxt.jar', 'harmless\u2067gnp.jar'].map(withoutTurns), [
    'harmlesstxt.jar',
    'harmlessgnp.jar',
  ])
})
