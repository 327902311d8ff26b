import type { ServerView } from '../../../../shared/records/servers.js'
import type { PageContext } from '../../app/context.js'
import { button, emptyState, panel, searchField } from '../../components/widgets/index.js'
import {
  arrange,
  el,
  formatCount,
  formatNumber,
  icon,
  keepFocus,
  setAttributes,
  setText,
  whenReleased,
} from '../../core/dom.js'
import { type ServerCard, serverCard } from './card.js'
import { categoriseServers, type ServerGroup } from './groups.js'
import type { SavedServers } from './saved.js'

interface GroupSection {
  node: HTMLElement
  list: HTMLElement
  update(group: ServerGroup): void
}

/** From this many servers on, the list has a search field. */
const MANY = 6

/** Shows the saved servers in their groups. Each visible server keeps its elements. */
export function savedPanel(
  { store }: PageContext,
  servers: SavedServers,
): { node: HTMLElement; update(options?: { mayMove?: boolean }): void } {
  let query = ''
  let tag: string | null = null
  /** True while the pointer moves over the cards. */
  let isAimed = false
  /** True if the cards aren't in the order of the latest answers. */
  let isLate = false
  const cards = new Map<string, ServerCard>()
  const sections = new Map<string, GroupSection>()

  const searching = searchField({
    placeholder: 'Filter your servers…',
    onInput: text => {
      query = text
      update()
    },
  })
  const tagName = el('span')
  const chosenTag = button({ size: 'sm', tip: 'Show every tag again', onClick: () => toggleTag(tag) })
  chosenTag.append(icon('close'), tagName)
  const blurb = el('p', { class: 'panel__blurb', role: 'status' })
  const groups = el('div', {
    class: 'server-groups',
    onPointerMove: () => {
      isAimed = true
    },
    onPointerLeave: () => {
      isAimed = false
      if (isLate) update()
    },
  })
  const nothing = el('p', { class: 'section__text' })
  const list = panel({
    title: 'Saved servers',
    className: 'panel--line saved',
    actions: [el('div', { class: 'server-tools' }, [chosenTag, searching])],
    body: [blurb, groups],
  })
  const empty = panel({
    body: emptyState({
      icon: 'server',
      title: 'No saved servers yet',
      message: 'Add one by its address, or choose one from the list below.',
      action: button({
        label: 'Add a server…',
        icon: 'plus',
        tone: 'primary',
        onClick: servers.openAddDialog,
      }),
    }),
  })
  const node = el('div')

  /** With `mayMove: false`, all cards keep their places while the pointer moves over them. */
  function update({ mayMove = true } = {}): void {
    arrange(node, [servers.list.length === 0 ? empty : list])
    for (const id of cards.keys()) {
      if (!servers.list.some(server => server.id === id)) cards.delete(id)
    }
    const { serverPings } = store.state
    const { stats } = categoriseServers(servers.list, serverPings)
    if (tag !== null && !stats.tags.includes(tag)) tag = null
    const visible = servers.list.filter(server => matches(server, query, tag))
    const left = servers.list.length - visible.length
    setText(
      blurb,
      [
        `${stats.saved} saved`,
        stats.pinged > 0
          ? `${stats.online} online · ${formatNumber(stats.players)} playing`
          : 'not pinged yet',
        left > 0 && `${left} hidden by the filter`,
      ]
        .filter(Boolean)
        .join(' · '),
    )
    searching.hidden = servers.list.length < MANY && query === ''
    chosenTag.hidden = tag === null
    setText(tagName, `#${tag ?? ''}`)

    isLate = isAimed && !mayMove
    if (isLate) {
      for (const server of visible) cards.get(server.id)?.update(server, servers.pingOf(server), tag)
      return
    }
    const shown = categoriseServers(visible, serverPings, { tagOrder: stats.tags }).groups
    setText(nothing, `No saved server matches ${query.trim() ? `“${query.trim()}”` : `#${tag}`}.`)
    whenReleased(groups, () => {
      const page = node.closest('.page')
      const offset = page?.scrollTop ?? 0
      keepFocus(groups, () => arrange(groups, shown.length > 0 ? shown.map(sectionOf) : [nothing]))
      if (page && page.scrollTop !== offset) page.scrollTop = offset
    })
  }

  function sectionOf(group: ServerGroup): HTMLElement {
    const section = sections.get(group.id) ?? groupSection()
    sections.set(group.id, section)
    section.update(group)
    arrange(
      section.list,
      group.servers.map(server => {
        const card = cards.get(server.id) ?? serverCard(server, servers, toggleTag)
        cards.set(server.id, card)
        card.update(server, group.pings[server.id] ?? null, tag)
        return card.node
      }),
    )
    return section.node
  }

  function toggleTag(chosen: string | null): void {
    tag = chosen === tag ? null : chosen
    update()
  }

  return { node, update }
}

function groupSection(): GroupSection {
  let mark = icon('server')
  const label = el('strong')
  const count = el('span', { class: 'section__count' })
  const hint = el('span', { class: 'server-group__hint' })
  const head = el(
    'button',
    {
      type: 'button',
      class: 'server-group__head',
      'aria-expanded': 'true',
      dataset: { probe: 'click' },
      onClick: () => {
        const isFolded = node.dataset.collapsed === 'true'
        node.dataset.collapsed = String(!isFolded)
        head.setAttribute('aria-expanded', String(isFolded))
      },
    },
    [mark, label, count, hint, el('span', { class: 'spacer' }), icon('chevron-down', 'server-group__caret')],
  )
  const list = el('div', { class: 'server-group__list' })
  const node = el('section', { class: 'server-group', dataset: { collapsed: 'false' } }, [head, list])

  function update(group: ServerGroup): void {
    if (node.dataset.group !== group.id) {
      const next = icon(group.icon)
      mark.replaceWith(next)
      mark = next
    }
    setAttributes(node, { 'data-group': group.id, 'data-tone': group.tone })
    setText(label, group.label)
    setText(count, String(group.servers.length))
    setText(hint, group.hint)
    setAttributes(head, { 'aria-label': `${group.label}, ${formatCount(group.servers.length, 'server')}` })
  }
  return { node, list, update }
}

function matches({ name, host, note, tags }: ServerView, query: string, tag: string | null): boolean {
  if (tag !== null && !tags.includes(tag)) return false
  const wanted = query.trim().toLowerCase()
  return [name, host, note, ...tags].some(text => text.toLowerCase().includes(wanted))
}
