/** Playing with friends: a server is saved, seen online and joined, and another one is found. */
import assert from 'node:assert/strict'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { API } from '#app/shared/constants.js'
import { type Launcher, startLauncher } from '../launcher.js'
import { remove } from '../remove.js'
import { startWorld } from '../world/file-server.js'
import { type GameServer, startGameServer } from '../world/game-server.js'
import { howStarted, order } from '../world/stand-in-game/game.js'
import { playWholeGame } from '../world/whole-game.js'

/**
 * Plays the servers page against local game servers whose answers the tests choose, and a
 * directory that finds one of them. The launcher, the list of servers and the open page are
 * shared, and the tests build on each other in order: the game started by the first is still
 * running in the second, and the last one needs the search text and the six servers of the one
 * before it.
 */
const PAGE = '.page[data-page="servers"]:not([data-state="exiting"])'
const DIALOG = '.modal:not([data-leaving])'

const folder = mkdtempSync(join(tmpdir(), 'pelto-friends-'))
const world = await startWorld()
/**
 * Holds the servers in the order they were started, so that `after` can close them. The test about
 * late answers relies on the first two being the one with 14 players and the one with 3.
 */
const games: GameServer[] = []
let launcher: Launcher
let home: GameServer

const start = async (online: number, description = 'A place to be') => {
  const game = await startGameServer({ status: { players: { online, max: 20 }, description } })
  games.push(game)
  return game
}
const reads = (selector: string, text: string) => launcher.reads(selector, text)

before(async () => {
  playWholeGame(world)
  // The colour codes must vanish and the tag must appear as text: the card is expected to read
  // `Winter <img src=x`. Treated as HTML, the picture would fail to load and its handler would
  // change the title.
  home = await start(14, '§6Winter §r<img src=x onerror="document.title=1">')
  const other = await start(3)
  // The name repeats the search text, so a result shows which request it belongs to: `friends`
  // gives `Found by friends`.
  world.route(`${API.defaultBase}${API.routes.serverSearch}`, ({ query }) => ({
    body: {
      servers: [{ name: `Found by ${query.get('q')}`, host: '127.0.0.1', port: other.port, tags: ['calm'] }],
    },
  }))
  // The demo can't join servers.
  const records = [{ id: 'Anna', uuid: 'Anna', name: 'Anna', accessToken: 'token of Anna' }]
  writeFileSync(join(folder, 'accounts.json'), JSON.stringify({ records }))
  launcher = await startLauncher({
    dataDir: folder,
    settings: { general: { wizardCompleted: true } },
  })
  await launcher.waitFor('!document.getElementById("boot")')
  await launcher.ask('instances:update', 'pelto-smp', { version: '26.2' })
  await launcher.click('#sidebar .nav[aria-label^="Servers"]')
})
after(async () => {
  await launcher.stop()
  for (const game of games) await game.close()
  await world.close()
  remove(folder)
})

test('a server is added, comes online, becomes a favourite and is joined with one click', async () => {
  await launcher.clickButton('Add a server…')
  await launcher.waitFor(`document.activeElement.closest('${DIALOG}')`)
  await launcher.type(`https://127.0.0.1:${home.port}`)
  await launcher.press('Enter')
  await reads(`${DIALOG} .modal__error`, 'Leave out')
  await launcher.evaluate(`document.activeElement.select()`)
  await launcher.type(`127.0.0.1:${home.port}`)
  await launcher.press('Enter')
  await reads('.server-card[data-state="online"]', '14')
  await reads('.server-card__motd', 'Winter <img src=x')
  await launcher.click('.server-card [aria-label^="Add to favourites"]')
  await reads('.server-group[data-group="favourites"]', '127.0.0.1')

  await launcher.click('.server-card__connect')
  await launcher.waitFor(`document.querySelector('.server-card__connect').dataset.busy !== 'true'`)
  const { game } = await howStarted(join(launcher.dataDir, 'instances', 'pelto-smp', 'game'))
  assert.equal(game[game.indexOf('--quickPlayMultiplayer') + 1], `127.0.0.1:${home.port}`)
  await reads('.server-card', 'Played just now')
})

test('another server is found in the directory and added', async () => {
  await launcher.click(`${PAGE} .directory .input`)
  await launcher.type('friends')
  await reads('.directory-card', 'Found by friends')
  assert.equal(await launcher.evaluate('document.activeElement.value'), 'friends')
  await launcher.click('.directory-card [aria-label^="Ping"]')
  await reads('.directory-card__result', '3/20 players')
  await launcher.click('.directory-card [aria-label^="Add"]')
  await reads('.server-card[data-state="online"]', 'Found by friends')
  await launcher.click('.directory-card [aria-label^="Add"]')
  await reads('.toast', 'already in your list')

  const connect = '[aria-label="Connect to Found by friends"]'
  const text = `document.querySelector('${connect}').closest('.server-card').innerText`
  // Nothing has ended the game of the test before, so the server is kept for the next start and
  // must not count as played yet.
  await launcher.click(connect)
  await reads('.toast', 'join Found by friends next time')
  assert.doesNotMatch(String(await launcher.evaluate(text)), /Played/)
  await launcher.ask('play:kill')
  await launcher.waitFor(`pelto.invoke('play:status').then(({ running }) => !running)`)

  order(join(launcher.dataDir, 'instances', 'pelto-smp', 'game'), 'exit 1')
  await launcher.click(connect)
  await reads('.toast', 'closed right away')
  // The mark may still be there when the message comes, so this waits for it to go; a game that
  // ended at once doesn't count as played.
  await launcher.waitFor(`!${text}.includes('Played')`)
  // It moves under a pointer as soon as an older message goes.
  await launcher.evaluate(`document.querySelector('.toast[data-id^="crash"] .toast__close').click()`)
})

test('a typed address is pinged, saved, changed and removed', async () => {
  const first = await start(8)
  const second = await start(9)
  await launcher.click(`${PAGE} .quick .input`)
  await launcher.type(`127.0.0.1:${first.port}`)
  await launcher.press('Enter')
  await reads('.quick__result', '8/20 players')
  await launcher.clickButton('Save', '.quick__result')
  await reads('.quick__result', 'In your list')

  // The comma ends the port, or 4000 would also match 40001. The label keeps the first address as
  // the server's name, so the selector still finds the card after the address has changed.
  const card = `[aria-label^="127.0.0.1:${first.port},"]`
  await launcher.click(`${card} [aria-label^="Edit"]`)
  await launcher.waitFor(`document.querySelector('${DIALOG}')`)
  await launcher.click(`${DIALOG} [placeholder="play.example.com"]`)
  await launcher.evaluate('document.activeElement.select()')
  await launcher.type(`127.0.0.1:${second.port}`)
  await launcher.press('Enter')
  await reads(`${card} .server-card__players`, '9')

  await launcher.click(`${card} [aria-label^="More"]`)
  await launcher.clickButton('Remove…')
  await reads(DIALOG, 'Remove 127.0.0.1')
  await launcher.clickButton('Remove')
  await launcher.waitFor(`!document.querySelector('${card}')`)
})

// The script wraps `ping` and `search` once each. The first call puts the original function back,
// gets its real reply, notes its name in `held` and then waits for `answerLate`; the second call
// goes straight through and so overtakes it.
test('late answers to an earlier address or search never replace the newer ones', async () => {
  // The first request of each kind is answered only when the test allows it.
  await launcher.evaluate(`import('/page.js').then(({ getApi }) => {
    const { servers } = getApi()
    const late = new Promise(done => { window.answerLate = done })
    window.held = []
    for (const name of ['ping', 'search']) {
      const ask = servers[name]
      servers[name] = async request => {
        servers[name] = ask
        const reply = await ask(request)
        held.push(name)
        await late
        return reply
      }
    }
  })`)
  // These are the servers with 14 and 3 players, so `3/20 players` can only come from the newer
  // address.
  const [first, second] = games
  const cases = [
    ['ping', '.quick', `127.0.0.1:${first?.port}`, `127.0.0.1:${second?.port}`, '3/20 players'],
    ['search', '.directory', 'early', 'newer', 'Found by newer'],
  ] as const
  for (const [name, place, early, newer, answer] of cases) {
    await launcher.click(`${PAGE} ${place} .input`)
    await launcher.press('Control+a')
    await launcher.type(early)
    await launcher.press('Enter')
    // The newer text is typed only when the earlier reply has arrived and is being held, or the
    // order of the two would be a matter of luck.
    await launcher.waitFor(`held.includes('${name}')`)
    await launcher.press('Control+a')
    await launcher.type(newer)
    await launcher.press('Enter')
    await reads(`${PAGE} ${place}`, answer)
  }
  await launcher.evaluate('answerLate()')
  for (const [name, place, , , answer] of cases) {
    const text = await launcher.evaluate(`document.querySelector('${PAGE} ${place}').innerText`)
    assert(String(text).includes(answer), `${name}: ${text}`)
  }
})

test('search text, focus and scroll position are kept while results arrive and servers change places', async () => {
  const quiet = await Promise.all(Array.from({ length: 6 }, () => start(0)))
  for (const { port } of quiet)
    await launcher.ask('servers:add', { address: `127.0.0.1:${port}`, name: `Snow ${port}` })
  await launcher.click('#sidebar .nav[aria-label^="Home"]')
  await launcher.click('#sidebar .nav[aria-label^="Servers"]')
  await launcher.click(`${PAGE} .saved .input--search`)
  // The caret ends inside the word: after `sow` it is at 3, two steps left bring it to 1, and the
  // `n` makes `snow` with the caret at 2. A field that is rebuilt or refilled would lose that
  // place.
  await launcher.type('sow')
  await launcher.press('ArrowLeft')
  await launcher.press('ArrowLeft')
  await launcher.type('n')
  await launcher.waitFor(`document.querySelectorAll('${PAGE} .server-card').length === 6`)
  const place = async () =>
    launcher.evaluate(`(() => {
      const { value, selectionStart } = document.activeElement
      return [value, selectionStart, document.querySelector('${PAGE}').scrollTop]
    })()`)
  await launcher.evaluate(`document.querySelector('${PAGE}').scrollTop = 150`)
  assert.deepEqual(await place(), ['snow', 2, 150])
  // The last three of the six get 5 players and change groups, while the first three stay quiet;
  // that moves cards around the reader's place.
  for (const game of quiet.slice(3)) game.answer = { status: { players: { online: 5, max: 9 } } }
  await launcher.ask('servers:pingAll')
  await launcher.waitFor(`document.querySelectorAll('${PAGE} [data-group="busy"] .server-card').length === 3`)
  assert.deepEqual(await place(), ['snow', 2, 150])

  const button = `document.querySelector('${PAGE} [data-group="quiet"] [aria-label^="More"]')`
  // Remembers the label of the focused button. All six then leave the quiet group, and the focus
  // has to go along with the card.
  const name = await launcher.evaluate(`(${button}.focus(), ${button}.ariaLabel)`)
  for (const game of quiet) game.answer = { status: { players: { online: 7, max: 9 } } }
  await launcher.ask('servers:pingAll')
  await launcher.waitFor(`!document.querySelector('${PAGE} [data-group="quiet"]')`)
  assert.equal(await launcher.evaluate('document.activeElement.ariaLabel'), name)
  assert.deepEqual(
    launcher.events.filter(({ kind }) => kind !== 'push'),
    [],
    'the page logged no errors',
  )
})

test('servers keep their places while the pointer is over them', async () => {
  const order = () =>
    launcher.evaluate(
      `[...document.querySelectorAll('${PAGE} .server-card h3')].map(name => name.textContent).join()`,
    )
  // The answers of the last round may still be arriving.
  await launcher.waitFor(
    `[...document.querySelectorAll('${PAGE} .server-card__players')].every(({ innerText }) => innerText.includes('7'))`,
  )
  const before = String(await order())
  // The names are joined as `Snow 4001,Snow 4002`; split at spaces, the last piece is `4002`, the
  // port of the last card.
  const last = before.split(' ').at(-1)
  // The click leaves the pointer over a card, which is what holds the order.
  await launcher.click(`${PAGE} .server-card__meta`)
  const game = games.find(({ port }) => port === Number(last))
  if (game) game.answer = { status: { players: { online: 8, max: 9 } } }
  await launcher.ask('servers:pingAll')
  // Waits until the new number is on show; before that, an unchanged order would prove nothing.
  await reads(`${PAGE} .server-card__players`, '8')
  assert.equal(await order(), before)
  await launcher.click(`${PAGE} h1`)
  await launcher.waitFor(`document.querySelector('${PAGE} .server-card h3').textContent === 'Snow ${last}'`)
})
