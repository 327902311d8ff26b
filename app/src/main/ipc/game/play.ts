/*
 * Starts and stops the game and tells its status, through the launch service.
 */
import * as launch from '../../services/minecraft/launch/launch.js'
import { define } from '../registry.js'

define('play:launch', ({ payload = {} }) => {
  const { instanceId, version, demo, searchRound, risksWorlds, risksForGood } = payload
  // Each flag has to be exactly true, so a missing one becomes false. An empty id or version is
  // left out.
  return launch.launch({
    ...(instanceId && { instanceId }),
    ...(version && { version }),
    demo: demo === true,
    searchRound: searchRound === true,
    risksWorlds: risksWorlds === true,
    risksForGood: risksForGood === true,
  })
})
define('play:kill', launch.kill)
define('play:status', launch.status)
