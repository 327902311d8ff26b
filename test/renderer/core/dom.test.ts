import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { openPage, type TestPage } from '../browser.js'

let page: TestPage

before(async () => {
  page = await openPage()
})

after(() => page.close())

test('elements get all given values, and skip those that are switched off', async () => {
  const markup = await page.run(async () => {
    const { el, esc, setChildren } = await import('#app/renderer/js/core/dom.js')
    const row = el(
      'div',
      { class: 'row', hidden: false, title: 0, dataset: { busy: false, savedAt: 3, tip: null } },
      [
        0,
        null,
        '<b>',
        el('i', { html: esc(`<img title="a&lt;'">`), style: { '--pct': 0.25, marginTop: '2px' } }),
      ],
    )
    const before = row.outerHTML
    return [before, setChildren(row, ['a', false], 'b').innerHTML]
  })
  assert.deepEqual(markup, [
    '<div class="row" title="0" data-busy="false" data-saved-at="3">0&lt;b&gt;' +
      '<i style="--pct: 0.25; margin-top: 2px;">&lt;img title="a&amp;lt;\'"&gt;</i></div>',
    'ab',
  ])
})

test('icons come from one sprite, and a missing sprite is reported', async () => {
  const result = await page.run(async () => {
    const { icon, installIcons } = await import('#app/renderer/js/core/dom.js')
    const fetchFile = window.fetch
    window.fetch = () => Promise.resolve(new Response('', { status: 404 }))
    const failure = await installIcons().then(String, String)
    window.fetch = fetchFile
    await installIcons()
    await installIcons()
    const shown = icon('trash', 'small')
    document.body.append(shown, icon('trash', 'small'))
    return {
      failure,
      sprites: document.querySelectorAll('#i-trash').length,
      drawn: shown.getBBox().width > 10,
      copies: document.querySelectorAll('svg.ic.small').length,
    }
  })
  assert.match(result.failure, /icons.*404/)
  assert.deepEqual([result.sprites, result.drawn, result.copies], [1, true, 2])
})

test('if a list changes during a click, the click counts first, then the new order is shown', async () => {
  await page.run(async () => {
    const { arrange, el, setChildren } = await import('#app/renderer/js/core/dom.js')
    const clicks: string[] = []
    const list = el('div')
    const row = (name: string) =>
      el('button', { id: name, text: name, onClick: () => clicks.push(`${name} of ${list.textContent}`) })
    const [a, b, c] = ['a', 'b', 'c'].map(row)
    document.getElementById('stage')?.replaceChildren(list)
    if (!a || !b || !c) return
    list.append(a, b, c)
    Object.assign(window, {
      clicks,
      list,
      reorder: () => {
        arrange(list, [b, a])
        arrange(list, [c, a, b])
      },
      rebuild: () => setChildren(list, row('d')),
    })
  })
  const act = (name: string) => page.run(name => Object(window)[name](), name)
  const shown = () => page.run(() => [Object(window).clicks, Object(window).list.textContent])

  await page.point('#b', 'press')
  await act('reorder')
  assert.deepEqual(await shown(), [[], 'abc'])
  await page.point('#b', 'release')
  await page.drawn()
  assert.deepEqual(await shown(), [['b of abc'], 'cab'])

  await page.point('#a', 'press')
  await act('rebuild')
  await page.point('#a', 'release')
  await page.drawn()
  assert.deepEqual(await shown(), [['b of abc', 'a of cab'], 'd'])
})

test('only items that change their place are moved in a list', async () => {
  const moved = await page.run(async () => {
    const { arrange, el } = await import('#app/renderer/js/core/dom.js')
    const rows = new Map([...'abcdef'].map(name => [name, el('i', { text: name })]))
    const pick = (names: string) => [...names].flatMap(name => rows.get(name) ?? [])
    const list = el('div', {}, pick('abcde'))
    const observer = new MutationObserver(() => {})
    observer.observe(list, { childList: true })
    return ['ebcda', 'bcdea', 'abcdef', 'fdb', ''].map(order => {
      arrange(list, pick(order))
      const out = observer.takeRecords().flatMap(({ removedNodes }) => [...removedNodes])
      return `${list.textContent}: ${out.map(node => node.textContent).join('')}`
    })
  })
  assert.deepEqual(moved, ['ebcda: ae', 'bcdea: e', 'abcdef: a', 'fdb: acebd', ': fdb'])
})

test('if a focused item is removed, the next one gets the focus, or else the one before', async () => {
  const focused = await page.run(async () => {
    const { arrange, el } = await import('#app/renderer/js/core/dom.js')
    const rows = ['a', 'b', 'c'].map(name => el('button', { text: name }))
    const [a, b, c] = rows
    const list = el('div', {}, rows)
    document.getElementById('stage')?.replaceChildren(list)
    if (!a || !b || !c) return []
    b.focus()
    return [[c, b, a], [c, a], [c]].map(order => {
      arrange(list, order)
      return document.activeElement?.textContent
    })
  })
  assert.deepEqual(focused, ['b', 'a', 'c'])
})

test('a redrawn field keeps the focus and the caret, and a written age grows', async () => {
  const result = await page.run(async () => {
    const { el, formatRelative, keepPlace, setAgeingText } = await import('#app/renderer/js/core/dom.js')
    const fields = () => ['first', 'second'].map(value => el('input', { type: 'text', value }))
    const box = el('div', {}, fields())
    const age = el('p')
    document.getElementById('stage')?.replaceChildren(box, age)
    const [, second] = box.querySelectorAll('input')
    second?.focus()
    second?.setSelectionRange(3, 3)
    keepPlace(box, () => box.replaceChildren(...fields()))
    const now = document.activeElement
    const caret = now instanceof HTMLInputElement && [now.value, now.selectionStart]

    let passMinute = () => {}
    const setInterval = (run: () => void) => {
      passMinute = run
    }
    Object.assign(window, { setInterval })
    let at = Date.now() - 90_000
    setAgeingText(age, () => formatRelative(at))
    const before = age.textContent
    at -= 60_000
    passMinute()
    return [caret, before, age.textContent]
  })
  assert.deepEqual(result, [['second', 3], '1 minute ago', '2 minutes ago'])
})

test('Tab reaches a long row once, and the other keys move inside it', async () => {
  const moves = await page.run(async () => {
    const { el } = await import('#app/renderer/js/core/dom.js')
    const { oneStop } = await import('#app/renderer/js/core/one-stop.js')
    const items = ['a', 'b', 'c', 'd'].map(text => el('button', { text }))
    const row = el('div', {}, items)
    document.getElementById('stage')?.replaceChildren(row)
    oneStop(row).set(items, items[1])
    const reached = () => items.flatMap(item => (item.tabIndex === 0 ? item.textContent : [])).join()
    const first = reached()
    items[0]?.focus()
    const keys = [
      'ArrowRight',
      'ArrowDown',
      'End',
      'ArrowRight',
      'ArrowLeft',
      'ArrowUp',
      'Home',
      'ArrowUp',
      'x',
    ]
    return [
      first,
      ...keys.map(key => {
        const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })
        document.activeElement?.dispatchEvent(event)
        // Other keys still scroll the page.
        return `${key} ${document.activeElement?.textContent} ${reached()}${event.defaultPrevented ? '' : ' goes on'}`
      }),
    ]
  })
  assert.deepEqual(moves, [
    'b',
    'ArrowRight b b',
    'ArrowDown c c',
    'End d d',
    'ArrowRight d d goes on',
    'ArrowLeft c c',
    'ArrowUp b b',
    'Home a a',
    'ArrowUp a a goes on',
    'x a a goes on',
  ])
})
