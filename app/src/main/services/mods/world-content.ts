/** Tells whether a mod adds something to worlds, which they lose without it, and how that is called there. */
import { memberOf } from '../../util/json.js'
import type { ZipArchive } from '../../util/zip.js'
import { archivesIn, readParts } from './inner-mods.js'
import { parseLenientJson } from './lenient-parsers.js'

/**
 * Files of mods that add blocks, items, landscapes, or what items can have. The game deletes an item with an
 * enchantment that it doesn't know, and everything above the height that it knows. Buildings of its own blocks stay.
 */
const CONTENT = [
  /^assets\/(?!minecraft\/)[^/]+\/blockstates\/./,
  // Some keep their landscapes in a data pack inside the jar.
  /^(resourcepacks\/[^/]+\/)?data\/[^/]+\/(worldgen(?!\/(structure|structure_set|template_pool|processor_list)\/)|dimension|dimension_type)\/./,
  /^data\/(?!minecraft\/)[^/]+\/(enchantment|banner_pattern|instrument|jukebox_song|painting_variant|trim_material|trim_pattern)\/./,
  // Both give players more places for items, which are empty after a game without them.
  /^data\/(trinkets\/slots|accessories\/slot)\/./,
]
/**
 * Blocks of newer versions under the game's own name, other landscapes of its own, higher worlds, and more places for items:
 * all of these consist of the game's own things.
 */
const NAMELESS = [
  /^assets\/minecraft\/blockstates\//,
  /(?:^|\/)data\/(?:minecraft\/worldgen|[^/]+\/dimension_type)\//,
  /^data\/(?:trinkets\/slots|accessories\/slot)\//,
]
const OWNER = /(?:^|\/)(?:assets|data)\/([^/]+)\//
const ITEM = /^assets\/(?!minecraft\/)[^/]+\/(items|models\/item)\/./
/** Mods that players needn't have to join a server keep their names with their data. */
const NAMES = /^(?:assets|data)\/([^/]+)\/lang\/en_us\.json$/
/**
 * Creatures have no files of their own, only names, and one of them can hold all things of a player who has died. Before 1.21,
 * paintings had none either.
 */
const NAMED_KINDS = ['entity', 'block', 'item', 'enchantment', 'painting']
const DESCRIPTION = 'fabric.mod.json'
/** With this library, mods store more about players and places in their worlds, such as a backpack. */
const COMPONENTS = '"cardinal-components"'
const MAX_TEXT_BYTES = 4 * 1024 * 1024

export function addsContent(archive: ZipArchive): boolean {
  const files = archive.fileNames()
  const description = contentOf(archive, DESCRIPTION)
  if (description.includes(COMPONENTS)) return true
  if (files.some(name => CONTENT.some(pattern => pattern.test(name)))) return true
  // Servers do without such a mod, so its pictures and names are mostly for menus and hats.
  if (memberOf(parseLenientJson(description), 'environment') === 'client') return false
  return files.some(name => ITEM.test(name) || namesContent(archive, name))
}

/**
 * What is in front of the colon in the names of everything that this mod adds to worlds. Undefined if some of it isn't named
 * after the mod, or if nobody can tell.
 */
export async function ownersInWorlds(jarPath: string): Promise<string[] | undefined> {
  const owners = (await readParts(jarPath)).flatMap(({ ids, blockOwners }) => [...ids, ...blockOwners])
  let isContent = false
  try {
    for await (const archive of archivesIn(jarPath)) {
      const files = archive.fileNames()
      if (files.some(name => NAMELESS.some(pattern => pattern.test(name)))) return undefined
      isContent ||= addsContent(archive)
      const content = files.filter(name => CONTENT.some(pattern => pattern.test(name)))
      owners.push(...content.flatMap(name => OWNER.exec(name)?.[1] ?? []))
    }
  } catch {
    return undefined
  }
  return isContent ? [...new Set(owners)].filter(owner => owner !== 'minecraft') : undefined
}

/** Only names of the mod's own things count, because many mods translate those of others. */
function namesContent(archive: ZipArchive, file: string): boolean {
  const owner = NAMES.exec(file)?.[1]
  if (owner === undefined || owner === 'minecraft') return false
  const names = contentOf(archive, file)
  return NAMED_KINDS.some(kind => names.includes(`"${kind}.${owner}.`))
}

function contentOf(archive: ZipArchive, file: string): Buffer {
  try {
    return archive.read(file, MAX_TEXT_BYTES)
  } catch {
    return Buffer.alloc(0)
  }
}
