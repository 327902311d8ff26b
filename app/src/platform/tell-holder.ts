/**
 * Helper process that tells the running launcher about a second start. Separate, because its caller blocks
 * and may exit right after.
 */
import { connect } from 'node:net'

const [socket = '', limit] = process.argv.slice(2)
const end = Date.now() + Number(limit)

function tell(): void {
  connect(socket)
    .on('connect', () => process.exit())
    .on('error', () => (Date.now() < end ? setTimeout(tell, 50) : process.exit(1)))
}

tell()
