/**
 * Decides which entries of a version document apply to this computer, and which native libraries it needs.
 */

import { release } from 'node:os'
import type { OsRule, VersionLibrary, VersionRule, VersionRuleContext } from '../types.js'

/** Processors that native libraries name at the end of their classifier. For x64, they name none. */
export type NativeArch = 'arm64' | 'x86'

const FEATURES = {
  is_demo_user: false,
  has_custom_resolution: false,
  has_quick_plays_support: false,
  is_quick_play_singleplayer: false,
  is_quick_play_multiplayer: false,
  is_quick_play_realms: false,
}

const ARM64_ENDING = /-(arm64|aarch64|aarch_64)$/i
const X86_ENDING = /-(x86|x86_32|32)$/i

export function osName(): string {
  if (process.platform === 'win32') return 'windows'
  return process.platform === 'darwin' ? 'osx' : 'linux'
}

export function osArch(): string {
  return process.arch === 'ia32' ? 'x86' : process.arch
}

/** Describes this computer, and the launch features with their defaults. */
export function buildContext(features: Record<string, boolean> = {}): VersionRuleContext {
  return {
    os: { name: osName(), arch: osArch(), version: release(), platform: process.platform },
    features: { ...FEATURES, ...features },
  }
}

/**
 * The last rule that matches decides. If none matches, the entry doesn't apply. Without rules, it always
 * applies.
 */
export function evaluateRules(
  rules: readonly VersionRule[] | undefined,
  context: VersionRuleContext,
): boolean {
  if (!rules?.length) return true
  const deciding = rules.findLast(
    rule => matchesOs(rule.os, context) && matchesFeatures(rule.features, context),
  )
  return deciding?.action === 'allow'
}

export function matchesOs(rule: OsRule | undefined, { os }: VersionRuleContext): boolean {
  if (!rule) return true
  if (rule.name && rule.name !== os.name) return false
  if (rule.arch && !(rule.arch === 'x86' ? ['x86', 'ia32'] : [rule.arch]).includes(os.arch)) return false
  if (rule.version && !matchesPattern(rule.version, os.version)) return false
  const { min, max } = rule.versionRange ?? {}
  if (min && compareReleases(os.version, min) < 0) return false
  return !max || compareReleases(os.version, max) < 0
}

/** Features that the launch doesn't know count as off. */
export function matchesFeatures(
  features: Record<string, boolean> | undefined,
  context: VersionRuleContext,
): boolean {
  return Object.entries(features ?? {}).every(
    ([name, wanted]) => Boolean(context.features[name]) === Boolean(wanted),
  )
}

/** The classifier of an ordinary library's natives for this computer, from its `natives` map. */
export function nativeClassifier(library: VersionLibrary, { os }: VersionRuleContext): string | null {
  const key = os.name === 'windows' || os.name === 'osx' ? os.name : 'linux'
  const pattern = library.natives?.[key]
  return pattern ? pattern.replace(/\$\{arch\}/g, archWord(os.arch)) : null
}

/** The part after the version in a library's coordinate. */
export function classifierOf(library: VersionLibrary): string | null {
  return library.name.split(':').slice(3).join(':') || null
}

/** Whether a library consists only of natives, as listed by versions since 1.19. */
export function isNativeLibrary(library: VersionLibrary): boolean {
  return classifierOf(library)?.startsWith('natives-') ?? false
}

/** Whether a library's natives are separate downloads, as listed by versions before 1.19. */
export function isNativeOnly(library: VersionLibrary): boolean {
  return library.natives !== undefined && library.downloads?.classifiers !== undefined
}

export function nativeArch(classifier: string | null): NativeArch | null {
  if (ARM64_ENDING.test(classifier ?? '')) return 'arm64'
  return X86_ENDING.test(classifier ?? '') ? 'x86' : null
}

/** Null on x64, because its natives have no ending. */
export function wantedNativeArch({ os }: VersionRuleContext): NativeArch | null {
  if (os.arch === 'arm64') return 'arm64'
  return os.arch === 'x86' || os.arch === 'ia32' ? 'x86' : null
}

export function nativeArchMatches(classifier: string | null, context: VersionRuleContext): boolean {
  return nativeArch(classifier) === wantedNativeArch(context)
}

function archWord(arch: string): string {
  if (arch === 'arm64') return arch
  return arch === 'x86' || arch === 'ia32' ? '32' : '64'
}

/** An invalid regular expression never matches. */
function matchesPattern(pattern: string, text: string): boolean {
  try {
    return new RegExp(pattern).test(text)
  } catch {
    return false
  }
}

function compareReleases(left: string, right: string): number {
  return left.localeCompare(right, 'en', { numeric: true })
}
