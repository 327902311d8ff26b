/*
 * Checks the moving background: how much of it is drawn, when it gives way to a busy machine, and
 * when it pauses. The first three tests call plain functions in Node, and the others mount
 * components in one shared page. What a test changes there stays for the next, such as settings,
 * mounted components and replaced browser functions, so their order matters.
 */
import assert from 'node:assert/strict'
import { after, before, mock, test } from 'node:test'
import { overloadDetector, reliefTimer } from '#app/renderer/js/components/ambient/overload.js'
import { budget } from '#app/renderer/js/components/ambient/particles.js'
import { openPage, type TestPage } from '../browser.js'

let page: TestPage

const LAYERS = `<div class="ambient" id="ambient">
  <div class="ambient__wallpaper" id="ambientWallpaperA" data-active="true"></div>
  <div class="ambient__wallpaper" id="ambientWallpaperB" data-active="false"></div>
  <canvas class="ambient__particles" id="ambientParticles"></canvas></div>`

before(async () => {
  page = await openPage()
  await page.run(layers => {
    document.body.insertAdjacentHTML('afterbegin', layers)
    // Without steady frames, a busy computer would go without the weather.
    const { requestAnimationFrame } = window
    // The time handed to the page grows by at most 38 ms a frame and never passes the real clock.
    // After a hang of 500 ms the next frame sees 38 ms, and the rest is caught up over the
    // following frames.
    let time = performance.now()
    window.requestAnimationFrame = draw =>
      requestAnimationFrame(() => {
        time = Math.min(time + 38, performance.now())
        draw(time)
      })
  }, LAYERS)
})

after(() => page.close())

test('the amount of snow fits the window and the chosen quality', () => {
  // At high quality, 1200 pixels give 96 and 1500 give 120, which is 0.08 per pixel. A width of
  // 4000 would give 320 at that rate, but stops at 134. An unknown or absent quality gives none.
  const cases: [quality: unknown, width: number, count: number][] = [
    ['high', 1200, 96],
    ['high', 1500, 120],
    ['high', 4000, 134],
    ['medium', 1000, 45],
    ['low', 500, 13],
    ['ultra', 1200, 0],
    [undefined, 1200, 0],
  ]
  for (const [quality, width, count] of cases)
    assert.equal(budget(quality, width), count, `${quality} ${width}`)
})

test('a single hang has no effect, but lasting trouble does', () => {
  let told = 0
  const feel = overloadDetector(() => {
    told += 1
  })
  feel(9000)
  // Every tenth frame takes 100 ms and the others 16, an average of 24.4 ms, which must not count
  // as trouble. The 20 frames of 90 ms below must, and are reported once.
  for (let frame = 0; frame < 200; frame++) feel(frame % 10 === 0 ? 100 : 16)
  assert.equal(told, 0)
  for (let frame = 0; frame < 20; frame++) feel(90)
  assert.equal(told, 1)
})

test('effects return once the machine keeps up, and wait longer each time they returned too soon', async () => {
  mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1e12 })
  const waits: number[] = []
  let calm = false
  let began = 0
  const relief = reliefTimer(
    async () => calm,
    () => waits.push(Date.now() - began),
  )
  // Goes second by second and lets pending promises finish in between, because the timer's check
  // is asynchronous. One long tick would leave no room for its answer. setImmediate isn't mocked,
  // so it still runs.
  const wait = async (seconds: number) => {
    for (let second = 0; second < seconds; second++) {
      mock.timers.tick(1000)
      await new Promise(setImmediate)
    }
  }
  const trouble = () => {
    began = Date.now()
    relief.begin()
  }
  // The machine is calm from second 30, and the effects return at 36. Trouble at 36 then costs 18
  // seconds, and trouble at 56, two seconds after the return at 54, costs three times that. After
  // more than 700 quiet seconds, the wait is back to 6.
  trouble()
  await wait(30)
  assert.deepEqual(waits, [], 'effects don’t return while a game is starting')
  calm = true
  await wait(6)
  trouble()
  await wait(20)
  trouble()
  await wait(60)
  await wait(700)
  trouble()
  await wait(7)
  mock.timers.reset()
  assert.deepEqual(waits, [36_000, 18_000, 54_000, 6000])
})

test('a start knows from the one before whether there is a graphics card', async () => {
  const [before, isSoftware, remembered, forbidden] = await page.run(async () => {
    const { isSoftwareDrawn, wasSoftwareDrawn } = await import(
      '#app/renderer/js/components/ambient/graphics.js'
    )
    // The entries are evaluated in order: nothing is remembered yet, then the check runs, then its
    // result is read back. Comparing the last two lets the test pass with or without a graphics
    // card.
    const looks = [wasSoftwareDrawn(), await isSoftwareDrawn(), wasSoftwareDrawn()]
    Object.defineProperty(window, 'localStorage', {
      get() {
        throw new DOMException('Access is denied for this document.', 'SecurityError')
      },
    })
    await isSoftwareDrawn()
    return [...looks, wasSoftwareDrawn()]
  })
  assert.equal(before, false)
  assert.equal(remembered, isSoftware)
  assert.equal(forbidden, false, 'the browser may store nothing')
})

test('the weather pauses under a dialog and behind other windows, continues when the player is active, and stops if nobody wants it', async () => {
  await page.run(async () => {
    // The player's system can ask for less movement while the launcher runs.
    const { matchMedia } = window
    // Has to be in place before the component is mounted. It keeps the list that the component
    // receives, so that a change can be sent to that same object later.
    window.matchMedia = query => {
      const list = matchMedia(query)
      return query.includes('reduced-motion') ? Object.assign(window, { stillness: list }).stillness : list
    }
    const { store } = await import('#app/renderer/js/app/state.js')
    store.patch({ settings: { performance: { animationQuality: 'high' } } })
    const { mount } = await import('#app/renderer/js/components/ambient/index.js')
    mount()
  })
  await page.until('#ambient[data-moving=true]')
  await page.run(() => document.getElementById('modalLayer')?.append('A dialog', document.createElement('p')))
  await page.until('#ambient[data-moving=false]')
  await page.run(() => {
    document.getElementById('modalLayer')?.replaceChildren()
  })
  await page.point('#stage')
  await page.until('#ambient[data-moving=true]')
  await page.run(() => {
    // Pointer events go on while the window has no focus, so the pause can't come from a lack of
    // movement. The timer is kept on the window because the next function run in the page shares
    // no variables with this one.
    document.hasFocus = () => false
    // The player moves the pointer in the other window.
    const timer = setInterval(() => window.dispatchEvent(new PointerEvent('pointermove')), 500)
    Object.assign(window, { timer })
  })
  await page.until(':root[data-ambient=on] #ambient[data-moving=false]')

  const moving = await page.run(async () => {
    const ambient = document.getElementById('ambient')
    clearInterval(Reflect.get(window, 'timer'))
    document.hasFocus = () => true
    // Listeners run during dispatchEvent, so the result is read at once and the component must
    // react without waiting for a frame. The properties are configurable because hidden and
    // matches are each defined twice; a second definition would otherwise throw.
    const after = (target: EventTarget, type: string, change: object) => {
      for (const [name, value] of Object.entries(change))
        Object.defineProperty(target, name, { value, configurable: true })
      target.dispatchEvent(new Event(type))
      return ambient?.dataset.moving
    }
    const stillness: EventTarget = Reflect.get(window, 'stillness')
    return [
      after(window, 'focus', {}),
      after(document, 'visibilitychange', { hidden: true }),
      after(document, 'visibilitychange', { hidden: false }),
      after(stillness, 'change', { matches: true }),
      after(stillness, 'change', { matches: false }),
    ]
  })
  assert.deepEqual(moving, ['true', 'false', 'true', 'false', 'true'])
  await page.run(async () => {
    const { store } = await import('#app/renderer/js/app/state.js')
    store.patch({ settings: { performance: { lowMemoryMode: true } } })
  })
  await page.until(':root[data-ambient=off] #ambient[data-moving=false]')
})

test('sparkles follow the pointer while it moves, but only if the player wants them', async () => {
  const move = (cursorTrail: boolean) =>
    page.run(async cursorTrail => {
      const { store } = await import('#app/renderer/js/app/state.js')
      // Low memory mode was left on by the test before, so it is switched off here.
      store.patch({ settings: { appearance: { cursorTrail }, performance: { lowMemoryMode: false } } })
      window.dispatchEvent(new PointerEvent('pointermove'))
      return document.querySelector<HTMLElement>('.cursor-trail')?.dataset.running
    }, cursorTrail)
  await page.run(async () => {
    const { mount } = await import('#app/renderer/js/components/cursor-trail.js')
    mount()
  })
  assert.equal(await move(true), 'true')
  await page.until('.cursor-trail[data-running=false]')
  // The trail has come to rest by now, so this shows that a movement doesn't start it again.
  assert.equal(await move(false), 'false')
})

test('the wallpaper only changes to pictures that load, and to the latest of several', async () => {
  await page.run(async () => {
    const { mount } = await import('#app/renderer/js/components/wallpaper.js')
    mount()
  })
  // A picture that fails to load leaves the old one visible, but the colours come from the theme
  // again. Without a picture, the part before the space is empty.
  const steps: [names: (string | null)[], shown: string][] = [
    [['village-night', 'autumn-valley', 'aurora-lake'], 'aurora-lake from-wallpaper'],
    [['missing'], 'aurora-lake from-theme'],
    [[null], ' from-theme'],
    [['aurora-lake'], 'aurora-lake from-wallpaper'],
  ]
  for (const [names, shown] of steps) assert.equal(await show(names, shown), shown)
})

/**
 * Announces one picture after the other. Returns what is shown at the end, and where the colours come from.
 */
const show = (names: (string | null)[], wanted: string) =>
  page.run(
    async (names, wanted) => {
      const { store } = await import('#app/renderer/js/app/state.js')
      const nextFrame = () => new Promise(requestAnimationFrame)
      for (const name of names) {
        const current = name && `/assets/wallpapers/${name}.webp`
        store.patch({ wallpaper: { enabled: current !== null, current } })
        // Lets a change reach the page before the next one replaces it, so that several pictures
        // really compete.
        await nextFrame()
      }
      const end = performance.now() + 60_000
      let shown = ''
      // Gives up after a minute and returns what is shown, so that the comparison can name it.
      // While two layers are active, their names are joined by a comma and match no wanted text.
      while (shown !== wanted && performance.now() < end) {
        await nextFrame()
        const lit = [...document.querySelectorAll<HTMLElement>('.ambient__wallpaper[data-active=true]')]
        const pictures = lit.map(({ style }) => /([\w-]+)\.webp/.exec(style.backgroundImage)?.[1])
        shown = `${pictures} ${document.documentElement.dataset.accent}`
      }
      return shown
    },
    names,
    wanted,
  )
