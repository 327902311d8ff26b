/*
 * Builds the card of one saved server once and afterwards rewrites only its parts. `serverCard`
 * creates the elements and buttons, and `update` stores the newest record in the shared variable
 * `server` before it runs the helpers that read it. The click handlers read the same variable when
 * they fire, so they act on the latest record without being rebuilt. The ping result travels from
 * `update` into the helpers for status, version, message and figures, which turn a null ping into
 * idle or unknown values. The card holds no server data until `update` has run once.
 */
import type { ChatSegment, PingResult, ServerView } from '../../../../shared/records/servers.js'
import { addressOf } from '../../../../shared/server-address.js'
import { button, iconButton, moreButton, tipWhenCut } from '../../components/widgets/index.js'
import * as menu from '../../core/contextmenu.js'
import {
  capitalize,
  el,
  formatNumber,
  formatRelative,
  icon,
  percent,
  setAgeingText,
  setAttributes,
  setChildren,
  setText,
} from '../../core/dom.js'
import { isReachable, playerCount } from './groups.js'
import type { SavedServers } from './saved.js'

export interface ServerCard {
  readonly node: HTMLElement
  /** Writes only what has changed. The elements stay, so the focus and the button under the pointer stay too. */
  update(server: ServerView, ping: PingResult | null, tag: string | null): void
}

const UNKNOWN = '—'
/**
 * The limit is exclusive: 89 ms is toned 'ok', 90 ms is already 'mid'.
 */
const NEAR_MS = 90
/**
 * 219 ms is still 'mid'; from 220 ms on the tone is 'bad'.
 */
const FAR_MS = 220

/** A saved server, with the result of its latest ping. */
export function serverCard(
  first: ServerView,
  servers: SavedServers,
  toggleTag: (tag: string) => void,
): ServerCard {
  // The handlers below close over this variable and not over `first`, so replacing it is enough to
  // point them at the new record.
  let server = first
  // Arguments of the last update that was applied. It starts empty, so the first call finds
  // `undefined` in place of the server and is never skipped.
  let seen: readonly unknown[] = []

  const picture = el('span', { class: 'server-card__icon' })
  const name = tipWhenCut(el('h3'))
  const star = icon('star')
  const tags = el('span', { class: 'server-card__tags' })
  const motd = tipWhenCut(el('p', { class: 'server-card__motd on-picture' }))
  const dot = el('span', { class: 'dot' })
  const word = el('span')
  const status = el('span', { class: 'server-card__status' }, [dot, word])
  const addressText = el('span')
  const address = el(
    'button',
    { type: 'button', class: 'server-card__address', onClick: () => servers.copyAddress(server) },
    [icon('copy'), addressText],
  )
  const version = tipWhenCut(el('span', { class: 'server-card__version' }))
  const played = el('span', { class: 'server-card__extra' })
  const note = tipWhenCut(el('span', { class: 'server-card__note' }))
  const players = tipWhenCut(el('div', { class: 'server-card__figure' }))
  const share = el('span')
  const latency = el('div', { class: 'server-card__figure' })
  const far = el('div', { class: 'server-card__ping' }, latency)

  const connect = button({
    label: 'Connect',
    icon: 'play',
    size: 'sm',
    tone2: 'server-card__connect',
    busy: true,
    onClick: () => servers.connect(server),
  })
  const ping = button({
    icon: 'refresh',
    size: 'sm',
    tone: 'quiet',
    tip: 'Ping',
    busy: true,
    onClick: () => servers.ping(server),
  })
  const favourite = iconButton('star', { onClick: () => servers.toggleFavourite(server) })
  const edit = iconButton('sliders', { tip: 'Edit…', onClick: () => servers.openEditDialog(server) })
  const more = moreButton(entries)

  const node = el(
    'article',
    {
      class: 'server-card',
      tabindex: 0,
      dataset: { id: first.id },
      // The entries are built when the menu opens, so the favourite label fits the server as it is
      // then.
      onContextMenu: event => menu.openAtEvent(event, entries()),
    },
    [
      picture,
      el('div', { class: 'server-card__name' }, [name, star, tags]),
      motd,
      el('div', { class: 'server-card__meta' }, [status, address, version, played, note]),
      el('div', { class: 'server-card__players' }, [players, el('div', { class: 'storage__bar' }, share)]),
      far,
      el('div', { class: 'server-card__actions' }, [connect, ping, favourite, edit, more]),
    ],
  )

  function update(next: ServerView, answer: PingResult | null, tag: string | null): void {
    const news = [next, answer, tag]
    // Compares by identity. A changed server or ping has to arrive as a new object, since one
    // altered in place would look the same and be skipped.
    if (news.every((value, index) => value === seen[index])) return
    // Must come before the helpers, because `showTags`, `showMessage` and `nameButtons` read
    // `server` instead of taking it as an argument.
    server = next
    seen = news
    // No ping is a state of its own: a server that was not pinged is 'idle', never 'offline'.
    const state = answer ? (isReachable(answer) ? 'online' : 'offline') : 'idle'
    node.dataset.state = state
    status.dataset.state = state
    // Writes the whole class name, so the tone of the previous state goes away with it.
    dot.className = `dot dot--${{ online: 'ok', offline: 'bad', idle: 'idle' }[state]}`
    setText(word, statusWord(answer))
    setText(name, server.name)
    setAttributes(node, { 'aria-label': `${server.name}, ${statusWord(answer).toLowerCase()}` })
    star.toggleAttribute('hidden', !server.favourite)
    showTags(tag)
    showPicture(answer?.online ? answer.favicon : null)

    const written = addressOf(server)
    setText(addressText, written)
    setAttributes(address, { 'aria-label': `Copy ${written}`, 'data-tip': `Copy ${written}` })
    setText(version, versionText(answer))
    // Handed over as a function that reads `server` when called, so a later call works with the
    // newest date. A server that was never played gives an empty text.
    setAgeingText(played, () => (server.lastPlayed ? `Played ${formatRelative(server.lastPlayed)}` : ''))
    showMessage(answer)
    showFigures(answer)
    nameButtons()
  }

  // An online answer shows its own coloured text. Otherwise the first text that isn't empty wins:
  // the error of the ping, the player's note, then the prompt.
  function showMessage(answer: PingResult | null): void {
    if (answer?.online) setChildren(motd, answer.motd.segments.map(segmentNode))
    else setText(motd, answer?.error || server.note || 'Ping it to see who is on.')
    // Reads back what was just written, so it has to follow the lines above. With the note
    // 'Survival' and no ping, the message already is the note, and the separate field stays empty
    // instead of saying it twice.
    const isSaid = motd.textContent.includes(server.note)
    setText(note, isSaid ? '' : server.note)
  }

  function showFigures(answer: PingResult | null): void {
    // A missing ping or missing player data counts as a maximum of 0, which leads to the dash
    // below.
    const { max = 0 } = answer?.players ?? {}
    const online = playerCount(answer)
    if (max > 0) {
      setChildren(players, formatNumber(online), el('small', { text: `of ${formatNumber(max)}` }))
    } else setText(players, UNKNOWN)
    // The result of `percent` is treated as a fraction, so 0.25 becomes a width of '25%'.
    share.style.width = `${Math.round(percent(online, max) * 100)}%`
    const ms = answer?.online ? answer.latencyMs : null
    // Null has to be tested first: in a comparison it would count as 0 and come out as 'ok'.
    far.dataset.tone = ms === null ? 'unknown' : ms < NEAR_MS ? 'ok' : ms < FAR_MS ? 'mid' : 'bad'
    if (ms === null) setText(latency, UNKNOWN)
    else setChildren(latency, String(ms), el('small', { text: 'ms' }))
  }

  function showTags(chosen: string | null): void {
    const texts = server.tags.map(tag => `#${tag}`)
    // The chips' joined text, such as '#pvp#sky', tells whether the tags have changed. If not, the
    // chips stay, and so does the focus on one of them.
    if (tags.textContent !== texts.join('')) {
      setChildren(
        tags,
        server.tags.map(tag =>
          el('button', {
            type: 'button',
            class: 'server-card__tag',
            text: `#${tag}`,
            onClick: () => toggleTag(tag),
          }),
        ),
      )
    }
    // Runs even when the chips were kept, since the chosen tag can change on its own. Chips and
    // tags are matched by position, so both must be in the same order.
    for (const [index, tag] of server.tags.entries()) {
      const tip = tag === chosen ? 'Show every tag again' : `Show only #${tag}`
      const chip = tags.children[index]
      if (chip) setAttributes(chip, { 'data-tip': tip, 'aria-pressed': String(tag === chosen) })
    }
  }

  // Starts as undefined and not null, so that a first call with null still counts as a change and
  // draws the icon.
  let shownPicture: string | null | undefined
  function showPicture(source: string | null): void {
    if (source === shownPicture) return
    shownPicture = source
    // Also runs when the image fails to load. `shownPicture` keeps the failed source then, so
    // later updates with the same source don't try it again.
    const fallback = () => setChildren(picture, icon('server'))
    if (source) {
      setChildren(picture, el('img', { src: source, alt: '', draggable: 'false', onError: fallback }))
    } else fallback()
  }

  function nameButtons(): void {
    // This `name` is a text and hides the heading element of the same name outside.
    const { name } = server
    const wish = server.favourite ? 'Remove from favourites' : 'Add to favourites'
    setAttributes(favourite, {
      'aria-label': `${wish}: ${name}`,
      'data-tip': wish,
      'aria-pressed': String(server.favourite),
    })
    setAttributes(connect, { 'aria-label': `Connect to ${name}` })
    setAttributes(ping, { 'aria-label': `Ping ${name}` })
    setAttributes(edit, { 'aria-label': `Edit ${name}` })
    setAttributes(more, { 'aria-label': `More for ${name}` })
  }

  // Serves both the context menu and the button for more. The list is made anew on each call, so
  // its favourite label follows the current state.
  function entries(): menu.MenuItems {
    return [
      { id: 'connect', label: 'Connect', icon: 'play', onSelect: () => servers.connect(server) },
      {
        id: 'favourite',
        label: server.favourite ? 'Remove from favourites' : 'Add to favourites',
        icon: 'star',
        onSelect: () => servers.toggleFavourite(server),
      },
      { id: 'copy', label: 'Copy address', icon: 'copy', onSelect: () => servers.copyAddress(server) },
      { separator: true },
      { id: 'edit', label: 'Edit…', icon: 'sliders', onSelect: () => servers.openEditDialog(server) },
      {
        id: 'remove',
        label: 'Remove…',
        icon: 'trash',
        tone: 'danger',
        onSelect: () => servers.remove(server),
      },
    ]
  }

  return { node, update }
}

/**
 * A reachable server whose player count is missing or unreadable also reads 'Online, empty',
 * because `playerCount` gives 0 for it.
 */
function statusWord(ping: PingResult | null): string {
  if (!ping) return 'Not pinged'
  if (!isReachable(ping)) return 'Offline'
  return playerCount(ping) > 0 ? 'Online' : 'Online, empty'
}

/**
 * A name of '§aPaper' becomes 'Paper'. A name that is empty once the codes are gone, such as '§a',
 * becomes the dash, just like a missing one.
 */
function versionText(ping: PingResult | null): string {
  if (!ping?.online) return UNKNOWN
  // Some servers put colour codes even into this name.
  const name = ping.version.name?.replace(/§./g, '').trim() || UNKNOWN
  const mods = ping.modInfo?.type
  return mods ? `${name} · ${capitalize(mods)} mods` : name
}

/**
 * The colour is passed as the custom property `--ink`, which has no effect until a style rule uses
 * it.
 */
function segmentNode({ text, color, bold, italic }: ChatSegment): HTMLElement {
  return el('span', {
    text,
    style: { '--ink': color, fontWeight: bold ? 700 : null, fontStyle: italic ? 'italic' : null },
  })
}
