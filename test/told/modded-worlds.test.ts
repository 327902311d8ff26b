/** Several instances, their mods, and games that end well and badly. */
import { mkdirSync, mkdtempSync, readdirSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { after, test } from 'node:test'
import { remove } from '../remove.js'
import { until } from '../until.js'
import { startWorld } from '../world/file-server.js'
import { jar } from '../world/jar.js'
import { playCatalogue } from '../world/mod-catalogue.js'
import { playNetworkService } from '../world/network-service.js'
import { playReleases } from '../world/release-channel.js'
import { skinPicture } from '../world/sign-in/skin-picture.js'
import { order } from '../world/stand-in-game/game.js'
import { playWholeGame } from '../world/whole-game.js'
import { START } from './names.js'
import { LINUX, Story } from './told.js'

/**
 * Plays a launcher with two stored accounts through several instances: it creates them, installs
 * versions, runtimes and mods, lets games be killed or crash, reads their logs, searches for a
 * guilty mod and scans a suspicious one. Files for dialogs and installs are made on the spot by
 * put() and fabricMod(), and order() tells the game in a given folder what to do before it is
 * launched. The steps share the instances, the dialog answers and one clipboard text, so their
 * order matters.
 */
const folder = mkdtempSync(join(tmpdir(), 'pelto-told-'))
const world = await startWorld({ staysConnected: true })
after(async () => {
  await world.close()
  remove(folder)
})

const put = (name: string, content: Buffer | string) => {
  writeFileSync(join(folder, name), content)
  return join(folder, name)
}
/**
 * The metadata comes after files, so no file given here can replace it, while more comes last
 * within it and may override even the id. Ids are in lower case: 'Fabric-API' becomes
 * 'fabric-api'.
 */
const fabricMod = (name: string, version: string, more = {}, files = {}) =>
  jar({
    ...files,
    'fabric.mod.json': JSON.stringify({ schemaVersion: 1, id: name.toLowerCase(), name, version, ...more }),
  })

test('worlds with mods are played as written', LINUX, async () => {
  playWholeGame(world, ['26.2', '1.21.11'])
  playNetworkService(world)
  playReleases(world, [
    { modId: 'pelto-brand', id: 'brand-7', mcVersions: ['26.2'] },
    { modId: 'pelto-brand', id: 'brand-6', mcVersions: ['*'] },
  ])
  // 'LLLL' requires 'OOOO', so asking for the first alone brings the second into play.
  playCatalogue(world, [
    { id: 'OOOO', title: 'Warm Oil', game: '26.2', jar: fabricMod('Oil', '2.0') },
    { id: 'LLLL', title: 'Lanterns', game: '26.2', requires: ['OOOO'] },
  ])
  const dataDir = join(folder, 'data')
  mkdirSync(dataDir)
  const records = ['Anna', 'Ben'].map(name => ({
    id: name,
    uuid: name,
    name,
    accessToken: `token of ${name}`,
  }))
  writeFileSync(join(dataDir, 'accounts.json'), JSON.stringify({ records }))

  // For Names, an entry in varies without a dot hides the member wherever it appears, and one with
  // a dot only under that parent. An array passes its own key on, so 'files.size' hides the size
  // in each entry of a files array, but a size elsewhere stays readable.
  const story = new Story('modded-worlds', {
    dataDir,
    // Whether the launcher notices its own changes once more depends on the disk.
    settings: { general: { wizardCompleted: true }, performance: { watchFilesystem: false } },
    world,
    names: { '<test>': folder },
    varies: ['javas', 'summary.bytes', 'summary.totalBytes', 'files.size'],
  })
  await story.begin()
  const { launcher } = story
  const game = (id: string) => join(dataDir, 'instances', id, 'game')

  await story.ask('instances:create', { name: 'Lanterns', note: 'For long evenings', color: '#aa3311' })
  await story.ask('instances:create', { name: 'Ghosts', version: '1.21.11', memory: 3072 })
  // A new name leaves the id alone: the steps below go on with 'lanterns', and so does the path
  // made by game().
  await story.ask('instances:update', 'lanterns', {
    name: 'Warm lanterns',
    resolution: { width: 1111, height: 777 },
  })
  await story.ask('instances:update', 'nobody', { name: 'Somebody' })
  await story.ask('instances:select', 'lanterns')
  await story.ask('instances:list')
  launcher.answerDialogs({ openFile: put('fox.png', skinPicture('fox')) })
  await story.ask('instances:pickIcon')

  await story.ask('versions:manifest')
  await story.ask('versions:search', '1.21')
  await story.ask('versions:pick')
  await story.ask('versions:pick', '1.21.11', 'pelto-smp')
  await story.ask('versions:pick', '26.2', 'lanterns')
  await story.ask('versions:install', {})
  await story.ask('versions:installed')
  await story.ask('versions:verify')
  await story.ask('versions:install', { version: 'nine' })
  await story.ask('versions:cancel', 'nothing')
  await story.ask('loader:status')
  await story.ask('loader:install')
  await story.ask('java:validate', put('java', 'no program'))
  await story.ask('java:installRuntime', 25)
  await story.ask('java:detect')
  // This program lies in the launcher's own data folder, so it depends on the installs above
  // having put a runtime there.
  launcher.answerDialogs({ openFile: join(dataDir, 'runtimes/linux/java-runtime-epsilon/bin/java') })
  await story.ask('java:browse')

  await story.ask('mods:browse', { query: 'lan' })
  await story.ask('mods:installProject', 'LLLL')
  // One mod asks for 'sails', which nothing here installs, and the other is no archive at all.
  await story.ask('mods:install', {
    paths: [
      put('boats.jar', fabricMod('Boats', '3.1', { depends: { sails: '*' } })),
      put('text.jar', 'text'),
    ],
  })
  await story.ask('mods:list')
  await story.ask('mods:inspect', 'boats.jar')
  await story.ask('mods:setEnabled', 'boats.jar', false)
  await story.ask('mods:setEnabled', 'sails.jar', false)
  await story.ask('mods:setEnabledBulk', true)
  await story.ask('mods:capacity')
  await story.ask('mods:reveal', 'boats.jar')
  await story.ask('mods:revealFolder')
  await story.ask('mods:delete', 'boats.jar')
  await story.ask('mods:refresh')
  await story.ask('brand:status')
  await story.ask('brand:refresh')
  await story.ask('brand:pin', 'pelto-brand', 'brand-6')
  await story.ask('brand:setEnabled', false)

  // Has to be ordered before the launch. The long wait keeps the game running for the steps that
  // follow, which ask for a second launch, a removal and an install while it is there.
  order(game('lanterns'), 'out [18:00:00] [Render thread/INFO]: The lamps are lit', 'wait 600000')
  await story.ask('play:launch', { instanceId: 'lanterns' })
  await story.ask('play:launch', { instanceId: 'ghosts' })
  await story.ask('play:status')
  await story.ask('instances:remove', 'lanterns', true)
  await story.ask('versions:install', {})
  await story.ask('logs:liveStart')
  await story.pass(25)
  await story.ask('play:kill')
  await story.ask('play:kill')
  await story.ask('logs:liveStop')
  await story.ask('stats:summary')

  order(game('lanterns'), 'out java.lang.OutOfMemoryError: Java heap space', 'wait 600000')
  const second = await story.ask('play:launch', {})
  await story.pass(7)
  await story.sees('The game ends by itself', () => {
    // The signal comes from the test and not through play:kill, so to the launcher the game ends
    // by itself. Just the newest event counts in the line below: the first game was stopped too,
    // and a search through all events could be satisfied by that.
    if (second) process.kill(second.pid, 'SIGABRT')
    return until(() => launcher.told('event:gameState').at(-1)?.state === 'stopped')
  })
  const captureFile = String(launcher.told('event:gameState').at(-1)?.captureFile)
  const runs = dirname(captureFile)
  // The files were written by the real clock. In the order of their names they get START, START
  // plus one hour and so on, so their order by time is the same in each run.
  for (const [hour, name] of readdirSync(runs).sort().entries())
    utimesSync(join(runs, name), new Date(START), new Date(START + hour * 3_600_000))
  await story.ask('logs:list')
  await story.ask('logs:read', captureFile, 10)
  const analysis = await story.ask('logs:analyse')
  // Catches what the page would put on the clipboard and keeps just the latest text, so each look
  // at it has to come before the next copy.
  await launcher.evaluate('navigator.clipboard.writeText = async text => { globalThis.copied = text }')
  const copied = () => launcher.evaluate('copied')
  await story.ask('logs:copyReport', analysis)
  await story.shows('The clipboard', copied)
  // Anna and Ben are the stored accounts, so this shows what copying does with players' names.
  await story.ask('logs:copyLines', 'Setting user: Anna\nBen joined the game')
  await story.shows('The clipboard', copied)
  await story.ask(
    'ai:explainCrash',
    'java.lang.OutOfMemoryError: Java heap space',
    'Warm lanterns',
    '26.2',
    1,
  )
  await story.ask('logs:clear', captureFile)
  await story.ask('logs:reveal')
  await story.ask('shell:command', 'analyse-log')

  await story.ask('mods:bisectStart', 'lanterns')
  await story.ask('play:launch', {})
  await story.ask('mods:bisectReport', true)
  await story.ask('mods:bisect')
  await story.ask('mods:bisectCancel')
  await story.ask('mods:bisectClear')

  // The class holds plain text and no bytecode; the scan has its path and the address inside to go
  // by.
  const thief = put(
    'free-capes.jar',
    jar({ 'net/wurstclient/Capes.class': 'https://discord.com/api/webhooks/1/a' }),
  )
  launcher.answerDialogs({ openFile: thief })
  await story.ask('scan:pick')
  const scanned = await story.ask('scan:run', thief)
  const id = scanned?.report.id
  await story.ask('scan:history')
  await story.ask('scan:detail', id)
  await story.ask('scan:copyReport', id)
  await story.shows('The clipboard', copied)
  await story.ask('scan:reveal', id)
  await story.ask('ai:previewScan', id)
  await story.ask('ai:explainScan', id)
  await story.ask('mods:install', { paths: [thief] })
  await story.ask('scan:forget', id)
  await story.ask('scan:clear')

  await story.ask('instances:update', 'ghosts', { gameDirOverride: game('lanterns') })
  await story.ask('instances:update', 'ghosts', { gameDirOverride: '' })
  // The world is made by hand, and recursive also creates the folders above it if they are not
  // there yet.
  mkdirSync(join(game('ghosts'), 'saves', 'Old castle'), { recursive: true })
  writeFileSync(join(game('ghosts'), 'saves', 'Old castle', 'level.dat'), 'a world')
  await story.ask('instances:files', 'ghosts')
  await story.ask('instances:remove', 'ghosts')
  await story.ask('instances:leftover', 'Ghosts')
  await story.ask('instances:remove', 'lanterns', true)
  await story.ask('instances:remove', 'pelto-smp', true)
  await story.ask('stats:badges')
  await story.stored()
  await story.restart()
  await story.ask('stats:reset')

  await story.ask('instances:create', { name: 'Rafts', version: '26.2' })
  await story.ask('mods:installProject', 'OOOO', null, 'pelto-smp')
  await story.ask('mods:install', {
    paths: ['Oars', 'Rafts', 'Fabric-API'].map(name => {
      // Gives each jar a block file under its own name, such as
      // assets/oars/blockstates/block.json.
      const block = { [`assets/${name.toLowerCase()}/blockstates/block.json`]: '{}' }
      return put(`${name.toLowerCase()}-1.0.jar`, fabricMod(name, '1.0', {}, block))
    }),
  })
  // Nothing here creates the folder 'gone', so the launch below starts with a Java path that leads
  // nowhere.
  await story.ask('settings:patch', {
    java: { javaPath: join(folder, 'gone', 'java') },
    general: { discordRichPresence: false, startPage: 'servers' },
  })
  await story.ask('play:launch', {})
  await story.ask('play:kill')
  await story.ask('mods:bisectStart')
  await story.pass(10)
  await story.restart()
  // The search began before the restart, so this round depends on what the launcher kept of it.
  const round = await story.ask('play:launch', { searchRound: true })
  await story.sees('The game crashes without any mod', () => {
    if (round) process.kill(round.pid, 'SIGABRT')
    return until(() => launcher.told('event:gameState').at(-1)?.state === 'stopped')
  })

  // Not among the versions given to playWholeGame, which are 26.2 and 1.21.11.
  await story.ask('play:launch', { version: '9.9' })
  await story.ask('play:status')
  await story.end()
})
