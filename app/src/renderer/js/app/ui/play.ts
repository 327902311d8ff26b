import { FAILURES } from '../../../../shared/failures.js'
import type { InstanceView } from '../../../../shared/records/instances.js'
import type { LaunchRequest } from '../../../../shared/records/launch.js'
import type { ServerEntry } from '../../../../shared/records/servers.js'
import { esc, messageOf } from '../../core/dom.js'
import { failureCode, isCancelled } from '../../core/ipc.js'
import * as modal from '../../core/modal.js'
import * as toast from '../../core/toast.js'
import { selectInstance } from '../instances.js'
import { activeAccount, instance as instanceById, play, playInstance } from '../state.js'
import { context } from './current.js'
import { instanceCreator } from './instance-creator.js'
import { versionPicker } from './version-picker.js'

/** After this time, whoever has stopped the game wonders why it's still there. */
const SAVING_MS = 6000

/** What the player has agreed to. */
type Wish = Pick<LaunchRequest, 'searchRound' | 'risksWorlds' | 'risksForGood'> & { wantsDemo?: boolean }

/** Actions that aren't finished yet. Pressing the button again adds nothing. */
const underWay = new Set<'start' | 'stop' | 'close'>()
let starting: InstanceView | null = null

/** Starts the game, after asking for whatever is missing, or offers to stop the one that runs. */
export async function togglePlay({
  instance,
  ...known
}: {
  instance?: InstanceView | null
  searchRound?: boolean
} = {}): Promise<void> {
  const wish = play().running ? 'stop' : 'start'
  const wanted = instance ?? playInstance()
  const other = wish === 'start' ? instanceInPreparation() : null
  if (underWay.has(wish) || other) {
    if (other && wanted && wanted.id !== other.id)
      toast.info('One game at a time', `${esc(other.name)} is already starting.`)
    return
  }
  underWay.add(wish)
  try {
    if (wish === 'start') starting = wanted
    await (wish === 'stop' ? offerStop() : start(wanted, known))
  } finally {
    underWay.delete(wish)
    if (wish === 'start') starting = null
  }
}

/** This page may have opened after the player pressed Play. */
function instanceInPreparation(): InstanceView | null {
  const { state, instanceId } = play()
  return starting ?? (state === 'preparing' && instanceId ? instanceById(instanceId) : null)
}

/** Starts the game on a saved server. From then on the instance joins it at every start. */
export async function quickConnect(server?: ServerEntry | null): Promise<void> {
  if (!server) return
  const { api, go, ui } = context()
  const instance = playInstance()
  const name = esc(server.name)
  if (!instance?.version) {
    toast.info('Nothing to play yet', 'Choose an instance and its game version, then join the server.')
    go('instances')
    return
  }
  if (!activeAccount()) {
    toast.info('Sign in first', `The demo can’t join ${name}.`)
    await ui.signIn()
    return
  }
  try {
    await api.servers.quickConnect({ id: server.id })
    if (play().running) {
      toast.info('The game is already running', `You’ll join ${name} next time you play.`)
      return
    }
    const other = instanceInPreparation()
    if (other && other.id !== instance.id) {
      toast.info(
        'One game at a time',
        `${esc(other.name)} is already starting. Play ${esc(instance.name)} later to join ${name}.`,
      )
      return
    }
    toast.info('Joining', `Off to ${name}…`, { id: 'joining' })
    // A game that is being prepared joins the server that was chosen last.
    if (!other) await togglePlay({ instance })
  } catch (error) {
    toast.error('Couldn’t join the server', messageOf(error, 'Try again in a moment.'))
  }
}

export async function offerStop(): Promise<void> {
  const agreed = await modal.confirm({
    name: 'stop-game',
    title: 'Stop the game?',
    icon: 'stop',
    message: 'It gets time to save your world. Anything it can’t save is lost.',
    confirmLabel: 'Stop the game',
    cancelLabel: 'Keep playing',
    onConfirm: () => context().api.play.kill(),
  })
  if (agreed) setTimeout(tellSaving, SAVING_MS, play().pid)
}

/** Large worlds take a while. */
function tellSaving(pid: number | undefined): void {
  if (play().running && play().pid === pid)
    toast.info('Still saving', 'The game closes once it has saved your world.')
}

/** Asks before the launcher quits during a game, since the game would close too. */
export async function offerClose(): Promise<void> {
  if (underWay.has('close')) return
  underWay.add('close')
  await modal.confirm({
    name: 'close-launcher',
    title: 'Close the launcher and the game?',
    icon: 'stop',
    message: 'The game closes too. It gets time to save your world, but anything it can’t save is lost.',
    confirmLabel: 'Stop the game and close',
    cancelLabel: 'Keep playing',
    onConfirm: () => context().api.app.quit(),
  })
  underWay.delete('close')
}

async function start(instance: InstanceView | null, wish: Wish): Promise<void> {
  const { wantsDemo, searchRound, risksWorlds, risksForGood } = wish
  if (!instance) return instanceCreator()
  if (!instance.version) {
    toast.info('No game version yet', 'Choose one first, then play.')
    return versionPicker({ instance })
  }
  const demo = !activeAccount()
  if (demo && !wantsDemo) {
    const answer = await askForAccount()
    if (answer === 'confirm') return context().ui.signIn()
    if (answer === null) return
  }

  try {
    const { demoIgnored, withoutMods } = await context().api.play.launch({
      // Without its version: that may change until the game starts.
      instanceId: instance.id,
      ...(demo && { demo }),
      ...(searchRound && { searchRound }),
      ...(risksWorlds && { risksWorlds }),
      ...(risksForGood && { risksForGood }),
    })
    if (demoIgnored) toast.info('The full game', 'You’re signed in, so this isn’t the demo.')
    if (withoutMods) toast.info('The game runs without your mods', esc(withoutMods))
  } catch (error) {
    await explain(error, instance, { ...wish, wantsDemo: demo })
  }
}

/** Only the second button plays the demo. */
function askForAccount(): ReturnType<typeof modal.choose> {
  return modal.choose({
    name: 'play-demo',
    title: 'Play without an account?',
    icon: 'user',
    message: 'You’ll only get the demo. To play the full game, sign in with the account that owns it.',
    tone: 'primary',
    confirmLabel: 'Sign in',
    cancelLabel: 'Play the demo',
  })
}

/**
 * Some mods are off, because the player is looking for a broken one. The search may belong to another instance that
 * plays in the same folder: then this game is no round of it.
 */
async function offerRound(reason: string, instance: InstanceView, wish: Wish): Promise<void> {
  const { api } = context()
  const { run } = await api.mods.bisect()
  const isRound = run?.instanceId === instance.id
  const place = run?.risksWorlds === false ? '' : ' in a new world'
  const advice = isRound
    ? `To go on with the search, play this round${place}.`
    : place && `If you play all the same, do it${place}.`
  const answer = await modal.choose({
    name: 'search-round',
    title: 'Some of your mods are off',
    icon: 'alert',
    message: `${esc(reason)} ${advice}`,
    tone: 'primary',
    confirmLabel: 'End the search and play',
    cancelLabel: isRound ? 'Play this round' : 'Play all the same',
    onConfirm: () => api.mods.bisectCancel(),
  })
  if (answer) await start(instance, { ...wish, searchRound: answer === 'cancel' })
}

async function warnOfRisk(reason: string, instance: InstanceView, wish: Wish): Promise<void> {
  const answer = await modal.form({
    name: 'worlds-at-risk',
    title: 'Your worlds are at risk',
    icon: 'alert',
    message: esc(reason),
    tone: 'danger',
    confirmLabel: 'Play all the same',
    fields: [
      {
        name: 'isForGood',
        kind: 'checkbox',
        label: 'Don’t ask again until something changes',
        hint: 'Only if your worlds have nothing to lose.',
      },
    ],
  })
  if (answer) await start(instance, { ...wish, risksWorlds: true, risksForGood: answer.isForGood === true })
  // The question says what to do about its mods or version, and all pages show those of the selected one.
  else await selectInstance(instance)
}

async function tellAway(reason: string, instance: InstanceView, wish: Wish): Promise<void> {
  const agreed = await modal.confirm({
    name: 'worlds-away',
    title: 'Your worlds aren’t here',
    icon: 'folder',
    message: esc(reason),
    confirmLabel: 'Play without them',
  })
  if (agreed) await start(instance, { ...wish, risksWorlds: true })
}

async function explain(error: unknown, instance: InstanceView, wish: Wish): Promise<void> {
  if (isCancelled(error)) return
  const reason = messageOf(error)
  if (failureCode(error) === FAILURES.search) return offerRound(reason, instance, wish)
  if (failureCode(error) === FAILURES.worlds) return warnOfRisk(reason, instance, wish)
  if (failureCode(error) === FAILURES.away) return tellAway(reason, instance, wish)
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
    // The last account may have been removed while the game was being prepared.
    const signIn = activeAccount() ? 'Sign in again' : 'Sign in'
    const agreed = await modal.confirm({
      name: 'sign-in-again',
      title: `${signIn}?`,
      icon: 'user',
      message: esc(reason),
      tone: 'primary',
      confirmLabel: `${signIn}…`,
    })
    if (agreed) await context().ui.signIn()
    return
  }
  const title = 'Couldn’t start the game'
  const message = reason || 'Try again in a moment.'
  toast.error(title, message, { shake: true })
  context().ui.notifyDurable({ kind: 'error', title, message })
}
