import type { InstanceView } from '../../../../shared/records/instances.js'
import { el, panel, settingRow, toggle } from '../../components/widgets/index.js'
import { esc } from '../../core/dom.js'
import * as modal from '../../core/modal.js'
import * as toast from '../../core/toast.js'
import { patch, store } from '../state.js'
import { context } from './current.js'

const KEPT = 'Worlds, mods and screenshots stay in this folder.'
const LOST = 'Its worlds, mods and screenshots are deleted too. You can’t get them back.'

/** Removes an instance from the launcher, and deletes its files if the player wants that. */
export async function instanceDelete(instance?: InstanceView | null): Promise<void> {
  if (!instance) return
  if (store.state.instances.list.length <= 1) {
    toast.info('Your only instance', 'Create another one first, then you can delete this one.')
    return
  }

  let deleteFiles = false
  const note = el('p', { class: 'note', text: KEPT })
  const files = toggle({
    onChange: on => {
      deleteFiles = on
      // The launcher never deletes a game folder that the player has chosen.
      note.textContent = on && !instance.gameDirOverride ? LOST : KEPT
    },
  })
  const body = el('div', { class: 'grid' }, [
    panel({
      plain: true,
      tight: true,
      body: settingRow({
        title: 'Delete its files too?',
        hint: instance.gameDir,
        control: files,
        danger: true,
      }),
    }),
    note,
  ])
  await modal.confirm({
    name: 'delete-instance',
    title: `Delete “${instance.name}”?`,
    icon: 'trash',
    message: 'It disappears from the launcher.',
    body,
    confirmLabel: 'Delete',
    cancelLabel: 'Keep it',
    onConfirm: async () => {
      const { list, instance: selected } = await context().api.instances.remove({
        id: instance.id,
        deleteFiles,
      })
      patch({ instances: { list, selectedId: selected.id } })
      toast.success('Instance deleted', esc(instance.name))
    },
  })
}
