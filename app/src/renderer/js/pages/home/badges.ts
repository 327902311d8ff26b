/*
 * Shows the player's badges with a button that opens the Discord panel. Each render replaces the
 * content of the section, using the badges and the link state from the store.
 */
import type { PageContext } from '../../app/context.js'
import { store } from '../../app/state.js'
import { badgeWall } from '../../components/badge-wall.js'
import { button } from '../../components/widgets/index.js'
import { el, redraw } from '../../core/dom.js'
import type { Region } from '../region.js'

export function badges({ ui }: PageContext): Region {
  const node = el('section', { class: 'glass panel' })

  function renderBadges(): void {
    const rows = store.state.badges
    if (rows.length === 0) {
      redraw(node, el('p', { class: 'note', text: 'Your badges haven’t loaded yet.' }))
      return
    }
    // Built anew on each render, which is how its label follows `discord.linked`, one of the
    // watched paths.
    const action = button({
      label: store.state.discord.linked ? 'Your roles…' : 'Link Discord…',
      icon: 'discord',
      tone: 'quiet',
      size: 'sm',
      onClick: () => ui.discordPanel(),
    })
    redraw(node, badgeWall(rows, { blurb: 'Some badges give you a role on the server’s Discord.', action }))
  }

  return { node, watches: ['badges', 'discord.linked'], render: renderBadges }
}
