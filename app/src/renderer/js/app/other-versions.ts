import type { ListedMod, ModInstallReply } from '../../../shared/records/mods.js'
import { esc } from '../core/dom.js'
import * as modal from '../core/modal.js'
import type { Context } from './context.js'

type Installed = Pick<ModInstallReply, 'installed' | 'mods' | 'instanceId'>

/** With two versions of a mod, the game uses the newer one or doesn't start, whichever the player wanted. */
export async function offerToReplace({ api }: Pick<Context, 'api'>, result: Installed): Promise<void> {
  const others = otherVersions(result)
  const [first] = others
  if (!first) return
  const list = others.map(nameWithVersion).join(', ')
  const risk = others.some(({ addsContent }) => addsContent)
    ? ' If you go back to an older one, your worlds lose what only the newer one has added.'
    : ''
  await modal.confirm({
    name: 'other-versions',
    title: others.length > 1 ? 'Switch off the other versions?' : 'Switch off the other version?',
    icon: 'package',
    message: `${esc(list)} ${others.length > 1 ? 'are' : 'is'} still on, and the game can use only one version of a mod.${risk}`,
    tone: 'primary',
    confirmLabel: others.length > 1 ? 'Switch them off' : `Switch off ${nameWithVersion(first)}`,
    cancelLabel: 'Keep both',
    onConfirm: async () => {
      const { instanceId } = result
      for (const { id } of others) await api.mods.setEnabled({ id, enabled: false, instanceId })
    },
  })
}

/** The mods that are on although another version of them has just been installed. */
function otherVersions({ installed, mods }: Installed): ListedMod[] {
  const names = new Set(installed.map(({ name }) => name))
  const identified = mods.filter(({ enabled, modId }) => enabled && modId)
  const keyOf = ({ loader, modId }: ListedMod) => `${loader}/${modId}`
  const chosen = new Map(
    identified.filter(({ fileName }) => names.has(fileName)).map(mod => [keyOf(mod), mod]),
  )
  return identified.filter(mod => (chosen.get(keyOf(mod)) ?? mod) !== mod)
}

function nameWithVersion({ displayName, version }: ListedMod): string {
  return version ? `${displayName} ${version}` : displayName
}
