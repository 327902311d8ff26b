/*
 * Answers the statistics requests; one badges reply carries both the badge list and what
 * takeUnlocks returns.
 */
import * as stats from '../../services/stats/index.js'
import { define } from '../registry.js'

define('stats:summary', stats.summary)
define('stats:badges', () => ({ badges: stats.badgeList(), unlocks: stats.takeUnlocks() }))
define('stats:reset', stats.reset)
