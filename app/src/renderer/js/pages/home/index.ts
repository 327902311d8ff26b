/*
 * Builds the home page from its regions and returns the handle that tears it down. The order of
 * the three arrays is the order on the page; the middle one shares a row.
 */
import type { PageContext, PageView } from '../../app/context.js'
import { readStatistics } from '../../app/state.js'
import { el } from '../../core/dom.js'
import { keepCurrent, type Region } from '../region.js'
import { activity } from './activity.js'
import { announcements } from './announcements.js'
import { badges } from './badges.js'
import { instanceSwitcher } from './instance-switcher.js'
import { playCard } from './play-card.js'
import { playTiles } from './play-tiles.js'
import { progressStrip } from './progress-strip.js'
import { storage } from './storage.js'
import { welcome } from './welcome.js'

export function mount(host: HTMLElement, context: PageContext): PageView {
  const build = (region: (context: PageContext) => Region) => region(context)
  const above = [welcome, playCard, progressStrip, announcements, playTiles].map(build)
  const sideBySide = [activity, instanceSwitcher].map(build)
  const below = [badges, storage].map(build)
  const nodes = (regions: readonly Region[]) => regions.map(({ node }) => node)
  host.append(...nodes(above), el('div', { class: 'duo' }, nodes(sideBySide)), ...nodes(below))
  // The regions are already in the host here. A region that is added to the page must be in this
  // list too, or `keepCurrent` doesn't get to know it.
  const destroy = keepCurrent([...above, ...sideBySide, ...below])
  void readStatistics()
  return { destroy }
}
