/*
 * Draws the recent play time as a bar chart with a list of the latest sessions below it. The panel
 * is built once, while `render` replaces the whole content of its body from the statistics in the
 * store.
 */
import type { StatsSummary } from '../../../../shared/records/stats.js'
import { store } from '../../app/state.js'
import { sessionList } from '../../components/session-list.js'
import { panel } from '../../components/widgets/index.js'
import { el, formatDuration, setChildren } from '../../core/dom.js'
import type { Region } from '../region.js'

const DAYS_SHOWN = 14
const SESSIONS_SHOWN = 6
const SHORTEST_BAR = 4 // %, so that a very short evening still has a bar

/** Shows the last evenings: how long each was, and what was played. */
export function activity(): Region {
  const body = el('div', { class: 'activity' })
  const node = panel({ title: 'Recent evenings', blurb: `The last ${DAYS_SHOWN} days you played`, body })

  function render(): void {
    // The defaults let the region render before the statistics have arrived: it then shows the
    // empty chart and the hint.
    const { recentDays = [], sessions = [] } = store.state.stats
    setChildren(
      body,
      chart(recentDays.slice(-DAYS_SHOWN)),
      sessions.length > 0
        ? sessionList(sessions.slice(0, SESSIONS_SHOWN))
        : el('p', {
            class: 'note',
            text: 'Every day you play gets a bar here, and your games are listed below.',
          }),
    )
  }

  return { node, watches: ['stats', 'instances.list'], render }
}

/** Without any days, their places stay empty. */
function chart(days: StatsSummary['recentDays']): HTMLElement {
  if (days.length === 0) {
    const places = Array.from({ length: DAYS_SHOWN }, () => el('span'))
    return el('div', { class: 'chart chart--empty', 'aria-hidden': 'true' }, places)
  }
  // At least 1, so that days of 0 ms don't divide by zero. With days of 120, 30 and 2 minutes, the
  // bars are 100%, 25% and, instead of 1.7%, the minimum of 4%.
  const longest = Math.max(1, ...days.map(({ ms }) => ms))
  return el(
    'div',
    { class: 'chart', role: 'list', 'aria-label': 'Play time by day' },
    days.map(({ day, ms }) =>
      el('span', {
        role: 'listitem',
        'aria-label': `${day}: ${formatDuration(ms)}`,
        style: { height: `${Math.max(SHORTEST_BAR, (ms / longest) * 100)}%` },
        dataset: { tip: `${day}: ${formatDuration(ms)}` },
      }),
    ),
  )
}
