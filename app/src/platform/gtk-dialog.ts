/**
 * Helper process that shows one GTK dialog, described by its argument, and prints the chosen path. Separate,
 * because GTK blocks the main thread until the dialog is closed.
 */

import koffi from 'koffi'
import { type ErrorDialog, type FileDialog, gtkExit, namePattern } from './dialog-terms.js'

type NativeFunction = (...args: unknown[]) => unknown

/**
 * The codes are negative because GTK keeps negative response numbers for its predefined responses.
 */
const response = { ok: -3, cancel: -6 } as const
const fileAction = { openFile: 0, saveFile: 1, openFolder: 2 } as const

/**
 * Has to come first: it ends the process if GTK can't be used, so everything below can rely on an
 * initialised library.
 */
const call = load()
const dialog: FileDialog | ErrorDialog = JSON.parse(process.argv[2] ?? '{}')
process.exit(dialog.kind === 'errorBox' ? showError(dialog) : chooseFile(dialog))

/**
 * Returns a function that looks up a GTK function by its C signature, ready to be called.
 */
function load(): (signature: string) => NativeFunction {
  try {
    const library = koffi.load('libgtk-3.so.0')
    // Unlike `gtk_init`, this returns 0 instead of ending the process when no display can be
    // opened.
    if (library.func('int gtk_init_check(void*, void*)')(null, null))
      return signature => library.func(signature)
  } catch {
    // GTK isn't installed.
  }
  // Reached when the library is missing and also when it finds no display.
  process.exit(gtkExit.unavailable)
}

function showError({ title, text }: ErrorDialog): number {
  const [noFlags, error, closeButton] = [0, 3, 2]
  // The title is passed through `%s`, so a title such as "50% done" isn't read as a format. Koffi
  // needs the type before each variadic value, hence `'str'`.
  const box = call('void* gtk_message_dialog_new(void*, int, int, int, str, ...)')(
    null,
    noFlags,
    error,
    closeButton,
    '%s',
    'str',
    title,
  )
  call('void gtk_message_dialog_format_secondary_text(void*, str, ...)')(box, '%s', 'str', text)
  run(box, title)
  return gtkExit.chosen
}

function chooseFile({ kind, title, folder, name, filters, owner }: FileDialog): number {
  // The buttons are pairs of label and response code, and the null pointer ends the list. For
  // `saveFile` the action is 1 and the second button is `_Save`.
  const chooser = call('void* gtk_file_chooser_dialog_new(str, void*, int, str, ...)')(
    title,
    null,
    fileAction[kind],
    '_Cancel',
    'int',
    response.cancel,
    'str',
    kind === 'saveFile' ? '_Save' : '_Open',
    'int',
    response.ok,
    'void*',
    null,
  )
  call('void gtk_dialog_set_default_response(void*, int)')(chooser, response.ok)
  call('void gtk_file_chooser_set_do_overwrite_confirmation(void*, int)')(chooser, 1)
  if (folder) call('int gtk_file_chooser_set_current_folder(void*, str)')(chooser, folder)
  // GTK accepts a suggested name only in a dialog that saves.
  if (name && kind === 'saveFile') call('void gtk_file_chooser_set_current_name(void*, str)')(chooser, name)
  for (const { name: label, extensions } of filters) {
    const filter = call('void* gtk_file_filter_new()')()
    call('void gtk_file_filter_set_name(void*, str)')(filter, label)
    for (const extension of extensions) {
      call('void gtk_file_filter_add_pattern(void*, str)')(filter, namePattern(extension))
    }
    call('void gtk_file_chooser_add_filter(void*, void*)')(chooser, filter)
  }
  // Closing the window gives yet another code, so everything except `ok` counts as cancelled.
  if (run(chooser, title, owner) !== response.ok) return gtkExit.cancelled
  const path: unknown = call('str gtk_file_chooser_get_filename(void*)')(chooser)
  // GTK returns NULL if the choice has no local path.
  if (typeof path !== 'string') return gtkExit.cancelled
  process.stdout.write(path)
  return gtkExit.chosen
}

/**
 * Blocks until the dialog is answered, and returns the response code. Without an owner, the dialog
 * asks to stay above all windows.
 */
function run(window: unknown, title: string, owner?: number): unknown {
  call('void gtk_window_set_title(void*, str)')(window, title)
  if (owner) keepAbove(window, owner)
  else call('void gtk_window_set_keep_above(void*, int)')(window, 1)
  const centred = 1
  call('void gtk_window_set_position(void*, int)')(window, centred)
  return call('int gtk_dialog_run(void*)')(window)
}

/** Puts the dialog above the launcher's window, which could otherwise cover it. */
function keepAbove(window: unknown, owner: number): void {
  // The dialog isn't shown yet, and has no GDK window until it is realized.
  call('void gtk_widget_realize(void*)')(window)
  const display = call('void* gdk_display_get_default()')()
  const launcher = call('void* gdk_x11_window_foreign_new_for_display(void*, ulong)')(display, owner)
  const own = call('void* gtk_widget_get_window(void*)')(window)
  // `launcher` is null if the owner's window no longer exists.
  if (launcher) call('void gdk_window_set_transient_for(void*, void*)')(own, launcher)
}
