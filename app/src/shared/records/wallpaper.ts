export interface WallpaperState {
  /** The rotation is on and there is an image to show. */
  enabled: boolean
  /** The folder's name below the packaged assets. */
  folder: string
  count: number
  /** Place of `current` in `images`, -1 for none. */
  index: number
  /** Address of the image shown. */
  current: string | null
  /** Addresses of the next two. */
  upcoming: string[]
  images: string[]
  /** Time between two images. */
  minutes: number
  /** Milliseconds since the epoch; null while nothing is scheduled. */
  nextAt: number | null
  /** `pinned`: the environment names one image. */
  source: 'packaged' | 'pinned'
}

export interface WallpaperEvent {
  type: 'change'
  state: WallpaperState
}
