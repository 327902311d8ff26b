/**
 * Servers often have several addresses, one of them unreachable. Node.js gives up on each but the last after
 * 250 ms, so a player on a slow connection (satellite, busy home network) would reach no server at all.
 * Importing this module raises that limit for the current thread.
 */
import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net'

setDefaultAutoSelectFamilyAttemptTimeout(1500)
