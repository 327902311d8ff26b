/**
 * A server has several addresses, often one of them unreachable. Node.js gives each but the last a quarter of a
 * second: whoever is further away than that, by satellite or in a busy home network, would reach no server at all.
 * Counts for the thread that loads this.
 */
import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net'

setDefaultAutoSelectFamilyAttemptTimeout(1500)
