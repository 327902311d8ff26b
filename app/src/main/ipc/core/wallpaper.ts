/*
 * Wraps what next or rescan returns in an object for the page.
 */
import * as wallpaper from '../../services/wallpaper.js'
import { define } from '../registry.js'

define('wallpaper:next', () => ({ wallpaper: wallpaper.next() }))
define('wallpaper:rescan', () => ({ wallpaper: wallpaper.rescan() }))
