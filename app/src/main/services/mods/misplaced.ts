import { basename, join } from 'node:path'
import type { ListedMod } from '../../../shared/records/mods.js'
import { listFolder } from '../../util/files.js'
import type { ZipArchive } from '../../util/zip.js'
import * as instances from '../instances.js'
import { lookInto, readModMetadata } from './metadata.js'
import { isModFile } from './names.js'
import { fits } from './version-ranges.js'
import { addsContent } from './world-content.js'

/**
 * The names of files in which there are mods for this version of the game, but inside a folder or an archive in the mods
 * folder, where the game doesn't look. Players copy whole folders there, and also keep old mods that way.
 */
export function misplacedFiles(
  instanceId: string,
  gameVersion: string,
  listed: readonly ListedMod[],
): string[] {
  const dir = instances.modsPath(instanceId)
  const ids = listed.map(({ modId }) => modId)
  const isMissed = (file: string) =>
    tries(() =>
      lookInto(file, archive => {
        const { id, loader, accepts } = readModMetadata(archive)
        const isFit = loader === 'fabric' && fits(gameVersion, accepts.get('minecraft') ?? [])
        return id !== null && !ids.includes(id) && isFit && addsContent(archive)
      }),
    )
  const hasJars = (file: string) => tries(() => lookInto(file, holdsJars))
  return listFolder(dir)
    .filter(name => !name.startsWith('.'))
    .flatMap(name => {
      if (/\.zip$/i.test(name)) return hasJars(join(dir, name)) ? name : []
      return filesIn(join(dir, name))
        .filter(isMissed)
        .map(file => basename(file))
    })
}

/** Archives are often unpacked into a folder of their own name, which then contains the real one. */
function filesIn(folder: string, depth = 2): string[] {
  if (depth === 0) return []
  return listFolder(folder).flatMap(name =>
    isModFile(name) ? join(folder, name) : filesIn(join(folder, name), depth - 1),
  )
}

function holdsJars(archive: ZipArchive): boolean {
  return archive.fileNames().some(name => isModFile(basename(name)))
}

/** Whatever can't be read isn't a mod. */
function tries(test: () => boolean): boolean {
  try {
    return test()
  } catch {
    return false
  }
}
