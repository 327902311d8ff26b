/** Stores whether the server mods are on and which badges the game has received, and emits their events. */
import type { BrandModsEvent, BrandModsStatus } from '../../../shared/records/server-mods.js'
import { Listeners } from '../../util/listeners.js'
import { logger } from '../../util/logger.js'
import { JsonStore } from '../json-store.js'
import { paths } from '../paths.js'
import { payload } from './packaged.js'

interface BrandModsFile {
  version: 1
  disabled: boolean
  disabledReason: string | null
  /** Milliseconds since the epoch. */
  disabledAt: number | null
  /** When each badge reached the game, by badge id. */
  delivered: Record<string, number>
}

const REASON_LENGTH = 200
const FORCED_OFF = 'PELTO_NO_BRAND_MODS keeps the server mods off for this start.'

const log = logger.scope('server mods')
const listeners = new Listeners<BrandModsEvent>('server mods')
let store: JsonStore<BrandModsFile> | undefined

export const on = listeners.add
export const emit = listeners.emit

export function init(): void {
  store = new JsonStore<BrandModsFile>({
    file: paths.files.brandMods,
    defaults: { version: 1, disabled: false, disabledReason: null, disabledAt: null, delivered: {} },
    debounceMs: 500,
    onCorrupt: backup =>
      log.warn(`The state of the server mods could not be read. The file is kept as ${backup}`),
  })
  store.load()
  if (isForcedOff()) log.info('The server mods are off for this start')
}

export function status(): BrandModsStatus {
  const forcedOff = isForcedOff()
  return {
    disabled: isDisabled(),
    forcedOff,
    reason: forcedOff ? FORCED_OFF : (store?.data.disabledReason ?? null),
    since: store?.data.disabledAt ?? null,
    payload: payload().map(({ name }) => name),
  }
}

export function isDisabled(): boolean {
  return isForcedOff() || store?.data.disabled === true
}

/** Each instance loses its server mods the next time it starts. */
export function disable(reason = 'The server mods were switched off.'): BrandModsStatus {
  if (isForcedOff()) return status()
  const at = Date.now()
  save({ disabled: true, disabledReason: reason.slice(0, REASON_LENGTH), disabledAt: at })
  log.warn(`The server mods are off: ${reason}`)
  emit({ type: 'switched-off', reason, at })
  return status()
}

export function enable(): BrandModsStatus {
  if (isForcedOff()) return status()
  save({ disabled: false, disabledReason: null, disabledAt: null })
  log.info('The server mods are on')
  emit({ type: 'switched-on', at: Date.now() })
  return status()
}

export function isDelivered(badge: string): boolean {
  return Object.hasOwn(opened().data.delivered, badge)
}

export function noteDelivered(badges: readonly string[]): void {
  const at = Date.now()
  save({ delivered: Object.fromEntries(badges.map(id => [id, at])) })
}

export function forgetDelivered(badges: readonly string[]): void {
  opened().patch({ delivered: Object.fromEntries(badges.map(id => [id, undefined])) })
  opened().flush()
}

/** Checked each time, because the variable may change while the process runs. */
function isForcedOff(): boolean {
  return process.env.PELTO_NO_BRAND_MODS === '1'
}

/** Saved immediately, because a crashing game can take the launcher down with it. */
function save(changes: Partial<BrandModsFile>): void {
  opened().patch(changes)
  opened().flush()
}

function opened(): JsonStore<BrandModsFile> {
  if (!store) throw new Error('The server mods are not ready yet.')
  return store
}
