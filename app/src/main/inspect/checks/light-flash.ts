/** Checks that a dark launcher doesn't flash while it changes from one page to the next. */
import type { DesktopWindow } from '../../../platform/index.js'
import {
  type BrightMask,
  type BrightnessStats,
  brightMask,
  brightnessStats,
  countNewBright,
} from '../brightness.js'
import { fieldsOf, roundTenth } from '../kit.js'
import { READ_THEME, themeSwitchScript } from '../scripts/hover.js'
import { LIVE_PAGE, openPageScript } from '../scripts/page.js'
import type { CheckResult, Evaluate, Pause } from '../types.js'

/**
 * What the page holds at the moment of a picture, used later to explain extra light. The fields
 * are optional because the reading may come back without them.
 */
interface Witness {
  backdrop?: string
  backdropOpacity?: string
  cardCount?: number
  loadingCount?: number
}

interface Frame extends BrightnessStats {
  mask: Uint8Array
  /** ms since the transition began. */
  t: number
  witness: Witness
}

/**
 * Ends in one of three ways: `missing` when there was nothing to click, `motionOff` when
 * animations are disabled, or `measured`. judgeTransition adds `excused` afterwards.
 */
interface Transition {
  label: string
  missing?: true
  motionOff?: { frozen: unknown; reduced: unknown }
  measured?: Measured
  excused?: string
}

interface Measured {
  frames: number
  animations: unknown
  trace: string[]
  baseline: Still
  settled: Still
  peak: Record<string, unknown>
  backgroundFade: boolean
  cards: Record<'before' | 'peak' | 'settled', number>
  brightJump: number
  lightJump: number
  meanJump: number
  /**
   * Null when the pictures before and after have different grids and can't be compared.
   */
  addedLight: AddedLight | null
  loading: { before: number; peak: number | null; settled: number }
}

interface Still extends Pick<BrightnessStats, 'bright' | 'light' | 'mean'> {
  witness: Witness
}

interface AddedLight {
  fraction: number
  at: number | null
}

const DARK_THEME = 'frost'
export const LIGHT_THEME = 'daylight'
const THEME_MS = 450
/** The light theme must be at least this much brighter. Otherwise, the pictures don't show the page. */
const CONTROL_DIFFERENCE = 40
const TRANSITION_MS = 620
const SETTLED_MS = 700
/**
 * A share of the picture, not a percentage: 0.0008 is 0.08 % of it.
 */
const FLASH_SHARE = 0.0008
const FLASH_MEAN = 8
const SECTIONS = ['appearance', 'java', 'accounts', 'general']

const START = openPageScript('home')
/**
 * Asks for exactly one live page, so a moment with two of them in the document doesn't count as
 * ready.
 */
const IS_READY = `(() => {
  const live = document.querySelectorAll('${LIVE_PAGE}')
  return live.length === 1 && live[0].dataset.settled === 'true' && live[0].dataset.page === 'home'
})()`
const LIST = `(() => {
  const targets = [...document.querySelectorAll('#sidebar .nav')].map(node => node.querySelector('.nav__label')?.textContent.trim() ?? '').filter(Boolean)
  return { targets, skip: ['Home', 'Discord'], detail: document.getElementById('sidebar') ? 'the navigation is there' : 'no navigation' }
})()`
const WITNESS = `(() => {
  const layer = document.querySelector('.ambient__wallpaper[data-active="true"]')
  return {
    backdrop: layer?.style.backgroundImage ?? '',
    backdropOpacity: layer ? getComputedStyle(layer).opacity : '',
    cardCount: document.querySelectorAll('.glass, [class$="-card"]').length,
    loadingCount: document.querySelectorAll('.skeleton').length,
  }
})()`

/** Clicks an entry in the navigation, or opens a section of the settings first. */
function triggerScript(selector: string, id: string, isSection: boolean): string {
  // The inserted lines use `selector`, so they have to stay below its declaration in the script.
  // They open the settings only if no entry of theirs is on the page yet.
  const prepare = isSection
    ? `if (!document.querySelector(selector)) {
        const { router } = await import('/page.js')
        await router.go('settings')
        await new Promise(done => setTimeout(done, 900))
      }`
    : ''
  // The values go in through JSON.stringify, so quotes in a label can't break the script.
  // Animations are counted one frame after the click, which gives those it starts time to appear.
  return `(async () => {
    const selector = ${JSON.stringify(selector)}
    const id = ${JSON.stringify(id)}
    ${prepare}
    const target = [...document.querySelectorAll(selector)].find(node => node.dataset.section === id || node.querySelector('.nav__label')?.textContent.trim() === id)
    if (!target) return { ok: false }
    target.click()
    await new Promise(done => requestAnimationFrame(done))
    return {
      ok: true,
      frozen: document.documentElement.dataset.motion === 'off',
      reduced: matchMedia('(prefers-reduced-motion: reduce)').matches,
      animations: document.getAnimations().filter(({ playState }) => playState === 'running').length,
    }
  })()`
}

/**
 * Works in three stages: bring the home page to rest, prove with a light theme that the pictures
 * really show the page, then measure one transition after another. A failure in the first two
 * stages ends the check early, because later numbers would mean nothing.
 */
export async function checkLightFlash(
  window: DesktopWindow,
  evaluate: Evaluate,
  pause: Pause,
): Promise<CheckResult> {
  // At half the size, twice as many pictures fit into the same time.
  const capture = () => window.page.capture({ scale: 0.5 })
  const result = (live: boolean, control: unknown, problems: string[], more: object = {}): CheckResult => ({
    live,
    control,
    sections: [],
    ...more,
    problems,
  })
  await evaluate(START)
  await pause(1400)
  let isReady = false
  // Waits up to 24 times 250 ms, about 6 s, and asks for the home page again at attempts 6, 12 and
  // 18 in case the earlier request had no effect.
  for (let attempt = 0; attempt < 24 && !isReady; attempt++) {
    if (attempt > 0 && attempt % 6 === 0) await evaluate(START)
    isReady = (await evaluate(IS_READY)) === true
    if (!isReady) await pause(250)
  }
  if (!isReady) return result(true, null, ['The page did not become ready for a look at its transitions'])

  const theme = await evaluate(READ_THEME)
  const dark = brightnessStats(await capture())
  await evaluate(themeSwitchScript(LIGHT_THEME))
  await pause(THEME_MS)
  const light = brightnessStats(await capture())
  // Puts back the theme that was read before the switch, so the transitions are measured in it.
  // The fixed dark theme is used only if that reading gave no text.
  await evaluate(themeSwitchScript(typeof theme === 'string' ? theme : DARK_THEME))
  await pause(THEME_MS)
  const control = {
    darkMean: dark.mean,
    lightMean: light.mean,
    darkBright: dark.bright,
    lightBright: light.bright,
    darkLight: dark.light,
    lightLight: light.light,
  }
  const difference = light.mean - dark.mean
  // Written as a negated comparison so that NaN fails as well. Means of 20 and 50 differ by 30,
  // which is too little, and the result is then marked as not live.
  if (!(difference > CONTROL_DIFFERENCE)) {
    return result(false, control, [
      `The light theme is only ${difference.toFixed(1)} brighter than the dark one`,
    ])
  }
  let listing = fieldsOf(null)
  // The navigation may still be filling up, so it is read up to 16 times until it has at least
  // three entries. The last reading is used either way.
  for (let attempt = 0; attempt < 16; attempt++) {
    listing = fieldsOf(await evaluate(LIST))
    if (Array.isArray(listing.targets) && listing.targets.length >= 3) break
    await pause(250)
  }
  const targets = Array.isArray(listing.targets) ? listing.targets.map(String) : []
  if (targets.length < 3) {
    return result(
      true,
      control,
      [`Only ${targets.length} pages can be opened: ${listing.detail ?? 'no answer'}`],
      {
        saw: listing,
      },
    )
  }
  const skip = Array.isArray(listing.skip) ? listing.skip : []
  // At most four pages, followed by the four sections. They run in this order, and each starts
  // from what the one before left on screen.
  const ways = [
    ...targets
      .filter(id => !skip.includes(id))
      .slice(0, 4)
      .map(id => ({ label: `page ${id}`, script: triggerScript('#sidebar .nav', id, false) })),
    ...SECTIONS.map(id => ({
      label: `settings ${id}`,
      script: triggerScript('.settings-nav__item', id, true),
    })),
  ]
  const transitions: Transition[] = []
  const problems: string[] = []
  for (const { label, script } of ways) {
    const transition = await measureTransition(label, script, capture, evaluate, pause)
    transitions.push(transition)
    problems.push(...judgeTransition(transition))
  }
  // Transitions without motion are reported together in one problem, with the flags of the first
  // one, instead of once for each.
  const still = transitions.flatMap(({ motionOff }) => (motionOff ? [motionOff] : []))
  if (still[0]) {
    problems.push(
      `${still.length} transitions were made without motion (frozen: ${still[0].frozen}, reduced: ${still[0].reduced})`,
    )
  }
  // Lifts the measured numbers to the level of the label, so each section is one flat record.
  const sections = transitions.map(({ measured, ...rest }) => ({ ...rest, ...measured }))
  return { live: true, control, problems, sections }
}

/**
 * Takes a still picture, triggers the change, captures as many frames as fit into TRANSITION_MS,
 * and takes another still once the page has settled. The two stills tell summarise which light
 * belongs to the pages themselves.
 */
async function measureTransition(
  label: string,
  script: string,
  capture: () => ReturnType<DesktopWindow['page']['capture']>,
  evaluate: Evaluate,
  pause: Pause,
): Promise<Transition> {
  const still = async () => {
    const picture = await capture()
    const { bright, light, mean } = brightnessStats(picture)
    const witness: Witness = fieldsOf(await evaluate(WITNESS))
    return { stats: { bright, light, mean, witness }, mask: brightMask(picture) }
  }
  // Has to come before the script, which already clicks.
  const before = await still()
  const { ok, frozen, reduced, animations } = fieldsOf(await evaluate(script))
  if (ok !== true) return { label, missing: true }
  if (frozen || reduced) return { label, motionOff: { frozen, reduced } }
  // The clock starts when the script has answered, so `t` leaves out the click and the frame the
  // script waits for.
  const began = performance.now()
  const frames: Frame[] = []
  // The body runs before the time is tested, so there is at least one frame. summarise relies on
  // that, as its `reduce` has no starting value and would throw on an empty list.
  do {
    const picture = await capture()
    const stats = brightnessStats(picture)
    const { mask } = brightMask(picture)
    const t = Math.round(performance.now() - began)
    frames.push({ ...stats, mask, t, witness: fieldsOf(await evaluate(WITNESS)) })
  } while (performance.now() - began < TRANSITION_MS)
  await pause(SETTLED_MS)
  const after = await still()
  return { label, measured: summarise(frames, before, after, animations) }
}

type StillPicture = { stats: Still; mask: BrightMask }

function summarise(
  frames: readonly Frame[],
  before: StillPicture,
  after: StillPicture,
  animations: unknown,
): Measured {
  // On a tie the earlier frame stays, because only a higher value replaces it.
  const highest = (key: 'bright' | 'light'): Frame =>
    frames.reduce((best, frame) => (frame[key] > best[key] ? frame : best))
  const peak = highest('bright')
  const lightPeak = highest('light')
  const [baseline, settled] = [before.stats, after.stats]
  // Measures against the brighter of the two ends, so that a change to a lighter page isn't taken
  // for a flash. With means of 20 before and 30 after, a peak of 41 is a jump of 11. The result is
  // negative if the peak stays below an end.
  const jump = (value: number, key: 'bright' | 'light' | 'mean'): number =>
    value - Math.max(baseline[key], settled[key])
  const addedLight = addedLightShare(frames, before.mask, after.mask)
  // The frame with the most added light can differ from the one with the highest `bright`.
  // Placeholders are counted in the former, while cards and the backdrop are taken from the
  // latter.
  const brightest = frames.find(({ t }) => t === addedLight?.at)
  const [first, middle, last] = [baseline.witness, peak.witness, settled.witness]
  return {
    frames: frames.length,
    animations,
    trace: frames.map(({ t, bright, light, mean }) => `${t}:${bright}/${light}/${mean}`),
    baseline,
    settled,
    peak: {
      bright: peak.bright,
      mean: peak.mean,
      t: peak.t,
      witness: middle,
      light: lightPeak.light,
      lightT: lightPeak.t,
    },
    backgroundFade:
      first.backdrop !== middle.backdrop ||
      first.backdropOpacity !== middle.backdropOpacity ||
      middle.backdropOpacity !== last.backdropOpacity,
    cards: { before: first.cardCount ?? 0, peak: middle.cardCount ?? 0, settled: last.cardCount ?? 0 },
    brightJump: Number(jump(peak.bright, 'bright').toFixed(4)),
    lightJump: Number(jump(lightPeak.light, 'light').toFixed(4)),
    meanJump: roundTenth(jump(peak.mean, 'mean')),
    addedLight,
    loading: {
      before: first.loadingCount ?? 0,
      peak: brightest?.witness.loadingCount ?? null,
      settled: last.loadingCount ?? 0,
    },
  }
}

/** The largest part of the light that is neither on the page before nor on the one after. */
export function addedLightShare(
  frames: readonly Pick<Frame, 'mask' | 't'>[],
  before: BrightMask,
  after: BrightMask,
): AddedLight | null {
  // Masks are compared position by position, which only works when both pictures have the same
  // size and stride.
  if (before.w !== after.w || before.h !== after.h || before.stride !== after.stride) return null
  let most = 0
  let at: number | null = null
  for (const { mask, t } of frames) {
    if (mask.length !== before.mask.length) continue
    const count = countNewBright(mask, before.mask, after.mask)
    // Only a larger count replaces the best one, so `at` names the first of equal frames and stays
    // null if no frame added light.
    if (count <= most) continue
    most = count
    at = t
  }
  // With 20,000 samples, 30 new bright ones give 0.0015, which is above FLASH_SHARE. The fallback
  // to 1 prevents a division by zero.
  return { fraction: Number((most / (before.samples || 1)).toFixed(5)), at }
}

/**
 * Returns the problems, and also writes the reason for a tolerated flash into the transition it
 * was given.
 */
function judgeTransition(transition: Transition): string[] {
  const { label, measured } = transition
  if (!measured) return []
  const problems: string[] = []
  const { addedLight, meanJump, brightJump, lightJump, loading, backgroundFade, peak, baseline, settled } =
    measured
  if (!measured.animations) problems.push(`The way to "${label}" is a jump: nothing moves`)
  // Added light is enough on its own. Without it, the mean and the bright share must both jump: 9
  // with 0.001 is a flash, 9 with 0.0005 isn't. A missing comparison counts as no added light,
  // which leaves the decision to the second test.
  const isFlash =
    (addedLight?.fraction ?? 0) > FLASH_SHARE || (meanJump > FLASH_MEAN && brightJump > FLASH_SHARE)
  if (!isFlash) return problems
  if (backgroundFade) {
    transition.excused = 'the wallpaper changed meanwhile'
    return problems
  }
  const counts = [loading.before, loading.peak ?? 0, loading.settled]
  // Placeholders excuse the light only if they were there at all three moments. Counts of 3, 2 and
  // 4 do, while 3, 0 and 4 don't.
  if (counts.every(count => count > 0)) {
    transition.excused = `placeholders were shown all along: ${counts.join('→')}`
    return problems
  }
  const percent = (share: number): string => `${(share * 100).toFixed(2)} %`
  problems.push(
    `The way to ${label} flashes: ${percent(addedLight?.fraction ?? brightJump)} of the window, ${percent(lightJump)} lighter, mean ${meanJump} higher after ${peak.t} ms (${baseline.bright}/${settled.bright})`,
  )
  return problems
}
