import type { GameStoppedEvent, LaunchEvent } from '../../../shared/records/launch.js'
import type { LogAnalysis } from '../../../shared/records/logs.js'
import { parseAddress } from '../../../shared/server-address.js'
import { gameOf } from '../../../shared/version-name.js'
import { send } from '../../page/push.js'
import * as instances from '../../services/instances.js'
import * as logs from '../../services/logs/index.js'
import * as launch from '../../services/minecraft/launch/launch.js'
import * as modBisect from '../../services/mod-bisect.js'
import * as presence from '../../services/presence/index.js'
import * as servers from '../../services/servers/index.js'
import * as settings from '../../services/settings.js'
import { messageOf } from '../../util/errors.js'
import { logger } from '../../util/logger.js'
import { define } from '../registry.js'

const log = logger.scope('launch')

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
  // The files may have been edited, or one of them lost.
  selectAsSet()
}

function onLaunchEvent(event: LaunchEvent): void {
  if (event.type !== 'status') {
    send('event:download', event)
    return
  }
  send('event:gameState', event)
  showInDiscord(event)
  if (event.state === 'running') modBisect.noteGame(event.instanceId)
  if (event.state !== 'stopped') return
  if (modBisect.owns(event.instanceId)) goOnSearching(event)
  else if (event.crashed) void tellOfCrash(event)
  else if (event.killed) tellOfKill()
}

/** The search for a broken mod hears of the crash in place of the player. */
function goOnSearching({ crashed, code }: GameStoppedEvent): void {
  // A game that was stopped, perhaps because it hung, says nothing by its end: the player has to.
  const isKnown = crashed || code === 0
  try {
    modBisect.report(isKnown ? crashed : undefined)
  } catch (error) {
    log.warn(`The search for a broken mod could not go on: ${messageOf(error)}`)
  }
}

function showInDiscord(event: Extract<LaunchEvent, { type: 'status' }>): void {
  if (event.state === 'stopped' || event.state === 'failed') presence.setGame({ running: false })
  if (event.state !== 'starting' && event.state !== 'running') return
  const started = event.state === 'running' ? event : undefined
  const instance = started ? instances.get(started.instanceId) : instances.selected()
  const version = started ? gameOf(started.versionId) : instance?.version
  const server = nameOfServer(instance?.autoConnect || settings.all().minecraft.autoConnect)
  presence.setGame({
    ...(version && { version }),
    ...(instance && { instanceName: instance.name }),
    ...(instance?.loader && { loader: instance.loader.type }),
    ...(server && { server }),
    startedAt: started?.startedAt ?? Date.now(),
  })
}

/** Friends see the name that the player gave a server, and never its address. */
function nameOfServer(address: string): string | undefined {
  const { host, port } = parseAddress(address) ?? {}
  const server = servers.list().find(saved => saved.host === host && saved.port === port)
  return server && !server.name.toLowerCase().includes(server.host) ? server.name : undefined
}

async function tellOfCrash({ instanceId, captureFile }: GameStoppedEvent): Promise<void> {
  const analysis = await logs.analyse(instanceId, captureFile, { hasCrashed: true }).catch(() => undefined)
  const name = instances.get(instanceId)?.name ?? 'The game'
  send('event:toast', {
    kind: 'error',
    title: 'The game has crashed',
    message: analysis ? inShort(analysis) : `${name} closed unexpectedly. The log may say why.`,
    sticky: true,
    shake: true,
    actions: [
      {
        id: 'crash:analyse',
        label: analysis ? 'What to try' : 'Find the cause',
        instance: { id: instanceId, name },
        file: captureFile,
        analysis,
      },
    ],
  })
}

function tellOfKill(): void {
  send('event:toast', {
    kind: 'warn',
    title: 'Your system closed the game',
    message:
      'The computer probably ran out of memory. Close other programs, or give the game less memory in the settings.',
    sticky: true,
    actions: [{ id: 'open:settings', label: 'Open settings', payload: { section: 'java' } }],
  })
}

function inShort({ title, cause, evidence, suspects: [suspect] }: LogAnalysis): string {
  const said = evidence.find(({ label }) => label === 'The mod loader says')?.value
  return `${title}. ${said ?? (suspect?.score ? `The likely cause is ${suspect.name}.` : cause)}`
}

/** The setting can be changed without the instances: by the settings page, or by an import. */
function selectAsSet(): void {
  const { instanceId } = settings.all().minecraft
  const selected = instances.selected()
  if (!instanceId || !selected || selected.id === instanceId) return
  if (instances.get(instanceId)) instances.select(instanceId)
  // Settings of another computer name an instance that this one doesn't have.
  else settings.patch({ minecraft: { instanceId: selected.id } })
}
