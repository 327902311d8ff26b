// Loaded before each test file under Wine. Wine can't watch over idle connections, and Node.js takes that for a failure.
import { Socket } from 'node:net'

Socket.prototype.setKeepAlive = function setKeepAlive() {
  return this
}
