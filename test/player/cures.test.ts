/** Follows the advice about a crash with the launcher's own buttons, until the game starts. */
import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { type Launcher, startLauncher } from '../launcher.js'
import { remove } from '../remove.js'
import { until } from '../until.js'
import { startWorld } from '../world/file-server.js'
import { jar } from '../world/jar.js'
import { playCatalogue } from '../world/mod-catalogue.js'
import { howStarted, type Order, order } from '../world/stand-in-game/game.js'
import { playWholeGame } from '../world/whole-game.js'

/**
 * A dialog that is closing can still be in the document, so it is left out. Otherwise the click
 * could land on the previous one.
 */
const DEMO = '.modal:not([data-leaving]) .modal__foot .btn:not(.btn--primary)'

const folder = mkdtempSync(join(tmpdir(), 'pelto-cures-'))
const world = await startWorld()
let launcher: Launcher
let game: string

before(async () => {
  playWholeGame(world)
  launcher = await startLauncher()
  game = join(launcher.dataDir, 'instances', 'pelto-smp', 'game')
})
after(async () => {
  await launcher.stop()
  await world.close()
  remove(folder)
})

/**
 * The id is the name in lower case, so Lamps becomes lamps. The complaints below have to use the
 * same ids for the advice to find the mod.
 */
const fabricMod = (name: string, version: string, depends = {}) =>
  jar({
    'fabric.mod.json': JSON.stringify({ schemaVersion: 1, id: name.toLowerCase(), name, version, depends }),
  })
const has = (file: string) => existsSync(join(game, 'mods', file))

/** Plays a short game. With a complaint of the mod loader, it crashes, and the player looks at what to try. */
async function play(complaint?: string): Promise<void> {
  // The mod loader prints a headline first and then one indented line per problem. Both go into
  // the log, so the complaint is found in its usual surroundings.
  const said = 'net.fabricmc.loader.impl.FormattedException: Some of your mods are incompatible!'
  if (complaint) await crash(said, `\t - ${complaint}`)
  else assert.equal(await end('exit 0'), false)
}

/** The game prints these lines and crashes. The player looks at what to try. */
async function crash(...lines: string[]): Promise<void> {
  // The exit comes last, after the lines have been printed. Its code of 1 is what makes this end a
  // crash rather than a normal one.
  await end(...lines.map((line): Order => `err ${line}`), 'exit 1')
  await launcher.pressInMessage('What to try')
}

/** Returns whether the game crashed. */
async function end(...orders: Order[]): Promise<unknown> {
  // The orders have to be in place before Play is pressed, since the game follows them as soon as
  // it runs.
  order(game, ...orders)
  const ends = () => launcher.told('event:gameState').filter(({ state }) => state === 'stopped')
  // The events of earlier games stay in the list. Only a count above this one shows that the game
  // started here has ended.
  const before = ends().length
  await launcher.click('#sidebar .nav[aria-label^="Home"]')
  await launcher.click('.play__button')
  await launcher.click(DEMO)
  await until(() => ends().length > before)
  await howStarted(game)
  return ends().at(-1)?.crashed
}

test('a missing mod is found and installed from the message about the crash', async () => {
  await launcher.ask('instances:update', 'pelto-smp', { version: '26.2' })
  // The complaint names the id oil, while the player sees the title Warm Oil. The installed file
  // is named after the title, as the check for warm-oil-2.0+mc26.2.jar shows.
  playCatalogue(world, [
    { id: 'AAAA', title: 'Warm Oil', game: '26.2', jar: fabricMod('Oil', '2.0') },
    { id: 'BBBB', title: 'Ghosts', game: '26.2' },
  ])
  const lamps = join(folder, 'Lamps.jar')
  // Lamps really declares the dependency that the complaint reports, so the installed jar and the
  // log tell the same story.
  writeFileSync(lamps, fabricMod('Lamps', '1.0', { oil: '*' }))
  await launcher.ask('mods:install', { paths: [lamps] })
  await play("Mod 'Lamps' (lamps) 1.0 requires any version of oil, which is missing!")
  await launcher.clickButton('Find: Install what it asks for')
  await launcher.clickButton('Install Warm Oil')
  await until(() => has('warm-oil-2.0+mc26.2.jar'))
  await launcher.clickButton('Done')
  await play()
})

test('a mod for an earlier game version is replaced by the release that fits', async () => {
  // Each call offers one release for one game version, and its jar requires exactly that version.
  // The install therefore has no choice between old and new.
  const offer = (version: string) =>
    playCatalogue(world, [
      {
        id: 'CCCC',
        title: 'Candles',
        game: version,
        jar: fabricMod('Candles', version, { minecraft: version }),
      },
    ])
  offer('26.1')
  await launcher.ask('instances:update', 'pelto-smp', { version: '26.1', loader: null })
  await launcher.ask('mods:installProject', 'CCCC')
  // The newer release is offered only after the older one is installed. The other way round, the
  // instance would not hold an outdated mod to replace.
  offer('26.2')
  await launcher.ask('instances:update', 'pelto-smp', { version: '26.2', loader: null })
  await play(
    "Mod 'Candles' (candles) 26.1 requires version 26.1 of 'Minecraft' (minecraft), but only the wrong version is present: 26.2!",
  )
  await launcher.clickButton('Find: Install the right release of the mod')
  await launcher.clickButton('Install Candles')
  // The old release is kept under another ending instead of being deleted.
  await until(() => has('candles-2.0+mc26.1.jar.disabled'))
  await launcher.clickButton('Done')
  await play()
  // The ending .disabled keeps the old file out of this list, so exactly one release may be left
  // for the game to load. Two active ones would clash over the same id.
  assert.deepEqual(
    readdirSync(join(game, 'mods')).filter(name => name.startsWith('candles') && name.endsWith('.jar')),
    ['candles-2.0+mc26.2.jar'],
  )
})

test('the button beside an advice leads to the setting itself', async () => {
  // The advice to clear the player's own options needs an option that can be cleared.
  await launcher.ask('settings:patch', { java: { customArgs: '-Dfast=1' } })
  const cures: [line: string, button: string, setting: string][] = [
    ['java.lang.OutOfMemoryError: Java heap space', 'Give the game more memory', 'Maximum memory'],
    [
      'Error: Could not create the Java Virtual Machine.',
      'Clear your own Java options',
      'Extra Java options',
    ],
  ]
  for (const [line, advice, setting] of cures) {
    await crash(line)
    await launcher.clickButton(`Open: ${advice}`)
    // The focus must be on the setting itself, so a button that merely opens the settings page is
    // not enough. JSON.stringify turns the label into a string literal for the page.
    await launcher.waitFor(`document.activeElement?.innerText.startsWith(${JSON.stringify(setting)})`)
  }
})
