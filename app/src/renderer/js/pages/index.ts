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

export const PAGES: readonly PageDescriptor[] = [
  home,
  instances,
  mods,
  servers,
  scanner,
  logs,
  settings,
  profile,
]
