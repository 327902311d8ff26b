import type { GithubPackage } from '../../../../shared/records/scan.js'

/** Java projects without their own domain often use packages named after their address on GitHub. */
export const GITHUB_PREFIX = /^com\/github\/([^/]+)\/([^/]+?)(?:\/|$)/i

/** Counts the files of each such project, largest first. Repeated names count repeatedly. */
export function inventory(names: readonly string[]): GithubPackage[] {
  const packages = new Map<string, GithubPackage>()
  for (const name of names) {
    const [, owner, repo] = GITHUB_PREFIX.exec(name) ?? []
    if (!owner || !repo) continue
    const key = `github:${owner}:${repo}`
    const found = packages.get(key) ?? {
      key,
      owner,
      repo,
      classes: 0,
      resources: 0,
      json: 0,
      properties: 0,
      nested: 0,
      sample: [],
    }
    packages.set(key, found)
    count(found, name)
    if (found.sample.length < 6) found.sample.push(name)
  }
  return [...packages.values()].sort((a, b) => b.classes + b.resources - (a.classes + a.resources))
}

function count(found: GithubPackage, name: string): void {
  if (/\.class$/i.test(name)) found.classes += 1
  else if (/\.jar$/i.test(name)) found.nested += 1
  else {
    found.resources += 1
    if (/\.(json|toml|yml|yaml)$/i.test(name)) found.json += 1
    else if (/\.properties$/i.test(name)) found.properties += 1
  }
}
