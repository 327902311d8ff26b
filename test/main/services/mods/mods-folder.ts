/*
 * Gives tests a working launcher in a temporary folder and builds small Fabric jars for it. The
 * services are shared by the whole test file, so it calls `startLibrary` once and takes a new
 * instance for each test.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after } from 'node:test'
import * as instances from '#app/main/services/instances.js'
import * as mods from '#app/main/services/mods/index.js'
import * as settings from '#app/main/services/settings.js'
import { removeOnceClosed } from '../../../remove.js'
import { jar } from '../../../world/jar.js'

/**
 * Creates a launcher with its own data folder. Each call of `emptyInstance` adds an empty instance.
 * Everything ends with the test file.
 */
export function startLibrary(): { root: string; emptyInstance: () => { id: string; dir: string } } {
  const root = mkdtempSync(join(tmpdir(), 'pelto-mods-'))
  settings.init(join(root, 'data'))
  instances.init()
  mods.init()
  after(async () => {
    // Watching has to end first, as Windows can't delete a watched folder.
    mods.unwatchAll()
    await removeOnceClosed(root)
  })
  return {
    root,
    emptyInstance() {
      const { id } = instances.create()
      return { id, dir: instances.modsPath(id) }
    },
  }
}

export function fabricMod(
  id: string,
  more: object = {},
  files: Record<string, Buffer | string> = {},
): Buffer {
  // `more` and `files` come last, so they can replace the name or even the whole
  // `fabric.mod.json`.
  return jar({ 'fabric.mod.json': JSON.stringify({ id, name: id, version: '1', ...more }), ...files })
}
