import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after } from 'node:test'
import * as instances from '#app/main/services/instances.js'
import { paths } from '#app/main/services/paths.js'
import * as settings from '#app/main/services/settings.js'
import { removeOnceClosed } from '../../../remove.js'
import { startWorld, type World } from '../../../world/file-server.js'
import type { GameOptions } from '../../../world/game-files.js'
import { type GameServices, playGame } from '../../../world/game-services.js'

/**
 * Creates a launcher with empty folders and one instance, in a world with game files. Everything ends with
 * the test file.
 */
export async function startGameWorld(): Promise<{
  world: World
  /** Deletes the launcher's files and offers the game again. Returns the instance's id. */
  restart: (options?: GameOptions) => { id: string; game: GameServices }
}> {
  const root = mkdtempSync(join(tmpdir(), 'pelto-game-'))
  const world = await startWorld()
  settings.init(root)
  after(async () => {
    await world.close()
    instances.flush()
    settings.get().flush()
    await removeOnceClosed(root)
  })
  return {
    world,
    restart(options) {
      paths.init(mkdtempSync(join(root, 'data-')))
      instances.init()
      const game = playGame(world, options)
      world.requests.length = 0
      return { id: instances.create({ name: 'Test' }).id, game }
    },
  }
}

/** The file name of a native library on this system. */
export function nativeFile(name: string): string {
  return process.platform === 'win32' ? `${name}.dll` : `lib${name}.so`
}
