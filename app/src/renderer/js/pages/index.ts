/** The pages in the order of the navigation, with what finds them in a search. */
import type { PageDescriptor } from '../app/context.js'
import * as home from './home/index.js'
import * as instances from './instances/index.js'
import * as logs from './logs/index.js'
import * as mods from './mods/index.js'
import * as profile from './profile/index.js'
import * as scanner from './scanner/index.js'
import * as servers from './servers/index.js'
import * as settings from './settings/index.js'

/**
 * Each entry joins fixed texts with the `mount` function of its page, so a page can be listed and
 * found without being built. The modules are imported at the top, though, so their top-level code
 * runs as soon as this list is loaded. A new page needs an import and an entry with an `id` of its
 * own, and its place in the array is its place in the navigation. Keywords are lower-case words
 * separated by spaces. They may repeat: "play" stands in the entries of home, instances and
 * profile, so one word can lead to several pages.
 */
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
    keywords: 'library versions profiles installations create play worlds check files repair',
    mount: instances.mount,
  },
  {
    id: 'mods',
    label: 'Mods',
    icon: 'package',
    title: 'Mods',
    keywords: 'jar fabric forge quilt install browse catalogue enable disable',
    mount: mods.mount,
  },
  {
    id: 'servers',
    label: 'Servers',
    icon: 'server',
    title: 'Servers',
    keywords: 'multiplayer address ping join connect online players',
    mount: servers.mount,
  },
  {
    id: 'scanner',
    label: 'Scanner',
    icon: 'shield',
    title: 'Scanner',
    keywords: 'virus malware safe check jar stealer',
    mount: scanner.mount,
  },
  {
    id: 'logs',
    label: 'Logs',
    icon: 'scroll',
    title: 'Logs',
    keywords: 'crash error report output console',
    mount: logs.mount,
  },
  {
    id: 'settings',
    label: 'Settings',
    icon: 'sliders',
    title: 'Settings',
    keywords: 'options preferences theme dark memory ram java sound fullscreen privacy reset backup',
    mount: settings.mount,
  },
  {
    id: 'profile',
    label: 'Profile',
    icon: 'user',
    title: 'Profile',
    keywords: 'account skin badges statistics play time streak sessions',
    mount: profile.mount,
  },
]
