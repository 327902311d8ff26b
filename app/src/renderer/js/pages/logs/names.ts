import type { LogFileInfo } from '../../../../shared/records/logs.js'
import { formatDate } from '../../core/dom.js'

/** `run-2027-01-01T07-49-59-785Z.log`: when the game started, in UTC. */
const RUN = /^run-(\d{4}-\d\d-\d\d)T(\d\d)-(\d\d)-(\d\d)-(\d{3})Z\.log$/
/** `2027-01-01-2.log.gz`: an earlier log of the game, the second of that day. */
const PACKED = /^(\d{4}-\d\d-\d\d)-(\d+)\.log(?:\.gz)?$/

/** Whether a game has written it, and not the launcher about itself. */
export function isOfGame({ name, kind }: Pick<LogFileInfo, 'name' | 'kind'>): boolean {
  return kind !== 'launcher' || RUN.test(name)
}

/** A log file's name for the player: most are only numbers, or a time in another zone. */
export function titleOf({ name, kind, modified }: Pick<LogFileInfo, 'name' | 'kind' | 'modified'>): string {
  const [, runDay, hour, minute, second, part] = RUN.exec(name) ?? []
  if (runDay) return `Game from ${formatDate(`${runDay}T${hour}:${minute}:${second}.${part}Z`)}`
  const [, day, number] = PACKED.exec(name) ?? []
  if (day) return `Log ${number} of ${formatDate(`${day}T12:00`, { hour: undefined, minute: undefined })}`
  return kind === 'crash' ? `Crash from ${formatDate(modified)}` : name
}
