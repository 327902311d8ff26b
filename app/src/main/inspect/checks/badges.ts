/** Checks the badges: every tile is complete, and gets its full colour under the pointer. */
import type { Inspector, Page } from '../../../platform/index.js'
import { messageOf } from '../../util/errors.js'
import { LIVE_PAGE } from '../scripts/page.js'
import type { CheckResult, Evaluate, Pause } from '../types.js'
import { hoverAll } from './forced-hover.js'

/**
 * One tile as READ returns it from the page. Its fields must match the object built there, because
 * tilesIn passes the entries on without checking them. `bar` is null when the tile has no bar.
 */
interface Tile {
  id: string
  glyph: boolean
  label: boolean
  bar: number | null
  hue: string
  state: string
  hint: string
  border: string
  background: string
  /** How colourful the tile is, from 0 to 510. */
  colour: number
  filter: string
}

const SETTLE_MS = 460
const MIN_HUES = 5
/**
 * A rise on the 0 to 510 scale that doesn't exceed this counts as pale. A tile at 300 has to reach
 * at least 317 when hovered.
 */
const MORE_COLOUR = 16
/**
 * One of these in the hint is enough. The match depends on upper and lower case.
 */
const DISTANCES = ['to go', 'more ', 'Opens ', 'Season closed', 'Hidden', 'Active now']

/**
 * Runs inside the page. Backslashes are doubled because the template literal uses up one of each
 * pair. An opacity of 0.5 with saturate(0.4) gives 127.5 + 102, rounded to a colour of 230, and a
 * tile without a saturate filter counts as fully saturated.
 */
const READ = `(() => [...document.querySelectorAll('${LIVE_PAGE} .badge-tile')].map(node => {
  const style = getComputedStyle(node)
  const bar = node.querySelector('.badge-tile__bar > *')
  const glyph = node.querySelector('.badge-tile__glyph')
  const label = node.querySelector('.badge-tile__label')
  // What is drawn counts: opacity and filters take the colour out of a tile.
  const saturation = Number(/saturate\\(([\\d.]+)\\)/.exec(style.filter)?.[1] ?? 1)
  return {
    id: node.dataset.badge ?? '',
    glyph: Boolean(glyph?.getBoundingClientRect().width),
    label: Boolean(label?.textContent.trim()),
    bar: bar ? parseFloat(bar.style.width) : null,
    hue: style.getPropertyValue('--badge-hue').trim(),
    state: node.dataset.state ?? '',
    hint: node.querySelector('.badge-tile__hint')?.textContent ?? '',
    border: style.borderTopColor,
    background: style.backgroundColor + ' ' + style.backgroundImage,
    colour: Math.round(255 * Number(style.opacity) + 255 * saturation),
    filter: style.filter + ' ' + style.opacity,
  }
}))()`

export async function checkBadges(
  _page: Page,
  connection: Inspector,
  evaluate: Evaluate,
  pause: Pause,
): Promise<CheckResult> {
  const page = process.env.PELTO_INSPECT_BADGE_PAGE === 'profile' ? 'profile' : 'home'
  await pause(SETTLE_MS)
  // The tiles at rest are the reference for everything below: their ids decide whether the wall is
  // still the same, and their colours are what the hovered ones are compared with.
  const rest = tilesIn(await evaluate(READ))
  if (rest.length === 0) return { measured: false, problems: [`No badges are shown on ${page}`] }
  const problems: string[] = []
  const locked = rest.filter(({ state }) => state !== 'unlocked')
  for (const { id, glyph, label, bar, hue, state, hint } of rest) {
    if (!glyph) problems.push(`The badge ${id} has no picture`)
    if (!label) problems.push(`The badge ${id} has no name`)
    if (bar !== null && (bar < 0 || bar > 100)) problems.push(`The badge ${id} is earned by ${bar} %`)
    // An empty hue converts to 0 and passes here. It is left out of the count of hues below.
    if (Number(hue) < 0 || Number(hue) > 359) problems.push(`The badge ${id} has the hue ${hue}`)
    if (state !== 'unlocked' && !DISTANCES.some(words => hint.includes(words))) {
      problems.push(`The badge ${id} doesn't say how far away it is: "${hint}"`)
    }
  }
  const hues = new Set(rest.map(({ hue }) => hue).filter(Boolean)).size
  if (hues < MIN_HUES) problems.push(`${rest.length} badges share ${hues} colours`)

  // Declared outside the try block, so that the counts made before a failure still reach the
  // result.
  const hover = { measured: false, forced: 0, washed: 0, colourful: 0, repainted: 0 }
  // The same ids in the same order. A tile that was added, removed or moved makes it a different
  // wall.
  const isSameWall = (tiles: Tile[]): boolean =>
    tiles.length === rest.length && tiles.every(({ id }, place) => id === rest[place]?.id)
  try {
    const pass = async (): Promise<Tile[]> => {
      const { value, count } = await hoverAll(connection, '.badge-tile', READ, evaluate)
      hover.forced = count
      return tilesIn(value)
    }
    let hovered = await pass()
    // A repaint can replace the nodes whose hover was forced, so a changed wall gets one more
    // pass, which looks the nodes up again. A second mismatch is reported instead of compared, and
    // `repainted` is then 2.
    if (!isSameWall(hovered)) {
      hover.repainted += 1
      hovered = await pass()
    }
    if (hover.forced === 0) problems.push(`None of ${rest.length} badges could be hovered`)
    if (isSameWall(hovered)) {
      hover.measured = true
      compare(rest, hovered, hover, problems)
    } else {
      hover.repainted += 1
      problems.push(
        `The badges on ${page} change while they are hovered: ${rest.length}, then ${hovered.length}`,
      )
    }
  } catch (error) {
    problems.push(`The badges could not be hovered: ${messageOf(error)}`)
  }
  if (locked.length === 0) problems.push('Every badge counts as earned')
  return { measured: true, page, tiles: rest.length, locked: locked.length, hues, hover, problems }
}

/**
 * Pairs the tiles by id and judges those that aren't unlocked. `washed` counts the tiles judged,
 * and `colourful` those that passed both tests, so the two are equal when nothing is wrong.
 */
function compare(
  rest: readonly Tile[],
  hovered: readonly Tile[],
  hover: { washed: number; colourful: number },
  problems: string[],
): void {
  for (const before of rest) {
    const after = hovered.find(({ id }) => id === before.id)
    if (!after || before.state === 'unlocked') continue
    hover.washed += 1
    const isTinted = after.border !== before.border && after.background !== before.background
    if (!isTinted) {
      problems.push(
        `The hovered badge ${before.id} keeps its colours: ${before.border} to ${after.border}, ${before.background} to ${after.background}`,
      )
    }
    // Seasonal badges are colourful while their season lasts.
    const isFull = after.colour > before.colour + MORE_COLOUR || before.colour >= 510
    // A tile that already rests at 510 has no room to rise, so it passes without a gain.
    if (!isFull) {
      problems.push(
        `The hovered badge ${before.id} stays pale: ${before.colour} to ${after.colour}, ${before.filter} to ${after.filter}`,
      )
    }
    if (isTinted && isFull) hover.colourful += 1
  }
}

/**
 * An answer that isn't an array counts as no tiles, so the caller needs no separate path for it.
 */
function tilesIn(value: unknown): Tile[] {
  return Array.isArray(value) ? value : []
}
