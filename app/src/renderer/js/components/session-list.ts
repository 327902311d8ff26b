import type { PlaySession } from '../../../shared/records/stats.js'
import { instance } from '../app/state.js'
import { el, formatDuration, formatRelative } from '../core/dom.js'
import { tipWhenCut } from './widgets/index.js'

/** Lists game sessions, newest first: what was played, for how long and when. */
export function sessionList(sessions: readonly PlaySession[]): HTMLElement {
  return el(
    'div',
    { class: 'sessions' },
    sessions.map(({ instanceId, ms, startedAt }) =>
      el('div', {}, [
        tipWhenCut(el('span', { text: nameOf(instanceId) })),
        el('span', { text: formatDuration(ms) }),
        el('span', { text: formatRelative(startedAt) }),
      ]),
    ),
  )
}

/** For a deleted instance there is only its id, which was made from its name. */
function nameOf(instanceId: string): string {
  return instance(instanceId)?.name ?? (instanceId || 'Unknown instance')
}
