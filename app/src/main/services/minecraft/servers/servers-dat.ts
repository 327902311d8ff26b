/** The server list of the game's own multiplayer screen. The launcher only ever adds the network's server to it. */
import { copyFileSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ServersDatResult } from '../../../../shared/records/servers.js'
import { codeOf, messageOf } from '../../../util/errors.js'
import { writeWholeSync } from '../../../util/files.js'
import { logger } from '../../../util/logger.js'
import * as nbt from '../../../util/nbt.js'

/** A placeholder that can never resolve, until the network's owners set the address of their server. */
export const FEATURED = { name: 'Pelto SMP', ip: 'play.pelto.invalid' }
/** Both lead to the featured server. */
export const EQUIVALENT_HOSTS: readonly string[] = ['play.pelto.invalid', 'pelto.invalid']
export const FILE_NAME = 'servers.dat'

const LIST = 'servers'
const log = logger.scope('servers')

/** Puts the featured server at the end of the list unless it is there already. Never throws. */
export function ensure(
  gameFolder: string,
  {
    name = FEATURED.name,
    ip = FEATURED.ip,
    enabled = true,
  }: { name?: string; ip?: string; enabled?: boolean } = {},
): ServersDatResult {
  const file = join(gameFolder, FILE_NAME)
  if (!enabled) return { file, entries: 0, changed: false, reason: 'disabled' }
  const document = read(file) ?? startAfresh(file)
  if (!document) return { file, entries: 0, changed: false, reason: 'unreadable' }

  const { root } = document
  const stored = root.value.get(LIST)
  const servers = stored?.type === nbt.TAG.LIST ? stored.value : []
  if (servers.some(isFeatured)) return { file, entries: servers.length, changed: false, reason: 'listed' }

  // Nothing about resource packs: the game then asks the player, as for every new server.
  const entry = nbt.compound([
    ['name', nbt.string(name)],
    ['ip', nbt.string(ip)],
    ['hidden', nbt.byte(false)],
  ])
  const entries = servers.length + 1
  root.value.set(LIST, nbt.list(nbt.TAG.COMPOUND, [...servers, entry]))
  try {
    writeWholeSync(file, nbt.write(document))
  } catch (error) {
    log.warn(`${FILE_NAME} could not be written: ${messageOf(error)}`)
    return { file, entries, changed: false, reason: 'write-failed' }
  }
  log.info(`${name} was added to the game's server list`)
  return { file, entries, changed: true }
}

/** Whatever port and letter case the address has. */
export function isFeaturedAddress(address: unknown): boolean {
  if (typeof address !== 'string') return false
  const [host = ''] = address.trim().toLowerCase().split(':')
  return EQUIVALENT_HOSTS.includes(host.replace(/\.$/, ''))
}

function isFeatured(server: nbt.NbtTag): boolean {
  return server.type === nbt.TAG.COMPOUND && isFeaturedAddress(nbt.asString(server.value.get('ip')))
}

/** An empty document where there is no list yet; undefined for a file that can't be read. */
function read(file: string): nbt.NbtDocument | undefined {
  try {
    const bytes = readFileSync(file)
    return bytes.length === 0 ? { root: nbt.compound() } : nbt.parse(bytes, { allowTrailingBytes: true })
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return { root: nbt.compound() }
    log.warn(`${FILE_NAME} could not be read: ${messageOf(error)}`)
    return undefined
  }
}

/**
 * The game would show an empty list for a damaged file and then write over it, so a copy is put beside it first.
 * Undefined for one that can't even be copied, which is left alone.
 */
function startAfresh(file: string): nbt.NbtDocument | undefined {
  const copy = `${file}.corrupt-${Date.now()}`
  try {
    copyFileSync(file, copy)
    log.warn(`The damaged list is kept as ${copy}`)
    return { root: nbt.compound() }
  } catch (error) {
    log.warn(`${FILE_NAME} stays as it is: ${messageOf(error)}`)
    return undefined
  }
}
