import { basename } from 'node:path'
import type { FlagHit, TrustedHit } from '../../../shared/records/mods.js'
import { buildHaystack, detectFlagged, isTrustedPackage } from './flag-matcher.js'
import { FLAGGED_CLIENTS, TRUSTED_PACKAGES } from './flagged-clients.js'
import { type JarMetadata, lookInto, readModMetadata } from './metadata.js'
import { enabledForm } from './names.js'

/**
 * Looks a jar up in the tables of banned clients and trusted packages. If it can't be read, only its file
 * name counts.
 */
export function judge(
  fileName: string,
  metadata: JarMetadata | null,
): { trusted: TrustedHit | null; flagged: FlagHit | null } {
  const trusted = metadata && isTrustedPackage(TRUSTED_PACKAGES, metadata)
  if (trusted) return { trusted, flagged: null }
  const haystack = buildHaystack({
    fileName: enabledForm(fileName),
    ...(metadata && {
      modId: metadata.id,
      modName: metadata.name,
      authors: metadata.authors,
      entryNames: metadata.entryNames,
    }),
  })
  return { trusted: null, flagged: detectFlagged(FLAGGED_CLIENTS, haystack) }
}

/** Never throws. `name` is the real file name, if the file has a temporary one. */
export function checkJarFlag(path: string, name = basename(path)): FlagHit | null {
  let metadata: JarMetadata | null = null
  try {
    metadata = lookInto(path, readModMetadata)
  } catch {
    // The file name is still checked.
  }
  return judge(name, metadata).flagged
}
