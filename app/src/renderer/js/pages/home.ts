import type { PageContext, PageDescriptor, PageView } from '../app/context.js'
import { instanceSwitcher } from './home/instance-switcher.js'
import { playCard } from './home/play-card.js'
import { progressStrip } from './home/progress-strip.js'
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
  const regions = [welcome, playCard, progressStrip, instanceSwitcher].map(build => build(context))
  host.append(...regions.map(({ node }) => node))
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
