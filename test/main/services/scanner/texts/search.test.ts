/*
 * Builds one search over some five thousand texts and checks its hits for case, order, limit and
 * the null it gives when nothing matches.
 */
import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { searchIn } from '#app/main/services/scanner/texts/search.js'

describe('the search in the texts of a jar', () => {
  it('finds every hit among many texts, whatever its case and place', () => {
    const texts = Array.from({ length: 5000 }, (_, place) => `text number ${place}`)
    texts.splice(4000, 0, 'see Discord.COM/api', 'discord.com')
    const search = searchIn([...texts, 'ends with discord.com'])
    // `discord.com` occurs in two texts but is listed once, and hits keep the spelling of their
    // text.
    assert.deepEqual(search(/discord\.com/gi), ['Discord.COM', 'discord.com'])
    assert.deepEqual(search([/^discord/i, 'text number 7']), ['text number 7', 'discord'])
    assert.deepEqual(search(/number \d$/, 3), ['number 0', 'number 1', 'number 2'])
    assert.equal(search(/discord\.gg/), null)
  })
})
