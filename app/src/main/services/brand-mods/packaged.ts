/** The jars that come with the launcher. */
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { application } from '../../../platform/index.js'
import { listFolder } from '../../util/files.js'
import { fieldsOf, listOf, parseJson, textOf } from '../../util/json.js'
import { ANY_VERSION } from '../server-mod-names.js'

/** A jar that can be installed in a mods folder. */
export interface ServerModJar {
  /** The jar's file name in the mods folder. */
  name: string
  file: string
  /** The game versions that it is made for; null if the index doesn't list the jar. */
  mc: readonly string[] | null
}

/** Read again each time, because there are only a few dozen files. */
export function payload(): ServerModJar[] {
  const folder = packagedDir()
  const versions = readIndex(folder)
  return listFolder(folder)
    .filter(name => /\.jar$/i.test(name))
    .map(name => ({ name, file: join(folder, name), mc: versions.get(name) ?? null }))
    .filter(({ file }) => statSync(file, { throwIfNoEntry: false })?.isFile())
}

/** All game versions with a packaged jar. */
export function packagedVersions(): string[] {
  const versions = payload().flatMap(({ mc }) => mc ?? [])
  return [...new Set(versions)].filter(version => !ANY_VERSION.includes(version)).sort()
}

function packagedDir(): string {
  return process.env.PELTO_MODS_DIR ?? join(application.applicationFolder(), 'assets', 'mods')
}

function readIndex(folder: string): Map<string, string[]> {
  try {
    const index = fieldsOf(parseJson(readFileSync(join(folder, 'index.json'))))
    const jars = listOf(index?.jars, fieldsOf) ?? []
    return new Map(jars.map(({ file, mc }) => [textOf(file) ?? '', listOf(mc, String) ?? []]))
  } catch {
    return new Map()
  }
}
