import type { ListedMod } from '../../../shared/records/mods.js'
import { statusOf } from '../../util/file-times.js'
import { whenReleased } from '../../util/held.js'
import { lookInto, readModMetadata } from './metadata.js'
import { compareVersions, fits } from './version-ranges.js'

const AT_ONCE_MS = 10 * 1000
const SWAP_MS = 500

/** The mods that aren't in the game, each with the names of those for whose sake. */
export type PassedOver = ReadonlyMap<ListedMod, readonly string[]>

/**
 * If a mod is there in several versions, Fabric takes the newest one that all others accept. Finds those newer ones
 * that worlds could need.
 */
export async function passedOver(listed: readonly ListedMod[]): Promise<PassedOver> {
  const enabled = listed.filter(({ enabled, loader }) => enabled && loader === 'fabric')
  const found = new Map<ListedMod, string[]>()
  for (const id of new Set(enabled.filter(mod => mod.addsContent).map(({ modId }) => modId))) {
    const versions = enabled.filter(({ modId }) => modId === id)
    // Reading what the others accept takes time.
    if (!id || versions.length < 2) continue
    const users = await Promise.all(
      enabled
        .filter(({ requires }) => requires?.includes(id))
        .map(async mod => ({ name: mod.displayName, ranges: await acceptedBy(mod, id) })),
    )
    const againstOf = ({ version }: ListedMod) => users.filter(({ ranges }) => !fits(version ?? '', ranges))
    const [taken] = versions.filter(mod => againstOf(mod).length === 0).sort(newestFirst)
    // Without one that suits all, the game doesn't start.
    if (!taken) continue
    for (const mod of versions.filter(mod => newestFirst(mod, taken) < 0)) {
      found.set(
        mod,
        againstOf(mod).map(({ name }) => name),
      )
    }
  }
  return found
}

/** The releases for other versions of the game, where there's one for this version: Fabric takes that. */
export async function releasesForOthers(
  gameVersion: string,
  listed: readonly ListedMod[],
): Promise<ReadonlySet<ListedMod>> {
  const groups = await releasesIn(gameVersion, listed)
  return new Set(groups.flatMap(({ own, others }) => (own.some(({ enabled }) => enabled) ? others : [])))
}

/** Of each mod that is there in several releases, all but the one that this version of the game should get. */
export async function spareIn(gameVersion: string, listed: readonly ListedMod[]): Promise<ListedMod[]> {
  const groups = await releasesIn(gameVersion, listed)
  return groups.flatMap(({ own, others }) => {
    const best = lastUsed(own.length > 0 ? own : others)
    return [...own, ...others].filter(mod => mod !== best)
  })
}

/**
 * The release that was on last: if a newer one doesn't work, players go back. Of those that were switched or copied at once,
 * it's the newest.
 */
export function lastUsed(releases: readonly ListedMod[]): ListedMod | undefined {
  const used = releases.map(mod => ({ mod, at: mod.enabled ? Number.POSITIVE_INFINITY : switchedAt(mod) }))
  const latest = Math.max(...used.map(({ at }) => at))
  const [newest] = used
    .filter(({ at }) => at >= latest - AT_ONCE_MS)
    .map(({ mod }) => mod)
    .sort(newestFirst)
  return newest
}

/** Whether the launcher has switched one of them on and the other one off. Nobody does that so fast. */
export function wereSwapped(one: ListedMod, other: ListedMod): boolean {
  return one.enabled !== other.enabled && Math.abs(switchedAt(one) - switchedAt(other)) < SWAP_MS
}

/** When its file got its name, because that tells whether a mod is on. */
function switchedAt({ file = '' }: ListedMod): number {
  return statusOf(file)?.ctimeMs ?? 0
}

/** Of all mods that are there in several releases, those that can run in this version of the game. */
export async function releasesFor(
  gameVersion: string,
  listed: readonly ListedMod[],
): Promise<readonly ListedMod[]> {
  return (await releasesIn(gameVersion, listed)).flatMap(({ own }) => own)
}

/** Each mod that is there in several releases: those that can run in this version of the game, the newest first, and the others. */
async function releasesIn(
  gameVersion: string,
  listed: readonly ListedMod[],
): Promise<Record<'own' | 'others', ListedMod[]>[]> {
  const fabricMods = listed.filter(({ loader, modId }) => loader === 'fabric' && modId)
  const groups = [...new Set(fabricMods.map(({ modId }) => modId))]
    .map(id => fabricMods.filter(({ modId }) => modId === id).sort(newestFirst))
    .filter(({ length }) => length > 1)
  return Promise.all(
    groups.map(async releases => {
      const ranges = await Promise.all(releases.map(mod => acceptedBy(mod, 'minecraft')))
      const own = releases.filter((_, index) => fits(gameVersion, ranges[index] ?? []))
      return { own, others: releases.filter(mod => !own.includes(mod)) }
    }),
  )
}

export function newestFirst(one: ListedMod, other: ListedMod): number {
  return compareVersions(other.version ?? '', one.version ?? '')
}

/** The versions of another mod, or of the game, that a mod can run with; empty if all do. */
export async function acceptedBy({ file }: ListedMod, id: string): Promise<readonly string[]> {
  if (file === undefined) return []
  const { accepts } = await whenReleased(() => lookInto(file, readModMetadata))
  return accepts.get(id) ?? []
}
