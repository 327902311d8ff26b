/*
 * Puts a world into a folder named like the rest of a deletion, beside an empty list of instances,
 * and then starts the service. The world must be back under the plain id, the instance listed with
 * a name made from that id, and the id noted as half deleted.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { halfDeleted } from '#app/main/services/instance-removal.js'
import * as instances from '#app/main/services/instances.js'
import { paths } from '#app/main/services/paths.js'
import * as settings from '#app/main/services/settings.js'
import { removeOnceClosed } from '../../remove.js'

const root = mkdtempSync(join(tmpdir(), 'pelto-removal-'))
after(async () => {
  settings.get().flush()
  instances.flush()
  await removeOnceClosed(root)
})

test('what a failed deletion has left isn’t deleted if the list of instances is damaged', () => {
  settings.init(root)
  const rest = paths.instance('castle.removed-1798700000000')
  mkdirSync(join(rest, 'game', 'saves', 'Home'), { recursive: true })
  writeFileSync(join(rest, 'game', 'saves', 'Home', 'level.dat'), '')
  // Empty text isn't valid JSON, so nothing here tells whether castle was still wanted. Its rest
  // must then be kept.
  writeFileSync(paths.files.instances, '')
  instances.init()
  assert.ok(existsSync(join(paths.instanceGame('castle'), 'saves', 'Home', 'level.dat')))
  assert.equal(instances.get('castle')?.name, 'Castle')
  assert.deepEqual(halfDeleted, ['castle'], 'the player is told')
})
