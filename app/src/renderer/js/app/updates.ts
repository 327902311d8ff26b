/** Messages about new versions of the launcher. */
import { APP } from '../../../shared/constants.js'
import type { ToastPayload } from '../../../shared/records/shell.js'
import type { UpdaterState } from '../../../shared/records/updater.js'
import { esc } from '../core/dom.js'
import * as toast from '../core/toast.js'
import type { Context } from './context.js'
import { settings, store } from './state.js'

const UPDATE_LIFE = 12_000 // ms
/** Each message replaces the last one, which isn't true any more. */
const id = 'update'

type UpdateState = Partial<Pick<UpdaterState, 'status' | 'update'>>

/** Checks for updates on request, and always shows a result. */
export async function lookForUpdates({ api }: Pick<Context, 'api'>): Promise<void> {
  const found = await api.updater.check({ silent: false })
  const { status, error } = found
  if (status === 'error') throw new Error(error ?? 'The update service isn’t responding. Try again later.')
  // A new version has its own message, unless the player has switched those messages off.
  const hasOwnMessage = settings('notifications.updaterAlerts') !== false && toast.isEnabled()
  if (status === 'current')
    toast.info('You’re up to date', `PeltoLauncher ${esc(APP.version)} is the newest.`)
  else if (status === 'downloading') showDownload()
  else if (status === 'downloaded' || !hasOwnMessage) offerUpdate(found)
}

/**
 * Announces a new state of the updater, if the player needs to know. Only they start a download, so they always learn
 * how it has ended.
 */
export function announceUpdate(state: Partial<UpdaterState>, wasDownloading: boolean, { ui }: Context): void {
  if (state.status === 'downloading') showDownload()
  if (!wasDownloading && settings('notifications.updaterAlerts') === false) return
  const news = updateNews(state)
  if (news) ui.notifyDurable(news)
  offerUpdate(state, { isNews: !wasDownloading })
  if (state.status === 'error' && wasDownloading) {
    toast.error('Couldn’t download the update', state.error ?? 'Try again later.', { id })
  }
}

/** On a bad line, minutes can pass before there is more to tell. */
function showDownload(): void {
  toast.info(
    'The update is on its way',
    'You’ll get a message when it’s ready, or if it can’t be downloaded.',
    { id },
  )
}

/** Shows a toast about a new version, with a button for the next step. */
function offerUpdate(state: UpdateState, options: { isNews?: boolean } = {}): void {
  const news = updateNews(state)
  if (news) toast.show({ ...news, id, message: esc(news.message), life: UPDATE_LIFE, ...options })
}

/** Undefined when there is none. */
function updateNews({ status, update }: UpdateState): ToastPayload | undefined {
  if (status === 'available' && update?.version) {
    const { version, notes } = update
    // A working copy can't replace itself.
    const canDownload = store.state.updater.packaged !== false
    const advice = canDownload
      ? `PeltoLauncher ${version} can be downloaded now.`
      : `PeltoLauncher ${version} is out. This copy runs from its source code, so get the new one where you got it.`
    return {
      title: 'Update available',
      message: `${advice} ${notes}`.trim(),
      ...(canDownload && { actions: [{ id: 'update:download', label: 'Download' }] }),
    }
  }
  if (status !== 'downloaded') return undefined
  return {
    kind: 'success',
    title: 'Update ready',
    message: 'Restart to use the new version.',
    actions: [{ id: 'update:install', label: 'Restart now' }],
  }
}
