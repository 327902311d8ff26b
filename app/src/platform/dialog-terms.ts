import type { FileFilter } from './types.js'

/** Describes a file dialog to the helper process that shows it. */
export interface FileDialog {
  kind: 'openFile' | 'openFolder' | 'saveFile'
  title: string
  /** An existing folder, or an empty text. */
  folder: string
  name: string
  filters: FileFilter[]
  /** X11 id of the window above which the dialog appears. */
  owner: number | undefined
}

export interface ErrorDialog {
  kind: 'errorBox'
  title: string
  text: string
}

/** Exit codes of `gtk-dialog.ts`. They differ from those that Node.js uses itself. */
export const gtkExit = { chosen: 0, cancelled: 20, unavailable: 21 } as const

/** Writes `*.[pP][nN][gG]`, because the system's patterns are case-sensitive. */
export function namePattern(extension: string): string {
  if (extension === '*') return '*'
  return `*.${extension.replace(/[a-z]/gi, letter => `[${letter.toLowerCase()}${letter.toUpperCase()}]`)}`
}
