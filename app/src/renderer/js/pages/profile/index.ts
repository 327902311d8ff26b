/*
 * Assembles the profile page from its regions and keeps them up to date until `destroy` is called.
 */
import type { PageContext, PageView } from '../../app/context.js'
import { readStatistics } from '../../app/state.js'
import { pageHead } from '../../components/widgets/index.js'
import { keepCurrent } from '../region.js'
import { accountCard } from './account-card.js'
import { accountsPanel } from './accounts-panel.js'
import { badgesPanel } from './badges-panel.js'
import { computer } from './computer.js'
import { figures } from './figures.js'

export function mount(host: HTMLElement, context: PageContext): PageView {
  // The order here is the order on the page.
  const regions = [accountCard, figures, accountsPanel, badgesPanel, computer].map(build => build(context))
  host.append(
    pageHead({
      eyebrow: 'About you',
      title: 'Profile',
      blurb: 'Your skin, your evenings and what they earned you.',
    }),
    ...regions.map(({ node }) => node),
  )
  // Subscribes before the statistics are requested, so that the regions hear of any change this
  // brings.
  const destroy = keepCurrent(regions)
  void readStatistics()
  return { destroy }
}
