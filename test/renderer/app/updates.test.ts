/*
 * Checks what a player reads about updates, first after asking with lookForUpdates, then when
 * announceUpdate is handed a new state. The cases share one page, with its settings and messages,
 * so each starts with begin and then compares the joined text of the messages on screen.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ToastPayload } from '#app/shared/records/shell.js'
import type { UpdaterState } from '#app/shared/records/updater.js'
import type { Partly } from '../../partly.js'
import { answer, page, texts } from './ui/dialog-page.js'

const FOUND = { status: 'available', update: { version: '1.5.0', notes: 'Faster <b>.' } } as const
/**
 * Title, text and button label follow each other without spaces, because the text of the whole
 * message is read at once. The tag in the notes has to appear as plain characters.
 */
const NEWS = 'Update availablePeltoLauncher 1.5.0 can be downloaded now. Faster <b>.Download'
const ON_ITS_WAY =
  'The update is on its wayYou’ll get a message when it’s ready, or if it can’t be downloaded.'
const READY = 'Update readyRestart to use the new version.Restart now'

/** Switches the messages about new versions on or off, and removes those that are visible. */
const begin = (updaterAlerts: boolean) =>
  page.run(async updaterAlerts => {
    const { store } = await import('#app/renderer/js/app/state.js')
    const { clear } = await import('#app/renderer/js/core/toast.js')
    // A message left from the case before would otherwise be read as part of the next one.
    clear()
    store.patch({ settings: { notifications: { updaterAlerts } } })
  }, updaterAlerts)

test('a player who looks for updates always learns the result', async () => {
  const cases: [alerts: boolean, Partly<UpdaterState>, message: string][] = [
    [true, { status: 'error', error: 'No answer.' }, 'No answer.'],
    [true, { status: 'current' }, 'You’re up to date'],
    [true, { status: 'downloading' }, ON_ITS_WAY],
    [true, { status: 'downloaded' }, READY],
    // The back end has sent the message already, unless the player doesn't want any.
    [true, FOUND, ''],
    [false, FOUND, NEWS],
  ]
  for (const [alerts, reply, message] of cases) {
    await begin(alerts)
    await answer({ 'updater:check': reply })
    // A failed check rejects instead of showing a message, so its text is returned and joined with
    // the messages below. Success gives an empty string.
    const error = await page.run(async () => {
      const { lookForUpdates } = await import('#app/renderer/js/app/updates.js')
      const { context } = await import('#app/renderer/js/app/ui/current.js')
      return lookForUpdates(context()).then(
        () => '',
        error => String(error.message),
      )
    })
    const said = error + (await texts('.toast__body')).join()
    // Every string starts with an empty one, so a case that expects silence needs the strict
    // comparison.
    assert.ok(message ? said.startsWith(message) : said === '', `${reply.status}: ${said}`)
  }
})

test('only a player who has started a download is told about updates they don’t want to hear of', async () => {
  const failed = { status: 'error', error: 'The disk is full.' } as const
  // The last number counts the durable notifications. With alerts off, a found update leaves
  // nothing, while a finished download still gives a message and one notification. A failure is
  // told if the player was downloading, and not otherwise, even with alerts on.
  const cases: [
    alerts: boolean,
    wasDownloading: boolean,
    Partly<UpdaterState>,
    message: string,
    kept: number,
  ][] = [
    [true, false, FOUND, NEWS, 1],
    [false, false, FOUND, '', 0],
    [false, false, { status: 'downloading' }, ON_ITS_WAY, 0],
    [false, true, { status: 'downloaded' }, READY, 1],
    [false, true, failed, 'Couldn’t download the updateThe disk is full.', 0],
    [true, false, failed, '', 0],
  ]
  for (const [alerts, wasDownloading, state, message, kept] of cases) {
    await begin(alerts)
    const notes = await page.run(
      async (state, wasDownloading) => {
        const { announceUpdate } = await import('#app/renderer/js/app/updates.js')
        const { partly } = await import('../../partly.js')
        const notes: string[] = []
        const notifyDurable = ({ title }: ToastPayload) => void notes.push(title)
        // The context holds nothing but the one function that is counted; the messages themselves
        // are read from the page afterwards.
        announceUpdate(partly(state), wasDownloading, partly({ ui: { notifyDurable } }))
        return notes.length
      },
      state,
      wasDownloading,
    )
    assert.deepEqual([(await texts('.toast__body')).join(), notes], [message, kept], JSON.stringify(state))
  }
})
