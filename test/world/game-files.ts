/**
 * The files of a few versions of the game: documents like the real ones, small jars, native libraries and
 * assets, each at its public address and with the right digest.
 */
// biome-ignore-all lint/suspicious/noTemplateCurlyInString: the game's own placeholders
import { createHash } from 'node:crypto'
import { jar } from './jar.js'

/**
 * Sizes are lower bounds, because the filler text is never cut short. The constructor sets the
 * defaults: version 1.20.4 alone, 12 assets of 64 bytes and 3 libraries.
 */
export interface GameOptions {
  /** Newest first. */
  versions?: readonly GameVersion[]
  /** Number and size in bytes of each version's assets. */
  assets?: number
  assetBytes?: number
  /** Number of ordinary libraries, besides those of the graphics library. */
  libraries?: number
  /**
   * Applies to the one content file inside a library jar, natives included, so the jar itself is
   * larger.
   */
  libraryBytes?: number
  /**
   * Size of the padding in `version.txt`, not of the whole jar; `clientFiles` comes on top of it.
   */
  clientBytes?: number
  /** More files for every client jar, such as compiled classes. */
  clientFiles?: Record<string, Buffer | string>
  /** If false, the versions have no native libraries. */
  natives?: boolean
}

/**
 * `SHAPES` is checked with `satisfies` rather than annotated, so its keys stay literal and this is
 * a union of the listed ids instead of `string`.
 */
export type GameVersion = keyof typeof SHAPES

export interface Download {
  url: string
  sha1: string
  size: number
}

/**
 * `natives` maps a system to a classifier, which may contain `${arch}`, and
 * `downloads.classifiers` has the jar for each resulting classifier. Without `artifact` the
 * library has nothing but natives.
 */
interface Library {
  name: string
  downloads: {
    artifact?: Download & { path: string }
    classifiers?: Record<string, Download & { path: string }>
  }
  rules?: object[]
  natives?: Record<string, string>
  extract?: { exclude: string[] }
}

interface Shape {
  type: string
  released: string
  java?: { component: string; majorVersion: number }
  assets: string
  /** How the version wants its assets stored, if not by digest. */
  assetFlags?: { virtual: true } | { map_to_resources: true }
  logging?: string
  /**
   * Not a pure description: calling it also adds the jars of the returned libraries to the store.
   */
  graphics: (store: GameFiles) => Library[]
  /** Game arguments in one line, or the subfolder for natives in the newer lists of arguments. */
  launch: { line: string } | { nativesFolder: string }
}

/**
 * The base addresses end with a slash, because paths are appended to them directly.
 */
const META = 'https://piston-meta.mojang.com/'
const DATA = 'https://piston-data.mojang.com/'
const LIBRARIES = 'https://libraries.minecraft.net/'
const RESOURCES = 'https://resources.download.minecraft.net/'

const ONLY_MAC = [{ action: 'allow', os: { name: 'osx' } }]
/**
 * The order matters: the general permission comes first, and the later rule takes macOS out again.
 * Together with `ONLY_MAC` this splits the systems into two groups without overlap.
 */
const NOT_MAC = [{ action: 'allow' }, { action: 'disallow', os: { name: 'osx' } }]

const JAVA_8 = { component: 'jre-legacy', majorVersion: 8 }
const LINE = '--username ${auth_player_name} --version ${version_name} --gameDir ${game_directory}'
/**
 * The backslashes keep the placeholders as literal text for the launcher to fill in; only `LINE`
 * is inserted here.
 */
const MODERN_LINE = `${LINE} --assetsDir \${assets_root} --assetIndex \${assets_index_name} --uuid \${auth_uuid} --accessToken \${auth_access_token} --userProperties \${user_properties} --userType \${user_type}`

/** Newest first, as in the game maker's list. */
const SHAPES = {
  '26.2': {
    type: 'release',
    released: '2026-06-16T11:00:00+00:00',
    java: { component: 'java-runtime-epsilon', majorVersion: 25 },
    assets: '32',
    logging: 'client-1.21.2.xml',
    graphics: store => store.ownNatives('3.4.1'),
    launch: { nativesFolder: '/java' },
  },
  '1.21.11': {
    type: 'release',
    released: '2025-12-09T12:00:00+00:00',
    java: { component: 'java-runtime-delta', majorVersion: 21 },
    assets: '29',
    logging: 'client-1.21.2.xml',
    graphics: store => store.ownNatives('3.3.3'),
    launch: { nativesFolder: '' },
  },
  '1.20.4': {
    type: 'release',
    released: '2023-12-07T12:00:00+00:00',
    java: { component: 'java-runtime-gamma', majorVersion: 17 },
    assets: '12',
    logging: 'client-1.12.xml',
    graphics: store => store.ownNatives('3.3.2'),
    launch: { nativesFolder: '' },
  },
  '1.16.5': {
    type: 'release',
    released: '2021-01-14T16:00:00+00:00',
    java: JAVA_8,
    assets: '1.16',
    logging: 'client-1.12.xml',
    graphics: store => store.listedPerSystem(),
    launch: { nativesFolder: '' },
  },
  '1.8.9': {
    type: 'release',
    released: '2015-12-03T09:00:00+00:00',
    java: JAVA_8,
    assets: '1.8',
    logging: 'client-1.7.xml',
    graphics: store => store.platformJars(),
    launch: { line: MODERN_LINE },
  },
  '1.6.4': {
    type: 'release',
    released: '2013-09-19T15:00:00+00:00',
    assets: 'legacy',
    assetFlags: { virtual: true },
    graphics: store => store.platformJars(),
    launch: { line: `${LINE} --assetsDir \${game_assets} --session \${auth_session}` },
  },
  'b1.7.3': {
    type: 'old_beta',
    released: '2011-07-07T22:00:00+00:00',
    java: JAVA_8,
    assets: 'pre-1.6',
    assetFlags: { map_to_resources: true },
    graphics: store => store.platformJars(),
    launch: { line: '${auth_player_name} ${auth_session} --gameDir ${game_directory}' },
  },
} satisfies Record<string, Shape>

/**
 * The filter removes nothing and only narrows the type from `string`. The order is that of
 * `SHAPES`, which holds as long as no key is a plain integer: JavaScript would move a key such as
 * '27' to the front.
 */
export const GAME_VERSIONS = Object.keys(SHAPES).filter(isGameVersion)

/**
 * An in-memory store in which a version's document, its jars and its asset index refer to each
 * other by address and digest. Publishing builds the files first and then the document that names
 * them, since each address or digest is computed from finished bytes. Instances can be created
 * only once this module has been evaluated, because the methods use constants declared below the
 * class.
 */
export class GameFiles {
  readonly versions: readonly GameVersion[]
  readonly #options: Required<Omit<GameOptions, 'versions'>>
  /** By address. */
  readonly #files = new Map<string, Buffer>()
  /** Numbers of the assets by address. Their bytes are created on request. */
  readonly #assets = new Map<string, number>()
  /**
   * The latest document of each version, while `#entries` has the matching item for the manifest.
   * `publish` replaces both together, so that the manifest and `documentOf` agree on the digest.
   */
  readonly #documents = new Map<GameVersion, Download>()
  readonly #entries = new Map<GameVersion, object>()

  constructor({ versions = ['1.20.4'], ...options }: GameOptions = {}) {
    // Brings the requested versions into the order of `GAME_VERSIONS` and drops duplicates,
    // whatever order the caller used. The manifest relies on this for its latest versions.
    this.versions = GAME_VERSIONS.filter(version => versions.includes(version))
    this.#options = {
      assets: 12,
      assetBytes: 64,
      libraries: 3,
      libraryBytes: 256,
      clientBytes: 1024,
      clientFiles: {},
      natives: true,
      ...options,
    }
    for (const version of versions) this.publish(version)
  }

  /** The file at an address. */
  get(url: string): Buffer | undefined {
    // Asset numbers start at 0, so the check below has to compare with `undefined`; a test for
    // truthiness would lose the first asset.
    const asset = this.#assets.get(url)
    return asset === undefined ? this.#files.get(url) : this.#asset(asset)
  }

  addresses(): string[] {
    // A snapshot: files published afterwards are missing from it. Replaced documents are still
    // included, since `publish` removes nothing.
    return [...this.#files.keys(), ...this.#assets.keys()]
  }

  /** The list of versions as the game maker would publish it now. */
  get manifest(): Buffer {
    // Undefined if only old betas were chosen. JSON then omits the member, so for 'b1.7.3' alone
    // `latest` contains just the snapshot.
    const released = this.versions.find(version => SHAPES[version].type === 'release')
    return json({
      latest: { release: released, snapshot: this.versions[0] },
      versions: this.versions.map(version => this.#entries.get(version)),
    })
  }

  /** Publishes a version's document again, merged with `changes`. The old document stays at its address. */
  publish(id: GameVersion, changes: object = {}): Download {
    const shape: Shape = SHAPES[id]
    // The merge is shallow: a `downloads` in `changes` replaces the whole member, client included.
    // A member set to `undefined` disappears from the JSON.
    const document = { ...this.#describe(id, shape), ...changes }
    // The digest is part of the address, so changed content gets a new address, and publishing
    // identical content again leads to the same one.
    const download = this.#addByDigest(`${META}v1/packages/`, `${id}.json`, json(document))
    const { url, sha1 } = download
    const time = shape.released
    this.#documents.set(id, download)
    // The times come from the shape, so publishing again changes only `url` and `sha1` in the
    // manifest.
    this.#entries.set(id, { id, type: shape.type, url, time, releaseTime: time, sha1, complianceLevel: 1 })
    return download
  }

  /** The address of a version's document. */
  documentOf(id: GameVersion): Download {
    // A version that was not passed to the constructor is published on first request. It can then
    // be fetched, but the manifest still leaves it out, as that follows `versions`.
    return this.#documents.get(id) ?? this.publish(id)
  }

  /**
   * Replaces whatever was at the address. Downloads returned earlier keep their old digest and
   * size.
   */
  add(url: string, body: Buffer): Download {
    this.#files.set(url, body)
    return { url, sha1: sha1Of(body), size: body.length }
  }

  /** The natives of every module as one jar for each system, and the library again without them. */
  listedPerSystem(): Library[] {
    const systems: { version: string; rules: object[]; natives: Record<string, string> }[] = [
      { version: '3.2.1', rules: ONLY_MAC, natives: { osx: 'natives-macos' } },
      { version: '3.2.2', rules: NOT_MAC, natives: { linux: 'natives-linux', windows: 'natives-windows' } },
    ]
    const plain = MODULES.flatMap(module =>
      systems.map(({ version, rules }) => this.library(`org.lwjgl:${module}:${version}`, { rules })),
    )
    // The same names as in `plain`, now with `natives` from the rest of each system. Both entries
    // therefore point to one main jar, and a reader that keys libraries by name alone would lose
    // one of them.
    const again = MODULES.flatMap(module =>
      systems.map(({ version, ...rest }) => this.library(`org.lwjgl:${module}:${version}`, rest)),
    )
    const speech = { linux: 'natives-linux', windows: 'natives-windows' }
    return [
      ...plain,
      ...again,
      this.library('com.mojang:text2speech:1.11.3', { natives: speech, extract: { exclude: ['META-INF/'] } }),
    ]
  }

  /** One library with the natives of all modules, and a patched set of everything for macOS. */
  platformJars(): Library[] {
    const natives = { linux: 'natives-linux', osx: 'natives-osx', windows: 'natives-windows' }
    const extract = { exclude: ['META-INF/'] }
    // The rules of the two sets exclude each other, so a system gets either the first version or
    // the second, never both.
    const sets = [
      { version: '2.9.4-nightly-20150209', rules: NOT_MAC },
      { version: '2.9.2-nightly-20140822', rules: ONLY_MAC },
    ]
    return [
      ...sets.flatMap(({ version, rules }) => [
        this.library(`org.lwjgl.lwjgl:lwjgl:${version}`, { rules }),
        this.library(`org.lwjgl.lwjgl:lwjgl-platform:${version}`, { rules, natives, extract }, false),
      ]),
      this.library('net.java.jinput:jinput-platform:2.0.5', { natives, extract }, false),
      this.library(
        'tv.twitch:twitch-external-platform:4.5',
        {
          rules: [{ action: 'allow', os: { name: 'windows' } }],
          natives: { windows: 'natives-windows-${arch}' },
          extract,
        },
        false,
      ),
    ]
  }

  /** Natives as separate libraries, one for each processor. */
  ownNatives(version: string): Library[] {
    // Yields 21 libraries: for each of 3 modules the plain one and 6 with natives. The rules check
    // only the system, so Windows is allowed all three of its processors' jars; they differ in the
    // folder inside.
    return MODULES.flatMap(module => [
      this.library(`org.lwjgl:${module}:${version}`),
      ...Object.entries(OWN_NATIVES).flatMap(([name, classifiers]) =>
        classifiers.map(classifier =>
          this.library(`org.lwjgl:${module}:${version}:${classifier}`, {
            rules: [{ action: 'allow', os: { name } }],
          }),
        ),
      ),
    ])
  }

  /** If `hasJar` is false, the library consists only of its natives. */
  library(name: string, details: Omit<Library, 'name' | 'downloads'> = {}, hasJar = true): Library {
    const downloads: Library['downloads'] = {}
    if (hasJar) downloads.artifact = this.#addJar(name)
    // Expands `${arch}` into both word sizes: 'natives-windows-${arch}' gives 'natives-windows-32'
    // and 'natives-windows-64'. The `natives` member itself keeps the placeholder.
    const classifiers = Object.values(details.natives ?? {}).flatMap(pattern =>
      pattern.includes('${arch}') ? ['32', '64'].map(word => pattern.replace('${arch}', word)) : [pattern],
    )
    if (classifiers.length > 0) {
      downloads.classifiers = Object.fromEntries(
        classifiers.map(classifier => [classifier, this.#addJar(`${name}:${classifier}`)]),
      )
    }
    return { downloads, name, ...details }
  }

  #describe(id: string, shape: Shape): object {
    // `version.txt` comes last so that `clientFiles` cannot replace it. It contains the id, which
    // gives each version's client a digest of its own.
    const client = jar({
      'META-INF/MANIFEST.MF': MANIFEST,
      ...this.#options.clientFiles,
      'version.txt': filled(`client ${id} `, this.#options.clientBytes),
    })
    // Runs even without natives, so those jars are in the store although the document does not
    // list them.
    const graphics = shape.graphics(this)
    // The version is derived from the id, as in 1.1204 for 1.20.4, so different game versions do
    // not share these libraries.
    const libraries = Array.from({ length: this.#options.libraries }, (_, index) =>
      this.library(`com.example.game:part-${index + 1}:1.${id.replaceAll('.', '')}`),
    )
    // Natives come in two forms: a `natives` member, or a classifier within the name, as
    // `ownNatives` creates them.
    const hasNatives = ({ name, natives }: Library) => natives !== undefined || name.includes(':natives-')
    // The dates are compared as text. '2023-12-07…' is greater than '2023' because it is longer
    // with the same beginning, so 1.20.4 has quick play and 1.16.5 from 2021 does not.
    return {
      ...describeLaunch(shape.launch, shape.released > '2023'),
      assetIndex: this.#addAssetIndex(shape),
      assets: shape.assets,
      complianceLevel: shape.logging ? 1 : 0,
      downloads: { client: this.#addByDigest(`${DATA}v1/objects/`, 'client.jar', client) },
      id,
      ...(shape.java && { javaVersion: shape.java }),
      libraries: [
        ...libraries,
        ...(this.#options.natives ? graphics : graphics.filter(library => !hasNatives(library))),
      ],
      ...(shape.logging && { logging: { client: this.#addLogging(shape.logging) } }),
      mainClass: 'net.minecraft.client.main.Main',
      minimumLauncherVersion: 'line' in shape.launch ? 14 : 21,
      releaseTime: shape.released,
      time: shape.released,
      type: shape.type,
    }
  }

  #addLogging(id: string): object {
    const configuration = Buffer.from(
      '<?xml version="1.0" encoding="UTF-8"?>\n<Configuration status="WARN"/>\n',
    )
    return {
      argument: '-Dlog4j.configurationFile=${path}',
      file: { id, ...this.#addByDigest(`${DATA}v1/objects/`, id, configuration) },
      type: 'log4j2-xml',
    }
  }

  /**
   * Number 9 takes the content of 8, and 19 that of 18. The default 12 assets thus give 12 names
   * but 11 different files, and `totalSize` counts the shared one twice: 12 × 64 = 768.
   */
  #addAssetIndex(shape: Shape): object {
    const objects: Record<string, { hash: string; size: number }> = {}
    for (let number = 0; number < this.#options.assets; number += 1) {
      // As in the real game, some sounds have several names.
      const source = number % 10 === 9 ? number - 1 : number
      const body = this.#asset(source)
      const hash = sha1Of(body)
      objects[`minecraft/sounds/group${number % 7}/sound${number}.ogg`] = { hash, size: body.length }
      // Stores the number of the source, not the bytes, so many large assets take little memory.
      // Versions share these addresses because the content depends only on number and size.
      this.#assets.set(`${RESOURCES}${hash.slice(0, 2)}/${hash}`, source)
    }
    const index = json({ ...shape.assetFlags, objects })
    return {
      id: shape.assets,
      ...this.#addByDigest(`${META}v1/packages/`, `${shape.assets}.json`, index),
      totalSize: Object.values(objects).reduce((total, { size }) => total + size, 0),
    }
  }

  /**
   * Must give the same bytes on every call, since the digest in the index was taken from an
   * earlier result.
   */
  #asset(number: number): Buffer {
    return filled(`sound ${number} `, this.#options.assetBytes)
  }

  #addJar(coordinate: string): Download & { path: string } {
    const path = mavenPath(coordinate)
    // A jar already in the store is kept, so several entries or versions can share it. The digest
    // is taken from the stored bytes, even if `add` has put other ones there.
    const known = this.#files.get(LIBRARIES + path)
    const body = known ?? jar(this.#contentsOf(coordinate))
    return { path, ...this.add(LIBRARIES + path, body) }
  }

  /**
   * For 'org.lwjgl:lwjgl-glfw:3.3.3:natives-macos-arm64' the file is
   * 'macos/arm64/org/lwjgl/liblwjgl-glfw.dylib'. A classifier without a processor means x64. The
   * coordinate in the content keeps the jars distinct.
   */
  #contentsOf(coordinate: string): Record<string, Buffer | string> {
    const [, artifact = '', , classifier] = coordinate.split(':')
    const content = filled(`${coordinate} `, this.#options.libraryBytes)
    if (!classifier) return { 'META-INF/MANIFEST.MF': MANIFEST, [`${artifact}.txt`]: content }
    const [, system = '', arch = 'x64'] = classifier.split('-')
    const name = artifact.replace(/-platform$/, '')
    const library = system === 'windows' ? `${name}.dll` : `lib${name}.${system === 'linux' ? 'so' : 'dylib'}`
    // The colon matters: the group `org.lwjgl.lwjgl` does not match, and its natives lie at the
    // root of the jar.
    const folder = coordinate.startsWith('org.lwjgl:') ? `${system}/${arch}/org/lwjgl/` : ''
    return { 'META-INF/MANIFEST.MF': MANIFEST, [`${folder}${library}`]: content }
  }

  #addByDigest(base: string, name: string, body: Buffer): Download {
    return this.add(`${base}${sha1Of(body)}/${name}`, body)
  }
}

const QUICK_PLAY = [
  {
    rules: [{ action: 'allow', features: { has_quick_plays_support: true } }],
    value: ['--quickPlayPath', '${quickPlayPath}'],
  },
  {
    rules: [{ action: 'allow', features: { is_quick_play_multiplayer: true } }],
    value: ['--quickPlayMultiplayer', '${quickPlayMultiplayer}'],
  },
]
const MANIFEST = 'Manifest-Version: 1.0\r\n\r\n'
const MODULES = ['lwjgl', 'lwjgl-glfw', 'lwjgl-openal']
/**
 * The keys are the system names used in rules, where macOS is 'osx', while the classifiers say
 * 'macos'.
 */
const OWN_NATIVES = {
  linux: ['natives-linux'],
  osx: ['natives-macos', 'natives-macos-arm64'],
  windows: ['natives-windows', 'natives-windows-arm64', 'natives-windows-x86'],
}

export function isGameVersion(id: string): id is GameVersion {
  // Looks at own keys only, so that inherited names such as 'toString' are not taken for versions.
  return Object.hasOwn(SHAPES, id)
}

export function json(value: unknown): Buffer {
  return Buffer.from(JSON.stringify(value))
}

export function sha1Of(data: Buffer): string {
  return createHash('sha1').update(data).digest('hex')
}

/**
 * Only the dots of the group become folders: 'org.lwjgl:lwjgl:3.3.3:natives-linux' gives
 * 'org/lwjgl/lwjgl/3.3.3/lwjgl-3.3.3-natives-linux.jar'.
 */
export function mavenPath(coordinate: string): string {
  const [group = '', artifact, version, ...classifier] = coordinate.split(':')
  const file = [artifact, version, ...classifier].join('-')
  return `${group.replaceAll('.', '/')}/${artifact}/${version}/${file}.jar`
}

function filled(text: string, size: number): Buffer {
  // Repeats the text up to the size: 'sound 0 ' has 8 characters and fits 8 times into 64 bytes. A
  // smaller size is raised to the text's length, so the distinguishing number survives.
  return Buffer.alloc(Math.max(size, text.length), text)
}

function describeLaunch(launch: Shape['launch'], hasQuickPlay: boolean): object {
  // Old versions have a single string and no JVM arguments at all; the lists below are for the
  // others.
  if ('line' in launch) return { minecraftArguments: launch.line }
  const natives = `\${natives_directory}${launch.nativesFolder}`
  // A subfolder for natives also marks the newest format, which adds default JVM arguments.
  const isNewest = launch.nativesFolder !== ''
  return {
    arguments: {
      ...(isNewest && { 'default-user-jvm': [{ value: ['-Xms2G', '-Xmx4G'] }] }),
      game: [
        ...['--username', '${auth_player_name}', '--version', '${version_name}'],
        ...['--gameDir', '${game_directory}', '--assetsDir', '${assets_root}'],
        ...['--assetIndex', '${assets_index_name}', '--uuid', '${auth_uuid}'],
        ...['--accessToken', '${auth_access_token}', '--versionType', '${version_type}'],
        { rules: [{ action: 'allow', features: { is_demo_user: true } }], value: '--demo' },
        {
          rules: [{ action: 'allow', features: { has_custom_resolution: true } }],
          value: ['--width', '${resolution_width}', '--height', '${resolution_height}'],
        },
        ...(hasQuickPlay ? QUICK_PLAY : []),
      ],
      jvm: [
        { rules: ONLY_MAC, value: ['-XstartOnFirstThread'] },
        { rules: [{ action: 'allow', os: { arch: 'x86' } }], value: '-Xss1M' },
        `-Djava.library.path=${natives}`,
        '-Dminecraft.launcher.brand=${launcher_name}',
        '-Dminecraft.launcher.version=${launcher_version}',
        '-cp',
        '${classpath}',
      ],
    },
  }
}
