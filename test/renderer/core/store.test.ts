/*
 * Checks how the store merges patches, which paths it reports and when listeners hear of them. A
 * patch changes the state at once but tells listeners in the next animation frame, so the tests
 * queue frames in a list and run them with nextFrame. Replacing the whole state doesn't wait for a
 * frame.
 */
import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { createStore } from '#app/renderer/js/core/store.js'

/** Takes the place of the browser's animation frames. */
let frames: FrameRequestCallback[] = []
function nextFrame(): void {
  // splice empties the queue before the first callback runs, so a frame requested by a callback
  // waits for the next call.
  for (const run of frames.splice(0)) run(0)
}

beforeEach(() => {
  frames = []
  // push returns the new length, which serves as the number that requestAnimationFrame has to
  // return.
  globalThis.requestAnimationFrame = run => frames.push(run)
})

interface State {
  settings: { appearance: { theme: string; blur: number } }
  instances: { selectedId: string; list: { id: string; name: string }[] }
  downloads: Record<string, { done: number }>
}

function launcherState() {
  return createStore<State>({
    settings: { appearance: { theme: 'frost', blur: 22 } },
    instances: { selectedId: 'a', list: [{ id: 'a', name: 'Kotipelto' }] },
    downloads: {},
  })
}

test('a change reports its deepest paths and keeps everything else', () => {
  const store = launcherState()
  const before = store.state
  assert.deepEqual(store.patch({ settings: { appearance: { theme: 'dusk' } } }), [
    'settings.appearance.theme',
  ])
  assert.deepEqual(store.state.settings.appearance, { theme: 'dusk', blur: 22 })
  assert.equal(before.settings.appearance.theme, 'frost')
  assert.equal(store.state.instances, before.instances)

  const current = store.state
  // A list with equal content is no change: no path is reported and the state stays the same
  // object.
  assert.deepEqual(store.patch({ instances: { list: [{ id: 'a', name: 'Kotipelto' }] } }), [])
  assert.equal(store.state, current)
  assert.deepEqual(store.patch({ instances: { list: [] } }), ['instances.list'])
})

test('listeners are called once per frame, and only for what they watch', () => {
  const store = launcherState()
  const heard: Record<string, string[][]> = { root: [], entry: [], selected: [], all: [] }
  const note = (name: string) => (_: unknown, changed: ReadonlySet<string>) => heard[name]?.push([...changed])
  store.subscribe('instances', note('root'))
  // This path lies below the reported 'instances.list'. A list is reported as a whole, so
  // listeners on its entries must hear of it too.
  store.subscribe(['instances.list.0.name'], note('entry'))
  store.subscribe('instances.selectedId', note('selected'))
  const stop = store.subscribe('*', note('all'))

  store.patch({ instances: { list: [{ id: 'a', name: 'Halla' }] } })
  store.patch({ settings: { appearance: { blur: 0 } } })
  assert.deepEqual(heard.all, [])
  nextFrame()
  // Both patches arrive in one call, and a listener gets the full set of paths, even those it
  // doesn't watch.
  const both = ['instances.list', 'settings.appearance.blur']
  assert.deepEqual(heard, { root: [both], entry: [both], selected: [], all: [both] })

  stop()
  store.patch({ settings: { appearance: { blur: 1 } } })
  nextFrame()
  assert.equal(heard.all?.length, 1)
})

test('a listener that fails doesn’t affect the others', t => {
  const store = launcherState()
  const log = t.mock.method(console, 'error', () => {})
  const seen: unknown[] = []
  // Subscribed first, so that its error comes before the other listener has its turn.
  store.subscribe('*', () => {
    throw new Error('broken page')
  })
  store.watch('instances.selectedId', id => seen.push(id))
  store.patch({ instances: { selectedId: 'b' } })
  nextFrame()
  // watch passes on the current value at once, hence the 'a' before any patch.
  assert.deepEqual(seen, ['a', 'b'])
  assert.equal(log.mock.callCount(), 1)
})

test('a completely new state is reported at once, and removes what it lacks', () => {
  const store = launcherState()
  store.patch({ downloads: { java: { done: 1 } } })
  // Uses up the frame of the patch, so that told counts nothing but the replacement.
  nextFrame()
  let told = 0
  store.subscribe('downloads', () => told++)
  store.replace({ ...store.state, downloads: {} })
  assert.equal(told, 1)
  assert.equal(store.get('downloads.java.done', 'gone'), 'gone')
})
