/**
 * What the game writes: its live output and its log files.
 *
 * Whoever runs the game feeds its output in. One `LineDecoder` per stream keeps lines and characters whole, and
 * `maskTokens` belongs before anything else that stores or shows the text:
 *
 *     const text = maskTokens(decoder.write(chunk))
 *     logs.pushLines(text)
 */
import * as buffer from './logs/buffer.js'
import * as settings from './settings.js'

export { on, pushGameLine, pushLines, recent } from './logs/buffer.js'

/** The size of the live log follows its setting from here on, and from each time it is cleared. */
export function init(): true {
  buffer.setCapacity(settings.get('advanced.gameLogBuffer', 0))
  return true
}
