/*
 * Shows the wall of badges with a button that syncs Discord roles, and below it some locked badges
 * that have a goal. The button is built once and handed to the wall at every render, so the same
 * element survives while the rest is redrawn.
 */
import type { BadgeRow } from '../../../../shared/records/stats.js'
import type { PageContext } from '../../app/context.js'
import { attempt, patch, store } from '../../app/state.js'
import { badgeWall } from '../../components/badge-wall.js'
import { badgeDistance, button, progress } from '../../components/widgets/index.js'
import { el, formatCount, icon, redraw } from '../../core/dom.js'
import type { Region } from '../region.js'

/**
 * How many locked badges are shown at most. They are the first in the store's order, as nothing is
 * sorted here.
 */
const NEAREST = 3
const FAILED = 'Couldn’t update your roles'

export function badgesPanel({ api, toast }: PageContext): Region {
  const node = el('section', { class: 'glass panel' })
  const sync = button({
    label: 'Sync with Discord',
    icon: 'refresh',
    size: 'sm',
    busy: true,
    onClick: async () => {
      const reply = await attempt(api.discord.refresh(), { title: FAILED })
      if (!reply.ok) return
      const { value } = reply
      // Stored before `value.ok` is tested, so the status is also updated when the sync itself
      // fails. `reply.ok` tells only whether the call went through.
      patch({ discord: value.status })
      if (!value.ok) toast.error(FAILED, value.detail ?? 'Discord gave no reason. Try again later.')
      else if (value.granted.length === 0) toast.success('Your roles are up to date')
      else
        toast.success(
          'Discord roles updated',
          `You were given ${formatCount(value.granted.length, 'new role')}.`,
        )
    },
  })

  function render(): void {
    const rows = store.state.badges
    redraw(
      node,
      badgeWall(rows, { blurb: 'Some badges give you a role on the server’s Discord.', action: sync }),
      nearest(rows.filter(({ state, goal }) => state === 'locked' && goal !== null).slice(0, NEAREST)),
    )
  }

  return { node, watches: ['badges'], render }
}

/**
 * Gives null for no rows, so the heading never stands alone.
 */
function nearest(rows: readonly BadgeRow[]): HTMLElement | null {
  if (rows.length === 0) return null
  return el('div', { class: 'next-badges' }, [
    el('h3', { text: 'Within reach' }),
    ...rows.map(row =>
      el('div', {}, [
        row.icon ? icon(row.icon) : null,
        el('strong', { text: row.label }),
        el('small', { text: badgeDistance(row) }),
        progress({ value: row.progress }),
      ]),
    ),
  ])
}
