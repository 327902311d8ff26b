import assert from 'node:assert/strict'
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { after, afterEach, before, beforeEach, describe, it } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { gzipSync } from 'node:zlib'
import { NO_CRASH } from '#app/main/services/crash-analyzer/explanations.js'
import * as instances from '#app/main/services/instances.js'
import type * as notes from '#app/main/services/logs/crash-notes.js'
import * as logs from '#app/main/services/logs/index.js'
import { setupOf } from '#app/main/services/logs/setup.js'
import { paths } from '#app/main/services/paths.js'
import * as settings from '#app/main/services/settings.js'
import type { LogEvent } from '#app/shared/records/logs.js'
import { removeOnceClosed } from '../../remove.js'
import { until } from '../../until.js'
import { workTime } from '../../work-time.js'
import { MODS, mod } from './crash-analyzer/game-logs.js'

describe('the game logs', () => {
  let root: string
  let id: string
  let game: string
  let latest: string
  let events: LogEvent[]
  let unsubscribe: () => void

  before(() => {
    root = mkdtempSync(join(tmpdir(), 'pelto-logs-'))
    settings.init(join(root, 'data'))
    instances.init()
    logs.init()
  })
  after(async () => {
    settings.get().flush()
    instances.flush()
    await removeOnceClosed(root)
  })
  beforeEach(() => {
    id = instances.create({ name: 'Logs', version: '1.20.1' }).id
    game = instances.gamePath(id)
    latest = join(game, 'logs', 'latest.log')
    mkdirSync(join(game, 'logs', 'launcher'), { recursive: true })
    mkdirSync(join(game, 'crash-reports'))
    instances.protectRunning(() => false)
    logs.clear()
    events = []
    unsubscribe = logs.on(event => events.push(event))
  })
  afterEach(() => {
    unsubscribe()
    logs.shutdown()
  })

  const texts = () => logs.recent(99_999).map(({ text }) => text)
  const write = (folder: string, name: string, text: string | Buffer, age = 0) => {
    const path = join(game, folder, name)
    writeFileSync(path, text)
    utimesSync(path, Date.now() / 1000 - age, Date.now() / 1000 - age)
    return path
  }

  it('keep each line of the output with its level, and notify the listeners', () => {
    const unheard = logs.on(() => {
      throw new Error('A listener that fails')
    })
    logs.pushLines('[main/WARN]: a\r\n\nException in thread "x"\nSTACKTRACE\n')
    logs.pushGameLine('ERRORS\r and WARNINGS', 'launcher')
    logs.pushLines('')
    unheard()
    const kept = logs.recent().map(({ seq, level, text, source }) => [seq, level, text, source])
    assert.deepEqual(kept, [
      [1, 'warn', '[main/WARN]: a', 'game'],
      [2, 'info', '', 'game'],
      [3, 'error', 'Exception in thread "x"', 'game'],
      [4, 'debug', 'STACKTRACE', 'game'],
      [5, 'info', 'ERRORS and WARNINGS', 'launcher'],
    ])
    assert.deepEqual(
      events.map(event => (event.type === 'line' ? event.lines.length : event.type)),
      [4, 1],
    )
    logs.clear()
    assert.deepEqual(events.at(-1), { type: 'cleared' })
    assert.equal(logs.pushGameLine(null).seq, 1)
  })

  it('show no token, not even half of one where a long line is cut', () => {
    const token = 'eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxMjM0NTY3ODkwIn0.c2lnbmF0dXJlIG9mIHRoaXM'
    logs.pushLines(`got ${token}\n${'x '.repeat(1995)}${token}`)
    assert.doesNotMatch(texts().join('\n'), /eyJ/)
  })

  it('never keep more lines than the setting allows', () => {
    settings.patch({ advanced: { gameLogBuffer: 1000 } })
    logs.clear()
    for (let i = 0; i < 50; i += 1) logs.pushLines('x\n'.repeat(999))
    logs.pushGameLine('y'.repeat(4001))
    logs.pushGameLine('z'.repeat(4000))
    const kept = logs.recent(5000)
    assert.equal(kept.length, 1000)
    assert.match(kept.at(-2)?.text ?? '', /^y{4000}\D+$/)
    assert.equal(kept.at(-1)?.text, 'z'.repeat(4000))
    assert.equal(logs.recent(0).length, 1)
    settings.patch({ advanced: { gameLogBuffer: 4000 } })
    logs.clear()
  })

  it('show files of the instance only, the newest first', async () => {
    const old = write('crash-reports', 'crash-1.txt', 'Session ID is secret', 500)
    write('logs', '2026-12-30-1.log.gz', gzipSync('packed 1\npacked 2\n'), 300)
    write('logs', 'notes.txt', 'no log')
    write('', 'hs_err_pid77.log', '# A fatal error has been detected\n# The rest', 900)
    write('', 'options.txt', 'no log either')
    write('logs', 'latest.log', 'one\r\ntwo\n(Session ID is token:abc:def)\n', 100)
    write('logs/launcher', 'run-1.log', 'output', 50)
    const files = await logs.listFiles(id)
    assert.deepEqual(
      files.map(({ name, kind, crash }) => [name, kind, crash]),
      [
        ['run-1.log', 'launcher', false],
        ['latest.log', 'game', false],
        ['2026-12-30-1.log.gz', 'game', false],
        ['crash-1.txt', 'crash', true],
        ['hs_err_pid77.log', 'crash', true],
      ],
    )
    const secret = join(root, 'secret.log')
    writeFileSync(secret, 'secret')
    const outside = [
      secret,
      join(game, 'options.txt'),
      join(game, 'logs', '..', '..', '..', '..', '..', 'secret.log'),
      join(game, 'logs'),
      'latest.log',
      '',
    ]
    for (const path of outside) {
      assert.equal(logs.resolveLogPath(id, path), null, path)
      const { file, lines } = await logs.read(id, path)
      assert.deepEqual([file?.path, lines], [old, ['Session ID is [hidden]']])
    }
    assert.deepEqual((await logs.read(id, latest)).lines, ['one', 'two', '(Session ID is [hidden])'])
    assert.deepEqual((await logs.read(id, files[2]?.path, 1)).lines, ['packed 2'])
    assert.deepEqual((await logs.read(id, files[4]?.path, 1)).lines, ['# A fatal error has been detected'])
    await assert.rejects(logs.read(id, join(game, 'logs', 'gone.log')), /gone\.log doesn’t exist/)
  })

  it('of an instance that has never run are the live log', async () => {
    logs.pushLines('a\nb\n')
    assert.deepEqual(await logs.read(id, undefined, 1), { file: null, lines: ['b'], live: true, files: [] })
    // That isn't what the game said.
    logs.pushGameLine('Exception in thread "main" java.lang.OutOfMemoryError', 'launcher')
    const { source, file, signature, meta } = await logs.analyse(id)
    assert.deepEqual([source, file, signature], ['Live log', undefined, null])
    assert.deepEqual(
      [meta.instanceName, meta.version, meta.loader, meta.modCount],
      ['Logs', '1.20.1', 'None', 0],
    )
  })

  it('are shown as far as they go if the computer was switched off while one was packed', async () => {
    const packed = gzipSync('first\nsecond\n'.repeat(2000))
    const cut = write('logs', 'cut.log.gz', packed.subarray(0, -12))
    assert.ok((await logs.read(id, cut, 100)).lines.includes('second'))
    assert.equal((await logs.analyse(id)).file, cut)
    const damaged = write('logs', 'damaged.log.gz', Buffer.from('not packed at all'))
    await assert.rejects(logs.read(id, damaged, 100), /damaged/)
  })

  it('of tens of megabytes are read and analysed without blocking anything', async () => {
    const path = write(
      'logs',
      'latest.log',
      `${'[09:00:00] [main/INFO]: an ordinary line\n'.repeat(1_200_000)}end\n`,
    )
    const packed = write('logs', 'old.log.gz', gzipSync(readFileSync(path)))
    let longest = 0
    let last = workTime()
    const pulse = setInterval(() => {
      longest = Math.max(longest, workTime() - last)
      last = workTime()
    }, 5)
    for (const file of [path, packed]) {
      assert.deepEqual((await logs.read(id, file, 2)).lines, [
        '[09:00:00] [main/INFO]: an ordinary line',
        'end',
      ])
      assert.equal((await logs.analyse(id, file)).stats?.lines, 4000)
    }
    clearInterval(pulse)
    assert.ok(longest < 500, `${longest} ms`)
  })

  it('are followed while they grow, are emptied and start again', async () => {
    writeFileSync(latest, '[08:00:00] before\n')
    const { file: other } = logs.startTail('another')
    assert.deepEqual(logs.startTail(id), { tailing: true, file: latest })
    mkdirSync(dirname(other), { recursive: true })
    writeFileSync(other, 'from another game\n')
    const expect = async (...lines: string[]) => {
      await until(() => texts().length >= lines.length)
      assert.deepEqual(texts(), lines)
    }
    appendFileSync(latest, Buffer.from('one\nhalf é').subarray(0, -1))
    await expect('one')
    appendFileSync(latest, Buffer.concat([Buffer.from('é').subarray(1), Buffer.from('\n')]))
    await expect('one', 'half é')

    // The game starts again. Its log is already longer than everything that was read before.
    renameSync(latest, join(game, 'logs', 'old.log'))
    writeFileSync(latest, `[09:00:00] [main/INFO]: the game starts anew\n${'x'.repeat(100)}\n`)
    await expect('one', 'half é', '[09:00:00] [main/INFO]: the game starts anew', 'x'.repeat(100))

    // Somebody has removed a token from the log.
    writeFileSync(latest, '[09:00:00] [main/INFO]: the game starts anew\nx\n')
    await wait(600)
    appendFileSync(latest, 'on\n')
    await expect('one', 'half é', '[09:00:00] [main/INFO]: the game starts anew', 'x'.repeat(100), 'on')

    assert.deepEqual(logs.clear(id, join(game, 'logs', 'old.log')), { cleared: true })
    assert.notEqual(readFileSync(latest, 'utf8'), '')
    logs.clear(id, latest)
    assert.equal(readFileSync(latest, 'utf8'), '')
    writeFileSync(latest, 'after\n')
    await expect('after')

    appendFileSync(latest, `${'flood\n'.repeat(500_000)}last\n`)
    await until(() => texts().at(-1) === 'last')
    assert.deepEqual([...new Set(texts())].sort(), ['flood', 'last'])
  })

  it("don't repeat lines that have arrived directly from the running game", async () => {
    // The game of another instance in the same folder.
    const other = instances.create({ name: 'Other' })
    instances.update(other.id, { gameDirOverride: game })
    logs.setPipedGame(other.id)
    logs.startTail(id)
    logs.pushLines('told\n')
    writeFileSync(latest, 'told\n')
    await wait(600)
    appendFileSync(latest, 'last words\n')
    logs.setPipedGame()
    await wait(600)
    appendFileSync(latest, 'from a game started elsewhere\n')
    await wait(600)
    assert.deepEqual(texts(), ['told', 'from a game started elsewhere'])
  })

  it('belong to the instance whose game has written them, even if others play in the same folder', async () => {
    const other = instances.create({ name: 'Other' })
    instances.update(other.id, { gameDirOverride: game })
    write('logs', 'latest.log', 'from before the launcher knew whose\n', 500)
    instances.recordLaunch(id)
    logs.setPipedGame(id)
    logs.pushLines('Exception in thread "main" java.lang.Error\n')
    logs.setPipedGame()
    const report = write('crash-reports', 'crash-1.txt', '---- Minecraft Crash Report ----\n')
    const names = async (instanceId: string) =>
      (await logs.listFiles(instanceId)).filter(({ path }) => path.startsWith(game)).map(({ name }) => name)
    assert.deepEqual(await names(id), ['crash-1.txt', 'latest.log'])
    assert.deepEqual(await names(other.id), [])
    assert.equal((await logs.analyse(id)).file, report)
    assert.equal((await logs.analyse(other.id)).empty, true)

    // The next game first packs the log of the one before.
    logs.setPipedGame(other.id)
    logs.setPipedGame()
    const packed = '2026-12-30-1.log.gz'
    write('logs', packed, gzipSync('packed\n'), -1)
    assert.deepEqual([(await names(id))[0], await names(other.id)], [packed, []])
    instances.recordLaunch(other.id)
    write('logs', 'latest.log', 'from the other one\n', -1)
    assert.deepEqual(await names(other.id), ['latest.log'])
  })

  it('lead to no mod that a search has cleared, unless the crash names it', async t => {
    // The one that changed last comes first.
    const [lamp, hat] = ['lamp', 'hat'].map((name, age) => mod(name, name, { modified: 9 - age }))
    logs.findSuspectsIn(async () => [lamp, hat].filter(mod => mod !== undefined))
    const file = write('logs/launcher', 'run-1.log', 'Exception in thread "main" java.lang.Error: Oh')
    const suspects = async () => (await logs.analyse(id, file)).suspects.map(({ modId }) => modId)
    assert.deepEqual(await suspects(), ['lamp', 'hat'])
    const candidates = [{ file: lamp?.fileName ?? '', label: 'Lamp' }]
    logs.noteSearch({ instanceId: id, outcome: 'not-mods', candidates })
    assert.deepEqual(await suspects(), ['hat'])
    const noted = paths.files.crashNotes
    await until(() => existsSync(noted) && readFileSync(noted, 'utf8').includes('lamp'))
    const next: typeof notes = await import(
      `${import.meta.resolve('#app/main/services/logs/crash-notes.js')}?next`
    )
    assert(next.isInnocent(id, lamp?.fileName ?? '', Date.now()), 'the next launcher knows it, too')
    logs.noteGoodEnd(id)
    assert.deepEqual(await suspects(), ['hat'], 'for the crash that was searched for')
    const later = new Date(Date.now() + 60_000)
    utimesSync(file, later, later)
    const clock = t.mock.method(Date, 'now', () => later.getTime() + 60_000)
    logs.noteGoodEnd(id)
    clock.mock.restore()
    assert.deepEqual(await suspects(), ['lamp', 'hat'])
    logs.noteSearch({ instanceId: id, outcome: 'culprit', candidates })
    assert.deepEqual(await suspects(), ['lamp', 'hat'], 'one of them is to blame')
    logs.noteSearch({ instanceId: id, outcome: 'not-mods', candidates })
    writeFileSync(file, `Exception in thread "main" java.lang.Error: provided by 'lamp'`)
    assert.deepEqual(await suspects(), ['lamp'])
  })

  it('of a new instance have nothing to do with a removed one of the same name', async () => {
    const lamp = mod('lamp', 'Lamp')
    logs.findSuspectsIn(async () => [lamp])
    const suspects = async (id: string) => {
      mkdirSync(dirname(logs.currentLog(id)), { recursive: true })
      writeFileSync(logs.currentLog(id), 'Exception in thread "main" java.lang.Error: Oh')
      return (await logs.analyse(id)).suspects.length
    }
    const first = instances.create({ name: 'Twice' })
    const candidates = [{ file: lamp.fileName, label: 'Lamp' }]
    logs.noteSearch({ instanceId: first.id, outcome: 'not-mods', candidates })
    assert.equal(await suspects(first.id), 0)
    await instances.remove(first.id, true)
    const second = instances.create({ name: 'Twice' })
    assert.equal(second.id, first.id)
    assert.equal(await suspects(second.id), 1)
  })

  it('of a game that ends well don’t count as a crash because the one before them did', async () => {
    // It simply breaks off.
    writeFileSync(latest, '[09:00:00] [main/INFO]: Loading\n')
    const { title } = await logs.analyse(id, latest, { hasCrashed: true })
    assert.equal((await logs.analyse(id)).title, title)
    logs.setPipedGame(id)
    logs.setPipedGame()
    assert.equal((await logs.analyse(id)).title, NO_CRASH.title)
  })

  it('lead to the place where the player has set what an advice is about', () => {
    const mods = [
      mod('on', 'On'),
      mod('off', 'Off', { enabled: false }),
      mod('cleared', 'Cleared', { isInnocent: true }),
    ]
    const untouched = { memory: 'settings', hasOwnJava: false, options: [], mods: 1, serverMods: 'none' }
    const changes: [change: () => unknown, setup: object][] = [
      [() => {}, {}],
      [() => instances.update(id, { memory: 4096 }), { memory: 'instance' }],
      [
        () => settings.patch({ minecraft: { customJvmArgs: '-Xmx3G' } }),
        { memory: 'game-options', options: ['game-settings'] },
      ],
      [
        () => instances.update(id, { customJvmArgs: '-Xmx3G' }),
        { memory: 'instance-options', options: ['edit-instance'] },
      ],
      [
        () => settings.patch({ java: { customArgs: '-Xmx3G', javaPath: '/java' } }),
        { memory: 'java-options', options: ['java-settings', 'edit-instance'], hasOwnJava: true },
      ],
    ]
    for (const [change, setup] of changes) {
      change()
      assert.deepEqual(setupOf(id, mods, false), { ...untouched, ...setup })
    }
    settings.patch({ java: { customArgs: '', javaPath: '' }, minecraft: { customJvmArgs: '' } })
  })

  it('are searched for the latest crash, even if it has no report', async () => {
    logs.findSuspectsIn(async () => MODS)
    const banner = '---- Minecraft Crash Report ----\n'
    const report = write(
      'crash-reports',
      'crash-1.txt',
      `${banner}java.lang.Error: Session ID is secret\n\tat com.lantern.A.b(A.java:1)`,
      500,
    )
    const failed = '[09:00:00] [main/ERROR]: Failed to create mod instance. ModID: create, class a.B\n'
    write('logs/launcher', 'run-0.log', failed + banner, 900)
    write('logs', 'latest.log', '[09:00:00] [main/INFO]: Stopping!\n', 100)
    const first = await logs.analyse(id)
    assert.deepEqual(
      [first.file, first.suspects[0]?.modId, first.meta.modCount, first.at],
      [report, 'lantern', MODS.length, statSync(report).mtimeMs],
    )
    assert.match(logs.shareText(first), /Instance: Logs\n/)
    assert.doesNotMatch(JSON.stringify(first), /secret/)
    const own = await logs.analyse(id, join(paths.logs, 'launcher.log'))
    assert.equal(own.file, report, 'the launcher’s own log says nothing about a crash')

    const output = write(
      'logs/launcher',
      'run-2.log',
      `Exception in thread "main" java.lang.Error: provided by 'create'`,
    )
    const second = await logs.analyse(id)
    assert.deepEqual([second.file, second.suspects[0]?.modId], [output, 'create'])
    assert.equal((await logs.analyse(id, report)).source, 'crash-1.txt')

    const brokenOff = write('logs/launcher', 'run-3.log', '[09:00:00] [main/INFO]: Loading')
    assert.equal((await logs.analyse(id, brokenOff)).title, 'No crash found')
    const known = await logs.analyse(id, brokenOff, { hasCrashed: true })
    const later = await logs.analyse(id)
    assert.deepEqual([later.file, later.title], [brokenOff, known.title])

    // A game that has ended well since says nothing about the crash before.
    write('logs/launcher', 'run-4.log', '[09:00:00] [main/INFO]: Stopping!\n')
    assert.equal((await logs.analyse(id)).file, brokenOff)

    // The report is about the first mod that noticed. The output tells which one had failed before.
    const banner2 = `${banner}java.lang.Error: x\n\tat com.lantern.A.b(A.java:1)`
    const newest = write('crash-reports', 'crash-2.txt', banner2, -120)
    write('logs/launcher', 'run-5.log', `${failed}java.lang.Error: y\n${banner2}`, -121)
    const whole = await logs.analyse(id)
    assert.deepEqual([whole.file, whole.suspects[0]?.modId], [newest, 'create'])
    assert.equal((await logs.analyse(id, report)).suspects[0]?.modId, 'lantern', 'other games don’t matter')

    // If Java itself crashes, it prints little more than where it has written the rest.
    const fatal = '# A fatal error has been detected by the Java Runtime Environment:\n'
    write('', 'hs_err_pid78.log', `${fatal}# Problematic frame:\n# C  [libpulse.so.0+0x1]\n`, -300)
    const printed = write('logs/launcher', 'run-6.log', `${fatal}# /game/hs_err_pid78.log\n`, -300)
    assert.match((await logs.analyse(id, printed)).cause, /in libpulse\.so\.0/)

    logs.findSuspectsIn(async () => Promise.reject(new Error('unreadable')))
    assert.equal((await logs.analyse(id, latest)).meta.modCount, 0)
    assert.equal(paths.within(game, report), report)
  })
})
