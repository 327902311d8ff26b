import { settings } from '../../app/state.js'

const SOFTWARE_RATE = 15 // frames a second: at this rate, nothing in the air moves by more than three pixels per frame
const HALF_FRAME = 8 // ms, on most screens

const MEMORY = 'software-drawn'

/** Without a graphics card, browsers report one of these programs instead. */
const SOFTWARE = /swiftshader|llvmpipe|softpipe|software|basic render/i

/** Whether the last start found no graphics card. Then the first frames already do without what takes long to draw. */
export function wasSoftwareDrawn(): boolean {
  try {
    return localStorage.getItem(MEMORY) === 'true'
  } catch {
    // A school or company can forbid that its browsers store anything.
    return false
  }
}

/** Whether the processor draws every frame, because there is no graphics card or it isn't used. */
export async function isSoftwareDrawn(): Promise<boolean> {
  const worker = new Worker(new URL('graphics-worker.js', import.meta.url), { type: 'module' })
  const renderer = await new Promise(resolve => {
    worker.onmessage = ({ data }) => resolve(data)
    worker.onerror = () => resolve('')
  })
  worker.terminate()
  const isSoftware = !renderer || SOFTWARE.test(String(renderer))
  try {
    localStorage.setItem(MEMORY, String(isSoftware))
  } catch {
    // Then the next start finds out again.
  }
  return isSoftware
}

/** How long a decoration waits before its next frame, in ms. Depends on the player's settings and on the computer. */
export function framePause(): number {
  const chosen = Number(settings('performance.frameRateCap')) || Infinity
  const { graphics } = document.documentElement.dataset
  const bearable = graphics === 'software' || graphics === 'weak' ? SOFTWARE_RATE : Infinity
  return Math.max(0, 1000 / Math.min(chosen, bearable) - HALF_FRAME)
}

/** Decorations that are waiting for the next frame. */
const waiting = new Set<FrameRequestCallback>()
let isAsked = false

/**
 * Calls `draw` in the first frame after the pause, or earlier if another decoration is already waiting for a frame:
 * each frame costs the same for one as for all. Returns a function that cancels this.
 */
export function frameAfter(pause: number, draw: FrameRequestCallback): () => void {
  waiting.add(draw)
  if (!isAsked) {
    isAsked = true
    // A frame that draws nothing would take as much time as any other.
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
