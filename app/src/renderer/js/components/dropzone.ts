/*
 * Turns files that are dragged onto the window, or handed over through the returned handle, into
 * an install request. Window listeners keep a count that shows and hides the overlay, and a drop
 * passes its files to `openFiles`. There they go through a name filter and a path lookup, then
 * `install` sends the paths to the API while a progress toast follows the store. `tellResult`
 * words the reply. Destroying the handle removes the listeners, but an install that is under way
 * runs on.
 */
import type { ModInstallReply } from '../../../shared/records/mods.js'
import type { ComponentHandle, Context } from '../app/context.js'
import { offerToReplace, tellSwitchedOff } from '../app/other-versions.js'
import * as router from '../app/router.js'
import { esc, formatBytes, formatCount, messageOf, percent } from '../core/dom.js'
import * as toast from '../core/toast.js'

export interface DropZone extends ComponentHandle {
  /** Installs files as if they had been dropped. */
  openFiles(files: readonly File[]): Promise<void>
}

/**
 * Only the end of the name counts, in either case: `Pack.ZIP` and `a.jar.disabled` pass,
 * `a.jar.txt` doesn't.
 */
const ACCEPTED = /\.(jar|zip|disabled)$/i
/** The browser would let the player drag these as if they were files. */
const DRAGGED_BY_ITSELF = 'img, a'
const PROGRESS_ID = 'mod-install'

/** Installs mods that are dropped anywhere on the window. */
export function mount({ api, store, ui, getPathForFile }: Context): DropZone {
  const overlay = document.getElementById('dropzone')
  /** How many elements the drag has entered and not left yet. */
  let depth = 0

  function setDepth(next: number): void {
    // A `dragleave` may follow after something else has reset the count. At -1, the next
    // `dragenter` would only reach 0 and the overlay would stay hidden.
    depth = Math.max(0, next)
    overlay?.setAttribute('data-active', String(depth > 0))
    overlay?.setAttribute('aria-hidden', String(depth === 0))
  }

  // The controller itself is passed as the listener options, which works because
  // `addEventListener` reads its `signal` property. One abort then removes every listener here.
  const ending = new AbortController()
  const listen = (
    type: 'dragenter' | 'dragover' | 'dragleave' | 'drop',
    handle: (data: DataTransfer) => void,
  ) =>
    window.addEventListener(
      type,
      event => {
        // Dragged text has no `Files` type and keeps the browser's own handling. For files,
        // cancelling `dragover` is what permits a drop, and cancelling `drop` stops the browser
        // from opening them.
        if (!event.dataTransfer?.types.includes('Files')) return
        event.preventDefault()
        handle(event.dataTransfer)
      },
      ending,
    )
  // Moving onto a child reports its `dragenter` before the parent's `dragleave`, so the count goes
  // 1, 2, 1 and the overlay doesn't flicker.
  listen('dragenter', () => setDepth(depth + 1))
  listen('dragleave', () => setDepth(depth - 1))
  listen('dragover', data => {
    data.dropEffect = 'copy'
  })
  listen('drop', data => {
    // A drop ends the drag without a `dragleave`, so the count has to be reset here.
    setDepth(0)
    openFiles([...data.files]).catch(console.error)
  })
  // An element that is removed during a drag never reports `dragleave`. The pointer only moves again after the
  // drag.
  window.addEventListener('pointermove', () => depth > 0 && setDepth(0), ending)
  window.addEventListener(
    'dragstart',
    event => {
      if (event.target instanceof Element && event.target.closest(DRAGGED_BY_ITSELF)) event.preventDefault()
    },
    ending,
  )

  async function openFiles(files: readonly File[]): Promise<void> {
    const accepted = files.filter(({ name }) => ACCEPTED.test(name))
    if (accepted.length === 0) {
      toast.warn('These aren’t mods', 'Drop .jar files, or a .zip full of them.')
      return
    }
    // A file without a path becomes an empty array, which `flatMap` drops.
    const paths = accepted.flatMap(file => getPathForFile(file) || [])
    if (paths.length === 0) {
      toast.error('The files can’t be found', 'Save them to a folder first, then drop them from there.')
      return
    }
    await install(paths, files.length - accepted.length)
  }

  async function install(paths: string[], ignored: number): Promise<void> {
    const title = `Installing ${formatCount(paths.length, 'file')}…`
    const shown = toast.show({
      kind: 'progress',
      id: PROGRESS_ID,
      title,
      message: 'Copying into the mods folder.',
      icon: 'package',
    })
    // Subscribed before the request goes out, so that early progress isn't missed.
    const stop = store.subscribe('modProgress', ({ modProgress }) => {
      if (!modProgress) return
      const { name, written, total, position, count } = modProgress
      // `percent` returns a fraction: 512 of 2048 bytes gives 0.25, shown as 25%.
      const done = Math.round(percent(written, total) * 100)
      const size = total ? `${done}% · ${formatBytes(written)}/${formatBytes(total)}` : undefined
      if (count > 1) shown.update({ title: `Installing mod ${position} of ${count}`, message: esc(name) })
      else shown.update({ title: name ? `Installing ${name}` : title, message: size })
    })
    try {
      const result = await api.mods.install({ paths })
      shown.dismiss()
      tellResult(result, ignored)
      if (result.flagged.length > 0) ui.flagSummary(result.flagged)
      else await offerToReplace({ api }, result.others.stillOn, result.instanceId)
    } catch (error) {
      shown.dismiss()
      toast.error('Nothing was installed', messageOf(error, 'Try again with fewer files.'))
    } finally {
      // Runs after success and failure alike; otherwise a later install would still update this
      // toast.
      stop()
    }
  }

  return { openFiles, destroy: () => ending.abort() }
}

function tellResult({ installed, failed, blocked, others }: ModInstallReply, ignored: number): void {
  const [first] = failed
  const reason = first && `${esc(first.source)}: ${esc(first.reason)}`
  if (installed.length === 0) {
    if (reason) toast.error('Nothing was installed', `${first.source}: ${first.reason}`)
    else toast.info('Nothing new', 'This instance has these mods already.')
    return
  }
  // Notes that don't apply are falsy and get filtered out. Several failures give their number, but
  // only the first one's reason.
  const notes = [
    ignored > 0 && `${formatCount(ignored, 'other file')} ignored`,
    // A part of it may be installed.
    failed.length > 1 ? `${formatCount(failed.length, 'file')} failed (${reason})` : reason,
    blocked > 0 && `${blocked} kept switched off`,
    tellSwitchedOff(others.switchedOff),
  ].filter(Boolean)
  const isOnPage = router.currentId() === 'mods'
  const tell = failed.length > 0 ? toast.warn : toast.success
  tell(`${formatCount(installed.length, 'mod')} installed`, notes.join(' · ') || 'Ready for the next game.', {
    actions: isOnPage ? [] : [{ id: 'open:mods', label: 'Show mods' }],
  })
}
