/*
 * Builds a new version report per call, so earlier ones miss a later `setEngineVersion`.
 */
import type { Versions } from './types.js'

const SHELL = '1.0.0'

let engine = ''

export function versions(): Versions {
  return { shell: SHELL, engine, runtime: process.versions.node }
}

export function setEngineVersion(text: string): void {
  engine = text
}
