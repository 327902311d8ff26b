/**
 * Does the same as the Java program, for computers without Java. It is started as `java`, with the same
 * command line.
 */
import { existsSync, readFileSync, writeFileSync, writeSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'

const HOUR_MS = 3_600_000
const MAIN_CLASS = /\.(Main|KnotClient)$/

const all = process.argv.slice(2)
/**
 * The main class divides the command line: options of the Java runtime stand before it, arguments
 * of the game after it.
 */
const main = all.findIndex(argument => MAIN_CLASS.test(argument))
const options = all.slice(0, main)
const game = all.slice(main + 1)
const classpath = options.indexOf('-cp')
/**
 * Takes out -cp together with its value, so neither is reported again among the jvm lines.
 */
const [, path] = options.splice(classpath, 2)
// The manifest comes last, and the empty string gives it a line break. howStarted waits for that
// complete line, so it doesn't accept a half-written report.
writeFileSync(
  'started.txt',
  [
    ...options.map(option => `jvm ${option}`),
    `classpath ${path}`,
    ...game.map(argument => `game ${argument}`),
    `manifest ${process.env.INST_MANIFEST}`,
    '',
  ].join('\n'),
)
const user = game[game.indexOf('--username') + 1]
writeSync(1, `[12:00:00] [Render thread/INFO]: Setting user: ${user}\n`)

const orders = existsSync('orders.txt') ? readFileSync('orders.txt', 'utf8').split('\n') : [`wait ${HOUR_MS}`]
for (const line of orders.filter(Boolean)) {
  const [order = ''] = line.split(' ', 1)
  // For 'out a b' the order is 'out' and the detail 'a b', with its spaces kept.
  const detail = line.slice(order.length + 1)
  if (order === 'out') writeSync(1, `${detail}\n`)
  else if (order === 'err') writeSync(2, `${detail}\n`)
  else if (order === 'wait') await sleep(Number(detail))
  else if (order === 'ignore-stop') process.on('SIGTERM', () => {})
  else if (order === 'exit') process.exit(Number(detail))
  else if (order === 'flood') {
    const warning = "[12:00:00] [Server thread/WARN]: Can't keep up! Is the server overloaded?\n"
    // Rounded up to whole lines, so each round prints slightly more than 2 ** 20 bytes.
    const text = warning.repeat(Math.ceil(2 ** 20 / warning.length))
    for (let megabytes = Number(detail); megabytes > 0; megabytes -= 1) writeSync(1, text)
  }
}
