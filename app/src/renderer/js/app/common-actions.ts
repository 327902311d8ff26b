/** Small actions offered in several places. Each rejects with the reason if it fails. */
import { APP } from '../../../shared/constants.js'
import type { ToastPayload } from '../../../shared/records/shell.js'
import type { UpdaterState } from '../../../shared/records/updater.js'
import { esc, formatBytes, formatCount } from '../core/dom.js'
import * as toast from '../core/toast.js'
import type { Context } from './context.js'
import { settings } from './state.js'

const UPDATE_LIFE = 12_000 // ms
const MODS_NAMED = 4

type UpdateState = Partial<Pick<UpdaterState, 'status' | 'update'>>

/** It counts as failed when some of it could not be cleared. */
export async function clearCaches({ api }: Pick<Context, 'api'>): Promise<void> {
  const { cleared, errors } = await api.diag.clearCache()
  if (errors.length > 0) throw new Error(`Not everything could be cleared: ${errors.join(', ')}`)
  toast.success('Cache cleared', `${formatBytes(cleared)} are free again.`)
}

export async function writeReport({ api }: Pick<Context, 'api'>): Promise<void> {
  const { file } = await api.diag.report()
  toast.success('Report written', esc(file), {
    actions: [{ id: 'revealReport', label: 'Show it', path: file }],
  })
}

/** Opens an address in the player's own browser. */
export async function openLink({ api }: Pick<Context, 'api'>, url: string): Promise<void> {
  const result = await api.app.openExternal({ url })
  if (!result.opened) throw new Error(result.reason)
}

export async function exportSettings({ api }: Pick<Context, 'api'>): Promise<void> {
  const done = await api.settings.export()
  if ('saved' in done) toast.success('Settings exported', esc(done.saved))
}

/** False when everything stays as it was. */
export async function importSettings({ api }: Pick<Context, 'api'>): Promise<boolean> {
  const done = await api.settings.import()
  if (!('imported' in done) || done.imported === 0) return false
  toast.success('Settings imported', `${formatCount(done.imported, 'setting')} changed.`)
  return true
}

/** Of the selected instance. Some may have to stay off. */
export async function switchAllMods({ api }: Pick<Context, 'api'>, enabled: boolean): Promise<void> {
  const { changed, blocked, blockedNames, failed } = await api.mods.setEnabledBulk({ enabled })
  const title = `${formatCount(changed, 'mod')} switched ${enabled ? 'on' : 'off'}`
  const [first] = failed
  if (first) {
    const count = formatCount(failed.length, 'mod')
    const others = changed > 0 ? `${title}. ` : ''
    toast.error(`Couldn’t switch ${enabled ? 'on' : 'off'} ${count}`, others + esc(first.reason))
    return
  }
  if (blocked === 0) {
    toast.success(title)
    return
  }
  const more = blocked - MODS_NAMED
  const names = blockedNames.slice(0, MODS_NAMED).join(', ') + (more > 0 ? ` and ${more} more` : '')
  toast.warn(title, `${blocked} stayed off: ${esc(names)}.`)
}

/** Always ends in an answer for whoever asked, also while toasts are switched off. */
export async function lookForUpdates({ api }: Pick<Context, 'api'>): Promise<void> {
  const found = await api.updater.check({ silent: false })
  const { status, error } = found
  if (status === 'error') throw new Error(error ?? 'The update service isn’t responding. Try again later.')
  const asked = { force: true }
  // What is found is news, of which the player has heard by now unless they want none.
  const isNews = settings('notifications.updaterAlerts') !== false && toast.isEnabled()
  if (status === 'current')
    toast.info('You’re up to date', `PeltoLauncher ${esc(APP.version)} is the newest.`, asked)
  else if (status === 'downloading')
    toast.info('The update is on its way', 'You’ll get a message when it’s ready.', asked)
  else if (status === 'downloaded' || !isNews) offerUpdate(found, asked)
}

/** Tells of a new version, with the button for the next step. */
export function offerUpdate(state: UpdateState, options: { force?: boolean } = {}): void {
  const news = updateNews(state)
  if (news) toast.show({ ...news, message: esc(news.message), life: UPDATE_LIFE, ...options })
}

/** Undefined when there is none. */
export function updateNews({ status, update }: UpdateState): ToastPayload | undefined {
  if (status === 'available' && update?.version) {
    return {
      title: 'Update available',
      message: `PeltoLauncher ${update.version} can be downloaded now.`,
      actions: [{ id: 'update:download', label: 'Download' }],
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
