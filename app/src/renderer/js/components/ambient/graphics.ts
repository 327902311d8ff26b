import { settings } from '../../app/state.js'

const SOFTWARE_RATE = 30 // frames a second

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

/** How long a frame of a decoration stays, in ms: as the player has limited it, and as the machine needs it. */
export function frameTime(): number {
  const chosen = Number(settings('performance.frameRateCap', 0)) || Infinity
  const bearable = document.documentElement.dataset.graphics === 'software' ? SOFTWARE_RATE : Infinity
  return 1000 / Math.min(chosen, bearable)
}
