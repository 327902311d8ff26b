import { FAILURES } from '../../../../shared/failures.js'
import type { InstanceView } from '../../../../shared/records/instances.js'
import type { ServerEntry } from '../../../../shared/records/servers.js'
import { esc, messageOf } from '../../core/dom.js'
import { failureCode, isCancelled } from '../../core/ipc.js'
import * as modal from '../../core/modal.js'
import * as toast from '../../core/toast.js'
import { activeAccount, patch, play, playInstance } from '../state.js'
import { context } from './current.js'
import { instanceCreator } from './instance-creator.js'
import { versionPicker } from './version-picker.js'

/** Actions that aren't finished yet. Pressing the button again adds nothing. */
const underWay = new Set<'start' | 'stop' | 'close'>()
let starting: InstanceView | null = null

/** Starts the game, after asking for whatever is missing, or offers to stop the one that runs. */
export async function togglePlay({ instance }: { instance?: InstanceView | null } = {}): Promise<void> {
  const wish = play().running ? 'stop' : 'start'
  if (underWay.has(wish)) {
    if (wish === 'start' && instance && starting && instance.id !== starting.id)
      toast.info('One game at a time', `${esc(starting.name)} is already starting.`)
    return
  }
  underWay.add(wish)
  try {
    if (wish === 'start') starting = instance ?? playInstance()
    await (wish === 'stop' ? offerStop() : start(starting))
  } finally {
    underWay.delete(wish)
  }
}

/** Starts the game on a saved server. From then on the instance joins it at every start. */
export async function quickConnect(server?: ServerEntry | null): Promise<void> {
  if (!server) return
  const { api, go } = context()
  const instance = playInstance()
  if (!instance?.version) {
    toast.info('Nothing to play yet', 'Choose an instance and its game version, then join the server.')
    go('instances')
    return
  }
  try {
    await api.servers.quickConnect({ id: server.id })
    if (play().running || underWay.has('start')) {
      toast.info('The game is already running', `You’ll join ${esc(server.name)} next time you play.`)
      return
    }
    toast.info('Joining', `Off to ${esc(server.name)}…`)
    await togglePlay({ instance })
  } catch (error) {
    toast.error('Couldn’t join the server', messageOf(error, 'Try again in a moment.'))
  }
}

async function offerStop(): Promise<void> {
  await modal.confirm({
    name: 'stop-game',
    title: 'Stop the game?',
    icon: 'stop',
    message: 'It closes right away, and you lose anything it hasn’t saved yet.',
    confirmLabel: 'Stop the game',
    cancelLabel: 'Keep playing',
    onConfirm: () => context().api.play.kill(),
  })
}

/** Asks before the launcher quits during a game, since the game would close too. */
export async function offerClose(): Promise<void> {
  if (underWay.has('close')) return
  underWay.add('close')
  await modal.confirm({
    name: 'close-launcher',
    title: 'Close the launcher and the game?',
    icon: 'stop',
    message: 'The game closes too, and you lose anything it hasn’t saved yet.',
    confirmLabel: 'Stop the game and close',
    cancelLabel: 'Keep playing',
    onConfirm: () => context().api.app.quit(),
  })
  underWay.delete('close')
}

async function start(instance: InstanceView | null): Promise<void> {
  if (!instance) return instanceCreator()
  if (!instance.version) {
    toast.info('No game version yet', 'Choose one first, then play.')
    return versionPicker({ instance })
  }
  const demo = !activeAccount()
  if (demo && (await wantsToSignIn())) return context().ui.signIn()

  try {
    const { demoIgnored } = await context().api.play.launch({
      instanceId: instance.id,
      version: instance.version,
      ...(demo && { demo }),
    })
    if (demoIgnored) toast.info('The full game', 'You’re signed in, so this isn’t the demo.')
  } catch (error) {
    // The back end reports a game that failed, but not one that never got that far.
    if (play().state === 'preparing') patch({ play: { state: 'failed' } })
    await explain(error, instance)
  }
}

/** True if the player presses "Sign in". Any other way out of the dialog plays the demo. */
function wantsToSignIn(): Promise<boolean> {
  return modal.confirm({
    name: 'play-demo',
    title: 'Play without an account?',
    icon: 'user',
    message: 'You’ll only get the demo. To play the full game, sign in with the account that owns it.',
    tone: 'primary',
    confirmLabel: 'Sign in',
    cancelLabel: 'Play the demo',
  })
}

async function explain(error: unknown, instance: InstanceView): Promise<void> {
  if (isCancelled(error)) return
  const reason = messageOf(error)
  if (failureCode(error) === FAILURES.version) {
    const agreed = await modal.confirm({
      name: 'install-first',
      title: 'Another version is needed',
      icon: 'download',
      message: esc(reason),
      tone: 'primary',
      confirmLabel: 'Choose a version…',
    })
    if (agreed) await versionPicker({ instance })
    return
  }
  if (failureCode(error) === FAILURES.account) {
    const agreed = await modal.confirm({
      name: 'sign-in-again',
      title: 'Sign in again?',
      icon: 'user',
      message: esc(reason),
      tone: 'primary',
      confirmLabel: 'Sign in again…',
    })
    if (agreed) await context().ui.signIn()
    return
  }
  const title = 'Couldn’t start the game'
  const message = reason || 'The log may say why.'
  const actions = [{ id: 'open:logs', label: 'Open the log', instance }]
  toast.error(title, message, { shake: true, actions })
  context().ui.notifyDurable({ kind: 'error', title, message, actions })
}
