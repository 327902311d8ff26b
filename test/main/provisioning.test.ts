/*
 * Checks the parser of the Java switch on its own, then starts the launcher with that switch
 * against a local server that plays the Java downloads. The result of a run is read from its exit
 * code, its output and the provisioned.json in its data folder. The launcher tests share one
 * server but use separate data folders, so nothing installed by one is present for the next.
 * Replaced routes stay on the server, so a later test must not need a file that an earlier one has
 * spoiled.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readdirSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, describe, it } from 'node:test'
import { parse } from '#app/main/provisioning.js'
import { Launcher, runLauncher } from '../launcher.js'
import { remove } from '../remove.js'
import { until } from '../until.js'
import { startWorld, type World } from '../world/file-server.js'
import { type JavaServices, playJava } from '../world/java-services.js'

describe('the command line that installs Java', () => {
  let folder: string
  let world: World
  let services: JavaServices

  before(async () => {
    folder = mkdtempSync(join(tmpdir(), 'pelto-provisioning-'))
    world = await startWorld()
    services = playJava(world)
  })
  after(async () => {
    await world.close()
    remove(folder)
  })

  // Leaves out `at`, so that the other fields can be compared as a whole.
  const outcome = (dataDir: string) => {
    const { at, ...rest } = JSON.parse(readFileSync(join(dataDir, 'runtimes', 'provisioned.json'), 'utf8'))
    return rest
  }

  it('names the versions, or none for a normal start', () => {
    // Null and an empty list differ: null is a normal start, an empty list is a request that names
    // nothing usable. 8,21,17 comes back as 21, 17, 8, and 17,17.0 as a single 17.
    const cases: [string[], number[] | null][] = [
      [[], null],
      [['--other', '21'], null],
      [['--install-java'], [21]],
      [['--install-java', '--other'], [21]],
      [['--install-java', '17,x'], [21]],
      [['--install-java='], null],
      [['--install-java=8,21,17'], [21, 17, 8]],
      [['--install-java', '17,17.0'], [17]],
      [
        ['--install-java=8', '--install-java', '21'],
        [21, 8],
      ],
      [['--install-java=99,1.8,7'], []],
      [['--install-javascript'], []],
    ]
    for (const [args, majors] of cases) assert.deepEqual(parse(args), majors, args.join(' '))
  })

  it('installs what is missing, without a window, and ends', async () => {
    const dataDir = join(folder, 'good')
    const first = await runLauncher({ dataDir, args: ['--install-java=21,20'] })
    assert.equal(first.code, 0, first.output)
    assert.match(first.output, /Java 21 is installed -> .*java\nJava 20 was there already/)
    assert.deepEqual(outcome(dataDir), { requested: [21, 20], installed: [21], present: [20], failed: [] })
    // No other part of the launcher was started.
    assert.equal(existsSync(join(dataDir, 'state.json')), false)
  })

  it('reports what failed, continues with the rest and exits with code 1', async () => {
    const dataDir = join(folder, 'bad')
    world.route(services.addresses('java-runtime-delta').files['bin/java'] ?? '', { body: 'not the one' })
    const end = await runLauncher({ dataDir, args: ['--install-java', '21,17'] })
    assert.equal(end.code, 1, end.output)
    assert.match(end.output, /Java 21 failed: .*bin\/java/)
    const { installed, failed } = outcome(dataDir)
    assert.deepEqual([installed, failed.length, failed[0].major], [[17], 1, 21])
  })

  it('can be killed in the middle and finishes the next time', async () => {
    const dataDir = join(folder, 'killed')
    const { 'bin/java': program = '', 'lib/modules': modules = '' } =
      services.addresses('java-runtime-gamma').files
    // The count covers the whole life of the server, so the downloads of earlier tests have to be
    // subtracted.
    const before = world.count(program)
    // The stalled answer keeps the installation unfinished until the process is killed.
    world.route(modules, { body: 'all the modules', breaks: { after: 3, how: 'stall' } })
    const launcher = new Launcher({ dataDir, args: ['--install-java=17'] })
    const asked = world.count(modules)
    const hasProgram = () =>
      readdirSync(dataDir, { recursive: true }).some(name => String(name).endsWith(join('bin', 'java')))
    // The folder is checked first because readdirSync throws if it doesn't exist yet.
    await until(() => world.count(modules) > asked && existsSync(dataDir) && hasProgram())
    await launcher.kill()

    world.route(modules, { body: 'all the modules' })
    const end = await runLauncher({ dataDir, args: ['--install-java=17'] })
    assert.equal(end.code, 0, end.output)
    // One request over both runs: the second run reused the program that the killed one had left.
    assert.equal(world.count(program), before + 1)
    assert.deepEqual(outcome(dataDir).installed, [17])
  })
})
