/** Makes a world answer for the game maker, for Fabric and for the catalogue with Fabric's API mod. */
import { FabricFiles } from './fabric-files.js'
import type { World } from './file-server.js'
import { type Download, GameFiles, type GameOptions, type GameVersion, sha1Of } from './game-files.js'

export const MANIFEST_URL = 'https://piston-meta.mojang.com/mc/game/version_manifest_v2.json'

export interface GameServices {
  files: GameFiles
  /** Changes to its members change what Fabric offers. */
  fabric: FabricFiles
  /** Replaces a version's document, as the game maker sometimes does. */
  publish(version: GameVersion, changes: object): Download
}

/** Every file has its own route, so that a test can make one of them slow or broken. */
export function playGame(world: World, options?: GameOptions): GameServices {
  const files = new GameFiles(options)
  const fabric = new FabricFiles(files.versions)

  for (const address of files.addresses()) world.route(address, () => ({ body: files.get(address) }))
  world.route(MANIFEST_URL, ({ headers }) => {
    const body = files.manifest
    const etag = `"${sha1Of(body)}"`
    return headers['if-none-match'] === etag ? { status: 304 } : { headers: { etag }, body, gzip: true }
  })
  for (const place of [
    'https://meta.fabricmc.net/*',
    'https://maven.fabricmc.net/*',
    'https://api.modrinth.com/v2/project/fabric-api/version',
    'https://cdn.modrinth.com/data/P7dR8mSH/*',
  ]) {
    world.route(place, ({ path, query }) => {
      const body = fabric.get(new URL(`https:/${path}?${query}`))
      return body ? { body } : { status: 404 }
    })
  }

  return {
    files,
    fabric,
    publish(version, changes) {
      const download = files.publish(version, changes)
      world.route(download.url, { body: files.get(download.url) })
      return download
    },
  }
}
