import assert from 'node:assert/strict'
import { test } from 'node:test'
import { snapshot } from '#app/main/page/state.js'
import { INITIAL_STATE } from '#app/shared/initial-state.js'

test('services that fail, even all at once, keep no page from its state', () => {
  // Nothing has been started here, so whoever is asked throws.
  const { instances, settings, accounts, shell } = snapshot()
  assert.deepEqual(
    [instances, settings, accounts, shell],
    [INITIAL_STATE.instances, INITIAL_STATE.settings, INITIAL_STATE.accounts, INITIAL_STATE.shell],
  )
})
