/*
 * Checks how `validate` turns the argument list of a request into a record of named values or
 * refuses it with a `ValidationError`. One table pairs requests with the exact record expected,
 * the other with a pattern for the message. The last test calls `checkValue` directly, because a
 * tiny limit shows best how sizes are counted.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { checkValue, ValidationError, validate } from '#app/main/ipc/validate.js'

/**
 * Strict `deepEqual` tells a missing member from an undefined one, so optional arguments that are
 * left out must still appear as undefined. A record is unwrapped from its name only if that is the
 * sole member and holds a record: `{ patch: 1 }` and `{ patch: {}, more: {} }` are themselves the
 * value.
 */
const accepted: [string, string, unknown, Record<string, unknown>][] = [
  ['no list at all counts as no arguments', 'app:info', undefined, {}],
  ['a number may come as text', 'logs:read', [null, '300'], { file: undefined, lines: 300 }],
  ['optional values may be left out', 'logs:read', [], { file: undefined, lines: undefined }],
  [
    'the lowest number allowed',
    'ai:explainCrash',
    ['log', 'a', 'b', -1, 'f'],
    { log: 'log', instance: 'a', version: 'b', exitCode: -1, file: 'f' },
  ],
  ['a record by itself', 'settings:patch', [{ general: {} }], { patch: { general: {} } }],
  ['a record under its name', 'settings:patch', [{ patch: { general: {} } }], { patch: { general: {} } }],
  ['a record whose only member is a number', 'settings:patch', [{ patch: 1 }], { patch: { patch: 1 } }],
  [
    'a record with a second member',
    'settings:patch',
    [{ patch: {}, more: {} }],
    { patch: { patch: {}, more: {} } },
  ],
  ['the longest text allowed', 'app:openExternal', ['a'.repeat(2048)], { url: 'a'.repeat(2048) }],
]

for (const [name, channel, sent, expected] of accepted) {
  test(`a request passes: ${name}`, () => assert.deepEqual(validate(channel, sent), expected))
}

const cycle: Record<string, unknown> = {}
// `JSON.stringify` throws on such a cycle.
cycle.self = cycle

/** A few lists that contain each other. Written out, they would have a million million members. */
let endless: unknown[] = []
// Each turn doubles the written length: 40 turns give 2^40 innermost lists, though only 41 exist
// in memory. There is no cycle, so a plain `JSON.stringify` wouldn't refuse it at once.
for (let depth = 0; depth < 40; depth++) endless = [endless, endless]

/**
 * Limits are tried right beside the allowed values, such as 2049 characters where 2048 pass above.
 * `constructor` would be found by a careless lookup in an object, since it is inherited.
 */
const refused: [string, string, unknown[], RegExp][] = [
  ['an unknown request', 'files:delete', [], /"files:delete"/],
  ['a name that every object has', 'constructor', [], /"constructor"/],
  ['too many arguments', 'mods:list', [1], /takes 0/],
  ['a missing argument', 'mods:delete', [null], /id is missing/],
  ['a text that is too long', 'app:openExternal', ['a'.repeat(2049)], /url is longer/],
  ['a number in place of a text', 'mods:delete', [7], /id must be a text/],
  ['a word in the wrong case', 'diag:logWrite', ['INFO', 'a', 'b'], /level must be one of debug, info/],
  ['a number below its range', 'logs:read', [null, ''], /lines must be at least 10/],
  ['a number above its range', 'logs:read', [null, 5001], /lines must be at most 5000/],
  ['no number', 'window:setZoom', ['wide'], /factor must be a number/],
  ['infinity', 'window:setZoom', [Number.POSITIVE_INFINITY], /factor must be a number/],
  ['a word in place of a flag', 'window:setAlwaysOnTop', ['true'], /value must be true or false/],
  ['a record in place of a list', 'ai:chat', ['hello', { 0: 'a' }], /history must be a list/],
  ['a record that contains itself', 'mods:install', [cycle], /payload could not be serialised/],
  ['a short text without an end', 'mods:install', [{ endless }], /payload could not be serialised/],
  [
    'a record that is too large',
    'shell:command',
    ['a', { text: 'x'.repeat(16384) }],
    /payload is too large \(16 KiB\)/,
  ],
  ['the first of two faults', 'mods:installProject', [1, 2], /projectId/],
]

for (const [name, channel, sent, reason] of refused) {
  test(`a request is refused: ${name}`, () => {
    // Besides the message, the error must name its request and carry the code that ends up in the
    // reply.
    assert.throws(
      () => validate(channel, sent),
      error =>
        error instanceof ValidationError &&
        error.code === 'E_VALIDATION' &&
        error.channel === channel &&
        reason.test(error.message),
    )
  })
}

test('the size of a record is counted in characters, the largest allowed one passes', () => {
  // Written as JSON, `{"a":"äääää"}` has 8 + 5 = 13 characters but 18 bytes in UTF-8, so counting
  // bytes would refuse it. One more letter makes 14.
  const spec = { name: 'value', type: 'record', maxSize: 13 } as const
  assert.doesNotThrow(() => checkValue('any', spec, { a: 'äääää' }))
  assert.throws(() => checkValue('any', spec, { a: 'ääääää' }), /too large/)
})
