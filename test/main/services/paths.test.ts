/*
 * Checks where the launcher's data lies and which paths count as inside it, using real files in a
 * temporary folder. One `Paths` object serves the whole suite: the first test initialises it, and
 * later tests build on the `data` folder made there, so their order matters. Names and paths are
 * passed in as a player or a file might give them, including values that aren't text.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, parse } from 'node:path'
import { after, before, describe, it } from 'node:test'
import { Paths } from '#app/main/services/paths.js'
import { diskTrouble } from '#app/main/util/files.js'
import { removeOnceClosed } from '../../remove.js'

describe('the data folder', () => {
  let root: string
  const paths = new Paths()

  before(() => {
    root = mkdtempSync(join(tmpdir(), 'pelto-paths-'))
  })
  after(() => removeOnceClosed(root))

  it('has no path before it is set, and all its folders afterwards', () => {
    assert.equal(paths.root, null)
    assert.throws(() => paths.cache, /not initialised/)
    paths.init(join(root, 'data'))
    // Comparing the list of absent folders with an empty one makes a failure name the folders that
    // weren't created.
    assert.deepEqual(
      paths.folders().filter(folder => !existsSync(folder)),
      [],
    )
    assert.equal(paths.files.aiUsage, join(root, 'data', 'index', 'ai-usage.json'))
  })

  it("is refused with a clear message if it isn't writable", () => {
    // No folder can be made below a plain file, whoever runs the test. Taking away write
    // permission wouldn't stop an administrator.
    const file = join(root, 'a-file')
    writeFileSync(file, '')
    // If it weren't known as a trouble of the disk, the launcher's version would be blamed, and given up.
    const isTrouble = (error: unknown) =>
      /can’t write to its data folder .*a-file/.test(diskTrouble(error) ?? '')
    assert.throws(() => new Paths().init(join(file, 'data')), isTrouble)
  })

  it('keeps every instance inside the folder of instances', () => {
    const cases: [unknown, string][] = [
      ['my instance!', 'myinstance'],
      [42, '42'],
      ['a/b\\c', 'abc'],
      ['../x', '..x'],
    ]
    // Unsuitable characters are dropped, not refused: `../x` loses its slash and becomes the
    // ordinary name `..x`.
    for (const [id, name] of cases) assert.equal(paths.instance(id), join(paths.instances, name))
    // The check has to follow the cleaning, since `../` turns into `..` and `///` into nothing
    // only then.
    for (const id of ['', '.', '..', '../', '///', undefined, null]) {
      assert.throws(() => paths.instanceGame(id), /valid id/, `id ${id}`)
    }
  })

  it('distinguishes paths inside a folder from those outside', () => {
    const base = join(root, 'data')
    // The sibling `database/x` begins with the same characters as `data`, so comparing plain text
    // would let it in. An absolute path is accepted if it ends up inside.
    const cases: [unknown, string | null][] = [
      ['.', base],
      ['a/../b', join(base, 'b')],
      [join(base, 'x', '..', 'y'), join(base, 'y')],
      ['..', null],
      [`${base}base/x`, null],
      ['', null],
      [5, null],
    ]
    for (const [relative, expected] of cases) assert.equal(paths.within(base, relative), expected)
    // The root of a disk already ends in a separator; adding another before comparing would shut
    // out everything below it.
    assert.equal(paths.within(parse(root).root, root), root)
    if (process.platform === 'win32') return
    symlinkSync(base, join(root, 'link'))
    // `new/file` doesn't exist yet, so the part that does exist must be followed through the link
    // to find where the file would land.
    assert.equal(paths.contains(base, join(root, 'link', 'new', 'file')), true)
  })

  it('measures a folder without following links out of it', async () => {
    const folder = join(root, 'measured')
    mkdirSync(join(folder, 'sub'), { recursive: true })
    writeFileSync(join(folder, 'ten'), '0123456789')
    writeFileSync(join(folder, 'sub', 'five'), '01234')
    assert.equal(await paths.dirSize(folder), 15)
    if (process.platform !== 'win32') {
      // The link leads to the parent, which contains this folder again; following it would go
      // round in circles. Its text `..` adds 2 bytes to the 15.
      symlinkSync('..', join(folder, 'up'))
      assert.equal(await paths.dirSize(folder), 17, 'a link counts with the length of its own text')
    }
    assert.equal(await paths.dirSize(join(root, 'missing')), 0)
  })
})
