/*
 * Describes the home page for navigation and search, and builds it when it is mounted. Each region
 * function gets the same context and returns its node together with a way to render it. The nodes
 * go into the host in reading order, with two of them side by side, and the same regions then go
 * to `keepCurrent`, whose result becomes the view's `destroy`.
 */
import type { PageContext, PageDescriptor, PageView } from '../app/context.js'
import { readStatistics } from '../app/state.js'
import { el } from '../core/dom.js'
import { activity } from './home/activity.js'
import { announcements } from './home/announcements.js'
import { badges } from './home/badges.js'
import { instanceSwitcher } from './home/instance-switcher.js'
import { playCard } from './home/play-card.js'
import { playTiles } from './home/play-tiles.js'
import { progressStrip } from './home/progress-strip.js'
import { storage } from './home/storage.js'
import { welcome } from './home/welcome.js'
import { keepCurrent, type Region } from './region.js'

export const page: PageDescriptor = {
  id: 'home',
  label: 'Home',
  icon: 'home',
  title: 'Home',
  keywords: 'start play launch dashboard overview progress statistics',
  mount,
}

function mount(host: HTMLElement, context: PageContext): PageView {
  const build = (region: (context: PageContext) => Region) => region(context)
  const above = [welcome, playCard, progressStrip, announcements, playTiles].map(build)
  const sideBySide = [activity, instanceSwitcher].map(build)
  const below = [badges, storage].map(build)
  const nodes = (regions: readonly Region[]) => regions.map(({ node }) => node)
  host.append(...nodes(above), el('div', { class: 'duo' }, nodes(sideBySide)), ...nodes(below))
  const destroy = keepCurrent([...above, ...sideBySide, ...below])
  // Not awaited, so `mount` returns its view without waiting for the statistics.
  void readStatistics()
  return { destroy }
}
