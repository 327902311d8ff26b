import assert from 'node:assert/strict'
import { test } from 'node:test'
import { install } from '#app/main/services/minecraft/install/installer.js'
import { isInstalled } from '#app/main/services/minecraft/install/verifier.js'
import { startGameWorld } from '../game-world.js'

const { world, restart } = await startGameWorld()

test('a game is installed completely over a connection that is slow, breaks repeatedly and hangs', async () => {
  const { id } = restart({ versions: ['26.2'], assets: 300 })
  const line = await world.addLine()
  line.delayMs = 20
  line.breaks.push(20_000, 2000, 60_000, 5000, 30_000, 400, 9000, 3000)
  let isSilent = false
  const result = await install(id, '26.2', {
    onProgress(event) {
      if (event.phase !== 'download' || isSilent) return
      if (event.files.completed < event.files.total / 2) return
      isSilent = true
      line.isSilent = true
      setTimeout(() => {
        line.isSilent = false
      }, 1000)
    },
  })
  assert.ok(!result.cancelled)
  assert.deepEqual([result.failed, isSilent], [[], true])
  assert.ok(line.broken > 0, 'nothing broke')
  assert.equal(await isInstalled(id, '26.2'), true)
})
