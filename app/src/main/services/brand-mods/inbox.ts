/**
 * Passes unlocked badges to the game, through a file in the game's folder that the network's own mod reads.
 * Each badge is a line with kind, title and detail, separated by tabs.
 */
import { appendFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { messageOf } from '../../util/errors.js'
import { listFolder, makeFolder } from '../../util/files.js'
import { logger } from '../../util/logger.js'
import * as instances from '../instances.js'
import { isManaged } from '../server-mod-names.js'
import * as stats from '../stats/index.js'
import { forgetDelivered, isDelivered, noteDelivered } from './switch.js'

export interface UnlockEntry {
  kind?: string
  title?: string
  detail?: string
}

export type InboxResetResult = { file: string; lines: 0 } | { file: string; error: string }

export interface BadgePublishResult {
  published: number
  /** In the order in which they were written; missing if there were no new badges. */
  ids?: string[]
}

const LIVE_MS = 30_000
/** Hardly any computer loads the game's mods sooner. */
const LOADED_MS = 5000
/** With hundreds of mods, the game can take this long until it shows anything. */
const SLOWLY_LOADED_MS = 180_000

const log = logger.scope('server mods')
let liveTimer: NodeJS.Timeout | undefined
/** The badges that the running game has got. */
let handedOver: string[] = []

export function inboxPath(instanceId: string): string {
  return join(instances.gamePath(instanceId), 'pelto', 'unlocks.tsv')
}

/** Empties the file before each game, so that the game only shows new badges. */
export function resetInbox(instanceId: string): InboxResetResult {
  const file = inboxPath(instanceId)
  try {
    makeFolder(dirname(file))
    writeFileSync(file, '')
    return { file, lines: 0 }
  } catch (cause) {
    const error = messageOf(cause)
    log.warn(`The game's inbox could not be emptied: ${error}`)
    return { file, error }
  }
}

/** Adds a line for a badge and returns it; undefined if that fails. */
export function appendUnlock(instanceId: string, { kind, title, detail }: UnlockEntry): string | null {
  const heading = clipField(title, 80)
  if (heading === '') return null
  const line = `${[clipField(kind, 24) || 'unlock', heading, clipField(detail, 160)].join('\t')}\n`
  try {
    const file = inboxPath(instanceId)
    makeFolder(dirname(file))
    appendFileSync(file, line)
    return line
  } catch (error) {
    log.warn(`The game's inbox could not be written: ${messageOf(error)}`)
    return null
  }
}

/**
 * Writes all badges that the game hasn't received yet, whichever instance is played. Without a server mod
 * that reads the file, they wait for a game that has one.
 */
export function publishBadges(instanceId: string): BadgePublishResult {
  if (!hasServerMod(instanceId)) return { published: 0 }
  const waiting = stats.badgeList().filter(({ id, unlockedAt }) => unlockedAt && !isDelivered(id))
  if (waiting.length === 0) return { published: 0 }
  const ids = waiting
    .filter(({ id, label, blurb }) =>
      appendUnlock(instanceId, { kind: 'badge', title: label || id, detail: blurb || 'A new badge' }),
    )
    .map(({ id }) => id)
  if (ids.length > 0) noteDelivered(ids)
  handedOver.push(...ids)
  return { published: ids.length, ids }
}

/**
 * Call it when the game has just started: its mods take seconds to load. It gets all badges that wait, and from then
 * on each new one within half a minute.
 */
export function startLive(instanceId: string): void {
  stopLive()
  resetInbox(instanceId)
  const publish = () => {
    try {
      publishBadges(instanceId)
    } catch (error) {
      log.warn(`New badges could not be passed to the game: ${messageOf(error)}`)
    }
  }
  publish()
  liveTimer = setInterval(publish, LIVE_MS).unref()
}

/**
 * Call it when the game has ended. If it may not have shown its badges, the next game gets them again: better twice
 * than never.
 */
export function stopLive(playedMs = Number.POSITIVE_INFINITY, hasCrashed = false): void {
  clearInterval(liveTimer)
  liveTimer = undefined
  const isTooShort = playedMs < (hasCrashed ? SLOWLY_LOADED_MS : LOADED_MS)
  if (isTooShort && handedOver.length > 0) forgetDelivered(handedOver)
  handedOver = []
}

function hasServerMod(instanceId: string): boolean {
  const dir = instances.modsPath(instanceId)
  return listFolder(dir).some(name => /\.jar$/i.test(name) && isManaged(join(dir, name)))
}

function clipField(value = '', length: number): string {
  return value.replace(/\s+/g, ' ').trim().slice(0, length)
}
