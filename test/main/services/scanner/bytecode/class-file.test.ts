import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, describe, it } from 'node:test'
import { callsInCode, readClass } from '#app/main/services/scanner/bytecode/class-file.js'
import { StringPool } from '#app/main/services/scanner/texts/string-pool.js'
import { remove } from '../../../../remove.js'
import { workTime } from '../../../../work-time.js'
import { classFilesIn, compile } from '../java-tools.js'

/** Each `x++` takes three bytes, so the switches begin at each of the four distances from a multiple of four. */
const SWITCHES = [0, 1, 2, 3]
  .map(
    place => `
  static long pick${place}(int x) {
    ${'x++;'.repeat(place)}
    switch (x) { case 1: return Long.parseLong("1"); case 2: return Math.abs(2L); case 3: return 123456789012L; }
    ${'x++;'.repeat(place)}
    switch (x) { case 5: return Long.parseLong("5"); case 5000: return Math.max(3L, 4L); case 90000: return 8L; }
    return System.nanoTime();
  }`,
  )
  .join('')
const MANY_LOCALS = Array.from({ length: 300 }, (_, place) => `int v${place} = x + ${place};`).join(' ')
const SOURCE = `package odd;
import java.util.function.*;
public class Odd implements Runnable {
  static final long BIG = 1234567890123456789L; static final double REAL = 2.5e100; final float f = 1.25f;
  ${SWITCHES}
  static int wide(int x) { ${MANY_LOCALS} v299 += 1000; v280++; return Math.abs(v299) + Integer.parseInt("" + v280); }
  public void run() {
    Runnable task = () -> System.gc();
    Function<String, Integer> parse = Integer::valueOf;
    Supplier<Runtime> hidden = Runtime::getRuntime;
    task.run(); parse.apply("7"); hidden.get();
    synchronized (this) { new StringBuilder().append(BIG).append(REAL).append(new int[2][3]); }
    java.util.List<String> list = new java.util.ArrayList<>(); list.add("x");
  }
}`

describe('the reader of Java classes', () => {
  const folder = mkdtempSync(join(tmpdir(), 'pelto-classes-'))
  after(() => remove(folder))
  const classes = compile(folder, { 'odd/Odd.java': SOURCE })
  const file = join(classes, 'odd/Odd.class')

  it('finds the same calls as the Java tools do', () => {
    const record = readClass(readFileSync(file))
    assert.ok(record.ok)
    assert.equal(record.name, 'odd/Odd')
    assert.equal(record.javaVersion, 8)
    assert.deepEqual(record.interfaces, ['java/lang/Runnable'])
    assert.equal(record.sourceFile, 'Odd.java')
    assert.equal(record.truncated || record.callsTruncated, false)
    const found = record.methods.flatMap(({ calls }) =>
      calls.map(({ owner, name, descriptor }) => `${owner}.${name}:${descriptor}`),
    )
    assert.deepEqual(found, callsByJavap(file))
    assert.ok(found.length > 30)
    // Methods that are passed on as references are called elsewhere, and still found.
    const references = record.uncalled.map(({ owner, name }) => `${owner}.${name}`)
    assert.ok(references.includes('java/lang/Runtime.getRuntime'), references.join())
  })

  it('reads many classes with the same result as each one alone', () => {
    const texts = new StringPool()
    for (const path of classFilesIn(classes)) {
      const alone = readClass(readFileSync(path))
      const shared = readClass(readFileSync(path), { texts })
      assert.ok(alone.ok && shared.ok)
      assert.deepEqual(shared.methods, alone.methods)
      assert.deepEqual(shared.literals, alone.literals)
      for (const text of alone.utf8) assert.ok(texts.all.includes(text))
    }
    assert.equal(new Set(texts.all).size, texts.all.length, 'each text is kept once')
  })

  it('keeps what comes before a cut, and reports that the rest is missing', () => {
    const bytes = readFileSync(file)
    const whole = readClass(bytes)
    assert.ok(whole.ok)
    for (let length = 24; length < bytes.length; length += 7) {
      const record = readClass(bytes.subarray(0, length))
      assert.ok(record.ok && record.truncated, `cut at ${length}`)
      assert.ok(whole.utf8.join('\n').startsWith(record.utf8.join('\n')))
    }
    const many = readClass(bytes, { maxStrings: 10 })
    assert.ok(many.ok && many.truncated)
    const noCode = readClass(bytes, { maxCodeBytes: 100 })
    assert.ok(noCode.ok && noCode.callsTruncated)
  })

  it('refuses other files, and says why', () => {
    const bytes = readFileSync(file)
    const unknown = Buffer.from(bytes)
    unknown[10] = 2
    const cases: [Buffer, RegExp][] = [
      [Buffer.alloc(23), /short/],
      [Buffer.alloc(100), /begin/],
      [Buffer.concat([bytes.subarray(0, 8), Buffer.alloc(40)]), /no constants/],
      [unknown, / 2$/],
    ]
    for (const [data, reason] of cases) {
      const answer = readClass(data)
      assert.match(answer.ok ? 'read' : answer.reason, reason)
    }
  })

  it('finds no calls in data after the code, or in half an instruction', () => {
    const code = (...bytes: number[]) => Buffer.from([0, 1, 0, 1, 0, 0, 0, bytes.length, ...bytes, 184, 0, 9])
    assert.deepEqual(callsInCode(code(0, 184, 0, 5)), [{ index: 5, kind: 'static' }])
    assert.deepEqual(callsInCode(code(184, 0, 5, 182, 0)), [{ index: 5, kind: 'static' }])
    // A switch with more branches than the code could hold.
    assert.deepEqual(callsInCode(code(171, 0, 0, 0, 0, 0, 0, 0, 127, 0, 0, 0, 184, 0, 5)), [])
  })

  it('handles every damaged class quickly', () => {
    const originals = classFilesIn(classes).map(path => readFileSync(path))
    let seed = 7
    const random = (below: number) => {
      seed = (Math.imul(seed, 1_103_515_245) + 12_345) >>> 0
      return Math.floor((seed / 2 ** 32) * below)
    }
    let slowest = 0
    for (let i = 0; i < 5000; i += 1) {
      const bytes = Buffer.from(originals[i % originals.length] ?? [])
      for (let changes = 1 + random(6); changes > 0; changes -= 1) {
        bytes[random(2) ? random(bytes.length) : random(400)] = random(256)
      }
      const started = workTime()
      readClass(bytes.subarray(0, random(4) ? bytes.length : random(bytes.length)))
      slowest = Math.max(slowest, workTime() - started)
    }
    assert.ok(slowest < 1000, `${slowest} ms`)
  })
})

/** In the order of the methods in the file; calls through `invokedynamic` name no method. */
function callsByJavap(path: string): string[] {
  const listing = execFileSync('javap', ['-c', '-p', path], { encoding: 'utf8' })
  return [
    ...listing.matchAll(/invoke(?:virtual|special|static|interface).*\/\/ (?:Interface)?Method (\S+)/g),
  ].map(([, called = '']) => (called.includes('.') ? called : `odd/Odd.${called}`).replaceAll('"', ''))
}
