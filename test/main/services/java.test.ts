import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { after, before, beforeEach, describe, it } from 'node:test'
import * as java from '#app/main/services/java/index.js'
import { runProgram } from '#app/main/services/java/probe.js'
import * as jobs from '#app/main/services/jobs.js'
import { paths } from '#app/main/services/paths.js'
import * as settings from '#app/main/services/settings.js'
import type { RuntimeInstallProgress } from '#app/shared/records/java.js'
import { removeOnceClosed } from '../../remove.js'
import { unixOnly } from '../../unix-only.js'
import { startWorld, type World } from '../../world/file-server.js'
import { jar } from '../../world/jar.js'
import { type JavaServices, javaScript, playJava, RUNTIMES_URL } from '../../world/java-services.js'

const root = mkdtempSync(join(tmpdir(), 'pelto-java-'))
let world: World
let services: JavaServices

before(async () => {
  settings.init(join(root, 'data'))
  world = await startWorld()
})
after(async () => {
  await world.close()
  settings.get().flush()
  await removeOnceClosed(root)
})
beforeEach(() => {
  services = playJava(world)
  world.requests.length = 0
  rmSync(paths.runtimes, { recursive: true, force: true })
  settings.resetAll()
  java.invalidate()
  for (const name of ['PELTO_JAVA_PATH', 'JAVA_HOME']) delete process.env[name]
  process.env.PATH = `${root}:/usr/bin:/bin`
})

/** Writes a program with this text into the test's folder. */
function program(name: string, text: string): string {
  const path = join(root, name)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
  chmodSync(path, 0o755)
  return path
}

const banner = (...lines: string[]) => `#!/bin/sh\ncat >&2 <<'END'\n${lines.join('\n')}\nEND\n`

const SCRIPTS = unixOnly('its Java is a shell script')

it('finds its own files in the folder of a user whose name has letters from another alphabet', {
  skip: process.platform !== 'win32' && 'only Windows has two forms of a path',
}, async () => {
  const strange = join(root, 'Аня Жук', 'java.exe')
  mkdirSync(dirname(strange))
  // Like Java, it only has to find itself.
  copyFileSync(process.execPath, strange)
  const { stdout } = await runProgram(strange, ['-p', 'process.argv0'])
  assert.match(stdout, /^[ -~]+\.exe\s*$/i)
})

describe('a Java executable', { skip: SCRIPTS }, () => {
  it('tells its version, maker and kind', async () => {
    const cases: [string, string, number, string, string][] = [
      [javaScript('1.8.0_292'), '1.8.0_292', 8, 'OpenJDK', '64-bit'],
      [javaScript('17.0.2'), '17.0.2', 17, 'OpenJDK', '64-bit'],
      [banner('java version "21" 2023-09-19 LTS', 'Java(TM) SE'), '21', 21, 'Oracle Java', '32-bit'],
      [
        banner('', 'openjdk version "25-ea"', 'Temurin, aarch64'),
        '25-ea',
        25,
        'Eclipse Temurin',
        'ARM 64-bit',
      ],
      [`${banner('some version "1" of Java')}exit 3`, '1', 1, 'some version "1" of Java', '32-bit'],
    ]
    for (const [text, version, major, vendor, arch] of cases) {
      const path = program('java-told/java', text)
      const found = await java.probe(path)
      assert.deepEqual(
        [found?.version, found?.major, found?.vendor, found?.arch],
        [version, major, vendor, arch],
      )
      assert.equal(found?.bundled, false)
    }
  })

  it('is asked without the options that players set for their other programs', async () => {
    process.env.JAVA_TOOL_OPTIONS = '-Dx=1'
    const path = program('java-plain/java', `#!/bin/sh\necho "version \\"9\${JAVA_TOOL_OPTIONS}\\""`)
    assert.equal((await java.probe(path))?.version, '9')
    delete process.env.JAVA_TOOL_OPTIONS
  })

  it("isn't accepted if it is missing, silent or broken, or prints nonsense or too much", async () => {
    const asked = join(root, 'was-asked')
    const bad = [
      program('bad/calculator', `#!/bin/sh\ntouch '${asked}'\n${banner('version "21"')}`),
      undefined,
      '',
      root,
      join(root, 'missing'),
      program('bad-silent/java', '#!/bin/sh\nexit 1'),
      program('bad-binary/java', '\x7fELF nonsense'),
      program('bad-text/java', '#!/bin/sh\necho hello'),
      program('bad-version/java', '#!/bin/sh\necho "version \\"new\\""'),
      program('bad-zero/java', '#!/bin/sh\necho "version \\"0\\""'),
      program('bad-endless/java', '#!/bin/sh\nyes "a lot of text"'),
    ]
    for (const path of bad) assert.equal(await java.probe(path), null, String(path))
    assert.equal(existsSync(asked), false)
  })

  it('that hangs is ended, even if it ignores signals', async () => {
    const path = program('bad-hangs/java', `#!/bin/sh\ntrap '' TERM\nsleep 30 & wait\nsleep 30`)
    const started = Date.now()
    assert.equal(await java.probe(path), null)
    assert.ok(Date.now() - started < 25_000)
  })
})

describe('the Java of a game version', () => {
  it('is the one in its document, or else depends on its number', () => {
    const cases: [string, number][] = [
      ['26.2', 25],
      ['1.21.11', 21],
      ['1.20.5-pre1', 21],
      ['1.20.4', 17],
      ['1.17', 17],
      ['1.16.5', 8],
      ['24w14a', 8],
      ['', 8],
      ['../../secret', 8],
    ]
    for (const [version, major] of cases) assert.equal(java.requiredMajorFor(version), major, version)

    const document = { id: '1.17', javaVersion: { component: 'java-runtime-alpha', majorVersion: 16 } }
    const file = join(paths.instanceVersions('any'), '1.17', '1.17.json')
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, JSON.stringify(document))
    assert.equal(java.requiredMajorFor('1.17'), 16)
    mkdirSync(join(paths.meta, 'versions'), { recursive: true })
    writeFileSync(
      join(paths.meta, 'versions', '1.17.json'),
      '{"id":"1.17","javaVersion":{"majorVersion":-1}}',
    )
    assert.equal(java.requiredMajorFor('1.17'), 16)
  })

  it('compares versions by their numbers', () => {
    const cases: [string, string, number][] = [
      ['1.20', '1.20.0', 0],
      ['1.20.5-pre1', '1.20.5', 0],
      ['1.8.9', '1.17', -1],
      ['1.10', '1.9', 1],
    ]
    for (const [one, other, result] of cases) assert.equal(java.compareVersions(one, other), result)
  })
})

describe('the choice of a Java', { skip: SCRIPTS }, () => {
  it("prefers the launcher's own runtime, then the exact version, then the next newer one", async () => {
    // Versions that no real Java on this computer has.
    process.env.PELTO_JAVA_PATH = program('java-99/bin/java', javaScript('99.0.1'))
    process.env.JAVA_HOME = dirname(dirname(program('java-97/bin/java', javaScript('97.0.1'))))
    const inPath = program('java-95/java', javaScript('95.0.1'))
    process.env.PATH = `${dirname(inPath)}:${process.env.PATH}`
    const majorFor = async (requiredMajor: number, preferredPath = '') => {
      const { java: found, ...rest } = await java.resolveRuntime({ requiredMajor, preferredPath })
      return [found?.major, rest.preferredTooOld, rest.missing]
    }
    assert.deepEqual(await majorFor(97), [97, false, undefined])
    assert.deepEqual(await majorFor(96), [97, false, undefined])
    assert.deepEqual(await majorFor(100), [undefined, false, true])
    assert.deepEqual(await majorFor(94, process.env.PELTO_JAVA_PATH), [99, undefined, undefined])
    assert.deepEqual(await majorFor(96, inPath), [97, true, undefined])
    assert.deepEqual(await majorFor(96, join(root, 'missing')), [97, false, undefined])

    // Whichever Java plays instead, the player learns why.
    const heard: string[] = []
    const stop = java.onReplaced(({ reason }) => heard.push(reason))
    for (const preferredPath of [process.env.PELTO_JAVA_PATH, inPath, join(root, 'missing')]) {
      await java.ensureFor('', { requiredMajor: 96, preferredPath })
    }
    stop()
    assert.equal(heard.length, 2)
    assert.match(heard[0] ?? '', /Java 95, is too old .* Using Java 97/)
    assert.match(heard[1] ?? '', /isn’t there any more\. Using Java 97/)

    const found = await java.detect()
    assert.equal(await java.detect(), found)
    assert.notEqual(await java.detect(true), found)
    assert.deepEqual(found.map(({ major }) => major).slice(0, 3), [99, 97, 95])
    const outdated = java.detect(true)
    java.invalidate()
    await outdated
    assert.notEqual(await java.detect(), await outdated, 'one was installed meanwhile')
  })

  it("never falls on a 32-bit one, as many computers have, because that can't load the game's libraries", async () => {
    process.env.PELTO_JAVA_PATH = program('java-99/bin/java', javaScript('99.0.1'))
    const preferredPath = program('java-98/bin/java', javaScript('98.0.1', 'exit 1', 'x86'))
    process.env.JAVA_HOME = dirname(dirname(preferredPath))
    for (const wish of [{}, { preferredPath }]) {
      const { java: found } = await java.resolveRuntime({ requiredMajor: 98, ...wish })
      assert.equal(found?.major, 99)
    }
  })
})

describe('a Java runtime from the game maker', { skip: SCRIPTS }, () => {
  const folder = () => java.runtimeFolder('java-runtime-epsilon')

  it('is installed once, and then preferred to all others', async () => {
    services = playJava(world, {
      files: { 'lib/more.zip': jar({ 'more/inside.txt': 'unpacked', '../../outside.txt': 'no' }) },
    })
    const { pid } = spawnSync('true')
    program(`data/temp/java-${pid}-left-by-a-launcher-that-ended.part`, 'half')
    const others = program(`data/temp/java-${process.ppid}-still-under-way.part`, 'half')
    const progress: RuntimeInstallProgress[] = []
    const { path, component, root: place } = await java.installRuntime(25, record => progress.push(record))
    assert.deepEqual(
      [component, place, path],
      ['java-runtime-epsilon', folder(), join(folder(), 'bin', 'java')],
    )
    assert.deepEqual(progress[0], { phase: 'start', total: 2, completed: 0 })
    // Either file may be the last.
    const { file, ...last } = { file: '', ...progress.at(-1) }
    assert.ok(['bin/java', 'lib/more.zip'].includes(file), file)
    assert.deepEqual(last, { phase: 'java', completed: 2, total: 2, percent: 100 })
    assert.equal(readFileSync(join(folder(), 'more', 'inside.txt'), 'utf8'), 'unpacked')
    assert.deepEqual(readdirSync(paths.temp), [basename(others)])

    const [first] = await java.detect()
    assert.deepEqual([first?.path, first?.major, first?.bundled], [path, 25, true])
    process.env.PELTO_JAVA_PATH = program('java-25/bin/java', javaScript('25.0.99'))
    for (const preferBundledRuntime of [true, false]) {
      settings.patch({ java: { preferBundledRuntime } })
      java.invalidate()
      const choice = await java.resolveRuntime({ requiredMajor: 25 })
      assert.equal(choice.java?.bundled, preferBundledRuntime)
    }
    world.requests.length = 0
    assert.equal((await java.installRuntime(25, () => assert.fail('nothing is left to do'))).path, path)
    assert.equal(world.requests.length, 0)
  })

  it('is what a launch gets when nothing else fits', async () => {
    services.publish('java-runtime-omega', '98.0.1', {
      'bin/java': services.file('bin/java', javaScript('98.0.1'), true),
    })
    const need = { requiredMajor: 98, component: 'java-runtime-omega' }
    const first = await java.ensureFor('99.1', need)
    assert.deepEqual([first.java?.major, first.downloaded, first.component], [98, true, 'java-runtime-omega'])
    const second = await java.ensureFor('99.1', need)
    assert.deepEqual([second.java?.path, second.downloaded], [first.java?.path, undefined])
  })

  it('isn’t downloaded over a metered connection, if the player wants that', {
    skip: process.platform !== 'linux' && 'plays the part of a Linux program',
  }, async t => {
    const system = program('busctl', '#!/bin/sh\necho u 1\n')
    t.after(() => rmSync(system))
    settings.patch({ downloads: { pauseOnMetered: true } })
    const told: unknown[] = []
    const stop = jobs.on(({ jobId, label }) => {
      told.push(label)
      jobs.cancelJob(String(jobId))
    })
    await assert.rejects(java.ensureFor('99.1', { requiredMajor: 98 }), { code: 'E_CANCELLED' })
    stop()
    assert.match(String(told[0]), /Waiting for a connection/)
  })

  it('is also what versions for Java 8 get where only a newer one is, as long as it can be had', async () => {
    process.env.PELTO_JAVA_PATH = program('java-17/bin/java', javaScript('17.0.1'))
    const majorFor = async (need = {}) => (await java.ensureFor('1.5.2', need)).java?.major
    const isStopgap = async () => (await java.resolveRuntime({ versionId: '1.5.2' })).isStopgap
    assert.equal(await majorFor({ preferredPath: process.env.PELTO_JAVA_PATH }), 17)
    assert.equal(await isStopgap(), true)
    world.route(RUNTIMES_URL, { status: 404 })
    assert.equal(await majorFor(), 17)
    services = playJava(world)
    services.publish('jre-legacy', '8.0.1', {
      'bin/java': services.file('bin/java', javaScript('1.8.0_51'), true),
    })
    const giveUp = jobs.on(({ jobId }) => jobs.cancelJob(String(jobId)))
    await assert.rejects(majorFor(), { code: 'E_CANCELLED' })
    giveUp()
    assert.equal(await majorFor(), 8)
    assert.equal(await isStopgap(), undefined)
  })

  it("that is incomplete doesn't count as a Java, and the next attempt completes it", async () => {
    const { 'lib/modules': modules = '', 'bin/java': program = '' } =
      services.addresses('java-runtime-epsilon').files
    world.route(modules, { body: 'all the' })
    await assert.rejects(java.installRuntime(25), /Java 25 can’t be installed.*lib\/modules/)
    assert.equal(existsSync(join(folder(), 'bin', 'java')), true)
    assert.equal(
      (await java.detect()).some(({ bundled }) => bundled),
      false,
    )

    world.route(modules, { body: 'all the modules' })
    await java.installRuntime(25)
    assert.equal(world.count(program), 1)
    assert.equal(readFileSync(join(folder(), 'lib', 'modules'), 'utf8'), 'all the modules')
  })

  it('is repaired when one of its files is gone or empty, though its Java still answers', async () => {
    const { path } = await java.installRuntime(25)
    settings.patch({ java: { javaPath: path } })
    for (const spoil of [rmSync, (file: string) => writeFileSync(file, '')]) {
      spoil(join(folder(), 'lib', 'modules'))
      assert.equal((await java.probe(path))?.major, 25)
      assert.equal(
        (await java.detect(true)).some(({ bundled }) => bundled),
        false,
      )
      const resolution = await java.resolveRuntime({ requiredMajor: 25, preferredPath: path })
      assert.notEqual(resolution.java?.path, path)
      await java.installRuntime(25)
      assert.equal(readFileSync(join(folder(), 'lib', 'modules'), 'utf8'), 'all the modules')
    }
  })

  it('is repaired when its Java no longer answers', async () => {
    const { path } = await java.installRuntime(25)
    writeFileSync(path, 'damaged')
    await java.installRuntime(25)
    assert.equal((await java.probe(path))?.major, 25)
  })

  it('never writes outside its folder', async () => {
    services.publish('java-runtime-epsilon', '25', {
      '../../../escaped': services.file('escaped', 'x', true),
      '/tmp/../escaped': services.file('escaped', 'x', true),
      'bin/java': services.file('bin/java', javaScript('25'), true),
    })
    await java.installRuntime(25)
    assert.equal(existsSync(join(folder(), '../../../escaped')), false)
    assert.deepEqual(readdirSync(folder()).sort(), ['bin', 'installed.json'])

    const { root: place } = await java.installRuntime(25, undefined, { component: '../../../elsewhere' })
    assert.equal(place, folder())
    // The game maker doesn't have every runtime for every system.
    const other = await java.installRuntime(25, undefined, { component: 'java-runtime-zeta' })
    assert.equal((await java.probe(other.path))?.major, 25)
  })

  it('is refused with a clear message if something is wrong with it', async () => {
    const { list, files } = services.addresses('java-runtime-epsilon')
    const cases: [string, () => void, RegExp][] = [
      ['a false file', () => world.route(files['bin/java'] ?? '', { body: 'other' }), /bin\/java/],
      ['a false list of files', () => world.route(list, { body: { files: {} } }), /is damaged/],
      [
        'another version',
        () =>
          services.publish('java-runtime-epsilon', '17', {
            'bin/java': services.file('bin/java', javaScript('17'), true),
          }),
        /only Java 17/,
      ],
      ['no program', () => services.publish('java-runtime-epsilon', '25', {}), /has no Java/],
      [
        'nothing on offer',
        () => world.route(RUNTIMES_URL, { body: { linux: {} } }),
        /offers no "java-runtime-epsilon"/,
      ],
      ['a list that is none', () => world.route(RUNTIMES_URL, { status: 404 }), /list of runtimes/],
    ]
    for (const [name, spoil, message] of cases) {
      rmSync(paths.runtimes, { recursive: true, force: true })
      spoil()
      await assert.rejects(java.installRuntime(25), message, name)
      assert.equal(
        (await java.detect(true)).some(({ bundled }) => bundled),
        false,
        name,
      )
    }
  })

  it('is chosen by the version that is needed', () => {
    const components = [8, 9, 16, 17, 18, 19, 21, 25].map(java.componentForMajor)
    assert.deepEqual(
      components.map(name => name.split('-').at(-1)),
      ['legacy', 'alpha', 'alpha', 'gamma', 'gamma', 'delta', 'delta', 'epsilon'],
    )
  })
})
