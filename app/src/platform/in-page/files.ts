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
 * A file's path can only be asked for in the back end, which takes a moment, but the page wants it inside its
 * own handler. So the first event is held back, and a second one with the same files follows once their
 * paths are known.
 */
export function watchFiles(): void {
  addEventListener('drop', holdDrop, true)
  addEventListener('input', holdChoice, true)
  addEventListener('change', holdChoice, true)
  // The browser would open or save a file that the page doesn't take.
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

/** Called by the back end with the paths in the order of `filesOf`; empty for files without one. */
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
  // The browser empties the first event's own list once its handlers have run.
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

/** Runs after every handler of the page, and only when none of them took the event. */
function onceUnhandled(type: 'dragover' | 'drop', act: (event: DragEvent) => void): void {
  const last = (event: DragEvent) => {
    // Text may be dragged into a field as ever.
    const leadsAway = event.dataTransfer?.types.some(kind => kind === 'Files' || kind === 'text/uri-list')
    if (leadsAway && !event.defaultPrevented) act(event)
  }
  // Added anew for each event, so that it stands behind whatever the page has added since.
  addEventListener(
    type,
    () => {
      removeEventListener(type, last)
      addEventListener(type, last)
    },
    true,
  )
}
