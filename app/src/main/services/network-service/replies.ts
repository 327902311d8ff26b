/** Reads the replies of the network's own service. Leaves out anything malformed. */
import { APP } from '../../../shared/constants.js'
import type { ReleaseManifest, ServerModRelease } from '../../../shared/records/server-mods.js'
import type { DirectoryEntry, ServerSearchResult } from '../../../shared/records/servers.js'
import type { Announcement, VersionPolicy } from '../../../shared/records/telemetry.js'
import { DEFAULT_PORT, isPort, sanitiseHost } from '../../../shared/server-address.js'
import { fieldsOf, listOf, memberOf, numberOf, textOf, withoutGaps } from '../../util/json.js'
import { isPlainObject } from '../../util/objects.js'
import { MOD_IDS } from '../server-mod-names.js'

/**
 * Knows only lowercase digits, so `readRelease` lowers the case of a checksum before it tests it.
 */
const SHA256 = /^[0-9a-f]{64}$/
/**
 * Counts the rows taken from the reply, before unusable ones are dropped, so a result can hold
 * fewer.
 */
const MAX_SERVERS = 60
const SERVER_TEXT_LENGTH = 60

export function readAnnouncements(content: unknown): Announcement[] {
  // Takes both an object with an `announcements` field and the bare list itself. If neither can be
  // read as a list, the result is empty, not an error.
  return listOf(fieldsOf(content)?.announcements ?? content, readAnnouncement) ?? []
}

/** Without a reply, this version counts as the latest. */
export function readPolicy(content: unknown): VersionPolicy {
  const policy = fieldsOf(content)
  // Each field falls back on its own, so a reply with only `message` still names this version as
  // latest and minimum. `force` needs a real `true`: the text "true" or a 1 doesn't count.
  return {
    latest: textOf(policy?.latest) ?? APP.version,
    minimum: textOf(policy?.minimum) ?? APP.version,
    force: policy?.force === true,
    message: textOf(policy?.message) ?? null,
  }
}

/** Reads only the network's own mods, because the launcher would never remove any others again. */
export function readManifest(value: unknown): ReleaseManifest | undefined {
  const mods = fieldsOf(memberOf(value, 'mods'))
  if (!mods) return undefined
  // Goes through the known ids rather than the keys of the reply, so an unknown mod is never
  // copied. A known id whose value has no fields is left out too.
  const known = MOD_IDS.filter(id => fieldsOf(mods[id]))
  return {
    mods: Object.fromEntries(
      known.map(id => [
        id,
        {
          releases: listOf(memberOf(mods, id, 'releases'), readRelease) ?? [],
          current: readRelease(memberOf(mods, id, 'current')) ?? null,
        },
      ]),
    ),
  }
}

/**
 * Only the id is required. Any other malformed field is lost by itself, and the release stays in
 * the list.
 */
function readRelease(value: unknown): ServerModRelease | undefined {
  const fields = fieldsOf(value)
  const id = textOf(fields?.id)
  if (!fields || !id) return undefined
  // A missing checksum becomes empty text, which fails the pattern below and ends as undefined,
  // just like a malformed one.
  const sha256 = textOf(fields.sha256)?.toLowerCase() ?? ''
  const path = textOf(fields.path)
  return withoutGaps({
    id,
    fileName: textOf(fields.fileName),
    channel: textOf(fields.channel),
    note: textOf(fields.note),
    uploadedAt: numberOf(fields.uploadedAt),
    mcVersions: listOf(fields.mcVersions, textOf),
    active: fields.active === true,
    retiredAt: numberOf(fields.retiredAt),
    sha256: SHA256.test(sha256) ? sha256 : undefined,
    size: numberOf(fields.size),
    // Anything that doesn't begin with a slash could change the host of the address.
    path: path?.startsWith('/') ? path : undefined,
  })
}

/**
 * Undefined means that the reply had no list of servers; an empty list means that no row was
 * usable.
 */
export function readServers(reply: unknown): ServerSearchResult | undefined {
  if (!isPlainObject(reply) || !Array.isArray(reply.servers)) return undefined
  const { servers, total } = reply
  // Without a numeric `total`, all rows sent are counted: of 80 rows, at most 60 are read, but
  // `total` is 80.
  return {
    source: 'backend',
    servers: servers.slice(0, MAX_SERVERS).flatMap(readRow),
    total: typeof total === 'number' ? total : servers.length,
  }
}

/** Leaves out rows without a name or host, because they are useless. */
function readRow(value: unknown): DirectoryEntry[] {
  // Returns a list of one or none, so that `flatMap` in `readServers` drops bad rows without a
  // second pass.
  if (!isPlainObject(value) || typeof value.name !== 'string') return []
  const { name, port, tags, players, featured } = value
  const host = sanitiseHost(value.host)
  if (host === '' || name.trim() === '') return []
  const words = Array.isArray(tags) ? tags.filter(tag => typeof tag === 'string') : []
  // `players` and `featured` are spread in only if valid; otherwise the entry lacks the key
  // altogether.
  return [
    {
      name: name.slice(0, SERVER_TEXT_LENGTH),
      host,
      port: isPort(port) ? Number(port) : DEFAULT_PORT,
      tags: words.map(tag => tag.slice(0, SERVER_TEXT_LENGTH)),
      ...(typeof players === 'number' && { players }),
      ...(featured === true && { featured }),
    },
  ]
}

function readAnnouncement(value: unknown): Announcement | undefined {
  const fields = fieldsOf(value)
  const title = textOf(fields?.title)
  if (!fields || !title) return undefined
  // Without an id, the title serves as one, so two such announcements with the same title share an
  // id.
  return {
    id: textOf(fields.id) ?? title,
    at: numberOf(fields.at) ?? 0,
    title,
    message: textOf(fields.message) ?? '',
    link: textOf(fields.link) ?? null,
    kind: textOf(fields.kind) ?? null,
  }
}
