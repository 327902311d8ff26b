/*
 * Asks the player whether other versions of a mod should be switched off, and words the news about
 * versions that already are. The question ends without a request if the list is empty; otherwise
 * the back end is only called from the dialog's confirm handler. Names stay plain text until they
 * are put into markup, where they are escaped.
 */
import type { OtherVersion } from '../../../shared/records/mods.js'
import { esc, formatSome } from '../core/dom.js'
import * as modal from '../core/modal.js'
import type { Context } from './context.js'
import { instance } from './state.js'

/** With two versions of a mod, the game uses the newer one or doesn't start, whichever the player wanted. */
export async function offerToReplace(
  { api }: Pick<Context, 'api'>,
  others: readonly OtherVersion[],
  instanceId: string | undefined,
): Promise<void> {
  const [first] = others
  if (!first) return
  const list = others.map(nameWithVersion).join(', ')
  const own = instance(instanceId)
  // The instance is named only if it differs from the one that `instance()` gives without an id.
  const place = own && own !== instance() ? ` in ${esc(own.name)}` : ''
  await modal.confirm({
    name: 'other-versions',
    title: others.length > 1 ? 'Switch off the other versions?' : 'Switch off the other version?',
    icon: 'package',
    message: `${esc(list)} ${others.length > 1 ? 'are' : 'is'} still on${place}, and the game can use only one version of a mod.${riskOf(others)}`,
    tone: 'primary',
    confirmLabel: others.length > 1 ? 'Switch them off' : `Switch off ${nameWithVersion(first)}`,
    cancelLabel: others.length > 1 ? 'Keep all' : 'Keep both',
    onConfirm: async () => {
      // One request at a time: if one fails, the loop ends, so earlier versions are off and later
      // ones still on.
      for (const { id } of others)
        await api.mods.setEnabled({ id, enabled: false, ...(instanceId && { instanceId }) })
    },
  })
}

/** What to add to the news of an install, as markup. */
export function tellSwitchedOff(others: readonly OtherVersion[]): string {
  if (others.length === 0) return ''
  const list = esc(formatSome(others.map(nameWithVersion)))
  return `${list} can’t run in this version of the game, so ${others.length > 1 ? 'they’re' : 'it’s'} off now.`
}

/**
 * Starts with a space because it directly follows a full stop. The wording counts only the missed
 * versions: with three others, one of them missed, it says “is newer”.
 */
function riskOf(others: readonly OtherVersion[]): string {
  const newer = others.filter(({ isMissed }) => isMissed)
  if (newer.length === 0) return ''
  const list = esc(newer.map(nameWithVersion).join(', '))
  return newer.length === 1
    ? ` ${list} is newer than what you’ve installed: without it, your worlds lose what only it has added.`
    : ` ${list} are newer than what you’ve installed: without them, your worlds lose what only they have added.`
}

function nameWithVersion({ displayName, version }: OtherVersion): string {
  return version ? `${displayName} ${version}` : displayName
}
