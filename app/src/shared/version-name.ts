/** What the player calls a version: the profile of a mod loader names the game last, as `fabric-loader-0.19.1-1.21`. */
export function versionName(versionId: string): string {
  const game = /^fabric-loader-[^-]+-(.+)$/.exec(versionId)?.[1]
  return game ? `${game} with Fabric` : versionId
}
