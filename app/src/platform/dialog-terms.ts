import type { FileFilter } from './types.js'

/** What the helper processes are told. */
export interface FileDialog {
  kind: 'openFile' | 'openFolder' | 'saveFile'
  title: string
  /** An existing folder, or empty. */
  folder: string
  name: string
  filters: FileFilter[]
  /** The X11 number of the window that the dialog stands above. */
  owner: number | undefined
}

export interface ErrorDialog {
  kind: 'errorBox'
  title: string
  text: string
}

/** Exit codes of `gtk-dialog.ts`, chosen apart from those that Node.js uses itself. */
export const gtkExit = { chosen: 0, cancelled: 20, unavailable: 21 } as const

/** `*.[pP][nN][gG]`: the system's patterns tell capitals from small letters, players don't. */
export function namePattern(extension: string): string {
  if (extension === '*') return '*'
  return `*.${extension.replace(/[a-z]/gi, letter => `[${letter.toLowerCase()}${letter.toUpperCase()}]`)}`
}
