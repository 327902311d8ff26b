/*
 * Renders badge tiles in a browser page and checks the hint, tip, bar and colours that come out.
 * One locked badge is the base row; tile() lays a change over it, builds the tile in the page and
 * brings back plain values for the tests to compare. The page is opened once for all tests, but
 * they need no order, because tile() doesn't attach its node to the document.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { BadgeRow } from '#app/shared/records/stats.js'
import { type Partly, partly } from '../../partly.js'
import { openPage, type TestPage } from '../browser.js'

let page: TestPage

before(async () => {
  page = await openPage()
})
after(() => page.close())

const HOUR = 3_600_000
/**
 * The numbers fit together: 8 - 3 leaves 5, and 3 / 8 is 0.375.
 */
const ROW: Partly<BadgeRow> = {
  id: 'abc',
  icon: 'flame',
  label: 'Night shift',
  blurb: 'Played a lot',
  kind: 'count',
  tone: 'count',
  state: 'locked',
  unlockedAt: null,
  goal: 8,
  value: 3,
  unit: 'mod',
  unitPlural: 'mods',
  progress: 0.375,
  remaining: 5,
  season: null,
}

const tile = (change: Partly<BadgeRow>) =>
  page.run(
    async row => {
      const { badgeTile } = await import('#app/renderer/js/components/widgets/index.js')
      const node = badgeTile(row)
      return {
        hint: node.querySelector('.badge-tile__hint')?.textContent,
        exact: node.dataset.tipDetail,
        bar: node.querySelector<HTMLElement>('.badge-tile__bar > span')?.style.width,
        hues: [node.style.getPropertyValue('--badge-hue'), node.style.getPropertyValue('--badge-hue-2')],
        state: node.dataset.state,
      }
    },
    partly<BadgeRow>({ ...ROW, ...change }),
  )

test('a badge briefly shows how far away it is, with details in its tip', async () => {
  const from = new Date(2026, 2, 20).getTime()
  // Each change keeps the rest of ROW, so the days case has 1 remaining beside 3 of 8: the hint
  // uses the given remainder and doesn't calculate it. The unlocked case still has a goal and a
  // remainder, yet neither may show.
  const cases: [change: Partly<BadgeRow>, hint: RegExp, exact: RegExp][] = [
    [{}, /^5 more Mods$/, /^Played a lot: 3 of 8 mods, 37%$/],
    [{ remaining: 1, goal: 1, value: 0, progress: 0 }, /^1 more Mod$/, /0 of 1 mod, 0%$/],
    [{ remaining: 0, progress: 1 }, /^Nothing more/, /100%$/],
    [
      { kind: 'time', goal: 10 * HOUR, value: 8.5 * HOUR, remaining: 1.5 * HOUR, progress: 0.85 },
      /^1h 30m to go$/,
      /8\.5h of 10h, 85%$/,
    ],
    [{ kind: 'days', unit: 'day', unitPlural: 'days', remaining: 1 }, /^1 day to go$/, /3 of 8 days/],
    [{ goal: null, remaining: null }, /^Played a lot$/, /^Played a lot$/],
    [{ state: 'secret', goal: null, remaining: null }, /^Hidden$/, /^(?!.*Played a lot)/],
    [{ state: 'active', goal: null }, /^Active now$/, /^Played a lot. /],
    [{ state: 'upcoming', goal: null, season: { from } }, /^Opens .*20/, /March|20/],
    [{ state: 'expired', goal: null }, /^Season closed$/, /^Played a lot. /],
    [{ state: 'unlocked', unlockedAt: Date.now() - 2 * HOUR }, /^Earned 2 hours ago$/, /^Played a lot$/],
  ]
  for (const [change, hint, exact] of cases) {
    const shown = await tile(change)
    assert.match(shown.hint ?? '', hint)
    assert.match(shown.exact ?? '', exact)
  }
})

test('every badge has its own colour within its group, and a bar only until it is earned', async () => {
  // The second hue is 28 above the first in all three rows, such as 290 and 318.
  assert.deepEqual((await tile({})).hues, ['290', '318'])
  assert.deepEqual((await tile({ tone: 'time' })).hues, ['223', '251'])
  assert.deepEqual((await tile({ id: '' })).hues, ['262', '290'])
  // A progress of 0.375 is 37.5%, which is rounded down here as in the tip.
  assert.equal((await tile({})).bar, '37%')
  // An explicit undefined overwrites the “locked” of ROW, so the state has to be derived from
  // unlockedAt.
  assert.equal((await tile({ unlockedAt: 1, state: undefined })).bar, undefined)
  assert.equal((await tile({ unlockedAt: 1, state: undefined })).state, 'unlocked')
})
