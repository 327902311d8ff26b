/**
 * Helper process that tells the running launcher about a second start. Separate, because its caller blocks
 * and may exit right after. Its exit code is one of `ANSWERS`.
 */
import { connect } from 'node:net'
import { ANSWERS } from './holder-answers.js'

/** Only these say that nobody is there. Windows, for example, keeps other users from a launcher of the administrator. */
const GONE = new Set(['ENOENT', 'ECONNREFUSED'])

const [socket = '', limit, patience] = process.argv.slice(2)
const end = Date.now() + Number(limit)

function tell(): void {
  connect(socket)
    // The system connects even to a launcher that hangs. Only one that works ends the connection.
    .on('end', () => process.exit(ANSWERS.told))
    .on('error', (error: NodeJS.ErrnoException) => {
      if (Date.now() < end) setTimeout(tell, 50)
      else process.exit(GONE.has(error.code ?? '') ? ANSWERS.gone : ANSWERS.unreachable)
    })
    .resume()
}

setTimeout(() => process.exit(ANSWERS.unreachable), Number(patience))
tell()
