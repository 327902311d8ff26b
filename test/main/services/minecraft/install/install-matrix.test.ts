/*
 * Installs a range of game versions, alone and with Fabric, on the system that runs the tests, and
 * then plans the same install for four kinds of machine. The table of cases holds the expected
 * library versions and name endings, and a loop makes two tests of each row. Only the plans are
 * built for the other systems, as onMachine lets the code believe that it runs there. The last
 * test follows from the same table: where no natives for Apple silicon exist, the game needs a
 * Java for Intel processors.
 */
import assert from 'node:assert/strict'
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import * as instances from '#app/main/services/instances.js'
import * as java from '#app/main/services/java/index.js'
import { effectiveVersion, installFabric } from '#app/main/services/minecraft/install/fabric.js'
import { install } from '#app/main/services/minecraft/install/installer.js'
import { buildPlan } from '#app/main/services/minecraft/install/plan.js'
import { verify } from '#app/main/services/minecraft/install/verifier.js'
import * as launch from '#app/main/services/minecraft/launch/launch.js'
import { paths } from '#app/main/services/paths.js'
import * as settings from '#app/main/services/settings.js'
import { unixOnly } from '../../../../unix-only.js'
import type { GameVersion } from '../../../../world/game-files.js'
import { javaScript, playJava } from '../../../../world/java-services.js'
import { startGameWorld } from '../game-world.js'
import { onMachine } from '../machine.js'

const { restart, world } = await startGameWorld()

/**
 * Which version of the graphics library is needed on macOS and elsewhere, and how its natives for each system
 * end.
 */
interface Expected {
  mac: string
  others: string
  natives: [linux: string, windows: string, mac: string, appleSilicon: string]
}

/**
 * For the versions that have separate natives for Apple silicon.
 */
const EACH: Expected['natives'] = ['linux', 'windows', 'macos', 'macos-arm64']
/**
 * Where the last two endings are equal, as in 1.8.9 and 1.16.5, a Mac with Apple silicon gets the
 * same natives as one with an Intel processor.
 */
const CASES: [GameVersion, Expected][] = [
  [
    '1.8.9',
    {
      mac: '2.9.2-nightly-20140822',
      others: '2.9.4-nightly-20150209',
      natives: ['linux', 'windows', 'osx', 'osx'],
    },
  ],
  ['1.16.5', { mac: '3.2.1', others: '3.2.2', natives: ['linux', 'windows', 'macos', 'macos'] }],
  ['1.20.4', { mac: '3.3.2', others: '3.3.2', natives: EACH }],
  ['1.21.11', { mac: '3.3.3', others: '3.3.3', natives: EACH }],
  ['26.2', { mac: '3.4.1', others: '3.4.1', natives: EACH }],
]
/**
 * The order must be that of the natives in Expected, because the position in this list picks the
 * ending.
 */
const MACHINES = [
  ['linux', 'x64'],
  ['win32', 'x64'],
  ['darwin', 'x64'],
  ['darwin', 'arm64'],
] as const

for (const [version, { mac, others, natives }] of CASES) {
  for (const loader of ['alone', 'with Fabric']) {
    test(`${version} ${loader} is installed completely here, and planned correctly for every system`, async () => {
      const { id } = restart({ versions: [version] })
      instances.update(id, { version })
      if (loader === 'with Fabric') await installFabric(id)
      // With Fabric this is the profile, otherwise the plain version, so all steps below work for
      // both.
      const target = effectiveVersion(instances.get(id) ?? assert.fail()) ?? ''

      const result = await install(id, target)
      assert.ok(!result.cancelled)
      assert.deepEqual([result.failed, result.optionalFailed], [[], 0])
      const { healthy, missing } = await verify(id, target)
      assert.deepEqual([healthy, missing.count], [true, 0])
      const unpacked = readdirSync(paths.instanceNatives(id), { recursive: true, encoding: 'utf8' })
      // Real unpacking happens only for the system at hand, so its ending is looked up here. At
      // least two such files must be there.
      const endings: Partial<Record<NodeJS.Platform, string>> = {
        linux: '.so',
        darwin: '.dylib',
        win32: '.dll',
      }
      assert.ok(unpacked.filter(name => name.endsWith(endings[process.platform] ?? '')).length >= 2)

      for (const [index, [platform, arch]] of MACHINES.entries()) {
        const plan = await onMachine(platform, arch, () => buildPlan(id, target))
        const graphics = platform === 'darwin' ? mac : others
        const jars = plan.libraries.map(({ dest }) => basename(dest)).filter(name => name.startsWith('lwjgl'))
        assert.ok(jars.length > 0)
        // Comparing the misfits with an empty list, rather than testing for a yes or no, makes a
        // failure show the wrong names.
        assert.deepEqual(
          jars.filter(name => !name.endsWith(`-${graphics}.jar`)),
          [],
        )
        const chosen = plan.nativeLibraries
          .map(({ dest }) => basename(dest))
          .filter(name => name.startsWith('lwjgl'))
        // For 1.16.5 on darwin and arm64, for example, each name must end with
        // “-3.2.1-natives-macos.jar”.
        assert.deepEqual(
          chosen.filter(name => !name.endsWith(`-${graphics}-natives-${natives[index]}.jar`)),
          [],
        )
        // 1.8.9 has all its natives in one jar; the later versions have one each for lwjgl, GLFW
        // and OpenAL.
        assert.equal(chosen.length, version === '1.8.9' ? 1 : 3)
        // Fabric's loader must be in the plan on each machine, and must not slip into a plan
        // without it.
        assert.equal(
          plan.libraries.some(({ name }) => name.startsWith('net.fabricmc:fabric-loader:')),
          loader === 'with Fabric',
        )
      }
    })
  }
}

test('on Apple silicon a version gets a Java for the processor of its native libraries', {
  skip: unixOnly('its Java is a shell script'),
}, async () => {
  const { id, game } = restart({ versions: ['1.21.11', '1.16.5'] })
  // Like the versions from 1.17.1 to 1.18.2.
  game.publish('1.16.5', { javaVersion: { component: 'java-runtime-gamma', majorVersion: 17 } })
  playJava(world)
  const other = join(paths.temp, 'java')
  mkdirSync(paths.temp, { recursive: true })
  writeFileSync(other, javaScript('21.0.7'), { mode: 0o755 })
  settings.patch({ java: { javaPath: other } })
  await onMachine('darwin', 'arm64', async () => {
    // 1.16.5 has no ARM natives, and a process can't load libraries for another processor, so it
    // needs the Intel Java even on this machine. 1.21.11 has them and gets the ARM one.
    for (const [version, arch] of [
      ['1.16.5', '64-bit'],
      ['1.21.11', 'ARM 64-bit'],
    ]) {
      // Each round has to choose anew, without what the round before has found out about Java.
      java.invalidate()
      const { java: choice } = await launch.prepare({ instanceId: id, version, demo: true })
      assert.equal(choice.java?.arch, arch, version)
    }
  })
})
