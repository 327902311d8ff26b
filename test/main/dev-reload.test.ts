/*
 * Runs a real watcher on a temporary folder, writes files into it and counts the callbacks that
 * follow. Both tests share the folder, which is removed after them.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { watchTree } from '#app/main/dev-reload.js'
import { remove } from '../remove.js'
import { until } from '../until.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-watch-'))
after(() => remove(folder))

test('several changes at once cause a single reaction, and temporary files cause none', async () => {
  mkdirSync(join(folder, 'pages'))
  const changes: (string | undefined)[] = []
  watchTree(folder, file => changes.push(file), 'page')
  // Subfolders are watched only a moment later.
  await sleep(300)
  for (const name of ['a.js.swp', 'launcher.log', 'b.tmp']) writeFileSync(join(folder, name), 'x')
  // A callback that must not come can't be awaited, so this gives a wrong one half a second to
  // arrive.
  await sleep(500)
  assert.deepEqual(changes, [])
  for (const name of ['one.js', 'two.js', 'pages/three.js']) writeFileSync(join(folder, name), 'x')
  await until(() => changes.length > 0)
  // `until` returns at the first callback. A second one for the same burst gets this pause to show
  // up.
  await sleep(400)
  assert.equal(changes.length, 1)
})

test("a folder that can't be watched is skipped", () => {
  assert.doesNotThrow(() => watchTree(join(folder, 'missing'), () => {}, 'page'))
})
