/** A process of its own that tells the open launcher of a second start, for a caller that waits and may end. */
import { connect } from 'node:net'

const [socket = '', limit] = process.argv.slice(2)
const end = Date.now() + Number(limit)

function tell(): void {
  connect(socket)
    .on('connect', () => process.exit())
    .on('error', () => (Date.now() < end ? setTimeout(tell, 50) : process.exit(1)))
}

tell()
