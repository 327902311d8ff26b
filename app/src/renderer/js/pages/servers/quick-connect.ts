/*
 * Offers two quick ways to a server: a field for pinging any address, and a row of chips that
 * connect with one click. `update` lets `candidates` choose from the saved servers, fetches or
 * creates the chip for each and puts their nodes in the row. A typed address goes through
 * `pingTyped` to `showPing`, which writes the answer below the row.
 */
import type { ServerView } from '../../../../shared/records/servers.js'
import { addressOf } from '../../../../shared/server-address.js'
import type { PageContext } from '../../app/context.js'
import { versionText } from '../../app/instances.js'
import { playInstance } from '../../app/state.js'
import { netGate } from '../../components/net-gate.js'
import { button, iconButton, panel, textField, tipWhenCut } from '../../components/widgets/index.js'
import { arrange, el, formatCount, icon, setAttributes, setText } from '../../core/dom.js'
import { playerCount } from './groups.js'
import { showPing } from './ping-result.js'
import type { SavedServers } from './saved.js'

const OF_EACH = 3
/**
 * Three favourites and three recent servers could make six, so the one played longest ago drops
 * out.
 */
const MAX_CHIPS = 5

/** One line: an address to ping, and the servers that are one click away. */
export function quickConnect(
  { api }: PageContext,
  servers: SavedServers,
): { node: HTMLElement; update(): void } {
  /** Number of the latest ping. Answers to earlier ones are ignored. */
  let latest = 0
  // Keyed by server id, so that a chip keeps its element between updates. A chip that leaves the
  // row stays here and is used again if its server returns.
  const chips = new Map<string, Chip>()
  const startsWith = tipWhenCut(el('span', { class: 'quick__with' }))
  const field = textField({ placeholder: 'Ping an address…' })
  const result = el('div', { class: 'quick__result', role: 'status' })
  const row = el('div', {
    class: 'quick__chips',
    role: 'group',
    'aria-label': 'Favourite and recent servers',
  })
  const hint = el('p', {
    class: 'section__text',
    text: 'Servers you play on wait here, one click from the game.',
  })
  const ping = netGate(iconButton('wifi', { tip: 'Ping this address', onClick: pingTyped }), {
    label: 'Pinging a server',
  })
  field.setAttribute('aria-label', 'Server address')
  field.addEventListener('keydown', event => {
    // Click the button, since it checks the connection first.
    if (event.key === 'Enter' && !event.repeat && !event.isComposing) ping.click()
  })

  async function pingTyped(): Promise<void> {
    const target = field.value.trim()
    // An empty field takes no number, so a ping that is still running may show its answer.
    if (target === '') {
      field.focus()
      return
    }
    const number = ++latest
    await showPing(result, api.servers.ping({ target }), servers, () => number === latest)
  }

  function update(): void {
    const instance = playInstance()
    setText(startsWith, instance ? `Starts ${instance.name} · ${versionText(instance)}` : '')
    const near = candidates(servers.list)
    const nodes = near.map(server => {
      const chip = chips.get(server.id) ?? quickChip(servers)
      chips.set(server.id, chip)
      // Needed for chips that are used again as well, since the server behind the id may have a
      // new name or state.
      chip.update(server)
      return chip.node
    })
    arrange(row, nodes.length > 0 ? nodes : [hint])
  }

  const node = panel({
    title: 'Quick connect',
    tight: true,
    className: 'quick',
    actions: [startsWith],
    body: [el('div', { class: 'quick__field' }, [field, ping]), row, result],
  })
  return { node, update }
}

interface Chip {
  node: HTMLElement
  update(server: ServerView): void
}

function quickChip(servers: SavedServers): Chip {
  // Undefined until the first `update`, which is why the click handler checks it.
  let server: ServerView | undefined
  const star = icon('star')
  const clock = icon('clock')
  const name = el('span')
  const node = button({
    size: 'sm',
    tone2: 'quick__chip',
    busy: true,
    onClick: () => server && servers.connect(server),
  })
  node.append(star, clock, name)

  function update(next: ServerView): void {
    server = next
    const answer = servers.pingOf(next)
    // The player count is added to the tip only for an online answer; otherwise the tip is the
    // address alone.
    const players = answer?.online ? ` · ${formatCount(playerCount(answer), 'player')}` : ''
    star.toggleAttribute('hidden', !next.favourite)
    // Exactly one of the two icons is visible. A favourite that was also played recently gets the
    // star.
    clock.toggleAttribute('hidden', next.favourite)
    setText(name, next.name)
    setAttributes(node, {
      'data-tip': addressOf(next) + players,
      'data-state': answer?.online === false ? 'offline' : null,
    })
  }
  return { node, update }
}

/** Favourites first, then the servers that were played last. */
function candidates(list: readonly ServerView[]): ServerView[] {
  // Favourites keep the order of the list; only the recent servers are sorted by date.
  const favourites = list.filter(({ favourite }) => favourite).slice(0, OF_EACH)
  const recent = list
    .filter(({ lastPlayed }) => lastPlayed > 0)
    .toSorted((a, b) => b.lastPlayed - a.lastPlayed)
    .slice(0, OF_EACH)
  // Both parts hold the same objects from `list`, so the set removes a server found in both.
  // Favourites A, B, C and recent B, D, E give A, B, C, D, E.
  return [...new Set([...favourites, ...recent])].slice(0, MAX_CHIPS)
}
