/** Only the file name decides whether a mod is on: the loader reads `x.jar`, but not `x.jar.disabled`. */
import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'

const DISABLED = '.disabled'
/** In the names of mods that a search for a broken one has switched off, so that they are always found again. */
const SET_ASIDE = ' (off during search)'
/** The longest file name that common file systems allow. */
const MAX_NAME_BYTES = 255

/** The loader skips names that begin with a dot. macOS writes such files beside those that it copies. */
export function isModFile(name: string): boolean {
  return /^[^.].*\.jar(\.disabled)?$/i.test(name)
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

/** The name of a mod while a search has switched it off. */
export function setAsideForm(name: string): string {
  return withMark(disabledForm(name), SET_ASIDE)
}

/** The mod's own name if a search has switched it off; null for every other file. */
export function ownNameOf(name: string): string | null {
  const mark = name.lastIndexOf(SET_ASIDE)
  return mark > 0 && isDisabled(name)
    ? enabledForm(name.slice(0, mark) + name.slice(mark + SET_ASIDE.length))
    : null
}

/** All names that the same mod may have had before it was switched. */
export function formsOf(name: string): string[] {
  const on = ownNameOf(name) ?? enabledForm(name)
  return [...new Set([name, on, disabledForm(on), setAsideForm(on)])]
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
function cutToBytes(text: string, maxBytes: number): string {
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
