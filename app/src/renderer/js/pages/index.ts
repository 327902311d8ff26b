/** The pages in the order of the navigation. A page's module exports its descriptor as `page`. */
import type { PageDescriptor } from '../app/context.js'
import { page as home } from './home/index.js'
import { page as instances } from './instances/index.js'
import { page as logs } from './logs/index.js'
import { page as mods } from './mods/index.js'
import { page as profile } from './profile/index.js'
import { page as scanner } from './scanner/index.js'
import { page as servers } from './servers/index.js'
import { page as settings } from './settings/index.js'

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
