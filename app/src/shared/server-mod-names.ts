/** The server network's own mods, which the launcher keeps current, are known by their file names alone. */
import type { ServerModId } from './records/server-mods.js'

export const MOD_IDS: readonly ServerModId[] = ['pelto-brand', 'pelto-quests']

/** What a jar names in place of game versions when it serves them all. */
export const ANY_VERSION: readonly string[] = ['*', 'any']

/** Whether a file of a mods folder belongs to one of them, switched on or off. */
export function isManagedName(fileName: string): boolean {
  const name = fileName.toLowerCase()
  return /\.jar(\.disabled)?$/.test(name) && MOD_IDS.some(id => name.startsWith(`${id}-`))
}

/** What the player calls the mod that a file belongs to. */
export function managedLabel(fileName: string): string {
  return fileName.toLowerCase().startsWith('pelto-quests-') ? 'Pelto Quests' : 'Pelto Brand'
}

/** `1.21` doesn't serve 1.21.1: a mod is made for exactly the versions that it names. */
export function servesVersion(
  versions: readonly string[] | null | undefined,
  gameVersion?: string | null,
): boolean {
  return versions?.some(version => ANY_VERSION.includes(version) || version === gameVersion) ?? false
}
