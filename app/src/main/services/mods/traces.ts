/** Tells which mod has left something in a world that the game itself doesn't have, if that isn't named after the mod. */
import { posix } from 'node:path'
import { fieldsOf, listOf, textOf } from '../../util/json.js'
import type { ZipArchive } from '../../util/zip.js'
import { readClass } from '../scanner/bytecode/class-file.js'
import { parseLenientJson } from './lenient-parsers.js'
import { lookInto } from './metadata.js'

export interface Traces {
  /** In front of the names of blocks and of what players have reached. Some mods have others than their ids. */
  owners: readonly string[]
  /** Blocks under the game's own name, as of a newer version. */
  blocks: readonly string[]
  /** Classes of the game that must have been changed for that, without their packages. */
  classes: readonly string[]
}

const MAX_BYTES = 1024 * 1024
const OWNER = /^(?:assets\/(?=[^/]+\/blockstates\/)|data\/(?=[^/]+\/advancements?\/))(?<owner>[^/]+)/
const BLOCK_FILE = /^assets\/minecraft\/blockstates\/([^/]+)\.json$/

/** Those blocks that this jar of the game doesn't know. Jars from before 1.8 don't tell of any. */
export function newerBlocks(gameJar: string, blocks: readonly string[]): string[] {
  const known = new Set(blocks.length > 0 ? lookInto(gameJar, blocksIn) : [])
  return known.size > 0 ? blocks.filter(name => !known.has(name)) : []
}

export function mayHaveLeft(jarPath: string, { owners, blocks, classes }: Traces): boolean {
  if (owners.length === 0 && blocks.length === 0 && classes.length === 0) return false
  try {
    return lookInto(jarPath, archive => {
      const { environment, mixins } = fieldsOf(readJson(archive, 'fabric.mod.json')) ?? {}
      // It only changes what its player sees.
      if (environment === 'client') return false
      const isOwn = (name: string) => blocks.includes(name)
      const isOwner = (name: string) => owners.includes(OWNER.exec(name)?.groups?.owner ?? '')
      return (
        archive.names().some(isOwner) || blocksIn(archive).some(isOwn) || changes(archive, mixins, classes)
      )
    })
  } catch {
    // The player may have removed it since.
    return false
  }
}

function blocksIn(archive: ZipArchive): string[] {
  return archive.fileNames().flatMap(name => BLOCK_FILE.exec(name)?.[1] ?? [])
}

/** Whether one of these lists of mixins has one for these classes. */
function changes(archive: ZipArchive, configs: unknown, classes: readonly string[]): boolean {
  return (listOf(configs, nameOfConfig) ?? []).some(config => {
    const { package: folder, mixins, server } = fieldsOf(readJson(archive, config)) ?? {}
    const names = [mixins, server].flatMap(list => listOf(list, textOf) ?? [])
    return names.some(name => {
      const path = `${textOf(folder) ?? ''}.${name}`.replaceAll('.', '/')
      const mixin = readClass(contentOf(archive, `${path}.class`))
      return mixin.ok && mixin.changes.some(changed => classes.includes(posix.basename(changed)))
    })
  })
}

function nameOfConfig(entry: unknown): string | undefined {
  if (typeof entry === 'string') return entry
  const { config, environment } = fieldsOf(entry) ?? {}
  return environment === 'client' ? undefined : textOf(config)
}

function readJson(archive: ZipArchive, name: string): unknown {
  return parseLenientJson(contentOf(archive, name))
}

function contentOf(archive: ZipArchive, name: string): Buffer {
  try {
    return archive.read(name, MAX_BYTES)
  } catch {
    return Buffer.alloc(0)
  }
}
