/*
 * Hands both network requests from the page straight to the network service.
 */
import * as network from '../../services/network.js'
import { define } from '../registry.js'

define('net:status', () => network.status())
define('net:check', () => network.check())
