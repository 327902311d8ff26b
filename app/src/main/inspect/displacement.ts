/** Checks that a hovered control neither moves its neighbours nor sticks out of its container. */
import type { Inspector, Page } from '../../platform/index.js'
import { messageOf } from '../util/errors.js'
import { roundTenth } from './kit.js'
import {
  baselineScript,
  CLEAR_MARKS,
  hoveredScript,
  MARK_ATTRIBUTE,
  MARK_CANDIDATES,
} from './scripts/displacement.js'

/**
 * right and bottom are the positions of the edges, not a width and a height.
 */
export interface Box {
  x: number
  y: number
  right: number
  bottom: number
}

interface Part {
  box: Box
  cls: string
}

interface CandidateMeasure extends Part {
  /**
   * The value of the mark attribute on the element, which links a measurement to the node found by
   * the selector.
   */
  index: number
  /** Two measurements can only be compared if their stamps are equal. */
  stamp: string
  size: [width: number, height: number]
  container: (Part & { text: string }) | null
  /**
   * Neighbours at rest and hovered are paired by their place in this list, so the order matters.
   */
  neighbours: Part[]
}

/**
 * Only candidates and problems are always there. The other fields are missing when hovering could
 * not be tried at all.
 */
export interface DisplacementResult {
  candidates: number
  kinds?: unknown[]
  moved?: { cls: string; dx: number; dy: number }[]
  collisions?: { hovered: string; neighbour: string; before: number; after: number }[]
  /** Number of controls that were skipped, because the page changed meanwhile. */
  unstable?: number
  problems: string[]
}

const SIDES = ['top', 'bottom', 'left', 'right'] as const
type Overhang = Record<(typeof SIDES)[number], number>

/** Only a page that hangs takes longer. */
const STEP_LIMIT_MS = 60_000
/** If a control moves this far, hovering isn't the reason. */
const LARGEST_MOVE = 24
/**
 * In px², since it is compared with areas. The two tolerances below are in px.
 */
const OVERLAP_TOLERANCE = 4
const PUSH_TOLERANCE = 1
const OVERHANG_TOLERANCE = 2
const LABEL_LENGTH = 64
const NO_OVERHANG: Overhang = { top: 0, bottom: 0, left: 0, right: 0 }

/** Never rejects: any failure becomes a problem in the result. */
export async function checkHoverDisplacement(
  page: Page,
  connection: Inspector,
  label: string,
): Promise<DisplacementResult> {
  const evaluate = (script: string, step: string): Promise<unknown> =>
    withTimeout(page.evaluate(script), STEP_LIMIT_MS, step)
  // Object() turns an empty answer into an object, so its fields can be read and are just
  // undefined.
  const command = async (method: string, params: Record<string, unknown>): Promise<Record<string, unknown>> =>
    Object(await withTimeout(connection.send(method, params), STEP_LIMIT_MS, `Command ${method}`))
  // Swallows its own failure, so that cleaning up can't replace the result or the problem being
  // reported.
  const clear = (): Promise<unknown> => evaluate(CLEAR_MARKS, 'Removing the marks').catch(() => {})
  const measureAll = async (): Promise<CandidateMeasure[]> => {
    const list = await evaluate(baselineScript(), 'Measuring at rest')
    return Array.isArray(list) ? list : []
  }

  let count: number
  let kinds: unknown[]
  try {
    await evaluate(CLEAR_MARKS, 'Removing old marks')
    const found = Object(await evaluate(MARK_CANDIDATES, 'Marking the controls'))
    // A missing or unreadable count becomes NaN and then 0, which ends the check below without a
    // problem.
    count = Number(found.count) || 0
    kinds = Array.isArray(found.kinds) ? found.kinds : []
  } catch (error) {
    return { candidates: 0, problems: [`${label}: hovering could not be tried: ${messageOf(error)}`] }
  }
  if (count === 0) return { candidates: 0, kinds: [], moved: [], collisions: [], problems: [] }

  let baseline: CandidateMeasure[]
  let root: unknown
  // From here on the controls carry marks, so a failure has to remove them before returning.
  try {
    baseline = await measureAll()
    // The node id of the document is the starting point for each DOM.querySelector in the loop.
    root = Object((await command('DOM.getDocument', { depth: 1 })).root).nodeId
  } catch (error) {
    await clear()
    return { candidates: count, problems: [`${label}: hovering could not be tried: ${messageOf(error)}`] }
  }

  // One set of lists for the whole run: compare adds to them and returns nothing.
  const result = { moved: [], collisions: [], unstable: 0, problems: [] } as Required<
    Omit<DisplacementResult, 'candidates' | 'kinds'>
  >
  // Looks into baseline at the time of the call, so it follows when the loop replaces the
  // baseline.
  const restOf = (index: number): CandidateMeasure | undefined =>
    baseline.find(measure => measure.index === index)
  for (let index = 0; index < count; index++) {
    // Each control has its own try, so one failure becomes a problem and the loop goes on with the
    // next control.
    try {
      const selector = `[${MARK_ATTRIBUTE}="${index}"]`
      // A failed query and a query without a match both leave nodeId falsy, and the control is
      // skipped silently.
      const { nodeId } = await command('DOM.querySelector', { nodeId: root, selector }).catch(() => Object())
      if (!nodeId) continue
      await command('CSS.forcePseudoState', { nodeId, forcedPseudoClasses: ['hover'] })
      const hovered = Object(await evaluate(hoveredScript(index), `Measuring control ${index} hovered`))
      // The forced state must be lifted before measureAll runs again below, or the new values at
      // rest would include the hover.
      await command('CSS.forcePseudoState', { nodeId, forcedPseudoClasses: [] }).catch(() => {})
      let rest = restOf(index)
      if (!rest || !hovered.box) continue
      // A different stamp, a changed size or a very long move may come from the page itself and
      // not from the hover. In these cases the state at rest is measured again before anything is
      // judged.
      const hasChanged = rest.stamp !== hovered.stamp || growthOf(rest, hovered) > 0
      if (hasChanged || farthest(moveOf(rest, hovered)) > LARGEST_MOVE) {
        // A failed measurement gives an empty list, so rest becomes undefined and the control
        // counts as unstable.
        const again = await measureAll().catch(() => [])
        // Kept because rest is replaced in the next line, while the old stamp is still needed for
        // the comparison.
        const { stamp } = rest
        rest = again.find(measure => measure.index === index)
        // If the page is as it was before, hovering alone has changed it.
        if (!rest || ![hovered.stamp, stamp].includes(rest.stamp)) {
          // Say the stamps were A at rest and B hovered. A new A means the hover made the
          // difference, and a new B means the page had moved on before the hover was measured, so
          // both can be compared. With C nothing matches and the control is skipped.
          result.unstable += 1
          continue
        }
        // The page may have changed for good, so the controls that follow are compared with the
        // new values.
        baseline = again
        if (farthest(moveOf(rest, hovered)) > LARGEST_MOVE) {
          result.unstable += 1
          continue
        }
      }
      compare(rest, hovered, label, result)
    } catch (error) {
      const name = shortLabel(restOf(index)?.cls)
      result.problems.push(`${label}: hovering .${name} could not be tried — ${messageOf(error)}`)
    }
  }
  await clear()
  const { moved, collisions, unstable, problems } = result
  return { candidates: count, kinds, moved, collisions, unstable, problems }
}

/**
 * Judges one control by its size, its push on neighbours, the area it covers and its overhang, and
 * adds the findings to the lists it is given.
 */
function compare(
  rest: CandidateMeasure,
  hovered: CandidateMeasure,
  label: string,
  { moved, collisions, problems }: Required<Pick<DisplacementResult, 'moved' | 'collisions' | 'problems'>>,
): void {
  const { dx, dy } = moveOf(rest, hovered)
  const name = shortLabel(rest.cls)
  const growth = growthOf(rest, hovered)
  if (growth > 0) problems.push(`${label}: hovered, .${name} changes its size by ${growth} px`)
  // Any move is recorded, but a move alone is no problem. It becomes one through what it covers,
  // or where it sticks out.
  if (dx !== 0 || dy !== 0) moved.push({ cls: rest.cls, dx, dy })
  // The vertical move goes first if there is one: dx 3 and dy -2 read as "2 px up".
  const move =
    dy !== 0
      ? `${Math.abs(dy)} px ${dy < 0 ? 'up' : 'down'}`
      : `${Math.abs(dx)} px ${dx < 0 ? 'left' : 'right'}`
  for (const [place, neighbour] of hovered.neighbours.entries()) {
    // Without a partner at rest the neighbour is compared with itself, which gives a push of 0.
    const pushed = farthest(moveOf(rest.neighbours[place] ?? neighbour, neighbour))
    // If the number of neighbours has changed, the same place may hold another element, so no push
    // is reported.
    if (pushed >= PUSH_TOLERANCE && rest.neighbours.length === hovered.neighbours.length) {
      problems.push(`${label}: hovered, .${name} pushes ${shortLabel(neighbour.cls)} away by ${pushed} px`)
    }
    // Both areas use the neighbour's hovered box, so the difference comes from the control alone.
    // If a control 100 px wide moves 2 px down onto a neighbour just as wide that it touched
    // before, the area grows from 0 to 200 px².
    const before = overlapArea(rest.box, neighbour.box)
    const after = overlapArea(hovered.box, neighbour.box)
    if (after <= before + OVERLAP_TOLERANCE) continue
    collisions.push({
      hovered: rest.cls,
      neighbour: neighbour.cls,
      before: Math.round(before),
      after: Math.round(after),
    })
    problems.push(
      `${label}: hovered, .${name} moves ${move} and covers ${shortLabel(neighbour.cls)} by ${Math.round(after - before)} px² more`,
    )
  }
  const { container } = hovered
  if (!container) return
  const out = overhangOf(hovered.box, container.box)
  // Overhang that was there at rest is subtracted later, so only what the hover adds can be
  // reported.
  const before = rest.container ? overhangOf(rest.box, rest.container.box) : NO_OVERHANG
  // How far the control moved towards each side. With dy -3 and dx 0, top is 3 and the others are
  // 0.
  const lengths: Overhang = {
    top: Math.max(0, -dy),
    bottom: Math.max(0, dy),
    left: Math.max(0, -dx),
    right: Math.max(0, dx),
  }
  for (const side of SIDES) {
    const growth = roundTenth(out[side] - before[side])
    // Only overhang that the move can explain is reported. After a move of 3 px up, a growth of 3
    // at the top counts, 1 is within the tolerance, and 6 is more than 3 + 2 and must have another
    // cause.
    if (lengths[side] === 0 || growth < OVERHANG_TOLERANCE || growth > lengths[side] + OVERHANG_TOLERANCE)
      continue
    const { x, y, right, bottom } = container.box
    const place = { x: Math.round(x), y: Math.round(y), right: Math.round(right), bottom: Math.round(bottom) }
    problems.push(
      `${label}: hovered, .${name} sticks out by ${Math.round(growth)} px at the ${side} of ${shortLabel(container.cls)} (${container.text}; ${JSON.stringify(place)})`,
    )
  }
}

/** The work behind the promise continues after the time is up. */
export async function withTimeout<T>(promise: Promise<T>, ms: number, label: string): Promise<T> {
  let timer: NodeJS.Timeout | undefined
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`${label} took longer than ${ms}ms`)), ms)
  })
  // Puts the name of the step in front of the error. The race also listens to this promise after
  // the limit has won, so a late failure isn't an unhandled rejection.
  const work = promise.catch(error => {
    throw new Error(`${label} failed: ${messageOf(error)}`)
  })
  try {
    return await Promise.race([work, limit])
  } finally {
    // Runs on success and on failure. A timer left behind would keep the process busy until the
    // limit had passed.
    clearTimeout(timer)
  }
}

export function overlapArea(a: Box | undefined, b: Box | undefined): number {
  if (!a || !b) return 0
  // Negative when the boxes are apart, so it is raised to 0. Boxes from x 0 to 10 and 8 to 20
  // share 2 px, and with a shared height of 5 the area is 10. Boxes that only touch give 0.
  const width = Math.max(0, Math.min(a.right, b.right) - Math.max(a.x, b.x))
  const height = Math.max(0, Math.min(a.bottom, b.bottom) - Math.max(a.y, b.y))
  return width * height
}

export function shortLabel(value: unknown): string {
  const text = String(value ?? '')
  // A text of up to 64 characters stays whole. A longer one keeps its first 61 and gets an
  // ellipsis.
  return text.length > LABEL_LENGTH ? `${text.slice(0, LABEL_LENGTH - 3)}…` : text
}

function overhangOf(box: Box, within: Box): Overhang {
  // A side that lies inside the container would be negative and counts as 0.
  const past = (length: number): number => roundTenth(Math.max(0, length))
  return {
    top: past(within.y - box.y),
    bottom: past(box.bottom - within.bottom),
    left: past(within.x - box.x),
    right: past(box.right - within.right),
  }
}

/**
 * Follows the upper left corner only. A control that grows to the right or downwards hasn't moved,
 * and growthOf finds that change instead.
 */
function moveOf(rest: Part, hovered: Part): { dx: number; dy: number } {
  return { dx: roundTenth(hovered.box.x - rest.box.x), dy: roundTenth(hovered.box.y - rest.box.y) }
}

function growthOf(rest: CandidateMeasure, hovered: CandidateMeasure): number {
  // The larger change of width and height, with shrinking counted like growing. A length missing
  // from the hovered size counts as unchanged.
  return Math.max(...rest.size.map((length, side) => Math.abs(length - (hovered.size[side] ?? length))))
}

function farthest({ dx, dy }: { dx: number; dy: number }): number {
  // The longer of the two directions, not the diagonal: dx 3 and dy -5 give 5.
  return Math.max(Math.abs(dx), Math.abs(dy))
}
