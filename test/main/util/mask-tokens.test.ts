/*
 * Checks two steps for the output of games: joining pieces of bytes into whole lines, and masking
 * the sign-in tokens in text. Both must cope with whatever a game prints, including very long
 * lines without an end, in reasonable time and memory. The query and fragment of an address are
 * removed as well.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { LineDecoder } from '#app/main/util/line-decoder.js'
import { maskTokens, withoutQuery } from '#app/main/util/mask-tokens.js'
import { workTime } from '../../work-time.js'

it('sign-in tokens are masked in every form in which games print them, and nothing else is', () => {
  const cases: [string, string][] = [
    ['[main/INFO]: (Session ID is token:0123abcd:4567ef)', '[main/INFO]: (Session ID is [hidden])'],
    [
      'args: [--username, Ann, --accessToken, s3cr3t, --uuid, 1]',
      'args: [--username, Ann, --accessToken, [hidden], --uuid, 1]',
    ],
    ['java --accessToken s3cr3t --session=s3cr3t x', 'java --accessToken [hidden] --session=[hidden] x'],
    ['{"access_token":"s3cr3t","a":1}', '{"access_token":"[hidden]","a":1}'],
    ['got eyJhbGciOiJI.eyJzdWIi.Sf_l-Kx!', 'got [hidden]!'],
    ['a-eyJ-eyJhbGciOiJI.eyJzdWIi.x eyJ.eyJhbGciOiJI.x', 'a-[hidden] eyJ.[hidden]'],
    ['Authorization: Bearer 0123456789abcdef.x', 'Authorization: Bearer [hidden]'],
    ['joined with token:0123456789abcdef', 'joined with token:[hidden]'],
    ['Unexpected token: } in a session file', 'Unexpected token: } in a session file'],
  ]
  for (const [text, masked] of cases) {
    assert.equal(maskTokens(text), masked)
    assert.equal(maskTokens(masked), masked, 'logs are cleaned again after every game')
  }
  for (const secret of ['?code=s3cr3t', '#code=s3cr3t'])
    assert.equal(withoutQuery(`https://login.example/done${secret}`), 'https://login.example/done')

  const started = workTime()
  // Each word looks like the start of a token that never follows. At 200,000 characters, a pattern
  // that searched the rest again from every start would need time that grows with the square of
  // the length.
  for (const word of ['eyJ-', 'token ', 'session id is ']) maskTokens(word.repeat(200_000 / word.length))
  assert.ok(workTime() - started < 3000, 'any player can fill a line of the chat with such words')
})

it('output that arrives in pieces is returned in whole lines and characters', () => {
  const bytes = Buffer.from('Grüße ❄️\r\nzwei\n\nrest')
  // With pieces of one byte, every character of several bytes is cut, as is the pair \r\n. With
  // the largest size, everything arrives at once.
  for (let size = 1; size <= bytes.length; size += 1) {
    const decoder = new LineDecoder()
    const texts: string[] = []
    for (let at = 0; at < bytes.length; at += size) texts.push(decoder.write(bytes.subarray(at, at + size)))
    assert.ok(texts.every(text => text === '' || text.endsWith('\n')))
    // The text after the last line break only comes out with end().
    assert.equal(texts.join('') + decoder.end(), bytes.toString())
  }
  // A million characters without a line break can't be held back until one comes. Each call
  // returns fewer than 100,000, and fewer than 100,000 are still kept at the end.
  const endless = new LineDecoder()
  const sizes = Array.from({ length: 100 }, () => endless.write(Buffer.alloc(10_000, 'x')).length)
  const total = sizes.reduce((sum, size) => sum + size)
  assert.ok(Math.max(...sizes) < 100_000 && total > 900_000 && total <= 1_000_000)
})
