/** The network's own mods, which the launcher keeps up to date. */
import { basename } from 'node:path'
import type { ServerModId } from '../../shared/records/server-mods.js'
import { mayBeMod } from './mods/metadata.js'

export const MOD_IDS: readonly ServerModId[] = ['pelto-brand', 'pelto-quests']

/** A jar with one of these in place of game versions is for all of them. */
export const ANY_VERSION: readonly string[] = ['*', 'any']

/** Whether a file in a mods folder is a server mod, enabled or not. */
export function isManaged(file: string): boolean {
  return isManagedName(basename(file)) && mayBeMod(file, MOD_IDS)
}

/** Whether a server mod's file can have this name. */
export function isManagedName(fileName: string): boolean {
  const name = fileName.toLowerCase()
  return /\.jar(\.disabled)?$/.test(name) && MOD_IDS.some(id => name.startsWith(`${id}-`))
}

/** The name of the mod that a file belongs to, for the player. */
export function managedLabel(fileName: string): string {
  return fileName.toLowerCase().startsWith('pelto-quests-') ? 'Pelto Quests' : 'Pelto Brand'
}

/** Only exact matches count: a mod for `1.21` isn't for 1.21.1. */
export function servesVersion(
  versions: readonly string[] | null | undefined,
  gameVersion?: string | null,
): boolean {
  return versions?.some(version => ANY_VERSION.includes(version) || version === gameVersion) ?? false
}
