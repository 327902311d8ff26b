import { createRequire } from 'node:module'

const PLAIN = /^[\x20-\x7e]*$/
/** More characters than any path may have. */
const MAX_LENGTH = 32_768

/**
 * The short form of a path, for programs that read paths in the alphabet of the system's language only: Java doesn't
 * find itself in the folder of a user whose name has letters from another one. Other systems don't need it, and some
 * disks don't have it: then the path stays the same.
 */
export function shortPath(path: string): string {
  if (process.platform !== 'win32' || PLAIN.test(path)) return path
  try {
    const koffi: typeof import('koffi') = createRequire(import.meta.url)('koffi')
    const shorten = koffi
      .load('kernel32.dll')
      .func('uint32_t __stdcall GetShortPathNameW(str16 path, _Out_ uint8_t *form, uint32_t length)')
    const form = Buffer.alloc(MAX_LENGTH * 2)
    const length: number = shorten(path, form, MAX_LENGTH)
    return length > 0 && length < MAX_LENGTH ? form.toString('utf16le', 0, length * 2) : path
  } catch (error) {
    console.warn('A path has no short form:', error)
    return path
  }
}
