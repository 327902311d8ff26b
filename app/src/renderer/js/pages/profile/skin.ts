/** Draws a player from the front, pixel by pixel, from their skin's picture. */

/** Position and size of a part in the skin, and its position on the figure. In pixels of the skin. */
type Part = readonly [fromX: number, fromY: number, width: number, height: number, toX: number, toY: number]

const FIGURE = { width: 16, height: 32 }
const FULL_HEIGHT = 64
/** Old, small skins end here. Their left arm and leg are the right ones, mirrored. */
const LOWER_HALF = 32
const UNREADABLE = '#4d5a70'

const BASE: readonly Part[] = [
  [44, 20, 4, 12, 0, 8], // right arm
  [36, 52, 4, 12, 12, 8], // left arm
  [4, 20, 4, 12, 4, 20], // right leg
  [20, 52, 4, 12, 8, 20], // left leg
  [20, 20, 8, 12, 4, 8], // body
  [8, 8, 8, 8, 4, 0], // head
]

/** The outer layer. */
const OUTER: readonly Part[] = [
  [44, 36, 4, 12, 0, 8],
  [52, 52, 4, 12, 12, 8],
  [4, 36, 4, 12, 4, 20],
  [4, 52, 4, 12, 8, 20],
  [20, 36, 8, 12, 4, 8],
  [40, 8, 8, 8, 4, 0],
]

/** The canvas gets its size immediately, and the figure once the skin has loaded. */
export function drawSkin(canvas: HTMLCanvasElement, address: string, { scale = 4 } = {}): void {
  canvas.width = FIGURE.width * scale
  canvas.height = FIGURE.height * scale
  // Without this, a browser that has no graphics card keeps a core busy for a picture that never changes.
  const context = canvas.getContext('2d', { willReadFrequently: true })
  if (!context || !address) return
  context.clearRect(0, 0, canvas.width, canvas.height)
  const skin = new Image()
  skin.referrerPolicy = 'no-referrer'
  skin.addEventListener('load', () => {
    context.imageSmoothingEnabled = false
    const isSmall = skin.height < FULL_HEIGHT
    for (const part of BASE) {
      if (isSmall && part[1] >= LOWER_HALF) drawMirrored(skin, context, part, scale)
      else draw(skin, context, ...part, scale)
    }
    if (!isSmall) for (const part of OUTER) draw(skin, context, ...part, scale)
  })
  skin.addEventListener('error', () => {
    context.fillStyle = UNREADABLE
    for (const [, , width, height, x, y] of BASE) {
      context.fillRect(x * scale, y * scale, width * scale, height * scale)
    }
  })
  skin.src = address
}

/** Copies one part. Parts that reach past the edge of the picture are left out. */
export function draw(
  skin: HTMLImageElement,
  context: CanvasRenderingContext2D,
  ...[fromX, fromY, width, height, toX, toY, scale]: readonly [...Part, number]
): void {
  if (fromX + width > skin.width || fromY + height > skin.height) return
  const place = [toX, toY, width, height].map(value => value * scale)
  const [x = 0, y = 0, wide = 0, high = 0] = place
  context.drawImage(skin, fromX, fromY, width, height, x, y, wide, high)
}

function drawMirrored(
  skin: HTMLImageElement,
  context: CanvasRenderingContext2D,
  [fromX, fromY, width, height, toX, toY]: Part,
  scale: number,
): void {
  const isArm = fromX === 36
  context.save()
  context.translate((toX * 2 + width) * scale, 0)
  context.scale(-1, 1)
  draw(skin, context, isArm ? 44 : 4, fromY - LOWER_HALF, width, height, toX, toY, scale)
  context.restore()
}
