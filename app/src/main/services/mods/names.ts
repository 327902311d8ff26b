/** Only the file name decides whether a mod is on: the loader reads `x.jar`, but not `x.jar.disabled`. */
import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'

const DISABLED = '.disabled'
/** The longest file name that common file systems allow. */
export const MAX_NAME_BYTES = 255

export function isModFile(name: string): boolean {
  return /\.jar(\.disabled)?$/i.test(name)
}

export function isDisabled(name: string): boolean {
  return name.toLowerCase().endsWith(DISABLED)
}

export function enabledForm(name: string): string {
  return isDisabled(name) ? name.slice(0, -DISABLED.length) : name
}

export function disabledForm(name: string): string {
  return isDisabled(name) ? name : name + DISABLED
}

/** Only the last part of a path, so that nothing outside the mods folder can be reached. */
export function fileNameOf(given: string): string {
  const name = basename(given)
  if (name === '' || name === '.' || name === '..') throw new Error('This is not the name of a mod file.')
  return name
}

/** Inserts `mark` before the ending, as in `x.1.jar.disabled`. Shortens the name if it would get too long. */
export function withMark(name: string, mark: string, maxBytes = MAX_NAME_BYTES): string {
  const plain = enabledForm(name)
  const dot = plain.lastIndexOf('.')
  const stem = dot < 0 ? plain : plain.slice(0, dot)
  const ending = mark + name.slice(stem.length)
  return cutToBytes(stem, maxBytes - Buffer.byteLength(ending)) + ending
}

/** The path for this file name, or else the first numbered one that is free. */
export function freePath(folder: string, name: string): string {
  return join(
    folder,
    freeName(name, other => existsSync(join(folder, other))),
  )
}

export function freeName(name: string, isTaken: (name: string) => boolean): string {
  let free = withMark(name, '')
  for (let n = 1; isTaken(free); n += 1) free = withMark(name, `.${n}`)
  return free
}

/** The longest beginning that fits, without cutting a character. */
export function cutToBytes(text: string, maxBytes: number): string {
  if (Buffer.byteLength(text) <= maxBytes) return text
  let bytes = 0
  let cut = ''
  for (const character of text) {
    bytes += Buffer.byteLength(character)
    if (bytes > maxBytes) break
    cut += character
  }
  return cut
}
