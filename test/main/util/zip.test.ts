/*
 * Checks the ZIP reader with archives from the system's own tool, many of which are then altered
 * byte by byte. An archive is opened by its directory at the end, entries are read by name or by
 * entry object, and extractZip writes them to a folder. The central rule is that the reader must
 * see each class that Java would run, however the archive disguises it. False sizes, places and
 * names have to end in a ZipError or be left out, without harm to the other entries.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import fs, { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { after, before, describe, it } from 'node:test'
import { LEAST_ROOM } from '#app/main/util/files.js'
import { extractZip, isUnsafeEntry, readZipEntry, ZipArchive, ZipError } from '#app/main/util/zip.js'
import { remove } from '../../remove.js'
import { replace } from '../../replace.js'
import { unixOnly } from '../../unix-only.js'
import { workTime } from '../../work-time.js'

/**
 * These four bytes begin each entry of the directory, and those of END the record that closes the
 * archive. The tests search for them to find the fields to alter.
 */
const CENTRAL = Buffer.from('PK\x01\x02', 'latin1')
const END = Buffer.from('PK\x05\x06', 'latin1')
/** Text that compresses well, but is longer than the reader's smallest limit. */
const CODE = 'class Hidden '.repeat(200)

describe('ZIP archives', { skip: unixOnly('needs the program zip') }, () => {
  let folder: string
  let count = 0

  /** Creates an archive with the system's own tool, with the entries in this order. */
  function zipOf(files: Record<string, string>, ...options: string[]): Buffer {
    // Each call works in a folder of its own, so files of an earlier archive can't get into this
    // one.
    const work = mkdtempSync(join(folder, 'make-'))
    for (const [name, text] of Object.entries(files)) {
      mkdirSync(dirname(join(work, name)), { recursive: true })
      writeFileSync(join(work, name), text)
    }
    execFileSync('zip', ['-q', '-X', ...options, 'made.zip', ...Object.keys(files)], { cwd: work })
    return readFileSync(join(work, 'made.zip'))
  }

  function saved(bytes: Uint8Array): string {
    count += 1
    const path = join(folder, `${count}.zip`)
    writeFileSync(path, bytes)
    return path
  }

  /**
   * Changes a copy. `central` and `end` are the positions of the last directory entry and of the end record.
   */
  function changed(bytes: Buffer, change: (copy: Buffer, central: number, end: number) => void): Buffer {
    // The caller's bytes stay as they are. The last directory entry belongs to the file that was
    // named last in zipOf, so tests put the entry that they want to alter at the end.
    const copy = Buffer.from(bytes)
    change(copy, copy.lastIndexOf(CENTRAL), copy.lastIndexOf(END))
    return copy
  }

  /** Renames entries to another name of the same length. */
  function renamed(bytes: Buffer, from: string, to: string): Buffer {
    // Another length would shift everything behind the name and make the recorded positions and
    // lengths wrong. Latin-1 turns each byte into one character and back, so the packed data
    // survives the detour through text.
    assert.equal(from.length, to.length)
    return Buffer.from(bytes.toString('latin1').replaceAll(from, to), 'latin1')
  }

  before(() => {
    folder = mkdtempSync(join(tmpdir(), 'pelto-zip-'))
  })
  after(() => remove(folder))

  it('are listed and read', () => {
    const files = { 'fabric.mod.json': '{"id":"pelto"}', 'a/Big.CLASS': CODE, 'kär/☃.txt': 'snow', empty: '' }
    const path = saved(zipOf(files))
    const archive = ZipArchive.open(path)
    assert.deepEqual(archive.names(), Object.keys(files))
    for (const [name, text] of Object.entries(files)) assert.equal(String(archive.read(name)), text)
    // Names are compared in a common form: a leading ./ is dropped, a backslash counts as a slash,
    // and the search for a suffix ignores case.
    assert.deepEqual(archive.readJson('./fabric.mod.json'), { id: 'pelto' })
    assert.equal(archive.has('a\\Big.CLASS'), true)
    assert.deepEqual(archive.withSuffix('.class'), ['a/Big.CLASS'])
    assert.throws(() => archive.read('missing'), /no entry "missing"/)
    archive.close()
    assert.throws(() => archive.read('empty'), /closed/)
    // Here an absent entry gives undefined, while read() of an open archive throws.
    assert.equal(readZipEntry(path, 'missing'), undefined)
  })

  it('are read in the long form for large archives', () => {
    // The option -fz makes the tool use the ZIP64 fields even though this archive is tiny.
    assert.equal(String(readZipEntry(saved(zipOf({ a: CODE, b: 'x' }, '-fz')), 'a')), CODE)
  })

  it('are read as the Java tools make them, folders included', t => {
    const work = mkdtempSync(join(folder, 'jar-'))
    mkdirSync(join(work, 'in', 'net'), { recursive: true })
    writeFileSync(join(work, 'in', 'net', 'Mod.class'), CODE)
    try {
      execFileSync('jar', ['cf', 'mod.jar', '-C', 'in', '.'], { cwd: work })
    } catch {
      return t.skip('no Java tools here')
    }
    const archive = ZipArchive.open(join(work, 'mod.jar'))
    // Folders are entries as well, and only names() includes them, with their slash at the end.
    assert.deepEqual(archive.fileNames(), ['META-INF/MANIFEST.MF', 'net/Mod.class'])
    assert.deepEqual(archive.names().slice(0, 1), ['META-INF/'])
    archive.close()
  })

  // In each of these cases, Java was seen to run the class.
  const disguises: [string, (plain: Buffer) => Buffer][] = [
    ['a byte in front', plain => Buffer.concat([Buffer.of(1), plain])],
    ['a count that is too low', plain => changed(plain, (copy, _, end) => copy.writeUInt16LE(1, end + 10))],
    ['bytes behind the end', plain => Buffer.concat([plain, Buffer.from('more')])],
    ['a second end record without a directory', plain => Buffer.concat([plain, END, Buffer.alloc(30, 1)])],
    [
      'the attributes of a folder',
      plain => changed(plain, (copy, central) => copy.writeUInt32LE(0x41ed0010, central + 38)),
    ],
    ['the name of a folder', plain => renamed(plain, 'Hidden.class_', 'Hidden.class/')],
  ]
  for (const [disguise, make] of disguises) {
    it(`can't hide a class behind ${disguise}`, () => {
      // The tool wouldn't pack a file under a name that ends in a slash, so a placeholder is
      // replaced afterwards. An entry with such a name that has contents must be listed as a file,
      // without the slash.
      const name = disguise === 'the name of a folder' ? 'Hidden.class_' : 'Hidden.class'
      const archive = ZipArchive.open(saved(make(zipOf({ 'note.txt': 'hi', [name]: CODE }))))
      assert.deepEqual(archive.fileNames(), ['note.txt', 'Hidden.class'])
      assert.equal(String(archive.read('Hidden.class')), CODE)
      archive.close()
    })
  }

  it("can't pass a decoy off as a class by a name that only looks the same", () => {
    const made = zipOf({ 'a/b.class': CODE, 'a_b.class': 'harmless' })
    const archive = ZipArchive.open(saved(renamed(made, 'a_b.class', 'a\\b.class')))
    // Both names become a/b.class. Reading by name has to return the real class, and only the
    // entry objects can reach both: 2600 characters for the class and 8 for the decoy.
    assert.deepEqual(archive.names(), ['a/b.class', 'a/b.class'])
    assert.equal(String(archive.read('a/b.class')), CODE)
    assert.deepEqual(
      archive.entryList.map(entry => archive.read(entry).length),
      [CODE.length, 8],
    )
    archive.close()
  })

  // Cutting off 30 bytes removes the whole end record, which has 22, and the end of the directory.
  // In the broken entry, offset 28 holds the length of the name, and 9999 runs past the end of the
  // file.
  const unusable: [string, () => Buffer][] = [
    ['an empty file', () => Buffer.alloc(0)],
    ['some other file', () => Buffer.from(CODE)],
    ['an archive cut short', () => zipOf({ a: CODE }).subarray(0, -30)],
    [
      'a damaged directory',
      () => changed(zipOf({ a: CODE, b: 'x' }), (copy, central) => copy.fill(0, central)),
    ],
    [
      'a directory with a broken entry',
      () => changed(zipOf({ a: CODE, b: 'x' }), (copy, central) => copy.writeUInt16LE(9999, central + 28)),
    ],
    ['a million entries', millionEntries],
  ]
  for (const [what, make] of unusable) {
    it(`are refused when the file is ${what}`, () => {
      // The refusal must already come from open, not from the first read.
      assert.throws(() => ZipArchive.open(saved(make())), ZipError)
    })
  }

  // The offsets are fields of the directory entry: method at 10, packed size at 20, unpacked size
  // at 24 and position of the data at 42. A size of 5, for example, contradicts the 2600 bytes
  // that come out.
  const lies: [string, (copy: Buffer, central: number) => void, RegExp][] = [
    [
      'less data than it has',
      (copy, central) => copy.writeUInt32LE(5, central + 24),
      /larger than the archive says/,
    ],
    ['more than the file holds', (copy, central) => copy.writeUInt32LE(1e6, central + 20), /cut short/],
    ['more than can be read', (copy, central) => copy.writeUInt32LE(2 ** 30 + 1, central + 24), /too large/],
    ['another place', (copy, central) => copy.writeUInt32LE(1, central + 42), /not where the archive says/],
    ['an unknown method', (copy, central) => copy.writeUInt16LE(12, central + 10), /method 12/],
  ]
  for (const [claim, lie, message] of lies) {
    it(`report an entry that claims ${claim}, and stay usable`, () => {
      // The entry "bad" comes last, because that is the one whose directory entry is altered.
      const archive = ZipArchive.open(saved(changed(zipOf({ good: 'good', bad: CODE }), lie)))
      assert.throws(() => archive.read('bad'), { name: 'ZipError', message })
      assert.equal(String(archive.read('good')), 'good')
      archive.close()
    })
  }

  it('are listed quickly, even if their names are extremely long', () => {
    // A pattern that looks for slashes at the end would start anew at each of the 60,000 and fail
    // at the x, which takes time that grows with their square.
    const name = `${'/'.repeat(60_000)}x/`
    const entry = Buffer.alloc(46 + name.length)
    CENTRAL.copy(entry)
    // A size other than 0 makes the entry a file in spite of its slash, so the name is expected
    // without it.
    entry.writeUInt32LE(5, 24)
    entry.writeUInt16LE(name.length, 28)
    entry.write(name, 46)
    const end = Buffer.alloc(22)
    END.copy(end)
    // The size of the directory is enough to find its entries. The count in this record stays 0,
    // although there are 20.
    end.writeUInt32LE(20 * entry.length, 12)
    const path = saved(Buffer.concat([...Array<Buffer>(20).fill(entry), end]))
    const started = workTime()
    const archive = ZipArchive.open(path)
    const took = workTime() - started
    archive.close()
    // The names remain available after the archive is closed.
    assert.equal(archive.names()[19], name.slice(0, -1))
    assert.ok(took < 3000, `${took} ms`)
  })

  it('return no entry whose recorded size is above the limit, packed or unpacked', () => {
    // Stored without compression, the entry has 2600 packed bytes but claims a single unpacked
    // one. The limit of 2599 therefore has to apply to both sizes.
    const small = changed(zipOf({ a: CODE }, '-0'), (copy, central) => copy.writeUInt32LE(1, central + 24))
    for (const bytes of [zipOf({ a: CODE }), small]) {
      assert.throws(() => readZipEntry(saved(bytes), 'a', CODE.length - 1), /too large/)
    }
    assert.equal(readZipEntry(saved(zipOf({ a: CODE })), 'a', CODE.length)?.length, CODE.length)
  })

  it('are only unpacked inside their folder', async () => {
    // The tool packs the file under a harmless name of the same length, which is changed to one
    // that leads out of the folder afterwards.
    const made = zipOf({ 'a/one.txt': '1', 'xx/evil.txt': 'evil', 'skip.me': '', 'two.txt': '2' })
    // The target has a parent of its own, so a file that escaped would show up beside "out".
    const out = join(folder, 'unpacked', 'out')
    const progress: unknown[] = []
    const written = await extractZip(saved(renamed(made, 'xx/evil.txt', '../evil.txt')), out, {
      filter: name => name !== 'skip.me',
      onProgress: (...report) => progress.push(report),
    })
    assert.deepEqual(written, [join(out, 'a', 'one.txt'), join(out, 'two.txt')])
    // The filter removes skip.me before counting, so the total is 3. The entry with the forbidden
    // name still counts as the second, but isn't reported or written.
    assert.deepEqual(progress, [
      [1, 3, 'a/one.txt'],
      [3, 3, 'two.txt'],
    ])
    assert.deepEqual(readdirSync(dirname(out)), ['out'])
    assert.deepEqual(readdirSync(out).sort(), ['a', 'two.txt'])
  })

  it('replace existing files only on request', async () => {
    const out = mkdtempSync(join(folder, 'out-'))
    writeFileSync(join(out, 'a'), 'mine')
    const path = saved(zipOf({ a: 'new', b: 'new' }))
    // The result lists only what was written, so the file that was kept isn't in it.
    assert.deepEqual(await extractZip(path, out, { overwrite: false }), [join(out, 'b')])
    assert.equal(readFileSync(join(out, 'a'), 'utf8'), 'mine')
    await extractZip(path, out)
    assert.equal(readFileSync(join(out, 'a'), 'utf8'), 'new')
  })

  it('leave no incomplete files if unpacking fails', async () => {
    const out = mkdtempSync(join(folder, 'out-'))
    await assert.rejects(extractZip(saved(zipOf({ a: CODE })), out, { maxTotalBytes: 100 }), ZipError)
    // A folder with contents stands where the file should go, so the last step of writing fails.
    // The list below would also show a temporary file from this attempt or the one before.
    mkdirSync(join(out, 'a', 'inside'), { recursive: true })
    await assert.rejects(extractZip(saved(zipOf({ a: CODE })), out))
    assert.deepEqual(readdirSync(out), ['a'])
  })

  it('aren’t unpacked if a running game needs the room for its worlds', async t => {
    const out = mkdtempSync(join(folder, 'out-'))
    const path = saved(zipOf({ a: CODE }))
    // With blocks of one byte, bavail is the free room in bytes. After unpacking 2600 bytes, one
    // byte less than LEAST_ROOM would remain.
    const disk = { blocks: 1_000_000, bsize: 1, bavail: LEAST_ROOM + CODE.length - 1 }
    replace(t, fs.promises, 'statfs', async () => disk)
    await assert.rejects(extractZip(path, out), { code: 'ENOSPC' })
    // The replaced function returns this same object each time, so the change counts for the next
    // call. Exactly LEAST_ROOM remaining is enough.
    disk.bavail += 1
    assert.equal((await extractZip(path, out)).length, 1)
  })

  it('have their unsafe names recognised', () => {
    // Going up is allowed as long as the path stays inside: a/../x does, a/../../x doesn't. A
    // colon or a NUL is refused anywhere, and two dots at the start even in ..x, but not within
    // a..b.
    const unsafe = ['/etc/x', 'C:x', 'c:\\x', '../x', 'a/../../x', '..x', '..\\x', 'a.txt:hidden', 'a\0b']
    const safe = ['a/../x', './a', 'a/b', '', 'a..b']
    assert.deepEqual([...unsafe, ...safe].filter(isUnsafeEntry), unsafe)
  })
})

/** Only a directory, which is enough to open an archive. */
function millionEntries(): Buffer {
  // An entry has 46 fixed bytes, and the name "a" adds one.
  const entry = Buffer.alloc(47, 0)
  CENTRAL.copy(entry)
  entry.writeUInt16LE(1, 28)
  entry.write('a', 46)
  // Filling with the entry repeats it a million times, which makes 47,000,000 bytes.
  const directory = Buffer.alloc(entry.length * 1_000_000, entry)
  const end = Buffer.alloc(22)
  END.copy(end)
  end.writeUInt32LE(directory.length, 12)
  return Buffer.concat([directory, end])
}
