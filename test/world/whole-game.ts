import type { World } from './file-server.js'
import type { GameOptions, GameVersion } from './game-files.js'
import { type GameServices, playGame } from './game-services.js'
import { playJava } from './java-services.js'
import { compileGame } from './stand-in-game/game.js'

/**
 * Makes a world offer a game that can really be installed and started, with the Java for its newest versions.
 */
export function playWholeGame(
  world: World,
  versions: GameVersion[] = ['26.2'],
  options: GameOptions = {},
): GameServices {
  const game = compileGame()
  const runtimes = playJava(world)
  runtimes.publish('java-runtime-epsilon', '25.0.1', {
    'bin/java': runtimes.file('bin/java', game.javaProgram('25.0.1'), true),
  })
  return playGame(world, { ...options, versions, clientFiles: game.classes })
}
