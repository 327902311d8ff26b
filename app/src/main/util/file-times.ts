import { type Stats, statSync } from 'node:fs'

/** 0 if nobody can tell. */
export function changedAt(file: string): number {
  return statusOf(file)?.mtimeMs ?? 0
}

/** A folder keeps this when the player moves or renames it. 0 on disks that don't tell. */
export function bornAt(file: string): number {
  return statusOf(file)?.birthtimeMs ?? 0
}

/** Undefined if the file can't be reached, as behind a link to a drive that isn't connected. */
export function statusOf(file: string): Stats | undefined {
  try {
    return statSync(file)
  } catch {
    return undefined
  }
}
