/*
 * Asks the browser for a PNG screenshot, limits the wait with a timer, and hands back the size and
 * the file at once. The pixels are decoded only on request: the compressed chunks are joined and
 * inflated, then each row is restored from the one above it and widened to four bytes per pixel.
 * Rows therefore have to be processed from top to bottom.
 */
import { inflateSync } from 'node:zlib'
import type { Command, CommandParameters, CommandResult } from './protocol.js'
import type { Capture, CaptureOptions } from './types.js'

type Send = <M extends Command>(method: M, params?: CommandParameters<M>) => Promise<CommandResult<M>>

const DEFAULT_TIMEOUT_MS = 5000

/** A picture of what the window shows. */
export async function capture(send: Send, options: CaptureOptions): Promise<Capture> {
  const { scale = 1, timeoutMs = DEFAULT_TIMEOUT_MS } = options
  let timer: NodeJS.Timeout | undefined
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('The page gave no picture')), timeoutMs)
  })
  const picture = async () => {
    // The scale can only be sent as part of a clip, so any scale but 1 needs a rectangle even if
    // the caller gave none.
    const clip = options.clip ?? (scale === 1 ? undefined : await visiblePart(send))
    const { data } = await send('Page.captureScreenshot', {
      format: 'png',
      optimizeForSpeed: true,
      ...(clip && { clip: { ...clip, scale } }),
    })
    return Buffer.from(data, 'base64')
  }
  try {
    const png = await Promise.race([picture(), timeout])
    const { width, height } = readHeader(png)
    // Each call of `pixels` decodes the PNG anew.
    return { width, height, png, pixels: () => decodePng(png) }
  } finally {
    clearTimeout(timer)
  }
}

async function visiblePart(send: Send): Promise<{ x: number; y: number; width: number; height: number }> {
  const { cssVisualViewport } = await send('Page.getLayoutMetrics')
  const { pageX, pageY, clientWidth, clientHeight } = cssVisualViewport
  return { x: pageX, y: pageY, width: clientWidth, height: clientHeight }
}

const SIGNATURE_BYTES = 8
/** Bytes for each pixel, by colour type: with and without transparency. The browser writes no other types. */
const PIXEL_BYTES: Record<number, number> = { 2: 3, 6: 4 }

function readHeader(png: Buffer): { width: number; height: number; pixelBytes: number } {
  // The signature, chunk length and chunk type take 16 bytes, then come width, height, bit depth
  // (24) and colour type (25). Data too short for these fails here, before the reads below.
  const pixelBytes = PIXEL_BYTES[png[25] ?? 0]
  if (!pixelBytes || png[24] !== 8) throw new Error('The picture has an unknown format')
  return { width: png.readUInt32BE(16), height: png.readUInt32BE(20), pixelBytes }
}

function decodePng(png: Buffer): Uint8Array {
  const { width, height, pixelBytes } = readHeader(png)
  const rows = inflateSync(Buffer.concat(imageData(png)))
  const stride = width * pixelBytes
  // Filled with 255 so that pixels without transparency, which set just three bytes, come out
  // opaque.
  const pixels = new Uint8Array(width * height * 4).fill(255)
  let previous: Uint8Array = new Uint8Array(stride)
  for (let y = 0; y < height; y++) {
    // One filter byte precedes each row: with a stride of 30, row 2 starts at 62.
    const start = y * (stride + 1)
    // A view, not a copy, so `undoFilter` restores it in place and the next row can refer to it.
    const row = rows.subarray(start + 1, start + 1 + stride)
    undoFilter(rows[start] ?? 0, row, previous, pixelBytes)
    for (let x = 0; x < width; x++) {
      pixels.set(row.subarray(x * pixelBytes, (x + 1) * pixelBytes), (y * width + x) * 4)
    }
    previous = row
  }
  return pixels
}

function imageData(png: Buffer): Buffer[] {
  const parts: Buffer[] = []
  for (let at = SIGNATURE_BYTES; at + 8 <= png.length; ) {
    const length = png.readUInt32BE(at)
    if (png.toString('latin1', at + 4, at + 8) === 'IDAT') parts.push(png.subarray(at + 8, at + 8 + length))
    // The 12 are length, type and checksum, 4 bytes each.
    at += length + 12
  }
  return parts
}

/** Each row is stored as differences from its neighbours to the left and above. */
function undoFilter(filter: number, row: Uint8Array, above: Uint8Array, pixelBytes: number): void {
  if (filter === 0) return
  for (let index = 0; index < row.length; index++) {
    const left = row[index - pixelBytes] ?? 0
    const up = above[index] ?? 0
    const corner = above[index - pixelBytes] ?? 0
    // Storing into a byte array wraps at 256, as the format expects: 200 + 100 gives 44.
    row[index] = (row[index] ?? 0) + predict(filter, left, up, corner)
  }
}

function predict(filter: number, left: number, up: number, corner: number): number {
  if (filter === 1) return left
  if (filter === 2) return up
  if (filter === 3) return (left + up) >> 1
  // Picks the neighbour nearest to `left + up - corner`. With 10, 20 and 12 that is 18, the
  // distances are 8, 2 and 6, and `up` wins. The order of the checks settles ties.
  const toLeft = Math.abs(up - corner)
  const toUp = Math.abs(left - corner)
  const toCorner = Math.abs(left + up - 2 * corner)
  if (toLeft <= toUp && toLeft <= toCorner) return left
  return toUp <= toCorner ? up : corner
}
