/** Chooses the advice that fits the player's own setup, and names the place that counts. */
import type { CrashCure, CrashFix, WantedMods } from '../../../shared/records/crash.js'

export type PlaceOfOptions = 'java-settings' | 'game-settings' | 'edit-instance'

/** What the player has set up, as far as it decides what helps. */
export interface Setup {
  /** Who decides how much memory the game may use. */
  memory: 'settings' | 'instance' | 'java-options' | 'game-options' | 'instance-options'
  /** The player has chosen the Java, not the launcher. */
  hasOwnJava: boolean
  /** All places with the player's own Java options that the game gets. */
  options: readonly PlaceOfOptions[]
  /** Number of the player's mods that are on and may be to blame, without the Fabric API. */
  mods: number
  /** Whether the server's own mods load. The launcher switches them off by itself if one seems to crash the game. */
  serverMods: 'none' | 'on' | 'off'
}

/** For a log whose player isn't known. */
export const ANY_SETUP: Setup = {
  memory: 'settings',
  hasOwnJava: false,
  options: [],
  mods: 2,
  serverMods: 'none',
}

const EXTRA_OPTIONS = 'Extra Java options'
/** Where the maximum is, for sentences such as "Raise the maximum …", and what opens that place. */
export const MEMORY: Readonly<
  Record<Setup['memory'], { place: string; action: PlaceOfOptions; setting?: string }>
> = {
  settings: { place: 'under Settings › Java', action: 'java-settings', setting: 'Maximum memory' },
  instance: { place: 'of this instance, which has its own', action: 'edit-instance' },
  'java-options': {
    place: 'in your own option “-Xmx” under Settings › Java',
    action: 'java-settings',
    setting: EXTRA_OPTIONS,
  },
  'game-options': {
    place: 'in your own option “-Xmx” under Settings › Game',
    action: 'game-settings',
    setting: EXTRA_OPTIONS,
  },
  'instance-options': { place: 'in the option “-Xmx” of this instance', action: 'edit-instance' },
}
const OPTIONS: Readonly<Record<PlaceOfOptions, string>> = {
  'java-settings': 'under Settings › Java',
  'game-settings': 'under Settings › Game',
  'edit-instance': 'of this instance',
}

export function curesFor(cures: readonly CrashCure[], setup: Setup, wanted: WantedMods = {}): CrashFix[] {
  return cures.filter(cure => fits(cure, setup)).flatMap(cure => placed(cure, setup, wanted))
}

function fits({ if: condition }: CrashCure, setup: Setup): boolean {
  switch (condition) {
    case 'mods':
      return setup.mods > 0
    case 'many-mods':
      return setup.mods > 1
    case 'no-mods':
      return setup.mods === 0
    case 'server-mods':
      return setup.serverMods === 'on'
    case 'no-server-mods':
      return setup.serverMods === 'off'
    case 'own-java':
      return setup.hasOwnJava
    case 'launchers-java':
      return !setup.hasOwnJava
    case 'own-options':
      return setup.options.length > 0
    default:
      return true
  }
}

/** Options may be in several places. Each of them gets its own button. */
function placed(
  { label, detail, action, setting, place, find }: CrashCure,
  { memory, options }: Setup,
  wanted: WantedMods,
): CrashFix[] {
  if (place === 'options') {
    return options.map((action, index) => ({
      label: index === 0 ? label : `Clear those ${OPTIONS[action]}, too`,
      detail: detail.replace('{place}', OPTIONS[action]),
      action,
      setting: EXTRA_OPTIONS,
    }))
  }
  const search = find && wanted[find]
  if (place !== 'memory') {
    return [
      { label, detail, ...(action && { action }), ...(search && { search }), ...(setting && { setting }) },
    ]
  }
  const { place: where, ...target } = MEMORY[memory]
  return [{ label, detail: detail.replace('{place}', where), ...target }]
}
