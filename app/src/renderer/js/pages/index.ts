/** The pages in the order of the navigation. A page's module exports its descriptor as `page`. */
import type { PageDescriptor } from '../app/context.js'
import { page as home } from './home.js'
import { page as instances } from './instances.js'
import { page as logs } from './logs.js'
import { page as mods } from './mods.js'
import { page as profile } from './profile.js'
import { page as scanner } from './scanner.js'
import { page as servers } from './servers.js'
import { page as settings } from './settings.js'
import { comingPage } from './soon.js'

export const PAGES: readonly PageDescriptor[] = [
  home,
  instances,
  mods,
  servers,
  scanner,
  comingPage({
    id: 'logs',
    label: 'Logs',
    icon: 'scroll',
    title: 'Logs',
    keywords: 'crash error report output console',
    promise: 'The game’s own words will run here, and after a crash the reason.',
  }),
  settings,
  logs,
  comingPage({
    id: 'settings',
    label: 'Settings',
    icon: 'sliders',
    title: 'Settings',
    keywords: 'options preferences theme memory java',
    promise: 'Themes, memory, sounds and everything else will be yours to change here.',
  }),
  comingPage({
    id: 'profile',
    label: 'Profile',
    icon: 'user',
    title: 'Profile',
    keywords: 'account skin badges statistics',
    promise: 'You will sign in here, and find your skin and your badges. Until then Play starts the demo.',
  }),
  comingPage({
    id: 'settings',
    label: 'Settings',
    icon: 'sliders',
    title: 'Settings',
    keywords: 'options preferences theme memory java',
    promise: 'Themes, memory, sounds and everything else will be yours to change here.',
  }),
  profile,
]
