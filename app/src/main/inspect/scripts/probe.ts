/** Opens a page, lets it settle and reads from it everything that the page rules judge. */
import type { PageId } from '../../../shared/records/shell.js'
import { LIVE_PAGE } from './page.js'

/** Found out about the text and the controls of any page, at any width. */
export const READ_TEXTS = `
  const page = document.querySelector('${LIVE_PAGE}') ?? document.body
  const nameOf = node => '.' + ((node.getAttribute?.('class') || node.tagName.toLowerCase()).trim().split(/\\s+/).join('.'))
  const shorten = text => text.trim().replace(/\\s+/g, ' ').slice(0, 80)
  const shows = node => {
    const box = node.getBoundingClientRect()
    return box.width > 0 && box.height > 0 && node.checkVisibility({ opacityProperty: true, visibilityProperty: true })
  }
  const roots = [page, document.getElementById('sidebar'), document.getElementById('titlebar')].filter(Boolean)
  const texts = []
  for (const root of roots) {
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
    for (let node = walker.nextNode(); node && texts.length < 2500; node = walker.nextNode()) {
      const parent = node.parentElement
      if (!node.data.trim() || !parent || !shows(parent) || parent.closest('.sr-only, [aria-hidden="true"], svg, option')) continue
      texts.push({ node, parent, text: shorten(node.data) })
    }
  }
  const rangeOf = node => {
    const range = document.createRange()
    range.selectNodeContents(node)
    return range.getBoundingClientRect()
  }
  const clipped = []
  const truncated = []
  const lines = new Map()
  for (const { parent, text } of texts) {
    if (lines.has(parent)) continue
    const style = getComputedStyle(parent)
    const hides = style.overflowX === 'hidden' || style.overflowX === 'clip'
    const cut = hides && parent.scrollWidth > parent.clientWidth + 1
    lines.set(parent, cut)
    if (!cut) continue
    const ellipsis = style.textOverflow === 'ellipsis' || style.webkitLineClamp !== 'none'
    const told = parent.closest('[data-tip], [title], [aria-label]')
    const entry = { element: nameOf(parent), visible: parent.clientWidth, needed: parent.scrollWidth, text }
    if (!ellipsis) clipped.push(entry)
    else if (!told) truncated.push({ element: entry.element, fraction: parent.clientWidth / parent.scrollWidth, text })
  }
  const inner = page.querySelector('.page__inner') ?? page
  const widths = [...inner.children].filter(shows).map(node => node.getBoundingClientRect())
  const style = getComputedStyle(inner)
  const room = inner.clientWidth - parseFloat(style.paddingLeft) - parseFloat(style.paddingRight)
  const used = widths.length === 0 ? null : Math.max(...widths.map(box => box.right)) - Math.min(...widths.map(box => box.left))
  const ratioChecks = [{ value: used === null ? null : Math.round(used), reference: Math.round(room) }]`

const READ_ANY_PAGE = `
  const small = []
  const overlapping = []
  const wrong = []
  for (const { parent, text } of texts) {
    const px = parseFloat(getComputedStyle(parent).fontSize)
    if (px < 11) small.push({ label: nameOf(parent), px })
    if (/\\b(undefined|NaN|\\[object Object\\])\\b/.test(text)) wrong.push(text)
  }
  const boxes = texts
    .filter(({ parent }) => page.contains(parent))
    .map(entry => ({ ...entry, box: rangeOf(entry.node) }))
    .filter(({ box }) => box.bottom > 0 && box.top < innerHeight && box.width > 0)
    .slice(0, 400)
  for (const [place, one] of boxes.entries()) {
    for (const other of boxes.slice(place + 1)) {
      const width = Math.min(one.box.right, other.box.right) - Math.max(one.box.left, other.box.left)
      const height = Math.min(one.box.bottom, other.box.bottom) - Math.max(one.box.top, other.box.top)
      if (width < 4 || height < 4 || one.parent === other.parent) continue
      const smaller = Math.min(one.box.width * one.box.height, other.box.width * other.box.height)
      if (width * height < smaller * 0.3) continue
      // What is covered on purpose lies below something that can't be seen through.
      const x = Math.max(one.box.left, other.box.left) + width / 2
      const y = Math.max(one.box.top, other.box.top) + height / 2
      const stack = document.elementsFromPoint(x, y)
      if (!stack.includes(one.parent) || !stack.includes(other.parent)) continue
      overlapping.push({ element: nameOf(one.parent), detail: nameOf(other.parent), text: one.text })
    }
  }
  const controls = [...document.querySelectorAll('button, a[href], input, select, textarea, [role="button"], [role="switch"]')]
  const nameless = controls.filter(node => {
    if (!shows(node)) return false
    const labels = [...(node.labels ?? [])].map(label => label.textContent).join('')
    const named = document.getElementById(node.getAttribute('aria-labelledby') ?? '')?.textContent
    const inside = [...node.querySelectorAll('img[alt]')].map(image => image.alt).join('')
    return !(node.getAttribute('aria-label') || labels || named || node.textContent.trim() || inside || node.title)
  })
  const ids = [...document.querySelectorAll('[id]')].map(({ id }) => id)
  const rules = []
  for (const sheet of document.styleSheets) {
    const visit = list => {
      for (const rule of list) {
        if (rule.style) for (const name of rule.style) if (name.startsWith('--dur-')) rules.push(rule.style.getPropertyValue(name).trim())
        if (rule.styleSheet) visit(rule.styleSheet.cssRules)
        else if (rule.cssRules) visit(rule.cssRules)
      }
    }
    try { visit(sheet.cssRules) } catch {}
  }
  const marker = document.querySelector('.nav__marker')
  const current = document.querySelector('#sidebar [aria-current="page"]')
  const middle = node => { const box = node.getBoundingClientRect(); return box.top + box.height / 2 }
  const live = document.querySelectorAll('${LIVE_PAGE}')
  const cut = [...lines.values()].filter(Boolean).length
  const reading = {
    landedPage: live[0]?.dataset.page ?? null,
    singleCount: live.length,
    pxFindings: small,
    findingsA: clipped.map(({ element, visible, needed, text }) => ({ element, detail: visible + ' of ' + needed + ' px', text })),
    findingsB: overlapping.slice(0, 10),
    percentFindings: truncated,
    ratioChecks,
    timing: {
      mode: document.documentElement.dataset.motion ?? '',
      activeCount: rules.length,
      duration: rules.find(value => !value.endsWith('ms')) ?? rules[0] ?? '0ms',
    },
    cappedCount: page.querySelectorAll('.page-head .btn--primary').length,
    labelledFindings: nameless.map(node => ({ label: nameOf(node) })),
    textFindings: wrong,
    tally: { count: [...document.images].filter(image => image.complete && image.naturalWidth === 0 && shows(image)).length },
    counters: {
      countA: ids.length - new Set(ids).size,
      countB: document.querySelectorAll('button button, button a[href], a[href] button').length,
    },
    textSamples: [{ kind: 'text', text: '', fraction: lines.size === 0 ? 0 : cut / lines.size, label: cut + ' of ' + lines.size + ' lines' }],
    pair: {
      left: Math.max(document.documentElement.scrollWidth, page.scrollWidth - page.clientWidth + innerWidth),
      right: innerWidth,
      scale: visualViewport?.scale ?? 1,
    },
    sizedItems: [...document.querySelectorAll('#sidebar .nav > svg')].map(node => {
      const { width, height } = node.getBoundingClientRect()
      const symbol = node.querySelector('use')?.getAttribute('href') ?? ''
      return {
        present: shows(node),
        label: node.parentElement.textContent.trim(),
        w: Math.round(width),
        h: Math.round(height),
        fault: symbol.startsWith('#') && document.getElementById(symbol.slice(1)) ? '' : symbol || 'no symbol',
      }
    }),
    ...(marker && current && {
      styledShift: {
        style: getComputedStyle(marker).opacity,
        shift: Math.round((middle(marker) - middle(current)) * 10) / 10,
        name: 'the mark of the navigation',
        detail: current.textContent.trim(),
      },
    }),
    trackedItems: [...page.querySelectorAll('.segmented')].filter(shows).map(node => {
      const glow = node.querySelector('.segmented__glow')
      const chosen = node.querySelector('[aria-checked="true"], [aria-pressed="true"], [aria-selected="true"]')
      const label = node.getAttribute('aria-label') ?? nameOf(node)
      if (!glow || !chosen) return { label }
      const [one, other] = [glow.getBoundingClientRect(), chosen.getBoundingClientRect()]
      const measure = {
        w: Math.round(one.width),
        style: getComputedStyle(glow).opacity,
        dx: Math.round((one.left - other.left) * 10) / 10,
        dy: Math.round((one.top - other.top) * 10) / 10,
      }
      return { label, measure }
    }),
  }`

/** What only one page has. */
const PARTS: Partial<Record<PageId, string>> = {
  home: `
    const play = page.querySelector('.play')
    const press = play?.querySelector('.play__button')
    if (press) {
      const centre = box => [box.left + box.width / 2, box.top + box.height / 2]
      const tenth = value => Math.round(value * 10) / 10
      const outer = press.getBoundingClientRect()
      const ring = play.querySelector('.play__ring--inner').getBoundingClientRect()
      const glyph = play.querySelector('.play__glyph').getBoundingClientRect()
      const label = play.querySelector('.play__label').getBoundingClientRect()
      const sub = play.querySelector('.play__sub')
      const [x, y] = centre(outer)
      reading.frame = {
        offsetX: tenth(centre(glyph)[0] - x),
        offsetY: 0,
        inner: { w: Math.round(ring.width), h: Math.round(ring.height) },
        innerOffsetX: tenth(centre(ring)[0] - x),
        innerOffsetY: tenth(centre(ring)[1] - y),
        outer: { w: Math.round(outer.width) },
        ...(sub && shows(sub) && {
          lower: { y: sub.getBoundingClientRect().top },
          upper: { y: label.top, h: label.height },
        }),
        mark: { flagged: press.scrollWidth > press.clientWidth + 1, label: press.textContent.trim() },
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
      ...(symbol && {
        first: { ready: !choose[0].disabled, detail: choose[0].textContent.trim(), w: symbol.width, h: symbol.height },
      }),
      otherCount: page.querySelectorAll('.scan-drop').length,
    }`,
  mods: `
    const cards = [...page.querySelectorAll('.mod-card')]
    const told = Number(/\\d+/.exec(page.querySelector('.mods__summary')?.textContent ?? '')?.[0])
    const broken = cards.filter(card => card.dataset.error).length
    reading.listing = {
      applies: true,
      rowCount: cards.length,
      shown: cards.length,
      expected: told,
      names: cards.slice(0, 5).map(card => card.querySelector('.mod-card__name')?.textContent ?? ''),
      errorCount: broken,
      shownB: broken,
      expectedB: 0,
    }
    const search = page.querySelector('.input--search')
    const field = search?.getBoundingClientRect()
    reading.wideItem = {
      kind: 'search',
      present: Boolean(search && shows(search)),
      label: 'the search field',
      w: Math.round(field?.width ?? 0),
      h: Math.round(field?.height ?? 0),
    }
    const opener = [...page.querySelectorAll('.mod-card button')].find(node => node.textContent.trim() === 'Details')
    if (opener) {
      opener.click()
      let dialog = null
      for (let tries = 0; tries < 30 && !dialog; tries++) {
        await new Promise(done => setTimeout(done, 100))
        dialog = document.querySelector('[data-dialog="mod-details"]')
      }
      await new Promise(done => setTimeout(done, 350))
      const box = dialog?.getBoundingClientRect() ?? { width: 0, height: 0, left: 0, top: 0, right: 0, bottom: 0 }
      const buttons = [...(dialog?.querySelectorAll('button') ?? [])]
      reading.closablePanel = {
        present: box.width > 0 && box.left >= 0 && box.top >= 0 && box.right <= innerWidth && box.bottom <= innerHeight,
        rect: { w: Math.round(box.width), h: Math.round(box.height), x: Math.round(box.left), y: Math.round(box.top) },
        entries: [...(dialog?.querySelectorAll('dt, .kv > *') ?? [])].map(node => node.textContent),
        parts: [...(dialog?.querySelectorAll('section') ?? [])].map(node => ({
          marked: node.scrollWidth > node.clientWidth + 1,
          name: node.querySelector('h3')?.textContent ?? nameOf(node),
          detail: node.clientWidth + ' of ' + node.scrollWidth + ' px',
          fault: /undefined|NaN/.test(node.textContent) ? 'shows a wrong value' : '',
          amount: node.getBoundingClientRect().width,
        })),
        pxParts: [...(dialog?.querySelectorAll('p, dt, dd, h3, button') ?? [])]
          .map(node => ({ label: nameOf(node), px: parseFloat(getComputedStyle(node).fontSize) }))
          .filter(({ px }) => px < 11),
        extras: [...(dialog?.querySelectorAll('img') ?? [])].filter(image => image.complete && !image.naturalWidth).map(nameOf),
        texts: buttons.map(node => (node.getAttribute('aria-label') ?? node.textContent).trim()),
      }
      buttons.find(node => node.textContent.trim() === 'Close')?.click()
      await new Promise(done => setTimeout(done, 450))
      reading.panelCount = document.querySelectorAll('.modal').length
    }`,
}

export function PROBE(page: PageId, dwellMs: number): string {
  return `(async () => {
    const router = await import('/js/app/router.js')
    await Promise.race([router.go(${JSON.stringify(page)}), new Promise(done => setTimeout(done, 6000))])
    await new Promise(done => setTimeout(done, ${Number(dwellMs)}))
    ${READ_TEXTS}
    ${READ_ANY_PAGE}
    if (reading.landedPage !== ${JSON.stringify(page)}) return reading
    ${PARTS[page] ?? ''}
    return reading
  })()`
}

export const NARROW_READING = `(() => {
  ${READ_TEXTS}
  return {
    contentWidth: Math.max(page.scrollWidth, inner.scrollWidth),
    viewportWidth: page.clientWidth,
    cutOff: clipped,
    percentFindings: truncated,
    ratioChecks,
  }
})()`
