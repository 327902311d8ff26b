/** The pages in the order of the navigation, with what finds them in a search. */
import type { PageContext, PageDescriptor, PageView } from '../app/context.js'
import * as home from './home/index.js'

interface PageModule {
  mount(host: HTMLElement, context: PageContext): PageView | Promise<PageView>
}

/** What `later` was given. */
const loads: (() => Promise<PageModule>)[] = []

export const PAGES: readonly PageDescriptor[] = [
  {
    id: 'home',
    label: 'Home',
    icon: 'home',
    title: 'Home',
    keywords: 'start play launch dashboard overview progress statistics',
    mount: home.mount,
  },
  {
    id: 'instances',
    label: 'Instances',
    icon: 'cube',
    title: 'Instances',
    keywords: 'library versions profiles installations create play worlds',
    mount: later(() => import('./instances/index.js')),
  },
  {
    id: 'mods',
    label: 'Mods',
    icon: 'package',
    title: 'Mods',
    keywords: 'jar fabric forge quilt install browse catalogue enable disable',
    mount: later(() => import('./mods/index.js')),
  },
  {
    id: 'servers',
    label: 'Servers',
    icon: 'server',
    title: 'Servers',
    keywords: 'multiplayer address ping join connect online players',
    mount: later(() => import('./servers/index.js')),
  },
  {
    id: 'scanner',
    label: 'Scanner',
    icon: 'shield',
    title: 'Scanner',
    keywords: 'virus malware safe check jar stealer',
    mount: later(() => import('./scanner/index.js')),
  },
  {
    id: 'logs',
    label: 'Logs',
    icon: 'scroll',
    title: 'Logs',
    keywords: 'crash error report output console',
    mount: later(() => import('./logs/index.js')),
  },
  {
    id: 'settings',
    label: 'Settings',
    icon: 'sliders',
    title: 'Settings',
    keywords: 'options preferences theme dark memory ram java sound fullscreen privacy reset',
    mount: later(() => import('./settings/index.js')),
  },
  {
    id: 'profile',
    label: 'Profile',
    icon: 'user',
    title: 'Profile',
    keywords: 'account skin badges statistics play time streak sessions',
    mount: later(() => import('./profile/index.js')),
  },
]

/** Loads the pages that nobody has opened yet, so that each opens without a wait. */
export function loadOthers(): void {
  for (const load of loads) load().catch(() => {})
}

/** The launcher starts with the modules of the home page alone. */
function later(load: () => Promise<PageModule>): PageDescriptor['mount'] {
  loads.push(load)
  return async (host, context) => (await load()).mount(host, context)
}
