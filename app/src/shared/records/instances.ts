import type { LoaderRecord } from './loader.js'

/** Size of the game window in pixels; a missing member means the setting's value. */
export interface InstanceResolution {
  width?: number
  height?: number
  fullscreen?: boolean
}

/** *(delete: repeats the name `InstanceRecord`)* */
export interface InstanceRecord {
  /** Also the name of the instance's folder. Never changes. */
  id: string
  name: string
  /** Game version id; empty when none is chosen. */
  version: string
  loader: LoaderRecord | null
  /** Absolute folder used instead of the default game folder; empty for none. */
  gameDirOverride: string
  /** Largest heap in megabytes; null for the setting's value. */
  memory: number | null
  jvmPreset: string | null
  customJvmArgs: string
  resolution: InstanceResolution | null
  /** Server address that the game joins at its start; empty for none. */
  autoConnect: string
  color: string
  /** Address of the picture, `https:` or app-local; empty for none. */
  icon: string
  /** Letters shown when there is no picture. */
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

/** An instance with what was read from its folders at this moment. */
export interface InstanceView extends InstanceRecord {
  modCount: number
  /** Whether the instance's own folder exists (not the game folder). */
  exists: boolean
  gameDir: string
}

/** Fields that may be given for a new instance; the others start with their defaults. */
export type InstanceCreate = Partial<
  Pick<InstanceRecord, 'name' | 'version' | 'loader' | 'memory' | 'note' | 'color' | 'icon' | 'iconColor'>
>

/** Fields that an edit may change. */
export type InstancePatch = Partial<
  Omit<InstanceRecord, 'id' | 'created' | 'lastPlayed' | 'playtimeMs' | 'launchCount'>
>

export interface InstanceList {
  list: InstanceView[]
  selectedId: string | null
  lastPlayedId: string | null
}

export interface InstanceChangeResult {
  /** The new or changed instance; after a removal the one selected now. */
  instance: InstanceView
  list: InstanceView[]
}

export interface InstanceSelectReply {
  instance: InstanceView
  id: string
}

export interface IconPick {
  /** App-local address of the stored picture, null when the player cancelled. */
  url: string | null
  /** Base name of the picked file; absent after a cancel. */
  name?: string
}
