/*
 * Checks how a typed server address becomes a host and port, how these are written again, and
 * which sentence explains an address that can't be used.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { addressOf, addressProblem, parseAddress, sanitiseHost } from '#app/shared/server-address.js'

test('an address is read in every way that players write it, and its own short form can be read again', () => {
  // Typed text, host, port, and the short form. Port 25565 is left out of the short form, and an
  // IPv6 host gets brackets only in front of a port, where the colons would otherwise run
  // together.
  const cases: [string, string, number, string][] = [
    [' Play.Example ', 'play.example', 25565, 'play.example'],
    ['ABC:4000', 'abc', 4000, 'abc:4000'],
    ['abc:25565', 'abc', 25565, 'abc'],
    ['[::1]', '::1', 25565, '::1'],
    ['[::1]:4000', '::1', 4000, '[::1]:4000'],
    ['::1', '::1', 25565, '::1'],
    ['Höhle.example:25570', 'höhle.example', 25570, 'höhle.example:25570'],
  ]
  for (const [text, host, port, written] of cases) {
    assert.equal(addressProblem(text), undefined, text)
    assert.deepEqual(parseAddress(text), { host, port })
    assert.equal(addressOf({ host, port }), written)
    assert.deepEqual(parseAddress(written), { host, port })
  }
  assert.equal(parseAddress('  '), null)
  assert.equal(addressProblem('\u200Bplay.example\uFEFF'), undefined)
  assert.deepEqual(parseAddress('\u200Bplay.example\uFEFF'), { host: 'play.example', port: 25565 })
  assert.deepEqual(parseAddress('https://Play.Example:25570/map?x=1'), { host: 'play.example', port: 25570 })
  assert.equal(addressOf({ host: 'abc', port: 0 }), 'abc')
  assert.equal(addressOf(null), '')
  assert.equal(sanitiseHost(' https://AB C/d?e#f'), 'abcdef')
})

test('every kind of invalid address has its own explanation', () => {
  const cases: [string, RegExp][] = [
    ['', /Type the address/],
    ['https://play.example', /“https:\/\/”/],
    ['play. example', /can’t have spaces/],
    ['play.example:99999', /1 to 65535/],
    ['play.example:0', /1 to 65535/],
    ['play.example:', /1 to 65535/],
    ['a:b:c', /1 to 65535/],
    ['[play.example]:1', /brackets/],
    ['play.example/map', /looks like play\.example/],
    ['<img src=x>', /can’t have spaces/],
    ['..example', /isn’t a server address/],
    ['a'.repeat(100_000), /isn’t a server address/],
  ]
  // A missing problem becomes an empty text, which matches none of the patterns. The name of the
  // case is cut, or a failure would print 100,000 letters.
  for (const [text, sentence] of cases) assert.match(addressProblem(text) ?? '', sentence, text.slice(0, 40))
})
