import assert from 'node:assert/strict'
import { beforeEach, mock, test } from 'node:test'
import * as state from '#app/renderer/js/app/state.js'
import type { BridgeApi } from '#app/renderer/js/core/ipc.js'
import { SETTINGS_DEFAULTS } from '#app/shared/defaults.js'
import type { SettingsDocument, SettingsPatch } from '../../../app/src/shared/records/settings.js'

interface Request {
  name: string
  patch?: SettingsPatch
  answer: (document: SettingsDocument) => Promise<void>
}

/** Requests of the page, oldest first. The test answers them when it likes. */
let requests: Request[] = []

/** A back end that only answers what these tests need. */
const api = bindFake({
  settings: { patch: (patch: SettingsPatch) => ask('settings:patch', patch) },
  play: { launch: () => ask('play:launch') },
  shell: { state: async () => ({ shell: { page: 'settings' }, api: { base: 'new' } }) },
})

function bindFake(areas: object): BridgeApi
function bindFake(areas: object): object {
  return areas
}

function ask(name: string, patch?: SettingsPatch): Promise<unknown> {
  return new Promise(resolve => {
    const answer = async (settings: SettingsDocument): Promise<void> => {
      resolve({ changed: [], settings })
      await settled()
    }
    requests.push({ name, patch, answer })
  })
}

/** Waits until everything that has got its reply has continued. */
const settled = () => new Promise<void>(done => setImmediate(done))

const withBlur = (blur: number): SettingsDocument => ({
  ...SETTINGS_DEFAULTS,
  appearance: { ...SETTINGS_DEFAULTS.appearance, blur },
})
const blur = () => state.settings('appearance.blur')

state.bindApi(api)

beforeEach(() => {
  mock.timers.reset()
  mock.timers.enable({ apis: ['setTimeout'] })
  globalThis.requestAnimationFrame = () => 0
  requests = []
  state.patch({ settings: SETTINGS_DEFAULTS })
})

test('several quick edits show immediately and are sent as one request after the last', async () => {
  state.setSetting('appearance.blur', 4)
  mock.timers.tick(170)
  state.setSetting('appearance.theme', 'dusk')
  state.setSetting('appearance.blur', 5)
  assert.deepEqual([blur(), state.settings('appearance.theme')], [5, 'dusk'])
  mock.timers.tick(170)
  assert.equal(requests.length, 0)
  mock.timers.tick(10)
  assert.deepEqual(
    requests.map(({ patch }) => patch),
    [{ appearance: { blur: 5, theme: 'dusk' } }],
  )
  await requests[0]?.answer({ ...withBlur(5) })
})

test('a later edit of one value wins over an earlier one of its whole group', async () => {
  const { gradient } = SETTINGS_DEFAULTS.appearance
  state.setSetting('appearance.gradient.angle', 10)
  state.setSetting('appearance.gradient', gradient)
  void state.setSetting('appearance.gradient.angle', 20, { immediate: true })
  assert.deepEqual(requests[0]?.patch, { appearance: { gradient: { ...gradient, angle: 20 } } })
  await requests[0]?.answer(SETTINGS_DEFAULTS)
})

test('late replies and events never undo the player’s newer changes', async () => {
  void state.setSetting('appearance.blur', 10, { immediate: true })
  void state.setSetting('appearance.blur', 20, { immediate: true })
  state.setSetting('appearance.blur', 30)
  state.patch({ settings: withBlur(10) })
  assert.equal(blur(), 30)
  await requests[0]?.answer(withBlur(10))
  assert.equal(blur(), 30)
  mock.timers.tick(180)
  await requests[1]?.answer(withBlur(20))
  assert.equal(blur(), 30, 'the last edit is still on its way')
  await requests[2]?.answer(withBlur(30))
  state.patch({ settings: withBlur(12) })
  assert.equal(blur(), 12, 'if no edit is pending, the back end’s values count')
})

test('reading the state again never marks a page as open that the player has left', async () => {
  const reading = state.refresh()
  state.patch({ shell: { page: 'profile' } })
  await reading
  assert.deepEqual([state.shell('page'), state.store.state.api.base], ['profile', 'new'])
})

test('an edit that isn’t shown immediately appears once the back end has confirmed it', async () => {
  const before = blur()
  void state.setSetting('appearance.blur', 3, { immediate: true, echo: false })
  state.patch({ settings: SETTINGS_DEFAULTS })
  assert.equal(blur(), before)
  await requests[0]?.answer(withBlur(3))
  assert.equal(blur(), 3)
})

test('the game starts with the settings that the player sees', async () => {
  state.setSetting('java.maxMemoryMb', 8192)
  void state.getApi()?.play.launch()
  assert.deepEqual(
    requests.map(({ name }) => name),
    ['settings:patch'],
  )
  await requests[0]?.answer(SETTINGS_DEFAULTS)
  assert.deepEqual(
    requests.map(({ name }) => name),
    ['settings:patch', 'play:launch'],
  )
})

test('a picture that the player has removed disappears from the page', () => {
  const { appearance } = SETTINGS_DEFAULTS
  state.patch({
    settings: {
      ...SETTINGS_DEFAULTS,
      appearance: { ...appearance, staticWallpaper: 'app://cache/own.webp' },
    },
  })
  state.patch({ settings: SETTINGS_DEFAULTS })
  assert.equal(state.settings('appearance.staticWallpaper'), undefined)
})

test('Play starts the selected instance, else the last one played, else the first', () => {
  const instance = (id: string) => ({
    id,
    name: id,
    version: '1.21.4',
    loader: null,
    gameDirOverride: '',
    memory: null,
    jvmPreset: null,
    customJvmArgs: '',
    resolution: null,
    autoConnect: '',
    color: '',
    icon: '',
    iconText: '',
    note: '',
    created: 0,
    lastPlayed: 0,
    playtimeMs: 0,
    launchCount: 0,
    iconColor: '',
    modCount: 0,
    exists: true,
    sharesWith: [],
    gameDir: '',
  })
  const list = ['a', 'b', 'c'].map(instance)
  const cases = [
    ['b', 'c', 'b'],
    ['gone', 'c', 'c'],
    [null, 'gone', 'a'],
  ] as const
  for (const [selectedId, lastPlayedId, expected] of cases) {
    state.patch({ instances: { list, selectedId, lastPlayedId } })
    assert.equal(state.playInstance()?.id, expected)
  }
  state.patch({ instances: { list: [] } })
  assert.equal(state.playInstance(), null)
})
