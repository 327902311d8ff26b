/*
 * Writes a menu entry, edits it as a player might, makes it look as if the launcher had been in
 * another folder, and adds it again. The paths must be mended and the edits kept.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { addToMenu } from '#app/platform/menu-entry.js'
import { remove } from '../remove.js'

const folder = mkdtempSync(join(tmpdir(), 'menu-entry-'))
after(() => remove(folder))

test('an entry of the applications menu follows the launcher to another folder, and is otherwise as the player wants it', {
  skip: process.platform !== 'linux' && 'only Linux has such entries',
}, async () => {
  process.env.XDG_DATA_HOME = folder
  const file = join(folder, 'applications', 'pelto-launcher.desktop')
  const add = () => addToMenu({ name: 'Launcher', comment: 'Play', icon: '/new/icon.png' })
  await add()
  const entry = readFileSync(file, 'utf8')
  const program = /^TryExec=(.*)$/m.exec(entry)?.[1] ?? ''
  assert.ok(existsSync(program), 'otherwise the menu hides the entry')

  const mine = entry.replace('Name=Launcher', 'Name=Blocks').replace('Exec="', 'Exec=nice "')
  // The same folder is written in two ways: quoted and escaped in `Exec`, plain in `TryExec`. The
  // replacements are functions because a `$` in a replacement text can have a special meaning.
  const moved = mine
    .replace(`"${program}"`, () => String.raw`"/old \\$5 50%% place/launcher"`)
    .replace(`TryExec=${program}`, () => 'TryExec=/old $5 50% place/launcher')
    .replace('/new/icon.png', '/old/icon.png')
  writeFileSync(file, moved)
  await add()
  assert.equal(readFileSync(file, 'utf8'), mine)
})
