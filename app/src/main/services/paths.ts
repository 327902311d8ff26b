import { accessSync, constants, realpathSync } from 'node:fs'
import { basename, dirname, join, resolve, sep } from 'node:path'
import { makeFolder, UnreachableFile } from '../util/files.js'
import { folderSizes } from '../util/folder-sizes.js'

/** Absolute paths of the files with the launcher's own records. */
export interface DataFileMap {
  settings: string
  accounts: string
  instances: string
  servers: string
  stats: string
  state: string
  log: string
  modIndex: string
  /** Which mods came from the catalogue. */
  catalogueMods: string
  crashNotes: string
  brandMods: string
  brandPayloads: string
  modBisect: string
  launches: string
  ai: string
  aiUsage: string
  scans: string
  discord: string
  /** Holds the installation's id. */
  installation: string
}

/** Knows the path of everything that the launcher writes. Only `init` creates folders. */
export class Paths {
  #root: string | null = null

  /** Sets the data folder and creates everything it needs. */
  init(root: string): this {
    this.#root = root
    try {
      for (const folder of this.folders()) makeFolder(folder)
      accessSync(root, constants.W_OK)
    } catch (cause) {
      const reason = cause instanceof Error ? cause.message : String(cause)
      throw new UnreachableFile(
        `The launcher can’t write to its data folder ${root}. Check that the folder belongs to you and that the disk isn’t full or read-only. (${reason})`,
        { cause },
      )
    }
    return this
  }

  /** Null before `init`. All other paths throw until then. */
  get root(): string | null {
    return this.#root
  }

  /** Data that can be downloaded or created again. The page reads it as `app://cache/`. */
  get cache(): string {
    return this.#path('cache')
  }

  /** Version manifest and version documents. */
  get meta(): string {
    return this.#path('meta')
  }

  get assets(): string {
    return this.#path('assets')
  }

  get libraries(): string {
    return this.#path('libraries')
  }

  get runtimes(): string {
    return this.#path('runtimes')
  }

  get logs(): string {
    return this.#path('logs')
  }

  get instances(): string {
    return this.#path('instances')
  }

  /** The player's own pictures. The page reads them as `app://branding/`. */
  get branding(): string {
    return this.#path('branding')
  }

  /** Files that were moved out of the way and may be needed again. Clearing the cache doesn't touch them. */
  get backups(): string {
    return this.#path('backups')
  }

  /** Where all games run if the player wants one folder for all instances. */
  get sharedGame(): string {
    return this.#path('shared-game')
  }

  /** Game versions that all instances share. Like `temp`, it is created when something is written there. */
  get versions(): string {
    return this.#path('versions')
  }

  get temp(): string {
    return this.#path('temp')
  }

  get files(): DataFileMap {
    return {
      settings: this.#path('settings.json'),
      accounts: this.#path('accounts.json'),
      instances: this.#path('instances.json'),
      servers: this.#path('servers.json'),
      stats: this.#path('stats.json'),
      state: this.#path('state.json'),
      log: join(this.logs, 'launcher.log'),
      modIndex: this.#path('index', 'mods.json'),
      catalogueMods: this.#path('index', 'catalogue-mods.json'),
      crashNotes: this.#path('index', 'crash-notes.json'),
      brandMods: this.#path('brand-mods.json'),
      brandPayloads: this.#path('brand-payloads.json'),
      modBisect: this.#path('mod-bisect.json'),
      launches: this.#path('launches.json'),
      ai: this.#path('ai.json'),
      aiUsage: this.#path('index', 'ai-usage.json'),
      scans: this.#path('scans.json'),
      discord: this.#path('discord.json'),
      installation: this.#path('installation.json'),
    }
  }

  /** The folders that `init` creates. */
  folders(): string[] {
    return [
      this.cache,
      this.meta,
      this.assets,
      this.libraries,
      this.runtimes,
      this.logs,
      this.instances,
      this.branding,
      this.backups,
    ]
  }

  /** Only characters that can't lead outside the folder of instances are kept from the id. */
  instance(id: unknown): string {
    const name = String(id ?? '').replace(/[^A-Za-z0-9._-]/g, '')
    if (name === '' || name === '.' || name === '..') throw new Error('This instance has no valid id.')
    return join(this.instances, name)
  }

  instanceGame(id: unknown): string {
    return join(this.instance(id), 'game')
  }

  instanceVersions(id: unknown): string {
    return join(this.instance(id), 'versions')
  }

  instanceNatives(id: unknown): string {
    return join(this.instance(id), 'natives')
  }

  /** Jars in this folder are added to the class path of every launch. */
  instanceLibraries(id: unknown): string {
    return join(this.instance(id), 'libraries')
  }

  /** Resolves `relative` against `base`; null if the result is outside of it. Links are not followed. */
  within(base: string, relative: unknown): string | null {
    if (typeof relative !== 'string' || relative === '') return null
    const folder = resolve(base)
    const path = resolve(folder, relative)
    const inside = folder.endsWith(sep) ? folder : folder + sep
    return path === folder || path.startsWith(inside) ? path : null
  }

  /**
   * The path behind all links, in the disk's own spelling, so that two names of one folder give the same. Parts that
   * don't exist keep their names.
   */
  real(path: string): string {
    try {
      return realpathSync.native(path)
    } catch {
      const parent = dirname(path)
      return parent === path ? path : join(this.real(parent), basename(path))
    }
  }

  /** Whether `path` really is in this folder or the folder itself. If the folder is a link, nothing is in it. */
  contains(folder: string, path: string): boolean {
    return this.within(join(this.real(dirname(folder)), basename(folder)), this.real(path)) !== null
  }

  /** Size of a folder in bytes. Skips unreadable files, and doesn't follow links. */
  async dirSize(dir: string): Promise<number> {
    return (await folderSizes(dir, { dir })).dir
  }

  #path(...parts: string[]): string {
    if (this.#root === null) throw new Error('The folder layout is not initialised yet.')
    return join(this.#root, ...parts)
  }
}

export const paths = new Paths()
