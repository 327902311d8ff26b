/**
 * Reads everything in a jar that the rules may look at, including the jars inside it. Nothing is judged or
 * run here, and each entry is read only once. Whatever can't be read is counted, since it could contain
 * anything.
 */

import { createHash } from 'node:crypto'
import { closeSync, openSync, readFileSync, readSync, statSync } from 'node:fs'
import { basename } from 'node:path'
import type {
  DigestCounts,
  DisguisedEntry,
  EntryHash,
  GithubPackage,
  LibraryRecord,
  NestedArchive,
} from '../../../../shared/records/scan.js'
import { hashBuffer } from '../../../util/hash.js'
import { ZipArchive, type ZipEntry } from '../../../util/zip.js'
import { readClass } from '../bytecode/class-file.js'
import type { ClassRecord } from '../bytecode/class-record.js'
import {
  decoded,
  longestEncodedRun,
  MAX_TEXT_LENGTH,
  piecesOf,
  printableStrings,
} from '../texts/plain-text.js'
import { StringPool } from '../texts/string-pool.js'
import { archiveIn, FILE_TYPES, type FileKind, isProgram, magicOf, TEXT_ENTRY } from './file-kinds.js'
import { inventory } from './github-packages.js'
import { findLibraries, type MavenCoordinate, mavenCoordinate } from './libraries.js'
import { codedIn, unlocked, unpacked } from './packed.js'
import { UnpackAhead } from './unpack-ahead.js'

/**
 * How far the reading got. `incomplete` gives the reasons in words, or null if nothing was missed,
 * and `coverage` goes from 0 to 1.
 */
export interface DigestMeta {
  incompatibleWithJvm: null
  unreadable: null
  incomplete: string | null
  unresolvedClasses: number
  unresolvedSample: string[]
  coverage: number
  analysedClasses: number
  classEntries: number
  budgetHit: boolean
}

/** Everything the rules may look at in one jar. */
export interface JarDigest {
  file: string
  name: string
  size: number
  sha256: string
  sha1: string
  /**
   * Includes the entries of inner archives, with the path of their archive in front.
   */
  entries: { name: string; size: number; method: number; directory: boolean }[]
  strings: string[]
  literals: string[]
  /** Texts that the code only puts together at run time. */
  built: string[]
  utf8: string[]
  /** The texts of all constants in the classes. */
  texts?: StringPool
  /** Header names in lower case. */
  manifest: Record<string, string> | null
  /**
   * Names of signature files directly in META-INF of the outer jar. Whether the signatures are
   * valid isn't checked.
   */
  signed: string[]
  classes: (ClassRecord & { entryName: string })[]
  nested: NestedArchive[]
  disguised: DisguisedEntry[]
  hashes: Record<string, EntryHash>
  libraries: LibraryRecord[]
  mavenPrefixes: string[]
  packages: { github: GithubPackage[] }
  counts: DigestCounts
  /** Share of classes with names of at most three characters, 0 to 1. */
  obfuscation: { mangledRatio: number }
  meta: DigestMeta
}

export interface DigestProgress {
  phase: 'reading'
  /** Entries of the outer archive. */
  done: number
  total: number
}

/**
 * What an archive and its `UnpackAhead` have in common, so that `readArchive` can work with
 * either.
 */
type Entries = Pick<ZipArchive, 'entryList' | 'read'>

const MIB = 1024 * 1024

/** Ordinary mods are far below these limits. A jar above one of them is reported as not fully read. */
export const LIMITS = {
  /** Text entries. */
  MAX_ENTRIES_READ: 100_000,
  MAX_CLASSES_ANALYSED: 40_000,
  /** Texts and classes together. */
  MAX_TOTAL_BYTES: 256 * MIB,
  /** For each list of texts. */
  MAX_STRINGS: 2_000_000,
  /** How many of them the report describes. All are read. */
  MAX_NESTED_JARS: 8,
  MAX_INTERESTING_HASHES: 24,
} as const

/**
 * Larger files are read from the disk piece by piece instead, and without unpacking ahead.
 */
const MAX_FILE_IN_MEMORY = 128 * MIB
const MAX_TEXT_BYTES = 16 * MIB
const MAX_ENTRY_BYTES = 64 * MIB
/** Everything that is unpacked, including inner archives. */
const MAX_UNPACKED_BYTES = 1024 * MIB
/**
 * Counts the entries of the outer and all inner archives together, including folders.
 */
const MAX_ALL_ENTRIES = 400_000
const MAX_DEPTH = 5
const MAX_HASHED_BYTES = MIB
const PROGRESS_MS = 50

const UNRESOLVED_SAMPLE = 5

const CLASS_NAME = /\.class$/i
const EXECUTABLE_NAME = /\.(jar|exe|msi|dll|so|dylib|bat|cmd|ps1|vbs|sh|scr|class)$/i
/** Names that disguise an archive. */
const PROGRAM_NAME = /\.(class|dll|so|dylib|exe|msi|scr|bat|cmd|ps1|vbs|sh|jnilib)$/i
const MEDIA_NAME = /\.(png|jpg|jpeg|gif|webp|bmp|ico|ogg|wav|mp3|ttf|otf)$/i

/** Only fails if the file itself can't be opened as an archive. */
export async function digest(
  path: string,
  { onProgress }: { onProgress?: (progress: DigestProgress) => void } = {},
): Promise<JarDigest> {
  // Reading the whole file at once is faster, and it can't change before the report's hashes are calculated.
  const isLarge = statSync(path).size > MAX_FILE_IN_MEMORY
  const data = isLarge ? undefined : readFileSync(path)
  const archive = data ? ZipArchive.inside(data) : ZipArchive.open(path)
  // Needs the whole file in memory, so for a large one this is undefined and the archive itself is
  // read.
  const ahead = data && UnpackAhead.start(archive, data)
  try {
    // All lists, counters and limits belong to this object, so every jar needs a new one, and
    // `result` is only complete after `readArchive` has returned.
    const reading = new Reading(onProgress)
    reading.readArchive(ahead ?? archive)
    return {
      file: path,
      name: basename(path),
      ...(data ? hashesIn([data]) : hashesIn(chunksOf(path))),
      ...reading.result(archive),
    }
  } finally {
    ahead?.stop()
    archive.close()
  }
}

class Reading {
  readonly #onProgress: ((progress: DigestProgress) => void) | undefined
  readonly #entries: JarDigest['entries'] = []
  readonly #strings = new Set<string>()
  readonly #literals = new Set<string>()
  readonly #built = new Set<string>()
  /** Constant texts of classes, as they are. Many classes have the same ones. */
  readonly #seen = new Set<string>()
  readonly #texts = new StringPool()
  /** Classes are read whole. */
  readonly #options = {
    maxStrings: 65_535,
    maxMethods: 65_535,
    maxCodeBytes: MAX_ENTRY_BYTES,
    texts: this.#texts,
  }
  readonly #classes: JarDigest['classes'] = []
  /** Only the first ones are described. */
  readonly #nested: NestedArchive[] = []
  /**
   * Counts every inner archive, while `#nested` stops at the first few.
   */
  #nestedJars = 0
  readonly #disguised: DisguisedEntry[] = []
  readonly #hashes = new Map<string, EntryHash>()
  readonly #maven: MavenCoordinate[] = []
  readonly #unresolved: string[] = []
  #manifest: Record<string, string> | null = null
  #classEntries = 0
  #classesSkipped = 0
  #textEntries = 0
  #bytesRead = 0
  #unpacked = 0
  #inspected = 0
  /** Files that are named like pictures, sounds or fonts, but have unknown content. */
  readonly #unknown: string[] = []
  /** Entries other than classes that could not be read. */
  #unread = 0
  #longestRun = 0
  #lastProgress = 0

  constructor(onProgress?: (progress: DigestProgress) => void) {
    this.#onProgress = onProgress
  }

  /** `prefix` is the path of an inner archive, written as Java does: `inner.jar!/`. */
  readArchive(archive: Entries, prefix = '', depth = 0): void {
    const total = archive.entryList.length
    for (const [place, entry] of archive.entryList.entries()) {
      if (this.#entries.length >= MAX_ALL_ENTRIES) {
        // The entries that are left, including the current one, count as unread, so that the
        // report says the jar wasn't read completely.
        this.#unread += total - place
        break
      }
      const name = prefix + entry.name
      this.#entries.push({
        name,
        size: entry.uncompressedSize,
        method: entry.method,
        directory: entry.isDirectory,
      })
      // Turns a path into words: "com/example/my_mod.class" becomes "com example my mod class".
      // The prefix is left out, since the inner archive's own name was added when its entry was
      // listed.
      this.#addText(this.#strings, entry.name.replace(/[/\\._-]+/g, ' '))
      if (!entry.isDirectory) this.#readEntry(archive, entry, name, depth)
      // Inner archives report nothing, because `total` is that of the outer one and the progress
      // would jump.
      if (depth === 0) this.#tell(place + 1, total)
    }
  }

  #tell(done: number, total: number): void {
    const now = performance.now()
    // The last entry is always reported, however soon it follows, so the progress reaches its
    // total.
    if (done < total && now - this.#lastProgress < PROGRESS_MS) return
    this.#lastProgress = now
    this.#onProgress?.({ phase: 'reading', done, total })
  }

  #readEntry(archive: Entries, entry: ZipEntry, name: string, depth: number): void {
    const isClass = CLASS_NAME.test(name)
    if (isClass) this.#classEntries += 1
    // Counts the larger of the two sizes: an entry with 300 packed and 1,000 unpacked bytes uses
    // up 1,000.
    const size = Math.max(entry.uncompressedSize, entry.compressedSize)
    // Only classes stop here. Other entries are still opened, as texts have a limit of their own
    // and programs must still be recognised.
    if (isClass && this.#isSpent()) {
      this.#classesSkipped += 1
      return
    }
    if (this.#unpacked + size > MAX_UNPACKED_BYTES) {
      if (isClass) this.#classesSkipped += 1
      else this.#unread += 1
      return
    }
    // Added before the entry is read, so entries that then fail to unpack use up the limit as
    // well.
    this.#unpacked += size
    let data: Buffer
    try {
      data = archive.read(entry, MAX_ENTRY_BYTES)
    } catch {
      if (isClass) this.#unresolved.push(name)
      else this.#unread += 1
      return
    }
    // A class can't be empty, so it counts as unresolved. Other empty files contain nothing that
    // could be missed.
    if (data.length === 0) {
      if (isClass) this.#unresolved.push(name)
      return
    }
    this.#inspected += 1
    const kind = magicOf(data)
    this.#hash(name, data)
    // Java only finds classes by their names, but a mod's own code can load one from any file.
    if (isClass || kind?.id === 'classfile') this.#readClass(name, data, isClass, depth)
    else if (TEXT_ENTRY.test(name)) this.#readText(name, data, depth)
    // Every entry is tried, whatever its name, because code can open an archive under any name. An
    // entry may be read as a class or text above and as an archive here.
    const inner = archiveIn(data)
    if (inner) this.#readInner(inner, name, depth)
    const packed = unpacked(data, MAX_ENTRY_BYTES)
    if (packed) this.#readHidden(packed, name, depth)
    // Unlocking is only tried if a picture, sound or font has content that no known type explains.
    // If that fails too, the file is listed as unknown, which makes the report incomplete.
    const program = kind || !MEDIA_NAME.test(name) ? undefined : unlocked(data)
    if (program) this.#readHidden(program, name, depth)
    if (!kind && !program && MEDIA_NAME.test(name)) this.#unknown.push(name)
    // A locked program matters most, then an archive with entries, even if the data begins like a
    // picture. Only otherwise does the recognised type count.
    this.#unmask(name, data, program ? LOCKED : inner && inner.entryList.length > 0 ? ARCHIVE : kind, inner)
  }

  /** Reads code that was packed, locked or written as text. */
  #readHidden(data: Buffer, name: string, depth: number): void {
    // This data doesn't come from an entry, so `#readEntry` hasn't counted it yet.
    this.#unpacked += data.length
    // Packed data can contain packed data again. Each layer adds 1 to the depth, so starting at 0,
    // the layers with depth 0 to 5 are opened and the next one only counts as unread.
    const isTooMuch = depth > MAX_DEPTH || this.#unpacked > MAX_UNPACKED_BYTES || this.#isSpent()
    const inner = isTooMuch ? undefined : archiveIn(data)
    const packed = isTooMuch || inner ? undefined : unpacked(data, MAX_ENTRY_BYTES)
    if (inner) this.#readInner(inner, name, depth)
    else if (packed) this.#readHidden(packed, name, depth + 1)
    else if (magicOf(data)?.id === 'classfile' && !isTooMuch) this.#readClass(`${name}!/`, data, false, depth)
    else this.#unread += 1
  }

  /** Whether a limit is reached, so that no more classes are read. */
  #isSpent(): boolean {
    // `#built` isn't part of this check, but `#addText` stops it at the same number of texts.
    return (
      this.#classes.length >= LIMITS.MAX_CLASSES_ANALYSED ||
      this.#bytesRead >= LIMITS.MAX_TOTAL_BYTES ||
      Math.max(this.#strings.size, this.#literals.size, this.#texts.all.length) >= LIMITS.MAX_STRINGS
    )
  }

  #hash(name: string, data: Buffer): void {
    // Only the first few programs are hashed, and only those of up to 1 MiB.
    if (this.#hashes.size >= LIMITS.MAX_INTERESTING_HASHES || data.length > MAX_HASHED_BYTES) return
    if (!EXECUTABLE_NAME.test(name)) return
    this.#hashes.set(name, { sha256: hashBuffer(data, 'sha256'), size: data.length })
  }

  #readClass(name: string, data: Buffer, isEntry: boolean, depth: number): void {
    // Entries named like classes were already counted in `#readEntry`. Counting the others here
    // keeps the number of analysed classes from exceeding the total.
    if (!isEntry) this.#classEntries += 1
    this.#bytesRead += data.length
    const record = readClass(data, this.#options)
    // A class that was only partly read is kept and also listed as unresolved, so the two numbers
    // may overlap.
    if (!record.ok || record.truncated || record.callsTruncated) this.#unresolved.push(name)
    if (record.ok) {
      this.#keepClass(record, name, data, depth)
    } else {
      // Even if the class can't be parsed, its readable texts are still there for the rules to
      // search.
      for (const text of printableStrings(data)) this.#addText(this.#strings, text)
    }
  }

  #keepClass(record: ClassRecord, entryName: string, data: Buffer, depth: number): void {
    for (const text of record.literals) {
      if (this.#seen.has(text)) continue
      // Remembered before the text is searched for code. A class hidden in it that contains the
      // same text is then not unpacked again.
      this.#seen.add(text)
      this.#addText(this.#literals, text)
      for (const code of codedIn(text)) this.#readHidden(code, entryName, depth + 1)
      const plain = decoded(text)
      if (plain) this.#addText(this.#built, plain)
    }
    for (const text of record.built) this.#addText(this.#built, text)
    // The texts are in `#built` now, and the record stays in the digest, so it needn't hold them a
    // second time.
    record.built = []
    // Adds to the record itself instead of copying it. The bytes of the class stay in memory as
    // long as the record does.
    this.#classes.push(Object.assign(record, { entryName, data }))
  }

  #readText(name: string, data: Buffer, depth: number): void {
    const isSpent = this.#textEntries >= LIMITS.MAX_ENTRIES_READ || this.#bytesRead >= LIMITS.MAX_TOTAL_BYTES
    if (isSpent || data.length > MAX_TEXT_BYTES) {
      this.#unread += 1
      return
    }
    this.#textEntries += 1
    this.#bytesRead += data.length
    const text = data.toString('utf8')
    // Mods have thousands of short texts. Searching their lines separately would find nothing more.
    if (text.length <= MAX_TEXT_LENGTH) this.#addText(this.#strings, text)
    else for (const line of text.split(/[\r\n]+/)) this.#addText(this.#literals, line)
    // Searches the whole text, because splitting it into lines could cut coded data apart.
    for (const code of codedIn(text)) this.#readHidden(code, name, depth + 1)
    // Entries of inner archives have a prefix, so only the manifest of the outer jar matches. If
    // there are several, the first one counts.
    if (/^meta-inf\/manifest\.mf$/i.test(name)) this.#manifest ??= parseManifest(text)
    const coordinate = mavenCoordinate(name, text)
    if (coordinate) this.#maven.push(coordinate)
  }

  #readInner(archive: ZipArchive, name: string, depth: number): void {
    this.#nestedJars += 1
    // Described even if the archive is too deep to be read below, so that it still appears in the
    // report.
    if (this.#nested.length < LIMITS.MAX_NESTED_JARS) this.#nested.push(describe(name, archive.names()))
    if (depth < MAX_DEPTH) this.readArchive(archive, `${name}!/`, depth + 1)
    else this.#unread += 1
  }

  /** Lists an entry whose content doesn't match its name. */
  #unmask(name: string, data: Buffer, kind: FileKind | null, inner?: ZipArchive): void {
    if (!kind || kind.id === 'text') return
    // The type that the name claims, or undefined if the name belongs to none of the known types.
    const type = FILE_TYPES.find(({ re }) => re.test(name))
    // A picture may contain data of its own, packed as an archive.
    const isHarmless = inner && !inner.names().some(entry => EXECUTABLE_NAME.test(entry.replace(/\/$/, '')))
    const dangerous = kind === LOCKED || (isProgram(kind) && !isHarmless)
    // If the name claims a type, the content must be of another one and either be dangerous or
    // pose as media. An archive called "icon.png" is listed even if it is harmless. Without a
    // claimed type, only an archive with the name of a program is.
    const isHidden = type
      ? !type.ids.includes(kind.id) && (dangerous || MEDIA_NAME.test(name))
      : kind.id === ARCHIVE.id && PROGRAM_NAME.test(name)
    if (!isHidden) return
    this.#disguised.push({
      name,
      actual: kind.label,
      claimed: type?.label ?? name.slice(name.lastIndexOf('.') + 1),
      dangerous,
      sha256: hashBuffer(data, 'sha256'),
    })
  }

  #addText(list: Set<string>, value: string): void {
    // Checked once for each value, so its pieces may take the list slightly above the limit. Texts
    // dropped here don't count for the longest run either.
    if (list.size >= LIMITS.MAX_STRINGS) return
    for (const text of piecesOf(value)) {
      this.#longestRun = Math.max(this.#longestRun, longestEncodedRun(text))
      list.add(text)
    }
  }

  result(archive: ZipArchive): Omit<JarDigest, 'file' | 'name' | 'size' | 'sha256' | 'sha1'> {
    const utf8 = this.#texts.all.flatMap(piecesOf)
    const names = archive.names()
    const analysed = this.#classes.length
    // 950 of 1,000 classes give 0.95. A jar without classes is fully covered, which also avoids
    // dividing by zero.
    const coverage = this.#classEntries === 0 ? 1 : analysed / this.#classEntries
    const { ratio, classes } = mangledNameRatio(names)
    // The names inside the records are added because a class in an inner archive or in hidden data
    // doesn't appear among the outer names.
    const packages = inventory([...names, ...this.#classes.map(({ name }) => `${name ?? ''}.class`)])
    return {
      entries: this.#entries,
      strings: [...this.#strings],
      literals: [...this.#literals],
      built: [...this.#built],
      utf8,
      texts: this.#texts,
      manifest: this.#manifest,
      signed: names.filter(name => /^meta-inf\/[^/]+\.(?:rsa|dsa|ec|sf)$/i.test(name)),
      classes: this.#classes,
      nested: this.#nested,
      disguised: this.#disguised,
      hashes: Object.fromEntries(this.#hashes),
      libraries: findLibraries(
        this.#entries.map(({ name }) => name),
        this.#maven,
      ),
      mavenPrefixes: this.#maven.map(({ group }) => `${group.replaceAll('.', '/')}/`),
      packages: { github: packages },
      counts: {
        ...countEntries(archive.entryList),
        classes,
        classesAnalysed: analysed,
        classEntries: this.#classEntries,
        classesSkipped: this.#classesSkipped,
        textEntries: this.#textEntries,
        largestEncodedBlob: this.#longestRun,
        strings: this.#strings.size,
        literals: this.#literals.size,
        poolEntries: utf8.length,
        nestedJars: this.#nestedJars,
        disguised: this.#disguised.length,
        entriesInspected: this.#inspected,
        bytesRead: this.#bytesRead,
      },
      obfuscation: { mangledRatio: ratio },
      meta: {
        incompatibleWithJvm: null,
        unreadable: null,
        incomplete: this.#incomplete(),
        unresolvedClasses: this.#unresolved.length,
        unresolvedSample: this.#unresolved.slice(0, UNRESOLVED_SAMPLE),
        coverage,
        analysedClasses: analysed,
        classEntries: this.#classEntries,
        budgetHit: this.#classesSkipped > 0 || this.#isSpent(),
      },
    }
  }

  #incomplete(): string | null {
    const reasons: string[] = []
    // Gives, for example, "only 40000 of its 41000 classes were read". Several reasons are joined
    // with semicolons.
    if (this.#classesSkipped > 0) {
      reasons.push(`only ${this.#classes.length} of its ${this.#classEntries} classes were read`)
    }
    if (this.#unread > 0) {
      reasons.push(`${this.#unread} of its files could not be read`)
    }
    if (this.#unknown.length > 0) {
      // Names only the first such file, without its folders, to keep the sentence short.
      const [first = ''] = this.#unknown
      reasons.push(`the content of ${first.slice(first.lastIndexOf('/') + 1)} is unknown`)
    }
    return reasons.length > 0 ? reasons.join('; ') : null
  }
}

const ARCHIVE: FileKind = { id: 'zip', label: 'ZIP or jar archive' }
/**
 * `#unmask` compares with this very object, so a copy with the same id wouldn't be recognised as
 * dangerous.
 */
const LOCKED: FileKind = { id: 'locked', label: 'locked program' }

function describe(name: string, names: readonly string[]): NestedArchive {
  // The names have no prefix of the outer jar, so patterns anchored at the start find files at the
  // root of the inner archive.
  const matching = (pattern: RegExp): string[] => names.filter(inner => pattern.test(inner))
  return {
    name,
    entries: names.length,
    classes: matching(CLASS_NAME).length,
    executables: matching(/\.(exe|msi|scr|dll|so|dylib|bat|cmd|ps1|vbs|sh)$/i).slice(0, 6),
    payloads: matching(/^(?:[^/]+\.class|[^/]+\.(?:exe|dll|bat|ps1|vbs))$/i).slice(0, 6),
    nestedJars: matching(/\.jar$/i).length,
    sample: names.slice(0, 8),
  }
}

function countEntries(
  entries: readonly ZipEntry[],
): Pick<
  DigestCounts,
  | 'entries'
  | 'directoryEntries'
  | 'stored'
  | 'largestEntry'
  | 'duplicateEntries'
  | 'duplicateClasses'
  | 'topLevelPackages'
> {
  const names = new Set<string>()
  const folders = new Set<string>()
  const roots = new Set<string>()
  const classes = new Set<string>()
  let classFiles = 0
  let stored = 0
  let largestEntry = 0
  for (const { name, isDirectory, method, uncompressedSize } of entries) {
    names.add(name)
    const slash = name.lastIndexOf('/')
    // "com/example/Mod.class" gives "com". Files at the root belong to no package and add nothing.
    if (slash >= 0) roots.add(name.slice(0, name.indexOf('/')))
    if (isDirectory) continue
    // Folders are taken from the paths of files, since many jars have no entries for them. A
    // folder that only contains other folders isn't counted.
    if (slash >= 0) folders.add(name.slice(0, slash))
    // In a ZIP file, method 0 means that the entry isn't compressed.
    if (method === 0) stored += 1
    largestEntry = Math.max(largestEntry, uncompressedSize)
    if (!CLASS_NAME.test(name)) continue
    classFiles += 1
    // Compares only the last part of the name and ignores case, so "a/Foo.class" and "b/foo.class"
    // make one duplicate.
    classes.add(name.slice(slash + 1).toLowerCase())
  }
  return {
    entries: entries.length,
    directoryEntries: folders.size,
    stored,
    largestEntry,
    duplicateEntries: entries.length - names.size,
    duplicateClasses: classFiles - classes.size,
    topLevelPackages: roots.size,
  }
}

/** Share of the classes with meaningless names. */
function mangledNameRatio(names: readonly string[]): { ratio: number; classes: number } {
  const classes = names.filter(name => CLASS_NAME.test(name))
  // "a/b/abc.class" and "A$1.class" match, but "Main.class" doesn't. Folder names play no part.
  const mangled = classes.filter(name => /(?:^|\/)[A-Za-z0-9$]{1,3}\.class$/i.test(name))
  return { ratio: classes.length === 0 ? 0 : mangled.length / classes.length, classes: classes.length }
}

/** The headers of the main section, with names in lower case. Long values continue on the next line. */
function parseManifest(text: string): Record<string, string> {
  const headers = new Map<string, string>()
  // The main section ends at the first empty line. Line endings have to be unified before the
  // split, or "\r\n\r\n" wouldn't be found.
  const [main = ''] = text
    .replace(/^\ufeff/, '')
    .replace(/\r\n?/g, '\n')
    .split('\n\n')
  // A line that starts with a space continues the one before, so "a.j" and " ar" become "a.jar".
  // This has to happen before the lines are split.
  for (const line of main.replaceAll('\n ', '').split('\n')) {
    const colon = line.indexOf(':')
    // Cuts at the first colon, so a value may contain more of them. Lines without a name are
    // ignored, and a repeated header keeps its last value.
    if (colon > 0) headers.set(line.slice(0, colon).trim().toLowerCase(), line.slice(colon + 1).trim())
  }
  return Object.fromEntries(headers)
}

/** Calculates both hashes in one pass, because the file can be large. */
function hashesIn(chunks: Iterable<Buffer>): Pick<JarDigest, 'size' | 'sha256' | 'sha1'> {
  const sha256 = createHash('sha256')
  const sha1 = createHash('sha1')
  let size = 0
  for (const chunk of chunks) {
    // Counts the bytes that were hashed, so the size in the report belongs to the same content as
    // the hashes.
    size += chunk.length
    sha256.update(chunk)
    sha1.update(chunk)
  }
  return { size, sha256: sha256.digest('hex'), sha1: sha1.digest('hex') }
}

function* chunksOf(path: string): Generator<Buffer> {
  // Every piece is a view of this one buffer and is overwritten by the next read, so it must be
  // used up before the next one is requested. `hashesIn` does that.
  const chunk = Buffer.allocUnsafe(MIB)
  const file = openSync(path, 'r')
  try {
    for (let length = readSync(file, chunk); length > 0; length = readSync(file, chunk)) {
      yield chunk.subarray(0, length)
    }
  } finally {
    // Also runs if reading fails or the caller stops early, so the file never stays open.
    closeSync(file)
  }
}
