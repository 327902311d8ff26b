import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { INVOKE } from '#app/shared/channels.js'
import type { PageBridge } from '../../../app/src/preload/bridge.js'

/** Requests that the page has sent over the bridge, oldest first. */
let sent: unknown[][] = []
let catalogue: unknown

const bridge: PageBridge = {
  invoke: async (...call) => {
    sent.push(call)
    return call[0] === 'app:channels' ? catalogue : null
  },
  on: () => () => {},
  once: () => () => {},
  offAll: () => {},
  getPathForFile: () => null,
  env: {
    platform: 'linux',
    arch: 'x64',
    shellVersion: '',
    engineVersion: '',
    runtimeVersion: '',
    ready: true,
  },
  version: 1,
}

// The client needs the bridge when it loads.
globalThis.pelto = bridge
const ipc = await import('#app/renderer/js/core/ipc.js')

const fullCatalogue = {
  invoke: Object.keys(INVOKE),
  events: [],
  specs: Object.fromEntries(
    Object.entries(INVOKE).map(([name, parameters]) => [
      name,
      parameters.map(({ name, type, optional = false }) => ({ name, type, optional })),
    ]),
  ),
}

beforeEach(() => {
  sent = []
  catalogue = fullCatalogue
})

test('requests with named parameters are sent in the order that the back end expects', async () => {
  const api = await ipc.bootstrap()
  sent = []
  await api.mods.setEnabled({ enabled: false, id: 'sodium.jar' })
  await api.mods.installProject({ projectId: 'AANobbMI' })
  await api.servers.ping({ target: 'play.pelto.example' })
  await api.servers.ping({})
  await api.servers.pingAll()
  assert.deepEqual(sent, [
    ['mods:setEnabled', 'sodium.jar', false, undefined],
    ['mods:installProject', 'AANobbMI', undefined, undefined],
    ['servers:ping', undefined, 'play.pelto.example'],
    ['servers:ping'],
    ['servers:pingAll'],
  ])
})

test('a request with one record sends it completely, even if a key has the parameter’s name', async () => {
  const api = await ipc.bootstrap()
  sent = []
  await api.mods.browse({ query: 'sodium', offset: 20 })
  await api.mods.browse()
  assert.deepEqual(sent, [['mods:browse', { query: 'sodium', offset: 20 }], ['mods:browse']])
})

test('the page knows which requests have a handler, even if it can’t ask again later', async () => {
  await ipc.bootstrap()
  assert.equal(ipc.hasChannel('mods:list'), true)
  assert.equal(ipc.hasChannel('event:state'), false)
  assert.equal(ipc.channels().length, Object.keys(INVOKE).length)
  const answer = bridge.invoke
  bridge.invoke = async () => {
    throw new Error('The launcher did not answer.')
  }
  await assert.rejects(ipc.bootstrap(), /did not answer/)
  bridge.invoke = answer
  assert.equal(ipc.hasChannel('mods:list'), true)
})

test('a cancelled request differs from a failed one', () => {
  const cases: [unknown, boolean][] = [
    [{ code: 'E_CANCELLED', message: 'Stopped.' }, true],
    [new Error('A version is being installed already. Wait for it, or cancel it.'), false],
    [new Error('No space left'), false],
    [{ code: 'E_UNKNOWN' }, false],
    [null, false],
  ]
  for (const [error, expected] of cases) assert.equal(ipc.isCancelled(error), expected)
})
