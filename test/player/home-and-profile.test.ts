import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { type Launcher, startLauncher } from '../launcher.js'
import { remove } from '../remove.js'

const HOUR = 3_600_000
const DAY = 24 * HOUR
const folder = mkdtempSync(join(tmpdir(), 'pelto-evenings-'))
const news = Array.from({ length: 5 }, (_, index) => ({
  id: `${index}`,
  title: `<b>News ${index}</b>`,
  kind: 'warn',
}))
/** The launcher's own service, with some news, and a role for every badge. */
const service = createServer((request, response) => {
  const isNews = request.url?.includes('announcements')
  response.end(
    JSON.stringify(
      isNews ? { announcements: news } : { ok: true, roles: ['Field hand'], granted: ['Field hand'] },
    ),
  )
})
let launcher: Launcher

before(async () => {
  await new Promise<void>(resolve => service.listen(0, '127.0.0.1', resolve))
  const address = service.address()
  const port = typeof address === 'object' ? address?.port : 0
  const now = Date.now()
  const day = (ago: number) => {
    const date = new Date(now - ago * DAY)
    return [date.getFullYear(), date.getMonth() + 1, date.getDate()]
      .map(part => `${part}`.padStart(2, '0'))
      .join('-')
  }
  const days = Object.fromEntries(Array.from({ length: 20 }, (_, ago) => [day(ago * 2), ago * HOUR]))
  const sessions = Array.from({ length: 9 }, (_, index) => {
    const startedAt = now - (9 - index) * DAY
    const ms = (index + 1) * 60_000
    return {
      instanceId: index === 8 ? 'gone-world' : 'pelto-smp',
      startedAt,
      endedAt: startedAt + ms,
      ms,
      reason: 'exited',
    }
  })
  const write = (name: string, content: object) => writeFileSync(join(folder, name), JSON.stringify(content))
  mkdirSync(join(folder, 'cache'))
  writeFileSync(join(folder, 'cache', 'old'), Buffer.alloc(3 << 20))
  write('stats.json', {
    firstSeen: now - 100 * DAY,
    totalPlaytimeMs: 190 * HOUR,
    launches: 40,
    days,
    sessions,
  })
  write('discord.json', {
    linked: { id: '7', username: 'anna', mc: null, roles: [], linkedAt: now },
    roleSync: true,
  })
  launcher = await startLauncher({
    dataDir: folder,
    settings: { general: { wizardCompleted: true }, advanced: { apiBaseUrl: `http://127.0.0.1:${port}` } },
    env: { PELTO_DISCORD_CLIENT_ID: '1' },
  })
})

after(async () => {
  await launcher.stop()
  service.close()
  remove(folder)
})

const texts = (selector: string) =>
  launcher.evaluate(`[...document.querySelectorAll(${JSON.stringify(selector)})].map(node => node.innerText)`)

test('the home page shows the last days, the news, and the space that can be freed', async () => {
  await launcher.waitFor('document.querySelectorAll(".notice").length === 3')
  assert.deepEqual(await texts('.notice strong'), ['<b>News 0</b>', '<b>News 1</b>', '<b>News 2</b>'])
  const bars = await launcher.evaluate(
    '[...document.querySelectorAll(".chart > *")].map(bar => bar.style.height)',
  )
  assert.ok(Array.isArray(bars))
  assert.equal(bars.length, 14)
  assert.equal(bars[0], '100%')
  assert.equal(bars[13], '4%', 'a day with hardly any play time is still shown')
  const rows = await texts('.sessions > div')
  assert.ok(Array.isArray(rows))
  assert.equal(rows.length, 6)
  assert.match(rows[0], /^gone-world\s+9m\s+1 day ago$/)
  assert.match(rows[1], /^Pelto SMP\s+8m/)

  const cache = `[...document.querySelectorAll('.storage__row')]
    .find(row => row.innerText.startsWith('Cache'))?.querySelector('.storage__value').textContent`
  await launcher.waitFor(`/^3\\.\\d MB$/.test(${cache})`)
  await launcher.clickButton('Clear cache')
  await launcher.waitFor(`/ KB$| B$/.test(${cache})`)
})

test('a badge that came with time alone is told at the next start', () => {
  const titles = launcher.told('event:toast').map(toast => JSON.stringify(toast))
  assert.ok(
    titles.some(title => title.includes('"Rooted"')),
    titles.join('\n'),
  )
})

test('the profile shows the next badges, and Discord’s roles follow the badges', async () => {
  await launcher.click('#sidebar .nav[aria-label^="Profile"]')
  await launcher.waitFor('document.querySelector(".page[data-page=profile][data-settled]")')
  assert.match(String(await texts('.next-badges strong')), /^Deep roots,Old hand,/)
  assert.match(String(await texts('.empty h3')), /Nobody is signed in/)
  await launcher.clickButton('Sync with Discord')
  await launcher.waitFor('document.querySelector("#toasts")?.innerText.includes("You were given 1 new role")')
  const state = `import('app://launcher/page.js').then(({ store }) => store.state)`
  assert.equal(await launcher.evaluate(`${state}.then(({ discord }) => discord.linked.roles.length)`), 1)

  await launcher.evaluate(`import('app://launcher/page.js').then(({ ui }) => void ui.discordPanel())`)
  await launcher.waitFor('document.querySelector(".modal")?.innerText.includes("Linked as anna")')
  assert.match(String(await texts('.modal')), /You have 1 role from your badges, synced just now\./)
})
