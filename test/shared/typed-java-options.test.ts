/*
 * Checks how a typed line of Java options is split into words, and which word is reported as a
 * problem.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { argumentProblem, splitArguments } from '#app/shared/typed-java-options.js'

test("a player's own options may have quotes", () => {
  // Quotes join words and disappear, but an apostrophe inside a word stays, as in `O'Neil`, and so
  // do backslashes.
  const cases: [string, string[]][] = [
    [' -Da=1   -Db=2\n', ['-Da=1', '-Db=2']],
    [`-Dname="two words" '-Dother=a "b"'`, ['-Dname=two words', '-Dother=a "b"']],
    [`-Downer=O'Neil -Dpath=C:\\Games\\"My World"\\x`, ["-Downer=O'Neil", '-Dpath=C:\\Games\\My World\\x']],
    ['-Dempty=""', ['-Dempty=']],
    ['', []],
  ]
  for (const [text, words] of cases) {
    assert.deepEqual(splitArguments(text), words)
    assert.equal(argumentProblem(text), null)
  }
})

test('a word that Java would take for the game is reported', () => {
  assert.equal(argumentProblem('--add-opens java.base/java.lang=ALL-UNNAMED -cp "a b"'), null)
  assert.match(argumentProblem('-Xss2M Xmx4G') ?? '', /“Xmx4G”/)
  // The quote is never closed, so it doesn't hold the two words together.
  assert.match(argumentProblem('-Dpath="C:\\Program Files') ?? '', /“Files”/)
})
