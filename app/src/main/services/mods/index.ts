/** The mods of each instance: lists, switches, installs and watches them. */
import { messageOf } from '../../util/errors.js'
import { logger } from '../../util/logger.js'
import * as instances from '../instances.js'
import * as settings from '../settings.js'
import { clearHalfWritten } from './icons.js'
import { list, overview } from './library.js'
import * as index from './mod-index.js'
import { clearStaging } from './staging.js'
import { unwatchAll, watch } from './watching.js'

export { areArriving, neverArrived, whileArriving } from './arriving.js'
export { isWorkingWith, makeModsFolder, playingWith } from './folder.js'
export { ICON_DIR } from './icons.js'
export { type ModPart, readParts } from './inner-mods.js'
export { type InstallSource, install, sanitizeInstallName } from './install.js'
export { describe, list, on, onCounted, overview, tell } from './library.js'
export { misplacedFiles } from './misplaced.js'
export { noteSeenInWorlds } from './mod-index.js'
export { disabledForm, formsOf, freeName, setAsideForm } from './names.js'
export { fitToGame, replaceOthers } from './other-versions.js'
export { passedOver, releasesFor, releasesForOthers } from './passed-over.js'
export { remove, removedFiles, trashFolder, unusedFiles } from './removal.js'
export { findSame } from './same-mod.js'
export { stagingFolder } from './staging.js'
export {
  capacity,
  enabledFiles,
  hasAny,
  inspect,
  renameAmong,
  resolveModFile,
  setEnabled,
  setEnabledBulk,
  switchAsideOn,
} from './switching.js'
export { mayHaveLeft, newerBlocks } from './traces.js'
export { unwatch, unwatchAll, watch } from './watching.js'
export { ownersInWorlds } from './world-content.js'

const log = logger.scope('mods')

/** Call it after the instances have been opened. */
export function init(): void {
  // This stands outside the `try`: if it throws, `init` ends here and neither of the listeners
  // below is registered.
  index.load()
  try {
    // Leftover pictures only take up space, so a failure is logged and the start goes on.
    clearHalfWritten()
  } catch (error) {
    log.warn(`Unfinished pictures could not be deleted: ${messageOf(error)}`)
  }
  // Not awaited, so `init` returns while this may still be running. Without the `catch`, a failure
  // would be an unhandled rejection.
  clearStaging().catch(error =>
    log.warn(`Unfinished installs of mods could not be deleted: ${messageOf(error)}`),
  )
  // This only ever stops watching. Turning the setting on again starts nothing here.
  settings.get().on('change', () => {
    if (!settings.performanceProfile().watchFilesystem) unwatchAll()
  })
  instances.on(countSelected)
}

/** The instance whose mods are being counted. */
let counting: string | undefined

/** Every page shows the numbers for the selected instance. */
async function countSelected(): Promise<void> {
  const id = instances.selected()?.id
  // Creating an instance reports several changes. A later count would watch a folder that is deleted meanwhile.
  if (id === undefined || id === counting || overview(id)) return
  // Set before the first `await`, so that another change for the same instance returns at the
  // check above instead of starting a second count.
  counting = id
  try {
    // The setting is read after the listing, because the player may have changed it meanwhile.
    await list(id)
    if (settings.performanceProfile().watchFilesystem) watch(id)
  } catch (error) {
    log.warn(`The mods of ${id} could not be listed: ${messageOf(error)}`)
  } finally {
    // The selection may have moved on during the listing. If A is still being counted when B is
    // selected, `counting` is already B, and the end of A's count must not clear it.
    if (counting === id) counting = undefined
  }
}
