import { basename } from 'node:path'
import { FLAGGED_CLIENTS, TRUSTED_PACKAGES } from '../../../shared/defaults.js'
import { buildHaystack, detectFlagged, isTrustedPackage } from '../../../shared/flag-matcher.js'
import type { FlagHit, TrustedHit } from '../../../shared/records/mods.js'
import { type JarMetadata, lookInto, readModMetadata } from './metadata.js'
import { enabledForm } from './names.js'

/** What the tables say about a jar. One that can't be read is known by its file name only. */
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

/** Never fails. `name` is what the file is called, where it lies under another name for now. */
export function checkJarFlag(path: string, name = basename(path)): FlagHit | null {
  let metadata: JarMetadata | null = null
  try {
    metadata = lookInto(path, readModMetadata)
  } catch {
    // Its name still counts.
  }
  return judge(name, metadata).flagged
}
