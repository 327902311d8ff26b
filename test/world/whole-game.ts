import type { World } from './file-server.js'
import type { GameOptions, GameVersion } from './game-files.js'
import { type GameServices, playGame } from './game-services.js'
import { playJava } from './java-services.js'
import { compileGame } from './stand-in-game/game.js'

const JAVA = [
  ['java-runtime-delta', '21.0.7'],
  ['java-runtime-epsilon', '25.0.1'],
] as const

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
  for (const [component, version] of JAVA) {
    const program = runtimes.file('bin/java', game.javaProgram(version), true)
    runtimes.publish(component, version, { 'bin/java': program })
  }
  return playGame(world, { ...options, versions, clientFiles: game.classes })
}
