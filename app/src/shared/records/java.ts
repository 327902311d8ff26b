/** One Java executable that answered when it was asked for its version. */
export interface JavaInstallation {
  /** Path of the executable. */
  path: string
  version: string
  major: number
  vendor: string
  /** What it was made for. */
  arch: '64-bit' | 'ARM 64-bit' | '32-bit'
  /** One of the launcher's own runtimes. */
  bundled: boolean
  /** Display label: long-term support release or not. */
  source: string
}

export interface RuntimeResolution {
  /** Null only together with `missing`. */
  java: JavaInstallation | null
  /** Sentence for the player: why this runtime, or why none fits. */
  reason: string
  requiredMajor: number
  /** The executable that the player prefers is older than required. */
  preferredTooOld?: boolean
  missing?: true
  /** Newer than the version can do with: only used if the right one can't be installed. */
  isStopgap?: true
  /** The runtime was installed just now. */
  downloaded?: true
  /** Runtime component, with `downloaded` only. */
  component?: string
}

export interface RuntimeInstallResult {
  /** Path of the Java executable. */
  path: string
  component: string
  /** Platform key of the runtime list. */
  platform: string
  /** Folder of the component. */
  root: string
}

export interface RuntimeInstallStart {
  phase: 'start'
  /** Number of files to download. */
  total: number
  completed: 0
}

/** Progress of one file; `received`, `total` and `percent` count its bytes. */
export interface RuntimeFileBytes {
  phase: 'download'
  /** Path relative to the component's folder. */
  file: string
  /** Files finished before this one. */
  completed: number
  received: number
  /** 0 when the server declares no length. */
  total: number
  percent: number | null
  bytesPerSecond: number
  /** The file was already there with the right digest. */
  cached?: boolean
}

/** One file finished; `completed`, `total` and `percent` count files. */
export interface RuntimeFileDone {
  phase: 'java'
  file: string
  completed: number
  total: number
  percent: number
}

export type RuntimeInstallProgress = RuntimeInstallStart | RuntimeFileBytes | RuntimeFileDone

export interface JavaDetection {
  javas: JavaInstallation[]
  /** What the selected instance would be started with. */
  resolution: Pick<RuntimeResolution, 'java' | 'reason' | 'requiredMajor' | 'isStopgap'>
  /** Game version of the selected instance. */
  requiredFor: string | null
}

export interface JavaReply {
  java: JavaInstallation
}

/** What the player picked, or that the dialog was closed without a file. */
export type JavaBrowseReply =
  { java: JavaInstallation; cancelled?: undefined } | { cancelled: true; java?: undefined }

export interface RuntimeInstallReply {
  /** The installer's own record when the installed executable did not answer. */
  java: JavaInstallation | RuntimeInstallResult
}
