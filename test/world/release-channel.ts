/** The release channel for server mods, as part of the launcher's own service. */
import { createHash } from 'node:crypto'
import { API } from '#app/shared/constants.js'
import type { World } from './file-server.js'
import { jar } from './jar.js'

export const RELEASES = API.defaultBase

export interface PublishedMod {
  modId: string
  id: string
  /** Game versions, or `*`. */
  mcVersions: string[]
  /** By default, the digest of the jar. */
  sha256?: string
}

/** Publishes these builds. For each mod, the first one for the requested game version is the current one. */
export function playReleases(world: World, published: readonly PublishedMod[]): void {
  world.route(`${RELEASES}/v1/server-mods`, ({ query }) => {
    const mc = query.get('mc') ?? ''
    const mods = new Map<string, { releases: object[]; current: object | null }>()
    for (const mod of published) {
      const entry = mods.get(mod.modId) ?? { releases: [], current: null }
      const release = describe(mod)
      entry.releases.push(release)
      if (mc === '' || mod.mcVersions.some(version => [mc, '*'].includes(version))) entry.current ??= release
      mods.set(mod.modId, entry)
    }
    return { body: { mods: Object.fromEntries(mods) } }
  })
  for (const mod of published) world.route(`${RELEASES}/files/${mod.id}`, { body: bodyOf(mod) })
}

/** The content of a release's jar. */
export function bodyOf({ modId, id }: PublishedMod): Buffer {
  return jar({ 'fabric.mod.json': JSON.stringify({ schemaVersion: 1, id: modId, version: id }) })
}

function describe(mod: PublishedMod): object {
  const body = bodyOf(mod)
  return {
    id: mod.id,
    fileName: `${mod.modId}-${mod.id}.jar`,
    channel: 'stable',
    note: 'Fewer bugs',
    uploadedAt: 1_700_000_000_000,
    mcVersions: mod.mcVersions,
    active: true,
    retiredAt: null,
    sha256: mod.sha256 ?? createHash('sha256').update(body).digest('hex'),
    size: body.length,
    path: `/files/${mod.id}`,
  }
}
