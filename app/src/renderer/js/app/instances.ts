/** Instance actions and labels that the sidebar, the pages and the dialogs share. */
import type { InstanceView } from '../../../shared/records/instances.js'
import { SETTING_RANGES } from '../../../shared/setting-ranges.js'
import { clamp, esc, formatCount } from '../core/dom.js'
import * as toast from '../core/toast.js'
import type { PageId, PageParams } from './context.js'
import { go } from './router.js'
import { attempt, getApi, settings, store } from './state.js'

/** The game itself only warns of the way back, when it is too late. */
export const NO_WAY_BACK = 'A world that you open in a newer version can’t go back to an older one.'
const LIST = new Intl.ListFormat('en-GB')
/** In MB, for computers that haven't reported their memory. */
const USUAL_MEMORY = 8192
/** More names than this are counted. */
const NAMED = 3

/**
 * Selects the instance that Play starts. The back end then updates every page. Returns false if it refused; the
 * player has been told why.
 */
export async function selectInstance({ id, name }: Pick<InstanceView, 'id' | 'name'>): Promise<boolean> {
  const api = getApi()
  if (!api || id === store.state.instances.selectedId) return true
  const { ok } = await attempt(api.instances.select({ id }), { title: 'Couldn’t switch instance' })
  if (ok) toast.info('Selected instance', esc(name))
  return ok
}

/** Opens a page for an instance. Pages only show the selected instance, so this selects it first. */
export async function openFor(
  instance: Pick<InstanceView, 'id' | 'name'> | undefined,
  page: PageId,
  params?: PageParams,
): Promise<void> {
  if (!instance || (await selectInstance(instance))) await go(page, params)
}

export function versionText({ version }: Pick<InstanceView, 'version'>): string {
  return version ? `MC ${version}` : 'No version yet'
}

export function modsText({ modCount = 0 }: Partial<InstanceView>): string {
  return formatCount(modCount, 'mod')
}

/** Memory in MB. An instance without its own value follows the settings. */
export function memoryOf({ memory }: Pick<InstanceView, 'memory'>): number {
  return memory ?? settings('java.maxMemoryMb')
}

/** How much the computer has, in MB. */
export function machineMemory(): number {
  return Number(store.state.app.totalMemoryMb) || USUAL_MEMORY
}

/** For sliders: as much as the computer has. */
export function memoryRange() {
  const range = SETTING_RANGES['java.maxMemoryMb']
  return { ...range, max: clamp(machineMemory(), 4096, range.max) }
}

/**
 * What an instance has to itself, for sentences such as "Each has …". The settings can make all of them play in one
 * folder; `others` says with whom it shares that.
 */
export function ownThings(others = 'the others'): string {
  return settings('minecraft.useInstanceGameDir') === false
    ? `its own game version, but the same mods and worlds as ${others}`
    : 'its own game version, mods and worlds'
}

/** The names of the other instances that have the same mods and worlds as this one; empty if there are none. */
export function sharersOf(instance: Pick<InstanceView, 'sharesWith'> | null): string {
  return namesOf(store.state.instances.list.filter(({ id }) => instance?.sharesWith.includes(id)))
}

/** Names some instances in a sentence. */
export function namesOf(instances: readonly Pick<InstanceView, 'name'>[]): string {
  const names = instances.map(({ name }) => `“${name}”`)
  const more = names.length - NAMED
  return LIST.format(more > 1 ? [...names.slice(0, NAMED), `${more} others`] : names)
}
