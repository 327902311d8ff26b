import type { LoaderRecord } from './loader.js'

/** Size of the game window in pixels. If a member is missing, the value from the settings is used. */
export interface InstanceResolution {
  width?: number
  height?: number
  fullscreen?: boolean
}

export interface InstanceRecord {
  /** Also the name of the instance's folder, so it never changes. */
  id: string
  name: string
  /** Game version id; empty when none is chosen. */
  version: string
  loader: LoaderRecord | null
  /** Absolute path of the game folder, if it isn't the default one; otherwise empty. */
  gameDirOverride: string
  /** Maximum memory in megabytes; null to use the value from the settings. */
  memory: number | null
  jvmPreset: string | null
  customJvmArgs: string
  resolution: InstanceResolution | null
  /** Address of the server that the game joins when it starts; empty for none. */
  autoConnect: string
  color: string
  /** Address of the picture, `https:` or app-local; empty for none. */
  icon: string
  /** Letters shown if there is no picture. */
  iconText: string
  note: string
  /** ms since the epoch. */
  created: number
  /** ms since the epoch, 0 for never. */
  lastPlayed: number
  playtimeMs: number
  launchCount: number
  iconColor: string
}

/** An instance, together with what is in its folders right now. */
export interface InstanceView extends InstanceRecord {
  modCount: number
  /** Whether the instance's own folder exists. This isn't the game folder. */
  exists: boolean
  gameDir: string
  /** Ids of the other instances whose games run in the same folder, with the same worlds and mods. */
  sharesWith: string[]
}

/** Values that a new instance may be given. All others get their defaults. */
export type InstanceCreate = Partial<
  Pick<InstanceRecord, 'name' | 'version' | 'loader' | 'memory' | 'note' | 'color' | 'icon' | 'iconColor'>
>

/** Values that can be edited. */
export type InstancePatch = Partial<
  Omit<InstanceRecord, 'id' | 'created' | 'lastPlayed' | 'playtimeMs' | 'launchCount'>
>

export interface InstanceList {
  list: InstanceView[]
  selectedId: string | null
  lastPlayedId: string | null
}

/** What is deleted with an instance if the player wants its files gone, too, and what stays in any case. */
export interface InstanceFiles {
  /** The instance's own folder; null if there is none. */
  folder: string | null
  /** How many worlds are in that folder. */
  worlds: number
  /** With quotation marks: first the one that was played last, then those that were played for longest. */
  worldNames: string[]
  /** How many packed copies of worlds are there. */
  backups: number
  /** The game folder, if it is somewhere else. It is never deleted. */
  elsewhere: { folder: string; worlds: number } | null
  /**
   * A folder that may have more worlds, because it can't be read, or can't be found, as if its drive isn't connected.
   * Null if there is none.
   */
  unread: string | null
  /** Whether the next instance of this name takes the folder over if it stays. */
  returns: boolean
}

/** What a removed instance has left, and a new one of the same name takes over. */
export interface InstanceLeftover {
  folder: string
  worlds: number
  /** The one in which the worlds were played last; empty if nobody can tell. */
  version: string
}

export interface InstanceChangeResult {
  /** The new or changed instance. After a removal, the one that is selected now. */
  instance: InstanceView
  list: InstanceView[]
}

export interface InstanceSelectReply {
  instance: InstanceView
  id: string
}

export interface IconPick {
  /** Address of the stored picture for the page; null if the player cancelled. */
  url: string | null
  /** File name of the chosen picture; missing if the player cancelled. */
  name?: string
}
