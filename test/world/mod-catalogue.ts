/** The catalogue of mods, with replies in the same form and with the same gaps as the real one's. */
import { createHash } from 'node:crypto'
import type { Answer, World } from './file-server.js'
import { sha1Of } from './game-files.js'
import { jar } from './jar.js'
import { skinPicture } from './sign-in/skin-picture.js'

export const CATALOGUE = 'https://api.modrinth.com'
export const CATALOGUE_FILES = 'https://cdn.modrinth.com'

export interface CatalogueMod {
  id: string
  title: string
  /** By default `1.21.11`. */
  game?: string
  loader?: string
  /** Ids of projects, or of versions: `vABCD`. */
  requires?: string[]
  /** By default, a small Fabric mod whose id is the title in lower case. */
  jar?: Buffer
  /** What is different in a newer version, which has the same file. By default, there is none. */
  newer?: object
  /** Changes values of the only version, or of its file. */
  version?: object
  file?: object
}

/**
 * Offers these mods. Each has one version, whose id is the project's with `v` before it. A search for words
 * in `hold` isn't answered until they are released.
 */
export function playCatalogue(
  world: World,
  offered: readonly CatalogueMod[],
  hold: (words: string) => unknown = () => {},
): void {
  world.route(`${CATALOGUE}/v2/search`, async ({ query }) => {
    await hold(query.get('query') ?? '')
    const facets: unknown = JSON.parse(query.get('facets') ?? '[]')
    const wanted = Array.isArray(facets) ? facets.flat().map(String) : []
    const text = (query.get('query') ?? '').toLowerCase()
    const found = offered.filter(
      ({ title, game = '1.21.11', loader = 'fabric' }) =>
        title.toLowerCase().includes(text) &&
        wanted.every(facet =>
          ['project_type:mod', `categories:${loader}`, `versions:${game}`].includes(facet),
        ),
    )
    const offset = Number(query.get('offset'))
    const limit = Number(query.get('limit'))
    return limited({
      hits: found.slice(offset, offset + limit).map(hitOf),
      offset,
      limit,
      total_hits: found.length,
    })
  })
  world.route(`${CATALOGUE}/v2/project/*`, ({ path, query }) => {
    const asked = offered.find(({ id }) => path.endsWith(`/project/${id}`))
    if (asked) return limited({ id: asked.id, title: asked.title })
    const mod = offered.find(({ id }) => path.endsWith(`/project/${id}/version`))
    // For an unknown project, the reply is empty.
    if (!mod) return { ...limited(''), status: 404 }
    const { game = '1.21.11', loader = 'fabric' } = mod
    const fits = query.get('loaders') === `["${loader}"]` && query.get('game_versions') === `["${game}"]`
    const newer = mod.newer ? [{ ...versionOf(mod), ...mod.newer }] : []
    return limited(fits ? [...newer, versionOf(mod)] : [])
  })
  for (const mod of offered) {
    world.route(`${CATALOGUE}/v2/version/v${mod.id}`, limited(versionOf(mod)))
    world.route(addressOf(mod), { body: jarOf(mod) })
    world.route(iconOf(mod), {
      headers: { 'content-type': 'image/png', 'access-control-allow-origin': '*' },
      body: skinPicture(mod.title),
    })
  }
}

/** The reply after too many requests. */
export const TOO_MANY_REQUESTS: Answer = {
  status: 429,
  headers: { 'x-ratelimit-limit': '300', 'x-ratelimit-remaining': '0', 'x-ratelimit-reset': '0' },
  body: { error: 'ratelimit_error', description: 'Wait 141 milliseconds. 0/300 remaining.' },
}

function limited(body: unknown): Answer {
  const headers = { 'x-ratelimit-limit': '300', 'x-ratelimit-remaining': '299', 'x-ratelimit-reset': '59' }
  return { headers, body }
}

function iconOf({ id }: CatalogueMod): string {
  return `${CATALOGUE_FILES}/data/${id}/icon_96.webp`
}

function hitOf(mod: CatalogueMod): object {
  const { id, title, loader = 'fabric' } = mod
  const categories = ['adventure', loader, 'decoration', 'magic', 'storage', 'utility']
  return {
    project_id: id,
    project_type: 'mod',
    slug: title.toLowerCase().replaceAll(' ', '-'),
    author: 'Ada',
    organization: null,
    title,
    description: `${title}. `.repeat(100),
    categories,
    display_categories: categories,
    downloads: 19_099_176,
    follows: 6414,
    icon_url: iconOf(mod),
    date_created: '2021-04-04T21:18:30.574917+00:00',
    date_modified: '2026-07-23T04:22:27.486544+00:00',
    gallery: [],
    color: null,
  }
}

function versionOf(mod: CatalogueMod): object {
  const { id, title, game = '1.21.11', loader = 'fabric', requires = [], version, file } = mod
  const body = jarOf(mod)
  const hashes = { sha512: createHash('sha512').update(body).digest('hex'), sha1: sha1Of(body) }
  const url = addressOf(mod)
  return {
    id: `v${id}`,
    project_id: id,
    name: `${title} 2.0`,
    version_number: `2.0+mc${game}`,
    changelog_url: null,
    game_versions: [game],
    loaders: [loader],
    version_type: 'release',
    dependencies: [
      ...requires.map(id => ({
        version_id: id.startsWith('v') ? id : null,
        project_id: id.replace(/^v/, ''),
        dependency_type: 'required',
      })),
      { version_id: null, project_id: 'optional', file_name: null, dependency_type: 'optional' },
      { version_id: null, project_id: 'rival', file_name: null, dependency_type: 'incompatible' },
      { version_id: null, project_id: null, file_name: 'inside.jar', dependency_type: 'embedded' },
    ],
    files: [
      { hashes, url: `${url}-sources.jar`, filename: 'a-sources.jar', primary: false, size: 1 },
      { hashes, url, filename: fileNameOf(mod), primary: true, size: body.length, file_type: null, ...file },
    ],
    ...version,
  }
}

function fileNameOf({ title, game = '1.21.11' }: CatalogueMod): string {
  return `${title.toLowerCase().replaceAll(' ', '-')}-2.0+mc${game}.jar`
}

function addressOf(mod: CatalogueMod): string {
  return `${CATALOGUE_FILES}/data/${mod.id}/versions/v${mod.id}/${encodeURIComponent(fileNameOf(mod))}`
}

function jarOf({ title, jar: own }: CatalogueMod): Buffer {
  const id = title.toLowerCase().replaceAll(' ', '-')
  return own ?? jar({ 'fabric.mod.json': JSON.stringify({ id, name: title, version: '2.0' }) })
}
