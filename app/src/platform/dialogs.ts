/**
 * The system's own file dialogs and its error box. They need no window of ours: on Linux a small helper
 * process shows them with GTK (`gtk-dialog.ts`), or zenity does if GTK can't be loaded.
 *
 * A test of the whole program can answer the dialogs. The environment variable `PELTO_DIALOGS` names a JSON
 * file such as `{ "openFile": "/tmp/pack.zip", "openFolder": null, "saveFile": "/tmp/out.json" }`, which is
 * read again for each dialog; null or a missing name cancels it. Every dialog that would have been shown,
 * including error boxes, is added as one line of JSON to a file of the same name with `.log` at the end.
 */

import { type ChildProcess, spawn } from 'node:child_process'
import { appendFileSync, readFileSync, statSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { type ErrorDialog, type FileDialog, gtkExit, namePattern } from './dialog-terms.js'
import type { OpenDialogOptions, SaveDialogOptions } from './types.js'
import { frontId } from './windows.js'
import { windowsProgram } from './windows-program.js'

export function openFile(options: OpenDialogOptions): Promise<string | null> {
  return ask(fileDialog('openFile', options))
}

export function openFolder(options: OpenDialogOptions): Promise<string | null> {
  return ask(fileDialog('openFolder', options))
}

/** The system itself asks before an existing file is replaced. */
export function saveFile(options: SaveDialogOptions): Promise<string | null> {
  return ask(fileDialog('saveFile', options, options.defaultName))
}

/** Resolves once the player has closed it. Without a display, the text goes to the standard error output. */
export async function errorBox(title: string, text: string): Promise<void> {
  const dialog: ErrorDialog = { kind: 'errorBox', title, text }
  if (process.env.PELTO_DIALOGS) {
    answerFromFile(process.env.PELTO_DIALOGS, dialog)
    return
  }
  for (const helper of hasDisplay() ? helpers(dialog) : []) {
    if ((await run(helper)) !== undefined) return
  }
  process.stderr.write(`${title}\n${text}\n`)
}

function fileDialog(kind: FileDialog['kind'], options: OpenDialogOptions, name = ''): FileDialog {
  const path = options.defaultPath ?? ''
  const isFolder = isExistingFolder(path)
  const folder = isFolder ? path : dirname(path)
  return {
    kind,
    title: options.title,
    folder: path !== '' && isExistingFolder(folder) ? folder : '',
    name: name || (isFolder ? '' : basename(path)),
    filters: options.filters ?? [],
    owner: frontId(),
  }
}

function isExistingFolder(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false
}

async function ask(dialog: FileDialog): Promise<string | null> {
  if (process.env.PELTO_DIALOGS) return answerFromFile(process.env.PELTO_DIALOGS, dialog)
  // Only one dialog at a time: after a second click, the first one is still open.
  if (open.size > 0) return null
  for (const helper of hasDisplay() ? helpers(dialog) : []) {
    const answer = await run(helper)
    if (answer !== undefined) return answer
  }
  throw new Error(
    process.platform === 'linux'
      ? 'The launcher can’t show a file dialog here. Install the package “zenity”, then try again.'
      : 'The system couldn’t show a file dialog. Try again.',
  )
}

function answerFromFile(file: string, dialog: FileDialog | ErrorDialog): string | null {
  appendFileSync(`${file}.log`, `${JSON.stringify(dialog)}\n`)
  const answers: unknown = JSON.parse(readFileSync(file, 'utf8'))
  const answer: unknown = Object(answers)[dialog.kind]
  return typeof answer === 'string' ? answer : null
}

function hasDisplay(): boolean {
  if (process.platform === 'win32' || process.platform === 'darwin') return true
  return Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
}

interface Helper {
  command: string
  args: string[]
  env?: Record<string, string>
}

/** The programs that can show this dialog, best first. */
function helpers(dialog: FileDialog | ErrorDialog): Helper[] {
  const told = JSON.stringify(dialog)
  if (process.platform === 'win32') {
    const args = ['-NoProfile', '-STA', '-ExecutionPolicy', 'Bypass', '-Command', powershellScript]
    return [{ command: windowsProgram('powershell'), args, env: { PELTO_DIALOG: told } }]
  }
  if (process.platform === 'darwin') {
    return [{ command: 'osascript', args: ['-l', 'JavaScript', '-e', osascript, told] }]
  }
  const gtk = fileURLToPath(new URL('gtk-dialog.js', import.meta.url))
  // The owner's id belongs to X11, so GTK has to use that, even on a Wayland desktop.
  const env: Record<string, string> = 'owner' in dialog && dialog.owner ? { GDK_BACKEND: 'x11,*' } : {}
  return [
    { command: process.execPath, args: [gtk, told], env },
    { command: 'zenity', args: zenityArguments(dialog) },
  ]
}

const open = new Set<ChildProcess>()
process.once('exit', () => {
  for (const child of open) child.kill()
})

/** The chosen path; null if the player cancelled, and undefined if this helper can't show dialogs here. */
function run({ command, args, env }: Helper): Promise<string | null | undefined> {
  return new Promise(resolve => {
    const child = spawn(command, args, {
      env: { ...process.env, ...env },
      stdio: ['ignore', 'pipe', 'ignore'],
      windowsHide: true,
    })
    open.add(child)
    let output = ''
    child.stdout.setEncoding('utf8').on('data', text => {
      output += text
    })
    child.once('error', () => {
      open.delete(child)
      resolve(undefined)
    })
    child.once('close', code => {
      open.delete(child)
      const path = output.replace(/\r?\n$/, '')
      if (code === 0) resolve(path || null)
      else resolve(wasDismissed(command, code) ? null : undefined)
    })
  })
}

/**
 * Zenity exits with code 1 when its dialog is closed. Any other helper that does so has failed before showing
 * one.
 */
function wasDismissed(command: string, code: number | null): boolean {
  return code === gtkExit.cancelled || (command === 'zenity' && code === 1)
}

function zenityArguments(dialog: FileDialog | ErrorDialog): string[] {
  if (dialog.kind === 'errorBox') {
    return ['--error', '--no-markup', `--title=${dialog.title}`, `--text=${dialog.text}`]
  }
  const args = ['--file-selection', `--title=${dialog.title}`]
  if (dialog.kind === 'openFolder') args.push('--directory')
  if (dialog.kind === 'saveFile') args.push('--save', '--confirm-overwrite')
  if (dialog.folder || dialog.name) args.push(`--filename=${join(dialog.folder, dialog.name || '/')}`)
  for (const filter of dialog.filters) {
    args.push(`--file-filter=${filter.name} | ${filter.extensions.map(namePattern).join(' ')}`)
  }
  return args
}

/**
 * The invisible owner keeps the dialog above the launcher. It also absorbs the "hidden" state that Windows
 * gives the first window of a process without a console. The script must not have double quotes, because they
 * get lost on the command line.
 */
const powershellScript = `
$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
Add-Type -AssemblyName System.Windows.Forms
[System.Windows.Forms.Application]::EnableVisualStyles()
$o = $env:PELTO_DIALOG | ConvertFrom-Json
$owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false; Opacity = 0 }
$owner.Show()
if ($o.kind -eq 'errorBox') {
  [void][System.Windows.Forms.MessageBox]::Show($owner, $o.text, $o.title, 'OK', 'Error')
  exit 0
}
if ($o.kind -eq 'openFolder') {
  $d = New-Object System.Windows.Forms.FolderBrowserDialog
  $d.Description = $o.title
  $d.SelectedPath = $o.folder
} else {
  if ($o.kind -eq 'saveFile') { $d = New-Object System.Windows.Forms.SaveFileDialog }
  else { $d = New-Object System.Windows.Forms.OpenFileDialog }
  $d.Title = $o.title
  $d.InitialDirectory = $o.folder
  $d.FileName = $o.name
  $d.Filter = @($o.filters | ForEach-Object {
    $_.name + '|' + (@($_.extensions | ForEach-Object { '*.' + $_ }) -join ';')
  }) -join '|'
}
if ($d.ShowDialog($owner) -ne 'OK') { exit ${gtkExit.cancelled} }
if ($o.kind -eq 'openFolder') { [Console]::Write($d.SelectedPath) } else { [Console]::Write($d.FileName) }
`

const osascript = `
function run(argv) {
  const o = JSON.parse(argv[0])
  const app = Application.currentApplication()
  app.includeStandardAdditions = true
  app.activate()
  if (o.kind === 'errorBox') {
    app.displayAlert(o.title, { message: o.text, as: 'critical' })
    return ''
  }
  const options = { withPrompt: o.title }
  if (o.folder) options.defaultLocation = Path(o.folder)
  const types = o.filters.flatMap(filter => filter.extensions)
  try {
    if (o.kind === 'openFolder') return app.chooseFolder(options).toString()
    if (o.kind === 'saveFile') return app.chooseFileName({ ...options, defaultName: o.name }).toString()
    if (types.length > 0 && !types.includes('*')) options.ofType = types
    return app.chooseFile(options).toString()
  } catch (error) {
    const cancelled = -128
    if (error.errorNumber === cancelled) return ''
    throw error
  }
}
`
