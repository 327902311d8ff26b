/** The server network's own mods, which the launcher keeps current, are known by their file names alone. */
import type { ServerModId } from './records/server-mods.js'

export const MOD_IDS: readonly ServerModId[] = ['pelto-brand', 'pelto-quests']

/** Whether a file of a mods folder belongs to one of them, switched on or off. */
export function isManagedName(fileName: string): boolean {
  const name = fileName.toLowerCase()
  return /\.jar(\.disabled)?$/.test(name) && MOD_IDS.some(id => name.startsWith(`${id}-`))
}

/** What the player calls the mod that a file belongs to. */
export function managedLabel(fileName: string): string {
  return fileName.toLowerCase().startsWith('pelto-quests-') ? 'Pelto Quests' : 'Pelto Brand'
}
