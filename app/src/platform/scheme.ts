export { registerScheme } from './addresses.js'
export { handleScheme, MAX_BODY_BYTES } from './scheme-server.js'
