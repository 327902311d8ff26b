// Loaded before each test file under Wine, which doesn't support keep-alive for connections. Node.js would
// take that for a failure.
import { Socket } from 'node:net'

Socket.prototype.setKeepAlive = function setKeepAlive() {
  return this
}
