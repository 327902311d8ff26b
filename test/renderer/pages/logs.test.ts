import assert from 'node:assert/strict'
import { appendFileSync, existsSync, mkdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Launcher, startLauncher } from '../../launcher.js'
import { crashReport, trace } from '../../main/services/crash-analyzer/game-logs.js'
import { until } from '../../until.js'
import { jar } from '../../world/jar.js'

let launcher: Launcher
let game: string

/** The last page stays in the document for a moment. */
const PAGE = '.page:not([data-state="exiting"])'
const LINES = `${PAGE} .log-lines`
const LAST = `document.querySelector('${PAGE} .log-block:last-child > :last-child')?.textContent`
/** The first visible line, and its position. */
const READING = `(() => {
  const view = document.querySelector('${LINES}').getBoundingClientRect()
  const row = [...document.querySelectorAll('${LINES} .log-block > div')].find(
    row => row.getBoundingClientRect().bottom > view.top)
  return row.textContent + ' at ' + Math.round(row.getBoundingClientRect().top - view.top)
})()`

const open = (params = {}) =>
  launcher.run(
    ({ windows }, params) => windows.all()[0]?.page.send('event:nav', { page: 'logs', params }),
    params,
  )
const canPress = (label: string) =>
  launcher.evaluate(`[...document.querySelectorAll('.bisect .btn')]
    .find(button => button.textContent === ${JSON.stringify(label)})?.disabled === false`)

before(async () => {
  launcher = await startLauncher({ settings: { general: { wizardCompleted: true } } })
  await launcher.waitFor('window.peltoBoot?.done && !document.getElementById("boot")')
  const { list } = await launcher.ask('instances:list')
  game = list[0]?.gameDir ?? ''
  for (const folder of ['logs', 'crash-reports', 'mods']) mkdirSync(join(game, folder), { recursive: true })
  for (const [id, name] of [
    ['wolfpack', 'Wolf Pack'],
    ['lantern', 'Lantern'],
    ['sounds', 'Sounds'],
  ]) {
    const about = JSON.stringify({ schemaVersion: 1, id, name, version: '1.0.0' })
    writeFileSync(join(game, 'mods', `${id}-1.0.0.jar`), jar({ 'fabric.mod.json': about }))
  }
  writeFileSync(join(game, 'logs', 'latest.log'), 'The game starts\n')
})
after(() => launcher.stop())

test('the live log shows new lines without moving the ones the player is reading', async () => {
  let written = 0
  const write = async (count: number) => {
    const lines = Array.from({ length: count }, (_, index) => `[main/INFO]: line ${written + index}\n`)
    written += count
    appendFileSync(join(game, 'logs', 'latest.log'), lines.join(''))
    const newest = `line ${written - 1}"`
    while (!launcher.events.some(({ detail }) => JSON.stringify(detail)?.includes(newest))) await sleep(20)
  }
  await open()
  await launcher.click(`${PAGE} .logs__files .entry`)
  await launcher.waitFor(`document.querySelector('${PAGE} .logs__lines h2')?.textContent === 'Live'`)
  await write(3000)
  await launcher.waitFor(`${LAST} === '[main/INFO]: line 2999'`)
  await launcher.waitFor(`document.querySelectorAll('${LINES} .log-block > div').length === 1500`)

  await launcher.evaluate(`document.querySelector('${LINES}').focus()`)
  await launcher.press('PageUp')
  await launcher.waitFor(`(async () => {
    const before = ${READING}
    await new Promise(resolve => setTimeout(resolve, 300))
    return document.querySelector('${LINES}').dataset.end === 'false' && before === ${READING}
  })()`)
  const reading = await launcher.evaluate(READING)
  // The few lines that a filter leaves show their end, whether or not the player wanted to go there.
  await launcher.clickButton('Errors')
  await launcher.reads(LINES, 'No line matches')
  await launcher.clickButton('All')
  await launcher.waitFor(`${READING} === ${JSON.stringify(reading)}`, 5000)
  for (const count of [10, 1400, 6000]) {
    await write(count)
    await launcher.evaluate(
      'new Promise(resolve => requestAnimationFrame(() => requestAnimationFrame(resolve)))',
    )
    assert.equal(await launcher.evaluate(READING), reading)
  }
  await launcher.evaluate(`document.querySelector('${LINES}').focus()`)
  await launcher.press('End')
  await launcher.waitFor(`${LAST} === '[main/INFO]: line ${written - 1}'`)
})

test('the log that the player has chosen last stays, however late another one arrives', async () => {
  writeFileSync(join(game, 'logs', 'debug.log'), 'Far too much to read\n')
  await launcher.evaluate(`import('/page.js').then(({ getApi }) => {
    const { logs } = getApi()
    const { read } = logs
    logs.read = async wish => {
      logs.read = read
      const reply = await read(wish)
      await new Promise(arrive => (globalThis.arrive = arrive))
      return reply
    }
  })`)
  await launcher.clickButton('Refresh')
  await launcher.click(`${PAGE} [data-tip="debug.log"]`)
  await launcher.waitFor('globalThis.arrive')
  await launcher.click(`${PAGE} [data-tip="latest.log"]`)
  await launcher.reads(LINES, 'line')
  await launcher.evaluate('arrive()')
  await launcher.evaluate('new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))')
  assert.equal(await launcher.evaluate(`document.querySelector('${LINES}').innerText.includes('Far')`), false)
  rmSync(join(game, 'logs', 'debug.log'))
})

test('a crash is shown with its cause, suspects and fixes, and its log without secrets is one click away', async () => {
  const error = trace("java.lang.NoSuchMethodError: 'void dev.lantern.Hud.dim()'", [
    'org.wolfpack.Howl.draw',
    'dev.lantern.Hud.tick',
  ])
  const secret = 'eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiJ0ZXN0In0.c2lnbmF0dXJl'
  writeFileSync(
    join(game, 'crash-reports', 'crash-1.txt'),
    crashReport('Drawing', error, `--accessToken ${secret} --gameDir /home/anna/games/pack`),
  )
  const selectedId = (await launcher.ask('instances:list')).selectedId ?? ''
  const { instance: other } = await launcher.ask('instances:create', { name: 'Elsewhere' })
  await launcher.ask('instances:select', selectedId)
  await open({ analyse: true })
  await launcher.waitFor(`document.querySelectorAll('${PAGE} [aria-label^="Switch off: "]').length === 2`)
  const shown = String(await launcher.evaluate(`document.querySelector('${PAGE} .logs__analysis').innerText`))
  assert.match(shown, /^Two mods don’t fit together[\s\S]*Wolf Pack[\s\S]*Lantern[\s\S]*Update both mods/)

  await launcher.clickButton('Show the log')
  await launcher.waitFor(`document.activeElement?.matches('${LINES}') && ${READING}.includes('Crash Report')`)
  await launcher.evaluate('navigator.clipboard.writeText = async text => { globalThis.copied = text }')
  await launcher.click('[aria-label="Copy lines"]')
  const copied = String(await launcher.waitFor('globalThis.copied'))
  assert.ok(
    copied.includes('NoSuchMethodError') && copied.includes('--accessToken') && !copied.includes(secret),
  )
  assert.ok(
    copied.includes('at org.wolfpack.Howl.draw(') && !copied.includes('anna'),
    'players post what they copy',
  )

  // The player goes on to another instance at once.
  await launcher.evaluate(`import('/page.js').then(({ getApi }) => {
    document.querySelector('${PAGE} [aria-label="Switch off: Lantern"]').click()
    getApi().instances.select({ id: '${other.id}' })
  })`)
  const jarOff = join(game, 'mods', 'lantern-1.0.0.jar.disabled')
  await until(() => existsSync(jarOff))

  // What is found in one instance doesn't appear in the next.
  await launcher.evaluate(`import('/page.js').then(({ getApi }) => {
    const { logs } = getApi()
    const { analyse } = logs
    logs.analyse = async wish => {
      logs.analyse = analyse
      const reply = await analyse(wish)
      await new Promise(explain => (globalThis.explain = explain))
      return reply
    }
  })`)
  await launcher.clickButton('Find the cause')
  await launcher.waitFor('globalThis.explain')
  await launcher.ask('instances:select', selectedId)
  await launcher.reads(`${PAGE} .logs__analysis`, 'Did the game crash?')
  await launcher.evaluate('explain()')
  await launcher.evaluate('new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))')
  await launcher.reads(`${PAGE} .logs__analysis`, 'Did the game crash?')
  await launcher.ask('mods:setEnabled', 'lantern-1.0.0.jar', true)
  // For the next test.
  await open({ analyse: true })
})

test('the search for a broken mod accepts an answer only for a round that was played', async () => {
  const { list } = await launcher.ask('instances:list')
  const tell = (channel: string, detail: object) =>
    launcher.run(({ windows }, message) => windows.all()[0]?.page.send(...message), [
      channel,
      detail,
    ] as const)
  const play = (state: 'running' | 'stopped') =>
    tell('event:gameState', { type: 'status', state, instanceId: list[0]?.id })
  await launcher.clickButton('Find the broken mod')
  await launcher.waitFor(
    `document.querySelector('.bisect h3')?.textContent === 'First without any of your mods'`,
  )
  assert.equal(existsSync(join(game, 'mods', 'sounds-1.0.0.jar')), false)
  assert.deepEqual([await canPress('Start this round'), await canPress('It worked')], [true, false])

  const search = import.meta.resolve('#app/program/main-services-mod-bisect.js')
  await launcher.run(async (_, [url, id]) => (await import(url)).noteGame(id), [
    search,
    list[0]?.id ?? '',
  ] as const)
  await play('running')
  const { run } = await launcher.ask('mods:bisect')
  await tell('event:modBisect', { run: { ...run, played: true } })
  await launcher.waitFor(`document.querySelectorAll('.bisect .btn:disabled').length === 1`)
  await play('stopped')
  await launcher.waitFor(`document.querySelectorAll('.bisect .btn:disabled').length === 0`)
  await launcher.clickButton('It worked')
  await launcher.waitFor(`document.querySelector('.bisect h3')?.textContent === '3 mods are still suspected'`)
  assert.equal(await canPress('It worked'), false)

  await launcher.clickButton('Cancel')
  await launcher.waitFor(`document.querySelector('.modal')`)
  await launcher.clickButton('Stop searching')
  await launcher.waitFor(`document.querySelector('.bisect h3')?.textContent === 'You stopped the search'`)
  assert.ok(existsSync(join(game, 'mods', 'sounds-1.0.0.jar')))
  await launcher.clickButton('Done')
  await launcher.waitFor(`!document.querySelector('.bisect h3')`)
})

test('a game that didn’t even start is explained, even if its last log shows no crash', async () => {
  const minutesAgo = (minutes: number) => new Date(Date.now() - minutes * 60_000)
  utimesSync(join(game, 'crash-reports', 'crash-1.txt'), minutesAgo(9), minutesAgo(9))
  utimesSync(join(game, 'logs', 'latest.log'), minutesAgo(5), minutesAgo(5))
  mkdirSync(join(game, 'logs', 'launcher'), { recursive: true })
  const words = "Unrecognized VM option 'Fast'\nError: Could not create the Java Virtual Machine.\n"
  writeFileSync(join(game, 'logs', 'launcher', 'run-1.log'), words)
  await launcher.click('#sidebar .nav[aria-label^="Home"]')
  await launcher.click('#sidebar .nav[aria-label^="Logs"]')
  await launcher.reads(`${PAGE} .log-lines`, '[main/INFO]: line')
  await launcher.clickButton('Find the cause')
  await launcher.reads(`${PAGE} .logs__analysis`, 'Java could not start the game')
  await launcher.reads(`${PAGE} .log-lines`, "Unrecognized VM option 'Fast'")
})
