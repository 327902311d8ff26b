import { accessSync, constants } from 'node:fs'
import { join, resolve, sep } from 'node:path'
import { makeFolder } from '../util/files.js'
import { folderSizes } from '../util/folder-sizes.js'

/** The files the launcher keeps its own records in, as absolute paths. */
export interface DataFileMap {
  settings: string
  accounts: string
  instances: string
  servers: string
  stats: string
  state: string
  log: string
  modIndex: string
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

/** Knows where everything lies that the launcher writes. Only `init` creates folders. */
export class Paths {
  #root: string | null = null

  /** Fixes the data root and creates its folders. */
  init(root: string): this {
    this.#root = root
    try {
      for (const folder of this.folders()) makeFolder(folder)
      accessSync(root, constants.W_OK)
    } catch (cause) {
      const reason = cause instanceof Error ? cause.message : String(cause)
      throw new Error(
        `The launcher can’t write to its data folder ${root}. Check that the folder belongs to you and that the disk isn’t full or read-only. (${reason})`,
        { cause },
      )
    }
    return this
  }

  /** Null before `init`; every other path throws until then. */
  get root(): string | null {
    return this.#root
  }

  /** Data that can be made again; the page reads it as `app://cache/`. */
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

  /** Pictures the player chose; the page reads them as `app://branding/`. */
  get branding(): string {
    return this.#path('branding')
  }

  /** What was moved out of the way and may be wanted back. Clearing the cache never touches it. */
  get backups(): string {
    return this.#path('backups')
  }

  /** Game versions shared by all instances. Created by whoever writes there, as is `temp`. */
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

  /** The id reduced to characters that can't leave the folder of instances. */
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

  /** Jars in here join the class path of this instance's every launch. */
  instanceLibraries(id: unknown): string {
    return join(this.instance(id), 'libraries')
  }

  /** `relative` resolved against `base`, or null when it leads out of it. Links are not followed. */
  within(base: string, relative: unknown): string | null {
    if (typeof relative !== 'string' || relative === '') return null
    const folder = resolve(base)
    const path = resolve(folder, relative)
    const inside = folder.endsWith(sep) ? folder : folder + sep
    return path === folder || path.startsWith(inside) ? path : null
  }

  /** Bytes below a folder. What can't be read counts nothing; links are not entered. */
  async dirSize(dir: string): Promise<number> {
    return (await folderSizes(dir, { dir })).dir
  }

  #path(...parts: string[]): string {
    if (this.#root === null) throw new Error('The folder layout is not initialised yet.')
    return join(this.#root, ...parts)
  }
}

export const paths = new Paths()
