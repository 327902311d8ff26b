/*
 * Lists public servers that the player can filter by tag, ping and add to the saved ones. `found`
 * holds the current list, and `render` rebuilds the blurb, the tag buttons and the cards from it
 * together with `tag` and `query`. The list has two sources: `update` puts in the built-in one
 * while nothing has been searched for, and `search` replaces it with the answer of the API.
 * Searches are delayed while the player types and numbered, so a slow answer can't push out a
 * newer one.
 */
import type { DirectoryEntry, ServerSearchResult } from '../../../../shared/records/servers.js'
import { addressOf } from '../../../../shared/server-address.js'
import type { PageContext } from '../../app/context.js'
import { button, panel, searchField, tipWhenCut } from '../../components/widgets/index.js'
import { el, formatCount, formatNumber, icon, messageOf, setChildren, setText } from '../../core/dom.js'
import * as toast from '../../core/toast.js'
import { showPing } from './ping-result.js'
import type { SavedServers } from './saved.js'

const TYPING_MS = 260
const QUERY_LENGTH = 64
const MAX_FEATURED = 3
const MAX_OTHERS = 24
const MAX_TAGS = 4

/**
 * The source stays with the list because it decides the blurb and whether `update` may still
 * replace the list.
 */
type Found = Pick<ServerSearchResult, 'source'> & { servers: readonly DirectoryEntry[] }

/** Servers that the player doesn't have yet. */
export function directory(
  { api }: PageContext,
  servers: SavedServers,
): { node: HTMLElement; update(): void; destroy(): void } {
  // This empty array is not `servers.builtin` itself, so the first `update` sees a difference and
  // renders, even if the built-in list is empty too.
  let found: Found = { source: 'builtin', servers: [] }
  let query = ''
  // Null means that servers with any tags, or none, are shown.
  let tag: string | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  /** Number of the latest search. Answers to earlier ones are ignored. */
  let latest = 0

  const searching = searchField({ placeholder: 'Name or tag…', onInput: search })
  searching.input.maxLength = QUERY_LENGTH
  const blurb = el('p', { class: 'panel__blurb' })
  const tags = el('div', { class: 'choices', role: 'group', 'aria-label': 'Tags' })
  const results = el('div', { class: 'directory__results' })
  const node = panel({
    title: 'Find a server',
    className: 'panel--line directory',
    actions: [searching],
    body: [blurb, tags, results],
  })

  /** Shows the launcher's own list until the player searches for something else. */
  function update(): void {
    // Rendering replaces the cards along with the ping results inside them, so an update that
    // brings the same array must not get that far.
    if (query !== '' || found.source === 'backend' || found.servers === servers.builtin) return
    found = { source: 'builtin', servers: servers.builtin }
    render()
  }

  function search(text: string): void {
    query = text
    clearTimeout(timer)
    // Taken at the keystroke and not when the request starts, so typing on also makes an answer
    // that is already under way outdated.
    const number = ++latest
    timer = setTimeout(async () => {
      // A failed request becomes null, and the list on screen stays as it is.
      const reply = await api.servers.search({ query: text }).catch(() => null)
      if (number !== latest || !reply) return
      found = reply
      // If no server in the new answer has the chosen tag, the filter would hide them all, so it
      // is dropped. With no tag chosen, `tag` is null either way.
      if (!reply.servers.some(entry => entry.tags.includes(tag ?? ''))) tag = null
      render()
    }, TYPING_MS)
  }

  function render(): void {
    setText(
      blurb,
      found.source === 'backend'
        ? 'Public ones, found just now'
        : 'Public ones, from the launcher’s own list',
    )
    // The counts come from the whole list and not from the filtered one, so the buttons keep their
    // numbers and order when a tag is chosen.
    setChildren(
      tags,
      choice(null, `All ${found.servers.length}`),
      countTags(found.servers).map(([name, count]) => choice(name, `${name} ${count}`)),
    )
    const matching = found.servers.filter(entry => tag === null || entry.tags.includes(tag))
    const featured = matching.filter(entry => entry.featured).slice(0, MAX_FEATURED)
    // Left uncut here so that the heading can give the full number: with 30 servers it counts 30,
    // while the grid shows the first 24.
    const others = matching.filter(entry => !entry.featured)
    setChildren(
      results,
      matching.length === 0 && el('p', { class: 'section__text', text: nothingFound() }),
      featured.length > 0 && [
        el('div', { class: 'directory__head' }, el('strong', { text: 'Featured' })),
        grid(featured),
      ],
      others.length > 0 && [
        el('div', { class: 'directory__head' }, [
          el('strong', { text: 'More servers' }),
          el('span', { class: 'section__count', text: formatCount(others.length, 'server') }),
        ]),
        grid(others.slice(0, MAX_OTHERS)),
      ],
    )
  }

  function choice(name: string | null, label: string): HTMLElement {
    const node = button({
      label,
      size: 'sm',
      tone: name === tag ? 'primary' : 'quiet',
      onClick: () => {
        // A second click on the chosen tag shows everything again. The button for all has the name
        // null, so it ends at null in both cases.
        tag = name === tag ? null : name
        // Must be read before `render`, which replaces the buttons and would lose the focus. If
        // the focus is elsewhere, the index is -1, no button is found and nothing is focused.
        const index = [...tags.children].indexOf(document.activeElement ?? tags)
        render()
        const again = tags.children[index]
        if (again instanceof HTMLElement) again.focus({ preventScroll: true })
      },
    })
    node.setAttribute('aria-pressed', String(name === tag))
    return node
  }

  function nothingFound(): string {
    // A query of spaces alone doesn't count as a search here and falls through to the messages
    // below.
    if (query.trim()) return `No server found for “${query.trim()}”. Try a shorter word.`
    return tag === null ? 'There are no servers to show right now.' : `No server here is tagged #${tag}.`
  }

  function grid(entries: readonly DirectoryEntry[]): HTMLElement {
    return el('div', { class: 'directory__grid' }, entries.map(card))
  }

  function card(entry: DirectoryEntry): HTMLElement {
    // A missing player count becomes 0, and the card then shows no count at all.
    const { name, host, port, players = 0, featured } = entry
    const address = addressOf(entry)
    const ping = () => {
      const place = el('div', { class: 'directory-card__result', role: 'status' })
      node.append(place)
      // The promise settles once the answer or the error is on the card, so the button's click
      // handler ends at that point.
      return showPing(place, api.servers.ping({ target: address }), servers)
    }
    const add = async () => {
      try {
        // The tags are also written as the note: 'pvp' and 'sky' give 'pvp, sky'.
        await servers.add({ name, host, port, tags: entry.tags, note: entry.tags.join(', ') })
      } catch (error) {
        toast.error('Couldn’t add the server', messageOf(error, 'Try again in a moment.'))
      }
    }
    const node = el(
      'article',
      { class: featured ? 'directory-card directory-card--featured' : 'directory-card' },
      [
        el('div', { class: 'directory-card__top' }, [
          featured && icon('star'),
          tipWhenCut(el('h3', { text: name })),
          el('span', { class: 'spacer' }),
          players > 0 && el('span', { text: `${formatNumber(players)} playing` }),
        ]),
        tipWhenCut(el('p', { class: 'directory-card__address', text: address })),
        el('div', { class: 'directory-card__foot' }, [
          el(
            'span',
            { class: 'directory-card__tags' },
            entry.tags.slice(0, MAX_TAGS).map(tag => el('span', { text: `#${tag.toLowerCase()}` })),
          ),
          el('span', { class: 'spacer' }),
          named(
            button({ label: 'Ping', size: 'sm', tone: 'quiet', busy: true, onClick: ping }),
            `Ping ${name}`,
          ),
          named(
            button({ label: 'Add', icon: 'plus', size: 'sm', busy: true, onClick: add }),
            `Add ${name} to your servers`,
          ),
        ]),
      ],
    )
    return node
  }

  // Stops a search that is still waiting for its delay.
  return { node, update, destroy: () => clearTimeout(timer) }
}

/** The most common tags first. */
function countTags(entries: readonly DirectoryEntry[]): [tag: string, count: number][] {
  const counts = new Map<string, number>()
  for (const tag of entries.flatMap(entry => entry.tags)) counts.set(tag, (counts.get(tag) ?? 0) + 1)
  // Higher counts come first, equal ones in order of name: sky 3, pvp 5 and mini 3 become pvp,
  // mini, sky.
  return [...counts].sort(([a, many], [b, more]) => more - many || a.localeCompare(b))
}

/**
 * Hands back the same element, so a button can be named right inside a list of children. The label
 * tells apart buttons that read the same on each card.
 */
function named(control: HTMLElement, name: string): HTMLElement {
  control.setAttribute('aria-label', name)
  return control
}
