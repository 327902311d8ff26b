/*
 * Drives the file dialogs and the error box with nobody there to click. One test puts the answers
 * into a file named by an environment variable and reads the log of questions beside it. The Linux
 * tests mostly set PATH to a temporary folder, where a shell script called zenity prints the
 * choice. As all this goes through process.env, the environment is restored after each test, and
 * each gets a new folder.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { namePattern } from '#app/platform/dialog-terms.js'
import { errorBox, openFile, openFolder, saveFile } from '#app/platform/dialogs.js'
import { remove } from '../remove.js'

let folder: string
/**
 * This has to be a copy: the tests change process.env in place, and a mere reference would change
 * with it.
 */
const before = { ...process.env }

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'dialogs-'))
})

afterEach(() => {
  process.env = { ...before }
  remove(folder)
})

test('tests can answer dialogs and read what was asked', async () => {
  const answers = join(folder, 'answers.json')
  process.env.PELTO_DIALOGS = answers
  writeFileSync(answers, JSON.stringify({ openFile: '/packs/one.zip', saveFile: null }))
  assert.equal(await openFile({ title: 'Open', defaultPath: folder }), '/packs/one.zip')
  assert.equal(await saveFile({ title: 'Save', defaultPath: join(folder, 'old.json') }), null)
  assert.equal(await openFolder({ title: 'Folder', defaultPath: join(folder, 'gone', 'away') }), null)
  await errorBox('Title', 'Text')

  const log = readFileSync(`${answers}.log`, 'utf8')
  const asked = log
    .trim()
    .split('\n')
    .map(line => JSON.parse(line))
  // A default path that exists is the start and leaves the name empty. With old.json only the
  // parent exists, so the path is split in two. With gone/away the parent is missing as well: the
  // start is empty and just the last part is kept.
  assert.deepEqual(
    asked.map(({ kind, folder: start, name }) => [kind, start, name]),
    [
      ['openFile', folder, ''],
      ['saveFile', folder, 'old.json'],
      ['openFolder', '', 'away'],
      ['errorBox', undefined, undefined],
    ],
  )
})

test('a file filter ignores the case of letters', () => {
  assert.equal(namePattern('mp3'), '*.[mM][pP]3')
  assert.equal(namePattern('*'), '*')
})

const needsLinux = { skip: process.platform === 'linux' ? false : 'only Linux has several ways' }

test(
  'without GTK the next program shows the dialog, and cancelling it is no failure',
  needsLinux,
  async () => {
    const zenity = join(folder, 'zenity')
    // Programs looked up by name can now come only from this folder, whatever the machine has
    // installed. The scripts still run, as they give the full path of the shell and echo is built
    // into it.
    process.env.PATH = folder
    // GTK can't connect to this display, so its helper process gives up.
    process.env.DISPLAY = ':9999'
    delete process.env.WAYLAND_DISPLAY
    writeFileSync(zenity, '#!/bin/sh\necho "/chosen/my pack.zip"\n')
    chmodSync(zenity, 0o755)
    // Both calls start before either has ended. The first gets the path, with its space kept and
    // the line break cut off, and the second gets null.
    const clicks = await Promise.all([openFile({ title: 'Open' }), openFile({ title: 'Open' })])
    assert.deepEqual(clicks, ['/chosen/my pack.zip', null], 'a second click opens no second dialog')
    // Returns what it was asked for.
    writeFileSync(zenity, '#!/bin/sh\necho "$*"\n')
    // The script now prints its arguments, so the "chosen path" is the command line itself and can
    // be checked.
    assert.match((await openFolder({ title: 'Folder' })) ?? '', /--directory/)
    const packs = { name: 'Packs', extensions: ['zip', 'mrpack'] }
    const opened = await openFile({ title: 'Open', filters: [packs] })
    assert.ok(opened?.endsWith('--file-filter=Packs | *.[zZ][iI][pP] *.[mM][rR][pP][aA][cC][kK]'))
    const saved = await saveFile({ title: 'Save', defaultName: 'mods.json' })
    assert.match(saved ?? '', /--save .*--filename=\S*mods\.json/)
    // Exit code 1 without output counts as cancelling and gives null. Once the script is removed,
    // no program is left to ask, and that must reject so that callers can tell the two apart.
    writeFileSync(zenity, '#!/bin/sh\nexit 1\n')
    assert.equal(await openFile({ title: 'Open' }), null)
    rmSync(zenity)
    await assert.rejects(openFile({ title: 'Open' }))
  },
)

test('an error is shown by the next program if the first one fails', needsLinux, async () => {
  const shown = join(folder, 'shown')
  process.env.PATH = folder
  process.env.DISPLAY = ':9999'
  // The process exits with code 1, as if one of its files were missing.
  process.env.NODE_OPTIONS = `--require=${join(folder, 'missing.cjs')}`
  writeFileSync(join(folder, 'zenity'), `#!/bin/sh\necho "$@" > "${shown}"\nexit 1\n`)
  chmodSync(join(folder, 'zenity'), 0o755)
  // NODE_OPTIONS affects Node processes started from now on, not the one running this test. The
  // error box returns no choice, so the script writes its arguments to a file, and its own exit
  // code 1 must not make the call fail.
  await errorBox('It broke', 'Free some space.')
  assert.match(readFileSync(shown, 'utf8'), /It broke.*Free some space\./)
})

test('without a display an error is printed', needsLinux, () => {
  // Code passed with -e has no file of its own to resolve imports from, so it gets the module's
  // full URL.
  const module = JSON.stringify(import.meta.resolve('#app/platform/dialogs.js'))
  const program = `(await import(${module})).errorBox('It broke', 'Free some space.')`
  const env = { ...process.env, DISPLAY: '', WAYLAND_DISPLAY: '' }
  const { stderr } = spawnSync(process.execPath, ['--input-type=module', '-e', program], {
    env,
    encoding: 'utf8',
  })
  assert.equal(stderr, 'It broke\nFree some space.\n')
})
