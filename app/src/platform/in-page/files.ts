import { tell } from './link.js'

interface Job {
  files: File[]
  proceed(): void
}

const paths = new WeakMap<File, string>()
const jobs = new Map<number, Job>()
const repeated = new WeakSet<Event>()
let lastJob = 0

export function getPathForFile(file: unknown): string | undefined {
  return file instanceof File ? paths.get(file) : undefined
}

/**
 * The page needs a file's path while its handler runs, but only the back end can find it, which takes a
 * moment. So the original event is held back, and repeated with the same files once their paths are known.
 */
export function watchFiles(): void {
  addEventListener('drop', holdDrop, true)
  addEventListener('input', holdChoice, true)
  addEventListener('change', holdChoice, true)
  // If the page doesn't handle a dropped file, the browser would open or save it.
  onceUnhandled('dragover', event => {
    event.preventDefault()
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none'
  })
  onceUnhandled('drop', event => event.preventDefault())
}

/** Called by the back end. */
export function filesOf(job: number): File[] {
  return jobs.get(job)?.files ?? []
}

/** Called by the back end with the paths, in the order of `filesOf`. A path is empty if the file has none. */
export function filesFound(id: number, found: string[]): void {
  const job = jobs.get(id)
  jobs.delete(id)
  job?.files.forEach((file, index) => {
    const path = found[index]
    if (path) paths.set(file, path)
  })
  job?.proceed()
}

function holdDrop(event: DragEvent): void {
  const files = [...(event.dataTransfer?.files ?? [])]
  const { target } = event
  if (repeated.has(event) || files.length === 0 || !target) return
  // The browser empties the event's own list after its handlers have run.
  const dataTransfer = new DataTransfer()
  for (const file of files) dataTransfer.items.add(file)
  const { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey } = event
  const place = { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey }
  hold(event, [...dataTransfer.files], () => {
    repeat(target, new DragEvent('drop', { ...place, ...BUBBLING, dataTransfer }))
  })
}

function holdChoice(event: Event): void {
  const { target, type } = event
  if (repeated.has(event) || !(target instanceof HTMLInputElement) || target.type !== 'file') return
  const files = [...(target.files ?? [])]
  if (files.length > 0) hold(event, files, () => repeat(target, new Event(type, BUBBLING)))
}

const BUBBLING = { bubbles: true, cancelable: true, composed: true }

function hold(event: Event, files: File[], proceed: () => void): void {
  event.preventDefault()
  event.stopImmediatePropagation()
  const id = ++lastJob
  jobs.set(id, { files, proceed })
  tell({ type: 'files', id })
}

function repeat(target: EventTarget, event: Event): void {
  repeated.add(event)
  target.dispatchEvent(event)
}

/** Runs after all of the page's handlers, and only if none of them handled the event. */
function onceUnhandled(type: 'dragover' | 'drop', act: (event: DragEvent) => void): void {
  const last = (event: DragEvent) => {
    // Dragging text into a field still works as usual.
    const leadsAway = event.dataTransfer?.types.some(kind => kind === 'Files' || kind === 'text/uri-list')
    if (leadsAway && !event.defaultPrevented) act(event)
  }
  // Added again for each event, so that it always runs after the page's own handlers.
  addEventListener(
    type,
    () => {
      removeEventListener(type, last)
      addEventListener(type, last)
    },
    true,
  )
}
