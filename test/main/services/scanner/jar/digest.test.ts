import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, describe, it } from 'node:test'
import { digest } from '#app/main/services/scanner/jar/digest.js'
import { analyze } from '#app/main/services/scanner/verdict/analyze.js'
import { ZipArchive } from '#app/main/util/zip.js'
import { remove } from '../../../../remove.js'
import { workTime } from '../../../../work-time.js'
import { jar, pack } from '../../../../world/jar.js'
import { compile, jarOf } from '../java-tools.js'

const HIDDEN = `package app; public class Hidden {
  public static void main(String[] a) throws Exception { if (a.length > 5) Runtime.getRuntime().exec("never"); System.out.print("ran"); } }`
const END = Buffer.from('PK\x05\x06', 'latin1')
const CENTRAL = Buffer.from('PK\x01\x02', 'latin1')

describe('what the scanner reads from a jar', () => {
  const folder = mkdtempSync(join(tmpdir(), 'pelto-digest-'))
  after(() => remove(folder))
  const classes = compile(folder, {
    'app/Hidden.java': HIDDEN,
    'app/Other.java': 'package app; class Other {}',
  })
  const plain = jarOf(classes, { 'readme.txt': 'Hello' })
  const harmless = { 'app/Other.class': readFileSync(join(classes, 'app/Other.class')) }
  let count = 0

  function saved(bytes: Buffer): string {
    count += 1
    const path = join(folder, `${count}.jar`)
    writeFileSync(path, bytes)
    return path
  }

  /** Whether the hidden call in the jar was found. */
  async function seesCall(path: string): Promise<boolean> {
    const { classes } = await digest(path)
    return classes.some(({ methods }) =>
      methods.some(({ calls }) =>
        calls.some(({ owner, name }) => owner === 'java/lang/Runtime' && name === 'exec'),
      ),
    )
  }

  it('includes every class that Java would run, or the scan fails', async () => {
    const changed = (change: (copy: Buffer, end: number) => void): Buffer => {
      const copy = Buffer.from(plain)
      change(copy, copy.lastIndexOf(END))
      return copy
    }
    const renamed = (from: string, to: string): Buffer =>
      Buffer.from(plain.toString('latin1').replaceAll(from, to), 'latin1')
    const cases: [string, Buffer][] = [
      ['as it is', plain],
      ['behind other bytes', Buffer.concat([Buffer.from('GIF89a junk'), plain])],
      ['with a count of one', changed((copy, end) => copy.writeUInt32LE(0x00010001, end + 8))],
      ['with a count of none', changed((copy, end) => copy.writeUInt32LE(0, end + 8))],
      [
        'with the attributes of a folder',
        changed(copy => {
          for (let at = copy.indexOf(CENTRAL); at >= 0; at = copy.indexOf(CENTRAL, at + 1)) {
            copy.writeUInt32LE(0x41ed0010, at + 38)
          }
        }),
      ],
      ['with bytes behind the end', Buffer.concat([plain, Buffer.alloc(30)])],
      ['under the name of a folder', renamed('app/Hidden.class', 'app/Hiddn.class/')],
      ['with a lying size', changed(copy => copy.writeUInt32LE(7, copy.indexOf(CENTRAL) + 24))],
    ]
    for (const [name, bytes] of cases) {
      const path = saved(bytes)
      const main = name.includes('name of a folder') ? 'app.Hiddn' : 'app.Hidden'
      const { stdout, stderr } = spawnSync('java', ['-cp', path, main], { encoding: 'utf8' })
      // Java finds the renamed class, and then notices that its name is wrong.
      if (!stdout.includes('ran') && !stderr.includes('wrong name')) continue
      assert.ok(await seesCall(path).catch(() => true), name)
    }
    for (const [name, bytes] of cases.slice(0, 5)) assert.ok(await seesCall(saved(bytes)), name)
    assert.ok(await seesCall(saved(renamed('app/Hidden.class', 'app/Hiddn.class/'))))
  })

  it('counts all jars inside it, although it describes only a few', async () => {
    const inner = Object.fromEntries(Array.from({ length: 40 }, (_, index) => [`${index}.jar`, plain]))
    const { counts, nested } = await digest(saved(jar(inner)))
    assert.equal(counts.nestedJars, 40)
    assert.ok(nested.length < 40)
  })

  it('includes jars inside it, whatever they are called', async () => {
    const picture = Buffer.concat([Buffer.from('\x89PNG\r\n\x1a\n picture', 'latin1'), plain])
    const twice = jar({ ...harmless, 'META-INF/jars/in.jar': plain })
    for (const [name, content] of [
      ['META-INF/jars/lib.jar', plain],
      ['META-INF/jars/lib.jar', twice],
      ['assets/icon.png', picture],
      ['data.bin', plain],
    ] as const) {
      const path = saved(jar({ ...harmless, [name]: content }))
      assert.ok(await seesCall(path), name)
      const { disguised, nested } = await digest(path)
      assert.equal(nested[0]?.name, name)
      assert.deepEqual(
        disguised.map(({ name, dangerous }) => [name, dangerous]),
        name.endsWith('.png') ? [[name, true]] : [],
      )
    }
  })

  it('includes what could not be read', async () => {
    const cut = readFileSync(join(classes, 'app/Hidden.class')).subarray(0, 300)
    const broken = jar({ ...harmless, 'D.class': cut })
    const read = await digest(saved(broken))
    assert.equal(read.meta.unresolvedClasses, 1)
    assert.deepEqual(read.meta.unresolvedSample, ['D.class'])
    assert.equal(analyze(read).verdict.kind, 'inconclusive')

    // The packed text in this archive is damaged.
    const damaged = jar({ ...harmless, 'long.txt': pack(Buffer.from('secret '.repeat(99))) })
    const header = damaged.indexOf('long.txt')
    damaged.fill(0xff, header + 8, header + 20)
    assert.equal(analyze(await digest(saved(damaged))).verdict.kind, 'inconclusive')

    // Larger than any text in a real mod.
    const endless = jar({ ...harmless, 'endless.txt': pack(Buffer.alloc(17e6, 'x ')) })
    assert.equal(analyze(await digest(saved(endless))).verdict.kind, 'inconclusive')
  })

  it('is the same for a jar so large that two threads unpack it', async () => {
    const code = readFileSync(join(classes, 'app/Hidden.class')).toString('latin1')
    const numbered = Array.from({ length: 4000 }, (_, index) => {
      const own = Buffer.from(code.replace('never', String(10_000 + index)), 'latin1')
      return [`app/C${index}.class`, pack(own)] as const
    })
    const large = jar({ 'sound.ogg': Buffer.alloc(9e6, 'OggS'), ...Object.fromEntries(numbered) })
    const damaged = large.indexOf('app/C3000.class') + 'app/C3000.class'.length
    large.fill(0xff, damaged, damaged + 20)
    const { classes: read, meta } = await digest(saved(large))
    assert.deepEqual(meta.unresolvedSample, ['app/C3000.class'])
    assert.equal(read.length, 3999)
    const archive = ZipArchive.inside(large)
    for (const { entryName, data } of read) assert.ok(data?.equals(archive.read(entryName)), entryName)
  })

  it('includes complete manifest values, and libraries with their versions', async () => {
    const long = `lib/${'a'.repeat(90)}.jar`
    const manifest = `Manifest-Version: 1.0\r\nClass-Path: ${long.slice(0, 58)}\r\n ${long.slice(58)}\r\n\r\nName: x\r\nMain-Class: y\r\n`
    const mod = jar({
      ...harmless,
      'META-INF/MANIFEST.MF': manifest,
      'META-INF/maven/org.apache.logging.log4j/log4j-core/pom.properties':
        'groupId=org.apache.logging.log4j\nartifactId=log4j-core\nversion=2.16.5\n',
      'org/apache/logging/log4j/core/note.txt': `${'x'.repeat(4100)}https://end.example`,
    })
    const read = await digest(saved(mod))
    assert.deepEqual(read.manifest, { 'manifest-version': '1.0', 'class-path': long })
    const [core, api] = read.libraries
    assert.deepEqual([core?.version, core?.risky, api?.version, api?.risky], ['2.16.5', true, null, false])
    // The end of a very long text is searched, too.
    assert.ok(read.literals.some(text => text.endsWith('https://end.example')))
  })

  it('ends for every damaged archive', async () => {
    let seed = 3
    const random = (below: number) => {
      seed = (Math.imul(seed, 1_103_515_245) + 12_345) >>> 0
      return Math.floor((seed / 2 ** 32) * below)
    }
    const path = join(folder, 'mutated.jar')
    const started = workTime()
    for (let i = 0; i < 400; i += 1) {
      const bytes = Buffer.from(plain)
      const from = random(2) ? bytes.indexOf(CENTRAL) : 0
      for (let changes = 1 + random(5); changes > 0; changes -= 1) {
        bytes[from + random(bytes.length - from)] = random(256)
      }
      writeFileSync(path, bytes)
      const read = await digest(path).catch(() => undefined)
      if (read) analyze(read)
    }
    assert.ok(workTime() - started < 60_000)
  })
})
