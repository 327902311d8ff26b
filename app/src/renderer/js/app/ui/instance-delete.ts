/*
 * Asks the player to confirm deleting an instance, spelling out what happens to its files, and
 * then removes it. The files are looked up first, and two sentence builders turn that record into
 * a text on what is lost and what stays. The text is rebuilt whenever the toggle flips and once
 * more after confirming, when the files are read again. Removal goes ahead only if the text still
 * matches what the player agreed to, and the reply then updates the store.
 */
import type { InstanceFiles, InstanceView } from '../../../../shared/records/instances.js'
import { el, panel, settingRow, toggle } from '../../components/widgets/index.js'
import { esc, formatCount, formatSome, setChildren } from '../../core/dom.js'
import * as modal from '../../core/modal.js'
import * as toast from '../../core/toast.js'
import { NO_WAY_BACK, namesOf, sharersOf } from '../instances.js'
import { attempt, patch, store } from '../state.js'
import { context } from './current.js'

/** Whoever doesn't find a world among the names may think that it stays. */
const WORLDS_NAMED = 10

/** Removes an instance from the launcher, and deletes its files if the player wants that. */
export async function instanceDelete(instance?: InstanceView | null): Promise<void> {
  if (!instance) return
  const { api } = context()
  const { id } = instance
  // One instance has to remain, because after a removal another one becomes the selected one.
  if (store.state.instances.list.length <= 1) {
    toast.info('Your only instance', 'Create another one first, then you can delete this one.')
    return
  }
  const found = await attempt(api.instances.files({ id }), {
    title: `Couldn’t look into the folder of ${instance.name}`,
  })
  if (!found.ok) return
  // Reassigned on confirming, so `showOutcome` reads the newest record each time it runs.
  let files = found.value

  let deleteFiles = false
  const outcome = el('div', { class: 'grid', role: 'status' })
  const showOutcome = (): void => {
    const lost = deleteFiles ? lossOf(files) : ''
    const rest = remainderOf(instance, files, deleteFiles)
    setChildren(
      outcome,
      lost && el('p', { class: 'note note--final', text: lost }),
      (rest || !lost) && el('p', { class: 'note', text: rest || 'It has no files.' }),
    )
  }
  showOutcome()
  const choice = toggle({
    onChange: on => {
      deleteFiles = on
      showOutcome()
    },
  })
  // Without a folder of its own the toggle isn't offered, so `deleteFiles` stays false.
  const body = el('div', { class: 'grid' }, [
    files.folder &&
      panel({
        plain: true,
        tight: true,
        body: settingRow({
          title: 'Delete its files too?',
          hint: files.folder,
          control: choice,
          danger: true,
        }),
      }),
    outcome,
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
      // The wording itself is compared, so only changes the player would read about count: a third
      // world does, another screenshot doesn't. Flipping the toggle during the new lookup changes
      // the wording too.
      const agreed = outcome.textContent
      // A game that was still running when the dialog opened may have made a world since.
      files = await api.instances.files({ id })
      showOutcome()
      if (outcome.textContent !== agreed) {
        throw new Error('Its files have changed meanwhile. Read again what happens to them.')
      }
      const { list, instance: selected } = await api.instances.remove({ id, deleteFiles })
      patch({ instances: { list, selectedId: selected.id } })
      toast.success('Instance deleted', esc(instance.name))
    },
  })
}

/** The worlds and backups of the instance's own folder. */
function contentOf({ worlds, worldNames, backups }: InstanceFiles): string {
  // Zero counts drop out: no worlds and 3 backups leaves only the backups, without "and". With
  // neither, the result is empty, and both callers test for that.
  return [
    worlds > 0 && `${formatCount(worlds, 'world')} (${formatSome(worldNames, WORLDS_NAMED)})`,
    backups > 0 && formatCount(backups, 'backup'),
  ]
    .filter(Boolean)
    .join(' and ')
}

/** What is deleted for good. */
function lossOf(files: InstanceFiles): string {
  if (!files.folder) return ''
  // The hint about screenshots appears only if nothing was found and nothing is unreadable.
  // Otherwise "No worlds were found" would clash with the sentence on unreadable worlds in
  // `remainderOf`.
  const found = contentOf(files)
  // Players also keep things there that nobody can recognise.
  const others =
    found || files.unread !== null
      ? ''
      : ' No worlds were found there, but there may be screenshots, maps and building plans.'
  return `This folder is deleted with everything in it${found && `, including ${found}`}.${others} You can’t get it back.`
}

/** What happens to the other files. */
function remainderOf(instance: InstanceView, files: InstanceFiles, deleteFiles: boolean): string {
  const { folder, elsewhere, unread, returns } = files
  const sentences: string[] = []
  if (folder && !deleteFiles) {
    sentences.push(`This folder stays, with ${contentOf(files) || 'everything'} in it.`)
    if (returns) sentences.push(`A new instance called “${instance.name}” takes it over.`)
  }
  // The toggle has no influence here: a game folder elsewhere stays even when the instance's own
  // folder is deleted.
  if (elsewhere) {
    const sharers = sharersOf(instance)
    const more = elsewhere.worlds > 0 ? `, with ${formatCount(elsewhere.worlds, 'world')} in it` : ''
    sentences.push(`The game folder ${elsewhere.folder} stays${more}.`)
    if (sharers) sentences.push(`It also belongs to ${sharers}.`)
    // Sharers without a version are left out. If this one has 1.20 and its sharers have 1.20 and
    // 1.21, only the last is named.
    const others = store.state.instances.list.filter(
      ({ id, version }) => instance.sharesWith.includes(id) && version && version !== instance.version,
    )
    // Play then starts one of them.
    if (others.length > 0 && elsewhere.worlds > 0)
      sentences.push(
        `${namesOf(others)} ${others.length > 1 ? 'have' : 'has'} another version. ${NO_WAY_BACK}`,
      )
  }
  if (unread !== null) sentences.push(`There may also be worlds in ${unread}, which can’t be read.`)
  return sentences.join(' ')
}
