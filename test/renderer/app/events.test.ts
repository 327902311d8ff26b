/*
 * Sends back end events through a fake bridge and checks what `wire` makes of them in the page's
 * store, its log and the messages kept for later. Time and frames stand still until a test moves
 * them with `mock.timers.tick` and `draw`. Store, log and listeners are shared by all tests, so
 * `beforeEach` unwires the old listeners, resets the state and wires anew.
 */
import assert from 'node:assert/strict'
import { beforeEach, mock, test } from 'node:test'
import type { EventChannel, Events } from '../../../app/src/shared/channels.js'
import type { BadgeRow, StatsSummary } from '../../../app/src/shared/records/stats.js'
import { partly } from '../../partly.js'

/**
 * Payloads may be partial, so a test names just the fields it is about.
 */
type Push = <C extends EventChannel>(channel: C, payload: Partial<Events[C]>) => void

/**
 * Holds one listener per channel; a later one takes the place of the earlier.
 */
const listeners = new Map<string, (payload: unknown) => void>()
const push: Push = (channel, payload) => listeners.get(channel)?.(payload)

/** Functions that the page has scheduled for its next frame. */
const frame: (() => void)[] = []
const draw = () => {
  // Empties the list before it runs the tasks, so what they schedule waits for the next `draw`.
  for (const task of frame.splice(0)) task()
}

// The page's modules need the bridge when they are loaded.
Object.assign(globalThis, {
  pelto: {
    on(channel: string, listener: (payload: unknown) => void) {
      listeners.set(channel, listener)
      // Deletes by channel, whoever listens there now. The old wiring must therefore be stopped
      // before the new one starts, or it would remove the new listeners.
      return () => listeners.delete(channel)
    },
  },
  requestAnimationFrame: (task: () => void) => frame.push(task),
})
const { store, patch } = await import('#app/renderer/js/app/state.js')
const { wire } = await import('#app/renderer/js/app/events.js')
const logbus = await import('#app/renderer/js/app/logbus.js')
const toast = await import('#app/renderer/js/core/toast.js')

toast.setEnabled(false)

/**
 * Does nothing until the first wiring, so `beforeEach` can call it from the start.
 */
let stop = () => {}
/** Titles of the messages that the player can read again later. */
const kept: string[] = []

beforeEach(() => {
  stop()
  mock.timers.reset()
  mock.timers.enable({ apis: ['setTimeout', 'setInterval', 'Date'] })
  // First null, then the fresh values, so that no field of the previous test's objects can be
  // merged into them.
  patch({ downloads: null, loginFlow: null, play: null })
  patch({ downloads: {}, play: { running: false } })
  kept.length = 0
  stop = wire(
    partly({ ui: { onSignedIn() {}, notifyDurable: ({ title }: { title: string }) => kept.push(title) } }),
  )
})

/**
 * Reads the store at each call, as an event may replace the object.
 */
const jobs = () => store.state.downloads

test('a finished job is shown for a while, and a new one with the same id keeps nothing from it', () => {
  push('event:download', { jobId: 'runtime', phase: 'download', percent: 40 })
  push('event:download', { jobId: 'runtime', phase: 'error', message: 'The disk is full.' })
  assert.deepEqual([jobs().runtime?.percent, jobs().runtime?.message], [40, 'The disk is full.'])
  mock.timers.tick(14_000)
  // The failed job is still there after 14 seconds. The new start must drop its percent and
  // message, and leaves only the new fields with the time 14,000.
  push('event:download', { jobId: 'runtime', phase: 'start' })
  assert.deepEqual(jobs().runtime, { jobId: 'runtime', phase: 'start', at: 14_000 })
  // 28 seconds after the failure, its removal would be due. It must not hit the new job with the
  // same id.
  mock.timers.tick(14_000)
  assert.ok(jobs().runtime)
  push('event:download', { jobId: 'runtime', phase: 'done' })
  mock.timers.tick(5999)
  assert.ok(jobs().runtime)
  mock.timers.tick(1)
  assert.deepEqual(jobs(), {})
})

test('a job without news is shown as waiting; the steps of a launch disappear when the launch ends', () => {
  push('event:gameState', { type: 'status', state: 'preparing', at: 1 })
  // Without a job id, the event belongs to the launch and is kept under `launch`.
  push('event:download', { phase: 'loader' })
  push('event:download', { jobId: 'install_1', phase: 'download' })
  mock.timers.tick(100_000)
  assert.deepEqual([jobs().launch?.waits, jobs().install_1?.waits], [true, true])
  push('event:gameState', { type: 'status', state: 'stopped' })
  // News ends the waiting of this job, while the stopped game takes the `launch` entry with it.
  push('event:download', { jobId: 'install_1', phase: 'natives' })
  mock.timers.tick(2000)
  assert.deepEqual([Object.keys(jobs()), jobs().install_1?.waits], [['install_1'], false])
})

test('a finished sign-in is removed after it was shown, but never a newer one', () => {
  push('event:loginFlow', { flowId: 'a', status: 'waiting', userCode: 'ABCD' })
  push('event:loginFlow', { flowId: 'a', status: 'declined' })
  push('event:loginFlow', { flowId: 'b', status: 'starting' })
  draw()
  // Long enough for the removal of `a`, which must leave `b` alone.
  mock.timers.tick(300)
  assert.deepEqual(store.state.loginFlow, { flowId: 'b', status: 'starting' })
  push('event:loginFlow', { flowId: 'b', status: 'cancelled' })
  // However long it takes, the time for removal starts with the next frame, so the player gets to
  // see the result. After `draw`, 250 ms are enough.
  mock.timers.tick(5000)
  assert.equal(store.state.loginFlow?.status, 'cancelled', 'a busy computer has not drawn it yet')
  draw()
  mock.timers.tick(250)
  assert.equal(store.state.loginFlow, null)
})

test('a new start of the game removes the result of the last one', () => {
  push('event:gameState', { type: 'status', state: 'failed', error: 'No Java' })
  assert.equal(store.state.play.running, false)
  push('event:gameState', { type: 'status', state: 'preparing', at: 1 })
  push('event:gameState', { type: 'status', state: 'starting', at: 2 })
  // The exact comparison shows that the error is gone. `running` is not part of the event; it is
  // derived from the state.
  assert.deepEqual(store.state.play, { type: 'status', state: 'starting', at: 2, running: true })
})

test('a new badge is on the badge wall, too', () => {
  const badges = [partly<BadgeRow>({ id: 'first' })]
  push('event:state', { stats: partly<StatsSummary>({ badges }) })
  assert.deepEqual(store.state.badges, badges)
})

test('a server that goes offline keeps nothing from its last result', () => {
  // `Object` returns the same object but with the type `any`, so a ping with few fields is
  // accepted.
  const answer = (ping: object) =>
    push('event:serverPing', Object({ type: 'server', serverId: 's', server: { ping } }))
  answer({ online: true, players: { online: 3 } })
  answer({ online: false, error: 'No answer' })
  assert.deepEqual(store.state.serverPings.s, { online: false, error: 'No answer' })
})

test('repeated log lines are shown once, until their numbers start again', () => {
  const line = (seq: number, text: string) => ({ seq, text, time: 5, level: 'info', source: 'game' }) as const
  push('event:gameLog', { type: 'line', lines: [line(1, 'a'), line(2, 'b')] })
  push('event:gameLog', { type: 'backlog', lines: [line(1, 'a'), line(2, 'b'), line(3, 'c')] })
  push('event:gameLog', { type: 'cleared' })
  push('event:gameLog', { type: 'line', lines: [line(1, 'd')] })
  assert.deepEqual(
    logbus.recent().map(({ text, at, seq }) => [text, at, seq]),
    [
      ['a', 5, 1],
      ['b', 5, 2],
      ['c', 5, 3],
      ['d', 5, 4],
    ],
  )
})

test('the player can read again later what went wrong, and what stays until they have seen it', () => {
  push('event:toast', { kind: 'error', title: 'No room' })
  push('event:toast', { kind: 'warn', title: 'Old Java' })
  // The one message that isn't kept: it reports no trouble and goes away by itself.
  push('event:toast', { kind: 'info', title: 'Mods folder changed' })
  push('event:toast', { kind: 'info', title: 'Update ready', sticky: true })
  assert.deepEqual(kept, ['No room', 'Old Java', 'Update ready'])
})
