/** The rules that every page must keep. They judge what the inspection has read from the page. */
import { roundTenth } from './kit.js'
import type { Reading } from './types.js'

interface Verdict {
  failures: string[]
  warnings: string[]
}

/**
 * A rule returns nothing and reports through the callbacks, so it can report several things or
 * none. Rules that need just the reading and fail leave out the other parameters; judgeLanding
 * uses all four.
 */
type Rule = (
  reading: Reading,
  fail: (text: string) => void,
  warn: (text: string) => void,
  page: string,
) => void

const SHARE_OF_WIDTH = 0.7

/**
 * Applies each rule to each page and puts the name of the page before the text. RULES is declared
 * further down, so this can't be called before the module has finished loading.
 */
export function judgePages(pages: Record<string, Reading>): Verdict {
  const failures: string[] = []
  const warnings: string[] = []
  for (const [page, reading] of Object.entries(pages)) {
    for (const rule of RULES) {
      rule(
        reading,
        text => failures.push(`${page}: ${text}`),
        text => warnings.push(`${page}: ${text}`),
        page,
      )
    }
  }
  return { failures, warnings }
}

/** Like the three functions below, this also judges narrow windows. */
export function judgeButtons({ cutButtons = [], piled = [] }: Reading, fail: (text: string) => void): void {
  // A list that is absent counts as empty and passes. The default replaces undefined but not null,
  // on which the loop would throw; this holds for the other rules with such defaults too.
  for (const { name, percent } of cutButtons) fail(`only ${percent} % of the button "${name}" can be seen`)
  for (const { name, other } of piled) fail(`the buttons "${name}" and "${other}" are on top of each other`)
}

export function judgeOverlaps({ findingsB = [] }: Reading, fail: (text: string) => void): void {
  for (const { element, detail, text } of findingsB)
    fail(`${element} and another text overlap (${detail}): "${text}"`)
}

export function judgeShares({ percentFindings = [] }: Reading, fail: (text: string) => void): void {
  // The fraction runs from 0 to 1 and is shown in percent: 0.456 becomes 46 %.
  for (const { element, fraction, text } of percentFindings) {
    fail(
      `${element} shows only ${Math.round(fraction * 100)} % of its text, and no tooltip has the rest: "${text}"`,
    )
  }
}

export function judgeWidths({ ratioChecks = [] }: Reading, fail: (text: string) => void): void {
  for (const { value, reference } of ratioChecks) {
    // Zero is a valid value and has to be judged, so null and undefined are tested by name. A
    // reference of zero gives nothing to compare with and is skipped.
    if (value === null || value === undefined || !reference) continue
    // With 1000 px of room the limit is 700: content of 699 px fails, and content of 700 px
    // passes.
    if (value < SHARE_OF_WIDTH * reference)
      fail(`the content takes ${value} px of the ${reference} px it has`)
  }
}

/**
 * The order here is the order of the messages for a page. A part that is missing from the reading
 * makes its rule pass, with one exception: judgeLanding fails on an empty reading, because no
 * landed page is known. The named functions are hoisted, so they can be listed before they are
 * declared.
 */
const RULES: readonly Rule[] = [
  ({ pxFindings = [] }, fail) => {
    for (const { label, px } of pxFindings) fail(`${label} is too small to read: ${Math.round(px)}px`)
  },
  ({ findingsA = [] }, fail) => {
    for (const { element, detail, text } of findingsA)
      fail(`${element} cuts off its text (${detail}): "${text}"`)
  },
  judgeButtons,
  judgeOverlaps,
  ({ faint = [] }, fail) => {
    for (const { element, percent, text } of faint)
      fail(`${element} is too faint to read, at ${percent} %: "${text}"`)
  },
  ({ jumps = [] }, fail) => {
    for (const { element, px } of jumps) fail(`.${element} jumps by ${px} px after the page has opened`)
  },
  ({ loading = [] }, fail) => {
    // Names the first entry alone, although several things may still be loading.
    if (loading.length > 0) fail(`it never stops loading (${loading[0]})`)
  },
  ({ marked }, fail) => {
    if (marked && marked.here !== marked.there) fail(`the navigation shows that "${marked.there}" is open`)
  },
  judgeShares,
  judgeWidths,
  ({ timing }, fail) => {
    if (!timing) return
    // The duration is looked at when something is active and motion isn't off. "200ms" passes and
    // "0.2s" fails; if neither duration is known, the empty text fails too.
    const { mode, activeCount, duration, fallbackDuration } = timing
    if (mode === 'off') fail('nothing on it moves, because motion is off')
    else if (activeCount > 0 && !String(duration ?? fallbackDuration ?? '').endsWith('ms')) {
      fail('a duration in the style sheets is not in milliseconds')
    }
  },
  ({ cappedCount = 0 }, fail) => {
    // Up to two such buttons are accepted, so three are the first number that is reported.
    if (cappedCount > 2) fail(`${cappedCount} buttons in its header look like the main one`)
  },
  ({ labelledFindings = [] }, fail) => {
    if (labelledFindings.length === 0) return
    const labels = labelledFindings.map(({ label }: Reading) => `"${label}"`)
    fail(`controls without a name: ${labels.join(', ')}`)
  },
  judgeLanding,
  ({ textFindings = [] }, fail) => {
    if (textFindings.length > 0) fail(`shows text that players should never see: ${textFindings.join(', ')}`)
  },
  ({ tally }, fail) => {
    if (tally?.count > 0) fail(`${tally.count} pictures are missing`)
  },
  judgeFrame,
  ({ targetSet, pageCount }, fail) => {
    if (!targetSet) return
    // The checks form a chain that stops at the first fault. Their order protects the later ones:
    // the size of the icon can be read only once it is known that there is one.
    const { count, first, otherCount } = targetSet
    if (count === 0) fail('there is no button to choose a file')
    else if (!first) fail('the button to choose a file has no icon')
    else if (!first.ready) fail(`the button to choose a file can't be used (${first.detail})`)
    else if (first.h < 14 || first.w < 14) fail(`the icon of the button is tiny: ${first.w}x${first.h}`)
    // Judged apart from the chain above, so a page can fail on both. A missing pageCount counts as
    // zero, but a missing otherCount doesn't and lets the page pass.
    if (otherCount === 0 && (pageCount ?? 0) === 0)
      fail('it shows neither reports nor a note that there are none')
  },
  ({ listing }, fail) => {
    if (!listing?.applies) return
    const { rowCount, shown, expected, names = [], errorCount, shownB, expectedB } = listing
    if (rowCount === 0) fail('no mod is listed')
    // The names in the message help to see which mods were found. Without any, it says "none".
    if (shown !== expected) {
      fail(`${shown} mods are listed, but the summary says ${expected} (${names.join(', ') || 'none'} …)`)
    }
    if (errorCount > 0) fail(`${errorCount} mods can't be read`)
    if (shownB !== expectedB) fail(`${shownB} mods are marked as switched off instead of ${expectedB}`)
  },
  ({ sizedItems = [] }, fail) => {
    // The size matters only for an icon that can be seen, and a missing picture only for one that
    // is large enough, so an icon causes one failure at most.
    for (const { present, label, w, h, fault } of sizedItems) {
      if (!present) fail(`the icon of ${label} can't be seen`)
      else if (w < 8 || h < 8) fail(`an icon is tiny: ${w}x${h}`)
      else if (fault) fail(`an icon has no picture ("${fault}")`)
    }
  },
  ({ barItems = [] }, fail) => {
    // The kind is judged on its own, and of the other faults only the first is reported. The
    // height may be up to 0.4 of the row: in a row of 50 px, 20 px pass and 21 px fail. Without a
    // reference above zero, the height has no upper limit.
    for (const { kind, present, label, w, h, stateA, stateB, reference } of barItems) {
      if (kind !== 'bar') fail(`a bar is of the wrong kind: ${kind}`)
      if (!present) fail(`a bar can't be seen (${label})`)
      else if (w < 24 || h < 6) fail(`a bar is too small: ${w}x${h}`)
      else if (stateA !== 'visible') fail(`a bar is ${stateA}`)
      else if (stateB === 'none') fail('a bar is not drawn')
      else if (reference > 0 && h > 0.4 * reference) fail(`a bar is ${h} px high in a row of ${reference} px`)
    }
  },
  ({ counters }, fail) => {
    if (counters?.countA > 0) fail(`${counters.countA} ids of elements are used twice`)
    if (counters?.countB > 0) fail(`${counters.countB} buttons are inside other buttons`)
  },
  ({ wideItem }, fail) => {
    // Pages without such a field are passed over. The kind and the remaining checks are separate,
    // so one field can cause two failures.
    if (!wideItem) return
    const { kind, present, label, w, h } = wideItem
    if (kind !== 'search') fail(`a field is of the wrong kind: ${kind}`)
    else if (!present) fail(`${label} can't be seen`)
    else if (h < 16 || w < 48) fail(`the search field is too small: ${w}x${h}`)
  },
  ({ textSamples = [] }, fail) => {
    for (const { kind, text, fraction, label } of textSamples) {
      // A sample without a kind counts as text. Only the first 60 characters go into the message,
      // which keeps it short.
      if (kind !== undefined && kind !== 'text') fail(`a sample isn't text: ${String(text).slice(0, 60)}`)
      if (fraction > 0.15) fail(`too much text is cut off: ${label}`)
    }
  },
  ({ pair }, fail) => {
    if (!pair) return
    // Content of 1010 px in a window part of 1000 px fails, while equal widths pass.
    if (pair.left > pair.right) fail(`it scrolls sideways: ${pair.left} px wide in ${pair.right} px`)
    if (pair.scale !== 1) fail(`it is zoomed: ${pair.scale}`)
  },
  judgePanel,
  ({ styledShift }, fail) => {
    // The style is compared as a string, as computed styles are. Something fully transparent isn't
    // judged, and up to 2 px in either direction are tolerated.
    if (!styledShift || styledShift.style === '0' || Math.abs(styledShift.shift) <= 2) return
    fail(`${styledShift.name} isn't in its place at ${styledShift.detail}`)
  },
  ({ trackedItems = [] }, fail) => {
    for (const { label, measure } of trackedItems) {
      // Without a measurement there is nothing to take apart below, so the loop goes on with the
      // next item.
      if (!measure) {
        fail(`nothing shows the choice in "${label}"`)
        continue
      }
      // Unlike in the rule above, an opacity of "0" is a failure here, because a mark that can't
      // be seen doesn't show the choice. Its place is then no longer judged.
      const { w, style, dx, dy } = measure
      if (w < 8 || style === '0')
        fail(`the mark of the choice in ${label} can't be seen (${w} px, opacity ${style})`)
      else if (Math.abs(dx) > 2 || Math.abs(dy) > 2)
        fail(`the mark of the choice in ${label} is off by ${dx},${dy}`)
    }
  },
]

/**
 * Judges whether the page that was asked for is the one that opened, and whether it is the only
 * one shown.
 */
function judgeLanding(
  reading: Reading,
  fail: (text: string) => void,
  warn: (text: string) => void,
  page: string,
) {
  // The default of 1 lets a reading without this count pass the last check.
  const { clickedLabels, failed, landedPage, landingDetail, singleCount = 1 } = reading
  // The page walk sets these labels when its own clicks opened another page. The different page is
  // then expected, so this is a warning and the rest is skipped.
  if (clickedLabels) {
    warn(`a click on ${clickedLabels.join(', ')} led to ${landedPage ?? 'no page'}`)
    return
  }
  // A reading that failed has no landed page either, so the second message would only repeat the
  // trouble.
  if (failed === true) fail('could not be read')
  else if (landedPage !== page) {
    const detail = landingDetail ? ` (${JSON.stringify(landingDetail.value)})` : ''
    fail(`opened ${JSON.stringify(landedPage)} instead${detail}`)
  }
  if (singleCount !== 1) fail(`${singleCount} pages are shown at the same time`)
}

/**
 * Judges the play button: its icon, the ring around it and its two lines of text.
 */
function judgeFrame({ frame }: Reading, fail: (text: string) => void): void {
  if (!frame) return
  const { offsetX, offsetY, inner, innerOffsetX, innerOffsetY, outer, lower, upper, mark, markAlt } = frame
  // True if at least one offset is beyond the limit in either direction: with a limit of 1.5, the
  // offsets -2 and 0 are off. A missing offset counts as zero.
  const off = (limit: number, ...offsets: unknown[]): boolean =>
    offsets.some(offset => Math.abs(Number(offset ?? 0)) > limit)
  if (off(1, offsetX, offsetY)) fail(`the icon of the play button is off centre by ${offsetX},${offsetY}`)
  if (inner && off(1.5, innerOffsetX, innerOffsetY)) {
    fail(
      `a ring of the play button is off by ${innerOffsetX},${innerOffsetY} (${inner.w}x${inner.h} around ${outer.w})`,
    )
  }
  // The small text may reach half a pixel into the large one. If that one begins at 10 and is 20
  // high, it ends at 30: a small text at 29.5 passes, and one at 29 fails.
  if (lower && upper && lower.y < upper.y + upper.h - 0.5) {
    fail(
      `the small text of the play button begins at ${lower.y}, inside the large one (to ${roundTenth(upper.y + upper.h)})`,
    )
  }
  if (mark?.flagged || markAlt?.flagged) fail(`the text of the play button doesn't fit: "${mark.label}"`)
}

/**
 * The checks here don't exclude each other, so details that are too large and empty at the same
 * time cause both failures.
 */
function judgePanel({ closablePanel, panelCount }: Reading, fail: (text: string) => void): void {
  if (!closablePanel) return
  const { present, rect, entries = [], parts = [], pxParts = [], extras = [], texts = [] } = closablePanel
  if (!present) fail(`the details don't fit into the window: ${rect.w}x${rect.h} (at ${rect.x},${rect.y})`)
  if (entries.length === 0) fail('the details are empty')
  // One part can cause three failures, since its width, its fault and its amount are judged
  // separately.
  for (const { marked, name, detail, fault, amount } of parts) {
    if (marked) fail(`in the details, ${name} is too wide: ${detail}`)
    if (fault) fail(`in the details, a part ${fault}`)
    // The test for a number comes first, so parts without a measured width pass.
    if (typeof amount === 'number' && amount < 80) fail(`a part of the details is only ${amount} px wide`)
  }
  for (const { label, px } of pxParts) fail(`in the details, ${label} is too small to read: ${px}px`)
  if (extras.length > 0) fail(`pictures of the details are missing (${extras.join(', ')})`)
  // The whole text has to match, apart from upper and lower case: "CLOSE" is accepted, and "Close
  // details" isn't.
  if (!texts.some((text: string) => text.toLowerCase() === 'close'))
    fail('the details have no "Close" button')
  if (panelCount > 0) fail('the details stay open after a click on "Close"')
}
