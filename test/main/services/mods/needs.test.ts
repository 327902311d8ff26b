import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  arrange,
  joinVersions,
  type ModNeeds,
  needsOf,
  withDependents,
} from '#app/main/services/mods/needs.js'

/** A mod whose name is also its id, with copies of other mods inside, such as `lib 2`. */
function mod(name: string, requires: string[] = [], ...copies: string[]): ModNeeds {
  const inner = copies.map(copy => {
    const [id = '', version = ''] = copy.split(' ')
    return { ids: [id], version, requires: [] }
  })
  return { name, version: '1', ids: [name], requires, inner }
}

test("a mod needs only what it doesn't contain itself, and comes after it", () => {
  const cases: [why: string, mods: ModNeeds[], needs: Record<string, string[]>][] = [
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
    const sorted = [...arranged].map(([name, needs]) => [name, needs.toSorted()])
    assert.deepEqual(sorted, Object.entries(expected), why)
  }
})

test('a mod can run as long as one of the mods that meet its requirement is left', () => {
  const mods = [mod('a', ['lib']), mod('b', [], 'lib 1'), mod('c', [], 'lib 1'), mod('d', ['a'])]
  const { requirements } = needsOf(mods, new Set())
  assert.deepEqual([...withDependents(requirements, ['b'])], ['b'])
  assert.deepEqual([...withDependents(requirements, ['b', 'c'])].sort(), ['a', 'b', 'c', 'd'])
})

test('files with an id in common are versions of one mod, and the newest gives it its name', () => {
  const file = (name: string, version: string, ...ids: string[]): ModNeeds => ({ ...mod(name), version, ids })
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
      ['new.jar', 'old.jar', 'new.jar', 'fork.jar'],
      ['b.jar', 'b.jar'],
      ['unreadable.jar', 'unreadable.jar'],
      ['empty.jar', 'empty.jar'],
    ],
  )
})
