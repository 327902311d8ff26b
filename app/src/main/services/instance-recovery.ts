/** Finds the player's instances again if their list is lost: each has left a folder with its worlds. */
import { type Dirent, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { InstanceRecord } from '../../shared/records/instances.js'
import { gameOf } from '../../shared/version-name.js'
import { paths } from './paths.js'

type Found = Pick<InstanceRecord, 'id' | 'name' | 'version' | 'loader'>

export function findInstances(): Found[] {
  return foldersIn(paths.instances)
    .filter(({ name }) => /^[\w-]+$/.test(name))
    .map(({ name: id }) => {
      const profile = newestIn(paths.instanceVersions(id))
      const version = gameOf(profile)
      const loader = {
        type: 'fabric',
        version: profile.split('-')[2] ?? '',
        gameVersion: version,
        profile,
        at: Date.now(),
      }
      return { id, name: nameOf(id), version, loader: profile === version ? null : loader }
    })
}

/** Guesses the name from the id: `old-worlds` probably was "Old worlds". */
export function nameOf(id: string): string {
  return id.charAt(0).toUpperCase() + id.slice(1).replaceAll('-', ' ')
}

/**
 * The version that was installed last. Empty if there is none, or if there are several of the game: the wrong one
 * would convert the worlds for good, so the player chooses.
 */
function newestIn(folder: string): string {
  const times = foldersIn(folder).map(({ name }) => ({ name, at: statSync(join(folder, name)).mtimeMs }))
  if (new Set(times.map(({ name }) => gameOf(name))).size > 1) return ''
  return times.toSorted((one, other) => other.at - one.at)[0]?.name ?? ''
}

function foldersIn(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).filter(entry => entry.isDirectory())
  } catch {
    return []
  }
}
