/*
 * Shows play time, streak, launches and badges as tiles, built anew from the statistics whenever
 * `stats` changes.
 */
import { store } from '../../app/state.js'
import { earnedIn } from '../../components/badge-wall.js'
import { statTile, streakTile } from '../../components/widgets/index.js'
import { el, formatHours, formatRelative, setChildren } from '../../core/dom.js'
import type { Region } from '../region.js'

export function figures(): Region {
  const node = el('div', { class: 'stats' })

  function render(): void {
    // With no statistics yet, the tiles show zeros, None yet and Of 0 in all. The badges come from
    // the statistics, not from `store.state.badges`.
    const { totalPlaytimeMs = 0, streak, launches = 0, lastLaunchAt, badges = [] } = store.state.stats
    // Covers a null streak as well as a missing one, which a default alone would not.
    const { current = 0, best = 0 } = streak ?? {}
    setChildren(
      node,
      statTile({
        icon: 'clock',
        label: 'Play time',
        value: formatHours(totalPlaytimeMs),
        meta: 'All instances together',
      }),
      streakTile(current, `Your best is ${best}`),
      statTile({
        icon: 'play',
        label: 'Launches',
        value: launches,
        meta: lastLaunchAt ? `Last one ${formatRelative(lastLaunchAt)}` : 'None yet',
      }),
      statTile({
        icon: 'trophy',
        label: 'Badges',
        value: earnedIn(badges),
        meta: `Of ${badges.length} in all`,
      }),
    )
  }

  return { node, watches: ['stats'], render }
}
