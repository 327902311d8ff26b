/** Limits for times, sizes and memory. The page gets them together with other facts about the launcher. */
export const LIMITS = {
  /** Maximum size of a request argument as JSON. */
  ipcPayloadBytes: 512 * 1024,
  logTailLines: 5000,
  /** Characters of a log that can be copied at once. */
  copiedLog: 1_000_000,
  maxModJarBytes: 512 * 1024 * 1024,
  maxConcurrentDownloads: 16,
  /** How long a game server may take to answer a ping. */
  pingTimeoutMs: 5000,
  baseRamMb: 2048,
  /** The most memory that a game can be given. */
  maxRamMb: 32768,
}

export type Limits = typeof LIMITS
