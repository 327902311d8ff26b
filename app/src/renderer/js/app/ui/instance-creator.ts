import { dropdown, el, field, textField } from '../../components/widgets/index.js'
import { confirmOnEnter } from '../../core/confirm-on-enter.js'
import { esc, formatCount } from '../../core/dom.js'
import * as modal from '../../core/modal.js'
import * as toast from '../../core/toast.js'
import { NO_WAY_BACK, namesOf, ownThings } from '../instances.js'
import { patch, settings, store } from '../state.js'
import { context } from './current.js'

const OFFERED = 40
/**
 * How long the dialog waits for the list of versions. The list is nearly always cached, and on a slow connection
 * the player can start without it.
 */
const PATIENCE = 400 // ms

/** True from the click until the dialog closes, so that a second click does nothing. */
let busy = false

/** Creates an instance, selects it and shows it among the others. */
export async function instanceCreator(): Promise<void> {
  if (busy) return
  busy = true
  try {
    await create()
  } finally {
    busy = false
  }
}

async function create(): Promise<void> {
  const { api, router, go } = context()
  const choices: { value: string; label: string }[] = []
  let version = ''
  let newest = ''
  // Those with a folder of their own choice don't share it.
  const others = store.state.instances.list.filter(({ gameDirOverride }) => !gameDirOverride)
  const isShared = settings('minecraft.useInstanceGameDir') === false
  const [latest] = isShared ? others.toSorted((one, other) => other.lastPlayed - one.lastPlayed) : []
  const sharedVersion = latest?.version ?? ''
  /** In which the worlds that it takes over or shares were played. A newer one would convert them for good. */
  let earlier = sharedVersion
  /** The name for which the player sees what it takes over. */
  let lookedUp = ''

  const versions = dropdown({ options: choices, onChange: id => (version = id) })
  const versionField = field({ label: 'Game version', control: versions, hint: ' ' })
  const hint = versionField.querySelector('.field__hint')
  const offer = (releases: readonly string[], missing: string, advice: string): void => {
    newest = releases[0] ?? ''
    version = earlier || newest
    const offered = releases.length > 0 ? releases : ['']
    choices.splice(0, Infinity, ...offered.map(id => ({ value: id, label: id || missing })))
    versions.disabled = releases.length === 0
    showVersion()
    if (hint) hint.textContent = advice
  }
  const showVersion = (): void => {
    if (!choices.some(({ value }) => value === version)) choices.unshift({ value: version, label: version })
    versions.refresh(version)
  }

  offer([], 'Loading the versions…', 'You can also choose it later.')
  const listed = api.versions.manifest().then(
    ({ versions }) => versions.filter(({ type }) => type === 'release').slice(0, OFFERED),
    () => [],
  )
  const filled = listed.then(releases => {
    if (releases.length === 0) {
      offer([], 'No versions available', 'Couldn’t load the list. Create the instance now and choose later.')
    } else {
      offer(
        releases.map(({ id }) => id),
        '',
        'The newest releases. You can choose a snapshot later.',
      )
    }
  })
  await Promise.race([filled, new Promise(resolve => setTimeout(resolve, PATIENCE))])

  const name = textField({ placeholder: 'Winter world', onInput: () => void lookForLeftover() })
  const note = textField({ placeholder: 'Optional, shown on its card' })
  name.maxLength = 60
  const leftover = el('p', { class: 'note', role: 'status', hidden: true })
  /** A removed instance of this name may have left its worlds. */
  async function lookForLeftover(): Promise<void> {
    const wanted = name.value
    const found = await api.instances.leftover({ name: wanted }).catch(() => null)
    if (wanted !== name.value) return
    lookedUp = wanted
    leftover.hidden = !found
    const before = earlier
    earlier = found?.version ?? sharedVersion
    // The player may have chosen another one.
    if (earlier !== before && (earlier || version === before)) version = earlier || newest
    showVersion()
    if (!found) return
    const worlds = formatCount(found.worlds, 'world')
    const played = earlier && ` It was last played in ${earlier}.`
    leftover.textContent = `A removed instance has left the folder ${found.folder}, with ${worlds} in it. The new one takes it over.${played}`
  }
  const created = await modal.open({
    name: 'new-instance',
    title: 'New instance',
    icon: 'cube',
    message: esc(`It gets ${ownThings(namesOf(others) || undefined)}.${isShared ? ` ${NO_WAY_BACK}` : ''}`),
    confirmLabel: 'Create',
    body: confirmOnEnter(
      el('div', { class: 'grid' }, [
        field({ label: 'Name', control: name }),
        leftover,
        versionField,
        field({ label: 'Note', control: note }),
      ]),
    ),
    onConfirm: async () => {
      if (!name.value.trim()) {
        name.focus()
        throw new Error('Give it a name first.')
      }
      // On a slow disk, a player can be faster than the look for old worlds.
      if (lookedUp !== name.value) {
        await lookForLeftover()
        if (!leftover.hidden)
          throw new Error(
            'A removed instance of this name has left files. Read under the name what the new one takes over, then create it.',
          )
      }
      return api.instances.create({ name: name.value.trim(), version, note: note.value.trim() })
    },
  })
  if (created === null || created === true) return
  const { instance, list } = created
  patch({ instances: { list, selectedId: instance.id } })
  toast.success('New instance', `${esc(instance.name)} was created.`)
  if (router.currentId() !== 'instances') go('instances', { focus: 'selected' }, { keepScroll: false })
}
