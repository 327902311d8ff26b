/** Small actions offered in several places. Each rejects with the reason if it fails. */
import type { PublicAccount } from '../../../shared/records/accounts.js'
import type { BulkToggleResult } from '../../../shared/records/mods.js'
import { splitArguments } from '../../../shared/typed-java-options.js'
import { el, esc, formatBytes, formatCount, formatSome } from '../core/dom.js'
import * as modal from '../core/modal.js'
import * as toast from '../core/toast.js'
import type { Context } from './context.js'
import { sharersOf } from './instances.js'
import { currentId, reload } from './router.js'
import { instance, setSettings } from './state.js'

/** Fails if any of the caches couldn't be cleared. */
export async function clearCaches({ api }: Pick<Context, 'api'>): Promise<void> {
  const { cleared, errors } = await api.diag.clearCache()
  // Tested before the freed amount, so a partly successful clearing counts as a failure and the
  // toast about free space doesn't appear, even if some bytes were freed.
  if (errors.length > 0) throw new Error(`Couldn’t clear everything: ${errors.join(', ')}`)
  if (cleared > 0) toast.success('Cache cleared', `${formatBytes(cleared)} are free again.`)
  else toast.info('Nothing to clear', 'The cache is empty.')
}

export async function writeReport({ api }: Pick<Context, 'api'>): Promise<void> {
  const { file } = await api.diag.report()
  // The path is escaped for the message, which is markup. The action gets it unescaped, because it
  // has to name the real file.
  toast.success('Report saved', esc(file), {
    actions: [{ id: 'revealReport', label: 'Show it', path: file }],
  })
}

/** Makes this the account that plays from now on. */
export async function playAs(
  { api }: Pick<Context, 'api'>,
  { id, name }: Pick<PublicAccount, 'id' | 'name'>,
): Promise<void> {
  // The toast waits for the back end, so a refused change rejects here and is never announced.
  await api.accounts.setActive({ id })
  toast.success('Now playing as', esc(name))
}

/** Opens an address in the player's own browser. */
export async function openLink({ api }: Pick<Context, 'api'>, url: string): Promise<void> {
  const result = await api.app.openExternal({ url })
  // A refused address comes back as an ordinary reply, not as a rejection. It is turned into one
  // here, so that callers have a single way to learn of failures.
  if (!result.opened) throw new Error(result.reason)
}

export async function exportSettings({ api }: Pick<Context, 'api'>): Promise<void> {
  const done = await api.settings.export()
  // A reply without `saved` ends the action quietly, with neither a toast nor an error.
  if ('saved' in done) toast.success('Settings exported', `${esc(done.saved)} · Your worlds aren’t in it.`)
}

export async function importSettings({ api }: Pick<Context, 'api'>): Promise<void> {
  // The Java options come back apart from the count of imported settings. They are stored only
  // further down, after the player has agreed.
  const done = await api.settings.import()
  if (!('imported' in done)) return
  const options = Object.entries(done.javaOptions)
  // With no options in the file the question is skipped and `agreed` is false. The dialog gets
  // only the values, while `setSettings` gets the pairs of key and value.
  const agreed = options.length > 0 && (await askForJavaOptions(options.map(([, line]) => line)))
  if (agreed) await setSettings(options)
  // Three imported settings and two Java options make 5 if the player agrees and 3 if not.
  const changed = done.imported + (agreed ? options.length : 0)
  const more =
    'The file also wants to share more about you. That stays off, unless you change it under Privacy.'
  // Also reached when the player has just refused the Java options and nothing else was imported.
  // A wish to share more takes precedence over the usual reason, so that it isn't passed over.
  if (changed === 0) {
    const reason = 'Everything in this file that fits here is set already.'
    toast.info('No setting has changed', done.wantsMore ? more : reason)
    return
  }
  const count = `${formatCount(changed, 'setting')} changed.`
  toast.success('Settings imported', done.wantsMore ? `${count} ${more}` : count)
  // The fields of the open page still show the old ones.
  if (currentId() === 'settings') await reload()
}

function askForJavaOptions(lines: readonly string[]): Promise<boolean> {
  return modal.confirm({
    name: 'java-options',
    title: 'Use its Java options, too?',
    icon: 'alert',
    message:
      'Options like these can start other programs on your computer. Use them only if you know what each of them does.',
    // Each on its own line, so that none hides behind many spaces.
    body: el('pre', { class: 'sent-report', text: lines.flatMap(splitArguments).join('\n') }),
    confirmLabel: 'Use them',
    cancelLabel: 'Leave them out',
  })
}

/** Asks, then switches all mods of the selected instance. Blocked ones stay off. */
export async function switchAllMods({ api }: Pick<Context, 'api'>, enabled: boolean): Promise<void> {
  const verb = enabled ? 'Switch on' : 'Switch off'
  // Fixed before the question is asked. The confirmation then acts on the instance that the dialog
  // described, even if another one is selected meanwhile.
  const selected = instance()
  // An empty text if no other instance shares these mods; the dialog then leaves out the sentence
  // about them.
  const sharers = esc(sharersOf(selected))
  const effect = enabled
    ? 'All mods in this instance load next time you play. Blocked ones stay off, and so do older versions of others.'
    : 'The next game starts without them, and worlds that need them lose what they have added. Their files stay where they are.'
  await modal.confirm({
    name: 'switch-all-mods',
    title: `${verb} all mods?`,
    message: sharers ? `${effect} The same goes for ${sharers}, where the mods are the same.` : effect,
    confirmLabel: `${verb} all`,
    tone: enabled ? 'primary' : 'danger',
    // The work happens only here, so cancelling the dialog changes nothing.
    onConfirm: async () => {
      const instanceId = selected?.id
      // Without a selected instance the spread adds nothing, and the request has no `instanceId`
      // at all rather than an undefined one.
      tellSwitched(await api.mods.setEnabledBulk({ enabled, ...(instanceId && { instanceId }) }), enabled)
    },
  })
}

/**
 * Shows exactly one toast. Failures come first, then the plain result, then the blocked mods, so
 * blocked ones aren't mentioned when something failed.
 */
function tellSwitched({ changed, blocked, blockedNames, failed }: BulkToggleResult, enabled: boolean): void {
  const title = `${formatCount(changed, 'mod')} switched ${enabled ? 'on' : 'off'}`
  const [first] = failed
  if (first) {
    const count = formatCount(failed.length, 'mod')
    // With three mods switched and two failed, the title counts the two, and the message begins
    // with the three, followed by the reason of the first failure only.
    const others = changed > 0 ? `${title}. ` : ''
    toast.error(`Couldn’t switch ${enabled ? 'on' : 'off'} ${count}`, others + first.reason)
    return
  }
  if (blocked === 0) {
    if (changed > 0) toast.success(title)
    else toast.info('Nothing to switch', `There’s no mod here that is ${enabled ? 'off' : 'on'}.`)
    return
  }
  // Also used when nothing was switched because all that was left is blocked: the title then
  // counts 0, and the names explain why.
  toast.warn(title, `${blocked} stayed off: ${esc(formatSome(blockedNames))}.`)
}
