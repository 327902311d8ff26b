/*
 * Exercises the helpers that judge pictures, hover effects, displacement, layout and stored ZIP
 * archives, on inputs built by hand instead of a running launcher. The tests share no state apart
 * from the solid-colour picture helper, so they can run in any order. Where a helper needs a live
 * page, the test passes a fake one that picks its answer by the text of the script it is given.
 * Expected values sit right at the limits, so a shifted threshold shows up here.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { brightMask, brightnessStats, countNewBright } from '#app/main/inspect/brightness.js'
import { checkHoverDisplacement, overlapArea, shortLabel } from '#app/main/inspect/displacement.js'
import { judgeHover, shadowBlur } from '#app/main/inspect/hover-audit.js'
import { buildStoredZip } from '#app/main/inspect/stored-zip.js'
import { judgeLayout } from '#app/main/inspect/window-size.js'
import { ZipArchive } from '#app/main/util/zip.js'
import type { Inspector, Page } from '#app/platform/index.js'
import { remove } from '../../remove.js'

/**
 * Four bytes per pixel, red first and an opaque alpha last. A size of 0 × 0 gives an empty buffer,
 * because the loop then never runs.
 */
function picture(width: number, height: number, colour: [number, number, number]) {
  const pixels = Buffer.alloc(width * height * 4)
  for (let at = 0; at < pixels.length; at += 4) pixels.set([...colour, 255], at)
  return { width, height, pixels: () => pixels }
}

test('the brightness of a picture is measured on a grid', () => {
  // Each row holds the colour, the mean, and the shares of bright and light samples. The mean
  // weighs the channels by how bright they look: pure red gives 0.2126 × 255 = 54.2 and pure green
  // 0.7152 × 255 = 182.4. So 200 is light but not yet bright, and 120 is neither.
  const cases: [[number, number, number], number, number, number][] = [
    [[255, 255, 255], 255, 1, 1],
    [[200, 200, 200], 200, 0, 1],
    [[120, 120, 120], 120, 0, 0],
    [[255, 0, 0], 54.2, 0, 0],
    [[0, 255, 0], 182.4, 0, 1],
  ]
  for (const [colour, mean, bright, light] of cases) {
    assert.deepEqual(brightnessStats(picture(3, 3, colour)), { w: 3, h: 3, mean, bright, light })
  }
  // Without samples the mean has to be 0, not the NaN that 0 / 0 would give.
  assert.equal(brightnessStats(picture(0, 0, [0, 0, 0])).mean, 0)
  const white = brightMask(picture(3, 3, [255, 255, 255]))
  const dark = brightMask(picture(3, 3, [0, 0, 0]))
  // With a stride of 2, a picture of 3 × 3 is sampled at 0 and 2 in both directions, hence 4
  // samples. A width of 900 raises the stride to 3.
  assert.deepEqual([white.stride, white.samples, brightMask(picture(900, 1, [0, 0, 0])).stride], [2, 4, 3])
  // Only samples that are bright in the first mask and not in the second count, so a mask compared
  // with itself gives 0.
  assert.deepEqual([countNewBright(white.mask, dark.mask), countNewBright(white.mask, white.mask)], [4, 0])
})

test('the small ZIP writer makes archives that every reader understands', t => {
  const one = buildStoredZip({ a: 'abc' })
  // An empty archive is just the 22-byte end record. One entry adds a local header (30 + 1 for the
  // name), 3 bytes of data and a directory entry (46 + 1): 103 in all. Offset 14 of the local
  // header holds the CRC-32 of the content.
  assert.deepEqual([buildStoredZip({}).length, one.length, one.readUInt32LE(14)], [22, 103, 0x352441c2])
  const folder = mkdtempSync(join(tmpdir(), 'pelto-stored-'))
  t.after(() => remove(folder))
  const path = join(folder, 'a.jar')
  // Covers a name with a folder and characters outside ASCII, and a file without content.
  const entries = { 'fabric.mod.json': '{}', 'kär/☃': 'snow', empty: '' }
  writeFileSync(path, buildStoredZip(entries))
  const archive = ZipArchive.open(path)
  assert.deepEqual(
    Object.fromEntries(archive.names().map(name => [name, String(archive.read(name))])),
    entries,
  )
  archive.close()
})

test('a hovered control that changes abruptly, or in the wrong way, is reported', () => {
  const calm = {
    background: 'red',
    shadow: 'none',
    border: '0px none',
    edgeStyle: 'none',
    edgeWidth: '0px',
    transitions: 'background',
  }
  const edge = { border: '1px solid red', edgeStyle: 'solid', edgeWidth: '1px', edgeColour: 'red' }
  // Each row holds the control's key, changes to its resting style, further changes on hover, and
  // the expected problems in order.
  const cases: [string, Record<string, string>, Record<string, string>, RegExp[]][] = [
    ['btn Play', {}, {}, []],
    ['btn Play', {}, { background: 'blue' }, []],
    ['btn Play', { transitions: '' }, { background: 'blue' }, [/background jumps/]],
    [
      'btn Play',
      { transitions: 'box-shadow' },
      { shadow: 'rgba(0, 0, 0, 0.5) 0px 4px 12px' },
      [/blurs from 0 to 12px/],
    ],
    ['btn Play', { transitions: 'border-color' }, edge, [/suddenly has an edge/]],
    ['btn Play', { picture: 'url(a)' }, { picture: '', background: 'blue' }, [/loses its background/]],
    ['nav Home', { transitions: 'filter' }, { filter: 'blur' }, [/neither its background nor/]],
    ['primary button', { transitions: 'transform' }, { transform: 'up' }, [/must keep/, /keeps its colour/]],
  ]
  for (const [control, before, after, expected] of cases) {
    // Changes to the resting style carry over into the hovered one, so only the third column makes
    // the two states differ.
    const rest = { ...calm, ...before }
    const { problems } = judgeHover({
      keys: [control],
      rest: { [control]: rest },
      hovered: { [control]: { ...rest, ...after } },
    })
    // Comparing the number first makes an unexpected extra problem fail as well, and the message
    // then lists what was found.
    assert.equal(problems.length, expected.length, problems.join())
    for (const [place, pattern] of expected.entries()) assert.match(problems[place] ?? '', pattern)
  }
  // The third length of a shadow is its blur. The result is 20, neither the 8 of the first shadow
  // nor the spread of 2, and the commas inside the colours must not split a shadow.
  assert.equal(shadowBlur('rgba(0, 0, 0, 1) 0px 1px 8px, rgb(1, 2, 3) 0px 4px 20px 2px'), 20)
})

test('a control that moves into its neighbour or out of its container is reported', async () => {
  const box = (x: number, y: number) => ({ x, y, right: x + 10, bottom: y + 10 })
  const container = { box: { x: 0, y: 0, right: 100, bottom: 100 }, cls: 'list', text: 'Mods' }
  // At rest this neighbour touches the control's right edge at x = 10 without overlapping it.
  const neighbours = [{ box: box(10, 0), cls: 'other' }]
  const measures = [0, 1, 2].map(index => ({
    index,
    box: box(0, 0),
    cls: `c${index}`,
    stamp: 'a',
    size: [10, 10],
    container,
    neighbours,
  }))
  // The first control moves right into the neighbour, the second moves up past the container's top
  // at y = 0, and the third keeps its place but gets another stamp.
  const hovered = [
    { ...measures[0], box: box(3, 0) },
    { ...measures[1], box: box(0, -5), neighbours },
    { ...measures[2], stamp: 'b' },
  ]
  let atRest = measures
  // Answers three kinds of script: the one that mentions kinds gets the count, one with a mark
  // gets that control's hovered measure, and the rest get the current resting measures.
  const page = {
    evaluate: async (script: string) => {
      if (script.includes('kinds')) return { count: 3, kinds: ['c'] }
      const index = /data-inspect-mark="(\d)"/.exec(script)?.[1]
      if (index === undefined) return atRest
      // The page itself changes while the last control is hovered.
      if (index === '2') atRest = measures.map(measure => ({ ...measure, stamp: 'c' }))
      return hovered[Number(index)]
    },
  } as unknown as Page
  // One reply serves every command, since it carries both a root node and a node id.
  const connection = { send: async () => ({ root: { nodeId: 1 }, nodeId: 2 }) } as unknown as Inspector
  const { moved, unstable, collisions, problems } = await checkHoverDisplacement(page, connection, 'mods')
  assert.deepEqual(moved, [
    { cls: 'c0', dx: 3, dy: 0 },
    { cls: 'c1', dx: 0, dy: -5 },
  ])
  assert.equal(unstable, 1)
  // Moved by 3, the control reaches x = 13 and covers 3 × 10 = 30 square pixels of the neighbour
  // that starts at 10.
  assert.deepEqual(collisions, [{ hovered: 'c0', neighbour: 'other', before: 0, after: 30 }])
  assert.match(
    problems.join('\n'),
    /^mods: .*c0 moves 3 px right .*other by 30.*\nmods: .*c1 sticks out by 5 px at the top/,
  )
  assert.equal(overlapArea(box(0, 0), box(10, 0)), 0)
  // Of 65 characters, 61 stay and the ellipsis takes the place of the rest.
  assert.equal(shortLabel('x'.repeat(65)), `${'x'.repeat(61)}…`)
})

test('content that is too wide or cut off at the bottom is reported', () => {
  // An excess width of 6 px is still tolerated, and 7 px is the first to be reported.
  assert.deepEqual(judgeLayout({ ready: true, sideways: 6, bottomGap: 0 }, 'now'), [])
  assert.match(judgeLayout({ ready: true, sideways: 7, bottomGap: 0 }, 'now')[0] ?? '', /7 px too wide/)
  assert.match(judgeLayout({ __timeout: true }, 'now')[0] ?? '', /could not be measured now/)
})
