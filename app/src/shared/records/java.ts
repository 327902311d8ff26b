/** A Java executable that works. */
export interface JavaInstallation {
  /** Path of the executable. */
  path: string
  version: string
  major: number
  vendor: string
  /** The processor that it was built for. */
  arch: '64-bit' | 'ARM 64-bit' | '32-bit'
  /** One of the launcher's own runtimes. */
  bundled: boolean
  /** Label for the player: whether this is a release with long-term support. */
  source: string
}

export interface RuntimeResolution {
  /** Null only if `missing` is set. */
  java: JavaInstallation | null
  /** Tells the player why this Java was chosen, or why there is none. */
  reason: string
  requiredMajor: number
  /** The player's own choice is older than required. */
  preferredTooOld?: boolean
  /** Why the player's own choice isn't used; missing if it is, or if there is none. `reason` begins with it. */
  passedOver?: string
  missing?: true
  /** Newer than this version supports, so it is only used if the right one can't be installed. */
  isStopgap?: true
  /** The runtime was installed just now. */
  downloaded?: true
  /** Only set together with `downloaded`. */
  component?: string
}

export interface RuntimeInstallResult {
  /** Path of the Java executable. */
  path: string
  component: string
  /** The name of this platform in the list of runtimes. */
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

/** Progress of a single file. `received`, `total` and `percent` count its bytes. */
export interface RuntimeFileBytes {
  phase: 'download'
  /** Path relative to the component's folder. */
  file: string
  /** Files finished before this one. */
  completed: number
  received: number
  /** 0 if the server doesn't give the size. */
  total: number
  percent: number | null
  bytesPerSecond: number
  /** The file existed already, with the right digest. */
  cached?: boolean
}

/** A file is finished. `completed`, `total` and `percent` count files. */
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
  /** The Java with which the selected instance would start. */
  resolution: Pick<RuntimeResolution, 'java' | 'reason' | 'requiredMajor' | 'isStopgap'>
  /** Game version of the selected instance. Null if none is chosen, or if nobody can tell yet which Java it needs. */
  requiredFor: string | null
}

export interface JavaReply {
  java: JavaInstallation
}

/** What the player has chosen, or that they closed the dialog. */
export type JavaBrowseReply =
  { java: JavaInstallation; cancelled?: undefined } | { cancelled: true; java?: undefined }

export interface RuntimeInstallReply {
  java: JavaInstallation
}
