import type { BadgeRow } from '../../../shared/records/stats.js'
import { type Child, el } from '../core/dom.js'
import { oneStop } from '../core/one-stop.js'
import { badgeTile } from './widgets/index.js'

export interface BadgeWallOptions {
  blurb: string
  action: Child
  /** Shown between the text and the tiles. */
  above?: Child
}

/** Shows all badges in the order of the catalogue, and how many are earned. */
export function badgeWall(rows: readonly BadgeRow[], { blurb, action, above }: BadgeWallOptions): Child[] {
  const tiles = rows.map(badgeTile)
  const grid = el('div', { class: 'badge-grid', role: 'group', 'aria-label': 'Badges' }, tiles)
  oneStop(grid).set(tiles)
  return [
    el('div', { class: 'panel__head' }, [
      el('h2', { text: 'Badges' }),
      el('span', { class: 'section__count', text: `${earnedIn(rows)}/${rows.length}` }),
      el('span', { class: 'spacer' }),
      action,
    ]),
    el('p', { class: 'panel__blurb', text: blurb }),
    above,
    grid,
  ]
}

export function earnedIn(rows: readonly BadgeRow[]): number {
  return rows.filter(({ unlockedAt }) => unlockedAt).length
}
