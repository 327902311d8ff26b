import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { fileURLToPath } from 'node:url'
import * as instances from '#app/main/services/instances.js'
import * as launch from '#app/main/services/minecraft/launch/launch.js'
import { paths } from '#app/main/services/paths.js'
import * as settings from '#app/main/services/settings.js'
import * as stats from '#app/main/services/stats/index.js'
import { remove } from '../../../../remove.js'
import { until } from '../../../../until.js'

const root = mkdtempSync(join(tmpdir(), 'pelto-left-game-'))
after(async () => {
  await launch.shutdown()
  settings.get().flush()
  instances.flush()
  remove(root)
})

test('a game goes on without its launcher, and the next one finds it and cleans up after it', async () => {
  const data = join(root, 'data')
  const java = join(root, process.platform === 'win32' ? 'java.exe' : 'java')
  copyFileSync(process.execPath, java)
  const leave = fileURLToPath(new URL('leaving-launcher.js', import.meta.url))
  const game = ['-e', 'setTimeout(() => {}, 600_000)']
  const { status, stderr } = spawnSync(process.execPath, [leave, data, java, ...game], { encoding: 'utf8' })
  assert.equal(status, 0, stderr)

  settings.init(data)
  instances.init()
  stats.init()
  const { id, gameDir } = instances.selected() ?? { id: '', gameDir: '' }
  launch.init()
  await until(() => launch.status().running)
  await assert.rejects(launch.launch({ instanceId: id }), /already running/)

  mkdirSync(join(gameDir, 'logs'), { recursive: true })
  const written = join(gameDir, 'logs', 'latest.log')
  writeFileSync(written, '[Client thread/INFO]: (Session ID is token:secret-of-the-player:0123)\n')
  // Its logs stay where they are.
  instances.update(id, { gameDirOverride: join(root, 'elsewhere') })
  launch.kill()
  await until(() => !existsSync(paths.files.launches))
  assert.deepEqual(launch.status(), { running: false })
  assert.doesNotMatch(readFileSync(written, 'utf8'), /secret/)
  assert.equal(instances.get(id)?.launchCount, 1)
})
