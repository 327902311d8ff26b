/**
 * The game version that a profile starts. Profiles of mod loaders have it at the end, as in
 * `fabric-loader-0.19.1-1.21`.
 */
export function gameOf(versionId: string): string {
  return /^fabric-loader-[^-]+-(.+)$/.exec(versionId)?.[1] ?? versionId
}

/** The name of a version for the player. */
export function versionName(versionId: string): string {
  const game = gameOf(versionId)
  return game === versionId ? game : `${game} with Fabric`
}
