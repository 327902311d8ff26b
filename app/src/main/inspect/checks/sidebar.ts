/**
 * Checks the navigation in both its widths: nothing overflows, everything has a name, and the first width
 * comes back.
 */
import { fieldsOf, roundTenth } from '../kit.js'
import type { CheckResult, Evaluate, Pause } from '../types.js'

interface Measure {
  /**
   * How far the content is wider than the box, in px. READ gives 0 for a node whose clientWidth is
   * 0, such as an inline or hidden one, because the difference would mean nothing there.
   */
  overflow: number
  cls: string
}

interface Item {
  own?: Measure
  inner?: Measure
  /**
   * Descendants of the item, without those inside an svg and without those whose own style cuts
   * text with an ellipsis. That exception doesn't hold for own and inner, which are measured
   * whatever their style.
   */
  more?: Measure[]
  /**
   * Number of different rounded tops among the rectangles of the name's text, so two pieces side
   * by side on one line count once. It is 1 if there is no name.
   */
  lines: number
  /**
   * display is also 'none' when the name isn't visible for another reason, such as a hidden
   * ancestor.
   */
  name?: { w: number; display: string }
  mark?: { w: number; centre: number }
  centre: number
}

interface RailIcon {
  shown?: boolean
  centre: number
  name: string
  cls: string
  w: number
}

interface Control {
  w: number
  /**
   * Opacity of the first text in the control that isn't empty. It is '0' if there is no such text
   * or if it isn't visible, so a control with only an icon passes as having faded its text.
   */
  opacity: string
  laidOut: boolean
  label: string
  name: string
  tag: string
  cls: string
}

interface SidebarState {
  /**
   * If this is true, the page has sent nothing but this flag and empty lists, and the other fields
   * are undefined in spite of their types.
   */
  missing: boolean
  collapsed: boolean
  width: number
  instance: Item | null
  account: Item | null
  create: { hidden: boolean; opacity: string; w: number } | null
  icons: RailIcon[]
  /**
   * Middle of the area inside the borders, not of the whole box. With the bar at 0, no left
   * border, 64 px inside and a right border of 1 px, this is 32, while the middle of the box would
   * be 32.5.
   */
  railCentre: number
  controls: Control[]
  labels: { text: string; w: number; display: string; opacity: string }[]
}

/**
 * Waited before each reading, so that a change of width started by TOGGLE can come to rest before
 * positions are taken.
 */
const SETTLE_MS = 750
/**
 * scrollWidth and clientWidth are whole numbers, so a difference of 1 px can be mere rounding. The
 * first difference that counts is 2.
 */
const OVERFLOW = 1.5

/**
 * Runs in the page and returns plain values only. The compiler doesn't look into this string, so a
 * field changed here must be changed by hand in SidebarState too. Whether the bar is narrow is
 * read from the data of the shell, not derived from the width, which lets checkSidebar compare the
 * two.
 */
const READ = `(() => {
  const bar = document.getElementById('sidebar')
  if (!bar) return { missing: true, icons: [], controls: [], labels: [] }
  const collapsed = document.getElementById('shell').dataset.collapsed === 'true'
  const centreOf = node => { const box = node.getBoundingClientRect(); return box.left + box.width / 2 }
  const measure = node => ({ overflow: node.clientWidth ? Math.max(0, node.scrollWidth - node.clientWidth) : 0, cls: node.className })
  // A text that is shortened with dots and has the rest in a tooltip doesn't overflow.
  const cuts = node => getComputedStyle(node).textOverflow === 'ellipsis'
  const item = (selector, nameSelector, markSelector) => {
    const node = bar.querySelector(selector)
    if (!node) return null
    const name = node.querySelector(nameSelector)
    const mark = node.querySelector(markSelector)
    const range = document.createRange()
    if (name) range.selectNodeContents(name)
    const lines = name ? new Set([...range.getClientRects()].map(box => Math.round(box.top))).size : 1
    return {
      own: measure(node),
      inner: node.firstElementChild && measure(node.firstElementChild),
      more: [...node.querySelectorAll('*')].filter(part => !part.closest('svg') && !cuts(part)).map(measure),
      lines,
      name: name && { w: Math.round(name.getBoundingClientRect().width), display: getComputedStyle(name).display === 'none' || !name.checkVisibility() ? 'none' : getComputedStyle(name).display },
      mark: mark && { w: Math.round(mark.getBoundingClientRect().width), centre: centreOf(mark) },
      centre: centreOf(node),
    }
  }
  const create = bar.querySelector('.sidebar__full')
  const box = bar.getBoundingClientRect()
  return {
    missing: false,
    collapsed,
    width: Math.round(box.width),
    instance: item('.instance-card', '.instance-card__name', '.instance-card__icon'),
    account: item('.account-chip', '.account-chip__name', '.avatar'),
    create: create && {
      hidden: create.getBoundingClientRect().bottom > innerHeight || create.getBoundingClientRect().width === 0,
      opacity: getComputedStyle(create).opacity,
      w: Math.round(create.getBoundingClientRect().width),
    },
    icons: [...bar.querySelectorAll('.nav > svg')].map(node => ({
      shown: node.checkVisibility(),
      centre: centreOf(node),
      name: node.parentElement.textContent.trim(),
      cls: node.parentElement.className,
      w: Math.round(node.getBoundingClientRect().width),
    })),
    railCentre: box.left + bar.clientLeft + bar.clientWidth / 2,
    controls: [...bar.querySelectorAll('button, [role="button"]')].map(node => {
      const text = [...node.querySelectorAll('.nav__label, .account-chip__body, .instance-card__body, :scope > span')].find(part => part.textContent.trim())
      return {
        w: Math.round(node.getBoundingClientRect().width),
        opacity: text ? (text.checkVisibility() ? getComputedStyle(text).opacity : '0') : '0',
        laidOut: Boolean(text && text.getBoundingClientRect().width > 1),
        label: text?.textContent.trim() ?? '',
        name: node.getAttribute('aria-label') ?? node.getAttribute('title') ?? '',
        tag: node.tagName.toLowerCase(),
        cls: node.className,
      }
    }),
    labels: [...bar.querySelectorAll('.sidebar__label')].map(node => ({
      text: node.textContent.trim(),
      w: Math.round(node.getBoundingClientRect().width),
      display: getComputedStyle(node).display,
      opacity: getComputedStyle(node).opacity,
    })),
  }
})()`

/**
 * The result only tells whether there was a button to click. Whether the click had an effect shows
 * in the next reading.
 */
const TOGGLE = `(() => { const button = document.querySelector('.sidebar__collapse'); button?.click(); return Boolean(button) })()`

/**
 * Reads the navigation as it is, after one press of its button and after a second press, then
 * judges each of the three readings. It works from either starting width, because the narrow and
 * the wide reading are picked by their flag and not by their order.
 */
export async function checkSidebar(evaluate: Evaluate, pause: Pause): Promise<CheckResult> {
  const measure = async (): Promise<SidebarState> => {
    await pause(SETTLE_MS)
    // The empty lists come first, so that a reading without them still has lists to loop over,
    // while those that were read replace them.
    const empty = { icons: [], controls: [], labels: [] }
    return { ...empty, ...fieldsOf(await evaluate(READ)) } as unknown as SidebarState
  }
  const first = await measure()
  if (!(await evaluate(TOGGLE)))
    return { measured: false, problems: ['The navigation could not be made narrow'] }
  const second = await measure()
  // The second press comes before any judgement, so that the early return below also leaves the
  // page after an even number of presses.
  await evaluate(TOGGLE)
  const third = await measure()
  if (first.missing || second.missing) return { measured: false, problems: ['There is no navigation'] }
  const problems: string[] = []
  if (first.collapsed === second.collapsed) {
    problems.push(`The navigation keeps its width when its button is pressed (narrow: ${first.collapsed})`)
  }
  const restored = third.collapsed === first.collapsed
  if (!restored) problems.push('The navigation does not return to its first width')
  const states = [first, second, third]
  // The first match is taken. If the page starts wide and the button works, wide is the first
  // reading and narrow the second, and the third only shows whether the width came back.
  const narrow = states.find(({ collapsed }) => collapsed)
  const wide = states.find(({ collapsed }) => !collapsed)
  if (!narrow || !wide) problems.push('The navigation was never seen in both widths')
  else if (!(narrow.width < wide.width)) {
    problems.push(`The narrow navigation takes ${narrow.width} px, the wide one ${wide.width} px`)
  }
  // The starting width is normally seen twice, so a lasting problem in it is listed twice.
  for (const state of states) problems.push(...judgeState(state))
  // Controls narrower than 1 px take no part in the counts, just as judgeState skips them.
  const counted = narrow?.controls.filter(({ w }) => w >= 1) ?? []
  return {
    measured: true,
    collapsed: {
      width: narrow?.width ?? null,
      instanceMark: narrow?.instance?.mark?.w ?? null,
      accountMark: narrow?.account?.mark?.w ?? null,
      create: narrow?.create?.w ?? null,
      labelled: counted.filter(({ name }) => name !== '').length,
      controls: counted.length,
      railCentre: narrow?.railCentre ?? null,
      axis: narrow?.icons.map(({ name, centre }) => `${name || 'x'}=${centre}`) ?? [],
      labels:
        narrow?.labels.map(({ text, w, display, opacity }) => `${text || '?'} ${w} ${display} ${opacity}`) ??
        [],
    },
    expanded: {
      width: wide?.width ?? null,
      instanceName: wide?.instance?.name?.w ?? null,
      accountName: wide?.account?.name?.w ?? null,
    },
    startedCollapsed: first.collapsed === true,
    restored,
    problems,
  }
}

/**
 * The two cards and the button for a new instance are judged in both widths, the icons and the
 * remaining texts only when the bar is narrow.
 */
function judgeState(state: SidebarState): string[] {
  const { collapsed, instance, account, create, icons, railCentre, controls } = state
  const where = collapsed ? 'In the narrow navigation' : 'In the wide navigation'
  const problems: string[] = []
  const fail = (text: string): void => {
    problems.push(`${where}, ${text}`)
  }
  for (const [label, item] of [
    ['the instance', instance],
    ['the account', account],
  ] as const) {
    if (!item) fail(`${label} is missing`)
    else judgeItem(label, item, collapsed, fail)
  }
  // hidden means that the lower edge is below the window or the width is 0. A button that isn't in
  // the page at all is null and isn't reported here.
  if (create && (create.hidden || Number(create.opacity) < 0.05)) {
    fail(
      `the way to a new instance can't be seen (opacity ${create.opacity}, ${create.hidden ? 'out of view' : 'too faint'})`,
    )
  }
  if (!collapsed) return problems
  // Only an explicit false leaves an icon out, since the field may be absent.
  const shown = icons.filter(icon => icon.shown !== false)
  // With fewer than three visible icons neither their alignment nor their distance from the middle
  // is judged.
  if (shown.length >= 3) {
    const left = shown.reduce((a, b) => (b.centre < a.centre ? b : a))
    const right = shown.reduce((a, b) => (b.centre > a.centre ? b : a))
    const tell = ({ name, cls, w }: RailIcon): string => `${name} (.${cls.split(' ')[0]}, ${w} px)`
    // Comparing the two outermost centres covers all pairs. Centres at 31.5, 32 and 33.4 give 1.9,
    // which is over the limit of 1.5.
    const spread = roundTenth(right.centre - left.centre)
    if (spread > 1.5) fail(`the icons are ${spread} px apart: ${tell(left)} and ${tell(right)}`)
    // Icons can be in line with each other and still sit beside the middle of the bar, hence this
    // second test. The message counts all of them but describes only the first.
    const off = shown.filter(({ centre }) => Math.abs(centre - railCentre) > 2.5)
    if (off[0]) fail(`${off.length} icons are not in the middle at ${railCentre}: ${tell(off[0])}`)
  }
  for (const { w, opacity, laidOut, label, name, tag, cls } of controls) {
    if (w < 1) continue
    // Both conditions are needed: a text can be fully transparent and still be more than 1 px
    // wide, and so push the icon aside. A control reported here isn't also tested for a name.
    if (Number(opacity) > 0.35 || laidOut) {
      fail(`a text still takes room (opacity ${opacity}, ${laidOut ? 'laid out' : 'visible'}): "${label}"`)
    } else if (!name) fail(`a control has no name: ${tag}.${cls.split(' ').slice(0, 2).join('.') || 'x'}`)
  }
  return problems
}

/**
 * Judges one card and reports through fail, which puts the width of the navigation in front of
 * each message.
 */
function judgeItem(label: string, item: Item, collapsed: boolean, fail: (text: string) => void): void {
  const { own, inner, more = [], lines, name, mark, centre } = item
  // The filter also drops parts that are absent: inner is null when the card has no child element.
  // That is why the cast to Measure[] holds.
  const wide = [own, inner, ...more].filter(part => part && part.overflow > OVERFLOW) as Measure[]
  if (wide[0]) {
    const most = Math.max(...wide.map(({ overflow }) => overflow))
    fail(`${label} overflows by ${most} px at .${wide[0].cls.split(' ')[0] || 'part'}`)
  }
  if (lines > 1) fail(`${label} runs over ${lines} lines`)
  // In the narrow bar the name may be gone in either way, by display 'none' or by a width of 0.
  if (name && collapsed && name.display !== 'none' && name.w > 0) {
    fail(`the name of ${label} still takes ${name.w} px (${name.display})`)
  }
  if (name && !collapsed && name.w < 90) fail(`the name of ${label} has only ${name.w} px`)
  if (collapsed && mark) {
    // Rounded before the comparison, so 3.4 px becomes 3 and passes, while 3.5 px becomes 4 and is
    // reported.
    const distance = Math.round(Math.abs(mark.centre - centre))
    if (distance > 3) fail(`the picture of ${label} is ${distance} px off the middle`)
  }
}
