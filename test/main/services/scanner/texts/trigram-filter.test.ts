/*
 * Checks which literal words are derived from the source of an expression, and when there is none
 * to rely on.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { requiredWords } from '#app/main/services/scanner/texts/trigram-filter.js'

it('an expression is only tried on texts with a word that every match contains', () => {
  // The longest run of certain characters wins: `discord` has 7 and `.com/api` has 8. In
  // `colou?rs` the optional `u` ends the run at `colo`, and an alternative as short as `a` makes
  // the answer undefined.
  const cases: [expression: RegExp, needles: string[] | undefined][] = [
    [/discord(?:app)?\.com\/api/, ['.com/api']],
    [/\b(?:pastebin\.com|rentry\.(?:co|org))\b/i, ['pastebin.com', 'rentry.']],
    [/(?<![a-z])[a-z-]+\.onion(?!\d)/, ['.onion']],
    [/colou?rs|gre+y[^|)]/, ['colo', 'gre']],
    [/(?:never)?(?:unsure)*\u0041\x41bcd{0,3}ef/, undefined],
    [/key[34]\.db|\d{8}:/, undefined],
    [/a|long enough/, undefined],
  ]
  for (const [{ source }, needles] of cases) assert.deepEqual(requiredWords(source), needles, source)
})
