export interface WallpaperState {
  /** The slideshow is on and has pictures. */
  enabled: boolean
  /** Name of the folder in the packaged assets. */
  folder: string
  count: number
  /** Position of `current` in `images`, or -1. */
  index: number
  /** Address of the image shown. */
  current: string | null
  /** Addresses of the next two. */
  upcoming: string[]
  images: string[]
  /** Minutes between two pictures. */
  minutes: number
  /** When the next picture follows, in ms since the epoch; null if none is due. */
  nextAt: number | null
  /** `pinned` if an environment variable chooses a single picture. */
  source: 'packaged' | 'pinned'
}

export interface WallpaperEvent {
  type: 'change'
  state: WallpaperState
}
