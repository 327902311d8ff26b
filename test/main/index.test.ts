import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, describe, test } from 'node:test'
import { runLauncher, startLauncher } from '../launcher.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-start-'))
after(() => rmSync(folder, { recursive: true, force: true }))

const readJson = (dataDir: string, name: string) => JSON.parse(readFileSync(join(dataDir, name), 'utf8'))

/** Names, sizes and times of all files that the launcher itself writes. */
function filesOf(dataDir: string): string[] {
  return readdirSync(dataDir, { recursive: true, encoding: 'utf8' })
    .filter(name => /\.(json|log|1)$/.test(name) && !/browser|profile/i.test(name))
    .map(name => `${name} ${statSync(join(dataDir, name)).size} ${statSync(join(dataDir, name)).mtimeMs}`)
    .sort()
}

// These tests mostly wait for their browsers.
describe('a start', { concurrency: 4 }, () => {
  test('a first start opens the window, and the next one finds it where it was left', async () => {
    const dataDir = join(folder, 'first')
    const first = await startLauncher({ dataDir, windows: true })
    const { shell } = await first.ask('shell:state')
    assert.deepEqual([shell.firstRun, shell.page, shell.maximized], [true, 'home', false])
    await first.run(({ windows }) => windows.all()[0]?.setBounds({ x: 40, y: 30, width: 1000, height: 700 }))
    assert.deepEqual(
      first.events.filter(({ kind }) => kind !== 'push'),
      [],
      'the page had trouble',
    )
    assert.deepEqual(await first.stop().then(({ code }) => code), 0)
    assert.deepEqual(readJson(dataDir, 'state.json').window, {
      width: 1000,
      height: 700,
      x: 40,
      y: 30,
      maximized: false,
    })

    const second = await startLauncher({ dataDir, windows: true })
    const bounds = await second.run(({ windows }) => windows.all()[0]?.bounds())
    assert.deepEqual(bounds, { x: 40, y: 30, width: 1000, height: 700 })
    await second.stop()
  })

  test('a second start brings the window to the front and changes no files', async () => {
    const dataDir = join(folder, 'twice')
    const first = await startLauncher({ dataDir })
    await first.run(({ windows }) => windows.all()[0]?.minimise())
    // Gives the first launcher time for its pending writes.
    await new Promise(resolve => setTimeout(resolve, 1000))
    const before = filesOf(dataDir)
    const second = await runLauncher({ dataDir })
    assert.equal(second.code, 0)
    assert.match(second.output, /open already/)
    const isBack = await first.run(async ({ windows }) => {
      const until = Date.now() + 60_000
      while (windows.all()[0]?.isMinimised() && Date.now() < until) {
        await new Promise(resolve => setTimeout(resolve, 10))
      }
      return windows.all()[0]?.isMinimised() === false
    })
    assert(isBack)
    assert.deepEqual(
      filesOf(dataDir).filter(name => !name.startsWith('logs')),
      before.filter(name => !name.startsWith('logs')),
    )
    await first.stop()
  })

  test('starting the launcher while it is still saving on exit opens it again', async () => {
    const dataDir = join(folder, 'again')
    const launcher = await startLauncher({ dataDir })
    await launcher.run(({ application }) => {
      // The launcher saves for 15 s at most. On a busy computer the next one may need longer to ask.
      const { setTimeout } = globalThis
      const patient = (action: () => void, ms?: number) => setTimeout(action, ms === 15_000 ? 600_000 : ms)
      globalThis.setTimeout = Object.assign(patient, setTimeout)
      const saved = new Promise(resolve => Object.assign(globalThis, { endSaving: resolve }))
      application.on('aboutToQuit', () => saved)
      application.quit()
    })
    await runLauncher({ dataDir })
    // The process may exit before its reply arrives.
    launcher.run(() => Reflect.get(globalThis, 'endSaving')()).catch(() => {})
    await launcher.restarted()
    assert.equal(await launcher.evaluate('peltoBoot.done'), true)
    await launcher.stop()
  })

  test('a launcher that was killed does not keep the next one from starting', async () => {
    const dataDir = join(folder, 'killed')
    mkdirSync(dataDir)
    const [left, underWay] = [4_194_305, process.pid].map(pid => `.settings.json.${pid}.tmp`)
    for (const name of [left, underWay]) writeFileSync(join(dataDir, String(name)), '{')
    mkdirSync(join(dataDir, 'index'))
    writeFileSync(join(dataDir, 'index', String(left)), '{')
    await (await startLauncher({ dataDir })).kill()
    const next = await startLauncher({ dataDir })
    assert.equal((await next.stop()).code, 0)
    const files = readdirSync(dataDir, { recursive: true, encoding: 'utf8' })
    const saves = files.filter(name => /^(index.)?\.settings.*\.tmp$/.test(name))
    assert.deepEqual(saves, [underWay], 'a save that was cut off leaves nothing behind')
  })

  const unreadable: [string, (file: string) => void][] = [
    ['empty', file => writeFileSync(file, '')],
    ['half-written', file => writeFileSync(file, '{ "general": { "wizardCompleted": tr')],
    ['a list', file => writeFileSync(file, '[1, 2]')],
    ['a folder', file => mkdirSync(file)],
  ]

  for (const [name, make] of unreadable) {
    test(`the launcher starts when its settings file is ${name}, says so, and keeps the file`, async () => {
      const dataDir = join(folder, name)
      mkdirSync(dataDir)
      make(join(dataDir, 'settings.json'))
      const launcher = await startLauncher({ dataDir })
      await launcher.reads('.toast', 'Your settings couldn’t be read')
      await launcher.ask('settings:patch', { general: { startPage: 'mods' } })
      await launcher.stop()
      assert.equal(readJson(dataDir, 'settings.json').general.startPage, 'mods')
      assert(readdirSync(dataDir).some(file => file.startsWith('settings.json.corrupt-')))
      assert.match(readFileSync(join(dataDir, 'logs/launcher.log'), 'utf8'), /settings could not be read/)
    })
  }

  test('a data folder that cannot be used is named in the message', async () => {
    const dataDir = join(folder, 'occupied')
    writeFileSync(dataDir, 'a file, not a folder')
    const { code, dialogs } = await runLauncher({ dataDir })
    assert.equal(code, 1)
    assert.match(dialogs[0]?.text ?? '', /can’t write to its data folder .*occupied/)
    assert.doesNotMatch(dialogs[0]?.text ?? '', /launcher\.log/, 'there is no log to look into')
  })

  test("the player is told when changes can't be saved", async () => {
    const dataDir = join(folder, 'unsaved')
    const launcher = await startLauncher({ dataDir })
    // A folder in its place keeps the file from being written.
    rmSync(join(dataDir, 'settings.json'), { force: true })
    mkdirSync(join(dataDir, 'settings.json'))
    await launcher.ask('settings:patch', { general: { startPage: 'mods' } })
    await launcher.reads('.toast', 'can’t be saved')
    await launcher.stop()
  })

  test("the launcher starts even if an instance's folders can't be reached", async () => {
    const dataDir = join(folder, 'unreachable')
    mkdirSync(join(dataDir, 'instances'), { recursive: true })
    writeFileSync(
      join(dataDir, 'instances.json'),
      '{ "list": [{ "id": "own", "name": "Own" }], "selected": "own" }',
    )
    writeFileSync(join(dataDir, 'instances', 'own'), 'a file, not a folder')
    const launcher = await startLauncher({ dataDir })
    assert.equal((await launcher.stop()).code, 0)
  })

  test('after an uncaught error, the launcher shows one message, saves everything and exits', async () => {
    const dataDir = join(folder, 'crash')
    const launcher = await startLauncher({ dataDir })
    await launcher.ask('settings:patch', { general: { startPage: 'servers' } })
    await launcher.run(() => {
      Promise.reject(new Error('somebody forgot this'))
      for (const text of ['the roof fell in', 'and the wall']) {
        setTimeout(() => {
          throw new Error(text)
        }, 50)
      }
    })
    await launcher.ended
    const { code, dialogs } = await launcher.kill()
    assert.equal(code, 1)
    assert.equal(dialogs.length, 1)
    assert.match(dialogs[0]?.text ?? '', /the roof fell in/)
    assert.equal(readJson(dataDir, 'settings.json').general.startPage, 'servers')
    const log = readFileSync(join(dataDir, 'logs/launcher.log'), 'utf8')
    for (const text of [/somebody forgot this/, /the roof fell in/, /and the wall/]) assert.match(log, text)
  })

  test('an unhandled rejection does not close the launcher', async () => {
    const launcher = await startLauncher()
    await launcher.run(() => {
      Promise.reject(new Error('somebody forgot this'))
    })
    await new Promise(resolve => setTimeout(resolve, 700))
    assert.equal(await launcher.evaluate('1 + 1'), 2)
    assert.equal((await launcher.stop()).code, 0)
  })

  test('a restart asked for by the page saves everything and comes back', async () => {
    const dataDir = join(folder, 'restart')
    const launcher = await startLauncher({ dataDir })
    await launcher.ask('settings:patch', { appearance: { theme: 'dusk' } })
    // The program may exit before its reply arrives.
    await launcher.ask('app:relaunch').catch(() => {})
    await launcher.restarted()
    assert.equal((await launcher.ask('settings:getAll')).settings.appearance.theme, 'dusk')
    await launcher.stop()
  })

  test('a self-check run never touches the data of the player', async () => {
    const dataDir = join(folder, 'own')
    const checked = join(folder, 'checked')
    // The check would end by itself before the test has looked.
    const env = { PELTO_SMOKE: '1', PELTO_SMOKE_MS: '3600000', PELTO_SMOKE_DIR: checked }
    const launcher = await startLauncher({ dataDir, env })
    assert.equal((await launcher.ask('app:info')).dataDir, checked)
    await launcher.stop()
    assert.throws(() => readdirSync(dataDir), { code: 'ENOENT' })
  })

  test("if the browser can't start, a message says why and what helps", async () => {
    const { code, dialogs } = await runLauncher({ env: { PELTO_BROWSER: '/bin/false' } })
    assert.equal(code, 1)
    assert.match(dialogs[0]?.text ?? '', /false\n.*install/i)
  })
})
