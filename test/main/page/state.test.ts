import assert from 'node:assert/strict'
import { test } from 'node:test'
import { INITIAL_STATE } from '#app/main/page/initial-state.js'
import { snapshot } from '#app/main/page/state.js'

test('a page gets its state even if all services fail', () => {
  // No service has been started here, so all of them throw.
  const { instances, settings, accounts, shell } = snapshot()
  assert.deepEqual(
    [instances, settings, accounts, shell],
    [INITIAL_STATE.instances, INITIAL_STATE.settings, INITIAL_STATE.accounts, INITIAL_STATE.shell],
  )
})
