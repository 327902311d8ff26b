/**
 * The Fabric loader and its API mod, as their metadata service, Maven repository and catalogue offer them.
 */
import { createHash } from 'node:crypto'
import { json, mavenPath, sha1Of } from './game-files.js'
import { jar } from './jar.js'

/**
 * `get` recognises an address by these beginnings and cuts them off by their length, so the
 * closing slashes have to stay.
 */
const META = 'https://meta.fabricmc.net/v2/versions/loader/'
const MAVEN = 'https://maven.fabricmc.net/'
const CATALOGUE = 'https://api.modrinth.com/v2/project/fabric-api/version'
const CATALOGUE_FILES = 'https://cdn.modrinth.com/data/P7dR8mSH/versions/'

/** Every reply is made from the current values of the members. */
export class FabricFiles {
  /** Newest first. */
  loaders = [
    { version: '0.19.1', stable: true },
    { version: '0.18.4', stable: false },
  ]
  /**
   * Builds of the API mod for each game version, newest first. Without any, the mod doesn't exist for that
   * version.
   */
  apiBuilds: readonly string[] = ['0.140.2', '0.139.0']
  /**
   * The caller's array itself, not a copy, so later changes to it show up in the replies too.
   */
  readonly #versions: readonly string[]

  constructor(versions: readonly string[]) {
    this.#versions = versions
  }

  /**
   * Returns undefined for whatever isn't offered. The query only counts for the catalogue, as the
   * comparisons use the origin and path alone.
   */
  get(url: URL): Buffer | undefined {
    const address = url.origin + url.pathname
    if (address.startsWith(META)) {
      // Splits before decoding, so an encoded slash stays inside its part.
      // `1.21/0.19.1/profile/json` gives the game `1.21`, the loader `0.19.1` and the rest
      // `profile/json`.
      const [game = '', loader, ...rest] = address.slice(META.length).split('/').map(decodeURIComponent)
      // An unknown game version gets an empty list here, whereas its profile is undefined.
      if (loader === undefined) return json(this.#listLoaders(game))
      const isKnown = this.#versions.includes(game) && this.loaders.some(({ version }) => version === loader)
      return isKnown && rest.join('/') === 'profile/json'
        ? json(this.#describeProfile(game, loader))
        : undefined
    }
    if (address.startsWith(MAVEN)) return this.#library(address.slice(MAVEN.length))
    if (address === CATALOGUE)
      return json(this.#listApi(listIn(url, 'game_versions'), listIn(url, 'loaders')))
    return address.startsWith(CATALOGUE_FILES) ? apiJar(address) : undefined
  }

  #listLoaders(game: string): object[] {
    if (!this.#versions.includes(game)) return []
    // Build numbers count down to 1 because the newest comes first: with two loaders, they are 2
    // and 1.
    return this.loaders.map(({ version, stable }, index) => ({
      loader: {
        separator: '.',
        build: this.loaders.length - index,
        maven: `net.fabricmc:fabric-loader:${version}`,
        version,
        stable,
      },
      intermediary: { maven: `net.fabricmc:intermediary:${game}`, version: game, stable: true },
    }))
  }

  #describeProfile(game: string, loader: string): object {
    const time = '2026-01-10T10:00:00+0000'
    return {
      id: `fabric-loader-${loader}-${game}`,
      inheritsFrom: game,
      releaseTime: time,
      time,
      type: 'release',
      mainClass: 'net.fabricmc.loader.impl.launch.knot.KnotClient',
      arguments: { game: [], jvm: ['-DFabricMcEmu= net.minecraft.client.main.Main '] },
      libraries: [
        ...['org.ow2.asm:asm:9.9', 'net.fabricmc:sponge-mixin:0.17.0'].map(name => {
          // `#library` makes the file from the same path when it is requested, so this digest and
          // size fit the download as long as `jar` gives equal bytes for equal entries.
          const body = libraryJar(mavenPath(name))
          return { name, url: MAVEN, sha1: sha1Of(body), size: body.length }
        }),
        // These two never have a digest.
        { name: `net.fabricmc:intermediary:${game}`, url: MAVEN },
        { name: `net.fabricmc:fabric-loader:${loader}`, url: MAVEN },
      ],
    }
  }

  #library(path: string): Buffer | undefined {
    // Has to include every library that `#describeProfile` names, or a profile would refer to a
    // file that `get` doesn't find.
    const names = [
      'org.ow2.asm:asm:9.9',
      'net.fabricmc:sponge-mixin:0.17.0',
      ...this.#versions.map(version => `net.fabricmc:intermediary:${version}`),
      ...this.loaders.map(({ version }) => `net.fabricmc:fabric-loader:${version}`),
    ]
    return names.some(name => mavenPath(name) === path) ? libraryJar(path) : undefined
  }

  #listApi(games: string[], loaders: string[]): object[] {
    if (loaders.length > 0 && !loaders.includes('fabric')) return []
    // An empty list of games means no restriction. The result keeps the order of `#versions`, not
    // that of the query.
    const wanted = this.#versions.filter(version => games.length === 0 || games.includes(version))
    return wanted.flatMap(game =>
      this.apiBuilds.map(build => {
        const version = `${build}+${game}`
        const filename = `fabric-api-${version}.jar`
        const url = `${CATALOGUE_FILES}${build}/${encodeURIComponent(filename)}`
        // Made from the address, as in `get`, so the hashes and size describe what a download
        // returns.
        const body = apiJar(url)
        const sha512 = createHash('sha512').update(body).digest('hex')
        return {
          id: build,
          project_id: 'P7dR8mSH',
          name: `[${game}] Fabric API ${version}`,
          version_number: version,
          version_type: 'release',
          game_versions: [game],
          loaders: ['fabric'],
          dependencies: [],
          files: [
            { hashes: { sha1: sha1Of(body), sha512 }, url, filename, primary: true, size: body.length },
          ],
        }
      }),
    )
  }
}

function libraryJar(path: string): Buffer {
  // The path is part of the content, so that different libraries have different digests.
  return jar({ 'META-INF/MANIFEST.MF': 'Manifest-Version: 1.0\r\n\r\n', 'name.txt': path })
}

function apiJar(url: string): Buffer {
  // Decoding comes first, so `%2B` and `+` lead to the same jar. The pattern needs its `g` flag to
  // remove both ends: `…/fabric-api-0.140.2%2B1.21.jar` becomes `0.140.2+1.21`.
  const version = decodeURIComponent(url).replace(/^.*fabric-api-|\.jar$/g, '')
  return jar({
    'fabric.mod.json': json({ schemaVersion: 1, id: 'fabric-api', version, name: 'Fabric API' }),
  })
}

/** Reads a list in the query of an address, such as `loaders=["fabric"]`. */
function listIn(url: URL, name: string): string[] {
  // A missing parameter counts as an empty list, which `#listApi` takes as no restriction.
  // Malformed JSON throws.
  const list: unknown = JSON.parse(url.searchParams.get(name) ?? '[]')
  return Array.isArray(list) ? list.map(String) : []
}
