/** Finds the player's instances again if their list is lost: each has left a folder with its worlds. */
import { type Dirent, existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { gunzipSync } from 'node:zlib'
import type { InstanceRecord } from '../../shared/records/instances.js'
import { gameOf } from '../../shared/version-name.js'
import { asString, type NbtTag, parse, TAG } from '../util/nbt.js'
import { worldsIn } from './instance-removal.js'
import { paths } from './paths.js'

type Found = Pick<InstanceRecord, 'id' | 'name' | 'version' | 'loader'>

/** Real files have some kilobytes, but players also download worlds. */
const MAX_LEVEL_BYTES = 64 * 1024 * 1024

export function findInstances(): Found[] {
  return foldersIn(paths.instances)
    .filter(({ name }) => /^[\w-]+$/.test(name))
    .map(({ name: id }) => {
      const profile = lastPlayed(id)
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
 * The version that was played last, with its mod loader. Empty if nobody can tell: the wrong one would convert the
 * worlds for good, so the player chooses.
 */
function lastPlayed(id: string): string {
  const folder = paths.instanceVersions(id)
  const newest = newestFirst(foldersIn(folder).map(({ name }) => join(folder, name))).map(path =>
    basename(path),
  )
  const games = new Set(newest.map(gameOf))
  const played = games.size > 1 ? versionOfWorlds(paths.instanceGame(id)) : newest.map(gameOf)[0]
  return newest.find(name => gameOf(name) === played) ?? ''
}

function versionOfWorlds(game: string): string | undefined {
  const files = worldsIn(game).map(world => join(world, 'level.dat'))
  const [newest = ''] = newestFirst(files.filter(path => existsSync(path)))
  return versionOfWorld(dirname(newest))
}

/** The game version that saved this world last. Worlds from before 1.9 don't say. */
export function versionOfWorld(world: string): string | undefined {
  const file = join(world, 'level.dat')
  try {
    let tag: NbtTag | undefined = parse(
      gunzipSync(readFileSync(file), { maxOutputLength: MAX_LEVEL_BYTES }),
    ).root
    for (const name of ['Data', 'Version', 'Name'])
      tag = tag?.type === TAG.COMPOUND ? tag.value.get(name) : undefined
    return asString(tag)
  } catch {
    return undefined
  }
}

function newestFirst(files: readonly string[]): string[] {
  const times = files.map(file => ({ file, at: statSync(file).mtimeMs }))
  return times.toSorted((one, other) => other.at - one.at).map(({ file }) => file)
}

function foldersIn(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).filter(entry => entry.isDirectory())
  } catch {
    return []
  }
}
