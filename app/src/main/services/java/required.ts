/** Finds out which Java a version of the game needs. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { listFolder } from '../../util/files.js'
import { documentPath } from '../minecraft/install/manifest.js'
import { readVersionDocument } from '../minecraft/install/version-document.js'
import { paths } from '../paths.js'

/**
 * For versions whose document isn't stored yet. The first row whose `min` is not above the version counts.
 */
const MAJOR_BY_VERSION = [
  { min: '26.1', major: 25 },
  { min: '1.20.5', major: 21 },
  { min: '1.17', major: 17 },
]
const OLDEST_MAJOR = 8

/** The Java that the stored version document names, or else a guess by the version's number. */
export function requiredMajorFor(versionId: unknown): number {
  const id = String(versionId ?? '')
  const isSafe = /^[A-Za-z0-9][A-Za-z0-9._-]*$/.test(id) && !id.includes('..')
  return (
    (isSafe ? storedMajor(id) : undefined) ??
    MAJOR_BY_VERSION.find(({ min }) => compareVersions(id, min) >= 0)?.major ??
    OLDEST_MAJOR
  )
}

/** Returns -1, 0 or 1. Missing parts, and parts that aren't numbers, count as 0. */
export function compareVersions(one: unknown, other: unknown): number {
  const left = numbersOf(one)
  const right = numbersOf(other)
  for (let index = 0; index < Math.max(left.length, right.length); index += 1) {
    const difference = (left[index] ?? 0) - (right[index] ?? 0)
    if (difference !== 0) return Math.sign(difference)
  }
  return 0
}

function numbersOf(version: unknown): number[] {
  return String(version)
    .split(/[.-]/)
    .map(part => Number(part) || 0)
}

function storedMajor(id: string): number | undefined {
  const files = [
    join(paths.meta, 'versions', `${id}.json`),
    documentPath(paths.versions, id),
    ...instanceNames().map(name => documentPath(paths.instanceVersions(name), id)),
  ]
  for (const file of files) {
    const major = majorIn(file)
    if (major !== undefined) return major
  }
  return undefined
}

/** Read from the folders, so that documents of removed instances are found, too. */
function instanceNames(): string[] {
  return listFolder(paths.instances).filter(name => /^(?!\.+$)[A-Za-z0-9._-]+$/.test(name))
}

function majorIn(file: string): number | undefined {
  try {
    const document = readVersionDocument(JSON.parse(readFileSync(file, 'utf8')))
    const major = document?.javaVersion?.majorVersion
    return major !== undefined && major > 0 ? major : undefined
  } catch {
    return undefined
  }
}
