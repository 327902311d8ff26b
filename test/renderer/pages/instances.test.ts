import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { type Launcher, startLauncher } from '../../launcher.js'

let launcher: Launcher

const PAGE = '.page[data-page="instances"]:not([data-state="exiting"])'
const SEARCH = `${PAGE} .search-wrap input`
const SELECTED = `document.querySelector('.inst-card[data-active="true"] h3')?.textContent`
const FOCUS = 'document.activeElement.getAttribute("aria-label")'

const names = () =>
  launcher.evaluate(`[...document.querySelectorAll('.inst-card h3')].map(title => title.textContent)`)

before(async () => {
  launcher = await startLauncher()
  await launcher.waitFor('window.peltoBoot?.done && !document.getElementById("boot")')
  await launcher.evaluate(`(async () => {
    await pelto.invoke('app:completeWizard')
    const { list } = await pelto.invoke('instances:list')
    const loader = { type: 'fabric', version: '0.16.9' }
    await pelto.invoke('instances:create', { name: 'Älä <i>koske</i>', note: 'Packed away' })
    await pelto.invoke('instances:create', { name: 'Pack 10', version: '1.21.4', loader })
    await pelto.invoke('instances:create', { name: 'pack 9', version: '1.20.4' })
    for (const { id } of list) await pelto.invoke('instances:remove', id)
  })()`)
  await launcher.run(({ windows }) => windows.all()[0]?.page.send('event:nav', { page: 'instances' }))
  await launcher.waitFor(`document.querySelectorAll('${PAGE}[data-settled] .inst-card').length === 3`)
})

after(() => launcher.stop())

test('a search finds names, notes, versions and loaders, and doesn’t move the caret', async () => {
  const search = async (text: string) => {
    await launcher.evaluate(`document.querySelector('${SEARCH}').select()`)
    await launcher.type(text)
    return names()
  }
  await launcher.click(SEARCH)
  assert.deepEqual(await search(' 1.21.4 FAB'), ['Pack 10'])
  assert.deepEqual(await search('pck'), [])
  await launcher.press('ArrowLeft')
  await launcher.press('ArrowLeft')
  await launcher.type('a')
  assert.deepEqual(await names(), ['Älä <i>koske</i>', 'Pack 10', 'pack 9'])
  assert.equal(await launcher.evaluate('document.activeElement.selectionStart'), 2)

  await search('<b>x</b> ')
  assert.equal(
    await launcher.evaluate(`document.querySelector('.inst-body h3').textContent`),
    'Nothing found for “<b>x</b>”',
  )
  await launcher.clickButton('Clear search')
  assert.equal(await launcher.evaluate(`document.querySelectorAll('.inst-card').length`), 3)
  assert.equal(await launcher.evaluate('document.activeElement.value'), '')
})

test('names are sorted naturally', async () => {
  await launcher.click(`${PAGE} .select--trigger`)
  await launcher.clickButton('Name')
  assert.deepEqual(await names(), ['Älä <i>koske</i>', 'pack 9', 'Pack 10'])
})

test('a card can be selected with mouse and keyboard, and its buttons do only their own job', async () => {
  await launcher.click('[aria-label="Select Älä <i>koske</i>"] h3')
  await launcher.waitFor(`${SELECTED} === 'Älä <i>koske</i>'`)
  await launcher.reads('.toast__message', 'Älä <i>koske</i>')

  await launcher.evaluate(`document.querySelector('[aria-label="Select pack 9"]').focus()`)
  await launcher.press(' ')
  await launcher.waitFor(`${SELECTED} === 'pack 9'`)
  assert.equal(await launcher.evaluate(FOCUS), 'Select pack 9')

  await launcher.evaluate(`document.querySelector('[aria-label="Edit Pack 10"]').focus()`)
  await launcher.press('Enter')
  await launcher.waitFor(`document.querySelector('.modal')`)
  await launcher.press('Escape')
  await launcher.waitFor(`!document.querySelector('.modal')`)
  assert.equal(await launcher.evaluate(SELECTED), 'pack 9')
})

test('only the card of the running game can stop it, and a card keeps the keyboard focus when it moves', async () => {
  const update = (change: string) =>
    launcher.evaluate(`(async () => {
      const { store } = await import('/page.js')
      const { list } = store.state.instances
      store.patch(${change})
      for (let frames = 0; frames < 3; frames++) await new Promise(requestAnimationFrame)
    })()`)
  const controls = () =>
    launcher.evaluate(
      `[...document.querySelectorAll('.inst-card')].map(card => card.querySelector('.inst-card__actions').innerText.split('\\n')[0])`,
    )
  await update(`{ play: { running: true, instanceId: 'pack-10', instanceName: 'Pack 10' } }`)
  assert.deepEqual(await controls(), ['Another game is running', 'Another game is running', 'Stop'])

  await launcher.evaluate(`document.querySelector('[aria-label="Stop Pack 10"]').focus()`)
  // After a game has ended, the state still names its instance.
  await update(`{
    play: { running: false, state: 'stopped' },
    instances: { list: list.map(entry => entry.id === 'pack-10' ? { ...entry, name: 'A pack', playtimeMs: 5_400_000 } : entry) },
  }`)
  await launcher.reads('.inst-card', 'Play time\n1.5h')
  assert.deepEqual(await names(), ['A pack', 'Älä <i>koske</i>', 'pack 9'])
  assert.deepEqual(await controls(), ['Play', 'Play', 'Play'])
  assert.equal(await launcher.evaluate(FOCUS), 'Play A pack')
})

test('a card’s menu opens the mods of its own instance', async () => {
  await launcher.click('[aria-label="More for A pack"]')
  await launcher.clickButton('Mods')
  await launcher.waitFor(`document.querySelector('.page[data-page="mods"]')`)
  const selected = await launcher.evaluate(
    `pelto.invoke('instances:list').then(({ selectedId }) => selectedId)`,
  )
  assert.equal(selected, 'pack-10')
})

test('a new instance is scrolled into view, however many there are', async () => {
  const isInSight = `(() => {
    const card = document.querySelector('${PAGE}[data-settled] .inst-card[data-active="true"]')
    return card?.innerText.includes('Newest') && card.getBoundingClientRect().bottom <= innerHeight
  })()`
  for (let count = 0; count < 9; count += 1) await launcher.ask('instances:create', { name: 'Another' })
  await launcher.ask('instances:create', { name: 'Newest' })
  await launcher.click('#sidebar .instance-card')
  await launcher.waitFor(isInSight)
  await launcher.ask('instances:remove', 'newest')
  await launcher.ask('instances:create', { name: 'Newest' })
  await launcher.waitFor(isInSight)

  // What changes later leaves the player where they are.
  await launcher.ask('instances:create', { name: 'Newest of all' })
  await launcher.waitFor(`${SELECTED} === 'Newest of all' && ${isInSight}`)
  const top = await launcher.evaluate(`(async () => {
    const page = document.querySelector('${PAGE}')
    page.scrollTo({ top: 0, behavior: 'instant' })
    const { store } = await import('/page.js')
    store.patch({ settings: { java: { maxMemoryMb: 5000 } } })
    for (let frames = 0; frames < 3; frames++) await new Promise(requestAnimationFrame)
    return page.scrollTop
  })()`)
  assert.equal(top, 0)
})

test('Play and the menu of a card are about its own instance', async () => {
  await launcher.click('#sidebar .instance-card')
  await launcher.click(`${PAGE} .input--search`)
  await launcher.type('pack 9')
  await launcher.waitFor(`document.querySelectorAll('${PAGE} .inst-card').length === 1`)
  const choose = async (label: string) => {
    await launcher.clickButton('More for pack 9')
    await launcher.clickButton(label)
  }
  await choose('Delete…')
  await launcher.reads('.modal h2', 'Delete “pack 9”?')
  await launcher.press('Escape')
  await choose('Check game files…')
  await launcher.reads('.toast', 'pack 9')
  await launcher.clickButton('Edit pack 9')
  await launcher.reads('.modal h2', 'Edit “pack 9”')
  await launcher.press('Escape')
  await launcher.clickButton('Play pack 9')
  await launcher.clickButton('Play the demo')
  await launcher.waitFor(`import('/page.js').then(({ play }) => play().instanceId === 'pack-9')`)
})
