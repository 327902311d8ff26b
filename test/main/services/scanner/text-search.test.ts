/*
 * Checks two parts of a text search: deriving from an expression the fixed text that a match has
 * to contain, and running expressions over thousands of texts. `neededText` gets a bare
 * expression, while `searchIn` takes the texts first and returns a function that is then called
 * with several patterns.
 */
import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { neededText } from '#app/main/services/scanner/needed-text.js'
import { searchIn } from '#app/main/services/scanner/text-search.js'

describe('the search in the texts of a jar', () => {
  it('knows what an expression needs, and asks for nothing where it is not sure', () => {
    // Each alternative gives one entry, so `/ssfn\d*|login[\\/]users/` needs `ssfn` or `login`.
    // One alternative without fixed text, like `\d{9}`, makes the whole answer undefined, because
    // a match could then contain none of the listed words.
    const cases: [RegExp, readonly string[] | undefined][] = [
      [/\bapi\.Telegram\.org\/bot\d{6,}/i, ['api.telegram.org/bot']],
      [/(?<![a-z])[a-z]+\.(?:onion|ngrok\.io)\b/, ['onion', 'ngrok.io']],
      [/ssfn\d*|login[\\/]users/, ['ssfn', 'login']],
      [/col(?:ou)?rs?|grey/, ['col', 'grey']],
      [/a{0,3}bcd{2,}e/, ['bcd']],
      [/x(?!absent)|y/, ['x', 'y']],
      [/wallet|\d{9}/, undefined],
      [/(?:secret)?/, undefined],
      [/\x41\u{42}/u, undefined],
      [/\u0041bc/, undefined],
    ]
    for (const [expression, needed] of cases)
      assert.deepEqual(neededText(expression), needed, `${expression}`)
  })

  it('finds every hit among many texts, whatever its case and place', () => {
    const texts = Array.from({ length: 5000 }, (_, place) => `text number ${place}`)
    texts.splice(4000, 0, 'see Discord.COM/api', 'discord.com')
    const search = searchIn([...texts, 'ends with discord.com'])
    assert.deepEqual(search(/discord\.com/gi), ['Discord.COM', 'discord.com'])
    assert.deepEqual(search([/^discord/i, 'text number 7']), ['text number 7', 'discord'])
    assert.deepEqual(search(/number \d$/, 3), ['number 0', 'number 1', 'number 2'])
    assert.equal(search(/discord\.gg/), null)
  })
})
