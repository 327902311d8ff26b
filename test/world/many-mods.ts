/** Creates mods as large and as full as the ones that players have. They are only meant to be read, not run. */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { classFilesIn, compile } from '../main/services/scanner/java-tools.js'
import { jar, type PackedFile, pack } from './jar.js'
import { skinPicture } from './sign-in/skin-picture.js'

const CLASSES = 200
const METHODS = 16
/** The compiled classes get other names of the same length. */
const PACKAGE = 'p000'
/** Classes of the smallest and the largest mod. Most mods are small. */
const [FEWEST, MOST] = [8, 1600]

export class ModMaker {
  /**
   * One batch of class files, compiled once in the constructor and still with `PACKAGE` inside.
   */
  readonly #compiled: { name: string; code: Buffer }[]
  /**
   * Shared by all mods of this maker, so each class is renamed and packed just once.
   */
  readonly #packed: [path: string, file: PackedFile][] = []

  /** Needs Java's compiler. `folder` takes its files. */
  constructor(folder: string) {
    mkdirSync(folder, { recursive: true })
    // One compilation takes all sources because the classes call each other. None has an inner
    // class or a lambda, so each source gives a single class file.
    const sources = Array.from({ length: CLASSES }, (_, index) => [`C${index}.java`, sourceOf(index)])
    this.#compiled = classFilesIn(compile(folder, Object.fromEntries(sources))).map(file => ({
      name: basename(file),
      code: readFileSync(file),
    }))
  }

  /** Fills a folder with mods. */
  fill(folder: string, count: number): void {
    mkdirSync(folder, { recursive: true })
    for (let index = 0; index < count; index += 1) {
      // Sizes grow by a constant factor, not a constant step, so small mods prevail. The 7 mixes
      // large and small ones: with a count of 10, the first three get 8, 326 and 67 classes. The
      // exponent stays below 1. Each step occurs once unless the count is a multiple of 7.
      const classes = Math.round(FEWEST * (MOST / FEWEST) ** (((index * 7) % count) / count))
      writeFileSync(join(folder, `mod-${index}.jar`), this.mod(`mod-${index}`, classes))
    }
  }

  mod(id: string, classes: number): Buffer {
    const description = {
      schemaVersion: 1,
      id,
      version: '1.4.2+mc26.2',
      name: `The ${id} of the far north`,
      description: 'Adds lanterns, warm coats and long evenings, and says so in a sentence or two. '.repeat(
        3,
      ),
      authors: ['Astrid', 'Ben the builder'],
      icon: `assets/${id}/icon.png`,
      depends: { minecraft: '>=26.1', fabricloader: '>=0.16', 'fabric-api': '*' },
    }
    // The icon's key is taken from the description, so the two paths can't differ.
    return jar({
      'fabric.mod.json': JSON.stringify(description, null, 2),
      [description.icon]: skinPicture(id),
      ...Object.fromEntries(this.#classes(classes)),
    })
  }

  #classes(count: number): [path: string, file: PackedFile][] {
    // Adds whole batches until there are enough. For 250 classes it holds at least 400, and
    // returns all of `p000` and 50 of `p001`. A batch that is cut may lack classes that the others
    // call.
    while (this.#packed.length < count) {
      const place = `p${Math.floor(this.#packed.length / CLASSES)
        .toString(36)
        .padStart(3, '0')}`
      for (const { name, code } of this.#compiled) {
        // Names in a class file have their length stored before them, so `place` must be as long
        // as `PACKAGE`. Latin-1 turns each byte into one character and back, which leaves all
        // other bytes as they were.
        const renamed = code.toString('latin1').replaceAll(PACKAGE, place)
        this.#packed.push([`${place}/${name}`, pack(Buffer.from(renamed, 'latin1'))])
      }
    }
    return this.#packed.slice(0, count)
  }
}

function sourceOf(index: number): string {
  const methods = Array.from({ length: METHODS }, (_, method) => {
    const other = (index * 31 + method * 17) % CLASSES
    // Gives each method other constants. For index 3 and method 2 it is 21379, and the call goes
    // to `turn7` of `C127`. Even the largest number, times 3, fits into Java's `int`.
    const number = index * 1009 + method * 9176
    return `
  public int turn${method}(int amount, String name, List<String> lamps) {
    int sum = amount * ${number} + count;
    for (String lamp : lamps) {
      if (lamp.startsWith("lantern.${number % 977}") || lamp.length() > ${number % 61}) sum += lamp.hashCode() ^ ${number};
      else names.put(lamp + "/" + name, Integer.valueOf(sum % ${(number % 89) + 2}));
    }
    if (sum > ${number * 3} && names.size() < 40) return new C${other}().turn${(method + 5) % METHODS}(sum >> 2, "evening-${other}", lamps);
    try {
      return names.containsKey(name) ? names.get(name) : Integer.parseInt(name.substring(${method}));
    } catch (RuntimeException error) {
      throw new IllegalStateException("No lamp ${method} burns at " + name, error);
    }
  }`
  })
  return `package ${PACKAGE};
import java.util.*;
public class C${index} {
  private final Map<String, Integer> names = new HashMap<>();
  private int count = ${index};
  ${methods.join('\n')}
}
`
}
