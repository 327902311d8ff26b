import type { GameStoppedEvent, LaunchEvent } from '../../../shared/records/launch.js'
import { send } from '../../push.js'
import * as instances from '../../services/instances.js'
import * as launch from '../../services/minecraft/launch.js'
import * as settings from '../../services/settings.js'
import { define } from '../registry.js'

define('play:launch', ({ payload = {} }) => {
  const { instanceId, version, demo } = payload
  return launch.launch({
    ...(instanceId && { instanceId }),
    ...(version && { version }),
    demo: demo === true,
  })
})
define('play:kill', launch.kill)
define('play:status', launch.status)

/** Called once at the start: the pages follow the game and what a launch installs. */
export function wire(): void {
  launch.on(onLaunchEvent)
  settings.get().on('change', ({ changed }) => {
    if (changed.includes('minecraft.instanceId')) selectAsSet()
  })
}

function onLaunchEvent(event: LaunchEvent): void {
  if (event.type !== 'status') {
    send('event:download', event)
    return
  }
  send('event:gameState', event)
  if (event.state === 'stopped' && event.crashed) tellOfCrash(event)
}

function tellOfCrash({ instanceId }: GameStoppedEvent): void {
  const name = instances.get(instanceId)?.name
  send('event:toast', {
    kind: 'error',
    title: 'The game has crashed',
    message: `${name ?? 'The game'} ended unexpectedly. Its log often tells why.`,
    sticky: true,
    shake: true,
    actions: [{ id: 'crash:analyse', label: 'Find the cause' }],
  })
}

/** The setting can be changed without the instances: by the settings page, or by an import. */
function selectAsSet(): void {
  const { instanceId } = settings.all().minecraft
  if (!instanceId || !instances.get(instanceId) || instances.selected()?.id === instanceId) return
  instances.select(instanceId)
}
