/*
 * Builds mods as plain objects from short texts and checks how they depend on each other, with no
 * files on disk. The helper `mod` writes them for the first two tests, whose `needsOf` result goes
 * on to `arrange` for the loading order or gives the requirements that `withDependents` follows.
 * The last two tests cover the joining of files by id and the comparison of a version with ranges.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  arrange,
  joinVersions,
  type ModFile,
  needsOf,
  withDependents,
} from '#app/main/services/mods/needs.js'
import { fits } from '#app/main/services/mods/version-ranges.js'

/** A mod whose name is also its id, which needs others such as `lib >=2`, with copies of some inside: `lib 2`. */
function mod(name: string, needs: string[] = [], ...copies: string[]): ModFile {
  // Splits at the space: `lib 2` becomes id `lib` in version `2`, and a bare `a` gets version `1`.
  // Copies inside a mod are built without needs.
  const part = (text: string, needs: string[]) => {
    const [id = '', version = '1'] = text.split(' ')
    return { ids: [id], version, needs: needs.map(needOf), blockOwners: [] }
  }
  return { name, own: [part(name, needs)], inner: copies.map(copy => part(copy, [])) }
}

/**
 * Keeps what follows the id as one range, spaces included, so `lib >=2 <3` gives the single range
 * `>=2 <3`. A bare id gives an empty list, which any version meets.
 */
function needOf(text: string): { id: string; ranges: string[] } {
  const [id = '', ...range] = text.split(' ')
  return { id, ranges: range.length > 0 ? [range.join(' ')] : [] }
}

test("a mod needs only what it doesn't contain itself, and comes after it", () => {
  const cases: [why: string, mods: ModFile[], needs: Record<string, string[]>][] = [
    [
      'in a file of its own, and a newer one inside another mod: the loader takes what fits',
      [mod('a', ['lib']), mod('lib'), mod('b', [], 'lib 9')],
      { lib: [], b: [], a: ['b', 'lib'] },
    ],
    ['its own copy is enough', [mod('a', ['lib'], 'lib 1'), mod('lib')], { a: [], lib: [] }],
    [
      'in several versions',
      [mod('a', ['lib']), mod('b', [], 'lib 1.9'), mod('c', [], 'lib 1.10')],
      { b: [], c: [], a: ['b', 'c'] },
    ],
    ['always there, or nowhere', [mod('a', ['api', 'none'])], { a: [] }],
    [
      'a chain, and two that need each other',
      [mod('a', ['b']), mod('b', ['c']), mod('c', ['d']), mod('d', ['c'])],
      { c: ['d'], d: ['c'], b: ['c', 'd'], a: ['b', 'c', 'd'] },
    ],
  ]
  for (const [why, mods, expected] of cases) {
    const arranged = arrange(needsOf(mods, new Set(['api'])))
    // Sorts the needs within a mod, as their order isn't under test. The order of the mods stays
    // as it is and has to match the order of keys in `expected`.
    const sorted = [...arranged].map(([name, needs]) => [name, needs.toSorted()])
    assert.deepEqual(sorted, Object.entries(expected), why)
  }
})

test('a mod can run as long as one of the mods that meet its requirement is left', () => {
  const mods = [
    mod('a', ['lib >=2']),
    mod('b', [], 'lib 2'),
    mod('c', [], 'lib 2.1'),
    mod('d', ['a']),
    mod('old', [], 'lib 1'),
  ]
  // Without `b`, `a` still has `lib 2.1` from `c`. Without both, only `lib 1` is left, which is
  // below `>=2`, so `a` goes and takes `d` along.
  const { requirements } = needsOf(mods, new Set())
  assert.deepEqual([...withDependents(requirements, ['b'])], ['b'])
  assert.deepEqual([...withDependents(requirements, ['b', 'c'])].sort(), ['a', 'b', 'c', 'd'])
})

test('files with an id in common are versions of one mod, and the newest gives it its name', () => {
  const file = (name: string, version: string, ...ids: string[]): ModFile => {
    return { name, own: [{ ids, version, needs: [], blockOwners: [] }], inner: [] }
  }
  // `old.jar` and `fork.jar` share no id, but `new.jar` has one in common with each, so all three
  // are one mod. `1.10` beats `1.9` because parts count as numbers. Files without ids stay apart
  // from each other.
  const joined = joinVersions([
    file('old.jar', '1.9', 'lib'),
    file('b.jar', '1', 'b'),
    file('new.jar', '1.10', 'lib', 'core'),
    file('unreadable.jar', ''),
    file('fork.jar', '0.1', 'core'),
    file('empty.jar', ''),
  ])
  assert.deepEqual(
    joined.map(({ name, files }) => [name, ...files]),
    [
      ['new.jar', 'new.jar', 'old.jar', 'fork.jar'],
      ['b.jar', 'b.jar'],
      ['unreadable.jar', 'unreadable.jar'],
      ['empty.jar', 'empty.jar'],
    ],
  )
})

test('a mod accepts the versions that its ranges name, and those that nobody can compare', () => {
  // Several ranges are alternatives, while the conditions inside one must all hold: `1.21` fails
  // `>=1.20 <1.21` but passes `1.20` or `1.21`.
  const cases: [version: string, ranges: string[], expected: boolean][] = [
    ['1.10.0', ['>=1.9'], true],
    ['1.9', ['>=1.10'], false],
    ['2.0.0-beta.1', ['>=2'], false],
    ['2.0.0-beta.1', ['>=2-'], true],
    ['2.0-beta.10', ['>2.0-beta.9'], true],
    ['1.20.1+build.7', ['1.20.1'], true],
    ['1.21', ['>=1.20 <1.21'], false],
    ['1.21', ['1.20', '1.21'], true],
    ['0.5.13', ['~0.5.11'], true],
    ['0.6.0', ['~0.5.11', '0.5.x'], false],
    ['3.4', ['^3.2'], true],
    ['4.0', ['^3.2'], false],
    ['3.1', ['^3.2'], false],
    ['0.5.13', ['0.5.x'], true],
    ['2.0', ['>2.0-beta.9'], true],
    ['0.5', ['*'], true],
    ['fabric-9', ['>=10'], true],
    ['1', [`>=${'9'.repeat(100_000)}`, '>'.repeat(100_000)], true],
  ]
  for (const [version, ranges, expected] of cases) {
    assert.equal(fits(version, ranges), expected, `${version} in ${ranges.join().slice(0, 50)}`)
  }
})
