/*
 * Checks the helpers that limit how much runs at once, and the walk through a folder. The tests
 * count turns of the event loop instead of milliseconds, so the order in which calls overlap and
 * finish doesn't depend on the speed of the computer.
 */
import assert from 'node:assert/strict'
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'
import { mapLimit, Semaphore, walk } from '#app/main/util/pool.js'
import { unixOnly } from '../../unix-only.js'

/** Counts how many calls run at the same time. */
function crowd() {
  const seen = { running: 0, most: 0 }
  return {
    seen,
    async visit() {
      seen.running += 1
      seen.most = Math.max(seen.most, seen.running)
      // Waiting for one turn lets other calls start in the meantime. Without it, each call would
      // finish before the next began, and the highest count would always be 1.
      await turn()
      seen.running -= 1
    },
  }
}

test('never more calls run at the same time than allowed, and always at least one', async () => {
  // The second number is the highest count expected. A limit of 10 only reaches 5, as there are
  // five items, and zero, negative or absent limits count as 1.
  for (const [limit, most] of [
    [2, 2],
    [10, 5],
    [0, 1],
    [-3, 1],
    [undefined, 1],
  ] as const) {
    const { seen, visit } = crowd()
    await mapLimit([1, 2, 3, 4, 5], limit, visit)
    assert.equal(seen.most, most, `limit ${limit}`)
  }
})

test('if one item fails, the others keep their results in order', async () => {
  const failure = new Error('second')
  const reports: number[][] = []
  const outcome = await mapLimit(
    new Set([30, 20, 10]),
    3,
    async (item, index) => {
      // The items 30, 20 and 10 wait for three, two and one turns, so they finish in reverse.
      // Results and errors still stand in the order of the input, while the reports follow the
      // order of finishing and count the failed item as done.
      for (let turns = 0; turns < item; turns += 10) await turn()
      if (index === 1) throw failure
      return item * 2
    },
    (done, total, item) => reports.push([done, total, item]),
  )
  assert.deepEqual(outcome, {
    results: [60, undefined, 20],
    errors: [undefined, failure, undefined],
    ok: false,
  })
  assert.deepEqual(reports, [
    [1, 3, 10],
    [2, 3, 20],
    [3, 3, 30],
  ])
  const unused = () => assert.fail('There is nothing to do')
  // With no items, neither the worker nor the progress function may be called.
  assert.deepEqual(await mapLimit([], 4, unused, unused), { results: [], errors: [], ok: true })
})

test('a semaphore keeps the order of arrival, even after a failure', async () => {
  const places = new Semaphore(2)
  const { seen, visit } = crowd()
  const order: number[] = []
  const enter = (number: number) =>
    places.run(async () => {
      order.push(number)
      await visit()
      // A new call arrives at the very moment when a place is passed on.
      if (number === 0) late = enter(9)
      if (number === 1) throw new Error('one')
      return number
    })
  // The function above assigns this variable, but only runs once enter is called on the next line.
  let late: Promise<number> | undefined
  const outcomes = await Promise.allSettled([0, 1, 2, 3, 4].map(enter))
  await late
  assert.deepEqual(
    outcomes.map(outcome => (outcome.status === 'fulfilled' ? outcome.value : 'failed')),
    [0, 'failed', 2, 3, 4],
  )
  // Call 9 arrives just as call 0 gives up its place, when 2, 3 and 4 are already waiting. It must
  // not overtake them, and no third call may slip in beside the two allowed.
  assert.deepEqual(order, [0, 1, 2, 3, 4, 9])
  assert.equal(seen.most, 2)
  // The place of the call that failed was given back, too.
  assert.equal(places.active, 0)
  assert.equal(new Semaphore(-1).max, 1)
})

test('a walk lists files, but no hidden folders, links or files that are too deep', {
  skip: unixOnly('needs links'),
}, async t => {
  const folder = await mkdtemp(join(tmpdir(), 'pelto-walk-'))
  t.after(() => rm(folder, { recursive: true }))
  await mkdir(join(folder, '.hidden'))
  await mkdir(join(folder, 'sub', 'deep'), { recursive: true })
  for (const name of ['top', '.dotfile', '.hidden/no', 'sub/one', 'sub/deep/two'])
    await writeFile(join(folder, name), '')
  // If the walk followed this link, it would list the files of "sub" a second time.
  await symlink(join(folder, 'sub'), join(folder, 'link'), 'junction')

  // Sorted, because the order in which the walk finds files isn't part of what is checked.
  const names = async (options?: Parameters<typeof walk>[1]) =>
    (await walk(folder, options)).map(path => relative(folder, path).replaceAll('\\', '/')).sort()
  assert.deepEqual(await names(), ['.dotfile', 'sub/deep/two', 'sub/one', 'top'])
  // Depth 0 means the files directly in the folder.
  assert.deepEqual(await names({ maxDepth: 0 }), ['.dotfile', 'top'])
  // The filter gets the full path and the bare name.
  assert.deepEqual(await names({ filter: (path, name) => name === 'two' && path.endsWith(name) }), [
    'sub/deep/two',
  ])
  assert.deepEqual(await walk(join(folder, 'absent')), [])
})
