/** Opens a page, waits until it is still, and reads everything that the page rules judge. */
import type { PageId } from '../../../shared/records/shell.js'
import { LIVE_PAGE, openPageScript } from './page.js'
import { READ_TEXTS } from './texts.js'

/** In px. When something moves further than this, players lose their place or miss a button. */
const LARGEST_JUMP = 24
/** How long after its opening a page is watched for jumps. */
const WATCHED_MS = 5000
/** Whatever a page waits for on opening has come by then. */
const BUSY_MS = 20_000
/**
 * The page selector stands before each mark, because a comma separates complete selectors. With
 * the prefix on the first one only, a skeleton in a page that is still fading out, or anywhere
 * outside the page, would count as loading. The marks are matched inside the page, not on the page
 * element itself. `PROBE` polls this selector until nothing matches, and `READ_ANY_PAGE` lists
 * whatever still matches when the page is read, so a page that never finishes shows up in
 * `loading`. Both put it between single quotes, so the marks may only contain double ones.
 */
const LOADING = ['[data-busy="true"]', '[data-loading="true"]', '.skeleton']
  .map(mark => `${LIVE_PAGE} ${mark}`)
  .join()

/**
 * A fragment, not a complete script: it takes `page`, `texts`, `shows`, `nameOf` and the lists of
 * findings from `READ_TEXTS`, which has to come first in the same function. It leaves `reading`,
 * `tenth` and `middleOf` for the fragments in `PARTS`. When something outside the page lies over
 * the middle of the content, `landedPage` becomes null and `landingDetail` names what is in front.
 * In `pair`, overflow inside the page is added to the window's width: a window of 1200 px and a
 * page that needs 930 but has 900 give 1230 against 1200. `countA` is the number of surplus ids,
 * so a, b, a gives 1.
 */
const READ_ANY_PAGE = `
  const tenth = value => Math.round(value * 10) / 10
  const middleOf = node => {
    const { left, top, width, height } = node.getBoundingClientRect()
    return { x: left + width / 2, y: top + height / 2 }
  }

  const nameless = [...document.querySelectorAll('button, a[href], input, select, textarea, [role="button"], [role="switch"]')].filter(node => {
    const labels = [...(node.labels ?? [])].map(label => label.textContent).join('')
    const labelledBy = (node.getAttribute('aria-labelledby') ?? '').split(' ').map(id => document.getElementById(id)?.textContent).join('')
    const pictures = [...node.querySelectorAll('img')].map(image => image.alt).join('')
    return shows(node) && !(node.getAttribute('aria-label') || labels || labelledBy || node.textContent.trim() || pictures || node.title)
  })

  const durations = []
  const collect = rules => {
    for (const { style, styleSheet, cssRules } of rules) {
      for (const name of style ?? []) if (name.startsWith('--dur-')) durations.push(style.getPropertyValue(name).trim())
      if (styleSheet?.cssRules ?? cssRules) collect(styleSheet?.cssRules ?? cssRules)
    }
  }
  for (const sheet of document.styleSheets) collect(sheet.cssRules)

  const live = document.querySelectorAll('${LIVE_PAGE}')
  const ids = [...document.querySelectorAll('[id]')].map(({ id }) => id)
  const marker = document.querySelector('.nav__marker')
  const current = document.querySelector('#sidebar [aria-current="page"]')
  // A dialog or the first steps may cover everything.
  const front = document.elementFromPoint(...Object.values(middleOf(document.getElementById('content'))))
  const isInFront = !front || page.contains(front) || front.contains(page)
  const reading = {
    landedPage: isInFront ? live[0]?.dataset.page ?? null : null,
    ...(!isInFront && { landingDetail: { value: nameOf(front) } }),
    singleCount: live.length,
    pxFindings: texts
      .map(({ parent }) => ({ label: nameOf(parent), px: parseFloat(getComputedStyle(parent).fontSize) }))
      .filter(({ px }) => px < 11),
    findingsA: cutOff.map(({ element, visible, needed, text }) => ({ element, detail: visible + ' of ' + needed + ' px', text })),
    findingsB: overlapping.slice(0, 10),
    percentFindings: shortened,
    cutButtons,
    piled,
    faint: faint.slice(0, 10),
    ratioChecks,
    timing: {
      mode: document.documentElement.dataset.motion ?? '',
      activeCount: durations.length,
      duration: durations.find(value => !value.endsWith('ms')) ?? durations[0],
    },
    cappedCount: page.querySelectorAll('.page-head .btn--primary').length,
    labelledFindings: nameless.map(node => ({ label: nameOf(node) })),
    textFindings: texts.map(({ text }) => text).filter(text => /\\bundefined\\b|\\bNaN\\b|\\bInvalid Date\\b|\\[object /.test(text)),
    tally: { count: [...document.images].filter(image => image.complete && image.naturalWidth === 0 && shows(image)).length },
    sizedItems: [...document.querySelectorAll('#sidebar .nav')].map(item => {
      const node = item.querySelector('svg')
      const { width = 0, height = 0 } = node?.getBoundingClientRect() ?? {}
      const symbol = node?.querySelector('use')?.getAttribute('href') ?? ''
      return {
        present: Boolean(node && shows(node)),
        label: item.textContent.trim() || item.getAttribute('aria-label'),
        w: Math.round(width),
        h: Math.round(height),
        fault: symbol.startsWith('#') && document.getElementById(symbol.slice(1)) ? '' : symbol || 'no symbol',
      }
    }),
    loading: [...document.querySelectorAll('${LOADING}')].map(nameOf),
    marked: current && { here: page.getAttribute('aria-label'), there: current.querySelector('.nav__label')?.textContent },
    counters: {
      countA: ids.length - new Set(ids).size,
      countB: document.querySelectorAll('button button, button a[href], a[href] button').length,
    },
    textSamples: [{
      kind: 'text',
      text: texts[0]?.text,
      fraction: shortenedCount / Math.max(1, texts.length),
      label: shortenedCount + ' of ' + texts.length,
    }],
    pair: {
      left: Math.max(document.documentElement.scrollWidth, innerWidth + page.scrollWidth - page.clientWidth),
      right: innerWidth,
      scale: visualViewport.scale,
    },
    ...(marker && current && {
      styledShift: {
        style: getComputedStyle(marker).opacity,
        shift: tenth(middleOf(marker).y - middleOf(current).y),
        name: 'the mark of the navigation',
        detail: current.textContent.trim() || current.getAttribute('aria-label'),
      },
    }),
    trackedItems: [...page.querySelectorAll('.segmented')].filter(shows).map(node => {
      const label = node.getAttribute('aria-label') ?? nameOf(node)
      const glow = node.querySelector('.segmented__glow')?.getBoundingClientRect()
      const chosen = node.querySelector('[aria-checked="true"], [aria-pressed="true"], [aria-selected="true"]')?.getBoundingClientRect()
      if (!glow || !chosen) return { label }
      const { opacity } = getComputedStyle(node.querySelector('.segmented__glow'))
      return { label, measure: { w: Math.round(glow.width), style: opacity, dx: tenth(glow.left - chosen.left), dy: tenth(glow.top - chosen.top) } }
    }),
  }`

/**
 * Pasted into the scripts of three pages, so it can rely only on what `READ_TEXTS` and
 * `READ_ANY_PAGE` leave behind: `page`, `shows` and `reading`. Its constants land in the same
 * function scope as everything around it. That is why it may occur only once in a script, and why
 * the sizes have names of their own: a second `const` of the same name there would be a syntax
 * error, and nothing of the script would run. A missing field doesn't throw, but is reported with
 * `present: false` and a size of 0 by 0. A hidden one is reported as not present, too.
 */
const READ_SEARCH = `
    const search = page.querySelector('.input--search')
    const { width: fieldWidth = 0, height: fieldHeight = 0 } = search?.getBoundingClientRect() ?? {}
    reading.wideItem = {
      kind: 'search',
      present: Boolean(search && shows(search)),
      label: 'the search field',
      w: Math.round(fieldWidth),
      h: Math.round(fieldHeight),
    }`

/** Reads parts that only some pages have. */
const PARTS: Partial<Record<PageId, string>> = {
  logs: READ_SEARCH,
  settings: READ_SEARCH,
  instances: `
    reading.sizedItems.push(...[...page.querySelectorAll('.inst-card__mark')].map(node => {
      const { width, height } = node.getBoundingClientRect()
      const label = node.parentElement.textContent.trim()
      return { present: shows(node), label, w: Math.round(width), h: Math.round(height), fault: '' }
    }))`,
  home: `
    const [press, glyph, label, sub, ring] = ['button', 'glyph', 'label', 'sub', 'ring--inner'].map(part => page.querySelector('.play__' + part))
    if (press) {
      const offsetOf = node => ({ x: tenth(middleOf(node).x - middleOf(press).x), y: tenth(middleOf(node).y - middleOf(press).y) })
      const sizeOf = node => ({ w: Math.round(node.offsetWidth), h: Math.round(node.offsetHeight) })
      const upper = label.getBoundingClientRect()
      reading.frame = {
        // The icon is above the words, so it only has to be centred sideways.
        offsetX: offsetOf(glyph).x,
        offsetY: 0,
        inner: sizeOf(ring),
        innerOffsetX: offsetOf(ring).x,
        innerOffsetY: offsetOf(ring).y,
        outer: sizeOf(press),
        ...(shows(sub) && { lower: { y: tenth(sub.getBoundingClientRect().top) }, upper: { y: upper.top, h: upper.height } }),
        mark: { flagged: label.scrollWidth > press.clientWidth - 8, label: label.textContent },
        markAlt: { flagged: press.scrollHeight > press.clientHeight + 1 },
      }
    }
    reading.barItems = [...page.querySelectorAll('.storage__bar')].map(node => {
      const { width, height } = node.getBoundingClientRect()
      return {
        kind: 'bar',
        present: shows(node),
        label: node.parentElement.textContent.trim(),
        w: Math.round(width),
        h: Math.round(height),
        stateA: getComputedStyle(node).visibility,
        stateB: getComputedStyle(node).display,
        reference: Math.round(node.parentElement.getBoundingClientRect().height),
      }
    })`,
  scanner: `
    const choose = [...page.querySelectorAll('.scan-drop .btn')]
    const symbol = choose[0]?.querySelector('svg')?.getBoundingClientRect()
    reading.targetSet = {
      count: choose.length,
      ...(symbol && { first: { ready: !choose[0].disabled, detail: choose[0].textContent.trim(), w: symbol.width, h: symbol.height } }),
      otherCount: [...page.querySelectorAll('.scan-row')].filter(shows).length,
    }
    // A note that there are none counts too.
    reading.pageCount = [...page.querySelectorAll('.entry, .empty')].filter(shows).length`,
  mods: `
    const cards = [...page.querySelectorAll('.mod-card')]
    const told = parseInt(page.querySelector('.mods__summary')?.textContent ?? '')
    // The rest of a long list only appears when the player scrolls.
    const atOnce = 24
    const broken = cards.filter(card => card.dataset.error).length
    reading.listing = {
      applies: true,
      rowCount: cards.length,
      shown: Math.min(cards.length, atOnce),
      expected: Math.min(told, atOnce),
      names: cards.slice(0, 5).map(card => card.querySelector('.mod-card__name')?.textContent ?? ''),
      errorCount: broken,
      shownB: cards.filter(card => card.dataset.disabled === 'true').length,
      expectedB: cards.filter(card => card.querySelector('[role="switch"]')?.getAttribute('aria-checked') === 'false').length,
    }
    ${READ_SEARCH}
    const details = [...page.querySelectorAll('.mod-card button')].find(node => node.textContent.trim() === 'Details')
    if (details) {
      const wait = ms => new Promise(done => setTimeout(done, ms))
      details.click()
      let dialog = null
      for (let tries = 0; tries < 30 && !dialog; tries++) {
        await wait(100)
        dialog = document.querySelector('[data-dialog="mod-details"]')
      }
      await wait(350)
      const all = selector => [...(dialog?.querySelectorAll(selector) ?? [])]
      const { left = 0, top = 0, right = 0, bottom = 0, width = 0, height = 0 } = dialog?.getBoundingClientRect() ?? {}
      reading.closablePanel = {
        present: width > 0 && left >= 0 && top >= 0 && right <= innerWidth && bottom <= innerHeight,
        rect: { w: Math.round(width), h: Math.round(height), x: Math.round(left), y: Math.round(top) },
        entries: all('dd').map(node => node.textContent),
        parts: all('section').map(node => ({
          marked: node.scrollWidth > node.clientWidth + 1,
          name: node.querySelector('h3')?.textContent ?? nameOf(node),
          detail: node.clientWidth + ' of ' + node.scrollWidth + ' px',
          fault: /\\bundefined\\b|\\bNaN\\b|\\[object /.test(node.textContent) ? 'shows a wrong value' : '',
          amount: Math.round(node.getBoundingClientRect().width),
        })),
        pxParts: all('p, dt, dd, h3, button')
          .map(node => ({ label: nameOf(node), px: parseFloat(getComputedStyle(node).fontSize) }))
          .filter(({ px }) => px < 11),
        extras: all('img').filter(image => image.complete && image.naturalWidth === 0).map(nameOf),
        texts: all('button').map(node => (node.getAttribute('aria-label') ?? node.textContent).trim()),
      }
      all('button').find(node => node.textContent.trim() === 'Close')?.click()
      const open = () => document.querySelectorAll('[data-dialog="mod-details"]').length
      // A busy computer removes it later.
      for (let tries = 0; tries < 50 && open() > 0; tries++) await wait(100)
      reading.panelCount = open()
    }`,
}

/** Reads the page that is open. */
export function readPageScript(page: PageId): string {
  // The order is fixed, as each fragment uses constants of the one before. If another page is open
  // or something covers this one, the script returns before the part for the page, which would
  // otherwise look for elements that aren't there. Pages without a part get an empty string. The
  // function is async because the part for `mods` awaits: it clicks Details, polls up to 30 times
  // 100 ms for the dialog, reads it, closes it, and counts what is left after at most 5 s. That
  // comes last, so the dialog can't disturb the other measurements. Of 60 mods, only the first 24
  // are expected as cards.
  return `(async () => {
    ${READ_TEXTS}
    ${READ_ANY_PAGE}
    if (reading.landedPage !== ${JSON.stringify(page)}) return reading
    ${PARTS[page] ?? ''}
    return reading
  })()`
}

/**
 * Opens a page and reads it. From then on, the page notes whatever jumps in it by itself: `READ_JUMPS` returns that.
 */
export function PROBE(page: PageId, dwellMs: number): string {
  // The observer starts only after the page was opened, and without `buffered`, so earlier shifts
  // aren't delivered. Shifts soon after input are skipped, as are nodes outside the live page or
  // without a class. A move from y 100 to 130 and x 0 to 4 counts as 30 px and is noted; one of 10
  // px isn't. `watch` is kept on `globalThis`, because `READ_JUMPS` runs as a separate script and
  // needs the same observer, list and `note`. After `dwellMs`, loading may take another 200 times
  // 100 ms; then the page is read even if it is still busy.
  return `(async () => {
    await ${openPageScript(page)}
    const watch = { opened: performance.now(), jumps: [] }
    watch.note = entries => {
      for (const { hadRecentInput, sources } of entries) {
        if (hadRecentInput) continue
        for (const { node, previousRect, currentRect } of sources) {
          // It has only appeared or disappeared.
          if (previousRect.width === 0 || currentRect.width === 0) continue
          const px = Math.round(Math.max(Math.abs(currentRect.y - previousRect.y), Math.abs(currentRect.x - previousRect.x)))
          const element = node?.closest?.('${LIVE_PAGE}') && node.getAttribute('class')
          if (px >= ${LARGEST_JUMP} && element) watch.jumps.push({ element, px })
        }
      }
    }
    watch.observer = new PerformanceObserver(list => watch.note(list.getEntries()))
    watch.observer.observe({ type: 'layout-shift' })
    globalThis.inspectedJumps = watch
    await new Promise(done => setTimeout(done, ${dwellMs}))
    for (let tries = 0; tries < ${BUSY_MS / 100} && document.querySelector('${LOADING}'); tries++) await new Promise(done => setTimeout(done, 100))
    return await ${readPageScript(page)}
  })()`
}

/** Some parts of a page wait for an answer, and jump only when it comes. So this waits, too. */
export const READ_JUMPS = `(async () => {
  const { opened, jumps, note, observer } = globalThis.inspectedJumps
  await new Promise(done => setTimeout(done, opened + ${WATCHED_MS} - performance.now()))
  note(observer.takeRecords())
  observer.disconnect()
  return jumps
})()`

/** The card of the play button cuts off whatever doesn't fit in it. */
const READ_PLAY_BUTTON = `
  const play = page.querySelector('.play__button')
  const { left, right } = page.querySelector('.hero').getBoundingClientRect()
  const { left: from, right: to, width: needed } = play.getBoundingClientRect()
  const visible = Math.round(Math.min(right, to) - Math.max(left, from))
  if (visible < needed - 1) cutOff.push({ element: nameOf(play), visible, needed, text: play.textContent.trim() })`

/** Reads what matters at any width. */
export function readNarrowScript(page: PageId): string {
  // Nothing here awaits, so the result is there at once. Unlike `readPageScript`, it doesn't check
  // which page is open: `page` only decides whether the play button is measured, which needs
  // `.hero` and `.play__button`. That fragment adds to `cutOff`, so it has to stand after
  // `READ_TEXTS`, which creates the list, and before the return. With a card from 0 to 400 and a
  // button from 100 to 420, 300 of 320 px are visible, and the button is reported; a difference of
  // up to 1 px is let through. `contentWidth` takes the larger of two widths, since either the
  // page or its inner element can overflow.
  return `(() => {
    ${READ_TEXTS}
    ${page === 'home' ? READ_PLAY_BUTTON : ''}
    return {
      contentWidth: Math.max(page.scrollWidth, inner.scrollWidth),
      viewportWidth: page.clientWidth,
      cutOff,
      findingsB: overlapping.slice(0, 10),
      percentFindings: shortened,
      cutButtons,
      piled,
      ratioChecks,
    }
  })()`
}
