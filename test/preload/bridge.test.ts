/*
 * Checks the page's bridge against a fake shell, with no real back end. Requests go from
 * `bridge.invoke` into `sent`, and the shell's answer comes back either as plain data or as a
 * `BridgeError` with a code. Events take the opposite way: `push` hands a payload to what the
 * bridge has registered in `listeners`. Every test calls `open` for its own bridge and lists, so
 * the tests share no state.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { BridgeShell } from '#app/platform/types.js'
import { BridgeError, createBridge } from '#app/preload/bridge.js'

/** Creates the bridge with a fake shell, which answers with `reply` and delivers what is passed to `push`. */
function open(reply: () => unknown = () => ({ ok: true, data: null })) {
  const sent: [string, unknown[]][] = []
  const listeners: [string, (payload: unknown) => void][] = []
  const shell: BridgeShell = {
    invoke: async (channel, args) => {
      // Noted before the reply is made, so a request counts as sent even if its reply is a
      // failure.
      sent.push([channel, args])
      return reply()
    },
    on: (channel, listener) => void listeners.push([channel, listener]),
    off: (channel, listener) => {
      // Removes one entry per call, and only for the same function on the same channel. An unknown
      // pair gives -1, which `splice` would take as the last entry.
      const index = listeners.findIndex(entry => entry[0] === channel && entry[1] === listener)
      if (index >= 0) listeners.splice(index, 1)
    },
    getPathForFile: file => {
      if (file === 'a dropped file') return '/home/player/mod.jar'
      throw new Error('no file')
    },
    platform: 'linux',
    arch: 'x64',
    versions: { shell: '1', engine: '2', runtime: '3' },
  }
  const push = (channel: string, payload: unknown) => {
    // Loops over a copy, because a listener may take itself off while it is called. In the live
    // list, the entries behind it would move up and one would be skipped.
    for (const [name, listener] of [...listeners]) if (name === channel) listener(payload)
  }
  return { bridge: createBridge(shell), sent, listeners, push }
}

test('a request passes on its arguments and returns the data of the reply', async () => {
  const { bridge, sent } = open(() => ({ ok: true, data: [1] }))
  assert.deepEqual(await bridge.invoke('mods:install', { paths: [] }, 2), [1])
  assert.deepEqual(sent, [['mods:install', [{ paths: [] }, 2]]])
})

/**
 * Each row has a name, what the shell answers, and the error that must come out. A code is kept as
 * it is, even the falsy 0; the fallback is for a missing one. A list has no `ok`, so it counts as
 * a refusal without details, while `undefined` is no reply at all.
 */
const failures: [string, () => unknown, { code: unknown; message: RegExp }][] = [
  [
    'the back end refuses',
    () => ({ ok: false, code: 'E_X', message: 'No.' }),
    { code: 'E_X', message: /^No\.$/ },
  ],
  ['a code that is the number 0', () => ({ ok: false, code: 0, message: 'No.' }), { code: 0, message: /No/ }],
  ['a refusal without code and text', () => ({ ok: false }), { code: 'E_UNKNOWN', message: /wrong/ }],
  ['a reply that is a list', () => [], { code: 'E_UNKNOWN', message: /wrong/ }],
  ['no reply', () => undefined, { code: 'E_REPLY', message: /no sense/ }],
  [
    'nobody listens',
    () => Promise.reject(new Error('Nobody.')),
    { code: 'E_TRANSPORT', message: /^Nobody\.$/ },
  ],
]

for (const [name, reply, { code, message }] of failures) {
  test(`a failed request has a reason: ${name}`, async () => {
    await assert.rejects(open(reply).bridge.invoke('mods:list'), error => {
      assert(error instanceof BridgeError)
      assert.equal(error.code, code)
      assert.match(error.message, message)
      assert.equal(error.channel, 'mods:list')
      // `assert.rejects` takes the error as right only if this function returns true.
      return true
    })
  })
}

test('unknown requests never reach the back end', async () => {
  const { bridge, sent } = open()
  // Names may have 1 to 64 characters: 0 and 65 are refused here, and 64 passes below. The single
  // entry in `sent` is that last one.
  for (const name of ['', 'x'.repeat(65)]) {
    await assert.rejects(bridge.invoke(name), { code: 'E_CHANNEL' })
  }
  await bridge.invoke('x'.repeat(64))
  assert.equal(sent.length, 1)
})

test('the page can only listen to events of the back end', () => {
  const { bridge, listeners } = open()
  assert.throws(() => bridge.on('settings:patch', () => {}), {
    code: 'E_REFUSED',
    message: /"settings:patch"\.$/,
  })
  assert.equal(listeners.length, 0)
})

test('if a listener fails, the others still get the message', t => {
  // Keeps the expected report out of the test output and records it for the check below. The mock
  // belongs to `t`, so it ends with this test.
  const report = t.mock.method(console, 'error', () => {})
  const { bridge, push } = open()
  const got: unknown[] = []
  // The failing listener comes first: if its error got through, the loop in `push` would stop
  // before the second one.
  bridge.on('event:net', () => {
    throw new Error('broken')
  })
  bridge.on('event:net', payload => got.push(payload))
  push('event:net', 1)
  assert.deepEqual(got, [1])
  assert.match(String(report.mock.calls[0]?.arguments[0]), /event:net/)
})

test('a subscription can end on request, after one message, or with all others', () => {
  const { bridge, push, listeners } = open()
  const got: string[] = []
  const listener = () => got.push('always')
  const stop = bridge.on('event:net', listener)
  bridge.on('event:net', listener)
  // Must be off the list before it is called, or the inner `push` would reach it again. The limit
  // of 10 ends such a loop, so that the test fails by its count and not by a full stack.
  bridge.once('event:net', () => {
    got.push('once')
    // Sends another message while the first one is being handled.
    if (got.length < 10) push('event:net', null)
  })
  push('event:net', null)
  assert.equal(got.filter(name => name === 'once').length, 1)
  stop()
  // The second call must do nothing. Two registrations of `listener` are left after the push; the
  // first call removes one, and the other has to stay.
  stop()
  assert.equal(
    listeners.length,
    1,
    'a function that was registered twice is still called once after one removal',
  )
  bridge.on('event:shell', listener)
  bridge.offAll('event:net')
  assert.deepEqual(
    listeners.map(([name]) => name),
    ['event:shell'],
  )
  bridge.offAll()
  assert.equal(listeners.length, 0)
})

test('the page gets the path of a dropped file, and of nothing else', () => {
  const { bridge } = open()
  assert.equal(bridge.getPathForFile('a dropped file'), '/home/player/mod.jar')
  // The fake shell throws for this, and the bridge has to turn that into null.
  assert.equal(bridge.getPathForFile({}), null)
})

test('scripts of the page can’t replace the bridge', () => {
  const { bridge } = open()
  const invoke = bridge.invoke
  // Assigning to a frozen object throws only in strict mode, which modules always use.
  assert.throws(() => {
    bridge.invoke = async () => 'mine'
  }, TypeError)
  assert.equal(bridge.invoke, invoke)
  // Checked by itself, as freezing an object doesn't freeze the objects in it.
  assert(Object.isFrozen(bridge.env))
})
