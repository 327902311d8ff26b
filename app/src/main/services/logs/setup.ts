/** What the player has set up for an instance, as far as it decides what helps against a crash. */
import { join } from 'node:path'
import { splitArguments } from '../../../shared/typed-java-options.js'
import { listFolder } from '../../util/files.js'
import * as serverMods from '../brand-mods/index.js'
import type { SuspectMod } from '../crash-analyzer/directory.js'
import type { PlaceOfOptions, Setup } from '../crash-analyzer/index.js'
import * as instances from '../instances.js'
import { isManaged, managedLabel } from '../server-mod-names.js'
import * as settings from '../settings.js'

/** Who decides how much memory a game may use. */
export function memoryOf(instanceId: string): Setup['memory'] {
  const instance = instances.get(instanceId)
  const { java, minecraft } = settings.all()
  // The player's own options come last, so that they count.
  if (setsMemory(java.customArgs)) return 'java-options'
  const own = instance?.customJvmArgs
  if (setsMemory(own || minecraft.customJvmArgs)) return own ? 'instance-options' : 'game-options'
  return instance?.memory ? 'instance' : 'settings'
}

/** `mods` are those of the instance, without the server's. */
export function setupOf(instanceId: string, mods: readonly SuspectMod[], hasServerMods: boolean): Setup {
  const instance = instances.get(instanceId)
  const { java, minecraft } = settings.all()
  const isOwn = ({ enabled, fileName, isInnocent }: SuspectMod) =>
    enabled && !isInnocent && fileName !== instance?.loader?.apiFile
  return {
    memory: memoryOf(instanceId),
    hasOwnJava: !java.autoDetect || java.javaPath !== '',
    options: placesOf(
      ['java-settings', java.customArgs],
      // An instance's own options replace those for all games.
      instance?.customJvmArgs
        ? ['edit-instance', instance.customJvmArgs]
        : ['game-settings', minecraft.customJvmArgs],
    ),
    mods: mods.filter(isOwn).length,
    serverMods: !hasServerMods ? 'none' : serverMods.isDisabled() ? 'off' : 'on',
  }
}

/** The server's own mods, which the list of the instance's mods leaves out. */
export function serverModsIn(instanceId: string): SuspectMod[] {
  const dir = instances.modsPath(instanceId)
  return listFolder(dir)
    .filter(name => name.endsWith('.jar') && isManaged(join(dir, name)))
    .map(fileName => ({
      fileName,
      displayName: managedLabel(fileName),
      modId: managedLabel(fileName).toLowerCase().replace(' ', '-'),
      loader: 'fabric',
      flagged: null,
      enabled: true,
      isServerMod: true,
    }))
}

function placesOf(...options: [place: PlaceOfOptions, text: string][]): PlaceOfOptions[] {
  return options.flatMap(([place, text]) => (text.trim() ? [place] : []))
}

function setsMemory(options: string): boolean {
  return splitArguments(options).some(option => option.startsWith('-Xmx'))
}
