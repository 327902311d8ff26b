/** From the first start to a running game, with a mouse as a player would. */
import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, afterEach, before, beforeEach, test } from 'node:test'
import { type Launcher, startLauncher } from '../launcher.js'
import { remove } from '../remove.js'
import { startWorld } from '../world/file-server.js'
import type { GameServices } from '../world/game-services.js'
import { howStarted } from '../world/stand-in-game/game.js'
import { playWholeGame } from '../world/whole-game.js'

const PLAY = '.play__button'

const folder = mkdtempSync(join(tmpdir(), 'pelto-road-'))
const world = await startWorld()
let services: GameServices
let launcher: Launcher

before(() => {
  services = playWholeGame(world, ['26.2', '1.20.4'])
})
after(async () => {
  await world.close()
  remove(folder)
})

// Each test gets a new launcher, while the world stays the same and keeps counting requests across
// tests.
beforeEach(async () => {
  launcher = await startLauncher()
})
afterEach(() => launcher.stop())

/**
 * The launcher is looked up at each call, because the variable holds another one in every test.
 */
const reads = (selector: string, text: string) => launcher.reads(selector, text)

const gameStates = () => launcher.told('event:gameState')

async function installNewest(): Promise<void> {
  await launcher.click('.versions__newest:not(:disabled)')
  // The button can be pressed before its text is read, so this confirms that the version chosen is
  // really 26.2.
  await reads('.versions__newest', 'Newest: 26.2')
  await launcher.clickButton('Use this version')
}

test('a new player chooses a version, plays on Fabric with the server mods, and double clicks do no harm', async () => {
  // The second press of a double click arrives while the first is at work. It must not start a
  // second install or, further down, a second game.
  await launcher.click(PLAY, 2)
  await installNewest()
  await reads('.toast', '26.2 is installed')

  await launcher.click(PLAY, 2)
  await reads('.modal', 'Play without an account?')
  await launcher.clickButton('Play the demo')
  await launcher.waitFor(`document.querySelector('${PLAY}').innerText.includes('Stop')`)
  const game = join(launcher.dataDir, 'instances', 'pelto-smp', 'game')
  const { game: options } = await howStarted(game)
  // The value follows its flag in the list. The name shows that the loader was started, not the
  // plain game of the same version.
  assert.equal(options[options.indexOf('--version') + 1], 'fabric-loader-0.19.1-26.2')
  assert(options.includes('--demo'))
  // The order in which a folder is read isn't guaranteed, so the names are sorted before they are
  // compared.
  assert.deepEqual(readdirSync(join(game, 'mods')).sort(), [
    'fabric-api-0.140.2+26.2.jar',
    'pelto-brand-1.0.0+mc26.2.jar',
    'pelto-quests-1.0.0+mc26.2.jar',
  ])
  const clients = world.requests.filter(({ path }) => path.endsWith('/client.jar'))
  assert.equal(clients.length, 1, 'Fabric runs the game that was installed before')

  await launcher.click(PLAY, 2)
  await reads('.modal', 'Stop the game?')
  await launcher.clickButton('Stop the game', '.modal')
  await launcher.waitFor(`document.querySelector('${PLAY}').innerText.includes('Play')`)
  const states = gameStates().flatMap(({ state }) => state ?? [])
  // Repeated reports of the same state are merged, so preparing, preparing, starting counts as
  // preparing, starting. A second start would still show, because preparing would come back later
  // in the list.
  assert.deepEqual(
    states.filter((state, index) => state !== states[index - 1]),
    ['preparing', 'starting', 'running', 'stopped'],
  )
  const pid = gameStates().find(({ pid }) => pid)?.pid
  // Signal 0 ends nothing and only asks whether the process exists. It throws once the process is
  // gone.
  assert.throws(() => process.kill(Number(pid), 0), 'the game has ended')
  assert.deepEqual(
    launcher.events.filter(({ kind }) => kind !== 'push'),
    [],
    'the page logged no errors',
  )
  const toasts = launcher.events
    .filter(({ name }) => name === 'event:toast')
    .map(({ detail }) => Object(detail).title)
  // The launcher itself has put three jars into that folder. Its own work must not be reported as
  // a change by the player.
  assert(!toasts.includes('Mods folder changed'), 'the player changed nothing there')
})

test('an install can be cancelled with a click, and continues where it was', async () => {
  const address = services.files.addresses().find(url => url.includes('/lwjgl-glfw/'))
  assert(address)
  // One library that never finishes keeps the install running, so Cancel can't come too late.
  world.route(address, { breaks: { how: 'stall' } })
  await launcher.click(PLAY)
  await installNewest()
  await reads('.job', 'Downloading')
  await launcher.clickButton('Cancel', '.job')
  await reads('.job', '26.2 was not installed')

  // The same address now answers in full. This has to happen before the second try, or that would
  // stall as well.
  world.route(address, () => ({ body: services.files.get(address) }))
  // Requests of the first try and of the test before are in the list too. Slicing from here leaves
  // only those of the second try.
  const asked = world.requests.length
  await launcher.clickButton('Change version')
  await installNewest()
  await reads('.toast', '26.2 is installed')
  await reads('.job', '26.2 is installed')
  const again = world.requests.slice(asked).map(({ path }) => path)
  // The limit leaves room for lists that are read again and files that were cut off. A complete
  // install would need far more.
  assert(again.length < 20, `only what was missing is fetched, not ${again.length} files`)
  await reads('.hero', 'MC 26.2')
})

test('everything can be reached in the smallest window and in one of twice the usual size', async () => {
  // The long name and a note of 200 characters are there to push the controls out of their places
  // if the layout gives way.
  const long = {
    name: 'Old worlds from the long summer of 2014',
    version: '1.20.4',
    note: 'snow '.repeat(40),
  }
  await launcher.evaluate(`pelto.invoke('instances:create', ${JSON.stringify(long)})`)
  for (const [width, height] of [
    [940, 620],
    [2440, 1560],
  ] as const) {
    // The function runs inside the launcher, not in this test, so the size is passed as an
    // argument.
    await launcher.run(({ windows }, size) => windows.all()[0]?.setBounds({ x: 0, y: 0, ...size }), {
      width,
      height,
    })
    // The page learns of its new size a little later. Measuring before that would judge the old
    // layout.
    await launcher.waitFor(`innerWidth === ${width} && innerHeight === ${height}`)
    for (const name of ['Home', 'Instances']) {
      await launcher.click(`#sidebar .nav[aria-label^="${name}"]`)
      // While pages change, the old one may still be in the document, so it is excluded. The wait
      // for data-settled then keeps a moving page from being measured.
      const page = `.page[data-page="${name.toLowerCase()}"]:not([data-state="exiting"])`
      await launcher.waitFor(`document.querySelector('${page}[data-settled]')`)
      // A control is cut if it reaches past either side of the page or its content is wider than
      // itself, with one pixel allowed for rounding. Height is not checked, since a page may
      // scroll down. The test for emptiness keeps a blank page from passing: a page 1000 wide
      // needs a first child of at least 700 and five visible controls.
      const outside = await launcher.evaluate(`(() => {
        const page = document.querySelector('${page}')
        const { left, right } = page.getBoundingClientRect()
        const isCut = control => {
          const box = control.getBoundingClientRect()
          return box.left < left || box.right > right || control.scrollWidth > control.clientWidth + 1
        }
        const controls = [...page.querySelectorAll('button, input')].filter(control => control.checkVisibility())
        return {
          cut: controls.filter(isCut).map(control => control.innerText || control.className),
          sideways: page.scrollWidth - page.clientWidth,
          isEmpty: controls.length < 5 || page.firstChild.clientWidth < page.clientWidth * 0.7,
        }
      })()`)
      assert.deepEqual(outside, { cut: [], sideways: 0, isEmpty: false }, `${name} at ${width} × ${height}`)
    }
    // The loop ends on the instances, where this button is. Pressing Save shows that the foot of
    // the dialog can be reached at this size too.
    await launcher.click('.inst-card__edit')
    await launcher.clickButton('Save')
    // An open dialog would cover the sidebar, which the next size begins with.
    await launcher.waitFor(`!document.querySelector('.modal')`)
  }
})
