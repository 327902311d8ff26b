export { registerScheme } from './addresses.js'
export { handleScheme } from './scheme-server.js'
