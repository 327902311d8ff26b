/** From the message about a crash to the mod that caused it, one run of the game at a time. */
import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { type Launcher, startLauncher } from '../launcher.js'
import { remove } from '../remove.js'
import { until } from '../until.js'
import { startWorld } from '../world/file-server.js'
import { playGame } from '../world/game-services.js'
import { jar } from '../world/jar.js'
import { playJava } from '../world/java-services.js'
import { compileGame, howStarted, order } from '../world/stand-in-game/game.js'

const NAMES = ['Boats', 'Ghosts', 'Hats', 'Lamps']
const DEMO = '.modal:not([data-leaving]) .modal__foot .btn:not(.btn--primary)'
const ROUND = '.bisect .btn--primary:not(:disabled)'

const folder = mkdtempSync(join(tmpdir(), 'pelto-broken-'))
const world = await startWorld()
let launcher: Launcher
let game: string

before(async () => {
  const standIn = compileGame()
  playGame(world, { versions: ['26.2'], clientFiles: standIn.classes })
  const runtimes = playJava(world)
  runtimes.publish('java-runtime-epsilon', '25.0.1', {
    'bin/java': runtimes.file('bin/java', standIn.javaProgram('25.0.1'), true),
  })
  const settings = { general: { wizardCompleted: true } }
  launcher = await startLauncher({ settings })
  game = join(launcher.dataDir, 'instances', 'pelto-smp', 'game')
  await launcher.ask('instances:update', 'pelto-smp', { version: '26.2' })
  const paths = NAMES.map(name => {
    const file = join(folder, `${name}.jar`)
    const about = { schemaVersion: 1, id: name.toLowerCase(), name, version: '1' }
    writeFileSync(file, jar({ 'fabric.mod.json': JSON.stringify(about) }))
    return file
  })
  await launcher.ask('mods:install', { paths })
})
after(async () => {
  await launcher.stop()
  await world.close()
  remove(folder)
})

const ended = () => launcher.events.filter(({ detail }) => Object(detail).state === 'stopped').length

/** The next game ends immediately, and crashes if the broken mod is installed. */
async function play(button: string): Promise<void> {
  const isBroken = existsSync(join(game, 'mods', 'Ghosts.jar'))
  order(game, ...(isBroken ? (['err java.lang.Error: Boo', 'exit 1'] as const) : []))
  const before = ended()
  // After a game, the page may draw it anew just while a mouse would press it, or the last press is still at work.
  await launcher.waitFor(
    `document.querySelector('${DEMO}') !== null || document.querySelector('${button}')?.click()`,
  )
  await launcher.click(DEMO)
  await until(() => ended() > before)
  await howStarted(game)
  // A search then switches the mods for its next round.
  await until(async () => {
    const { run } = await launcher.ask('mods:bisect')
    return !run?.active || !run.played
  })
}

test('after a crash, the player is led to the mod that caused it', async () => {
  await play('.play__button')
  // The search is for the instance that has crashed, even if another one is selected by now.
  await launcher.ask('instances:create', { name: 'Another' })
  await launcher.reads('.toast', 'The game has crashed')
  await launcher.click('.toast .btn')
  await launcher.reads('.modal', 'Find the broken mod')
  await launcher.click('.modal .entry .btn')

  await launcher.reads('.bisect', 'Round 1 of 4')
  // If the player stops a game that hangs, they have to say how it went, even after opening another page.
  order(game, 'wait 60000')
  await launcher.click(ROUND)
  await launcher.click(DEMO)
  await launcher.waitFor(`document.querySelector('.bisect .btn--primary:disabled')`)
  await launcher.click('#sidebar .nav[aria-label^="Home"]')
  await howStarted(game)
  const before = ended()
  await launcher.ask('play:kill')
  await until(() => ended() > before)
  await launcher.click('#sidebar .nav[aria-label^="Logs"]')
  await launcher.waitFor(
    `[...document.querySelectorAll('.bisect .btn:enabled')].some(({ innerText }) => innerText === 'It worked')`,
  )
  let rounds = 0
  for (let run = (await launcher.ask('mods:bisect')).run; run?.active; rounds += 1) {
    await play(ROUND)
    run = (await launcher.ask('mods:bisect')).run
  }
  assert(rounds <= 4)
  await launcher.reads('.bisect', 'It is Ghosts')
  await launcher.reads('.toast', 'Found: Ghosts')
  const { mods } = await launcher.ask('mods:list')
  assert.deepEqual(
    mods.filter(({ enabled }) => !enabled).map(({ displayName }) => displayName),
    ['Ghosts'],
  )
})

test('a game that fails at once without a word is no secret either', async () => {
  order(game, 'exit 3')
  await launcher.click('#sidebar .nav[aria-label^="Home"]')
  await launcher.click('.play__button')
  await launcher.click(DEMO)
  await howStarted(game)
  const stopped = () => launcher.told('event:gameState').findLast(({ code }) => code === 3)
  await until(() => stopped() !== undefined)
  // On a busy computer, the start alone may take so long that every failure counts as a crash.
  await launcher.reads('.toast', stopped()?.crashed ? 'The game has crashed' : 'The game closed right away')
})
