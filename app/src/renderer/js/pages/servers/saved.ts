import type {
  DirectoryEntry,
  PingResult,
  ServerInput,
  ServerView,
} from '../../../../shared/records/servers.js'
import { addressOf, addressProblem } from '../../../../shared/server-address.js'
import type { PageContext } from '../../app/context.js'
import { attempt } from '../../app/state.js'
import { esc, formatCount } from '../../core/dom.js'
import * as modal from '../../core/modal.js'
import { playerCount, unlessOld } from './groups.js'

/** The saved servers, and what the player can do with them. */
export interface SavedServers {
  readonly list: readonly ServerView[]
  /** The launcher's own list of servers, for the search. */
  readonly builtin: readonly DirectoryEntry[]
  /** The result of the latest ping, no matter what started it. Null once it is old. */
  pingOf(server: ServerView): PingResult | null
  load(): Promise<void>
  /** Rejects with the reason if the back end refuses the server. */
  add(server: ServerInput): Promise<void>
  openAddDialog(): Promise<void>
  openEditDialog(server: ServerView): Promise<void>
  toggleFavourite(server: ServerView): Promise<void>
  remove(server: ServerView): Promise<void>
  ping(server: ServerView): Promise<void>
  pingAll(): Promise<void>
  /** Starts the game and joins the server. */
  connect(server: ServerView): Promise<void>
  copyAddress(server: ServerView): Promise<void>
}

const NAME = { name: 'name', label: 'Name' }
const ADDRESS = { name: 'address', label: 'Address', placeholder: 'play.example.com' }
const TAGS = {
  name: 'tags',
  label: 'Tags',
  placeholder: 'survival, friends',
  hint: 'Up to four, separated by commas. Servers with the same tag are grouped together.',
}
const NOTE = { name: 'note', label: 'Note', placeholder: 'Anything worth remembering' }

/** Calls `changed` whenever the list changes. */
export function savedServers({ api, store, toast, ui }: PageContext, changed: () => void): SavedServers {
  let list: readonly ServerView[] = []
  let builtin: readonly DirectoryEntry[] = []
  /** For each server whose star is being saved, what the player wants. */
  const wishes = new Map<string, boolean>()

  function show(next: readonly ServerView[]): void {
    list = next
    changed()
  }

  function pingOf(server: ServerView): PingResult | null {
    return unlessOld(store.state.serverPings[server.id] ?? server.ping)
  }

  async function load(): Promise<void> {
    const reply = await attempt(api.servers.list(), { title: 'Couldn’t read your servers' })
    if (reply.ok) builtin = reply.value.directory
    show(reply.ok ? reply.value.servers : list)
  }

  async function add(input: ServerInput): Promise<void> {
    const { server, list } = await api.servers.add(input)
    show(list)
    toast.success('Server added', esc(`${server.name} · ${answerOf(server.ping)}`))
  }

  async function openAddDialog(): Promise<void> {
    await modal.form({
      name: 'add-server',
      title: 'Add a server',
      icon: 'server',
      confirmLabel: 'Add server',
      tone: 'primary',
      fields: [ADDRESS, { ...NAME, placeholder: 'Leave empty to use the address' }, TAGS, NOTE],
      validate: ({ address }) => addressProblem(address),
      submit: values => add(texts(values)),
    })
  }

  async function openEditDialog(server: ServerView): Promise<void> {
    await modal.form({
      name: 'edit-server',
      title: `Edit ${server.name}`,
      icon: 'server',
      confirmLabel: 'Save',
      tone: 'primary',
      fields: [
        { ...NAME, value: server.name },
        { ...ADDRESS, value: addressOf(server) },
        { ...TAGS, value: server.tags.join(', ') },
        { ...NOTE, value: server.note },
      ],
      validate: ({ name, address }) => (name ? addressProblem(address) : 'A server needs a name.'),
      submit: async values => {
        const { server: saved, list } = await api.servers.update({ id: server.id, patch: texts(values) })
        show(list)
        toast.success('Server saved', esc(saved.name))
        // The old ping belongs to the old address.
        if (addressOf(saved) !== addressOf(server)) api.servers.ping({ id: server.id }).catch(() => {})
      },
    })
  }

  async function toggleFavourite({ id, name, favourite }: ServerView): Promise<void> {
    const isRunning = wishes.has(id)
    wishes.set(id, !(wishes.get(id) ?? favourite))
    // A running request is followed by one for the player's latest choice.
    if (isRunning) return
    let saved = favourite
    let isAccepted = true
    while (isAccepted && saved !== wishes.get(id)) {
      const request = api.servers.update({ id, patch: { favourite: !saved } })
      const reply = await attempt(request, { title: 'Couldn’t change the favourite' })
      isAccepted = reply.ok
      if (!reply.ok) continue
      list = reply.value.list
      saved = !saved
    }
    wishes.delete(id)
    changed()
    if (isAccepted) toast.info(saved ? `${name} is a favourite now` : 'No longer a favourite')
  }

  async function remove({ id, name }: ServerView): Promise<void> {
    await modal.confirm({
      name: 'remove-server',
      title: `Remove ${name}?`,
      icon: 'trash',
      message: 'It’s only removed from this list. Your things on the server stay.',
      confirmLabel: 'Remove',
      cancelLabel: 'Keep it',
      onConfirm: async () => {
        show((await api.servers.remove({ id })).list)
        toast.success('Server removed', esc(name))
      },
    })
  }

  async function ping({ id }: ServerView): Promise<void> {
    const reply = await attempt(api.servers.ping({ id }), { title: 'Couldn’t ping the server' })
    const server = reply.ok ? reply.value.server : undefined
    if (!server) return
    const tell = server.ping?.online ? toast.success : toast.warn
    tell(server.name, esc(answerOf(server.ping)))
  }

  async function pingAll(): Promise<void> {
    if (list.length === 0) {
      toast.info('No servers to ping', 'Add one first.')
      return
    }
    toast.info('Pinging your servers', 'Each shows who is on as soon as it answers.')
    await attempt(api.servers.pingAll(), { title: 'Couldn’t ping the servers' })
  }

  async function copyAddress(server: ServerView): Promise<void> {
    const { ok } = await attempt(navigator.clipboard.writeText(addressOf(server)), { silent: true })
    if (ok) toast.success('Address copied', esc(addressOf(server)))
  }

  return {
    get list() {
      return list
    },
    get builtin() {
      return builtin
    },
    pingOf,
    load,
    add,
    openAddDialog,
    openEditDialog,
    toggleFavourite,
    remove,
    ping,
    pingAll,
    connect: ui.quickConnect,
    copyAddress,
  }
}

/** Describes the result of a ping in a few words. */
function answerOf(ping: PingResult | null): string {
  if (!ping) return 'No answer yet'
  return ping.online ? `${formatCount(playerCount(ping), 'player')} online` : ping.error
}

function texts(values: modal.FormValues) {
  const text = (name: string) => String(values[name] ?? '')
  return { address: text('address'), name: text('name'), tags: text('tags'), note: text('note') }
}
