import type { LaunchEvent } from '../../../../shared/records/launch.js'
import { Listeners } from '../../../util/listeners.js'

const listeners = new Listeners<LaunchEvent>('launch')

/** Listeners are called in the middle of a launch, so they must not do slow work. */
export const on = listeners.add
export const emitLaunchEvent = listeners.emit
