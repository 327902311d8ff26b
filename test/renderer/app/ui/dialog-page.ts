/**
 * A page with the launcher's dialogs, and a back end whose replies a test decides. Importing this module
 * opens the page.
 */
import { after, before, beforeEach } from 'node:test'
import type { Context, Dialogs } from '#app/renderer/js/app/context.js'
import type { ClientState } from '#app/renderer/js/app/state.js'
import type { StorePatch } from '#app/renderer/js/core/store.js'
import type { RequestChannel } from '#app/shared/channels.js'
import { INVOKE } from '#app/shared/channels.js'
import type { Partly } from '../../../partly.js'
import { openPage, type TestPage } from '../../browser.js'

/**
 * Functions given to page.run are executed in the browser and can't see this module's variables,
 * so the page's state lives on globalThis, and helpers reach it there.
 */
declare global {
  /** Takes the place of the back end, inside the browser. */
  var backEnd: {
    /**
     * Each entry is the channel followed by its arguments, in the order of arrival. Requests for
     * app:channels are answered before this point and aren't recorded.
     */
    sent: unknown[][]
    /**
     * A string makes the request fail with that message, an object with a code fails with its
     * fields copied onto the error, and other values are returned. A channel without a reply gets
     * an empty object.
     */
    replies: Partial<Record<string, unknown>>
    /** Channels whose replies are held back, and those replies, oldest first. */
    held: string[]
    /**
     * Released entries stay in the list, so an index keeps its meaning until beforeEach empties
     * it.
     */
    waiting: (() => void)[]
  }
}

/**
 * Set in the before hook below, so it can be used inside tests and hooks but not while a module is
 * loading.
 */
export let page: TestPage

/**
 * The id matches the selectedId that beforeEach puts into the store.
 */
const OWN = { id: 'own', name: 'Kotipelto', version: '1.21.4', memory: null, resolution: null }
export const INSTANCE = {
  ...OWN,
  note: '',
  icon: '',
  iconColor: '',
  color: '#8cbbee',
  autoConnect: '',
  gameDir: '',
}

before(async () => {
  page = await openPage({ width: 940, height: 620 })
  // INVOKE is passed as an argument because this function can't reach the imports of the module.
  await page.run(async specs => {
    globalThis.backEnd = { sent: [], replies: {}, held: [], waiting: [] }
    const { backEnd } = globalThis
    const invoke = async (channel: string, ...args: unknown[]) => {
      // Answered first, so that bootstrap learns the channels without leaving a trace in sent.
      if (channel === 'app:channels') return { invoke: Object.keys(specs), specs }
      backEnd.sent.push([channel, ...args])
      // The reply is chosen when the request arrives.
      const reply = backEnd.replies[channel] ?? {}
      // The reply was already picked above, so a later call of answer doesn't change what a held
      // request gets.
      if (backEnd.held.includes(channel)) {
        await new Promise<void>(resolve => backEnd.waiting.push(resolve))
      }
      if (typeof reply === 'string') throw new Error(reply)
      // A null reply has become an empty object by now, so the in operator doesn't meet null.
      if (typeof reply === 'object' && 'code' in reply) throw Object.assign(new Error(), reply)
      return reply
    }
    // Put in place before the launcher's modules are imported. Subscribing does nothing here, so
    // no pushed event reaches these dialogs.
    Object.assign(globalThis, { pelto: { invoke, on: () => () => {}, env: {} } })

    const { bootstrap } = await import('#app/renderer/js/core/ipc.js')
    const state = await import('#app/renderer/js/app/state.js')
    const router = await import('#app/renderer/js/app/router.js')
    const { default: ui, init } = await import('#app/renderer/js/app/ui/index.js')
    // The init inside the loop hides the one of the dialogs, which is called later with the
    // finished context.
    for (const layer of ['toast', 'modal', 'contextmenu']) {
      const { init } = await import(`#app/renderer/js/core/${layer}.js`)
      init()
    }
    const api = state.bindApi(await bootstrap())
    const { partly } = await import('../../../partly.js')
    const context = partly<Context>({ api, router, go: router.go, ui })
    init(context)
    // Empty pages are enough: the tests need somewhere to go, not what is shown there.
    for (const id of ['home', 'instances'] as const) {
      router.register(partly({ id, mount: () => ({}) }))
    }
    router.init({ container: document.getElementById('stage'), context })
  }, INVOKE)
})

after(() => page.close())

beforeEach(() =>
  page.run(async instance => {
    const { store } = await import('#app/renderer/js/app/state.js')
    const modal = await import('#app/renderer/js/core/modal.js')
    const toast = await import('#app/renderer/js/core/toast.js')
    const router = await import('#app/renderer/js/app/router.js')
    modal.closeAll()
    toast.clear()
    const account = { accounts: [{ id: 'a', name: 'Tuiskula' }] }
    const { partly } = await import('../../../partly.js')
    const state: StorePatch<ClientState> = partly({
      instances: { list: [{ ...instance, sharesWith: [] }], selectedId: 'own' },
      accounts: account,
      play: { running: false },
    })
    store.patch(state)
    await router.go('home')
    await new Promise(resolve => setTimeout(resolve, 300))
    // Comes last, so that requests caused by closing, patching and navigating don't count for the
    // test. The object is changed in place because invoke holds a reference to it.
    Object.assign(globalThis.backEnd, { sent: [], replies: {}, held: [], waiting: [] })
  }, INSTANCE),
)

/** Lets that much time pass in the page, and more where a busy computer draws later. */
export const sleep = async (ms: number) => {
  await page.run(ms => new Promise<void>(resolve => setTimeout(resolve, ms)), ms)
  await page.settled()
}

export const open = async <Name extends keyof Dialogs>(
  dialog: Name,
  target?: Partly<Parameters<Dialogs[Name]>[0]>,
) => {
  await page.run(
    async (dialog, target) => {
      const { default: ui } = await import('#app/renderer/js/app/ui/index.js')
      const opener = ui[dialog]
      // Not awaited, so a test can go on while the dialog is open.
      if (opener) void Reflect.apply(opener, ui, [target])
    },
    dialog,
    target ?? {},
  )
  await sleep(60)
}

/**
 * Replies are merged into the earlier ones, but the held channels are replaced: leaving them out
 * stops holding new requests. Requests that already wait go on waiting.
 */
export const answer = (replies: Partial<Record<RequestChannel, unknown>>, held: RequestChannel[] = []) =>
  page.run(
    (replies, held) => {
      Object.assign(globalThis.backEnd.replies, replies)
      globalThis.backEnd.held = held
    },
    replies,
    held,
  )

/** Releases the reply that was held back as number `index`. */
export const release = async (index: number) => {
  // An index that nothing waits under is ignored.
  await page.run(index => globalThis.backEnd.waiting[index]?.(), index)
  await sleep(60)
}

/**
 * The channel name is cut off: a request recorded as ['versions:pick', '26.2', 'own'] comes back
 * as ['26.2', 'own'].
 */
export const sent = (channel: RequestChannel) =>
  page.run(
    channel => globalThis.backEnd.sent.filter(([name]) => name === channel).map(([, ...args]) => args),
    channel,
  )

export const type = (selector: string, text: string) =>
  page.run(
    (selector, text) => {
      const input = document.querySelector<HTMLInputElement>(selector)
      input?.focus()
      // Selecting first makes the new text replace the old. With several matches, the first
      // element gets the text.
      input?.select()
      document.execCommand('insertText', false, text)
    },
    selector,
    text,
  )

/** Texts of visible elements that aren't about to disappear. */
export const texts = (selector: string) =>
  page.run(
    selector =>
      [...document.querySelectorAll<HTMLElement>(selector)]
        .filter(node => !node.closest('[data-leaving]'))
        .map(node => (node instanceof HTMLInputElement ? node.value : node.textContent.trim())),
    selector,
  )
