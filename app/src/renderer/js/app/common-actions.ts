/** Small actions offered in several places. Each rejects with the reason if it fails. */
import type { PublicAccount } from '../../../shared/records/accounts.js'
import { esc, formatBytes, formatCount } from '../core/dom.js'
import * as toast from '../core/toast.js'
import type { Context } from './context.js'

const MODS_NAMED = 4

/** Fails if any of the caches couldn't be cleared. */
export async function clearCaches({ api }: Pick<Context, 'api'>): Promise<void> {
  const { cleared, errors } = await api.diag.clearCache()
  if (errors.length > 0) throw new Error(`Couldn’t clear everything: ${errors.join(', ')}`)
  toast.success('Cache cleared', `${formatBytes(cleared)} are free again.`)
}

export async function writeReport({ api }: Pick<Context, 'api'>): Promise<void> {
  const { file } = await api.diag.report()
  toast.success('Report saved', esc(file), {
    actions: [{ id: 'revealReport', label: 'Show it', path: file }],
  })
}

/** Makes this the account that plays from now on. */
export async function playAs(
  { api }: Pick<Context, 'api'>,
  { id, name }: Pick<PublicAccount, 'id' | 'name'>,
): Promise<void> {
  await api.accounts.setActive({ id })
  toast.success('Now playing as', esc(name))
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

/** Returns false if no setting has changed. */
export async function importSettings({ api }: Pick<Context, 'api'>): Promise<boolean> {
  const done = await api.settings.import()
  if (!('imported' in done) || done.imported === 0) return false
  toast.success('Settings imported', `${formatCount(done.imported, 'setting')} changed.`)
  return true
}

/** Switches the mods of the selected instance. Blocked ones stay off. */
export async function switchAllMods({ api }: Pick<Context, 'api'>, enabled: boolean): Promise<void> {
  const { changed, blocked, blockedNames, failed } = await api.mods.setEnabledBulk({ enabled })
  const title = `${formatCount(changed, 'mod')} switched ${enabled ? 'on' : 'off'}`
  const [first] = failed
  if (first) {
    const count = formatCount(failed.length, 'mod')
    const others = changed > 0 ? `${title}. ` : ''
    toast.error(`Couldn’t switch ${enabled ? 'on' : 'off'} ${count}`, others + first.reason)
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
