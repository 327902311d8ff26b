/** Remembers whose game ran when. Instances can play in one folder, and then their logs are in one folder, too. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { LogFileInfo } from '../../../shared/records/logs.js'
import { messageOf } from '../../util/errors.js'
import { makeFolder, writeWholeSync } from '../../util/files.js'
import { parseJson } from '../../util/json.js'
import { logger } from '../../util/logger.js'
import { isPlainObject } from '../../util/objects.js'
import * as instances from '../instances.js'

interface Run {
  instanceId: string
  /** ms since the epoch. */
  from: number
}

const FILE = 'owners.json'
const RUNS_KEPT = 200
/** When a game starts, it packs the log of the one before. */
const PACKS_MS = 120_000

const log = logger.scope('logs')

/** Call it when a game starts. `folder` holds the output of all runs in the same game folder. */
export function noteRun(folder: string, instanceId: string): void {
  const runs = [...readRuns(folder), { instanceId, from: Date.now() }].slice(-RUNS_KEPT)
  try {
    makeFolder(folder)
    writeWholeSync(join(folder, FILE), JSON.stringify(runs))
  } catch (error) {
    log.warn('It can’t be saved whose game writes these logs', { reason: messageOf(error) })
  }
}

/** Leaves out the files that games of other instances have written. */
export function ownFiles(folder: string, instanceId: string, files: readonly LogFileInfo[]): LogFileInfo[] {
  const instance = instances.get(instanceId)
  if (!instance || instance.sharesWith.length === 0) return [...files]
  const runs = readRuns(folder)
  return files.filter(file => {
    const owner = ownerOf(file, runs)
    return owner === undefined ? instance.lastPlayed > 0 : owner === instanceId
  })
}

function ownerOf({ name, modified }: LogFileInfo, runs: readonly Run[]): string | undefined {
  const last = runs.findLastIndex(({ from }) => from <= modified)
  const isOfEarlier = name.endsWith('.gz') && modified - (runs[last]?.from ?? 0) < PACKS_MS
  return runs[isOfEarlier ? last - 1 : last]?.instanceId
}

function readRuns(folder: string): Run[] {
  try {
    const runs = parseJson(readFileSync(join(folder, FILE)))
    return Array.isArray(runs) ? runs.filter(isRun) : []
  } catch {
    return []
  }
}

function isRun(value: unknown): value is Run {
  return isPlainObject(value) && typeof value.instanceId === 'string' && typeof value.from === 'number'
}
