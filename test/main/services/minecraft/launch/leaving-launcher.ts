/**
 * A launcher that starts a game and exits without it, as it does when it restarts for an update. With `HANGS`, the
 * player quits it while the game saves its world. It prints the game's process.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import * as accounts from '#app/main/services/accounts/index.js'
import * as serverMods from '#app/main/services/brand-mods/index.js'
import * as instances from '#app/main/services/instances.js'
import { endGame, startGame } from '#app/main/services/minecraft/launch/game-process.js'
import * as settings from '#app/main/services/settings.js'
import * as stats from '#app/main/services/stats/index.js'
import { saveAll } from '#app/main/services/store-file.js'
import { specFor } from './spec.js'

const [, , data = '', java = '', ...args] = process.argv
settings.init(data)
instances.init()
accounts.init()
stats.init()
serverMods.init()
serverMods.disable()
const instance = instances.create({ name: 'Left alone', version: '1.21.11' })
const { pid } = await startGame(specFor(instance, java, args))
console.log(pid)
if (process.env.HANGS) {
  while (!existsSync(join(instance.gameDir, 'saves', 'Home', 'session.lock'))) await sleep(10)
  await endGame()
}
saveAll()
process.exit(0)
