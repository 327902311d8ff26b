/*
 * Fills a row of tiles with the play time of today, the last week and overall, plus the streak of
 * days. All figures come from one read of the statistics, and each render replaces the four tiles
 * together.
 */
import { store } from '../../app/state.js'
import { statTile, streakTile } from '../../components/widgets/index.js'
import { el, formatCount, formatHours, formatRelative, setChildren } from '../../core/dom.js'
import type { Region } from '../region.js'

/** Four figures about the time played. */
export function playTiles(): Region {
  const node = el('div', { class: 'stats' })

  function renderPlayTiles(): void {
    // The figures default to 0, so the tiles can be drawn before the statistics are there.
    const { todayMs = 0, weekMs = 0, totalPlaytimeMs = 0, launches = 0 } = store.state.stats
    // `lastLaunchAt` has no default: if it is missing, the last tile says that nothing was played
    // yet. With `daysSinceInstall` at 0, the streak tile speaks of the first day.
    const { streak, session, daysSinceInstall = 0, lastLaunchAt } = store.state.stats
    const { current = 0, best = 0 } = streak ?? {}
    setChildren(
      node,
      statTile({
        icon: 'clock',
        label: 'Today',
        value: formatHours(todayMs),
        meta: session ? 'A game is running' : 'No game running',
      }),
      statTile({
        icon: 'gauge',
        label: 'Last 7 days',
        value: formatHours(weekMs),
        meta: `${formatCount(launches, 'launch', 'launches')} so far`,
      }),
      streakTile(
        current,
        `Best ${best} · ${daysSinceInstall > 0 ? `${formatCount(daysSinceInstall, 'day')} in` : 'your first day'}`,
      ),
      statTile({
        icon: 'trophy',
        label: 'All time',
        value: formatHours(totalPlaytimeMs),
        meta: lastLaunchAt ? `Played ${formatRelative(lastLaunchAt)}` : 'Not played yet',
      }),
    )
  }

  return { node, watches: ['stats'], render: renderPlayTiles }
}
