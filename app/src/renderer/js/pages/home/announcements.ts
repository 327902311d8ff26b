/*
 * Fetches announcements through the API and shows the first few as cards, each with a button if it
 * has a link. The region watches no state, so the request depends on `render` being called and not
 * on changes in the store.
 */
import type { Announcement } from '../../../../shared/records/telemetry.js'
import { openLink } from '../../app/common-actions.js'
import type { PageContext } from '../../app/context.js'
import { attempt } from '../../app/state.js'
import { button } from '../../components/widgets/index.js'
import { el, icon, setChildren } from '../../core/dom.js'
import type { Region } from '../region.js'

const SHOWN = 3
/**
 * The key type is `unknown` so that a missing kind can be looked up too. Kinds without an entry
 * get the info icon.
 */
const ICONS = new Map<unknown, string>([
  ['warn', 'alert'],
  ['success', 'check'],
])

/** News of the server network. Stays hidden if there is none or the service isn't responding. */
export function announcements({ api }: PageContext): Region {
  const node = el('div', { class: 'announce' })

  async function loadAnnouncements(): Promise<void> {
    const reply = await api.telemetry.announcements({ force: false }).catch(() => null)
    // The page may have been left while the request ran. After a failure the node keeps what it
    // had, which is nothing on the first attempt.
    if (!reply || !node.isConnected) return
    setChildren(node, reply.announcements.slice(0, SHOWN).map(card))
  }

  function card({ kind, title, message, link }: Announcement): HTMLElement {
    return el('article', { class: 'notice', dataset: { kind: kind ?? 'info' } }, [
      icon(ICONS.get(kind) ?? 'info'),
      el('div', { class: 'notice__body' }, [el('strong', { text: title }), el('p', { text: message })]),
      link
        ? button({
            label: 'Read more',
            icon: 'external',
            tone: 'quiet',
            size: 'sm',
            onClick: () => attempt(openLink({ api }, link), { title: 'Couldn’t open the page' }),
          })
        : null,
    ])
  }

  return { node, watches: [], render: () => void loadAnnouncements() }
}
