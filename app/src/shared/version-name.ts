/** The game that a version starts. The profile of a mod loader names it last, as in `fabric-loader-0.19.1-1.21`. */
export function gameOf(versionId: string): string {
  return /^fabric-loader-[^-]+-(.+)$/.exec(versionId)?.[1] ?? versionId
}

/** What the player calls a version. */
export function versionName(versionId: string): string {
  const game = gameOf(versionId)
  return game === versionId ? game : `${game} with Fabric`
}
