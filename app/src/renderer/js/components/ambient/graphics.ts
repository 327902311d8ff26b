import { settings } from '../../app/state.js'

const SOFTWARE_RATE = 15 // frames a second: nothing in the air moves by more than three pixels in one
const HALF_FRAME = 8 // ms, of most screens

/** Browsers that draw without a graphics card name one of these programs in its place. */
const SOFTWARE = /swiftshader|llvmpipe|softpipe|software|basic render/i

/** Whether the processor has to draw every frame, since there is no graphics card or it isn't used. */
export function isSoftwareDrawn(): boolean {
  const context = document.createElement('canvas').getContext('webgl')
  if (!context) return true
  const names = context.getExtension('WEBGL_debug_renderer_info')
  const renderer = context.getParameter(names?.UNMASKED_RENDERER_WEBGL ?? context.RENDERER)
  context.getExtension('WEBGL_lose_context')?.loseContext()
  return SOFTWARE.test(String(renderer))
}

/** For how long, in ms, a decoration waits before it asks for its next frame: as the player and the machine want it. */
export function framePause(): number {
  const chosen = Number(settings('performance.frameRateCap', 0)) || Infinity
  const { graphics } = document.documentElement.dataset
  const bearable = graphics === 'software' || graphics === 'weak' ? SOFTWARE_RATE : Infinity
  return Math.max(0, 1000 / Math.min(chosen, bearable) - HALF_FRAME)
}

/** What is drawn in the next frame. */
const waiting = new Set<FrameRequestCallback>()
let isAsked = false

/**
 * The first frame after the pause, or an earlier one if another decoration waits for that already: each frame costs as
 * much for one as for all. Returns the function that takes the wish back.
 */
export function frameAfter(pause: number, draw: FrameRequestCallback): () => void {
  waiting.add(draw)
  if (!isAsked) {
    isAsked = true
    // A frame that only finds out that it has nothing to draw would cost as much as any other.
    if (pause > 0) setTimeout(() => requestAnimationFrame(drawAll), pause)
    else requestAnimationFrame(drawAll)
  }
  return () => waiting.delete(draw)
}

function drawAll(time: number): void {
  isAsked = false
  const draws = [...waiting]
  waiting.clear()
  for (const draw of draws) draw(time)
}
