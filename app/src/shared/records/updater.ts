import type { VersionPolicy } from './telemetry.js'

export type UpdaterStatus =
  'idle' | 'checking' | 'current' | 'available' | 'downloading' | 'downloaded' | 'error'

export interface UpdateProgress {
  percent: number
  bytesPerSecond: number
  /** Bytes. */
  transferred: number
  total: number
}

export interface UpdaterState {
  status: UpdaterStatus
  policy: VersionPolicy | null
  /** Never null while the state is `available`. */
  update: { version: string; notes: string } | null
  progress: UpdateProgress | null
  error: string | null
  /** Milliseconds since the epoch. */
  lastCheckedAt: number | null
}

/** The state for a page that opens. */
export interface UpdaterSnapshot extends UpdaterState {
  launcherVersion: string
  packaged: boolean
  channel: 'stable' | 'beta'
}
