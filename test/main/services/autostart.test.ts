/*
 * Switches the setting for starting with the computer on and off, and checks the entry that
 * appears in and disappears from the autostart folder of a Linux desktop.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readdirSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import * as autostart from '#app/main/services/autostart.js'
import * as settings from '#app/main/services/settings.js'
import { remove } from '../../remove.js'
import { until } from '../../until.js'

test('the launcher starts with the computer as long as the player wants that', {
  skip: process.platform !== 'linux' && 'other systems have one list for all programs of the user',
}, async t => {
  const folder = mkdtempSync(join(tmpdir(), 'pelto-autostart-'))
  t.after(() => {
    settings.get().flush()
    remove(folder)
  })
  process.env.XDG_CONFIG_HOME = folder
  // The entry has to repeat the launcher's own arguments, so this one is added before it is
  // written.
  process.argv.push('--in=50% of $HOME')
  const list = join(folder, 'autostart')
  settings.init(join(folder, 'data'))
  autostart.init()
  settings.patch({ general: { launchOnStartup: true } })
  // Files appear before they are complete, so the wait below also needs the line break at the end.
  const entry = () => readFileSync(join(list, readdirSync(list)[0] ?? ''), 'utf8')
  // Characters that mean something else there.
  await until(() => existsSync(list) && readdirSync(list).length === 1 && entry().endsWith('\n'))
  // In a desktop entry, %% stands for one percent sign. The dollar sign needs a backslash within
  // quotes, and that backslash is itself doubled in the file.
  assert.ok(entry().includes(String.raw`"--in=50%% of \\$HOME"`), entry())
  settings.patch({ general: { launchOnStartup: false } })
  await until(() => readdirSync(list).length === 0)
})
