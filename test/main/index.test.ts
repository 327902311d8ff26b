/*
 * Starts real launchers on temporary data folders and checks them from outside, by their exit
 * codes, message dialogs, logs and saved files, and from inside, by code run in the launcher or
 * its page. Two groups keep one launcher and one data folder for their tests, so a later test
 * depends on the state that the earlier ones leave behind. The remaining tests expect the start to
 * fail, and each runs a launcher to its end. Groups and single tests may run side by side, so they
 * must not share a data folder.
 */
import assert from 'node:assert/strict'
import {
  chownSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, describe, test } from 'node:test'
import { type Launcher, runLauncher, startLauncher } from '../launcher.js'
import { remove } from '../remove.js'
import { until } from '../until.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-start-'))
after(() => remove(folder))

const readJson = (dataDir: string, name: string) => JSON.parse(readFileSync(join(dataDir, name), 'utf8'))

/** Names, sizes and times of all files that the launcher itself writes. */
function filesOf(dataDir: string): string[] {
  // The modification time reveals a file that was rewritten with the same length, which its size
  // would not. Sorting makes two lists comparable, in whatever order the folder is read.
  return readdirSync(dataDir, { recursive: true, encoding: 'utf8' })
    .filter(name => /\.(json|log|1)$/.test(name) && !/browser|profile/i.test(name))
    .map(name => `${name} ${statSync(join(dataDir, name)).size} ${statSync(join(dataDir, name)).mtimeMs}`)
    .sort()
}

/** Each test continues with the launcher of the one before. */
const ONE_AFTER_ANOTHER = { concurrency: 1 }

// These tests mostly wait for their browsers.
describe('a start', { concurrency: 4 }, () => {
  describe('a running launcher', ONE_AFTER_ANOTHER, () => {
    const dataDir = join(folder, 'running')
    let launcher: Launcher
    before(async () => {
      launcher = await startLauncher({ dataDir })
    })
    // If the start in `before` failed, there is no launcher to kill, hence the `?.`.
    after(() => launcher?.kill())

    test('a second start brings the window to the front and changes no files', async () => {
      await launcher.run(({ windows }) => windows.all()[0]?.minimise())
      // Gives the first launcher time for its pending writes.
      await new Promise(resolve => setTimeout(resolve, 1000))
      const before = filesOf(dataDir)
      const second = await runLauncher({ dataDir })
      assert.equal(second.code, 0)
      assert.match(second.output, /open already/)
      // Restoring the window may take a while after the second start has ended, so this looks
      // again each 10 ms, for a minute at most. The comparison with `false` makes a missing window
      // a failure too, because `undefined` is not `false`.
      const isBack = await launcher.run(async ({ windows }) => {
        const until = Date.now() + 60_000
        while (windows.all()[0]?.isMinimised() && Date.now() < until) {
          await new Promise(resolve => setTimeout(resolve, 10))
        }
        return windows.all()[0]?.isMinimised() === false
      })
      assert(isBack)
      // Logs are left out on both sides, so a line logged in the meantime doesn't count as a
      // changed file.
      assert.deepEqual(
        filesOf(dataDir).filter(name => !name.startsWith('logs')),
        before.filter(name => !name.startsWith('logs')),
      )
    })

    test("the player is told when changes can't be saved", async () => {
      const file = join(dataDir, 'settings.json')
      // A folder in its place keeps the file from being written.
      rmSync(file, { force: true })
      mkdirSync(file)
      // The folder has to be in place before this patch, because the failed attempt to save it is
      // what brings up the message.
      await launcher.ask('settings:patch', { general: { startPage: 'mods' } })
      await launcher.reads('.toast', 'can’t be saved')
      // By now this path is a folder, hence `recursive`. The next test needs the place free again,
      // as it expects its settings to be saved there.
      rmSync(file, { recursive: true })
    })

    test('after an uncaught error it shows one message, saves everything and exits, but not after an unhandled rejection', async () => {
      const log = () => readFileSync(join(dataDir, 'logs/launcher.log'), 'utf8')
      await launcher.run(() => {
        Promise.reject(new Error('somebody forgot this'))
      })
      await until(() => log().includes('somebody forgot this'))
      // Longer than the launcher takes to exit after an error.
      await new Promise(resolve => setTimeout(resolve, 700))
      // An answer shows that the launcher still runs, so the rejection was logged without ending
      // it.
      assert.equal(await launcher.evaluate('1 + 1'), 2)
      const settings = join(dataDir, 'settings.json')
      await launcher.run(async ({ windows }, path) => {
        // Not saved yet when the errors come.
        const change = "{ general: { startPage: 'servers' } }"
        await windows.all()[0]?.page.evaluate(`pelto.invoke('settings:patch', ${change})`)
        for (const text of ['the roof fell in', 'and the wall']) {
          // Thrown from a timer, the error is outside the awaited callback, so it is uncaught and
          // doesn't just reject `run`. The copy must be scheduled before the `throw`, which ends
          // the function. It is made right after the error and shows what was on disk by then, not
          // just at the exit.
          setTimeout(() => {
            // The player may read the message for a while, and then switch off the computer.
            setImmediate(() => process.getBuiltinModule('node:fs').copyFileSync(path, `${path}.at-once`))
            throw new Error(text)
          }, 10)
        }
      }, settings)
      const { code, dialogs } = await launcher.ended
      assert.equal(code, 1)
      // Two errors were thrown, but the second must not open a dialog of its own. It has to be in
      // the log, as checked below.
      assert.equal(dialogs.length, 1)
      assert.match(dialogs[0]?.text ?? '', /the roof fell in/)
      for (const file of ['settings.json.at-once', 'settings.json'])
        assert.equal(readJson(dataDir, file).general.startPage, 'servers')
      for (const text of [/the roof fell in/, /and the wall/]) assert.match(log(), text)
    })
  })

  describe('one after the other', ONE_AFTER_ANOTHER, () => {
    const dataDir = join(folder, 'first')
    let launcher: Launcher
    after(() => launcher?.kill())

    test('a first start opens the window', async () => {
      launcher = await startLauncher({ dataDir })
      const { shell } = await launcher.ask('shell:state')
      assert.deepEqual([shell.firstRun, shell.page, shell.maximized], [true, 'home', false])
      assert.deepEqual(
        launcher.events.filter(({ kind }) => kind !== 'push'),
        [],
        'the page had trouble',
      )
    })

    test('a launcher that was killed does not keep the next one from starting, whatever it has left behind', async () => {
      await launcher.kill()
      // These names carry a process ID. The test's own process is running, so its file counts as a
      // save under way and has to stay, while the other one has to be cleared away.
      const [left, underWay] = [4_194_305, process.pid].map(pid => `.settings.json.${pid}.tmp`)
      for (const name of [left, underWay]) writeFileSync(join(dataDir, String(name)), '{')
      mkdirSync(join(dataDir, 'index'), { recursive: true })
      writeFileSync(join(dataDir, 'index', String(left)), '{')
      // The text breaks off inside `true`, so it can't be parsed. The launcher has to keep it as
      // `settings.json.corrupt-…`, tell the player and start all the same.
      writeFileSync(join(dataDir, 'settings.json'), '{ "general": { "wizardCompleted": tr')
      const instances = { list: [{ id: 'own', name: 'Own' }], selected: 'own' }
      writeFileSync(join(dataDir, 'instances.json'), JSON.stringify(instances))
      mkdirSync(join(dataDir, 'instances'), { recursive: true })
      // A file sits where a folder named after the instance's ID would be, and the start has to
      // get past that as well.
      writeFileSync(join(dataDir, 'instances', 'own'), 'a file, not a folder')

      launcher = await startLauncher({ dataDir })
      await launcher.reads('.toast', 'Your settings couldn’t be read')
      assert.match(readFileSync(join(dataDir, 'logs/launcher.log'), 'utf8'), /settings could not be read/)
      const files = readdirSync(dataDir, { recursive: true, encoding: 'utf8' })
      assert(files.some(name => name.startsWith('settings.json.corrupt-')))
      // Looks in the data folder and in `index`, the two places where leftovers were put. The
      // unescaped dot matches the path separator of either platform.
      const saves = files.filter(name => /^(index.)?\.settings.*\.tmp$/.test(name))
      assert.deepEqual(saves, [underWay], 'a save that was cut off leaves nothing behind')
    })

    test('a restart asked for by the page saves everything and comes back', async () => {
      await launcher.ask('settings:patch', { appearance: { theme: 'dusk' }, general: { startPage: 'mods' } })
      // The program may exit before its reply arrives.
      await launcher.ask('app:relaunch').catch(() => {})
      assert.equal((await launcher.ended).code, 0)
      await launcher.restarted()
      const { settings, shell } = await launcher.ask('shell:state')
      // The new process can know the two values only if the patch was saved before the old one
      // exited.
      assert.deepEqual([settings.appearance.theme, shell.page], ['dusk', 'mods'])
    })

    test('starting the launcher while it is still saving on exit opens it again', async () => {
      await launcher.run(({ application }) => {
        // The launcher saves for 15 s at most. On a busy computer the next one may need longer to ask.
        const { setTimeout } = globalThis
        // Only a delay of exactly 15 s is stretched, to 600 s, and others pass unchanged. The
        // original function was taken from `globalThis` beforehand, since `patient` would
        // otherwise end up calling itself.
        const patient = (action: () => void, ms?: number) => setTimeout(action, ms === 15_000 ? 600_000 : ms)
        globalThis.setTimeout = Object.assign(patient, setTimeout)
        // The promise stays open until `endSaving` is called, which keeps the launcher in the
        // middle of its exit. Its resolver is put on `globalThis` so that a later `run` can reach
        // it, after the second start has asked.
        const saved = new Promise(resolve => Object.assign(globalThis, { endSaving: resolve }))
        application.on('aboutToQuit', () => saved)
        application.quit()
      })
      await runLauncher({ dataDir })
      // The process may exit before its reply arrives.
      launcher.run(() => Reflect.get(globalThis, 'endSaving')()).catch(() => {})
      await launcher.restarted(3)
      assert.equal(await launcher.evaluate('peltoBoot.done'), true)
      await launcher.stop()
    })
  })

  test('a data folder that cannot be used is named in the message', async () => {
    const dataDir = join(folder, 'occupied')
    writeFileSync(dataDir, 'a file, not a folder')
    const { code, dialogs } = await runLauncher({ dataDir })
    assert.equal(code, 1)
    assert.match(dialogs[0]?.text ?? '', /can’t write to its data folder .*occupied/)
    assert.doesNotMatch(dialogs[0]?.text ?? '', /launcher\.log/, 'there is no log to look into')
  })

  test('started with sudo, it only says so, and leaves no files that the player can’t open', {
    skip: process.getuid?.() !== 0 && 'needs the rights of root',
  }, async () => {
    const home = join(folder, 'player')
    mkdirSync(home)
    // The home belongs to an ordinary user, so anything that root created in it would be out of
    // that user's hands. At the end not even the data folder may exist.
    chownSync(home, 1000, 1000)
    const { code, dialogs } = await runLauncher({ dataDir: join(home, 'data') })
    assert.equal(code, 1)
    assert.match(dialogs[0]?.text ?? '', /Start it again without sudo/)
    assert.deepEqual(readdirSync(home), [])
  })

  test("if the browser can't start, a message says why and what helps", async () => {
    // `/bin/false` exits at once with a failure, like a browser that is there but can't start. The
    // message has to name it and then advise on installing.
    const { code, dialogs } = await runLauncher({ env: { PELTO_BROWSER: '/bin/false' } })
    assert.equal(code, 1)
    assert.match(dialogs[0]?.text ?? '', /false\n.*install/i)
  })
})
