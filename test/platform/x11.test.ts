/*
 * Tests the launcher's X11 client against a private Xvfb server: logging in, adopting the
 * browser's window while it is hidden, and the system's file dialogs. The setup starts the server,
 * learns its display number and writes the cookie file, and everything later connects through
 * DISPLAY and XAUTHORITY. No window manager runs there, so a second connection records what one
 * would have been asked, and window properties are read back directly. Tests that need Xvfb, a
 * browser, xdotool or GTK are skipped, or check less, where these are missing.
 */
import assert from 'node:assert/strict'
import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, describe, test } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import { openFile, saveFile } from '#app/platform/dialogs.js'
import { launchBrowser } from '#app/platform/engine.js'
import { findBrowser } from '#app/platform/find-browser.js'
import { connectX11 } from '#app/platform/x11.js'
import { type AtomName, opcode, words, X11Connection } from '#app/platform/x11-connection.js'
import { remove } from '../remove.js'
import { until } from '../until.js'

const folder = mkdtempSync(join(tmpdir(), 'x11-'))
const cookie = Buffer.from('0123456789abcdef')
const hasServer = spawnSync('Xvfb', ['-help']).error === undefined
/**
 * False when all is there; otherwise the text becomes the reason for skipping.
 */
const missing = hasServer ? (findBrowser() ? false : 'no browser') : 'no Xvfb'
const hasTool = spawnSync('xdotool', ['version']).error === undefined
let server: ChildProcess | undefined

function hasGtk(): boolean {
  try {
    // Loading fails with an exception where the library isn't installed, and that is the whole
    // check.
    createRequire(import.meta.url)('koffi').load('libgtk-3.so.0')
    return true
  } catch {
    return false
  }
}

/**
 * An entry for the file from which the server and its clients read the cookie. Without the name of a computer, it is
 * for all of them.
 */
function authority(display: string, computer = '', data = cookie): Buffer {
  // The first two bytes tell whether the entry is for one named computer (256) or for any (65535).
  const family = computer ? Buffer.of(1, 0) : Buffer.of(0xff, 0xff)
  const fields = [computer, display, 'MIT-MAGIC-COOKIE-1', data].map(field => Buffer.from(field))
  // Each field follows its length, which takes two bytes with the high one first. The high byte is
  // fixed at 0, so a field must stay under 256 bytes. The display "99" becomes 0, 2 and the two
  // digits.
  const withLengths = fields.flatMap(field => [Buffer.of(0, field.length), field])
  return Buffer.concat([family, ...withLengths])
}

const ATOMS = [
  '_NET_ACTIVE_WINDOW',
  '_NET_WM_STATE',
  '_NET_WM_STATE_ABOVE',
  '_NET_WM_STATE_MAXIMIZED_HORZ',
  '_NET_WM_STATE_MAXIMIZED_VERT',
  '_NET_WM_STATE_MODAL',
] as const satisfies AtomName[]

/** Takes the place of a window manager, which this server doesn't have: it sees what one would be asked. */
async function watchDesktop(window: number) {
  const connection = await X11Connection.open(() => {})
  assert.ok(connection)
  // Turns the numbers of the atoms above back into names for readable comparisons; other numbers
  // stay as they are.
  const named = (value: number) => ATOMS.find(name => connection.atom(name) === value) ?? value
  const requests: string[] = []
  connection.onEvent((type, event) => {
    const clientMessage = 33
    if (type !== clientMessage || event.readUInt32LE(4) !== window) return
    // Byte 4 of the message holds the window, byte 8 its type, and from byte 12 its data. The type
    // and the first three values make one line, such as "_NET_WM_STATE 1 _NET_WM_STATE_ABOVE 0".
    requests.push([8, 12, 16, 20].map(at => named(event.readUInt32LE(at))).join(' '))
  })
  const substructure = 0x80000
  // Requests to a window manager are sent to the root window, and they reach only clients that
  // have selected this kind of event there.
  connection.select(connection.root, substructure)
  const read = async (property: AtomName) => (await connection.numbers(window, property)).map(named)
  return { requests, read, close: () => connection.close() }
}

test('without a display there is no connection', async () => {
  // Must run before the server below starts, because the setup there sets DISPLAY again.
  delete process.env.DISPLAY
  assert.equal(await connectX11(), undefined)
})

describe('the X server', { skip: missing && `${missing} on this machine` }, () => {
  const file = join(folder, 'authority')
  let number = ''
  /** Entries of other displays and computers, which come first. */
  const others = () => {
    // One entry has another display, the other has this display on another computer. Both hold a
    // wrong cookie, so taking the first entry without comparing both fields would be refused.
    const wrong = Buffer.from('another computer')
    return Buffer.concat([authority('77777', '', wrong), authority(number, 'far-away', wrong)])
  }

  before(async () => {
    const known = join(folder, 'known-to-server')
    // The server chooses its number only when it starts, so this entry names no display.
    writeFileSync(known, authority(''))
    // With -displayfd the server writes the number it chose to descriptor 3, the fourth entry of
    // stdio, which is a pipe to this process.
    const started = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1200x900x24', '-auth', known], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    })
    server = started
    number = await new Promise<string>(resolve =>
      started.stdio[3]?.once('data', data => resolve(String(data).trim())),
    )
    // The clients' file can be written only now, since its entries contain the number.
    writeFileSync(file, Buffer.concat([others(), authority(number)]))
    process.env.XAUTHORITY = file
    process.env.DISPLAY = `:${number}`
  })

  after(async () => {
    server?.kill()
    remove(folder)
  })

  test('lets the launcher in with its own cookie among those of others', async () => {
    // The own entry may name the display alone, the display and this computer, or this computer
    // alone. Each must be found behind the entries of the others.
    for (const own of [authority(number), authority(number, hostname()), authority('', hostname())]) {
      writeFileSync(file, Buffer.concat([others(), own]))
      const connection = await X11Connection.open(() => {})
      assert.ok(connection, String(own))
      connection.close()
    }
  })

  test('a new window stays hidden until it is shown in its place', async t => {
    // The player has chosen larger texts.
    const settings = await X11Connection.open(() => {})
    const resources = Buffer.from('Xft.dpi:\t120\n')
    // Replaces the property as plain text (type 31) in units of 8 bits.
    const [replace, asString, bits] = [0, 31, 8]
    settings?.send(
      opcode.changeProperty,
      replace,
      words(settings.root, settings.atom('RESOURCE_MANAGER'), asString, bits, resources.length),
      resources,
    )
    // The server handles the requests of a connection in order, so once this read is answered the
    // new text size is in place. connectX11() comes after it and must see the change.
    await settings?.texts(settings.root, 'RESOURCE_MANAGER')
    t.after(() => settings?.close())
    const x11 = await connectX11()
    assert.ok(x11)
    t.after(() => x11.close())
    const [screen] = await x11.workAreas()
    // 120 dpi is 1.25 times the usual 96, so the screen of 1200 by 900 measures 960 by 720 here.
    assert.deepEqual(screen?.bounds, { x: 0, y: 0, width: 960, height: 720 })

    // Begins to wait before the browser starts, so that its window can't appear unnoticed. The
    // promise is awaited after the launch.
    const adopted = x11.adopt('pelto-test')
    const browser = launchBrowser({
      profileFolder: join(folder, 'profile'),
      className: 'pelto-test',
      title: 'Test',
      backgroundColour: '#102030',
      width: 900,
      height: 700,
    })
    t.after(() => browser.close())
    const window = await adopted
    const { sessionId } = await browser.page
    const isOnScreen = () => spawnSync('xdotool', ['search', '--onlyvisible', '--class', 'pelto-test']).status
    // The search ends with status 0 only when it finds a visible window.
    if (hasTool) assert.notEqual(isOnScreen(), 0, 'nothing is seen yet')
    // Does the same as a window manager that was faster than the launcher.
    if (hasTool) spawnSync('xdotool', ['windowunmap', String(window.id)])

    const desktop = await watchDesktop(window.id)
    t.after(() => desktop.close())
    // Just a number to be read back from the property; no such window is needed.
    const owner = 77
    window.setFrameless()
    window.setMinimumSize(500, 400)
    window.setAbove(true)
    window.setTransientFor(owner)
    const changes: object[] = []
    window.onConfigure(bounds => changes.push(bounds))
    // The position and size are those of the normal state, and the second argument asks for the
    // maximised one. As no window manager grants it, the window keeps 800 by 600, which the checks
    // below rely on.
    await window.reveal({ x: 60, y: 40, width: 800, height: 600 }, true)
    window.setAbove(false)
    window.raise()
    if (hasTool) await until(() => isOnScreen() === 0)
    await until(() => desktop.requests.length >= 5)
    // The first number after _NET_WM_STATE is 1 to add a state and 0 to remove it. The order
    // matters: above, modal and maximised come with the showing of the window, and the last two
    // from setAbove(false) and raise().
    assert.deepEqual(desktop.requests, [
      '_NET_WM_STATE 1 _NET_WM_STATE_ABOVE 0',
      '_NET_WM_STATE 1 _NET_WM_STATE_MODAL 0',
      '_NET_WM_STATE 1 _NET_WM_STATE_MAXIMIZED_HORZ _NET_WM_STATE_MAXIMIZED_VERT',
      '_NET_WM_STATE 0 _NET_WM_STATE_ABOVE 0',
      '_NET_ACTIVE_WINDOW 2 0 0',
    ])
    // Skips four numbers after the flags to reach the smallest width and height. The flags must
    // include all three bits, since a hint without its bit is ignored.
    const [flags = 0, , , , , ...smallest] = await desktop.read('WM_NORMAL_HINTS')
    const placeAndMinimum = 0b10101
    assert.deepEqual([Number(flags) & placeAndMinimum, ...smallest.slice(0, 2)], [placeAndMinimum, 500, 400])
    assert.deepEqual(await desktop.read('WM_TRANSIENT_FOR'), [owner])
    // The third number describes the decorations, and 0 asks for no frame.
    const [, , frame] = await desktop.read('_MOTIF_WM_HINTS')
    assert.equal(frame, 0)
    // ABOVE is still listed after setAbove(false), because that was only a request and nobody here
    // carries it out.
    assert.deepEqual(await desktop.read('_NET_WM_STATE'), [
      '_NET_WM_STATE_ABOVE',
      '_NET_WM_STATE_MODAL',
      '_NET_WM_STATE_MAXIMIZED_HORZ',
      '_NET_WM_STATE_MAXIMIZED_VERT',
    ])
    // Answers after the next frame, so the size is one the page has really been drawn with.
    const size = 'new Promise(r => requestAnimationFrame(() => r([innerWidth, innerHeight].join())))'
    const evaluation = { expression: size, awaitPromise: true }
    let drawn: unknown
    for (let tries = 0; tries < 100 && drawn !== '800,600'; tries++) {
      // The window's first document may still be loading.
      const answer = await browser.send('Runtime.evaluate', evaluation, sessionId).catch(() => undefined)
      drawn = answer?.result.value
    }
    assert.equal(drawn, '800,600')
    window.setTitle('Sign in – Microsoft')
    const rename = { expression: 'document.title = "A page"' }
    await browser.send('Runtime.evaluate', rename, sessionId)
    const titleNow = () => String(spawnSync('xdotool', ['getwindowname', String(window.id)]).stdout).trim()
    // Gives the page's new title time to arrive. Without the pause the check could pass before the
    // page had a chance to replace the launcher's title.
    await new Promise(resolve => setTimeout(resolve, 500))
    if (hasTool) await until(() => titleNow() === 'Sign in – Microsoft')
    // The last reported bounds are in the launcher's scaled pixels, the same as those given to
    // reveal().
    await until(() => isDeepStrictEqual(changes.at(-1), { x: 60, y: 40, width: 800, height: 600 }))
  })

  test('the system’s dialogs begin where they should, and replace no file without a question', {
    skip: !(hasTool && hasGtk()) && 'nothing here shows dialogs, or presses keys in them',
  }, async () => {
    // Set before the first dialog opens, so that what the dialogs store stays in the temporary
    // folder.
    Object.assign(process.env, { XDG_DATA_HOME: folder, XDG_CONFIG_HOME: folder })
    const packs = join(folder, 'my packs')
    mkdirSync(packs)
    writeFileSync(join(packs, 'mods.json'), '')
    const tell = (...words: string[]) => String(spawnSync('xdotool', words).stdout).trim()
    const windows = () => tell('search', '--onlyvisible', '--class', '.').split('\n').length
    const press = async (title: string, ...keys: string[]) => {
      await until(() => tell('search', '--onlyvisible', '--name', title) !== '')
      // Sets the focus itself, because there is no window manager to do so and the keys would go
      // elsewhere.
      tell('search', '--onlyvisible', '--name', title, 'windowfocus', ...keys)
    }

    const opened = openFile({ title: 'Open a pack', defaultPath: packs })
    // Ctrl+L opens the field for typing a path. With --args 1, the typing ends after the file
    // name, so the words that follow are read as the next command. The bare name is found only if
    // the dialog began in the folder asked for.
    await press('Open a pack', 'key', 'ctrl+l', 'type', '--args', '1', 'mods.json', 'key', 'Return')
    assert.equal(await opened, join(packs, 'mods.json'))

    // Differs from null, which is the answer to a cancelled dialog.
    let answer: unknown = 'none yet'
    const saved = saveFile({ title: 'Save the list', defaultPath: packs, defaultName: 'mods.json' })
    void saved.then(path => {
      answer = path
    })
    // Without keys it only waits for the dialog, so that the count below includes it.
    await press('Save the list')
    const before = windows()
    await press('Save the list', 'key', 'Return')
    // Ends on either outcome: a question appears as one more window, while a file replaced without
    // one gives an answer and fails the next check.
    await until(() => answer !== 'none yet' || windows() > before)
    assert.equal(answer, 'none yet', 'the player is asked')
    // The first Escape closes the question and the second the dialog, and giving up must yield
    // null.
    await press('Save the list', 'key', 'Escape', 'Escape')
    assert.equal(await saved, null)
  })
})
