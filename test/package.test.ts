/** Creates two real packages. One is installed, and updates itself to the other. */
import assert from 'node:assert/strict'
import { spawn, spawnSync } from 'node:child_process'
import { createPrivateKey, generateKeyPairSync, sign } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { after, before, beforeEach, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Launcher, startLauncher } from './launcher.js'
import { startWorld, type World } from './world/file-server.js'

const ROOT = join(import.meta.dirname, '../..')
const PLATFORM = 'linux-x64'
const OLD = JSON.parse(readFileSync(join(ROOT, 'package.json'), 'utf8')).version
const NEW = '77.0.0'
const NEWEST = '77.0.1'
const skip = process.platform !== 'linux' || process.arch !== 'x64'

const folder = mkdtempSync(join(tmpdir(), 'pelto-package-'))
const packages = join(folder, 'packages')
const published = join(packages, 'updates', 'stable')
const unpacked = join(folder, 'unpacked')
const home = join(folder, 'PeltoLauncher')
const program = join(home, 'PeltoLauncher')
const keyFile = join(folder, 'key.pem')
let world: World

before(async () => {
  if (skip) return
  const { privateKey } = generateKeyPairSync('ed25519')
  writeFileSync(keyFile, privateKey.export({ type: 'pkcs8', format: 'pem' }))
  const packaging = ['scripts/package.mjs', '--quick', `--out=${packages}`]
  run('node', packaging)
  run('node', [...packaging, `--as=${NEW}`, '--notes=Warmer.'])
  mkdirSync(unpacked)
  run('tar', ['-xf', join(packages, `PeltoLauncher-${OLD}-linux-x64.tar`), '-C', unpacked])
  world = await startWorld()
  world.route('/v1/releases/stable/*', ({ path }) => {
    const file = join(published, path.split('/').at(-1) ?? '')
    return existsSync(file)
      ? { body: readFileSync(file), pace: { bytes: 2 ** 20, everyMs: 20 } }
      : { status: 404 }
  })
})

after(async () => {
  await world?.close()
  rmSync(folder, { recursive: true, force: true })
})

/** Each test begins with a new installation and the release as it was packaged. */
beforeEach(() => {
  if (skip) return
  rmSync(home, { recursive: true, force: true })
  run('cp', ['-al', join(unpacked, 'PeltoLauncher'), home])
  publish({})
})

function run(command: string, args: string[]): void {
  const env = { ...process.env, PELTO_SIGNING_KEY: keyFile }
  const { status, stdout, stderr } = spawnSync(command, args, { cwd: ROOT, env, encoding: 'utf8' })
  assert.equal(status, 0, stdout + stderr)
}

const packaged = () => {
  const note = readFileSync(join(published, 'packaged.json'), { encoding: 'utf8', flag: 'a+' })
  return JSON.parse(note || readFileSync(join(published, `${PLATFORM}.json`), 'utf8'))
}

/**
 * Publishes the packaged release with some values changed. It is signed again, unless a signature is given.
 */
function publish(change: object, signature?: string): void {
  const original = packaged()
  writeFileSync(join(published, 'packaged.json'), JSON.stringify(original))
  const release = JSON.stringify({ ...JSON.parse(original.release), ...change })
  const key = createPrivateKey(readFileSync(keyFile))
  signature ??= sign(null, Buffer.from(release), key).toString('base64')
  writeFileSync(join(published, `${PLATFORM}.json`), JSON.stringify({ release, signature }))
}

const start = (dataDir?: string, checkUpdatesOnStartup = false): Promise<Launcher> => {
  const general = { wizardCompleted: true, checkUpdatesOnStartup }
  const settings = { general, advanced: { apiBaseUrl: world.origin } }
  return startLauncher({ program, settings, ...(dataDir && { dataDir }) })
}
const choice = () => JSON.parse(readFileSync(join(home, 'versions.json'), 'utf8'))
const versionOf = async (launcher: Launcher) => (await launcher.ask('app:info')).version

test('an installed launcher updates itself, and its menu entry leads to the new version', {
  skip,
}, async () => {
  // With its own Node.js.
  publish({ node: '99.0.0' })
  const launcher = await start(undefined, true)
  /** Chooses the button of a notification in the list, where it stays however long the test takes. */
  const chooseNews = async (title: string) => {
    const news = `[...document.querySelectorAll('.notification-tray button.setting')].find(node =>
      node.innerText.includes('${title}'))`
    await launcher.waitFor(
      `(() => {
      if (!document.querySelector('.notification-tray')) document.querySelector('.winbtn--hub').click()
      return Boolean(${news})
    })()`,
    )
    await launcher.evaluate(`${news}.click()`)
  }
  try {
    const { version, packaged, isDev, builtAt } = await launcher.ask('app:info')
    assert.deepEqual([version, packaged, isDev, typeof builtAt], [OLD, true, false, 'string'])
    await launcher.reads('.toast', `${NEW} can be downloaded`)
    await chooseNews('Update available')
    await launcher.reads('.toast', 'Restart now')
    const { update } = await launcher.ask('updater:check', false)
    assert.deepEqual(update, { version: NEW, notes: 'Warmer.' })
    const progress = launcher.events.filter(
      ({ name, detail }) => name === 'event:updater' && Object(detail).progress,
    )
    assert.ok(progress.length > 1)
    // The launcher may exit before the reply arrives.
    await chooseNews('Update ready').catch(() => {})
    await launcher.restarted()
    assert.equal(await versionOf(launcher), NEW)
    await launcher.waitFor('document.querySelector(".page[data-settled]")')
    assert.deepEqual(choice(), { current: NEW, next: null, tries: 0, failed: null })
    const entry = readFileSync(join(launcher.dataDir, '..', 'applications', 'pelto-launcher.desktop'), 'utf8')
    assert.ok(entry.includes(`Exec="${program}"\n`))
    assert.ok(existsSync(/^Icon=(.*)$/m.exec(entry)?.[1] ?? ''))
    publish({ version: NEWEST })
    await launcher.ask('updater:check', false)
    await launcher.ask('updater:download')
    assert.ok(existsSync(join(home, 'versions', NEWEST, 'runtime', 'node')), 'the next one keeps it')
  } finally {
    await launcher.stop()
  }
})

test("an update that was changed on its way isn't installed", { skip }, async () => {
  const launcher = await start()
  try {
    const signature = packaged().signature
    publish({ version: NEWEST }, signature)
    const refused = await launcher.ask('updater:check', false)
    assert.equal(refused.status, 'error')
    assert.match(refused.error ?? '', /isn’t signed/)
    publish({ platform: 'win32-x64' })
    assert.equal((await launcher.ask('updater:check', false)).status, 'error')
    publish({ version: '0.0.1' })
    assert.equal((await launcher.ask('updater:check', false)).status, 'current', 'never an older one')
    const { program } = JSON.parse(packaged().release)
    publish({ program: { ...program, size: program.size / 2 } })
    await launcher.ask('updater:check', false)
    await assert.rejects(launcher.ask('updater:download'), /didn’t send the update/)
    publish({ program: { ...program, sha256: '0'.repeat(64) } })
    assert.equal((await launcher.ask('updater:check', false)).status, 'available')
    await assert.rejects(launcher.ask('updater:download'))
    assert.deepEqual(readdirSync(join(home, 'versions')), [OLD])
    assert.equal(choice().next ?? null, null)
  } finally {
    await launcher.stop()
  }
})

/** Ways in which an installed version can fail. */
const BREAKS = {
  'without a browser': version =>
    rewrite(version, 'platform/find-browser.js', () => 'export const installedBrowsers = () => []'),
  'with a page that fails': version =>
    rewrite(version, 'renderer/js/main.js', code =>
      code.replace('function mountParts() {', '$& throw new Error("broken")'),
    ),
  'that doesn’t notice it': version =>
    rewrite(version, 'main/page/window.js', code =>
      code.replace('function pageWorks() {', '$& return undefined'),
    ),
} satisfies Record<string, (version: string) => void>

function rewrite(version: string, file: string, change: (code: string) => string): void {
  const path = join(home, 'versions', version, 'app/dist', file)
  const code = readFileSync(path, 'utf8')
  assert.notEqual(change(code), code)
  // Deleted first, because other installations may share the file.
  rmSync(path)
  writeFileSync(path, change(code))
}

for (const how of ['without a browser', 'with a page that fails'] as const) {
  test(`a new version ${how} is replaced by the previous one, which reports it`, { skip }, async () => {
    publish({ version: NEWEST })
    const launcher = await start()
    try {
      await launcher.ask('updater:check', false)
      await launcher.ask('updater:download')
      BREAKS[how](NEWEST)
      launcher.ask('updater:install').catch(() => {})
      await launcher.restarted(3)
      assert.equal(await versionOf(launcher), OLD)
      assert.deepEqual(launcher.shownDialogs(), [], 'it showed no message')
      await launcher.reads('.toast', `${NEWEST} didn’t start`)
      const asked = (silent: boolean) => launcher.ask('updater:check', silent)
      assert.equal((await asked(true)).status, 'current', "the player isn't asked to try it again")
      assert.equal((await asked(false)).status, 'available')
    } finally {
      await launcher.stop()
    }
  })
}

const dataDir = join(folder, 'data', 'PeltoLauncher')
/** The environment for starts that no test controls. */
const env = { ...process.env, XDG_DATA_HOME: dirname(dataDir), DISPLAY: '', WAYLAND_DISPLAY: '' }

/**
 * Starts the launcher until its page works, and closes each failed one as the player would. Returns the
 * number of starts.
 */
async function startsUntilOneWorks(): Promise<number> {
  mkdirSync(dataDir, { recursive: true })
  for (let starts = 1; ; starts++) {
    const launcher = await start(dataDir)
    try {
      if (await launcher.evaluate('peltoBoot.done')) {
        assert.equal(await versionOf(launcher), OLD)
        return starts
      }
      // A second click on its icon only brings the window to the front.
      assert.equal(spawnSync(program, { env }).status, 0)
      // The window may close before the reply to the click arrives.
      await launcher.click('.boot__actions .btn:last-child').catch(() => {})
      await launcher.ended
    } finally {
      await launcher.stop()
    }
  }
}

test('a launcher whose page fails returns to the previous version by itself', {
  skip,
}, async () => {
  run('unzip', ['-q', join(published, `${NEW}-${PLATFORM}.zip`), '-d', join(home, 'versions', NEW)])
  BREAKS['with a page that fails'](NEW)
  BREAKS['that doesn’t notice it'](NEW)
  const choose = (choice: object) => writeFileSync(join(home, 'versions.json'), JSON.stringify(choice))
  choose({ current: OLD, next: NEW })
  assert.equal(await startsUntilOneWorks(), 3, 'a new version is tried twice')
  assert.deepEqual(choice(), { current: OLD, next: null, tries: 0, failed: NEW })

  run('unzip', ['-q', join(published, `${NEW}-${PLATFORM}.zip`), '-d', join(home, 'versions', NEW)])
  BREAKS['with a page that fails'](NEW)
  choose({ current: NEW })
  assert.equal(await startsUntilOneWorks(), 4, 'one that has worked before gets another chance')

  run('unzip', ['-q', join(published, `${NEW}-${PLATFORM}.zip`), '-d', join(home, 'versions', NEW)])
  rmSync(join(home, 'versions', NEW, 'app/dist/main/page/scheme.js'))
  choose({ current: NEW })
  const launcher = spawn(program, { env, stdio: 'ignore' })
  const isBack = () => choice().current === OLD && choice().tries === 0
  for (const end = Date.now() + 60_000; !isBack(); await sleep(50)) assert.ok(Date.now() < end)
  launcher.kill()
  await once(launcher, 'exit')
})

test('a launcher whose page fails downloads a working update by itself', { skip }, async () => {
  BREAKS['with a page that fails'](OLD)
  mkdirSync(dataDir, { recursive: true })
  const broken = await start(dataDir)
  for (const end = Date.now() + 60_000; choice().next !== NEW; await sleep(50)) assert.ok(Date.now() < end)
  await broken.stop()
  const mended = await start(dataDir)
  assert.equal(await versionOf(mended), NEW)
  await mended.stop()
})

test('if an update is interrupted at any moment, the launcher still starts', { skip }, async () => {
  mkdirSync(dataDir, { recursive: true })
  for (const sign of ['.new/download.zip.part', '.new/program/app']) {
    const launcher = await start(dataDir)
    await launcher.ask('updater:check', false)
    await launcher.run(
      (_, path) => {
        const { existsSync } = process.getBuiltinModule('node:fs')
        setInterval(() => existsSync(path) && process.kill(process.pid, 'SIGKILL'), 1)
      },
      join(home, 'versions', sign),
    )
    await assert.rejects(launcher.ask('updater:download'), /has ended/)
    await launcher.kill()
  }
  const old = await start(dataDir)
  assert.equal(await versionOf(old), OLD)
  await old.ask('updater:check', false)
  await old.ask('updater:download')
  await old.kill()
  const trial = start(dataDir).catch(() => {})
  for (const end = Date.now() + 30_000; choice().tries !== 1; await sleep(1)) assert.ok(Date.now() < end)
  cutOff()
  await trial
  const launcher = await start(dataDir)
  assert.equal(await versionOf(launcher), NEW)
  await launcher.stop()
})

/** Kills everything that runs from the test's folder, as a power cut would. */
function cutOff(): void {
  // One of the processes may have just started another.
  while (endAll() > 0) {}
}

function endAll(): number {
  const ended = readdirSync('/proc').filter(id => {
    try {
      const isOurs = readFileSync(`/proc/${id}/cmdline`, 'utf8').includes(folder)
      return isOurs && process.kill(Number(id), 'SIGKILL')
    } catch {
      return false
    }
  })
  return ended.length
}
