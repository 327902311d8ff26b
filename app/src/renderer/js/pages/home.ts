import type { PageContext, PageDescriptor, PageView } from '../app/context.js'
import { el } from '../core/dom.js'
import { activity } from './home/activity.js'
import { announcements } from './home/announcements.js'
import { badges } from './home/badges.js'
import { instanceSwitcher } from './home/instance-switcher.js'
import { playCard } from './home/play-card.js'
import { playTiles } from './home/play-tiles.js'
import { progressStrip } from './home/progress-strip.js'
import type { Region } from './home/region.js'
import { storage } from './home/storage.js'
import { welcome } from './home/welcome.js'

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
  const regions = [...above, ...sideBySide, ...below]
  const stops = regions.map(({ watches, render }) => {
    render()
    return context.store.subscribe(watches, render)
  })
  void readStatistics(context)
  return {
    destroy() {
      for (const stop of stops) stop()
      for (const region of regions) region.destroy?.()
    },
  }
}

/** Without an answer the page shows what it knew before. */
async function readStatistics({ api, patch }: PageContext): Promise<void> {
  try {
    patch({ stats: await api.stats.summary() })
  } catch {}
}
