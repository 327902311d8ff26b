/*
 * Reads, changes, saves and loads the settings for the page. Every way to change them asks
 * `isAdmin` first and keeps the admin sections out of other players' reach, each in its own
 * manner: a patch is refused, a replacement keeps the current values, an import loses those
 * sections and a reset skips them. A new request that changes settings needs such a step as well.
 * Replies that hold settings read them after the change.
 */
import { existsSync } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { dialogs } from '../../../platform/index.js'
import { BADGES } from '../../../shared/badges.js'
import { LIMITS } from '../../../shared/constants.js'
import { RAM_PRESETS, visibleSettingsSections } from '../../../shared/defaults.js'
import type { SettingsDocument, SettingsPatch } from '../../../shared/records/settings.js'
import { THEMES } from '../../../shared/themes.js'
import * as pageState from '../../page/state.js'
import * as entitlements from '../../services/entitlements.js'
import * as settings from '../../services/settings.js'
import { writeWhole } from '../../util/files.js'
import { parseJson } from '../../util/json.js'
import { isPlainObject } from '../../util/objects.js'
import { define } from '../registry.js'

/** Only an admin may change these sections, whichever request the change comes in. */
const ADMIN_SECTIONS = ['advanced', 'developer'] as const
/** What the page shows under Privacy. */
const PRIVATE_SECTIONS = ['privacy', 'ai'] as const
const JSON_FILES = [{ name: 'Settings', extensions: ['json'] }]

define('entitlements:refresh', () => entitlements.refresh())
define('settings:getAll', () => ({
  settings: settings.all(),
  sections: visibleSettingsSections(isAdmin()),
  themes: THEMES,
  ramPresets: RAM_PRESETS,
  badges: BADGES,
  profile: settings.performanceProfile(),
}))

define('settings:patch', ({ patch }) => {
  // One forbidden key is enough to refuse the whole patch, so nothing is changed by half.
  if (!isAdmin() && Object.keys(patch).some(isAdminPath)) {
    throw new Error('Only an administrator of the network can change these settings.')
  }
  const { changed } = settings.patch(patch)
  // A listener may have changed the settings again, so the reply holds the current ones.
  return { changed, settings: settings.all() }
})

define('settings:replace', ({ settings: next }) => {
  // The current admin sections are spread last and so win over whatever the page sent. The other
  // sections are replaced without an error.
  const { changed } = settings.replace(isAdmin() ? next : { ...next, ...adminSections() })
  return { changed }
})

define('settings:resetSection', ({ section }) => {
  // Sections hidden from this player get the same answer as ones that don't exist.
  if (!visibleSettingsSections(isAdmin()).some(({ id }) => id === section)) {
    throw new Error('There is no such section of settings.')
  }
  settings.resetSection(section)
  return { section, settings: settings.all() }
})

define('settings:resetAll', () => ({ settings: resetAll() }))

define('settings:export', async () => {
  const documents = join(homedir(), 'Documents')
  const file = await dialogs.saveFile({
    title: 'Save your settings',
    defaultPath: existsSync(documents) ? documents : homedir(),
    defaultName: `pelto-settings-${new Date().toISOString().slice(0, 10)}.json`,
    filters: JSON_FILES,
  })
  // Closing the dialog is a normal outcome and is reported as such, not thrown as an error.
  if (!file) return { cancelled: true }
  await writeWhole(file, settings.exportJson())
  return { saved: file }
})

define('settings:import', async () => {
  const file = await dialogs.openFile({ title: 'Choose saved settings', filters: JSON_FILES })
  if (!file) return { cancelled: true }
  const document = await readDocument(file)
  // Must happen before the import. The document was just parsed and belongs to nobody else, so it
  // can be changed in place.
  if (!isAdmin() && isPlainObject(document)) for (const section of ADMIN_SECTIONS) delete document[section]
  const { changed, javaOptions, wantsMore } = settings.importObject(document)
  return { imported: changed.length, file, javaOptions, wantsMore }
})

/**
 * Resets all settings to their defaults, except in sections that this player can't see. Nobody who tidies up agrees to
 * reports that they had switched off.
 */
export function resetAll(): SettingsDocument {
  // An admin's reset spares two sections, `privacy` and `ai`. For other players it spares four.
  settings.resetAll({ except: [...PRIVATE_SECTIONS, ...(isAdmin() ? [] : ADMIN_SECTIONS)] })
  return settings.all()
}

/**
 * Read anew on each call, so a change of rights counts from the next request. A missing value
 * means no.
 */
export function isAdmin(): boolean {
  return pageState.read('entitlements').admin === true
}

function adminSections(): SettingsPatch {
  const { advanced, developer } = settings.all()
  return { advanced, developer }
}

/**
 * Keys of a patch may be dotted paths. `advanced` and `advanced.x` match, but `advancedView`
 * doesn't, because the dot is part of the comparison.
 */
function isAdminPath(name: string): boolean {
  return ADMIN_SECTIONS.some(section => name === section || name.startsWith(`${section}.`))
}

async function readDocument(file: string): Promise<unknown> {
  // A character takes at most three bytes, so the size alone shows that a file is too large.
  const tooLarge = new Error('This file is too large to hold settings.')
  // Checked before reading, so that a huge file isn't loaded into memory.
  if ((await stat(file)).size > LIMITS.ipcPayloadBytes * 3) throw tooLarge
  const text = await readFile(file, 'utf8')
  // The exact check. With a limit of 100, a file of 200 plain letters passes the first one, which
  // allows 300 bytes, and fails here.
  if (text.length > LIMITS.ipcPayloadBytes) throw tooLarge
  const document = parseJson(text)
  // JSON has no undefined, so this can't be mistaken for a file that holds just `null`.
  if (document === undefined) throw new Error('This isn’t a settings file. Choose one the launcher saved.')
  return document
}
