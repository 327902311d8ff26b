/** The words and measures that all questions about worlds share. */
import { worldsIn } from '../../../instance-removal.js'
import * as instances from '../../../instances.js'
import { HOUR_TICKS, isHardlyPlayed, markOf, mostWanted, nameOfWorld, ticksOf } from '../../../world-data.js'
import { modsOf, openHereAt } from '../mod-list.js'
import { partOf, type RiskKind } from './agreed.js'

const NAMED = 3
/** Whoever doesn't find a world among the names takes it for safe. */
const WORLDS_NAMED = 6
export const TWO_WEEKS_MS = 14 * 24 * 60 * 60 * 1000

export function stakeOf(kind: RiskKind, things: readonly string[], worlds: readonly string[]): string[] {
  return [...things, ...worlds.map(markOf)].map(thing => partOf(kind, thing))
}

/** Changes after about 3, 15 and 63 hours: whoever has agreed to risk a new world may not want to risk that any more. */
export function worthOf(world: string): string {
  const hours = (ticksOf(world) ?? 0) / HOUR_TICKS
  return `${markOf(world)} ${Math.floor(Math.log2(hours + 1) / 2)}`
}

/** Whether the player may still open this world. Most of those that they only bring along are never open again. */
export function isWanted(world: string): boolean {
  const broughtAt = modsOf(world)?.broughtAt ?? Date.now()
  return !isHardlyPlayed(world) && (openHereAt(world) > 0 || broughtAt > Date.now() - TWO_WEEKS_MS)
}

/** Many worlds have the same name, and whoever reads too many of them reads none. */
export function theseOf(instanceId: string, worlds: readonly string[]): string {
  const isAll = worlds.length > NAMED && worlds.length === worldsIn(instances.gamePath(instanceId)).length
  return isAll ? 'any of your worlds' : worldNames(worlds)
}

export function worldNames(worlds: readonly string[]): string {
  return someOf(mostWanted(worlds).map(nameOfWorld), WORLDS_NAMED)
}

export function someOf(names: readonly string[], most = NAMED): string {
  const all = [...new Set(names)]
  const more = all.length - most
  return all.slice(0, most).join(', ') + (more > 0 ? ` and ${more} more` : '')
}
