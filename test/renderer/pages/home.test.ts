/*
 * Checks how the home page reacts to clicks, changes of state and late replies. All tests share
 * one browser page, whose API is bound once to a fake invoke that records calls and gives prepared
 * replies. Before each test the former view is left and a new one is mounted on a cleared state.
 * Functions given to page.run work inside the browser, so they take values as arguments and share
 * the rest through globalThis.around.
 */
import assert from 'node:assert/strict'
import { after, before, beforeEach, test } from 'node:test'
import type { ClientState, DownloadJob } from '#app/renderer/js/app/state.js'
import type { StorePatch } from '#app/renderer/js/core/store.js'
import type { RequestChannel } from '#app/shared/channels.js'
import { INVOKE } from '#app/shared/channels.js'
import { type Partly, partly } from '../../partly.js'
import { openPage, type TestPage } from '../browser.js'

declare global {
  /** Takes the place of everything around the home page, inside the browser. */
  var around: {
    /**
     * One entry for each call: the channel or function name, then its arguments.
     */
    sent: unknown[][]
    replies: Partial<Record<string, unknown>>
    /** Replies on this channel wait for `release`. */
    held: string
    /**
     * Does nothing until a held call has arrived.
     */
    release: () => void
    leave: () => void
  }
}

let page: TestPage

const INSTANCE = { id: 'own', name: 'Kotipelto', version: '1.21.11', loader: null, memory: null, note: '' }
/**
 * The empty version stands for an instance without a chosen one, which the last test relies on.
 */
const OTHER = { ...INSTANCE, id: 'other', name: 'Redstone bench', version: '' }
const JOB = { jobId: 'install_1', cancellable: true, phase: 'download', at: 1 } satisfies DownloadJob

before(async () => {
  page = await openPage()
  await page.run(async specs => {
    const invoke = async (channel: string, ...args: unknown[]) => {
      // Answered before around is touched, since that isn't set until the first beforeEach.
      if (channel === 'app:channels') return { invoke: Object.keys(specs), specs }
      const { around } = globalThis
      around.sent.push([channel, ...args])
      // Looked up before the wait, so a held call gives the reply that was prepared when it was
      // made. A channel without one gives an empty object.
      const reply = around.replies[channel] ?? {}
      if (around.held === channel) {
        await new Promise<void>(resolve => {
          // A second held call would replace this, and the first could no longer be released.
          around.release = resolve
        })
      }
      return reply
    }
    Object.assign(globalThis, { pelto: { invoke, on: () => () => {}, env: {} } })
    const { bootstrap } = await import('#app/renderer/js/core/ipc.js')
    const { bindApi } = await import('#app/renderer/js/app/state.js')
    bindApi(await bootstrap())
  }, INVOKE)
})

after(() => page.close())

beforeEach(() =>
  page.run(
    async list => {
      const { mount } = await import('#app/renderer/js/pages/home/index.js')
      const state = await import('#app/renderer/js/app/state.js')
      // Has to happen before around is replaced, or the way to destroy the old view would be lost.
      // Before the first test there is nothing to leave.
      globalThis.around?.leave()
      const around = { sent: [], replies: {}, held: '', release: () => {}, leave: () => {} }
      globalThis.around = Object.assign(around, {
        replies: { 'versions:installed': { ready: true }, 'stats:summary': { badges: [] } },
      })
      // Only records the name and changes no state, so tests must push the result of a click
      // themselves.
      const told = (name: string) => async () => void globalThis.around.sent.push([name])
      const ui = { togglePlay: told('togglePlay'), versionPicker: told('versionPicker') }
      const { store, patch } = state
      // Patches are merged into what is there, so null first clears what an earlier test has left.
      patch({ downloads: null, modProgress: null, play: null })
      const instances = { list, selectedId: 'own' }
      const { partly } = await import('../../partly.js')
      patch(partly({ downloads: {}, play: { running: false }, instances }))
      const host = document.createElement('div')
      document.getElementById('stage')?.replaceChildren(host)
      const api = state.getApi() ?? undefined
      const view = await mount(host, partly({ api, store, ui, go: async () => null }))
      globalThis.around.leave = () => view.destroy?.()
    },
    [INSTANCE, OTHER],
  ),
)

/** Changes the page's state, and waits until the page has drawn that. */
const change = async (state: Partly<StorePatch<ClientState>>) => {
  await page.run(async state => {
    const { patch } = await import('#app/renderer/js/app/state.js')
    patch(state)
  }, partly<StorePatch<ClientState>>(state))
  await page.drawn()
}
const text = (selector: string) => page.run(wanted => document.querySelector(wanted)?.textContent, selector)
/**
 * Cuts off the name and keeps the arguments: one call to cancel install_1 gives [['install_1']].
 */
const sent = (name: RequestChannel | 'togglePlay') =>
  page.run(name => globalThis.around.sent.filter(([sent]) => sent === name).map(([, ...args]) => args), name)

test('a click works even if the page updates between press and release', async () => {
  const progress = (received: number) => ({
    downloads: { install_1: { ...JOB, bytes: { received, total: 100 } } },
  })
  await change(progress(1))
  await page.point('.job__head button', 'press')
  // Redraws the panel three times while the button is held. A browser sends no click to a button
  // that was replaced between press and release.
  for (const received of [20, 40, 60]) await change(progress(received))
  await page.point('.job__head button', 'release')
  assert.equal(await text('.job__percent'), '60%')
  assert.deepEqual(await sent('versions:cancel'), [['install_1']])

  await page.point('.play__button', 'press')
  // The label changes to “Stop” through this state, as the fake togglePlay only takes note.
  await change({ play: { running: true, startedAt: Date.now() } })
  await page.point('.play__button', 'release')
  assert.equal(await text('.play__label'), 'Stop')
  assert.equal((await sent('togglePlay')).length, 1)
})

test('a late reply about installed files doesn’t hide a running install', async () => {
  await page.run(() => {
    // From here on, the reply that files are missing waits until it's released, after the install
    // has begun.
    Object.assign(globalThis.around, { held: 'versions:installed' })
    globalThis.around.replies['versions:installed'] = { ready: false, version: '1.21.11' }
  })
  await change({ instances: { lastPlayedId: 'own' } })
  await change({ downloads: { install_1: JOB } })
  await page.run(() => globalThis.around.release())
  // Changes nothing, and just waits until the late reply has been drawn.
  await change({})
  // One panel means that the prompt to install hasn't joined or replaced the running job.
  assert.equal(await page.run(() => document.querySelectorAll('.work > *').length), 1)
  assert.equal(await text('.job__title'), 'Downloading game files')

  await page.run(async () => {
    globalThis.around.held = ''
    const { patch } = await import('#app/renderer/js/app/state.js')
    // Null removes the job; merging an empty object would keep it.
    patch({ downloads: null })
  })
  await change({ downloads: {} })
  assert.match((await text('.job--prompt')) ?? '', /1\.21\.11 isn’t installed/)
})

test('a launch mentions files only if some are missing', async () => {
  const launch: Record<string, DownloadJob> = {
    launch: { phase: 'download', type: 'versionInstall', at: 1 },
  }
  await change({ play: { state: 'preparing', instanceId: 'other', at: Date.now() }, downloads: launch })
  assert.notEqual(await text('.play__sub'), 'Getting ready…', 'another instance is starting')
  await change({ play: { instanceId: 'own' } })
  assert.equal(await text('.play__sub'), 'Getting ready…')
  assert.equal(await text('.job'), undefined)
  // Makes the launch look five seconds old. The job's panel, absent a moment ago, is expected now.
  await change({ play: { at: Date.now() - 5000 } })
  // Only the time changes. Phase and type stay from the earlier patch, so it's still a download.
  await change({ downloads: { launch: { at: 2 } } })
  assert.match((await text('.job')) ?? '', /Downloading/)
  await change({ play: { state: 'failed' } })
  // A panel that is on its way out may still be in the document, so it's not counted.
  assert.equal(await text('.job:not([data-leaving])'), undefined)
})

test('the clock continues after an hour, and stops with the game or the page', async () => {
  // 3,598 seconds are 59:58, so the full hour comes after about two seconds.
  await change({ play: { running: true, startedAt: Date.now() - 3_598_000 } })
  const seen = await page.run(async () => {
    const shown = () => document.querySelector('.play__sub')?.textContent ?? ''
    const texts = new Set<string>()
    // Looks once for each frame and keeps every different text once, in order. Nine texts without
    // the full hour end the loop, and the test then fails.
    while (!texts.has('1:00:00') && texts.size < 9) {
      texts.add(shown())
      await new Promise(resolve => requestAnimationFrame(resolve))
    }
    return [...texts]
  })
  // Only the last two are compared, because the first text depends on when the page was drawn.
  assert.deepEqual(seen.slice(-2), ['59:59', '1:00:00'])
  // The last digit is left open, as another second may have passed.
  assert.match((await text('.hero__session')) ?? '', /1:00:0/)
  await change({ play: { running: false } })
  assert.equal(await text('.play__sub'), 'Demo · 1.21.11')

  await change({ play: { running: true, startedAt: Date.now() } })
  await page.run(() => globalThis.around.leave())
  const last = await text('.play__sub')
  // A view that still listened would jump ahead by a minute here.
  await change({ play: { startedAt: Date.now() - 60_000 } })
  // Longer than a second, so a clock that was still ticking would show.
  await page.run(() => new Promise(resolve => setTimeout(resolve, 1100)))
  assert.equal(await text('.play__sub'), last)
})

test('another instance is selected with one click, and a click on the selected one does nothing', async () => {
  // The selected tile is clicked first, so a wrong call would come before the expected one in the
  // list.
  await page.point('.inst-tile[data-active="true"]', 'click')
  await page.point('.inst-tile[data-active="false"]', 'click')
  assert.deepEqual(await sent('instances:select'), [['other']])
  // The fake reply doesn't select anything, so the new selection is pushed by hand.
  await change({ instances: { selectedId: 'other' } })
  assert.equal(await text('.inst-tile[data-active="true"] .switcher__name'), 'Redstone bench')
  assert.equal(await text('.hero h1'), 'Redstone bench')
  assert.match((await text('.hero__facts')) ?? '', /^No version chosen · 0 mods · 4096 MB$/)
  // The clicked tile must keep the focus through the redraw.
  assert.equal(await page.run(() => document.activeElement?.textContent?.includes('Redstone')), true)
})
