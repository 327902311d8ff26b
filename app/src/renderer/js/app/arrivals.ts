import * as toast from '../core/toast.js'
import { settings } from './state.js'

/** Says that something has been downloaded, unless the player doesn't want to hear of that. The message is markup. */
export function tellOfArrival(title: string, message: string): void {
  if (settings('notifications.downloadComplete') !== false) toast.success(title, message)
}
