/** The server list of the game's multiplayer screen. The launcher only adds the network's server to it. */
import { copyFileSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { ServersDatResult } from '../../../../shared/records/servers.js'
import { codeOf, messageOf } from '../../../util/errors.js'
import { writeWholeSync } from '../../../util/files.js'
import { logger } from '../../../util/logger.js'
import * as nbt from '../../../util/nbt.js'

/** A placeholder that can never resolve, until the network's owners set the address of their server. */
export const FEATURED = { name: 'Pelto SMP', ip: 'play.pelto.invalid' }
/** Other names that lead to the same server, also earlier ones. */
export const OTHER_HOSTS: readonly string[] = ['pelto.invalid']
export const FILE_NAME = 'servers.dat'

const LIST = 'servers'
/** Another program may be saving the list right now. A half-written file looks damaged. */
const SAVING_MS = 250
const LOOK_AGAIN_MS = 25
/** How often to try again if another program keeps saving the list. */
const TRIES = 10

class OvertakenError extends Error {}

const log = logger.scope('servers')

/** Adds the network's server to the end of the list, unless it is in there already. Never rejects. */
export async function ensure(
  gameFolder: string,
  { enabled = true, ...server }: { name?: string; ip?: string; enabled?: boolean } = {},
): Promise<ServersDatResult> {
  const file = join(gameFolder, FILE_NAME)
  if (!enabled) return { file, entries: 0, changed: false, reason: 'disabled' }
  for (let tries = 1; ; tries += 1) {
    const before = stampOf(file)
    const saved = await readSaved(file)
    const document = saved === 'damaged' ? replacementFor(file) : saved
    if (!document) return { file, entries: 0, changed: false, reason: 'unreadable' }
    const { entries, isNew } = add(document, { ...FEATURED, ...server })
    if (!isNew && saved !== 'damaged') return { file, entries, changed: false, reason: 'listed' }
    try {
      const check = () => {
        if (stampOf(file) !== before) throw new OvertakenError('Another program keeps saving it.')
      }
      writeWholeSync(file, nbt.write(document), undefined, { check })
      if (isNew) log.info(`${server.name ?? FEATURED.name} was added to the game's server list`)
      return { file, entries, changed: true }
    } catch (error) {
      if (error instanceof OvertakenError && tries < TRIES) continue
      log.warn(`${FILE_NAME} could not be written: ${messageOf(error)}`)
      return { file, entries, changed: false, reason: 'write-failed' }
    }
  }
}

function add({ root }: nbt.NbtDocument, { name, ip }: typeof FEATURED): { entries: number; isNew: boolean } {
  const stored = root.value.get(LIST)
  const listed = stored?.type === nbt.TAG.LIST ? stored.value : []
  if (listed.some(isFeatured)) return { entries: listed.length, isNew: false }
  const servers = listed.filter(server => !isPlaceholder(server))
  // The entry says nothing about resource packs, so that the game asks the player, as for every new server.
  const entry = nbt.compound([
    ['name', nbt.string(name)],
    ['ip', nbt.string(ip)],
    ['hidden', nbt.byte(false)],
  ])
  root.value.set(LIST, nbt.list(nbt.TAG.COMPOUND, [...servers, entry]))
  return { entries: servers.length + 1, isNew: true }
}

/** Changes whenever the file changes. */
function stampOf(file: string): string {
  const { ino, size, mtimeNs } = statSync(file, { bigint: true, throwIfNoEntry: false }) ?? {}
  return `${ino} ${size} ${mtimeNs}`
}

/** Whether an address leads to the network's server, with any port and in any letter case. */
export function isFeaturedAddress(address: unknown): boolean {
  return typeof address === 'string' && [FEATURED.ip, ...OTHER_HOSTS].map(hostOf).includes(hostOf(address))
}

function hostOf(address: string): string {
  const [host = ''] = address.trim().toLowerCase().split(':')
  return host.replace(/\.$/, '')
}

function isFeatured(server: nbt.NbtTag): boolean {
  return server.type === nbt.TAG.COMPOUND && isFeaturedAddress(nbt.asString(server.value.get('ip')))
}

/** Whether a launcher has added this entry before the network's owners had set their address. */
function isPlaceholder(server: nbt.NbtTag): boolean {
  if (server.type !== nbt.TAG.COMPOUND) return false
  const textOf = (key: string) => nbt.asString(server.value.get(key)) ?? ''
  return textOf('name') === FEATURED.name && hostOf(textOf('ip')).endsWith('.invalid')
}

/** An empty document if there is no list yet; undefined if the file may be whole, but can't be read now. */
async function readSaved(file: string): Promise<nbt.NbtDocument | 'damaged' | undefined> {
  for (const end = performance.now() + SAVING_MS; ; await sleep(LOOK_AGAIN_MS)) {
    const isLast = performance.now() > end
    try {
      const bytes = readFileSync(file)
      if (bytes.length > 0) return nbt.parse(bytes, { allowTrailingBytes: true })
      if (isLast) return 'damaged'
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return { root: nbt.compound() }
      if (!isLast) continue
      log.warn(`${FILE_NAME} could not be read: ${messageOf(error)}`)
      const isFromSystem = error instanceof Error && 'syscall' in error
      return isFromSystem ? undefined : 'damaged'
    }
  }
}

/**
 * Copies a damaged file and returns the list as it was before the game changed it last, or else a new one. Otherwise, the
 * game would show an empty list and then overwrite both files. Undefined if copying fails; then the file isn't touched.
 */
function replacementFor(file: string): nbt.NbtDocument | undefined {
  const copy = `${file}.corrupt-${Date.now()}`
  try {
    if (statSync(file).size > 0) {
      copyFileSync(file, copy)
      log.warn(`The damaged list is kept as ${copy}`)
    }
  } catch (error) {
    log.warn(`${FILE_NAME} stays as it is: ${messageOf(error)}`)
    return undefined
  }
  try {
    return nbt.parse(readFileSync(`${file}_old`), { allowTrailingBytes: true })
  } catch {
    return { root: nbt.compound() }
  }
}
