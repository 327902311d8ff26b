/*
 * Connects the update requests to the updater service.
 */
import * as updater from '../../services/updater/index.js'
import { define } from '../registry.js'

// The two flags are opposites: a check without silent is a forced one.
define('updater:check', ({ silent = false }) => updater.check({ silent, force: !silent }))
define('updater:download', updater.download)
define('updater:install', updater.install)
