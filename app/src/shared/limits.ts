/** Limits of times, sizes and memory. The page gets them with the facts about the launcher. */
export const LIMITS = {
  /** JSON size of a request argument. */
  ipcPayloadBytes: 512 * 1024,
  logTailLines: 5000,
  maxModJarBytes: 512 * 1024 * 1024,
  maxConcurrentDownloads: 16,
  /** How long a game server may take to answer a ping. */
  pingTimeoutMs: 5000,
  baseRamMb: 2048,
  /** Most memory that a game gets. */
  maxRamMb: 32768,
}

export type Limits = typeof LIMITS
