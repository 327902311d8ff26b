import * as toast from '../core/toast.js'
import { settings } from './state.js'

/** Shows a toast about a finished download, unless the player has switched those off. `message` is markup. */
export function announceDownload(title: string, message: string): void {
  if (settings('notifications.downloadComplete') !== false) toast.success(title, message, { isNews: true })
}
