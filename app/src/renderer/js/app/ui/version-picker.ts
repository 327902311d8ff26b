import type { InstanceView } from '../../../../shared/records/instances.js'
import type { VersionEntry, VersionListing } from '../../../../shared/records/versions.js'
import {
  button,
  el,
  formatRelative,
  iconButton,
  searchField,
  segmented,
  setLabel,
  statusLine,
} from '../../components/widgets/index.js'
import { esc, formatCount, formatNumber, messageOf } from '../../core/dom.js'
import { isCancelled } from '../../core/ipc.js'
import * as modal from '../../core/modal.js'
import * as toast from '../../core/toast.js'
import { announceDownload } from '../download-toast.js'
import { NO_WAY_BACK } from '../instances.js'
import { currentId } from '../router.js'
import { instance as instanceById, play, playInstance, refresh } from '../state.js'
import { context } from './current.js'
import { instanceCreator } from './instance-creator.js'
import { versionList } from './version-list.js'

type Filter = 'release' | 'other' | 'all'

const FILTERS = [
  { value: 'release', label: 'Releases' },
  { value: 'other', label: 'Snapshots' },
  { value: 'all', label: 'All' },
] as const

/** Chooses the game version of an instance and installs it if its files aren't there. */
export async function versionPicker({ instance }: { instance?: InstanceView | null } = {}): Promise<void> {
  const target = instance ?? playInstance()
  if (!target) return instanceCreator()

  const picker = catalogue(target)
  // A dialog that is closed while it works only settles afterwards.
  const isOpen = () => picker.node.isConnected && !picker.node.closest('[data-leaving]')
  const closed = modal.open({
    name: 'versions',
    title: `Game version for ${target.name}`,
    icon: 'download',
    width: 'wide',
    confirmLabel: 'Use this version',
    body: picker.node,
    onConfirm: () => useVersion(target, picker.chosen(), isOpen),
  })
  picker.focus()
  await closed
  refresh().catch(() => {})
}

/**
 * Play goes on starting the instance that the player has selected. `wanted` returns false once they have cancelled. After
 * that, nothing is installed.
 */
async function useVersion(
  instance: InstanceView,
  version: string | null,
  wanted: () => boolean,
): Promise<void> {
  if (!version) throw new Error('Choose a version from the list first.')
  const { api } = context()
  const { id: instanceId } = instance
  await api.versions.pick({ id: version, instanceId })
  const ready = await api.versions.installed({ id: instanceId }).then(
    reply => reply.ready,
    () => false,
  )
  if (!wanted()) {
    // The next game would convert the player's worlds.
    toast.info('Version changed', `It was too late to cancel: ${esc(instance.name)} has ${esc(version)} now.`)
    return
  }
  if (ready) {
    toast.success('Ready to play', `${esc(version)} is already installed.`)
    return
  }
  if (play().running && play().instanceId === instance.id) {
    toast.info('Version changed', `Close the game, then press Play to install ${esc(version)}.`)
    return
  }
  const where = currentId() === 'home' ? '' : ' The home page shows how far it is.'
  toast.info('Installing', `${esc(version)} is on its way.${where}`)
  void install({ version, instanceId })
}

/** Keeps running after the dialog has closed. The player stays where they are; the home page shows the progress. */
async function install({ version, instanceId }: { version: string; instanceId: string }): Promise<void> {
  try {
    const { summary } = await context().api.versions.install({ version, instanceId })
    if (summary.cancelled) {
      const target = instanceById(instanceId)
      // The next game would convert the player's worlds. The choice of another version also cancels this install.
      if (target?.version === version) {
        const message = `${esc(target.name)} still has ${esc(version)}, and Play installs it. To go back, change the version again.`
        toast.info('Only the download was cancelled', message)
      }
      return
    }
    if (summary.failed.length > 0) {
      const missing = formatCount(summary.failed.length, 'file')
      toast.error(`${version} isn’t complete`, `${missing} couldn’t be downloaded. Press Play to try again.`)
      return
    }
    const files = summary.files > 0 ? ` (${formatNumber(summary.files)} files)` : ''
    announceDownload('Ready to play', `${esc(version)} is installed${files}.`)
  } catch (error) {
    if (isCancelled(error)) return
    toast.error(`Couldn’t install ${version}`, messageOf(error, 'Try again in a moment.'))
  }
}

/** The dialog's body: the list of versions, and the chosen one. */
function catalogue(instance: InstanceView) {
  const { api } = context()
  let listing: VersionListing | null = null
  let installed: ReadonlySet<string> = new Set()
  let chosen: string | null = instance.version || null
  let filter: Filter = 'release'
  /** Number of the latest request for the list. Its outcome is the one that counts. */
  let asked = 0
  let loading = false
  /** Why the latest request failed. */
  let trouble = ''

  const noWayBack = el('p', { class: 'note', text: NO_WAY_BACK })
  const status = el('div', { class: 'versions__status' })
  const reload = iconButton('refresh', { tip: 'Refresh the list', onClick: () => load(true) })
  reload.dataset.act = 'refresh'
  const newest = button({ label: 'Newest', size: 'sm', tone2: 'versions__newest', onClick: chooseNewest })
  const search = searchField({
    placeholder: 'Search versions…',
    onInput: () => {
      drawList()
      list.node.scrollTop = 0
    },
  })
  search.input.addEventListener('keydown', event => {
    // Move the focus into the list, where pressing Enter again chooses a version.
    if (event.key !== 'ArrowDown' && event.key !== 'Enter') return
    event.preventDefault()
    list.focus()
  })
  const kinds = segmented({
    value: filter,
    label: 'Show',
    options: FILTERS,
    onChange: value => {
      filter = value
      drawList()
      list.reveal()
    },
  })
  const list = versionList(id => {
    chosen = id
    drawList()
  })

  async function load(force = false): Promise<void> {
    const request = ++asked
    loading = true
    trouble = ''
    drawStatus()
    drawList()
    let reason = ''
    const reply = await api.versions.manifest(force ? { force } : {}).catch(error => {
      reason = messageOf(error, 'Check your internet connection, then refresh the list.')
      return null
    })
    const isLast = request === asked
    // An older answer is better than none.
    if (!isLast && (listing || !reply)) return
    loading = !isLast
    trouble = reason
    const first = listing === null
    listing = reply ?? listing
    drawStatus()
    drawList()
    if (!first) return
    // If the instance uses a snapshot, list the snapshots, so that the player can keep it.
    const present = listing?.versions.find(({ id }) => id === chosen)
    if (present && !isRelease(present) && search.input.value === '') show('other')
    else list.reveal()
  }

  function latest(): string | null {
    return listing?.latest.release ?? listing?.versions.find(isRelease)?.id ?? null
  }

  function chooseNewest(): void {
    search.input.value = ''
    chosen = latest()
    show('release')
  }

  /** Clicks the filter's own button, so that the highlight moves too. */
  function show(kind: Filter): void {
    kinds.querySelectorAll('button')[FILTERS.findIndex(({ value }) => value === kind)]?.click()
  }

  function drawStatus(): void {
    status.replaceChildren(statusLine(statusItems()))
    reload.dataset.busy = String(loading && asked > 1)
    const id = latest()
    newest.disabled = id === null
    setLabel(newest, `Newest: ${id ?? '—'}`)
  }

  function statusItems() {
    if (trouble) return [{ text: 'Couldn’t load the list', tone: 'bad' } as const]
    if (!listing) return ['Loading the versions…']
    const { versions, stale, fetchedAt } = listing
    const time = new Date(fetchedAt).toLocaleTimeString([], { hour: 'numeric', minute: '2-digit' })
    return [
      formatCount(versions.length, 'version'),
      formatCount(versions.filter(isRelease).length, 'release'),
      stale ? `saved copy, updated ${formatRelative(fetchedAt)}` : `updated ${time}`,
    ]
  }

  function matching(): VersionEntry[] {
    const query = search.input.value.trim().toLowerCase()
    return (listing?.versions ?? []).filter(
      entry =>
        (filter === 'all' || isRelease(entry) === (filter === 'release')) &&
        entry.id.toLowerCase().includes(query),
    )
  }

  function drawList(): void {
    list.show({ entries: matching(), installed, chosen, empty: emptyText() })
  }

  /**
   * The chosen version, unless search or filter hide it: the player can't want what they can't see. Until the list
   * has loaded, it's the present version.
   */
  function visibleChoice(): string | null {
    return !listing || matching().some(({ id }) => id === chosen) ? chosen : null
  }

  function emptyText(): string {
    if (listing && filter === 'all') return 'No version matches. Try fewer letters.'
    if (listing) return 'No version matches here. Look under “All”, or try fewer letters.'
    if (loading) return 'Loading the versions…'
    return trouble
  }

  void load()
  if (instance.lastPlayed === 0) {
    // Players also bring worlds, or choose a folder that has some.
    noWayBack.hidden = true
    api.instances.files({ id: instance.id }).then(
      ({ worlds, elsewhere }) => {
        noWayBack.hidden = worlds + (elsewhere?.worlds ?? 0) === 0
      },
      () => {},
    )
  }
  api.versions.installed({ id: instance.id }).then(
    reply => {
      installed = new Set(reply.games)
      drawList()
    },
    () => {},
  )

  return {
    node: el('div', { class: 'versions' }, [
      el('div', { class: 'row' }, [status, reload, newest]),
      el('div', { class: 'row' }, [search, kinds]),
      list.node,
      noWayBack,
    ]),
    chosen: visibleChoice,
    focus: () => search.input.focus(),
  }
}

function isRelease({ type }: Pick<VersionEntry, 'type'>): boolean {
  return type === 'release'
}
